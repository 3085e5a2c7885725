#include "base/refused.h"
#include "schedule/taskqueuemanager.h"

bool TaskQueueManager::scheduleUpTask(QSharedPointer<CloudFileBase> task, bool fast) {
    if (!task) return REFUSED(false) << "skip null upload schedule";
    if (isClearUp() || isPauseUploadAll())
        return REFUSED(false) << "skip upload schedule, lsid =" << task->getlsid() << ", clearUp =" << isClearUp()
                              << ", pauseUpScheduling =" << isPauseUploadAll();
    const bool fastIsFull = uploadPoolWaiting(true) > uploadPoolSize(true);
    if (fast && fastIsFull && uploadPoolRunning(false) < uploadPoolSize(false)) fast = false;
    uploadPool(fast).enqueue(task);
    return true;
}

void TaskQueueManager::scheduleUploadBatch(const QVector<FilePtr>& tasks) {
    if (!tasks.isEmpty()) m_batchCreatePool->enqueue(std::make_shared<const QVector<FilePtr>>(tasks));
}
