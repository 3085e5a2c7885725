#pragma once
// The library has three lists of transfers, each with numbers and commands of its own. What differs between
// them is asked of the one that keeps a task.
#include <functional>

#include "base/records/cloudfile.h"
#include "cache/taskstatus.h"
#include "host/failure.h"

class TaskKeeper {
public:
    using Task = QSharedPointer<CloudFileBase>;
    enum Kind { Disk, Mounted, Classic };  // rows of the lists tell it as their "mountType" (host/tasklist.cpp)

    static QVector<TaskKeeper*> all();  // in the order of their kinds
    static TaskKeeper& of(const Task& task);

    virtual ~TaskKeeper() = default;
    virtual Kind kind() const = 0;
    virtual void load() = 0;                     // none of them runs yet
    virtual void goOn() = 0;                     // with what was under way when the last process ended
    virtual QVector<Task> askedFor() const = 0;  // those that no folder's task stands for
    virtual bool has(const Task& task) const = 0;
    virtual QVector<Task> downloadsOf(const QString& id) const = 0;  // of this file in the cloud, also what has ended
    // Also to all that they stand for.
    virtual void order(const QString& verb, const QVector<Task>& tasks) = 0;

    virtual QVector<Task> partsOf(const Task& task) const { return {task}; }           // all that it stands for
    virtual QVector<Task> reasonsOf(const Task& task) const { return partsOf(task); }  // where it may have failed
    virtual bool isRead(const Task&) const { return true; }  // else this folder gets more tasks
    virtual qint64 sizeOf(const Task& task) const { return task->size; }

    static bool hasFailed(const Task& task);  // by itself
    static bool isLeft(const Task& task);     // it isn't over, or more may be found in it
};

// Of all three.
namespace tasks {
using Task = TaskKeeper::Task;

bool is(task::State state, const Task& task);
struct Standing {
    bool isMoving = false, isHeld = false, hasFailed = false;  // something of it
    bool isDone() const { return !isMoving && !isHeld; }
    bool hasEnded() const { return !isMoving && (hasFailed || !isHeld); }
};
Standing standingOf(const Task& task);
QVector<Task> reasonsOf(const Task& task);  // what of it has failed by itself
Failure whyFailed(const Task& reason, const Task& task);

bool isGone(const CloudFileBase& upload);  // what was to go up isn't here any more

QVector<Task> all();  // those that were asked for
Task findUnfinished(const std::function<bool(const Task& task)>& test);
void order(const QString& verb, const QVector<Task>& tasks);
}  // namespace tasks
