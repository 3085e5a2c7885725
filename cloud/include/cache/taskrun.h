#pragma once
// A run is the right to work on one task.
//
// A key on a queue only says that there may be work. The worker that takes the key asks for the task's run. The book
// gives a run to one thread at a time, and only while the task's state allows it.
//
// The book revokes a run for a pause, a stop, a gate that shuts (except Gate::PauseUploads), or if the failure of a
// folder above also applies to the task. The worker has to ask isRevoked() again and again, and let go if it is true.
// After that a pausing task is paused, a stopped one stays stopped, and one behind a gate waits. A revoked run may
// still store what the service has told: ids, addresses, the number of bytes.
//
// A run belongs to the thread that took it. When this thread calls take() again, it gets the same run. A run ends once:
// by end(), giveBack(), park() or queueAgain(), or when its last reference goes. In that last case
//  - the task waits again, as after giveBack();
//  - but if an exception is the reason, the task fails, because nobody would queue it again;
//  - and if the run was handed over and no thread has adopted it, the task is queued again.
#include <memory>
#include <optional>

#include "base/api.h"
#include "base/records/cloudfilebase.h"
#include "cache/taskcodes.h"
#include "cache/taskstatus.h"
#include "platform/filetruth.h"

class TaskBook;
class TaskRun;
class TaskStore;
using TaskRunPtr = std::shared_ptr<TaskRun>;

namespace cloudcore {

// What the end of a run has made of its task.
enum class Ending {
    Finished,
    Failed,    // the task has the error now; after StopRequested it has none and is paused
    Released,  // neither: for example, the run was revoked, or the task was requested again
    Over,      // the run or the task had ended before, or the task is no longer known
};

}  // namespace cloudcore

// Returns whether an upload may have failed because another program was just saving the file.
inline bool isOfSaving(qint64 code) {
    return code == result::FileChanged || code == result::FileUnreadable || code == result::FileMissing;
}

// Returns true if the host needn't be told this result, because the task goes on. For example, it was requested again.
// The host is told all failures, also if the task goes on, except those of isOfSaving().
inline bool goesOn(cloudcore::Ending ending, qint64 code) {
    return ending == cloudcore::Ending::Released && (code == task::Ok || isOfSaving(code));
}

class CLOUD_API TaskRun : public std::enable_shared_from_this<TaskRun> {
public:
    static constexpr int StageUnchanged = -1;

    // The bytes of a tiny file may be transferred together with those of others, before the file's own transfer runs.
    // This tells the file's transfer that it needn't request them again.
    struct Ahead {
        QString url;
        FileStamp sent;                     // upload: the local file's stamp from before it was read
        std::optional<QByteArray> fetched;  // download: the whole content
    };
    Ahead ahead;  // only the thread that has the run uses it

    // Returns the task's run: the one that this thread has already, else a new one. Returns null if another thread has
    // the run, or if the task's state or a gate doesn't allow a new one. Null is normal for a key that was queued twice
    // or comes late.
    // isOurs is set to true if this call has begun the run; then the caller has to end it. If this thread had the run
    // already, a function further up the call stack does so.
    // alsoHeld: also gives the run of a file that is paused or has failed, for a caller that wants just this file.
    static TaskRunPtr take(TaskStore& store, const QString& key, bool* isOurs = nullptr, bool alsoHeld = false);
    static TaskRunPtr take(const QString& lsid, bool* isOurs = nullptr);  // for a task in CloudDiskCache
    ~TaskRun();

    const CloudFileBasePtr& task() const { return m_task; }
    TaskStore& store() const { return m_store; }  // what is learnt about the task is stored there
    // True if the worker has to let go.
    bool isRevoked() const { return m_revoked.loadAcquire() != 0; }
    bool isMine() const;  // true while this thread has the run and hasn't ended it

    // Marks the task as running, unless it is a top folder. Returns false if the run is revoked.
    bool begin() { return move(task::State::Running); }
    // Call this when all bytes are sent, before the service is told so. Returns false if the run is revoked.
    bool sent() { return move(task::State::Sent); }

    // Pass the run to another thread: the old thread calls handOver(), then the new one adopt().
    void handOver();
    void adopt();

    // Ends the run without a result. The task waits again, and the caller has to get it queued. But if the run was
    // revoked, this function does the rest: it queues a task that waits, and a pausing task becomes paused.
    void giveBack();
    // Ends the run like giveBack(), for an upload whose folder the service doesn't have yet. The upload is queued when
    // the folder exists. If the folder fails, the upload fails, too.
    void park();
    // Ends the run like giveBack(), and queues the task if it waits.
    void queueAgain();
    // Ends the run with a result: code is 0 for success, else the reason of the failure. A success counts even if the
    // task was paused meanwhile. It also counts for a stopped upload, unless its file was requested again. Returns what
    // became of the task. stage is stored with a failure, unless it is StageUnchanged.
    cloudcore::Ending end(qint64 code, int stage = StageUnchanged);
    // Ends several runs of one store with the same code, in one step, and writes their rows together.
    static QVector<cloudcore::Ending> endAll(const QVector<TaskRunPtr>& runs, qint64 code, int stage = StageUnchanged);

private:
    friend class TaskBook;
    TaskRun(TaskStore& store, const CloudFileBasePtr& task) : m_store(store), m_task(task) {}
    TaskRun(const TaskRun&) = delete;
    bool move(task::State state);
    template <class Step, class Last>
    void close(Step& step, Last last);
    template <class Step>
    void giveBack(Step& step, bool isParked);
    template <class Step>
    cloudcore::Ending end(Step& step, qint64 code, int stage);
    template <class Step, class Entry>
    bool hasArrivedAfterStop(const Step& step, const Entry& e) const;
    template <class Step, class Entry>
    bool prepareNextRun(Step& step, Entry& e) const;
    template <class Step, class Entry>
    bool isExcused(const Step& step, const Entry& e, qint64 code) const;

    TaskStore& m_store;
    const CloudFileBasePtr m_task;
    // The book's mutex guards these members; m_revoked is also read without it.
    QAtomicInt m_revoked{0};
    bool m_over = false;
    bool m_isGone = false;   // since the run began, this folder or a folder above this file has vanished at the service
    bool m_isMoved = false;  // since the run began, a folder above was moved at the service
    // An upload was requested again: its file may have changed since the worker last looked at it.
    bool m_isUploadAskedAgain = false;
    // hasLoggedIn() was called since the run began: if the run fails for want of a login, the task waits again.
    bool m_hasNewLogin = false;
    Qt::HANDLE m_thread = nullptr;  // null while the run is being handed over
};
