#pragma once
// The one thread that writes downloads to hard disks, and the figures that tell how hard the disk pushes
// back.
//
// Buffers are written in batches, each at its own place in its own file and those of one download in arrival
// order; adjoining ones go out together. A full queue holds the producers back, so what is in memory stays
// bounded. After slow batches the writer leaves the disk to others for a while. Any thread may call anything.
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
    // maxSize: how many buffers may wait.
    explicit SingleThreadFileTaskProcessor(unsigned maxSize);
    ~SingleThreadFileTaskProcessor();

    // The process's writer, made by the first download to a hard disk.
    static std::shared_ptr<SingleThreadFileTaskProcessor> getInstance();

    // Any job beside the downloads' own, which runs after what was queued before it. Blocks while the queue is full.
    // After stop() it is dropped; one that deletes itself is also deleted then.
    void push(QRunnable* task);
    // Writes the batch under way, drops the rest and ends the thread.
    void stop();

    int pendingSize() const;
    qint64 pendingBytes() const;
    unsigned maxSize() const { return capacity; }
    qint64 maxBytes() const { return qint64(capacity) * 1024 * 1024; }  // in buffers of full size

    // 0 to 100: how full the queue is; how slow the disk has been lately, by the time that its writes took.
    int backlogPercent() const;
    int pressurePercent() const;
    qint64 activeBatchElapsedMs() const;  // 0 while nothing is being written

    // The same of the process's writer, 0 while there is none.
    static int hddWriteBacklogPercent();
    static int hddWritePressurePercent();
    static qint64 hddWriteActiveBatchElapsedMs();

private:
    friend class FileDownloader;
    using Lock = std::unique_lock<std::mutex>;
    using Write = std::unique_ptr<FileWriteRunnable>;
    using Batch = std::vector<Write>;

    // As for a job; also dropped when its download is stopping.
    void push(Write write);
    static bool isWanted(const Write& write);
    void consumerLoop();
    Batch takeBatch(Lock& lock);
    qint64 writeBatch(Batch& batch);
    void pace(Lock& lock, qint64 costMs);
    void updatePressureWindow(int pressure, qint64 cooldownMs);
    int windowPressure() const;

    const unsigned capacity;
    mutable std::mutex mutex;  // guards queue and queuedBytes; never held while a file is written
    std::condition_variable changed;
    std::deque<Write> queue;
    qint64 queuedBytes = 0;
    std::atomic<bool> stopped{false};

    std::atomic<qint64> writeStart{0};  // by the steady clock, like the next
    mutable std::mutex windowMutex;     // guards the next two
    qint64 windowEnd = 0;
    int windowValue = 0;

    std::thread worker;
};
