#pragma once
// One hold of the book's mutex, and what it has made due: rows are noted in the step itself, keys are queued when
// the mutex is free again. Included by the sources of the book and of the runs only.
#include "bookcore.h"
#include "cache/taskcodes.h"
#include "rootstate.h"

class TaskBook::Step {
public:
    enum class By { Nobody, Person };
    explicit Step(TaskBook& book, By by = By::Nobody, Pending command = Pending::Click)
        : s(*book.m_core), m_lock(s.mutex), m_number(++s.steps), m_isByPerson(by == By::Person), m_command(command) {}
    explicit Step(Core& apart) : s(apart), m_lock(s.mutex), m_number(0), m_isByPerson(false) {}
    ~Step();

    void due(const Entry& e, const QVector<int>& fields, bool atOnce);
    void changed(const Entry& e);  // its root is rolled up when the step ends

    void set(Entry& e, task::State state, qint64 error = 0, int stage = TaskRun::StageUnchanged);
    void setScan(Entry& e, int scan);
    bool takeInAgain(Entry& folder);
    void setHeldByPerson(Entry& e, bool isHeld);
    void backToWaiting(Entry& e);  // without anybody's wish

    bool add(const CloudFileBasePtr& task, Era era);
    void load(const Tasks& tasks);
    void readNotes(Entry& root);        // of a former version, which looked into each folder by itself
    void putIn(Step& made);             // all tasks of a step that has made them apart
    void keepRowsOf(const Core& book);  // of others there are newer records, which know more

    // ---- calling: the keys of what is ready ----
    void call(Entry& e);
    void askScan(Entry& folder);  // also while there is one: that may have missed what it is asked for
    void callBelow(const Entry& folder);
    void callAgain(Direction direction);
    // Uploads that wait for their folder.
    Way wayOf(Entry& e, qint64& code);
    void park(Entry& e);
    void callParked(const QString& folder);  // unless they have to wait on

    // ---- ends ----
    void letGo(Entry& e);  // its revoked run has ended: what the command or the gate wanted remains
    void fail(Entry& e, qint64 code, int stage);
    // The folder at the top comes into the list of what has ended; again, if a person has cleared it before.
    void showEnded(Entry& e);
    void loseBelow(Entry& folder, bool isMoved);  // the service doesn't have it any more, nor what had arrived in it
    void lose(Entry& e);                          // one of those
    bool isLost(const Entry& e) const;            // in hand when its folder vanished, it went to the old one
    void loseElsewhere(Entry& e);  // when its folder has been moved, it is still made, or sent, to the old one
    void bringAnew(Entry& e);
    void beginAnew(Entry& e);  // with all of its bytes
    void revoke(const QString& lsid);
    void revokeAll(Direction direction);

    // ---- commands: with all below, and the roots above ----
    // They mean what is there when they begin, unless a newer one has come to mean it since; a stop is final. Of a long list
    // they do a part at a time, and others get at the book in between: an entry that was known before has to be looked up again.
    bool claim(Entry& e);
    template <class Work>
    void each(const Keys& keys, Work work) {
        for (const QString& lsid : keys)
            if (Entry* e = s.find(lsid)) claim(*e);
        eachClaimed(keys, work);
    }
    void hold(Entry& e, qint64 reason = task::Ok);  // Ok: as a person does
    void start(Entry& e);
    void cancel(Entry& e);
    // Finished roots and files are left alone; below a finished folder there may be work.
    bool isCommandable(const Entry& e) const;

    // ---- roots ----
    rootstate::Verdict judge(const Entry& root) const;
    void rollUp(Entry& root);

    Core& s;

private:
    static constexpr int EntriesAtOnce = 5000;
    void letOthersIn(const Tasks& toWrite = {});
    template <class Work>
    void eachClaimed(const Keys& keys, Work work) {
        for (const QString& lsid : keys) {
            if (++m_worked % EntriesAtOnce == 0) letOthersIn();
            if (Entry* e = s.find(lsid); e && e->commandedIn == m_number) {
                e->pending = Pending::None;
                work(*e);
            }
        }
    }
    template <class Work>
    Entry* eachFrom(Entry& folder, Work work);  // itself first; gives it as it is then, or null
    template <class Work>
    void withNews(Entry& e, Work work);
    void wake(Entry& e, bool isMeant);  // by a person: else it is above the one that he has named
    void queue(Entry& e);
    void failRoot(Entry& root, rootstate::Failure failure);

    std::unique_lock<FairMutex> m_lock;
    const quint64 m_number;
    const bool m_isByPerson;
    const Pending m_command = Pending::None;
    int m_worked = 0;  // entries so far
    QVector<TaskRows::Due> m_notes;
    bool m_hasNoted = false;  // some before those
    QVector<CloudFileBasePtr> m_now;
    TaskQueues::Ready m_ready;
    struct DownloadEnd {  // of a folder, for the log
        QSharedPointer<CloudFolder> root;
        int oldStatus, oldStage, oldScan;
        bool isFinished;
        void log() const;
    };
    QVector<DownloadEnd> m_downloadEnds;
    QSet<QString> m_roots;
    QSet<QString> m_rescans;    // roots that have to be scanned once more
    QSet<QString> m_commanded;  // folders that this step has dealt with, and all below them
};
