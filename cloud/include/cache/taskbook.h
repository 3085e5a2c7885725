#pragma once
// The task book holds all transfer tasks of one drive, and gives workers the right to work on them (cache/taskrun.h).
// docs/tasks.md tells which event brings a task from one state to the next.
//
// During a step, the thread holds the book's mutex, so that nobody sees half of a change. A command for thousands of
// tasks releases it in between. Tasks that are added to the command's folders meanwhile get the command, too.
//
// While it holds the mutex, the book calls no database, host, log or queue, and no function of the caller. When the
// mutex is free again, the same thread has the rows written and the keys queued.
//
// A step queues the tasks that it makes ready, unless the function's comment leaves that to the caller. Tasks become
// ready at different times:
//  - an upload in a folder: when the service has that folder;
//  - an upload's top folder: when its scan has ended, on the mounted drive as soon as it waits;
//  - every other task: as soon as it waits.
//
// Hosts may call the functions below "finding tasks" except showByPath(), and those below "sums and pages". All others
// are for the library: to change a task, hosts give commands to ICloudDisk (facade/iclouddisk.h).
//
// The host has the same record objects and may write to them. So the book sorts and counts by its own copies of their
// values. It updates a task's copies in functions such as recount() and touched().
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

namespace cloudcore {

// Tells old requests from new ones. A request or a scan notes the era in which it begins, and passes it to
// TaskBook::add(). closeEra() begins a new era for a "stop all", and clear() when a login or logout replaces the
// tasks. From then on add() refuses tasks of older eras.
struct Era {
    quint64 number = 0;  // 0: add() takes the task in any era
    quint64 click = 0;   // number of the last "pause all" or "start all", see TaskBook::clickAll()
    bool operator==(const Era& other) const { return number == other.number; }
};

// While a gate is shut, the tasks behind it get no run.
enum class Gate {
    StopUploads,    // for uploads; shutting it also revokes their runs and scans
    StopDownloads,  // the same for downloads
    PauseUploads,   // for uploads; runs that have begun go on
    // For all tasks, while a login or logout replaces the account's tasks. Shutting it also revokes all runs and scans.
    Loading,
};

}  // namespace cloudcore

// The right to scan one folder task, that is, to look for what lies in the folder. The scan ends with
// TaskBook::endScan().
class CLOUD_API TaskScan {
public:
    const CloudFileBasePtr& folder() const { return m_folder; }
    cloudcore::Era era() const { return m_era; }
    bool isRevoked() const { return m_revoked.loadAcquire() != 0; }  // for example by a pause

private:
    friend class TaskBook;
    CloudFileBasePtr m_folder;
    cloudcore::Era m_era;
    QAtomicInt m_revoked{0};
    bool m_hasNewLogin = false;  // hasLoggedIn() was called since the scan began; guarded by the book's mutex
};
using TaskScanPtr = std::shared_ptr<TaskScan>;

class TaskStore;

class CLOUD_API TaskBook {
public:
    using Direction = cloudcore::Direction;
    using Era = cloudcore::Era;
    using Gate = cloudcore::Gate;
    using Keys = QVector<QString>;
    using Tasks = QVector<CloudFileBasePtr>;

    enum class Shape { Tree, Files, Flat };  // cache/taskstore.h explains them

    TaskBook(TaskStore& store, Shape shape);
    ~TaskBook();

