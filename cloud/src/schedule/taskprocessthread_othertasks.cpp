/*
 * Takes one key from the queue of tasks outside the usual upload and download lines, and does its
 * work on this thread. The run keeps two threads from working on the same task: it is taken first,
 * begun right before handleTask(), and given back at the end.
 */
#include <QScopeGuard>

#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "schedule/queues.h"
#include "schedule/taskprocessthread.h"

static QString describe(const CloudFileBase& task) {
    return QString("|task id = %1 |task name = ").arg(task.id) + task.getname() +
           QString(" |task status = %1").arg(task.status);
}

void TaskProcessThread::nonUpDownHandle() {
    const QString key = queues().takeNonUpDownTaskNow();  // empty if another loop was faster
    if (key.isEmpty()) return;
    const FilePtr task = cache().at(key);
    if (!task) {
        CLOUD_LOG(level::critical) << " lsid = " << key << ", CloudFile struct was got failure";
        return;
    }
    const TaskRunPtr run = TaskRun::take(key);
    if (!run) return;  // for example paused or stopped, or another thread has the run
    const bool isUpload = directionOf(*task) == Direction::Up;
    isUpload ? UploadingTaskCache::instance()->add(key) : DownloadingTaskCache::instance()->add(key);
    setCurrentTaskKey(key);

    int code = 0;
    // An upload folder can't be made before the folder above it has its id, so it is parked
    // instead of failing.
    if (isUpload && task->nodeType == NodeFolder && mayRun(task, code) == CanRun::WaitForFolder) return park(run);
    CLOUD_LOG_PLAIN(level::info) << "nonUpDownHandle enter enqueueRunning " << describe(*task)
                                 << "|localPath=" << task->getlocalPath();
    // This also happens if handleTask() throws, so the key doesn't stay among the running tasks.
    const auto leave = qScopeGuard([&] {
        isUpload ? UploadingTaskCache::instance()->remove(key) : DownloadingTaskCache::instance()->remove(key);
    });
    if (run->begin()) handleTask(task);
    run->giveBack();  // no effect if the run has ended
}
