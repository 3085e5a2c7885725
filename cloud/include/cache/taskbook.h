#pragma once
// The owner of all transfer tasks: their records, who belongs to whom, who may work on what.
//
// Each member is one step, one hold of the book's mutex; only a command lets others in when it means thousands of tasks, and
// what comes meanwhile shares the fate of its folder. Nothing foreign is called in a step: no database, host,
// log or queue, nor anything that a caller passed in. What a step makes due, rows to write and keys to queue, is
// delivered when the mutex is free again, on the same thread. A step that makes a task ready queues its key;
// so nothing waits that nobody will look at.
//
// Ready are: a file by itself, as soon as it waits; a root (a folder without a folder above it), when its scan
// has ended, or at once where lists show each file; what waits below a folder that the service has.
//
// Hosts hold the same records and may write them, so order and counters go by copies kept here; every touch of a
// task compares the two.
#include <QHash>
#include <QMutex>
#include <QSet>
#include <QVector>
#include <chrono>
#include <map>
#include <memory>

#include "base/api.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "cache/taskrun.h"
#include "cache/taskstatus.h"

// A request or a scan adds its tasks under the era in which it began. Whoever empties the book or stops
// everything begins a new one, and what still comes from the old one is refused.
struct Era {
    quint64 number = 0;  // 0: whichever is current
    quint64 click = 0;   // the last one on all of the list
    bool operator==(const Era& other) const { return number == other.number; }
};

enum class Gate {
    ClearUp,       // no upload gets a run, those given are revoked
    ClearDown,     // the same for downloads
    PauseUploads,  // no new run for an upload
    Loading,       // as both of the first, while the account's tasks come or go
};

// One scan of a folder task; it ends by TaskBook::endScan.
class CLOUD_API TaskScan {
public:
    const CloudFileBasePtr& folder() const { return m_folder; }
    Era era() const { return m_era; }
    bool isRevoked() const { return m_revoked.loadAcquire() != 0; }  // by a pause, a stop or a gate

private:
    friend class TaskBook;
    CloudFileBasePtr m_folder;
    Era m_era;
    QAtomicInt m_revoked{0};
    bool m_hasNewLogin = false;  // as for a run; guarded by the book's mutex
};
using TaskScanPtr = std::shared_ptr<TaskScan>;

class TaskStore;

class CLOUD_API TaskBook {
public:
    using Keys = QVector<QString>;
    using Tasks = QVector<CloudFileBasePtr>;

    enum class Shape { Tree, Files, Flat };  // what that means for tasks: cache/taskstore.h

    TaskBook(TaskStore& store, Shape shape);
    ~TaskBook();

    // ---- who is there ----
    CloudFileBasePtr at(const QString& lsid) const;
    CloudFileBasePtr at(int id) const;
    QString lsidById(int id) const;
    // The newest one; with a parent the newest of those directly in that folder.
    CloudFileBasePtr byPath(int accountId, const QString& localPath, const QString& seqNo,
                            const QString& parent = {}) const;
    Tasks byPaths(int accountId, const QStringList& localPaths, const QString& seqNo,
                  const QString& parent) const;  // each its own or null
    // For hosts, which may hide a task from it. Whoever looks whether something has a task already uses the others.
    CloudFileBasePtr shownByPath(int accountId, const QString& localPath, const QString& seqNo) const;
    void showByPath(const QString& lsid, bool isShown);
    Tasks all() const;                                         // in lsid order
    Tasks roots(Direction direction) const;                    // all that lists may show, in order of their ids
    Tasks tops(Direction direction) const;                     // without a folder above them, in the same order
    QVector<QSharedPointer<CloudFolder>> rootFolders() const;  // of both directions, in lsid order
    // Everything below a folder task, breadth first; the folders in it only when asked for.
    Tasks below(const QString& folder, bool withFolders) const;
    Tasks children(const QString& folder) const;  // directly below
    Tasks foldersBelow(const QString& folder) const;
    CloudFileBasePtr rootAbove(const QString& lsid) const;  // which was asked for with this task in it, or null
    // Downloads of this file at the service, in lsid order.
    Tasks downloadsOf(const QString& sid) const;
    Tasks downloadsOf(const QString& name, const QString& sid) const;
    Tasks uploadsOf(const QString& localPath) const;  // likewise
    bool hasRun(const QString& lsid) const;
    Tasks inWork(Direction direction) const;  // those that have one

