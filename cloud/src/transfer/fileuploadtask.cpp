#include "transfer/fileuploadtask.h"

#include <QElapsedTimer>
#include <QTimer>

#include "base/log.h"
#include "transfer/fileuploader.h"
#include "transfer/outcomeloop.h"

static std::unique_ptr<FileUploader> makeUploader(const QString& filePath, const SliceUploadInfo& part,
                                                  const std::function<bool()>& stopTest) {
    if (part.cdnUploadUrl.isEmpty())
        return std::make_unique<FileUploader>(part.uploadUrl, filePath, part.rangeBegin, part.rangeEnd, stopTest);
    return std::make_unique<FileUploader>(part.uploadUrl, part.cdnUploadUrl, filePath, part.rangeBegin, part.rangeEnd,
                                          stopTest);
}

FileUploadTask::FileUploadTask(const QString& filePath, SliceUploadInfo& part, QMutex* mutex, bool usePut,
                               std::function<bool()> stopTest, std::function<void(int, int)> onFinished)
    : m_filePath(filePath),
      m_part(part),
      m_mutex(mutex),
      m_usePut(usePut),
      m_stopTest(std::move(stopTest)),
      m_onFinished(std::move(onFinished)) {}

void FileUploadTask::onBytesWritten(qlonglong bytes) {
    QMutexLocker lock(m_mutex);
    m_part.sendBytes = bytes;
    lock.unlock();
    emit bytesWritten(bytes);
}

void FileUploadTask::run() {
    CLOUD_LOG(level::info) << m_filePath << ", slice[" << m_part.partIndex << "] "
                           << (m_part.cdnUploadUrl.isEmpty()
                                   ? "get cdnUploadUrl is empty, use common uploadUrl to upload."
                                   : "get cdnUploadUrl success, use cdn to upload.");
    const auto uploader = makeUploader(m_filePath, m_part, m_stopTest);
    CLOUD_LOG(level::info) << m_filePath << ", slice[" << m_part.partIndex
                           << "], sliceuploadtask start, m_start = " << m_part.rangeBegin
                           << ",m_end = " << m_part.rangeEnd;

    OutcomeLoop loop(*uploader);
    QElapsedTimer sinceProgress;
    sinceProgress.start();
    connect(uploader.get(), &FileUploader::bytesWritten, &loop, [&](qlonglong bytes) {
        sinceProgress.restart();
        onBytesWritten(bytes);
    });

    // Normally the uploader ends its attempt by itself when no byte moves. If it doesn't, this timer ends the attempt.
    // If still no byte moves after that, the task fails without waiting for the uploader.
    const qint64 patienceMs = 2 * qint64(SocketExchange::timing().inactivityMs);
    QTimer watchdog;
    connect(&watchdog, &QTimer::timeout, &loop, [&, nudged = false]() mutable {
        const qint64 idle = sinceProgress.elapsed();
        if (loop.hasEnded() || idle < patienceMs) return;
        if (idle < 2 * patienceMs) {
            if (!nudged)
                CLOUD_LOG(level::error) << m_filePath << ", slice[" << m_part.partIndex
                                        << "], sliceuploadtask stalled, idle = " << idle << "ms, abort socket";
            nudged = true;
            uploader->onTimeoutTimer();
            return;
        }
        CLOUD_LOG(level::error) << m_filePath << ", slice[" << m_part.partIndex
                                << "], sliceuploadtask gives up waiting for uploader, idle = " << idle << "ms";
        loop.end(TransferResult::TimedOut);
    });
    watchdog.start(int(patienceMs / 4));

    QMutexLocker lock(m_mutex);
    m_part.state = SliceRunning;
    lock.unlock();
    uploader->setBegunAt(m_begunAt);
    if (m_usePut)
        uploader->startUpload();
    else
        uploader->startUpload(FileUploader::POST, {});
    const int code = loop.wait();
    m_hasAddressExpired = uploader->hasAddressExpired();

    uploader->disconnect();
    uploader->stopUpload();
    CLOUD_LOG(level::info) << m_filePath << ", slice[" << m_part.partIndex
                           << "], sliceuploadtask end, m_start = " << m_part.rangeBegin
                           << ",m_end = " << m_part.rangeEnd;
    lock.relock();
    m_part.state = code == TransferResult::Success ? SliceFinished : SliceFailed;
    if (code == TransferResult::Success) m_part.sendBytes = m_part.partSize;
    lock.unlock();
    if (m_onFinished)
        m_onFinished(m_part.partIndex, code);
    else
        emit terminated(code);
}
