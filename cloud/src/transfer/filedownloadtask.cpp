#include "transfer/filedownloadtask.h"

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QEvent>

#include "base/log.h"
#include "transfer/filedownloader.h"
#include "transfer/outcomeloop.h"
#include "transfer/singlethreadfiletaskprocessor.h"

constexpr qint64 slowWaitMs = 1000;

// Deletes the downloader after its deleteLater(). Usually an event loop does this, but a pool thread has none between
// two jobs.
static void deleteWhatIsDue() { QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete); }

FileDownloadTask::FileDownloadTask(const QString& filePath, SliceDownloadInfo& slice, QMutex* mutex,
                                   std::function<bool()> stopTest, std::function<void(int)> onTerminated)
    : filePath(filePath),
      slice(slice),
      mutex(mutex),
      stopTest(std::move(stopTest)),
      onTerminated(std::move(onTerminated)) {}

void FileDownloadTask::onBytesRecieved(qlonglong bytes) {
    QMutexLocker lock(mutex);
    slice.writeBytes = bytes;
}

void FileDownloadTask::run() {
    CLOUD_LOG(level::info) << filePath << ", slice[" << slice.partIndex
                           << "], slicedownloadtask start,m_start = " << slice.rangeBegin
                           << ",m_end = " << slice.rangeEnd;
    const QString url = slice.cdnDownloadUrl.isEmpty() ? slice.downloadUrl : slice.cdnDownloadUrl;
    auto* downloader =
        new FileDownloader(url, filePath, slice.rangeBegin, slice.rangeEnd, slice.writeBytes, mutex, stopTest);
    downloader->addRef();
    downloader->setLengthTest(lengthTest);

    OutcomeLoop loop(*downloader);
    connect(downloader, &FileDownloader::bytesRecieved, this, &FileDownloadTask::onBytesRecieved, Qt::DirectConnection);
    QMutexLocker lock(mutex);
    slice.state = SliceRunning;
    lock.unlock();
    downloader->startDownload();
    int code = loop.wait();
    const qint64 size = downloader->effectivePartSize();
    remoteSize = downloader->responseTotalSize();

    QElapsedTimer waiting;
    waiting.start();
    const bool isOnDisk = downloader->waitForComplete(SocketExchange::timing().diskWaitMs);
    deleteWhatIsDue();
    if (!isOnDisk && code == TransferResult::Success) code = TransferResult::TimedOut;
    if (waiting.elapsed() >= slowWaitMs)
        CLOUD_LOG(level::info) << "[syncdisk-download-diag] wait downloader complete slow|path=" << filePath
                               << "|slice=" << slice.partIndex << "|start=" << slice.rangeBegin
                               << "|end=" << slice.rangeEnd << "|err=" << code << "|completeOk=" << isOnDisk
                               << "|costMs=" << waiting.elapsed()
                               << "|hddBacklogPercent=" << SingleThreadFileTaskProcessor::hddWriteBacklogPercent()
                               << "|hddPressurePercent=" << SingleThreadFileTaskProcessor::hddWritePressurePercent();
    const bool isFinished = code == TransferResult::Success;
    if (isFinished && size != slice.partSize)
        CLOUD_LOG(level::info) << "[syncdisk-download-diag] adjust finished slice size|path=" << filePath
                               << "|partIndex=" << slice.partIndex << "|oldPartSize=" << slice.partSize
                               << "|newPartSize=" << size << "|rangeBegin=" << slice.rangeBegin
                               << "|oldRangeEnd=" << slice.rangeEnd << "|responseTotal=" << remoteSize;
    lock.relock();
    slice.state = isFinished ? SliceFinished : SliceFailed;
    if (isFinished) {
        slice.partSize = size;
        slice.rangeEnd = slice.rangeBegin + size - 1;
    }
    lock.unlock();
    CLOUD_LOG(level::info) << filePath << ", slice[" << slice.partIndex
                           << "], slicedownloadtask end,m_start = " << slice.rangeBegin << ",m_end = " << slice.rangeEnd
                           << ",writeBytes = " << slice.writeBytes;
    if (onTerminated)
        onTerminated(code);
    else
        emit terminated(code);
}
