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
    m_buffer = m_onSSD ? std::make_unique<FileWriteRunnable>(qMin(bufferSizeOnSSD, m_partSize - m_received))
                       : FileWriteRunnablePool::acquire();
    m_buffer->begin(m_file, m_begin + m_received);
}

// Returns the number of bytes read, or 0 or Connection::Ended, as Connection::read() does.
qint64 FileDownloader::readToBuffer() {
    if (!m_buffer) makeRoom();
    const qint64 count = connection().read(m_buffer->free(), qMin(m_buffer->room(), m_partSize - m_received));
    if (count <= 0) return count;
    m_buffer->size += count;
    m_received += count;
    if (m_buffer->room() == 0) writeBufferToFile();
    return count;
}

// Writes the buffer. On a solid-state disk its bytes are in the file afterwards; for a hard disk they are queued.
// Returns false if any write of this download has failed.
bool FileDownloader::writeBufferToFile() {
    if (!m_buffer || m_buffer->size == 0) return !m_diskFailed;
    if (m_readBytes) m_readBytes(m_buffer->offset, m_buffer->bytes());
    if (m_onSSD) {
        const FileBytes bytes = m_buffer->bytes();
        if (m_file->write(&bytes, 1, m_buffer->offset))
            m_written = m_buffer->end() - m_begin;
        else
            m_diskFailed = true;
        m_buffer->begin(m_file, m_begin + m_received);
        reportProgress(false);
        return !m_diskFailed;
    }
    m_buffer->downloader = this;
    m_buffer->isAwaited = m_received == m_partSize;
    addRef();
    ++m_queuedWrites;
    SingleThreadFileTaskProcessor::getInstance()->push(std::move(m_buffer));
    // push() may have waited for a slow disk. This time must not count as silence of the server.
    noteActivity();
    return !m_diskFailed;
}

int FileDownloader::onAttemptEnded(End) {
    const bool isGood = shouldStop() || writeBufferToFile();
    m_buffer.reset();
    return isGood ? TransferResult::Success : TransferResult::DiskWriteFailed;
}

void FileDownloader::complete() {
    m_sinceSettling.start();
    m_isSettling = true;
    settle();
}

// Reports the outcome after all bytes have arrived. Does nothing while writes are still queued.
void FileDownloader::settle() {
    if (m_queuedWrites > 0 || !m_isSettling) return;
    if (shouldStop()) return closeAfterStop();
    if (m_diskFailed) return finish(TransferResult::DiskWriteFailed);
    const bool isRight =
        m_written == m_partSize && m_file->isInPlace() && (m_isRange || m_file->size() == m_begin + m_partSize);
    if (!isRight) CLOUD_LOG(level::critical) << describe() << ", the file was deleted, replaced or cut meanwhile";
    finish(isRight ? TransferResult::Success : TransferResult::Failed);
}

void FileDownloader::onTick() {
    // The socket reports only larger amounts, so the few bytes of a slow server are fetched here.
    downloadNextChunk();
    reportProgress(false);
    if (!m_isSettling || !m_sinceSettling.hasExpired(pauses().diskWaitMs)) return;
    requestStop();  // drops the writes that are still queued
    finish(TransferResult::TimedOut);
}

void FileDownloader::onOutcome() {
    m_isSettling = false;
    m_hasOutcome = true;
    m_file.reset();
    unregisterActiveDownloader();
    reportProgress(true);
}

void FileDownloader::reportProgress(bool always) {
    const qint64 now = m_written;
    if (now == m_reported || (!always && m_sinceReport.isValid() && !m_sinceReport.hasExpired(reportEveryMs))) return;
    m_reported = now;
    m_sinceReport.start();
    emit bytesRecieved(now);
}

bool FileDownloader::prepareWrite(int pressure) {
    if (m_diskFailed || shouldStop()) return false;
    const qint64 gap = diskpacing::gapBetweenWritesMs(pressure);
    if (m_sinceWrite.isValid() && !m_sinceWrite.hasExpired(gap))
        QThread::msleep(ulong(gap - qMin(gap, m_sinceWrite.elapsed())));
    m_sinceWrite.start();
    return true;
}

void FileDownloader::onWritten(Written result, qint64 endOffset) {
    if (result == OnDisk) m_written = endOffset - m_begin;
    const bool isFirstFailure = result == WriteFailed && !m_diskFailed.exchange(true);
    if (isFirstFailure) CLOUD_LOG(level::critical) << "Write file failed: " << m_filePath;
    --m_queuedWrites;
    if (isFirstFailure || m_isSettling) notify();
}

void FileDownloader::onNews() {
    if (m_diskFailed) closeSocket(End::Given, TransferResult::DiskWriteFailed);
    settle();
}

void FileDownloader::addRef() {
    std::lock_guard lock(m_references->mutex);
    ++m_references->count;
}

void FileDownloader::release() {
    const auto held = m_references;
    std::lock_guard lock(held->mutex);
    if (--held->count == 0 && !held->isAwaited) deleteLater();
    held->changed.notify_all();
}

// Waits until no write is queued. Returns false if a stop has ended the wait.
bool FileDownloader::awaitQueuedWrites() {
    std::unique_lock lock(m_references->mutex);
    while (m_queuedWrites > 0) {
        m_references->changed.wait_for(lock, askToStopEvery);
        lock.unlock();  // shouldStop() may wait for a lock, and the disk writer needs this mutex
        if (shouldStop()) return false;
        lock.lock();
    }
    return true;
}

bool FileDownloader::waitForComplete(qint64 timeoutMs) {
    if (!m_hasOutcome) {
        requestStop();
        closeAfterStop();
    }
    std::unique_lock lock(m_references->mutex);
    m_references->isAwaited = true;
    --m_references->count;
    const auto isLetGo = [this] { return m_references->count == 0; };
    bool isInTime = true;
    if (timeoutMs > 0) isInTime = m_references->changed.wait_for(lock, std::chrono::milliseconds(timeoutMs), isLetGo);
    if (!isInTime) {
        CLOUD_LOG(level::critical)
            << "[syncdisk-download-diag] wait downloader refs timeout, cancel pending writes|path=" << m_filePath
            << "|refCount=" << m_references->count;
        requestStop();
    }
    m_references->changed.wait(lock, isLetGo);
    deleteLater();
    return isInTime && !m_diskFailed;
}

void FileDownloader::registerActiveDownloader() {
    QMutexLocker lock(&activeDownloads().mutex);
    const QString key = pathKey(m_filePath);
    if (!activeDownloads().byPath.contains(key, this)) activeDownloads().byPath.insert(key, this);
}

void FileDownloader::unregisterActiveDownloader() {
    QMutexLocker lock(&activeDownloads().mutex);
    activeDownloads().byPath.remove(pathKey(m_filePath), this);
}

void FileDownloader::cancelByFilePath(const QString& path) {
    QMutexLocker lock(&activeDownloads().mutex);
    const QList<FileDownloader*> found = activeDownloads().byPath.values(pathKey(path));
    for (FileDownloader* downloader : found) downloader->stopDownload();
    if (!found.isEmpty())
        CLOUD_LOG(level::info) << "cancel active file downloader by path:" << path << ", count:" << found.size();
}
