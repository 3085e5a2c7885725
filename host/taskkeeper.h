#pragma once
// The library has three task books: for the disk, for the mounted drive and for the classic tree. Their tasks have
// separate ids and get their commands in different ways. A TaskKeeper gives access to one book and hides these
// differences.
#include <functional>

#include "base/records/cloudfile.h"
#include "cache/taskstatus.h"
#include "host/failure.h"

class TaskKeeper {
public:
    using Task = QSharedPointer<CloudFileBase>;
    enum Kind { Disk, Mounted, Classic };  // the numbers are those of "mountType" in rows of lists (host/tasklist.cpp)

    static QVector<TaskKeeper*> all();  // in the order of Kind
    static TaskKeeper& of(const Task& task);

    virtual ~TaskKeeper() = default;
    virtual Kind kind() const = 0;
    virtual void load() = 0;                     // loads the tasks of earlier processes; none of them runs yet
    virtual void goOn() = 0;                     // lets the loaded tasks run; paused ones stay paused
    virtual QVector<Task> askedFor() const = 0;  // the tasks that lie in no folder task
    virtual bool has(const Task& task) const = 0;
    virtual QVector<Task> downloadsOf(const QString& id) const = 0;  // of the file with this id; also ended ones
    virtual Task above(const Task&) const { return {}; }             // the task of the folder in which the task lies
    virtual void scanLater(const Task&) const {}                     // see tasks::scanLater()
    virtual bool isAtWork(const Task&) const { return false; }       // a thread is still transferring it, maybe stopped
    // Carries out "pause", "start", "stop" or "clear" for these tasks and for all tasks below them.
    virtual void order(const QString& verb, const QVector<Task>& tasks) = 0;

    // Returns the tasks that must be looked at to know the state of `task`: on the mounted drive also those below it.
    virtual QVector<Task> partsOf(const Task& task) const { return {task}; }
    // Returns the tasks that may tell why `task` has failed.
    virtual QVector<Task> reasonsOf(const Task& task) const { return partsOf(task); }
    virtual bool hasScanEnded(const Task&) const { return true; }  // also true for a file
    virtual qint64 sizeOf(const Task& task) const { return task->size; }

    // Returns whether the task has failed. On the disk this includes a folder that has ended with failed files in it.
    static bool hasFailed(const Task& task);
    static bool isLeft(const Task& task);  // it hasn't ended, or is a folder whose scan hasn't ended
};

// The tasks of all keepers together.
namespace tasks {
using Task = TaskKeeper::Task;

bool is(task::State state, const Task& task);
// The state of a task and its parts (TaskKeeper::partsOf()).
// - isMoving: one of them waits, runs or is pausing, or is a folder whose scan hasn't ended.
// - isHeld: one is paused or has failed.
// - hasFailed: one has failed.
struct Standing {
    bool isMoving = false, isHeld = false, hasFailed = false;
    bool isDone() const { return !isMoving && !isHeld; }
    bool hasEnded() const { return !isMoving && (hasFailed || !isHeld); }
};
Standing standingOf(const Task& task);
// Returns the failed tasks in a folder, without those in a sub-folder that couldn't be made in the cloud. If there are
// none, returns the task itself.
QVector<Task> reasonsOf(const Task& task);
Failure whyFailed(const Task& reason, const Task& task);

bool isGone(const CloudFileBase& upload);  // the local file or folder doesn't exist any more
// Returns whether the path now leads to another file in another folder: the user has made the folder again, or has changed
// the memory card. Then this file needs a task of its own.
bool isReplaced(const Task& upload);
// Returns whether the local file was deleted or renamed. The result is false if the file may only be out of reach: its
// disk isn't mounted, or another memory card may have the folder's path now. `top` is the task of the top folder, or the
// upload itself if it lies in no folder task.
bool isDeleted(const Task& upload, const Task& top);
// Returns whether the local file seems to lie on a disk that isn't mounted now. Ask isDeleted() first.
bool isUnmounted(const CloudFileBase& upload);
bool hasRefusedName(const CloudFileBase& task);  // true for an upload that can only succeed under another name
// Returns whether the upload has failed because its target folder was deleted in the cloud. Then a start only helps if
// the user has restored that folder.
bool hasLostTarget(const Task& upload);

QVector<Task> all();  // all tasks that lie in no folder task
Task findUnfinished(const std::function<bool(const Task& task)>& test);
void order(const QString& verb, const QVector<Task>& tasks);
// Notes in the database that the unfinished folders among these tasks have to be scanned again. If the process is killed
// before the library has begun with that, the next process does it.
void scanLater(const QVector<Task>& tasks);
}  // namespace tasks
