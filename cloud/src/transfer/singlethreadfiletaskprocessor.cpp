#include "transfer/singlethreadfiletaskprocessor.h"

#include <QRunnable>
#include <algorithm>
#include <chrono>

#include "base/async/processend.h"
#include "base/async/threadretries.h"
#include "base/log.h"
#include "base/steadyms.h"
#include "diskpacing.h"
#include "filewriterunnable.h"
#include "platform/lasting.h"
#include "platform/thread.h"
#include "transfer/filedownloader.h"

namespace {
using std::chrono::milliseconds;

constexpr unsigned processQueueSize = 16;
constexpr size_t mostInBatch = 16;
constexpr size_t enoughForBatch = 4;
constexpr milliseconds waitForMore{100};
constexpr milliseconds idleBeforeRelease{5000};
constexpr milliseconds producerStep{50};
constexpr size_t mostIdleBuffers = 16;
constexpr qint64 slowEnqueueMs = 2000;

std::mutex instanceMutex;
// Never destroyed. Its thread is stopped when the process ends.
std::shared_ptr<SingleThreadFileTaskProcessor>& processWriter() { return lasting<processWriter>(); }
std::shared_ptr<SingleThreadFileTaskProcessor> existingWriter() {
    std::lock_guard lock(instanceMutex);
    return processWriter();
}

std::mutex poolMutex;
// Never destroyed, because the writer's thread may still run after main().
std::vector<std::unique_ptr<FileWriteRunnable>>& idleBuffers() { return lasting<idleBuffers>(); }

using Write = std::unique_ptr<FileWriteRunnable>;

// Cleans up after an entry of the queue. A buffer goes back to the pool, and its download is told the result. A
// QRunnable is deleted, unless its autoDelete() is false.
void settle(Write write, FileDownloader::Written result) {
    if (QRunnable* const task = write->task) {
        if (task->autoDelete()) delete task;
        return;
    }
    FileDownloader* const downloader = write->downloader;
    const qint64 end = write->end();
    // First releases the local file. Otherwise it could still be open when the download reports a success.
    FileWriteRunnablePool::release(std::move(write));
    downloader->onWritten(result, end);
    downloader->release();
}
}  // namespace

std::unique_ptr<FileWriteRunnable> FileWriteRunnablePool::acquire() {
    {
        std::lock_guard lock(poolMutex);
        if (!idleBuffers().empty()) {
            auto buffer = std::move(idleBuffers().back());
            idleBuffers().pop_back();
            return buffer;
        }
    }
    return std::make_unique<FileWriteRunnable>(BufferSize);
}

void FileWriteRunnablePool::release(std::unique_ptr<FileWriteRunnable> buffer) {
    buffer->file.reset();
    buffer->downloader = nullptr;
    buffer->isAwaited = false;
    std::lock_guard lock(poolMutex);
    if (idleBuffers().size() < mostIdleBuffers) idleBuffers().push_back(std::move(buffer));
}

void FileWriteRunnablePool::clear() {
    std::vector<std::unique_ptr<FileWriteRunnable>> buffers;
    std::lock_guard lock(poolMutex);
    buffers.swap(idleBuffers());
}

SingleThreadFileTaskProcessor::SingleThreadFileTaskProcessor(unsigned maxSize)
    : m_capacity(maxSize), m_worker(startThread([this] { consumerLoop(); })) {}

SingleThreadFileTaskProcessor::~SingleThreadFileTaskProcessor() { stop(); }

std::shared_ptr<SingleThreadFileTaskProcessor> SingleThreadFileTaskProcessor::getInstance() {
    std::lock_guard lock(instanceMutex);
    if (!processWriter()) {
        processWriter() = std::make_shared<SingleThreadFileTaskProcessor>(processQueueSize);
        ProcessEnd::atEnd(ProcessEnd::FinishWrites, [writer = processWriter()] { writer->stop(); });
    }
    return processWriter();
}

void SingleThreadFileTaskProcessor::push(QRunnable* task) {
    auto write = std::make_unique<FileWriteRunnable>(0);
    write->task = task;
    write->isAwaited = true;
    push(std::move(write));
}

