// The disk side of FileDownloader: writes the received bytes, reports progress, and deletes the downloader after use.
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
constexpr qint64 bufferSizeOnSSD = 256 * 1024;  // fits into the processor's cache
constexpr int reportEveryMs = 100;
constexpr std::chrono::milliseconds askToStopEvery{50};

struct ActiveDownloads {
    // While this mutex is held, no downloader in the list can be deleted.
    QMutex mutex;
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

// Returns the number of bytes read, or 0 or Connection::Ended, as Connection::read() does.
qint64 FileDownloader::readToBuffer() {
    if (!buffer) makeRoom();
    const qint64 count = connection().read(buffer->free(), qMin(buffer->room(), partSize - received));
    if (count <= 0) return count;
    buffer->size += count;
    received += count;
    if (buffer->room() == 0) writeBufferToFile();
    return count;
}

// Writes the buffer. On a solid-state disk its bytes are in the file afterwards; for a hard disk they are queued.
// Returns false if any write of this download has failed.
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
    // push() may have waited for a slow disk. This time must not count as silence of the server.
    noteActivity();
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

// Reports the outcome after all bytes have arrived. Does nothing while writes are still queued.
void FileDownloader::settle() {
    if (queuedWrites > 0 || !isSettling) return;
    if (shouldStop()) return closeAfterStop();
    if (diskFailed) return finish(TransferResult::DiskWriteFailed);
    const bool isRight = written == partSize && file->isInPlace() && (isRange || file->size() == begin + partSize);
    if (!isRight) CLOUD_LOG(level::critical) << describe() << ", the file was deleted, replaced or cut meanwhile";
    finish(isRight ? TransferResult::Success : TransferResult::Failed);
}

void FileDownloader::onTick() {
    // The socket reports only larger amounts, so the few bytes of a slow server are fetched here.
    downloadNextChunk();
    reportProgress(false);
    if (!isSettling || !sinceSettling.hasExpired(pauses().diskWaitMs)) return;
    requestStop();  // drops the writes that are still queued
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

// Waits until no write is queued. Returns false if a stop has ended the wait.
bool FileDownloader::awaitQueuedWrites() {
    std::unique_lock lock(references->mutex);
    while (queuedWrites > 0) {
        references->changed.wait_for(lock, askToStopEvery);
        lock.unlock();  // shouldStop() may wait for a lock, and the disk writer needs this mutex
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
