#include "net/pds/uploadhash.h"

#include <QElapsedTimer>
#include <algorithm>

#include "base/files/filedigest.h"
#include "base/files/readahead.h"
#include "base/refused.h"
#include "base/settings.h"
#include "net/pds/cloudnetpdsbase.h"
#include "net/resultcodes.h"

namespace {
constexpr qint64 MiB = 1024 * 1024;
constexpr qint64 SmallestSlice = 5 * MiB;
constexpr qint64 LargestSlice = 100 * MiB;
constexpr qint64 MostSlices = 4000;  // the service accepts no more parts

constexpr qint64 wholeBlocks(qint64 bytes) { return bytes / ChainedHash::BlockSize * ChainedHash::BlockSize; }

void logProfile(const char* result, const FileDigest::Times& times, qint64 total, qint64 processed, qint64 slices,
                qint64 fileSize, const QString& path) {
    const auto ms = [](qint64 ns) { return static_cast<double>(qMax<qint64>(ns, 0)) * 1e-6; };
    const qint64 known = times.open + times.prepare + times.wait + times.hash + times.report;
    CLOUD_LOG(level::info) << "[UPLOAD_HASH_PROFILE] result=" << result << ", totalMs=" << ms(total)
                           << ", openMs=" << ms(times.open) << ", bufferPrepareMs=" << ms(times.prepare)
                           << ", readCallMs=" << ms(times.read) << ", pipelineWaitMs=" << ms(times.wait)
                           << ", hashUpdateMs=" << ms(times.hash) << ", md5UpdateMs=" << ms(times.md5)
                           << ", sliceFinalizeMs=" << ms(times.report)
                           << ", overlapEstimateMs=" << ms(times.read + times.hash - total)
                           << ", unaccountedMs=" << ms(total - known) << ", readBufferCount=" << ReadAhead::RingSize
                           << ", processedBytes=" << processed << ", processedSlices=" << slices
                           << ", fileSize=" << fileSize << ", filePath=" << path;
}

QVector<SliceUploadInfo> slicesOf(const FileDigest& digest, qint64 fileSize, qint64 sliceSize) {
    QVector<SliceUploadInfo> slices;
    slices.reserve(static_cast<int>(digest.partStarts.size()));
    for (const ChainedHash::Words& words : digest.partStarts) {
        SliceUploadInfo slice;
        slice.rangeBegin = slices.size() * sliceSize;
        slice.partIndex = slices.size() + 1;
        slice.partUint = sliceSize;
        slice.partSize = qMin(sliceSize, fileSize - slice.rangeBegin);
        slice.rangeEnd = slice.rangeBegin + slice.partSize - 1;
        if (slice.partIndex > 1) std::copy(words.begin(), words.end(), slice.hashCtx.begin());
        slices.append(slice);
    }
    return slices;
}
}  // namespace

qint64 pds::uploadSliceSize(qint64 fileSize) {
    const qint64 wanted = SettingsSingleton::instance()->getValue("UPLOADSLICESIZE", false, SmallestSlice).toLongLong();
    const qint64 size = wholeBlocks(qBound(SmallestSlice, wanted, LargestSlice));
    if (fileSize <= size * MostSlices) return size;
    const qint64 smallest = (fileSize + MostSlices - 1) / MostSlices;
    return wholeBlocks(smallest + ChainedHash::BlockSize - 1);
}

qint64 CloudNetPDSBase::makeUploadSlice(const QString& filePath, qint64 fileSize, CloudNetUploadPDSResponse& response,
                                        QCryptographicHash::Algorithm algorithm, const std::function<bool()>& stop,
                                        const std::function<void(int)>& progress, QString* md5) {
    QElapsedTimer timer;
    timer.start();
    if (response.sliceQueue) response.sliceQueue->clear();
    if (!response.sliceQueue || fileSize < 0) return net::Failed;
    if (stop && stop()) {
        CLOUD_LOG(level::info) << ",makeUploadSlice stopped before open file";
        return net::StopRequested;
    }
    int percent = 0;
    if (progress) progress(percent);
    const qint64 sliceSize = pds::uploadSliceSize(fileSize);
    CLOUD_LOG_BAR(level::info, "CLOUD", "Upload") << "UPLOAD SLICE SIZE: " << sliceSize;
    CLOUD_LOG(level::info) << ", file path = " << filePath
                           << ", upload slices = " << (fileSize + sliceSize - 1) / sliceSize
                           << ", file size = " << fileSize;

    FileDigestRequest request;
    request.path = filePath;
    request.algorithm = algorithm == QCryptographicHash::Sha1 ? algorithm : QCryptographicHash::Sha256;
    request.size = fileSize;
    request.partSize = sliceSize;
    request.withMd5 = md5 != nullptr;
    request.stop = stop;
    qint64 processed = 0;
    request.progress = [&](qint64 done) {
        processed = done;
        const int reached = static_cast<int>(done * 100 / fileSize);
        if (reached == percent) return;
        percent = reached;
        if (progress) progress(percent);
    };
    const FileDigest digest = digestFile(request);

    const bool isMade = digest.outcome == FileDigest::Made, isStopped = digest.outcome == FileDigest::Stopped;
    logProfile(isMade      ? "success"
               : isStopped ? "stopped"
                           : "hash_failed",
               digest.times, timer.nsecsElapsed(), processed, processed / sliceSize + (processed % sliceSize != 0),
               fileSize, filePath);
    if (isStopped) return net::StopRequested;
    if (!isMade) return REFUSED(net::Failed) << " async sequential read failed ,filePath = " << filePath;
    *response.sliceQueue = slicesOf(digest, fileSize, sliceSize);
    response.m_strContentHash = digest.text;
    if (md5) *md5 = digest.md5;
    return net::Success;
}
