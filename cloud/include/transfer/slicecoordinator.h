#pragma once
// Transfers the slices of one file side by side: what the sliced download and the sliced upload have in
// common.
//
// start() blocks its thread until the file is done, has failed or was stopped, and gives the one result. It's
// a failure until every slice has been counted as finished and the file as a whole found right; whoever ends
// a run earlier can only say why. Each slice runs on a pool thread with a copy of its record and hands back
// an outcome; all decisions and all changes to the records are made on the thread of start(), under the
// queue's mutex. Callbacks run there too, with no lock held. They and the caller's other objects on that
// thread have a running event loop.
//
// stop() and updateConcurrency() may be called from any thread while start() runs; everything else belongs to
// the thread of start().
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

    // Called once a second while start() runs.
    void setSpeedCallback(std::function<void()> callback) { m_speedCallback = std::move(callback); }
    // Called with the bytes that a later run can count on, each time they have been stored.
    void setCheckpointCallback(std::function<void(qint64)> callback) { m_checkpointCallback = std::move(callback); }

    int start();            // once in the object's life
    void stop(int code);    // the first call decides the result; no code makes a success of unfinished slices
    void dispatchSlices();  // starts as many of the waiting slices as may run now
    void updateConcurrency(int n) override;

protected:
    using Queue = SliceQueue<Slice>;
    using StopTest = std::function<bool()>;

    SliceCoordinator(const QString& filePath, Queue& queue, SliceScheduler& scheduler, StopTest isStopRequested,
                     QObject* parent);

    // A slice under way. Its task works on a copy of the record and keeps it up to date.
    struct Running {
        Running(int index, const Slice& slice) : index(index), slice(slice) {}
        const int index;
        QMutex mutex;  // guards the copy
        Slice slice;
    };

    // What the directions do each in their way. A code other than 0 ends the run with it.
    using Job = std::function<SliceOutcome()>;
    virtual int begin() = 0;                     // before the first slice
    virtual int prepareDispatch() { return 0; }  // before each look for slices to start
    virtual bool isReady(const Slice&) const { return true; }
    virtual int parallelLimit(int granted) { return granted; }
    virtual Job makeJob(const std::shared_ptr<Running>& running, StopTest stopTest) = 0;
    // Is the file still the one that was begun? Asked before a slice counts; a code ends the run, whatever
    // the slice's own outcome.
    virtual int checkFile(const SliceOutcome& outcome) = 0;
    virtual void settle(Slice& slice, const SliceOutcome& outcome) = 0;  // with the queue's mutex held
    virtual void sliceEnded(const Slice& slice, int code) = 0;
    virtual int renewAddresses() = 0;
    virtual int confirm() = 0;  // all slices are finished: is the file?
    virtual void stopping(int) {}
    virtual void end(int result) = 0;                        // no slice runs any more
    virtual bool isDue(const Slice&) const { return true; }  // for a checkpoint while slices run
    virtual bool canLast() const { return true; }            // whether a later run may count on any slice
    virtual int finishedPerCheckpoint() const = 0;
    // Before a checkpoint, on a pool thread. False: some of the bytes since the last one are lost.
    virtual bool makeDurable() { return true; }
    virtual qint64 lastingBytes() const = 0;  // what a later run can count on
    virtual void logPeak(int running, int allowed) const = 0;

    // For the directions' own decisions.
    const QString& filePath() const { return m_filePath; }
    const Queue& queue() const { return m_queue; }
    template <class Change>
    void changeSlices(Change change) {
        QMutexLocker lock(&m_queue.mutex);
        change(m_queue.slices);
    }
    // What a slice's result means in both directions. True: it has failed in a way that is theirs to judge.
    bool hasFailed(int code);
    int countSlices(SliceState state) const;
    int mostRunningSlices() const { return m_mostRunning; }
    void pauseDispatch();         // for a moment, or until a slice succeeds
    void endDispatch();           // before a callback that may take long: others may have our slots
    void abandonRunningSlices();  // a stop alone lets them come to their end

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
    int nextSlice(int from) const;  // -1: none
    void renew();
    bool isOver() const { return m_stopped && m_running.empty(); }
    bool isFinished() const { return countSlices(SliceFinished) == m_queue.slices.size(); }
    bool isStopWanted() const { return isAskedToStop(m_isStopRequested); }
    static bool isAskedToStop(const StopTest& caller);  // by the caller, or by the end of the process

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

    const std::shared_ptr<SliceInbox> m_inbox;  // what other threads have to say
    const std::shared_ptr<std::atomic<bool>> m_abandoned;
    QTimer m_speedTimer, m_checkpointTimer, m_pauseTimer;
    std::vector<std::shared_ptr<Running>> m_running;
    int m_mostRunning = 0;
    int m_granted = 1;
    bool m_isRunning = false;
    bool m_stopped = false;
    int m_stopCode = TransferResult::Success;  // that of a stop before the end
    int m_failure = TransferResult::Success;   // the last slice's that has failed since the last renewal
    bool m_renewalPending = false;
    int m_idleRenewals = 0;  // in a row, without a byte in between
    qint64 m_bytesAtRenewal = 0;

    std::vector<Saved> m_saved;      // the records as they were last stored
    std::future<bool> m_saveResult;  // of storing these:
    std::vector<int> m_savingIndexes;
    QVector<Slice> m_saving;
    std::atomic<bool> m_hasLostBytes{false};  // the disk won't say so again: no checkpoint after that is true
};

extern template class SliceCoordinator<SliceDownloadInfo>;
extern template class SliceCoordinator<SliceUploadInfo>;