// The caller must not hold m_mutex: the download's stop test may wait for another lock, and the disk writer's thread
// would have to wait for m_mutex meanwhile.
bool SingleThreadFileTaskProcessor::isWanted(const Write& write) {
    return write->task || !write->downloader->shouldStop();
}

void SingleThreadFileTaskProcessor::push(Write write) {
    const qint64 start = steadyMs();
    bool stillWanted = isWanted(write);
    Lock lock(m_mutex);
    while (stillWanted && !m_stopped && m_queue.size() >= m_capacity) {
        m_changed.wait_for(lock, producerStep);
        lock.unlock();
        stillWanted = isWanted(write);
        lock.lock();
    }
    if (!stillWanted || m_stopped) {
        lock.unlock();
        return settle(std::move(write), FileDownloader::Dropped);
    }
    m_queuedBytes += write->size;
    m_queue.push_back(std::move(write));
    const size_t pending = m_queue.size();
    m_changed.notify_all();
    lock.unlock();

    const qint64 waited = steadyMs() - start;
    if (waited < slowEnqueueMs) return;
    CLOUD_LOG(level::info) << "[syncdisk-download-diag] hdd writer enqueue slow|waitMs=" << waited
                           << "|pressure=" << pressurePercent() << "|pending=" << pending << "|max=" << m_capacity;
}

void SingleThreadFileTaskProcessor::stop() {
    {
        Lock lock(m_mutex);
        m_stopped = true;
        m_changed.notify_all();
    }
    if (m_worker.joinable()) m_worker.join();
}

SingleThreadFileTaskProcessor::Batch SingleThreadFileTaskProcessor::takeBatch(Lock& lock) {
    if (m_queue.empty() &&
        !m_changed.wait_for(lock, idleBeforeRelease, [this] { return m_stopped || !m_queue.empty(); })) {
        lock.unlock();
        FileWriteRunnablePool::clear();
        lock.lock();
    }
    m_changed.wait(lock, [this] { return m_stopped || !m_queue.empty(); });
    const qint64 mostBytes = diskpacing::batchBytes(windowPressure());
    // Waits a moment for more buffers, because several can be written with one call. It doesn't wait if the queue has
    // the last bytes of a download, or a QRunnable.
    m_changed.wait_for(lock, waitForMore, [&] {
        return m_stopped || m_queue.size() >= enoughForBatch || m_queuedBytes >= diskpacing::batchBytes(0) ||
               std::any_of(m_queue.begin(), m_queue.end(), [](const Write& write) { return write->isAwaited; });
    });

    Batch batch;
    qint64 bytes = 0;
    while (!m_queue.empty() && batch.size() < mostInBatch) {
        if (!batch.empty() && (batch.back()->task || m_queue.front()->task)) break;  // a job gets a batch of its own
        const qint64 size = m_queue.front()->size;
        if (!batch.empty() && bytes + size > mostBytes && !m_stopped) break;
        bytes += size;
        m_queuedBytes -= size;
        batch.push_back(std::move(m_queue.front()));
        m_queue.pop_front();
    }
    m_changed.notify_all();
    // Puts the buffers of each download side by side, without changing their order. Neighbouring bytes are then written
    // with one call.
    std::stable_sort(batch.begin(), batch.end(),
                     [](const Write& a, const Write& b) { return std::less<>()(a->downloader, b->downloader); });
    return batch;
}

// Returns how many milliseconds the disk took to write the batch, or 0 for a job.
qint64 SingleThreadFileTaskProcessor::writeBatch(Batch& batch) {
    qint64 costMs = 0;
    if (batch.front()->task) {
        batch.front()->task->run();
        settle(std::move(batch.front()), FileDownloader::OnDisk);
        return 0;
    }
    for (auto first = batch.begin(); first != batch.end();) {
        std::vector<FileBytes> pieces;
        auto next = first;
        do pieces.push_back((*next++)->bytes());
        while (next != batch.end() && (*next)->file == (*first)->file && (*next)->offset == (*std::prev(next))->end());

        FileDownloader::Written result = FileDownloader::Dropped;
        if ((*first)->downloader->prepareWrite(pressurePercent())) {
            const qint64 start = steadyMs();
            m_writeStart = start;
            const bool isGood = (*first)->file->write(pieces.data(), int(pieces.size()), (*first)->offset);
            m_writeStart = 0;
            costMs += steadyMs() - start;
            result = isGood ? FileDownloader::OnDisk : FileDownloader::WriteFailed;
        }
        for (; first != next; ++first) settle(std::move(*first), result);
    }
    return costMs;
}

