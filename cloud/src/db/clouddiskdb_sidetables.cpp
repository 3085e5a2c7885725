// The tables for deleted tasks and for the tasks of the mounted drive.
#include <algorithm>

#include "db/changefields.h"
#include "db/clouddiskdb.h"
#include "db/clouddisktables.h"

int CloudDiskDb::addDelHistory(CloudFileBasePtr task, bool lookFirst) {
    return deletedTasks().add(*this, task, lookFirst);
}

int CloudDiskDb::addDelHistory(const QVector<CloudFileBasePtr>& tasks) {
    return writeEach(*this, tasks, [this](const CloudFileBasePtr& task) { return addDelHistory(task, false) != -1; });
}

QSharedPointer<CloudFolder> CloudDiskDb::getFolderByDelHistoryLocalePath(const QString& path) {
    return deletedTasks().findFolder(*this, "WHERE localPath=?", "id DESC", path);
}

int CloudDiskDb::addMount(CloudFileBasePtr task, bool lookFirst) { return mountTasks().add(*this, task, lookFirst); }

QVector<CloudFileBasePtr> CloudDiskDb::getMountDownUpTaskList(int accountId) {
    auto tasks = mountTasks().ofAccount(*this, accountId);
    std::stable_sort(tasks.begin(), tasks.end(), [](const CloudFileBasePtr& one, const CloudFileBasePtr& other) {
        return one->gettaskStartTime() > other->gettaskStartTime();
    });
    return tasks;
}

bool CloudDiskDb::delMount(int id) { return mountTasks().remove(*this, id); }
bool CloudDiskDb::delMount(const QString& lsid) { return run("DELETE FROM MountDownUpTasks WHERE lsid=?", lsid); }

bool CloudDiskDb::modifyMount(int id, int field, const QVariant& value) {
    return changeFields(__PRETTY_FUNCTION__, *this, mountTasks().table(), "id", id, {{field, value}},
                        &downUpTasks().table());
}

bool CloudDiskDb::storeMount(const CloudFileBase& task, const QVector<int>& fields) {
    const auto lock = hold();
    return mountTasks().table().store(*this, task, fields, "id");
}

bool CloudDiskDb::modifyMountStatus(int id, int value) {
    return mountTasks().table().change(*this, {{status, value}}, "id", id);
}

bool CloudDiskDb::modifyMountPidByPlsid(QVector<int>& ids, int newPid) {
    return mountTasks().changeParent(*this, ids, newPid);
}

QSharedPointer<CloudFolder> CloudDiskDb::getMountFolderByLocalePath(const QString& path, const QString& batch) {
    return mountTasks().findFolderOfBatch(*this, path, batch);
}

QSharedPointer<CloudFolder> CloudDiskDb::getMountFolderByDelHistoryLocalePath(const QString&) {
    return QSharedPointer<CloudFolder>::create();
}