    // ---- finding tasks ----
    CloudFileBasePtr at(const QString& lsid) const;
    CloudFileBasePtr at(int id) const;
    QString lsidById(int id) const;
    // Returns the newest task with this local path and batch number (seqNo), or null. With a parent it looks only at
    // the tasks directly in that folder.
    CloudFileBasePtr byPath(int accountId, const QString& localPath, const QString& seqNo,
                            const QString& parent = {}) const;
    Tasks byPaths(int accountId, const QStringList& localPaths, const QString& seqNo,
                  const QString& parent) const;  // returns byPath() for each path
    // For hosts: the same as byPath(), but null if showByPath() has hidden that task. To see whether a file has a task
    // already, use byPath().
    CloudFileBasePtr shownByPath(int accountId, const QString& localPath, const QString& seqNo) const;
    void showByPath(const QString& lsid, bool isShown);
    Tasks all() const;                        // ordered by lsid; may miss what other threads change meanwhile
    Tasks listed(Direction direction) const;  // the tasks at the top, but on the mounted drive all tasks; ordered by id
    Tasks tops(Direction direction) const;    // the tasks at the top, also on the mounted drive; ordered by id
    QVector<QSharedPointer<CloudFolder>> rootFolders() const;  // the top folders of both directions, ordered by lsid
    // Returns the files below a folder task, level by level. withFolders: also the folders.
    Tasks below(const QString& folder, bool withFolders) const;
    Tasks children(const QString& folder) const;  // directly in it
    Tasks foldersBelow(const QString& folder) const;
    CloudFileBasePtr rootAbove(const QString& lsid) const;  // the top folder above this task, or null
    // Return the downloads of the file or folder with this id at the service, ordered by lsid. With a name, they return
    // only the downloads with this name.
    Tasks downloadsOf(const QString& sid) const;
    Tasks downloadsOf(const QString& name, const QString& sid) const;
    Tasks uploadsOf(const QString& localPath) const;  // of this local file or folder, ordered by lsid
    bool hasRun(const QString& lsid) const;
    Tasks inWork(Direction direction) const;  // the tasks that have a run

    // ---- sums and pages: mostly read from counters, so they are fast for long lists, too ----
    struct Sums {                   // of everything below a top folder; sizes in bytes
        qint64 size = 0, done = 0;  // without stopped tasks
        qint64 finished = 0;        // size of the finished tasks
        int tasks = 0, waiting = 0, pausing = 0, unfinished = 0, stoppedFiles = 0;
    };
    Sums sumsBelow(const QString& root) const;
    int openDownloads() const;
    // Returns whether a task at the top (on the mounted drive: any task) is neither finished nor stopped.
    bool hasUnfinished(Direction direction) const;
    // Returns a page of the unfinished files below a folder, and of the failed folders there. cache/pagerank.h tells
    // their order and what is left out. start counts from 0. Sets total to the length of the whole list.
    Keys page(const QString& folder, int start, int count, int& total);
    // Returns a page of the finished tasks below a top folder, the newest first.
    Keys finishedPage(const QString& root, int start, int count, int& total) const;
    // The next three functions are for the lists that the user sees. These lists show the tasks at the top, on the
    // mounted drive all files and the failed folders.
    //  - topSums() and topPage(): the unfinished tasks of one direction, ordered by id. On the mounted drive, a few
    //    running files come first.
    //  - endedPage(): finished files, and folders in which something has ended. Newest first, without the safe box.
    struct TopSums {
        int tasks = 0, busy = 0, pausing = 0, startable = 0, pausable = 0;
        int limited = 0;             // files that count for the limit of uploads (base/limits.h)
        qint64 total = 0, left = 0;  // bytes
    };
    TopSums topSums(int accountId, Direction direction) const;
    Tasks topPage(int accountId, Direction direction, int start, int count, int& total) const;
    Tasks endedPage(int accountId, int start, int count, int& total) const;

    // ---- adding and removing ----
    // Adds a new task. If its folder is paused, or the service couldn't make it, the task is paused or fails at once.
    // The caller also writes its row, and then passes its key to queueWhenReady(). Returns false if
    //  - the task's folder is stopped,
    //  - an era is given, and it is over or the task's folder isn't in the book,
    //  - or an unfinished task already transfers the same (onItsWay()). This isn't checked for uploads in a folder or
    //    without an era.
    bool add(const CloudFileBasePtr& task, Era era = {});
    QVector<bool> add(const Tasks& tasks, Era era);  // all in one step: pass a long list in parts (inParts())
    // Returns the unfinished task that transfers the same to the same place, or null. An upload in the state "sent"
    // doesn't count: its file may have changed since.
    CloudFileBasePtr onItsWay(const CloudFileBase& asked) const;
    // Like onItsWay(), but for a file. If it finds a download, the download's worker will ask the service once more
    // whether the file has changed.
    CloudFileBasePtr askAgain(const CloudFileBase& file);
    // Call this if the user has requested these tasks again, or if their files have changed.
    //  - A finished or stopped file waits again, or is paused if its folder is. If it had been uploaded, it is sent
    //    only if it has changed.
    //  - A stopped folder accepts again what a scan finds in it. The caller asks for that scan.
    //  - A file that has a run is checked once more before it counts as finished.
    // Tasks below a stopped folder, or in a top folder that has ended, stay as they are.
    void transferAgain(const Keys& keys);
    // Call this when the task's row is written. From then on at(id) finds the task, and a download may begin.
    void setRowId(const QString& lsid, int id);
    void remove(const Keys& keys);  // revokes their runs; the rows stay
    // Forgets all tasks and begins a new era for both directions. First waits until no long command is under way. Runs
    // go on until their workers end them. Returns the old contents, so that the caller destroys them without the mutex:
    // for a long list that takes time.
    std::shared_ptr<void> clear();