    // ---- sums and pages, which cost the same however many tasks there are ----
    struct Sums {                   // of what was made for a folder at the top
        qint64 size = 0, done = 0;  // without the stopped ones
        qint64 finished = 0;        // bytes of the finished ones
        int tasks = 0, waiting = 0, pausing = 0, unfinished = 0, stoppedFiles = 0;
    };
    Sums sumsBelow(const QString& root) const;
    int openDownloads() const;
    bool hasUnfinished(Direction direction) const;  // at the top
    // What is under way below a folder: those in hand first, then the waiting, then the held, each in the order of
    // below(). From a position, which counts from 0; total: how many there are.
    Keys page(const QString& folder, int start, int count, int& total);
    // What has been finished of an upload or a download, the newest task first.
    Keys finishedPage(const QString& root, int start, int count, int& total) const;
    // The same at the top: the tasks that the list of a direction shows, by their ids, and those that have ended. Of the mounted
    // drive's the first few that run come before all others.
    struct TopSums {  // of the first
        int tasks = 0, busy = 0, pausing = 0, startable = 0, pausable = 0;
        int limited = 0;  // files on their way up
        qint64 total = 0, left = 0;
    };
    TopSums topSums(int accountId, Direction direction) const;
    Tasks topPage(int accountId, Direction direction, int start, int count, int& total) const;
    Tasks endedPage(int accountId, int start, int count, int& total) const;

    // ---- coming and going ----
    // Below a held or failed folder a task comes as held. Whoever makes it calls it, once its row is written. False: its era
    // is over, its folder is gone or stopped, or somebody has asked for the same just before, which onItsWay() finds.
    bool add(const CloudFileBasePtr& task, Era era = {});
    QVector<bool> add(const Tasks& tasks, Era era);  // as many as a moment allows, in one step
    // What brings the same to the same folder already, or null. When a download is asked for again, it doesn't end before it
    // has looked at the service once more.
    CloudFileBasePtr onItsWay(const CloudFileBase& asked) const;
    CloudFileBasePtr askAgain(const CloudFileBase& file);
    // Its folder is asked for again: a file comes or goes as it is by now, also if it had arrived, and a folder that was
    // stopped takes in again what is found in it.
    void bringAnew(const Keys& keys);
    void hasRow(const QString& lsid, int id);  // from now on it is found by its row's id, and may come down
    void remove(const Keys& keys);             // revokes their runs
    // Forgets all tasks, once a command that is at a long list has come to its end; runs live on until theirs. New eras begin.
    // Gives what was in it: of a long list that takes its time to go, which nobody should have to wait for.
    std::shared_ptr<void> clear();

    // The account's tasks as its rows tell them: what was under way waits, what was pausing is held, and what lies
    // below a held or stopped root takes its state. Nothing is queued before somebody starts it.
    void load(const Tasks& tasks);
    void expect(int tasks);  // that come part by part: none of them has to wait while the book's tables grow

    // ---- commands: with all below, and the roots above; what they change has its rows when they return ----
    void start(const Keys& keys);
    void goOn(const Keys& keys);  // the same without a person's wish: what somebody holds stays held
    // What has failed for want of a login, or is just about to, goes on in this way. So does what the safe box was closed for.
    static constexpr int Everybody = -1;
    void hasLoggedIn(int accountId = Everybody);
    void pause(const Keys& keys);
    void stop(const Keys& keys);
    // The next command names all of a list: a pause also means what requests that have begun before are still to ask for.
    void clickAll(Direction direction, bool isPause);
    // What was found again by a scan or a request goes on as if started, unless somebody holds it or works on it.
    void wake(const QString& lsid);

