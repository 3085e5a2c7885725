#pragma once
// The disk writer: one thread that writes what all FileDownloaders receive for hard disks, and measures how slow the
// disk is. Small files that arrive in one go don't pass through it (see DownloadInProgress::write()).
//
// It writes received buffers in batches. The buffers of one download keep their order, and neighbouring ones are
// written with one call. While the queue is full, downloads have to wait, which limits the memory in use. After a slow
// batch the writer pauses, so that other programs can use the disk. Any thread may call any member.
#include <QtGlobal>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "base/api.h"

class FileDownloader;
class FileWriteRunnable;
class QRunnable;

class CLOUD_API SingleThreadFileTaskProcessor {
public:
    // maxSize: how many buffers may wait in the queue.
    explicit SingleThreadFileTaskProcessor(unsigned maxSize);
    ~SingleThreadFileTaskProcessor();

    // Returns the writer that the whole process shares. The first call creates it.
    static std::shared_ptr<SingleThreadFileTaskProcessor> getInstance();

    // Queues a job of any kind. It runs after everything that was queued before it. Waits while the queue is full.
    // After stop() the job isn't run, only deleted if its autoDelete() is true.
    void push(QRunnable* task);
    // Finishes the current batch, drops the rest of the queue and ends the thread.
    void stop();

    int pendingSize() const;
    qint64 pendingBytes() const;
    unsigned maxSize() const { return m_capacity; }
    qint64 maxBytes() const { return qint64(m_capacity) * 1024 * 1024; }

    // Both return 0 to 100. The backlog tells how full the queue is. The pressure tells how slow the disk has been
    // lately, measured by the time that its writes took.
    int backlogPercent() const;
    int pressurePercent() const;
    qint64 activeBatchElapsedMs() const;  // 0 while nothing is being written

    // The same figures for the writer that the process shares; 0 if there is none yet.
    static int hddWriteBacklogPercent();
    static int hddWritePressurePercent();
    static qint64 hddWriteActiveBatchElapsedMs();

private:
    friend class FileDownloader;
    using Lock = std::unique_lock<std::mutex>;
    using Write = std::unique_ptr<FileWriteRunnable>;
    using Batch = std::vector<Write>;

    // Queues a buffer of a download. Waits while the queue is full. After stop(), or if the download is stopping, the
    // bytes aren't written.
    void push(Write write);
    static bool isWanted(const Write& write);
    void consumerLoop();
    Batch takeBatch(Lock& lock);
    qint64 writeBatch(Batch& batch);
    void pace(Lock& lock, qint64 costMs);
    void updatePressureWindow(int pressure, qint64 cooldownMs);
    int windowPressure() const;

    const unsigned m_capacity;
    mutable std::mutex m_mutex;  // guards m_queue and m_queuedBytes; never held during a write
    std::condition_variable m_changed;
    std::deque<Write> m_queue;
    qint64 m_queuedBytes = 0;
    std::atomic<bool> m_stopped{false};

    std::atomic<qint64> m_writeStart{0};  // in ms of the steady clock; 0: no write is running
    mutable std::mutex m_windowMutex;     // guards m_windowEnd and m_windowValue
    qint64 m_windowEnd = 0;
    int m_windowValue = 0;

    std::thread m_worker;
};
