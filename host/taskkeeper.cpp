#include "host/taskkeeper.h"

#include <algorithm>

#include "cache/taskstatus.h"
#include "host/classictasks.h"
#include "host/disktasks.h"

QVector<TaskKeeper*> TaskKeeper::all() {
    static DiskTasks disk;
    static MountedTasks mounted;
    static ClassicTasks classic;
    return {&disk, &mounted, &classic};
}

// The disk's comes last, and has whatever no other knows.
TaskKeeper& TaskKeeper::of(const Task& task) {
    const QVector<TaskKeeper*> keepers = all();
    return **std::find_if(keepers.rbegin(), keepers.rend(),
                          [&](const TaskKeeper* keeper) { return keeper->has(task); });
}

bool TaskKeeper::hasFailed(const Task& task) {
    return task::state(task->status) == task::State::Held &&
           (task->error != 0 || task->status2 == STAGE_PARTLY || task->status2 == STAGE_FAILED);
}

bool TaskKeeper::isLeft(const Task& task) {
    return !task::isOver(task->status) || (task::state(task->status) != task::State::Stopped && !of(task).isRead(task));
}
