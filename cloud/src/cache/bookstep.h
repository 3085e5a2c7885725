#pragma once
// A step holds the book's mutex from its constructor to its destructor; a long command releases it in between.
// Meanwhile the step collects the rows to write and the keys to queue. The destructor releases the mutex, then writes
// and queues them. Only the sources of the book and of the runs include this file.
#include "bookcore.h"
#include "cache/taskcodes.h"
#include "rootstate.h"

class TaskBook::Step {
public:
    enum class By { Nobody, User };
    explicit Step(TaskBook& book, By by = By::Nobody, Pending command = Pending::Click)
        : core(*book.m_core),
          m_lock(core.mutex),
          m_number(++core.steps),
          m_isByUser(by == By::User),
          m_command(command) {}
    // For a book that nobody else knows yet.
    explicit Step(Core& apart) : core(apart), m_lock(core.mutex), m_number(0), m_isByUser(false) {}
    ~Step();

    // Has these fields of the task's row written; atOnce: before the step is over.
    void due(const Entry& e, const QVector<int>& fields, bool atOnce);
    void changed(const Entry& e);  // when the step ends, the folder at the top is rolled up

    void set(Entry& e, task::State state, qint64 error = 0, int stage = TaskRun::StageUnchanged);
    void setScan(Entry& e, int scan);
    bool takeInAgain(Entry& folder);
    void setPausedFolder(Entry& e, bool isHeld);
    void backToWaiting(Entry& e);  // or to held, if the user has paused a folder above it

    bool add(const CloudFileBasePtr& task, Era era);
    void load(const Tasks& tasks);
    void readNotes(Entry& root);  // takes over rows of a former version, which scanned each folder by itself
    void putIn(Step& made);       // moves the tasks that another step has loaded apart into this book
    // Drops rows of records that the book doesn't have: it has newer ones of the same tasks.
    void keepRowsOf(const Core& book);

    // ---- queueing what is ready ----
    void queueWhenReady(Entry& e);
    void askScan(Entry& folder);  // also during a scan, which may have passed the place already
    void queueBelow(const Entry& folder);
    void queueWanted(Direction direction);
    // Uploads that wait for their folder.
    Way wayOf(Entry& e, qint64& code);
    void park(Entry& e);
    void queueParked(const QString& folder);  // queues those that needn't wait any longer

    // ---- ends ----
    void letGo(Entry& e);  // its run has ended without a result: a pausing task is held, a waiting one is queued
    // The file has arrived, or the folder exists. A folder at the top goes on until its files have ended.
    void finish(Entry& e, TaskStage stage);
    void fail(Entry& e, qint64 code, int stage);
    // Puts the folder at the top into the list of what has ended, also if the user has cleared it from there.
    void showEnded(Entry& e);
    // The folder has vanished at the service: what had arrived in it goes up again.
    void loseBelow(Entry& folder, bool isMoved);
    void lose(Entry& e);                // begins it anew, without the ids that it had at the service
    bool isLost(const Entry& e) const;  // true: this folder, or the one that the file went to, has vanished
    void loseElsewhere(Entry& e);       // does lose() if it went to the old id of a folder that was moved meanwhile
    void bringAnew(Entry& e);
    void beginAnew(Entry& e);  // transfers it again from the first byte
    void revoke(const QString& lsid);
    void revokeAll(Direction direction);

    // ---- commands ----
    // A command marks its tasks first (claim()) and then handles one after the other. Meanwhile a newer command may
    // take a task over, unless it is weaker (see Pending). In long lists the mutex is released for a moment every 5000
    // tasks. Then entries may have been deleted: look them up again.
    bool claim(Entry& e);  // marks it for this command; false: a stronger command, or a stop, is still to handle it
    template <class Work>
    void each(const Keys& keys, Work work) {
        for (const QString& lsid : keys)
            if (Entry* e = core.find(lsid)) claim(*e);
        eachClaimed(keys, work);
    }
    void hold(Entry& e, qint64 reason = task::Ok);  // reason: the error that the tasks get; Ok: they are paused
    void start(Entry& e);
    void cancel(Entry& e);
    // Returns whether a pause or a stop can do anything. Not if the file or the folder at the top has ended; but below
    // another finished folder there may be work.
    bool isCommandable(const Entry& e) const;

    // ---- roots ----
    rootstate::Verdict judge(const Entry& root) const;
    void rollUp(Entry& root);

    Core& core;

private:
    static constexpr int EntriesAtOnce = 5000;
    void letOthersIn(const Tasks& toWrite = {});  // releases the mutex for a moment; writes these rows then
    template <class Work>
    void eachClaimed(const Keys& keys, Work work) {
        for (const QString& lsid : keys) {
            if (++m_worked % EntriesAtOnce == 0) letOthersIn();
            if (Entry* e = core.find(lsid); e && e->commandedIn == m_number) {
                e->pending = Pending::None;
                work(*e);
            }
        }
    }
    // Does the work for the folder and then for everything below it. Returns the folder's entry, which may be another
    // one by now, or null.
    template <class Work>
    Entry* eachFrom(Entry& folder, Work work);
    // Does the work for e, and for what was added below it since the command began.
    template <class Work>
    void withNews(Entry& e, Work work);
    void wake(Entry& e, bool isMeant);  // isMeant: the user has started e or a folder above it, not something below e
    void queue(Entry& e);
    void failRoot(Entry& root, rootstate::Failure failure);

    std::unique_lock<FairMutex> m_lock;
    const quint64 m_number;
    const bool m_isByUser;
    const Pending m_command = Pending::None;
    int m_worked = 0;                 // tasks of long lists that were handled so far
    QVector<TaskRows::Due> m_notes;   // rows to write
    bool m_hasNoted = false;          // letOthersIn() has run
    QVector<CloudFileBasePtr> m_now;  // tasks whose rows are written before the step is over
    TaskQueues::Ready m_ready;        // keys to queue
    struct DownloadEnd {              // of a folder; for the log
        QSharedPointer<CloudFolder> root;
        int oldStatus, oldStage, oldScan;
        bool isFinished;
        void log() const;
    };
    QVector<DownloadEnd> m_downloadEnds;
    QSet<QString> m_roots;      // folders at the top that have to be rolled up
    QSet<QString> m_rescans;    // roots that have to be scanned once more
    QSet<QString> m_commanded;  // folders that this command has dealt with, and everything below them
};
