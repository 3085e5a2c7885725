#include "../pages/sleepcontrol.h"
#include "base/steadyms.h"
#include "cache/cache.h"
#include "cache/taskkeys.h"
#include "cache/taskspeeds.h"
#include "facade/iclouddiskbase.h"
#include "listedtasks.h"
#include "mount/cloudmountcache.h"
#include "schedule/taskqueuemanager.h"
#include "transferbatch.h"

using namespace listedtasks;

namespace {

QVector<FilePtr> filesInWork(const TaskBook& book, Direction direction) {
    return filtered(book.inWork(direction), [](const FilePtr& task) { return task->nodeType == NodeFile; });
}

qint64 speedBelow(const FilePtr& folder, bool isUpload, bool& isActive) {
    qint64 sum = 0;
    for (const FilePtr& file : filesInWork(cache().book(), isUpload ? Direction::Up : Direction::Down)) {
        if (file->getsourceLsid() != folder->getlsid()) continue;
        isActive = true;
        sum += file->speed;
    }
    return isActive ? TaskSpeeds::below(cache().book(), folder->getlsid(), sum) : 0;
}

}  // namespace

int ICloudDiskBase::calcuSpeed(QSharedPointer<CloudFileBase> task, QString& speedText, qint64& speed) {
    if (!task) return -1;
    const bool isUpload = directionOf(*task) == Direction::Up;
    const int status = task->status, stage = task->status2;
    bool isActive = false;
    qint64 value = 0;
    if (task.dynamicCast<CloudFolder>()) {
        value = speedBelow(task, isUpload, isActive);
    } else {
        isActive = isUpload ? (status == STATUS_UP_RUN && stage == STAGE_DATA) || isUploadInFlight(task)
                            : status == STATUS_DOWN_RUN && stage == STAGE_PLACING;
        if (isActive) value = task->speed;
    }
    const QString busy = isUpload ? QStringLiteral("上传中") : QStringLiteral("下载中");
    speedText = task::isPaused(status) ? QString() : isActive ? pages::speedText(value, busy) : busy;
    speed = value;
    return int(value);
}

int ICloudDiskBase::groupH5transferListGetAll(int userId, int type, qint64& speedSum, qint64& remainingBytes,
                                              qint64& totalBytes, bool& idle, bool& enableStartAll,
                                              bool& enablePauseAll) {
    if (type != UploadList && type != DownloadList) return 0;
    const bool isUpload = type == UploadList;
    const Direction direction = isUpload ? Direction::Up : Direction::Down;
    const TaskBook &book = cache().book(), &mountedBook = CloudMountCache::instance()->book();
    TaskBook::TopSums sums = book.topSums(userId, direction);
    const TaskBook::TopSums mounted = mountedBook.topSums(userId, direction);
    const auto canStart = [direction](const TaskBook& of, const TaskBook::TopSums& its) {
        return its.startable > 0 || (its.pausable > 0 && mustBeStarted(of, direction));
    };
    enableStartAll = canStart(book, sums) || canStart(mountedBook, mounted);
    // Only the disk has a gate for "pause all". On the mounted drive, each upload is paused by itself.
    const bool isPaused = isUpload && TaskQueueManager::instance()->isPauseUploadAll();
    enablePauseAll = mounted.pausable > 0 || (sums.pausable > 0 && !isPaused);
    for (int TaskBook::TopSums::*count :
         {&TaskBook::TopSums::tasks, &TaskBook::TopSums::busy, &TaskBook::TopSums::pausing})
        sums.*count += mounted.*count;
    sums.total += mounted.total;
    sums.left += mounted.left;
    if (sums.tasks > 0) {  // the progress includes what has finished since the list was last empty
        std::lock_guard<std::mutex> lock(isUpload ? m_uploadingTaskLock : m_downloadBatchLock);
        (isUpload ? m_uploadingTask : m_downloadBatchTasks)->forEach([&](const CloudFileBase& task) {
            if (task.status == (isUpload ? STATUS_UP_FINISH : STATUS_DOWN_FINISH) && task.accountId == userId)
                sums.total += pages::progressOf(task).total;
        });
    }
    QString text;
    qint64 speed = 0, ownSum = 0, mountedSum = 0;
    for (const FilePtr& file : filesInWork(book, direction)) {
        if (file->accountId != userId) continue;
        calcuSpeed(file, text, speed);
        ownSum += speed;
        sums.busy += isUploadInFlight(file);
    }
    for (const FilePtr& file : filesInWork(mountedBook, direction))
        if (file->accountId == userId) mountedSum += file->speed;
    speedSum += TaskSpeeds::ofAll(book, direction, ownSum, userId) +
                TaskSpeeds::ofAll(mountedBook, direction, mountedSum, userId);
    totalBytes += sums.total;
    remainingBytes += sums.left;
    idle = !sums.busy && !sums.pausing;
    (isUpload ? m_lastUploadSpeed : m_lastDownloadSpeed) = speedSum;
    (isUpload ? m_lastUploadSpeedTick : m_lastDownloadSpeedTick) = steadyMs();
    return 0;
}

// While data flows, the host gets the speed that a page has shown in the last three seconds, so that both agree.
void ICloudDiskBase::getSpeedAll(qint64& uploadSpeed, qint64& downloadSpeed) {
    constexpr qint64 PageLifeMs = 3000;
    uploadSpeed = downloadSpeed = 0;
    int count = 0;
    for (const TaskBook* book : {&cache().book(), &CloudMountCache::instance()->book()})
        for (const Direction direction : {Direction::Up, Direction::Down}) {
            qint64 sum = 0;
            for (const FilePtr& file : filesInWork(*book, direction)) sum += file->speed, count++;
            (direction == Direction::Up ? uploadSpeed : downloadSpeed) += TaskSpeeds::ofAll(*book, direction, sum);
        }
    const qint64 now = steadyMs();
    if ((uploadSpeed || count) && now - m_lastUploadSpeedTick < PageLifeMs) uploadSpeed = m_lastUploadSpeed;
    if (downloadSpeed && now - m_lastDownloadSpeedTick < PageLifeMs) downloadSpeed = m_lastDownloadSpeed;

    handleSleepControl(count > 0 && m_dormancy ? pages::PreventSleep : pages::AllowSleep);
}
