#include "mountedcommands.h"

#include <algorithm>

#include "base/log.h"
#include "cache/taskstatus.h"
#include "facade/mountports.h"
#include "partialfiles.h"

namespace mounted {

static void changeAll(const QVector<int>& ids, CloudDiskDb::Field field, qint64 value) {
    if (ids.isEmpty()) return;
    const int isStored = MountCache::current().modifyAll(ids, field, value);
    if (!isStored) CLOUD_LOG(level::critical) << "事务提交失败, statusType=" << value << isStored;
}

static QVector<int> inStatus(const QVector<int>& ids, int status) {
    QVector<int> found;
    for (int id : ids)
        if (const auto task = MountCache::current().at(id); task && task->status == status) found.append(id);
    return found;
}

// Limits of the account and names that the service refuses: a new try alone doesn't end them.
static bool staysVisible(qint64 error) {
    static const qint64 Codes[] = {200000650, 202259470, 202250400, 1909011543};
    return std::find(std::begin(Codes), std::end(Codes), error) != std::end(Codes);
}

QVector<int> startUploads(const QVector<int>& ids) {
    const QVector<int> started = inStatus(ids, STATUS_UP_PAUSE);
    QVector<int> failed;
    for (int id : started)
        if (const qint64 error = MountCache::current().at(id)->error; error && !staysVisible(error))
            failed.append(id);
    changeAll(started, CloudDiskDb::status, STATUS_UP_WAIT);
    changeAll(failed, CloudDiskDb::error, 0);
    return started;
}

QVector<int> startDownloads(const QVector<int>& ids) {
    const QVector<int> started = inStatus(ids, STATUS_DOWN_PAUSE);
    changeAll(started, CloudDiskDb::status, STATUS_DOWN_WAIT);
    return started;
}

static bool pause(const QVector<int>& ids, int paused) {
    QVector<int> unfinished;
    bool isAnyKnown = false;
    for (int id : ids) {
        const auto task = MountCache::current().at(id);
        isAnyKnown |= !task.isNull();
        if (task && !task::isOver(task->status)) unfinished.append(id);
    }
    changeAll(unfinished, CloudDiskDb::status, paused);
    return isAnyKnown;
}
bool pauseUploads(const QVector<int>& ids) {
    MountQueues::current().removeUploads(ids);
    return pause(ids, STATUS_UP_PAUSE);
}
bool pauseDownloads(const QVector<int>& ids) {
    MountQueues::current().removeDownloads(ids);
    return pause(ids, STATUS_DOWN_PAUSE);
}

QVector<int> stopUploads(const QVector<int>& ids) {
    MountCache::current().addDelRecord(ids);
    MountQueues::current().removeUploads(ids);
    QVector<int> begun;
    for (int id : ids) {
        const auto file = MountCache::current().getCloudFileById(id);
        if (!file || file->gettaskId().isEmpty()) continue;
        begun.append(id);
        if (ids.size() > 1 && !file->getseqNo().isEmpty())
            MountQueues::current().addStopUploadKey(file->getseqNo());
    }
    changeAll(ids, CloudDiskDb::status, STATUS_UP_STOP);
    return begun;
}

bool stopDownloads(const QVector<int>& ids) {
    MountQueues::current().removeDownloads(ids);
    bool isAnyKnown = false;
    for (int id : ids) {
        const auto task = MountCache::current().at(id);
        if (!task) continue;
        isAnyKnown = true;
        removePartialFile(*task);
    }
    changeAll(ids, CloudDiskDb::status, STATUS_DOWN_STOP);
    return isAnyKnown;
}

}  // namespace mounted
