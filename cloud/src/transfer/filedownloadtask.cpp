/*
 * Downloads one slice of a file as a blocking job. run() starts a FileDownloader, waits for its
 * outcome and then for its queued disk writes, and only then marks the slice finished or failed.
 * Progress arrives meanwhile through a signal. The mutex guards these updates of the slice, but is
 * not held during the waits.
 */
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
    : m_filePath(filePath),
      m_slice(slice),
      m_mutex(mutex),
      m_stopTest(std::move(stopTest)),
      m_onTerminated(std::move(onTerminated)) {}

// `bytes` is the total on disk counted from the slice's begin, including earlier runs, so it is
// assigned and not added.
void FileDownloadTask::onBytesRecieved(qlonglong bytes) {
    QMutexLocker lock(m_mutex);
    m_slice.writeBytes = bytes;
}

void FileDownloadTask::run() {
    CLOUD_LOG(level::info) << m_filePath << ", slice[" << m_slice.partIndex
                           << "], slicedownloadtask start,m_start = " << m_slice.rangeBegin
                           << ",m_end = " << m_slice.rangeEnd;
    const QString url = m_slice.cdnDownloadUrl.isEmpty() ? m_slice.downloadUrl : m_slice.cdnDownloadUrl;
    // Bytes from an earlier run are not requested again: with rangeBegin 100, rangeEnd 199 and
    // writeBytes 40, the request asks for 140 to 199.
    auto* downloader = new FileDownloader(url, m_filePath, m_slice.rangeBegin, m_slice.rangeEnd, m_slice.writeBytes,
                                          m_mutex, m_stopTest);
    // This reference is given up in waitForComplete(). Without it, the count could fall to 0 after
    // a queued write, and release() would delete the downloader during the download.
    downloader->addRef();
    downloader->setLengthTest(m_lengthTest);

    OutcomeLoop loop(*downloader);
    connect(downloader, &FileDownloader::bytesRecieved, this, &FileDownloadTask::onBytesRecieved, Qt::DirectConnection);
    QMutexLocker lock(m_mutex);
    m_slice.state = SliceRunning;
    // Must be unlocked before the start, because onBytesRecieved() locks the same mutex, directly
    // in the thread that emits the signal.
    lock.unlock();
    downloader->startDownload();
    int code = loop.wait();
    // Both values are read now, since the downloader is gone after deleteWhatIsDue().
    const qint64 size = downloader->effectivePartSize();
    m_remoteSize = downloader->responseTotalSize();

    QElapsedTimer waiting;
    waiting.start();
    // After the timeout this requests a stop, but still blocks until the last reference is
    // released.
    const bool isOnDisk = downloader->waitForComplete(SocketExchange::timing().diskWaitMs);
    deleteWhatIsDue();
    // An earlier error code is kept, as it tells more about the cause.
    if (!isOnDisk && code == TransferResult::Success) code = TransferResult::TimedOut;
    if (waiting.elapsed() >= slowWaitMs)
        CLOUD_LOG(level::info) << "[syncdisk-download-diag] wait downloader complete slow|path=" << m_filePath
                               << "|slice=" << m_slice.partIndex << "|start=" << m_slice.rangeBegin
                               << "|end=" << m_slice.rangeEnd << "|err=" << code << "|completeOk=" << isOnDisk
                               << "|costMs=" << waiting.elapsed()
                               << "|hddBacklogPercent=" << SingleThreadFileTaskProcessor::hddWriteBacklogPercent()
                               << "|hddPressurePercent=" << SingleThreadFileTaskProcessor::hddWritePressurePercent();
    const bool isFinished = code == TransferResult::Success;
    if (isFinished && size != m_slice.partSize)
        CLOUD_LOG(level::info) << "[syncdisk-download-diag] adjust finished slice size|path=" << m_filePath
                               << "|partIndex=" << m_slice.partIndex << "|oldPartSize=" << m_slice.partSize
                               << "|newPartSize=" << size << "|rangeBegin=" << m_slice.rangeBegin
                               << "|oldRangeEnd=" << m_slice.rangeEnd << "|responseTotal=" << m_remoteSize;
    lock.relock();
    m_slice.state = isFinished ? SliceFinished : SliceFailed;
    // The remote file may end before the slice does. A size of 60 with rangeBegin 100 then moves
    // rangeEnd to 159.
    if (isFinished) {
        m_slice.partSize = size;
        m_slice.rangeEnd = m_slice.rangeBegin + size - 1;
    }
    lock.unlock();
    CLOUD_LOG(level::info) << m_filePath << ", slice[" << m_slice.partIndex
                           << "], slicedownloadtask end,m_start = " << m_slice.rangeBegin
                           << ",m_end = " << m_slice.rangeEnd << ",writeBytes = " << m_slice.writeBytes;
    // The callback replaces the signal, so a listener to terminated() hears nothing if one was
    // given.
    if (m_onTerminated)
        m_onTerminated(code);
    else
        emit terminated(code);
}
