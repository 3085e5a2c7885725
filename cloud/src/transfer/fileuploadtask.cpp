#include "transfer/fileuploadtask.h"

#include <QElapsedTimer>
#include <QEventLoop>
#include <QTimer>

#include "base/log.h"
#include "transfer/fileuploader.h"

namespace {
std::unique_ptr<FileUploader> makeUploader(const QString& filePath, const SliceUploadInfo& part,
                                           const std::function<bool()>& stopTest) {
    if (part.cdnUploadUrl.isEmpty())
        return std::make_unique<FileUploader>(part.uploadUrl, filePath, part.rangeBegin, part.rangeEnd,
                                              stopTest);
    return std::make_unique<FileUploader>(part.uploadUrl, part.cdnUploadUrl, filePath, part.rangeBegin,
                                          part.rangeEnd, stopTest);
}
}  // namespace

FileUploadTask::FileUploadTask(const QString& filePath, SliceUploadInfo& part, QMutex* mutex, bool usePut,
                               std::function<bool()> stopTest, std::function<void(int, int)> onFinished)
    : filePath(filePath),
      part(part),
      mutex(mutex),
      usePut(usePut),
      stopTest(std::move(stopTest)),
      onFinished(std::move(onFinished)) {}

template <class Change>
void FileUploadTask::changePart(Change change) {
    QMutexLocker lock(mutex);
    change();
}

void FileUploadTask::onBytesWritten(qlonglong bytes) {
    changePart([&] { part.sendBytes = bytes; });
    emit bytesWritten(bytes);
}

void FileUploadTask::run() {
    CLOUD_LOG(level::info) << filePath << ", slice[" << part.partIndex << "] "
                           << (part.cdnUploadUrl.isEmpty()
                                   ? "get cdnUploadUrl is empty, use common uploadUrl to upload."
                                   : "get cdnUploadUrl success, use cdn to upload.");
    const auto uploader = makeUploader(filePath, part, stopTest);
    CLOUD_LOG(level::info) << filePath << ", slice[" << part.partIndex
                           << "], sliceuploadtask start, m_start = " << part.rangeBegin
                           << ",m_end = " << part.rangeEnd;

    QEventLoop loop;
    int code = TransferResult::Success;
    bool hasEnded = false;
    const auto end = [&](int result) {
        code = result;
        hasEnded = true;
        loop.quit();
    };
    QElapsedTimer sinceProgress;
    sinceProgress.start();
    connect(uploader.get(), &FileUploader::finished, &loop, [&] { end(TransferResult::Success); });
    connect(uploader.get(), &FileUploader::errorOccurred, &loop, end);
    connect(uploader.get(), &FileUploader::bytesWritten, &loop, [&](qlonglong bytes) {
        sinceProgress.restart();
        onBytesWritten(bytes);
    });

    // The uploader gives up by itself when nothing moves. Should it ever fail to, it is nudged and then left.
    const qint64 patienceMs = 2 * qint64(SocketExchange::timing().inactivityMs);
    QTimer watchdog;
    connect(&watchdog, &QTimer::timeout, &loop, [&, nudged = false]() mutable {
        const qint64 idle = sinceProgress.elapsed();
        if (hasEnded || idle < patienceMs) return;
        if (idle < 2 * patienceMs) {
            if (!nudged)
                CLOUD_LOG(level::error)
                    << filePath << ", slice[" << part.partIndex
                    << "], sliceuploadtask stalled, idle = " << idle << "ms, abort socket";
            nudged = true;
            uploader->onTimeoutTimer();
            return;
        }
        CLOUD_LOG(level::error) << filePath << ", slice[" << part.partIndex
                                << "], sliceuploadtask gives up waiting for uploader, idle = " << idle
                                << "ms";
        end(TransferResult::TimedOut);
    });
    watchdog.start(int(patienceMs / 4));

    changePart([&] { part.state = SliceRunning; });
    if (usePut)
        uploader->startUpload();
    else
        uploader->startUpload(FileUploader::POST, {});
    if (!hasEnded) loop.exec();

    uploader->disconnect();
    uploader->stopUpload();
    CLOUD_LOG(level::info) << filePath << ", slice[" << part.partIndex
                           << "], sliceuploadtask end, m_start = " << part.rangeBegin
                           << ",m_end = " << part.rangeEnd;
    changePart([&] {
        part.state = code == TransferResult::Success ? SliceFinished : SliceFailed;
        if (code == TransferResult::Success) part.sendBytes = part.partSize;
    });
    if (onFinished)
        onFinished(part.partIndex, code);
    else
        emit terminated(code);
}