    // Loads the account's tasks from their rows. Tasks that were running wait now, and pausing ones are paused.
    // Unfinished tasks below a stopped folder are stopped. Below a paused folder or a failed top folder, they are
    // paused or fail as well, except on the mounted drive. Queues nothing: the caller does that by start() or goOn().
    void load(const Tasks& tasks);
    void reserveMore(int tasks);  // reserves room for this many new tasks: whenever a table grows, other threads wait

    // ---- commands ----
    // start(), goOn(), pause() and stop() also apply to everything below these tasks, and adjust the folders above. All
    // but goOn() write the changed rows before they return, unless the database refuses.
    void start(const Keys& keys);  // for the user: also starts what they have paused
    void goOn(const Keys& keys);   // for the library: what the user has paused stays paused
    // Call this after a login, or when the safe box was opened. Continues the tasks that have failed because no login
    // was valid or the safe box was closed. If a run is about to fail for this reason, its task waits again.
    static constexpr int Everybody = -1;
    void hasLoggedIn(int accountId = Everybody);
    void pause(const Keys& keys);
    void stop(const Keys& keys);
    // Call this before a "start all" or "pause all". After a "pause all", older requests may still add tasks: these are
    // paused, too.
    void clickAll(Direction direction, bool isPause);
    // Call this if a scan or a request has found the task's file or folder again. A failed task then waits again,
    // unless it has a run, is being stopped, or can't go on because of a folder above. Downloads are queued here,
    // uploads by the caller.
    void foundAgain(const QString& lsid);

    // ---- single facts about a task ----
    // Sets a status that a host or another room has chosen. If it means paused, failed, pausing or stopped, also
    // revokes the run. Writes no row, queues nothing, and doesn't roll up the top folder.
    void setStatus(const Keys& keys, int status);
    void setError(const QString& lsid, qint64 error);
    void setSize(const QString& lsid, qint64 size);
    void setCurrentSize(const QString& lsid, qint64 size);
    // Call this after changing the record's path, parent or another field by which the book finds or sorts tasks.
    void touched(const QString& lsid);
    // Call this after changing the record's status, error or size. Updates the counters of the top folder.
    void recount(const QString& lsid);
    // After load(), a top folder's record still has the sizes from its row. From this call on, it has the sums of what
    // lies below it. On the mounted drive load() does this itself.
    void showCounters(const QString& root);
    // Returns the status for the task's row. For a paused folder that is "paused", even if its record shows another
    // state. For example, it may still be running because sent files in it wait for their report to the service.
    int rowStatus(const CloudFileBase& task) const;
    // Call this when the folder exists: an upload's at the service, a download's on the local disk. Queues what waits
    // in it. sid: the folder's id at the service, or empty if its record has the id already. If an upload's folder has
    // no id in either place, it has vanished again at the service, and nothing happens.
    void folderExists(const QString& lsid, const QString& sid = {});
    // Call this when the folder has vanished at the service, and then have it made again. Files that had arrived in it
    // are uploaded again, unless the top folder has ended. Nothing happens if the folder's id is no longer sid, or if
    // the top folder has ended and nothing in it is unfinished.
    // isMoved: the folder still exists at another place. Then unfinished uploads begin again, so that they don't end up
    // there.
    void folderIsGone(const QString& lsid, const QString& sid, bool isMoved = false);
    // Sets the state of the top folder (this task, or the one above it) from what lies below it. Returns true if the
    // folder has an error although something below it still waits or runs: then call this again a little later.
    bool rollUp(const QString& lsid);
    // These two repair files below a top folder, because a host may have written a wrong status into their records.
    // They return how many they have changed. failStrays() marks waiting uploads with an error as failed. pauseStrays()
    // pauses waiting files while the folder is pausing.
    int failStrays(const QString& root);
    int pauseStrays(const QString& root);
    void finishPausing(const QString& lsid);  // a pausing file without a run is paused from now on