void SingleThreadFileTaskProcessor::consumerLoop() {
    setCurrentThreadName("diskWriter");
    Lock lock(m_mutex);
    while (!m_stopped || !m_queue.empty()) {
        Batch batch = takeBatch(lock);
        if (batch.empty()) continue;
        const bool isWritten = !m_stopped;
        lock.unlock();
        qint64 costMs = 0;
        if (isWritten)
            costMs = writeBatch(batch);
        else
            for (Write& write : batch) settle(std::move(write), FileDownloader::Dropped);
        lock.lock();
        pace(lock, costMs);
    }
}

void SingleThreadFileTaskProcessor::pace(Lock& lock, qint64 costMs) {
    const diskpacing::Slowness slowness = diskpacing::afterBatch(costMs);
    updatePressureWindow(slowness.pressure, slowness.cooldownMs);
    const int pressure = windowPressure();
    const qint64 sleepMs = qMax(slowness.sleepMs, diskpacing::leastSleepMs(pressure));
    if (sleepMs == 0) return;
    CLOUD_LOG(level::info) << "[syncdisk-download-diag] hdd write batch|costMs=" << costMs << "|sleepMs=" << sleepMs
                           << "|pressurePercent=" << slowness.pressure << "|effectivePressurePercent=" << pressure
                           << "|pendingAfterRun=" << m_queue.size();
    m_changed.wait_for(lock, milliseconds(sleepMs), [this] { return m_stopped.load(); });
}

void SingleThreadFileTaskProcessor::updatePressureWindow(int pressure, qint64 cooldownMs) {
    if (pressure <= 0 || cooldownMs <= 0) return;
    std::lock_guard lock(m_windowMutex);
    const qint64 now = steadyMs();
    if (now >= m_windowEnd || pressure > m_windowValue) {
        m_windowValue = pressure;
        m_windowEnd = now + cooldownMs;
    } else if (pressure == m_windowValue) {
        m_windowEnd = qMax(m_windowEnd, now + cooldownMs);
    }
}

int SingleThreadFileTaskProcessor::windowPressure() const {
    std::lock_guard lock(m_windowMutex);
    return steadyMs() < m_windowEnd ? m_windowValue : 0;
}

int SingleThreadFileTaskProcessor::pendingSize() const {
    Lock lock(m_mutex);
    return int(m_queue.size());
}

qint64 SingleThreadFileTaskProcessor::pendingBytes() const {
    Lock lock(m_mutex);
    return m_queuedBytes;
}

int SingleThreadFileTaskProcessor::backlogPercent() const {
    return m_capacity == 0 ? 0 : int(qMin<qint64>(100, qint64(pendingSize()) * 100 / m_capacity));
}

int SingleThreadFileTaskProcessor::pressurePercent() const {
    return std::max(diskpacing::whileWriting(activeBatchElapsedMs()), windowPressure());
}

qint64 SingleThreadFileTaskProcessor::activeBatchElapsedMs() const {
    const qint64 start = m_writeStart;
    return start == 0 ? 0 : qMax<qint64>(0, steadyMs() - start);
}

int SingleThreadFileTaskProcessor::hddWriteBacklogPercent() {
    const auto writer = existingWriter();
    return writer ? writer->backlogPercent() : 0;
}

int SingleThreadFileTaskProcessor::hddWritePressurePercent() {
    const auto writer = existingWriter();
    return writer ? writer->pressurePercent() : 0;
}

qint64 SingleThreadFileTaskProcessor::hddWriteActiveBatchElapsedMs() {
    const auto writer = existingWriter();
    return writer ? writer->activeBatchElapsedMs() : 0;
}
