#pragma once
// SliceCoordinator transfers the slices of one file, several at a time. It is the common base of the download
// (DownloaderManager) and the upload (UploaderManager).
//
// start() blocks its thread until the file is done, has failed or was stopped, and returns the result. It returns a
// success only if every slice is finished and confirm() has found no problem.
//
// Each slice runs on a pool thread, works on a copy of its record and returns an outcome. Only the thread of start()
// makes decisions and changes the records, under the queue's mutex. This thread also calls the callbacks, without
// holding a lock. While it waits for the slices, it runs an event loop.
//
// Any thread may call stop() and updateConcurrency() while start() runs. Everything else belongs to the thread of
// start().
#include <QEventLoop>
#include <QMutex>
#include <QObject>
#include <QTimer>
#include <functional>
#include <future>
#include <memory>
#include <vector>

#include "base/api.h"
#include "base/slices/slicescheduler.h"
#include "transfer/sliceoutcome.h"
#include "transfer/slicequeue.h"
#include "transfer/slicetiming.h"
#include "transfer/transferresult.h"

class SliceInbox;

template <class Slice>
class CLOUD_API SliceCoordinator : public QObject, public ISliceTask {
public:
    ~SliceCoordinator() override;

    // The callback is called once a second while start() runs, also after stop(): running slices may need minutes.
    void setSpeedCallback(std::function<void()> callback) { m_speedCallback = std::move(callback); }
    // The callback is called each time progress has been stored. It gets the number of bytes that a later run needn't
    // transfer again.
    void setCheckpointCallback(std::function<void(qint64)> callback) { m_checkpointCallback = std::move(callback); }

    int start();  // call it only once for each object
    // Ends the run with this result. Only the first call counts. Success becomes a failure if slices are unfinished.
    void stop(int code);
    void dispatchSlices();  // starts as many waiting slices as are allowed now
    void updateConcurrency(int n) override;

protected:
    using Queue = SliceQueue<Slice>;
    using StopTest = std::function<bool()>;

    SliceCoordinator(const QString& filePath, Queue& queue, SliceScheduler& scheduler, StopTest isStopRequested,
                     QObject* parent);

    // A slice that is being transferred. Its job updates this copy of the record.
    struct Running {
        Running(int index, const Slice& slice) : index(index), slice(slice) {}
        const int index;
        QMutex mutex;  // guards `slice`
        Slice slice;
    };

    // Download and upload implement the following functions in their own way. Where a function returns a result code,
    // any code other than 0 ends the run.
    using Job = std::function<SliceOutcome()>;
    virtual int begin() = 0;                     // called before the first slice
    virtual int prepareDispatch() { return 0; }  // called before waiting slices are started
    virtual bool isReady(const Slice&) const { return true; }
    virtual int parallelLimit(int granted) { return granted; }
    virtual Job makeJob(const std::shared_ptr<Running>& running, StopTest stopTest) = 0;
    // Called after each slice. Checks that the local file is still the same, and for a download also the remote file's
    // length. A code other than 0 ends the run, even if the slice has succeeded.
    virtual int checkFile(const SliceOutcome& outcome) = 0;
    virtual void settle(Slice& slice, const SliceOutcome& outcome) = 0;  // updates the record, under the queue's mutex
    virtual void sliceEnded(const Slice& slice, int code) = 0;
    virtual int renewAddresses() = 0;
    // Returns the transfer's result after the last slice: checks the local file's length (download) or stamp (upload).
    virtual int confirm() = 0;
    virtual void stopping(int) {}
    virtual void end(int result) = 0;                        // called when no slice is running any more
    virtual bool isDue(const Slice&) const { return true; }  // false: this slice isn't worth a checkpoint yet
    virtual bool canBeResumed() const { return true; }       // false: no checkpoints, as later runs can't use the bytes
    virtual int finishedPerCheckpoint() const = 0;
    // Makes sure that the written bytes are on the local disk, so that a checkpoint may count them. It may be called on
    // a pool thread. Returns false if some bytes written since the last checkpoint are lost.
    virtual bool makeDurable() { return true; }
    virtual qint64 lastingBytes() const = 0;  // bytes that a later run needn't transfer again
    virtual void logPeak(int running, int allowed) const = 0;

    const QString& filePath() const { return m_filePath; }
    const Queue& queue() const { return m_queue; }
    template <class Change>
    void changeSlices(Change change) {
        QMutexLocker lock(&m_queue.mutex);
        change(m_queue.slices);
    }
    // Handles the codes that mean the same for download and upload: a success, a stop and an expired address. Returns
    // true if the code is a failure that the caller has to handle.
    bool hasFailed(int code);
    int countSlices(SliceState state) const;
    int mostRunningSlices() const { return m_mostRunning; }
    void pauseDispatch();  // starts no further slice for a while, or until a running one succeeds
    // Lets other files start slices instead of this one. Call it before a callback that may take long.
    void endDispatch();
    // Makes the running slices stop at once. Without this call they may continue to their end after stop().
    void abandonRunningSlices();

private:
    struct Saved {
        int state;
        qint64 doneBytes;
    };
    enum class Save { Changed, All };

    void run();
    int judge();
    void handleInbox();
    void handleOutcome(int index, const SliceOutcome& outcome);
    void startSlice(int index);
    void runAside(std::function<void()> job);
    int nextSlice(int from) const;  // the next slice that can start, or -1
    void renew();
    bool isOver() const { return m_stopped && m_running.empty(); }
    bool isFinished() const { return countSlices(SliceFinished) == m_queue.slices.size(); }
    bool isStopWanted() const { return isAskedToStop(m_isStopRequested); }
    static bool isAskedToStop(const StopTest& caller);  // True also when the process is ending

    void collectProgress();
    void save(Save what);
    bool isSaveDone() const;
    void takeSaved();
    void forgetUnsaved();
    bool isUnsaved(int index) const;
    int unsavedFinishedSlices() const;

    const QString m_filePath;
    Queue& m_queue;
    SliceScheduler& m_scheduler;
    const StopTest m_isStopRequested;
    const SliceTiming m_timing = SliceTiming::current();
    std::function<void()> m_speedCallback;
    std::function<void(qint64)> m_checkpointCallback;

    const std::shared_ptr<SliceInbox> m_inbox;  // messages from other threads
    const std::shared_ptr<std::atomic<bool>> m_abandoned;
    QTimer m_speedTimer, m_checkpointTimer, m_pauseTimer;
    std::vector<std::shared_ptr<Running>> m_running;
    int m_mostRunning = 0;
    int m_granted = 1;
    bool m_isRunning = false;
    bool m_stopped = false;
    int m_stopCode = TransferResult::Success;  // the code given to stop()
    int m_failure = TransferResult::Success;   // the code of the slice that failed last; new addresses reset it
    bool m_renewalPending = false;
    // How often new addresses were needed since the last progress. After too many times the run ends.
    int m_idleRenewals = 0;
    qint64 m_bytesAtRenewal = 0;

    std::vector<Saved> m_saved;  // state and bytes of each slice, as last stored
    // The checkpoint that is being stored now: its result, and the slices in it.
    std::future<bool> m_saveResult;
    std::vector<int> m_savingIndexes;
    QVector<Slice> m_saving;
    // True once written bytes were lost. The disk reports this only once, so no later checkpoint can be trusted.
    std::atomic<bool> m_hasLostBytes{false};
};

extern template class SliceCoordinator<SliceDownloadInfo>;
extern template class SliceCoordinator<SliceUploadInfo>;