    // ---- uploads that wait for their folder ----
    // An upload in a folder begins when the service has that folder. If a worker takes the upload's key earlier, it
    // parks the upload, which then is on no queue until the folder exists or has failed. wayOf() tells the worker:
    //  - Open: the upload may begin.
    //  - Waits: the upload has to be parked.
    //  - Closed: the upload can't begin. It has a final error, or its folder has failed and isn't at the service.
    enum class Way { Open, Waits, Closed };
    Way wayOf(const QString& lsid, qint64& code);  // sets code to the error if Closed, else to 0
    void park(const QString& lsid);                // for a task without a run; else use TaskRun::park()
    void unpark(const Keys& keys);                 // they no longer wait for the folder: the caller queues or ends them
    bool isParked(const QString& lsid) const;
    Keys parkedBelow(const QString& folder) const;  // the parked uploads directly in this folder
    void queueParked(const QString& folder);        // queues the uploads that needn't wait any longer
    bool hasParked() const;
    // A loop calls this every second while there are parked uploads. Queues those that needn't wait any longer, for
    // example because a host has written the folder's id into its record. Returns those whose folder isn't being
    // made, because it has no task or the task is over. They are grouped by folder, so that the caller can repair it.
    QVector<Keys> lookAfterParked();

    // Returns whether a scan may still look into the task's folder. Then keep the task even if it is stopped: without
    // it, the scan would transfer the file again.
    bool isNeeded(const QString& lsid) const;
    // Returns the tasks that can be deleted: stopped tasks that aren't needed (isNeeded()), and all folders of a tree
    // whose top folder has ended.
    Tasks deletableTasks() const;

    // ---- scans ----
    // Queues a scan of the folder. If one is under way, another one follows. A paused folder is scanned only when the
    // pause is over, except on the mounted drive.
    void askScan(const QString& folder);
    // Begins a scan that is due, or that the caller asks for now (isAsked). Returns null if there is none, or if the
    // folder is over, being scanned, paused (except on the mounted drive) or behind a shut gate (except PauseUploads).
    TaskScanPtr beginScan(const QString& folder, bool isAsked = false);
    TaskScanPtr scanOf(const QString& folder) const;     // the scan under way, or null
    TaskScanPtr scanAbove(const QString& folder) const;  // the scan of the top folder above, or of this top folder
    // Call this if a scan can't list a folder that it has found: the folder fails. If an upload's folder isn't at the
    // service yet, it won't be made now, so the uploads in it fail as well. A start or the next scan tries again.
    void failListing(const QString& folder, qint64 code);
    // code: 0 if everything was found, ScanBrokenOff if the rest is to be found later, else why the scan has failed.
    void endScan(const TaskScanPtr& scan, qint64 code);

    // ---- queueing tasks ----
    // Queues these tasks as soon as they are ready (see the top of this file). Complete their records and write their
    // rows before this call.
    void queueWhenReady(const Keys& keys);
    // Call this if you put the keys on a queue yourself. Then open() queues these tasks again after a gate was shut.
    void noteQueued(const Keys& keys);

    // ---- gates and eras ----
    void shut(Gate gate);
    // Queues the waiting tasks again, unless StopUploads, StopDownloads or Loading still keeps them back. Leaves out
    // loaded tasks until they, or others in the same top folder, have been queued: the caller of load() does that.
    void open(Gate gate);
    bool isShut(Gate gate) const;
    Era era(Direction direction) const;
    Tasks closeEra(Direction direction);  // begins a new era; returns what listed() returned at that moment
    // Waits until all runs and scans of this direction have ended. Returns false if time is up. To avoid a deadlock,
    // ignores those of threads that are in this function themselves. After 50 milliseconds, also ignores those of
    // threads that are in a hook.
    bool awaitRuns(Direction direction, std::chrono::milliseconds limit) const;
    // Waits until this task has no run. Returns false if time is up.
    bool awaitRun(const QString& lsid, std::chrono::milliseconds limit) const;

    // For tests. Recounts everything and compares. Ends the process with a message if something is wrong.
    void check() const;

private:
    friend class TaskRun;
    friend struct TaskSpeeds;
    struct Entry;
    struct Family;
    struct Stretch;
    struct Core;
    class Step;

    Tasks ofContent(const QString& content, QString (CloudFileBase::*contentOf)() const) const;
    const std::unique_ptr<Core> m_core;
};
