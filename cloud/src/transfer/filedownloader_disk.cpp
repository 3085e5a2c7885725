// The way of the bytes to the disk, and the downloader's life around it.
#include <QDir>
#include <QMultiHash>
#include <QMutex>
#include <QThread>

#include "base/log.h"
#include "connection.h"
#include "diskpacing.h"
#include "downloadreferences.h"
#include "filewriterunnable.h"
#include "platform/lasting.h"
#include "transfer/filedownloader.h"
#include "transfer/singlethreadfiletaskprocessor.h"

namespace {
constexpr qint64 bufferSizeOnSSD = 256 * 1024;  // stays in the processor's cache
constexpr int reportEveryMs = 100;
constexpr std::chrono::milliseconds askToStopEvery{50};

struct ActiveDownloads {
    QMutex mutex;  // a downloader that is listed can't be deleted while this is held
    QMultiHash<QString, FileDownloader*> byPath;
};
ActiveDownloads& activeDownloads() { return lasting<activeDownloads>(); }

QString pathKey(const QString& path) { return QDir::cleanPath(QDir::fromNativeSeparators(path)).toLower(); }
}  // namespace

void FileDownloader::makeRoom() {
    buffer = onSSD ? std::make_unique<FileWriteRunnable>(qMin(bufferSizeOnSSD, partSize - received))
                   : FileWriteRunnablePool::acquire();
    buffer->begin(file, begin + received);
}

// Bytes that the connection gives, or what became of it, as Connection says it.
qint64 FileDownloader::readToBuffer() {
    if (!buffer) makeRoom();
    const qint64 count = connection().read(buffer->free(), qMin(buffer->room(), partSize - received));
    if (count <= 0) return count;
    buffer->size += count;
    received += count;
    if (buffer->room() == 0) writeBufferToFile();
    return count;
}

// On a solid-state disk when it returns, else on its way there; false when the disk has refused something.
bool FileDownloader::writeBufferToFile() {
    if (!buffer || buffer->size == 0) return !diskFailed;
    if (readBytes) readBytes(buffer->offset, buffer->bytes());
    if (onSSD) {
        const FileBytes bytes = buffer->bytes();
        if (file->write(&bytes, 1, buffer->offset))
            written = buffer->end() - begin;
        else
            diskFailed = true;
        buffer->begin(file, begin + received);
        reportProgress(false);
        return !diskFailed;
    }
    buffer->downloader = this;
    buffer->isAwaited = received == partSize;
    addRef();
    ++queuedWrites;
    SingleThreadFileTaskProcessor::getInstance()->push(std::move(buffer));
    noteActivity();  // a disk that holds the reading back isn't the server's silence
    return !diskFailed;
}

int FileDownloader::onAttemptEnded(End) {
    const bool isGood = shouldStop() || writeBufferToFile();
    buffer.reset();
    return isGood ? TransferResult::Success : TransferResult::DiskWriteFailed;
}

void FileDownloader::complete() {
    sinceSettling.start();
    isSettling = true;
    settle();
}

// The outcome of a part that has arrived as a whole, once no write of it is queued any more.
void FileDownloader::settle() {
    if (queuedWrites > 0 || !isSettling) return;
    if (shouldStop()) return closeAfterStop();
    if (diskFailed) return finish(TransferResult::DiskWriteFailed);
    const bool isRight = written == partSize && file->isInPlace() && (isRange || file->size() == begin + partSize);
    if (!isRight) CLOUD_LOG(level::critical) << describe() << ", the file was deleted, replaced or cut meanwhile";
    finish(isRight ? TransferResult::Success : TransferResult::Failed);
}

void FileDownloader::onTick() {
    downloadNextChunk();  // a slow server's bytes are too few to wake for
    reportProgress(false);
    if (!isSettling || !sinceSettling.hasExpired(pauses().diskWaitMs)) return;
    requestStop();  // what is still queued isn't written any more
    finish(TransferResult::TimedOut);
}

void FileDownloader::onOutcome() {
    isSettling = false;
    hasOutcome = true;
    file.reset();
    unregisterActiveDownloader();
    reportProgress(true);
}

void FileDownloader::reportProgress(bool always) {
    const qint64 now = written;
    if (now == reported || (!always && sinceReport.isValid() && !sinceReport.hasExpired(reportEveryMs))) return;
    reported = now;
    sinceReport.start();
    emit bytesRecieved(now);
}

bool FileDownloader::prepareWrite(int pressure) {
    if (diskFailed || shouldStop()) return false;
    const qint64 gap = diskpacing::gapBetweenWritesMs(pressure);
    if (sinceWrite.isValid() && !sinceWrite.hasExpired(gap))
        QThread::msleep(ulong(gap - qMin(gap, sinceWrite.elapsed())));
    sinceWrite.start();
    return true;
}

void FileDownloader::onWritten(Written result, qint64 endOffset) {
    if (result == OnDisk) written = endOffset - begin;
    const bool isFirstFailure = result == WriteFailed && !diskFailed.exchange(true);
    if (isFirstFailure) CLOUD_LOG(level::critical) << "Write file failed: " << filePath;
    --queuedWrites;
    if (isFirstFailure || isSettling) notify();
}

void FileDownloader::onNews() {
    if (diskFailed) closeSocket(End::Given, TransferResult::DiskWriteFailed);
    settle();
}

void FileDownloader::addRef() {
    std::lock_guard lock(references->mutex);
    ++references->count;
}

void FileDownloader::release() {
    const auto held = references;
    std::lock_guard lock(held->mutex);
    if (--held->count == 0 && !held->isAwaited) deleteLater();
    held->changed.notify_all();
}

// False after a stop.
bool FileDownloader::awaitQueuedWrites() {
    std::unique_lock lock(references->mutex);
    while (queuedWrites > 0) {
        references->changed.wait_for(lock, askToStopEvery);
        lock.unlock();  // the stop test is the user's
        if (shouldStop()) return false;
        lock.lock();
    }
    return true;
}

bool FileDownloader::waitForComplete(qint64 timeoutMs) {
    if (!hasOutcome) {
        requestStop();
        closeAfterStop();
    }
    std::unique_lock lock(references->mutex);
    references->isAwaited = true;
    --references->count;
    const auto isLetGo = [this] { return references->count == 0; };
    bool isInTime = true;
    if (timeoutMs > 0) isInTime = references->changed.wait_for(lock, std::chrono::milliseconds(timeoutMs), isLetGo);
    if (!isInTime) {
        CLOUD_LOG(level::critical)
            << "[syncdisk-download-diag] wait downloader refs timeout, cancel pending writes|path=" << filePath
            << "|refCount=" << references->count;
        requestStop();
    }
    references->changed.wait(lock, isLetGo);
    deleteLater();
    return isInTime && !diskFailed;
}

void FileDownloader::registerActiveDownloader() {
    QMutexLocker lock(&activeDownloads().mutex);
    const QString key = pathKey(filePath);
    if (!activeDownloads().byPath.contains(key, this)) activeDownloads().byPath.insert(key, this);
}

void FileDownloader::unregisterActiveDownloader() {
    QMutexLocker lock(&activeDownloads().mutex);
    activeDownloads().byPath.remove(pathKey(filePath), this);
}

void FileDownloader::cancelByFilePath(const QString& path) {
    QMutexLocker lock(&activeDownloads().mutex);
    const QList<FileDownloader*> found = activeDownloads().byPath.values(pathKey(path));
    for (FileDownloader* downloader : found) downloader->stopDownload();
    if (!found.isEmpty())
        CLOUD_LOG(level::info) << "cancel active file downloader by path:" << path << ", count:" << found.size();
}
