#include <algorithm>

#include "base/mapped.h"
#include "cache/cache.h"
#include "facade/iclouddiskbase.h"
#include "listedtasks.h"
#include "mount/cloudmountcache.h"

namespace {

// Sorts the ids by the time of their tasks, the newest first. Leaves out ids without a task.
template <class Id, class Find>
QVector<Id> newestFirst(const QVector<Id>& ids, Find find) {
    QVector<std::pair<qint64, Id>> dated;
    for (const Id& id : ids) {
        const FilePtr task = find(id);
        if (task) dated.append({qint64(task->gettaskStartTime().toTime_t()), id});
    }
    std::stable_sort(dated.begin(), dated.end(), [](const auto& a, const auto& b) { return a.first > b.first; });
    return mapped<QVector<Id>>(dated, &std::pair<qint64, Id>::second);
}

FilePtr mountedFile(int id) { return CloudMountCache::instance()->getCloudFileById(id); }

}  // namespace

QVector<int> ICloudDiskBase::uploadListNew(int userId, int parentId, bool noSort) {
    QVector<int> ids = cache().uploadListNew(ownerOf(userId), parentId);
    if (!noSort) transferListSort(ids, true);
    return ids;
}
QVector<int> ICloudDiskBase::downloadListNew(int userId, int parentId, bool noSort) {
    QVector<int> ids = cache().downloadListNew(ownerOf(userId), parentId);
    if (!noSort) transferListSort(ids, false);
    return ids;
}
QVector<QString> ICloudDiskBase::uploadListNew(int userId, const QString& lsid, bool) {
    return cache().uploadListNew(ownerOf(userId), lsid);
}
QVector<QString> ICloudDiskBase::downloadListNew(int userId, const QString& lsid, bool) {
    return cache().downloadListNew(ownerOf(userId), lsid);
}
QVector<int> ICloudDiskBase::finishedListNew(int userId, int parentId, bool noSort) {
    const QVector<int> ids = cache().finishListNew(ownerOf(userId), parentId);
    return noSort ? ids : newestFirst(ids, [](int id) { return cache().at(id); });
}
QVector<QString> ICloudDiskBase::finishedListNew(int userId, const QString& lsid, bool noSort) {
    const QVector<QString> lsids = cache().finishListNew(ownerOf(userId), lsid);
    return noSort ? lsids : newestFirst(lsids, [](const QString& key) { return cache().at(key); });
}

QVector<int> ICloudDiskBase::mountUploadList(int accountId, bool noSort) {
    QVector<int> ids = CloudMountCache::instance()->uploadList(ownerOf(accountId), false, false);
    if (!noSort) mountTransferListSort(ids);
    return ids;
}
QVector<int> ICloudDiskBase::mountDownloadList(int accountId, bool noSort) {
    QVector<int> ids = CloudMountCache::instance()->downloadList(ownerOf(accountId));
    if (!noSort) mountTransferListSort(ids);
    return ids;
}
QVector<int> ICloudDiskBase::mountFinishedList(int accountId, bool noSort) {
    const QVector<int> ids = CloudMountCache::instance()->finishList(ownerOf(accountId));
    return noSort ? ids : newestFirst(ids, mountedFile);
}

void ICloudDiskBase::mountTransferListSort(QVector<int>& ids) {
    pages::runningFirst(ids, pages::MostFrontMounted, [](int id) {
        const FilePtr task = mountedFile(id);
        return task && (task->status == STATUS_UP_RUN || task->status == STATUS_DOWN_RUN);
    });
}

void ICloudDiskBase::transferListSort(QVector<int>& ids, bool upload) {
    const int running = upload ? STATUS_UP_RUN : STATUS_DOWN_RUN;
    pages::runningFirst(ids, upload ? pages::MostFrontUploads : pages::MostFrontDownloads, [running](int id) {
        const FilePtr task = cache().at(id);
        return task && task->status == running;
    });
}

void ICloudDiskBase::transferListSortMergeMount(QVector<QString>& keys, QVector<int>& mountIds,
                                                QVector<QString>& merged, bool) {
    for (const QString& key : qAsConst(keys))
        if (cache().at(key)) merged.append(key);
    for (int id : qAsConst(mountIds))
        if (mountedFile(id)) merged.append(listedtasks::mountedListId(id));
}

QVector<QString> ICloudDiskBase::finishedListMergeMount(int userId) {
    QVector<QString> ids = cache().finishListNew(ownerOf(userId), QString());
    for (int id : CloudMountCache::instance()->finishList(ownerOf(userId))) ids.append(listedtasks::mountedListId(id));
    return newestFirst(ids, [](const QString& id) { return listedtasks::findListed(id).record; });
}

QSharedPointer<CloudFileBase> ICloudDiskBase::at(int taskId) { return taskId == -1 ? nullptr : cache().at(taskId); }
