#pragma once
// The one right to work on a task.
//
// A key on a queue only says that there may be work. Whoever takes one asks for the task's run, which the book
// gives to one thread at a time and only while the task's state allows it. A command or a closing gate takes
// the right away: the run is revoked, its worker lets go when it notices, and what the command wanted remains.
// What the service gave (ids, addresses, bytes) may still be stored by a revoked run.
//
// A run belongs to the thread that took it, which may take it again and gets the same one. It ends once: by
// end(), by giveBack(), or by its last reference going. That gives it back; if somebody has thrown, the task has failed, as
// nobody would call it again. One that was handed over and never got to anybody is called again.
#include <memory>

#include "base/api.h"
#include "base/records/cloudfilebase.h"
#include "cache/taskcodes.h"
#include "cache/taskstatus.h"

class TaskBook;
class TaskRun;
class TaskStore;
using TaskRunPtr = std::shared_ptr<TaskRun>;

// What a run's end has made of its task.
enum class Ending {
    Finished,
    Failed,    // the code counts and stands in the task
    Released,  // somebody had taken it away: the task is what the command made of it
    Over,      // the task had ended before, or is no longer known
};

// Whoever has saved an upload's file since may be why it has failed.
inline bool isOfSaving(qint64 code) {
    return code == result::FileChanged || code == result::FileUnreadable || code == result::FileMissing;
}

// All of it has arrived, or it was just being saved, but it has been missed or asked for again meanwhile: its result is still
// to come.
inline bool goesOn(Ending ending, qint64 code) {
    return ending == Ending::Released && (code == task::Ok || isOfSaving(code));
}

class CLOUD_API TaskRun : public std::enable_shared_from_this<TaskRun> {
public:
    static constexpr int StageUnchanged = -1;

    // Null: not now. That is the normal end of a key that was queued twice or late, and no failure.
    // isOurs: this call has begun the run, so that whoever made it has to end it. Else a caller further up will.
    // alsoHeld: whoever asks means just this task, and not whatever waits.
    static TaskRunPtr take(TaskStore& store, const QString& key, bool* isOurs = nullptr, bool alsoHeld = false);
    static TaskRunPtr take(const QString& lsid, bool* isOurs = nullptr);  // of the disk's store
    ~TaskRun();

    const CloudFileBasePtr& task() const { return m_task; }
    TaskStore& store() const { return m_store; }                     // whose task it is; facts about it go there
    bool isRevoked() const { return m_revoked.loadAcquire() != 0; }  // the only stop test there is
    bool isMine() const;                                             // it hasn't ended and belongs to this thread

    bool begin() { return move(task::State::Running); }  // waiting to running; false: revoked
    bool sent() { return move(task::State::Sent); }  // running to "sent, the service isn't told yet"; false: revoked

    // To another thread: the one that has it hands it over, the next one adopts it.
    void handOver();
    void adopt();

    // Only looked at, parked, prepared or let go without an end: the task waits again. It is put on a queue only
    // if the run had been revoked; else whoever gives it back has seen to its key.
    void giveBack();
    // The same of an upload whose folder the service doesn't have yet: what becomes of that calls it.
    void park();
    // The task waits again, and is put on its queue.
    void callAgain();
    // The task's end. Code 0 finishes it, also when it was paused meanwhile. A stage other than StageUnchanged
    // is stored with a failure.
    Ending end(qint64 code, int stage = StageUnchanged);
    // The same end of many of one store in one step, with one write for all their rows.
    static QVector<Ending> endAll(const QVector<TaskRunPtr>& runs, qint64 code, int stage = StageUnchanged);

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
    Ending end(Step& step, qint64 code, int stage);

    TaskStore& m_store;
    const CloudFileBasePtr m_task;
    // Guarded by the book's mutex, except for the flag, which is read without it.
    QAtomicInt m_revoked{0};
    bool m_over = false;
    bool m_isGone = false;        // a folder that has vanished at the service during this run
    bool m_isMoved = false;       // one above it, to another place there
    bool m_isAskedAgain = false;  // an upload: its file may have changed since its worker has looked for the last time
    bool m_hasNewLogin = false;   // since it began: what fails for want of one goes on
    Qt::HANDLE m_thread = nullptr;
};
