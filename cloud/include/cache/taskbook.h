#pragma once
// The task book holds all transfer tasks of one drive: their records, the folders that they lie in, and who may work
// on which task (cache/taskrun.h). docs/tasks.md tells which event brings a task from one state to the next.
//
// A change is one step: it holds the book's mutex, so that nobody sees half of it. A command on thousands of tasks
// releases the mutex in between. A task that is added to a folder meanwhile is treated like that folder.
//
// While it holds the mutex, the book calls no database, host, log or queue, and no function of the caller. It collects
// the rows to write and the keys to queue. The same thread delivers them when the mutex is free again.
//
// A step queues the tasks that it makes ready. Where the caller has to do that, the function's comment says so. These
// are ready:
//  - an upload in a folder: when the service has that folder;
//  - an upload folder at the top: when its scan has ended, on the mounted drive as soon as it waits;
//  - every other task: as soon as it waits.
//
// A host has the same records and may write them. That's why the book sorts and counts by copies of their values. The
// copies follow when the book counts the task anew, as in recount().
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

// Tells old requests from new ones. A request or a scan notes the era in which it begins, and passes it to
// TaskBook::add(). closeEra() begins a new era for a "stop all", and clear() when the account's tasks are exchanged.
// From then on add() refuses tasks of older eras.
struct Era {
    quint64 number = 0;  // 0: add() takes the task in any era
    quint64 click = 0;   // number of the last "pause all" or "start all", see TaskBook::clickAll()
    bool operator==(const Era& other) const { return number == other.number; }
};

// While a gate is shut, the tasks behind it get no run.
enum class Gate {
    StopUploads,    // uploads; shutting it also revokes their runs and scans
    StopDownloads,  // the same for downloads
    PauseUploads,   // uploads; runs that have begun go on
    Loading,        // as StopUploads and StopDownloads together, while a login or logout exchanges the account's tasks
};

// The right to scan one folder task, that is, to look for what lies in the folder. The scan ends with
// TaskBook::endScan().
class CLOUD_API TaskScan {
public:
    const CloudFileBasePtr& folder() const { return m_folder; }
    Era era() const { return m_era; }
    bool isRevoked() const { return m_revoked.loadAcquire() != 0; }  // for example by a pause

private:
    friend class TaskBook;
    CloudFileBasePtr m_folder;
    Era m_era;
    QAtomicInt m_revoked{0};
    bool m_hasNewLogin = false;  // hasLoggedIn() was called since it began; guarded by the book's mutex
};
using TaskScanPtr = std::shared_ptr<TaskScan>;

class TaskStore;

