#include <QElapsedTimer>

#include "base/log.h"
#include "schedule/taskqueuemanager.h"

bool TaskQueueManager::scheduleUpTask(QSharedPointer<CloudFileBase> task, bool fast) {
    if (!task) {
        CLOUD_LOG(level::critical) << "skip null upload schedule";
        return false;
    }
    if (isClearUp() || isPauseUploadAll()) {
        CLOUD_LOG(level::critical) << "skip upload schedule, lsid =" << task->getlsid() << ", clearUp =" << isClearUp()
                                   << ", pauseUpScheduling =" << isPauseUploadAll();
        return false;
    }
    const bool fastIsFull = uploadPoolWaiting(true) > uploadPoolSize(true);
    if (fast && fastIsFull && uploadPoolRunning(false) < uploadPoolSize(false)) fast = false;
    uploadPool(fast).enqueue(task);
    return true;
}

void TaskQueueManager::uploadsMoved() {
    QMutexLocker lock(&m_uploadsMovedMutex);
    m_uploadMoves++;
    m_uploadsHaveMoved.wakeAll();
}

bool TaskQueueManager::awaitUploads(const std::function<bool()>& test, std::chrono::milliseconds limit) {
    QElapsedTimer timer;
    timer.start();
    for (;;) {
        QMutexLocker lock(&m_uploadsMovedMutex);
        const quint64 seen = m_uploadMoves;
        lock.unlock();
        if (test()) return true;
        const qint64 left = limit.count() - timer.elapsed();
        if (left <= 0) return false;
        lock.relock();
        if (seen == m_uploadMoves) m_uploadsHaveMoved.wait(&m_uploadsMovedMutex, ulong(left));
    }
}
