#include "transfer/slicedownloadthread.h"

#include "base/log.h"
#include "net/classic/cloudnetbase.h"
#include "net/pds/cloudnetpdsbase.h"
#include "slicethreads.h"
#include "speedwatch.h"
#include "transfer/transferresult.h"

namespace {
constexpr int beginAgain = 522;  // the code of a request that we ended because it had stalled
}

void SliceDownloadWorker::run() {
    SpeedWatch speeds;
    int index = 0;
    while (!isProcessEnding() && (index = m_queue->getSliceDownloadInfo()) >= 0) fetchSlice(index, speeds);
    CLOUD_LOG(level::critical) << " m_sliceQueue.getSliceDownloadInfo() return =" << index << " exit";
}

// Downloads a slice, with as many requests as that takes. It gives up if the disk refuses bytes, if the transfer is
// stopped, or if too many requests have failed.
void SliceDownloadWorker::fetchSlice(int index, SpeedWatch& speeds) {
    for (bool hasArrived = false;;) {
        const bool isLast = hasArrived || isOver();
        QMutexLocker lock(&m_queue->mutex);
        SliceDownloadInfo& record = m_queue->slices[index];
        const bool isComplete = record.writeBytes == record.partSize;
        if (isComplete || isLast) record.state = isComplete ? SliceFinished : SliceFailed;
        const SliceDownloadInfo slice = record;
        lock.unlock();
        m_queue->saveSliceDownloadInfo(index);
        if (isComplete || isLast) return;

        const qint64 code = fetchRest(index, slice, speeds);
        // A request succeeds even if the disk has refused some of the bytes. The slice is incomplete then, and fails,
        // because another request wouldn't help.
        hasArrived = code == TransferResult::Success;
        if (!hasArrived) noteFailure(index, code);
    }
}

qint64 SliceDownloadWorker::fetchRest(int index, const SliceDownloadInfo& slice, SpeedWatch& speeds) {
    const auto progress = [&](qint64 done, qint64 total, qint64 speed) -> int {
        {
            QMutexLocker lock(&m_queue->mutex);
            m_queue->slices[index].progressBytes = done;
            m_queue->slices[index].progressExtra = speed;
        }
        if (isOver()) return TransferResult::StopRequested;
        if (!speeds.isStalled(done, total, speed)) return 0;
        CLOUD_LOG(level::critical) << " the request has stalled, pos =" << index << " ,speed =" << speed;
        return beginAgain;
    };
    const auto write = [&](char* data, qint64 length, qint64 first, qint64 last) {
        m_queue->writeData(index, data, length, first, last);
    };
    const bool usesCdn = !slice.cdnDownloadUrl.isEmpty() && (!m_hasFailed || slice.downloadUrl.isEmpty());
    QVector<DownloadBufferInfo> pieces = slice.buffers;
    speeds.begin();
    const qint64 code =
        request(usesCdn ? slice.cdnDownloadUrl : slice.downloadUrl, quint64(slice.rangeBegin + slice.writeBytes),
                quint64(slice.rangeEnd), pieces, write, progress);
    QMutexLocker lock(&m_queue->mutex);
    m_queue->slices[index].buffers = pieces;
    return code;
}

// Notes a failed request. If no byte has arrived, the failure counts against the whole transfer. Only the worker's
// first such failure doesn't count, because the next request may use another address.
void SliceDownloadWorker::noteFailure(int index, qint64 code) {
    QMutexLocker lock(&m_queue->mutex);
    SliceDownloadInfo& slice = m_queue->slices[index];
    CLOUD_LOG(level::critical) << " m_netbase->slicedownload() reutrn Failed: errorNumber =" << code
                               << " ,partIndex =" << slice.partIndex << " ,writeBytes =" << slice.writeBytes
                               << " ,rangeBegin =" << slice.rangeBegin << " ,rangeEnd =" << slice.rangeEnd;
    if (slice.progressBytes == 0 && m_hasFailed) m_queue->failureCodes.append(code);
    if (slice.progressBytes == 0) m_hasFailed = true;
    slice.lastWriteBytes = slice.writeBytes;
    slice.progressBytes = slice.progressExtra = 0;
}

bool SliceDownloadWorker::isOver() const { return m_queue->isOver() || isProcessEnding(); }

SliceDownloadThread::SliceDownloadThread(QSharedPointer<CloudNetBase> net, SliceDownloadQueue* queue)
    : SliceDownloadWorker(queue), m_net(std::move(net)) {}

qint64 SliceDownloadThread::request(const QString& url, quint64 begin, quint64 end, QVector<DownloadBufferInfo>& pieces,
                                    const net::SliceWriter& writer, const net::TransferProgress& progress) {
    return m_net->slicedownload(url, begin, end, pieces, writer, progress);
}

SliceDownloadThreadPDS::SliceDownloadThreadPDS(QSharedPointer<CloudNetPDSBase> net, SliceDownloadQueue* queue)
    : SliceDownloadWorker(queue), m_net(std::move(net)) {}

qint64 SliceDownloadThreadPDS::request(const QString& url, quint64 begin, quint64 end,
                                       QVector<DownloadBufferInfo>& pieces, const net::SliceWriter& writer,
                                       const net::TransferProgress& progress) {
    return m_net->slicedownload(url, begin, end, pieces, writer, progress);
}