class CLOUD_API TaskBook {
public:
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
                  const QString& parent) const;  // the same for each path
    // Does what byPath() does for a host, which may hide a task from this search by showByPath(). To see whether a
    // file has a task already, use byPath().
    CloudFileBasePtr shownByPath(int accountId, const QString& localPath, const QString& seqNo) const;
    void showByPath(const QString& lsid, bool isShown);
    Tasks all() const;                        // in lsid order; others may change the book meanwhile
    Tasks listed(Direction direction) const;  // the tasks at the top, on the mounted drive all tasks; by id
    Tasks tops(Direction direction) const;    // the tasks without a folder above them; by id
    QVector<QSharedPointer<CloudFolder>> rootFolders() const;  // the folders at the top, of both directions; by lsid
    // Returns everything below a folder task, level by level. withFolders: also the folders.
    Tasks below(const QString& folder, bool withFolders) const;
    Tasks children(const QString& folder) const;  // directly in it
    Tasks foldersBelow(const QString& folder) const;
    CloudFileBasePtr rootAbove(const QString& lsid) const;  // the folder at the top that this task belongs to, or null
    // Return the downloads of this file or folder of the service, by lsid; with a name only those of this name.
    Tasks downloadsOf(const QString& sid) const;
    Tasks downloadsOf(const QString& name, const QString& sid) const;
    Tasks uploadsOf(const QString& localPath) const;  // of this local file or folder, by lsid
    bool hasRun(const QString& lsid) const;
    Tasks inWork(Direction direction) const;  // the tasks that have a run

    // ---- sums and pages: from counters, mostly without a walk through the tasks ----
    struct Sums {                   // of everything below a folder at the top; sizes in bytes
        qint64 size = 0, done = 0;  // without stopped tasks
        qint64 finished = 0;        // size of the finished tasks
        int tasks = 0, waiting = 0, pausing = 0, unfinished = 0, stoppedFiles = 0;
    };
    Sums sumsBelow(const QString& root) const;
    int openDownloads() const;
    // Returns whether a task at the top (on the mounted drive: any task) is neither finished nor stopped.
    bool hasUnfinished(Direction direction) const;
    // Returns a page of the unfinished files below a folder, and of the folders there that have failed: first the
    // running ones, then the waiting, then the held. start counts from 0; total is set to the number of all.
    Keys page(const QString& folder, int start, int count, int& total);
    // Returns a page of the finished tasks below a folder at the top, the newest first.
    Keys finishedPage(const QString& root, int start, int count, int& total) const;
    // The lists that the user sees: tasks at the top; on the mounted drive files, and folders that have failed.
    // topSums() and topPage() are about the unfinished ones of one direction, by id; on the mounted drive a few running
    // files come first. endedPage() has finished files, and folders in which something has ended, the newest first.
    struct TopSums {
        int tasks = 0, busy = 0, pausing = 0, startable = 0, pausable = 0;
        int limited = 0;             // files that count against the limit of uploads
        qint64 total = 0, left = 0;  // bytes
    };
    TopSums topSums(int accountId, Direction direction) const;
    Tasks topPage(int accountId, Direction direction, int start, int count, int& total) const;
    Tasks endedPage(int accountId, int start, int count, int& total) const;

    // ---- adding and removing ----
    // Adds a new task; in a folder that is paused or couldn't be made at the service it becomes held. The caller also
    // writes its row, and then passes its key to queueWhenReady(). False: the task's era is over, its folder is stopped (or
    // unknown, if an era is given), or a task for the same is on its way (onItsWay() finds it).
    bool add(const CloudFileBasePtr& task, Era era = {});
    QVector<bool> add(const Tasks& tasks, Era era);  // all in one step: pass a long list in parts (inParts())
    // Returns the unfinished task that transfers the same to the same place, or null. An upload whose bytes are all
    // sent doesn't count: its file may have changed since.
    CloudFileBasePtr onItsWay(const CloudFileBase& asked) const;
    // Does the same for a file, and has a download look at the service once more before it finishes.
    CloudFileBasePtr askAgain(const CloudFileBase& file);
    // The user has requested these tasks again, or their files have changed. A file that had finished or was stopped
    // waits again; one that had gone up is sent only if it has changed. A stopped folder takes in again what a scan
    // finds in it; the caller asks for that scan. A file that has a run is looked at again when that ends. Nothing
    // begins anew below a stopped folder, or if the one at the top has ended.
    void bringAnew(const Keys& keys);
    // The task's row is written and has this id. From now on at(id) finds the task, and a download may begin.
    void hasRow(const QString& lsid, int id);
    void remove(const Keys& keys);  // revokes their runs; the rows stay
    // Forgets all tasks and begins a new era for both directions. Waits until no long command is under way. Runs go
    // on until their workers end them. Returns the old contents: to destroy a long list takes time, so the caller
    // does that, without the mutex.
    std::shared_ptr<void> clear();

    // Takes in the account's tasks as their rows tell them. What was running waits, and what was pausing is held.
    // What is unfinished below a stopped folder is stopped; below a held one it is held, but not on the mounted drive.
    // Queues nothing: the caller does that by start() or goOn().
    void load(const Tasks& tasks);
    void expect(int tasks);  // reserves room for so many more tasks: to grow a large table would hold up others

    // ---- commands ----
    // start(), goOn(), pause() and stop() also mean everything below these tasks, and adjust the folders above. All but
    // goOn() write the changed rows before they return, unless the database refuses.
    void start(const Keys& keys);  // the user wants them to go on
    void goOn(const Keys& keys);   // the library wants that: what the user has paused stays held
    // Goes on, as goOn() does, with what has failed because no login was valid or the safe box was closed. This
    // includes runs that are about to fail with that.
    static constexpr int Everybody = -1;
    void hasLoggedIn(int accountId = Everybody);
    void pause(const Keys& keys);
    void stop(const Keys& keys);
    // Call it before a command for a whole list. After a "pause all", what older requests still add is held.
    void clickAll(Direction direction, bool isPause);
    // A scan or a request has found the task's file again. If the task has failed, it waits again, unless it has a run,
    // is being stopped, or a folder above it is paused or couldn't be made at the service. The caller queues uploads.
    void foundAgain(const QString& lsid);

    // ---- single facts about a task ----
    // Sets a status in the record that a host or another room has chosen. Held, pausing and stopped also revoke the
    // run. No row is written, nothing is queued, and the folder at the top isn't rolled up.
    void setStatus(const Keys& keys, int status);
    void setError(const QString& lsid, qint64 error);
    void setSize(const QString& lsid, qint64 size);
    void setCurrentSize(const QString& lsid, qint64 size);
    // The caller has changed the record's path, parent or another field that the book copies.
    void touched(const QString& lsid);
    // The caller has changed the record's status, error or size. Updates the counters of the folder at the top.
    void recount(const QString& lsid);
    // After load() a folder's record shows the sizes of its row (not on the mounted drive). From this call on, it shows
    // the sums of what lies below it.
    void showCounters(const QString& root);
    // Returns the status for the task's row. For a paused folder that is "held", even while the record shows another
    // state, for example because sent files in it wait for their report.
    int rowStatus(const CloudFileBase& task) const;
    // The folder exists now: an upload's at the service, a download's on this disk. What waits in it is queued. sid
    // is the id at the service. Without one an upload's folder keeps the id that it has; if it has none, it has
    // vanished again, and nothing happens.
    void folderExists(const QString& lsid, const QString& sid = {});
    // The service no longer has the upload folder with this id. What had arrived in it goes up again, unless the folder
    // at the top has ended; the caller sees to it that the folder is made again. Nothing happens if the folder has
    // another id by now. isMoved: the folder still exists, but elsewhere. Then unfinished uploads begin anew as well,
    // or they would end up there.
    void folderIsGone(const QString& lsid, const QString& sid, bool isMoved = false);
    // Sets the state of the folder at the top (this task, or the one above it) from what lies below it. True: the
    // folder has an error, though something below it still waits or runs. Then the caller calls again a little later.
    bool rollUp(const QString& lsid);
    // Correct what a host has written into the records below an upload folder at the top, and return how many files
    // they have changed. failStrays() marks waiting files with an error as failed. holdStrays() marks waiting files as
    // paused while the folder is pausing.
    int failStrays(const QString& root);
    int holdStrays(const QString& root);
    void settle(const QString& lsid);  // a pausing file that has no run any more is held from now on

    // ---- uploads that wait for their folder ----
    // An upload begins when the service has its folder. A worker that takes its key before parks the upload: it is on
    // no queue until the folder exists or has failed. In the second case the upload fails, too. Open: the upload may
    // begin. Waits: it has to be parked. Closed: it has a final error, or its folder has failed.
    enum class Way { Open, Waits, Closed };
    Way wayOf(const QString& lsid, qint64& code);  // code: why it is closed, else 0
    void park(const QString& lsid);                // only without a run; else TaskRun::park()
    void unpark(const Keys& keys);                 // the caller queues or ends them itself
    bool isParked(const QString& lsid) const;
    Keys parkedBelow(const QString& folder) const;  // directly in it
    void queueParked(const QString& folder);        // queues those that needn't wait any longer
    bool hasParked() const;
    // For a loop that calls it every second while there are parked uploads, as a host may have changed a record.
    // Queues those that needn't wait any longer. Returns those whose folder has no task any more, or one that ended
    // before the folder was made. They are grouped by folder, and the caller has to repair it.
    QVector<Keys> lookAfterParked();

    // True while a scan may look into the task's folder again. If the task were deleted, that scan would transfer the
    // file once more.
    bool isNeeded(const QString& lsid) const;
    // Returns the tasks that can be deleted: stopped ones that aren't needed (isNeeded()), and folders of which the
    // one at the top has ended.
    Tasks spent() const;

    // ---- scans ----
    // Queues the folder's key. If a scan is under way, another one follows; a paused folder is scanned when it starts.
    void askScan(const QString& folder);
    // Returns null if nobody has asked for a scan, or if the folder has one already, is paused, has ended or is
    // behind a shut gate. isAsked: the caller itself asks for the scan.
    TaskScanPtr beginScan(const QString& folder, bool isAsked = false);
    TaskScanPtr scanOf(const QString& folder) const;     // the one under way, or null
    TaskScanPtr scanAbove(const QString& folder) const;  // of the folder at the top that this one belongs to, or is
    // A folder that the scan has found can't be listed: it fails. If the service doesn't have it yet, uploads that were
    // found in it before fail as well. A start or the next scan tries again.
    void failListing(const QString& folder, qint64 code);
    // code: 0 if everything was found, ScanBrokenOff if the rest is to be found later, else why the scan has failed.
    void endScan(const TaskScanPtr& scan, qint64 code);

    // ---- queueing tasks ("to call" them) ----
    // These tasks are complete and have their rows. Queues those that are ready.
    void queueWhenReady(const Keys& keys);
    void noteQueued(const Keys& keys);  // the caller has put their keys on a queue itself

    // ---- gates and eras ----
    void shut(Gate gate);
    // Queues again the called tasks that wait without a run, if no other gate stands in their way. Loaded tasks stay
    // off the queues until something of their folder at the top has been queued.
    void open(Gate gate);
    bool isShut(Gate gate) const;
    Era era(Direction direction) const;
    Tasks closeEra(Direction direction);  // begins a new era; returns what listed() returned at that moment
    // Waits until no run and no scan of this direction is left; false: time is up. It doesn't wait for threads that
    // are waiting in this function themselves, nor for those that stay in a hook: there the host may be waiting for
    // the caller.
    bool awaitRuns(Direction direction, std::chrono::milliseconds limit) const;
    // Waits until this task has no run; false: time is up.
    bool awaitRun(const QString& lsid, std::chrono::milliseconds limit) const;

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
