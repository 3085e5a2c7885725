#pragma once
// A step holds the book's mutex from its constructor to its destructor; a long command releases it in between. The step
// collects the rows to write and the keys to queue. The destructor releases the mutex, then writes and queues them.
// Only the sources of the book and of the runs include this file.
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
    // For a separate book that no other thread knows yet, see TaskBook::load().
    explicit Step(Core& apart) : core(apart), m_lock(core.mutex), m_number(0), m_isByUser(false) {}
    ~Step();

    // The step writes these fields into the task's row when it ends. Without atOnce, that may be a little later.
    void due(const Entry& e, const QVector<int>& fields, bool atOnce);
    void changed(const Entry& e);  // e's top folder is rolled up when the step ends

    void set(Entry& e, task::State state, qint64 error = 0, int stage = TaskRun::StageUnchanged);
    void setScan(Entry& e, int scan);
    bool allowRescan(Entry& folder);
    void setPausedFolder(Entry& e, bool isHeld);
    // Lets e wait again. If a folder above it is paused, e becomes paused instead. On the mounted drive, this happens
    // only to files that were finished or stopped: the user may have started the others individually.
    void backToWaiting(Entry& e);

    bool add(const CloudFileBasePtr& task, Era era);
    void load(const Tasks& tasks);
    void readNotes(Entry& root);  // reads rows of an older version, which scanned each folder separately
    void putIn(Step& made);       // moves the tasks of `made` into this book
    // Drops the writes for records that `book` has replaced by newer ones.
    void keepRowsOf(const Core& book);

    // ---- queueing what is ready ----
    void queueWhenReady(Entry& e);
    void askScan(Entry& folder);  // asks for a scan; if one is under way, another one follows it
    void queueBelow(const Entry& folder);
    void queueWanted(Direction direction);
    // These three are for uploads that wait for their folder.
    Way wayOf(Entry& e, qint64& code);
    void park(Entry& e);
    void queueParked(const QString& folder);  // queues the uploads that needn't wait any longer

    // ---- how tasks end or begin again ----
    // Call this if a run has ended without a result: a pausing task is paused, a waiting one is queued.
    void letGo(Entry& e);
    // Call this when the file has arrived or the folder exists. A top folder goes on until its files have ended.
    void finish(Entry& e, TaskStage stage);
    void fail(Entry& e, qint64 code, int stage);
    // Lets the list of finished tasks show e's top folder, even if the user has removed it from there.
    void showEnded(Entry& e);
    // The folder has vanished at the service: files that had arrived in it are uploaded again. isMoved: the folder
    // still exists at another place. Then unfinished uploads begin again, too.
    void uploadAgainBelow(Entry& folder, bool isMoved);
    void uploadAgain(Entry& e);  // forgets sid and psid, and uploads e from the beginning
    // Whether e is a folder that is gone, or a file that was sent to such a folder.
    bool isFolderGone(const Entry& e) const;
    // Calls uploadAgain() if psid still names a folder that was moved at the service.
    void uploadAgainIfMoved(Entry& e);
    void transferAgain(Entry& e);      // call this if e was requested again or its file has changed
    void transferFromStart(Entry& e);  // transfers e again from the first byte
    void revoke(const QString& lsid);
    void revokeAll(Direction direction);

    // ---- commands ----
    // A command marks its tasks (claim()), then works on one after the other. A long command releases the mutex in
    // between. Other threads may delete entries then, so keep no pointers to them. A newer command may take over the
    // tasks that are left, unless it is weaker (see Pending).
    bool claim(Entry& e);  // fails if a stronger command or another stop has marked e, but not reached it yet
    template <class Work>
    void each(const Keys& keys, Work work) {
        for (const QString& lsid : keys)
            if (Entry* e = core.find(lsid)) claim(*e);
        eachClaimed(keys, work);
    }
    void hold(Entry& e, qint64 reason = task::Ok);  // reason: a login error for the tasks, or Ok to pause them
    void start(Entry& e);
    void cancel(Entry& e);
    // Returns false if a pause or a stop comes too late, because e or its top folder is over. Folders below another one
    // are an exception: they may be over and still contain unfinished files.
    bool isCommandable(const Entry& e) const;

    // ---- top folders ----
    rootstate::Verdict judge(const Entry& root) const;
    void rollUp(Entry& root);

    Core& core;
    const DriveRules& rules = core.rules;

private:
    static constexpr int EntriesAtOnce = 5000;
    void letOthersIn(const Tasks& toWrite = {});  // releases the mutex for a moment; may write these rows meanwhile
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
    // Does the work for the folder and then for everything below it. Returns the folder's entry, or null if it was
    // removed. The entry may be another one than before, as a long command releases the mutex in between.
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
    int m_worked = 0;  // how many tasks eachClaimed() has handled
    QVector<TaskRows::Due> m_notes;
    bool m_isLongCommand = false;     // letOthersIn() was called
    QVector<CloudFileBasePtr> m_now;  // tasks whose rows are written before the step is over
    TaskQueues::Ready m_ready;
    struct DownloadEnd {  // the end of a folder's download, for the log
        QSharedPointer<CloudFolder> root;
        int oldStatus, oldStage, oldScan;
        bool isFinished;
        void log() const;
    };
    QVector<DownloadEnd> m_downloadEnds;
    QSet<QString> m_roots;      // top folders that have to be rolled up
    QSet<QString> m_rescans;    // top folders that have to be scanned once more
    QSet<QString> m_commanded;  // folders that this command has handled, with everything below them
};
