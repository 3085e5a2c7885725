#include "transfer/filedownloadtask.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QEvent>
#include <QEventLoop>

#include "base/log.h"
#include "transfer/filedownloader.h"
#include "transfer/singlethreadfiletaskprocessor.h"

namespace {
constexpr qint64 slowWaitMs = 1000;

// The exchange deletes itself through its thread's event loop, and a pool thread has none between its jobs.
void deleteWhatIsDue() {
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}
}  // namespace

FileDownloadTask::FileDownloadTask(const QString& filePath, const SliceDownloadInfo& slice,
                                   std::function<bool()> stopTest, std::function<void(qint64)> progress)
    : filePath(filePath), slice(slice), stopTest(std::move(stopTest)), progress(std::move(progress)) {}

SliceOutcome FileDownloadTask::run() {
    CLOUD_LOG(level::info) << filePath << ", slice[" << slice.partIndex
                           << "], slicedownloadtask start,m_start = " << slice.rangeBegin
                           << ",m_end = " << slice.rangeEnd;
    const QString url = slice.cdnDownloadUrl.isEmpty() ? slice.downloadUrl : slice.cdnDownloadUrl;
    auto* downloader = new FileDownloader(url, filePath, slice.rangeBegin, slice.rangeEnd, slice.writeBytes,
                                          nullptr, stopTest);
    downloader->addRef();
    downloader->setLengthTest(lengthTest);

    SliceOutcome outcome;
    outcome.doneBytes = slice.writeBytes;
    QEventLoop loop;
    bool hasEnded = false;
    const auto end = [&](int code) {
        outcome.code = code;
        hasEnded = true;
        loop.quit();
    };
    QObject::connect(downloader, &FileDownloader::finished, &loop, [&] { end(TransferResult::Success); });
    QObject::connect(downloader, &FileDownloader::errorOccurred, &loop, end);
    const auto written = std::make_shared<std::atomic<qint64>>(slice.writeBytes);
    QObject::connect(downloader, &FileDownloader::bytesRecieved,
                     [written, progress = progress](qlonglong bytes) {
                         *written = bytes;
                         progress(bytes);
                     });
    downloader->startDownload();
    if (!hasEnded) loop.exec();
    outcome.partSize = downloader->effectivePartSize();
    outcome.remoteSize = downloader->responseTotalSize();

    QElapsedTimer waiting;
    waiting.start();
    const bool isOnDisk = downloader->waitForComplete(SocketExchange::timing().diskWaitMs);
    deleteWhatIsDue();
    if (!isOnDisk && outcome.code == TransferResult::Success) outcome.code = TransferResult::TimedOut;
    outcome.doneBytes = *written;
    if (waiting.elapsed() >= slowWaitMs)
        CLOUD_LOG(level::info) << "[syncdisk-download-diag] wait downloader complete slow|path=" << filePath
                               << "|slice=" << slice.partIndex << "|start=" << slice.rangeBegin
                               << "|end=" << slice.rangeEnd << "|err=" << outcome.code
                               << "|completeOk=" << isOnDisk << "|costMs=" << waiting.elapsed()
                               << "|hddBacklogPercent="
                               << SingleThreadFileTaskProcessor::hddWriteBacklogPercent()
                               << "|hddPressurePercent="
                               << SingleThreadFileTaskProcessor::hddWritePressurePercent();
    CLOUD_LOG(level::info) << filePath << ", slice[" << slice.partIndex
                           << "], slicedownloadtask end,m_start = " << slice.rangeBegin
                           << ",m_end = " << slice.rangeEnd << ",writeBytes = " << outcome.doneBytes;
    return outcome;
}