    // ---- single facts ----
    // What callers of the cache write: held, pausing and stopped also revoke the run. Nothing is rolled up.
    void setStatus(const Keys& keys, int status);
    void setError(const QString& lsid, qint64 error);
    void setSize(const QString& lsid, qint64 size);
    void setCurrentSize(const QString& lsid, qint64 size);
    void touched(const QString& lsid);  // path, parent or another field that the book keeps a copy of
    void recount(const QString& lsid);  // status, error or a size: the counters of its root follow
    // As load() leaves a root, its record shows what its row said; from now on it shows what lies below.
    void showCounters(const QString& root);
    // What the row of a task says: a folder that a person holds is held, also while sent files below it wait for
    // their report and its record shows them.
    int rowStatus(const CloudFileBase& task) const;
    // The service has the folder: it gets the id and what waits below it is called. Without an id an upload's keeps its own,
    // and nothing happens when somebody has missed it since.
    void folderExists(const QString& lsid, const QString& sid = {});
    // The service doesn't have it any more, nor what had arrived in it: that goes up once more. Nothing happens when it has
    // got another id meanwhile. isMoved: it lies elsewhere now, where what has been begun in it would still go.
    void folderIsGone(const QString& lsid, const QString& sid, bool isMoved = false);
    // The root above, or the task itself, shows what lies below it. True: it has failed as a whole, but something
    // below it still moves; to be looked at again.
    bool rollUp(const QString& lsid);
    // What somebody wrote by hand below an upload root, made consistent: a waiting file with an error has failed, one
    // below a folder that is being paused is held. How many there were.
    int failStrays(const QString& root);
    int holdStrays(const QString& root);
    void settle(const QString& lsid);  // a pausing task whose key has left the sets of those under way

    // ---- uploads and the folder above them ----
    // An upload begins when the service has its folder, and then notes where that is. Until then it is parked: on no
    // queue, and called by whatever becomes of the folder. Below one that can't be made it fails for the same reason.
    enum class Way { Open, Waits, Closed };        // closed: for good, or until somebody starts it again
    Way wayOf(const QString& lsid, qint64& code);  // the code tells why it is closed
    void park(const QString& lsid);                // who has its run: TaskRun::park()
    void unpark(const Keys& keys);                 // somebody else sees to them
    bool isParked(const QString& lsid) const;
    Keys parkedBelow(const QString& folder) const;  // directly
    void callParked(const QString& folder);         // of those the ones that needn't wait any more
    bool hasParked() const;
    // For a loop that comes by every second as long as there are any. Gives those whose folder has no task any more,
    // together by folder: only a repair can help them.
    QVector<Keys> lookAfterParked();

    // Whoever looks into its folder the next time would bring it again.
    bool isNeeded(const QString& lsid) const;
    // Nobody can do anything with them any more: they are over, with all that belongs to them, and in no list.
    Tasks spent() const;

    // ---- scans ----
    void askScan(const QString& folder);  // its key goes to the scan queue
    // Null: not now. isAsked: by whoever has just made the folder, and looks into it himself.
    TaskScanPtr beginScan(const QString& folder, bool isAsked = false);
    TaskScanPtr scanOf(const QString& folder) const;
    TaskScanPtr scanAbove(const QString& folder) const;  // likewise, or that of the task at the top which it belongs to
    // A folder below can't be listed: it alone has failed, until it is started or a scan finds it again.
    void failListing(const QString& folder, qint64 code);
    void endScan(const TaskScanPtr& scan, qint64 code);

    // ---- keys ----
    // The maker of these tasks has finished: whatever of them is ready is queued, now and after a gate opens.
    void call(const Keys& keys);
    void called(const Keys& keys);  // somebody else has put their keys on a queue

    // ---- gates and eras ----
    void shut(Gate gate);
    void open(Gate gate);  // calls again whatever had been called and still waits without a run
    bool isShut(Gate gate) const;
    Era era(Direction direction) const;
    Tasks closeEra(Direction direction);  // begins the next one and gives the roots of those before it, in one step
    // Until no run and no scan of this direction is left, except those of threads that wait here themselves, or stay in a
    // hook: the host may be waiting there for the caller.
    bool awaitRuns(Direction direction, std::chrono::milliseconds limit) const;
    bool awaitRun(const QString& lsid, std::chrono::milliseconds limit) const;  // the same of one task

    // Recounts everything and compares; ends the process with a message when something is wrong. For tests.
    void check() const;

private:
    friend class TaskRun;
    struct Entry;
    struct Family;
    struct Stretch;
    struct Core;
    class Step;

    Tasks ofContent(const QString& content, QString (CloudFileBase::*contentOf)() const) const;
    const std::unique_ptr<Core> m_core;
};
