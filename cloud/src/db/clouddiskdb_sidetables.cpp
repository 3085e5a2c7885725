// The tables beside the disk's tasks: transfer lists of older versions, deleted tasks, the mounted drive's
// tasks.
#include "base/log.h"
#include "db/clouddiskdb.h"
#include "db/clouddisktables.h"
#include "db/oldtransferlists.h"

int CloudDiskDb::getOldAccountId(QString accountName) {
    return oldlists::accountRow(*this, accountName);
}
int CloudDiskDb::getOldTransListId(int accountRow) {
    return oldlists::transferListRow(*this, accountRow);
}
int CloudDiskDb::getOldFileListId(const QString& listName, int transferListRow) {
    return oldlists::listRow(*this, listName, transferListRow);
}
QVector<CloudFileBasePtr> CloudDiskDb::getOldCloudFileList(int listRow, int accountId) {
    return oldlists::tasks(*this, listRow, accountId);
}
bool CloudDiskDb::delOldCloudFileList(int row) {
    return oldlists::remove(*this, row);
}

int CloudDiskDb::addDelHistory(CloudFileBasePtr task, bool lookFirst) {
    return deletedTasks().add(*this, task, lookFirst);
}

int CloudDiskDb::addDelHistory(const QVector<CloudFileBasePtr>& tasks) {
    DbTransaction transaction(*this);
    bool allStored = true;
    for (const CloudFileBasePtr& task : tasks) allStored = addDelHistory(task, false) != -1 && allStored;
    return transaction.commit() && allStored;
}

QSharedPointer<CloudFolder> CloudDiskDb::getFolderByDelHistoryLocalePath(const QString& path) {
    return deletedTasks().findFolder(*this, "WHERE localPath=?", "id DESC", path);
}

int CloudDiskDb::addMount(CloudFileBasePtr task, bool lookFirst) {
    return mountTasks().add(*this, task, lookFirst);
}

QVector<CloudFileBasePtr> CloudDiskDb::getMountDownUpTaskList(int accountId) {
    return mountTasks().list(*this, "WHERE accountId=? ORDER BY taskStartTime DESC", accountId);
}

bool CloudDiskDb::delMount(int id) {
    return mountTasks().remove(*this, id);
}

bool CloudDiskDb::modifyMount(int id, int field, const QVariant& value) {
    if (downUpTasks().table().columnOf(field).isEmpty()) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "modify")
            << " field is error, "
            << " id = " << id << "| field = " << field << "| newValue = " << value;
        return false;
    }
    if (mountTasks().table().change(*this, {{field, value}}, "id", id)) return true;
    CLOUD_LOG_BAR(level::critical, "CLOUD", "modify")
        << " blockExec is error, id = " << id << "| field = " << field
        << "| newValue = " << shownTaskValue(field, value);
    return false;
}

bool CloudDiskDb::modifyMountStatus(int id, int value) {
    return mountTasks().table().change(*this, {{status, value}}, "id", id);
}

bool CloudDiskDb::modifyMountPidByPlsid(QVector<int>& ids, int newPid) {
    return mountTasks().changeParent(*this, ids, newPid);
}

QSharedPointer<CloudFolder> CloudDiskDb::getMountFolderByLocalePath(const QString& path,
                                                                    const QString& batch) {
    return mountTasks().findFolder(*this, path, batch);
}

QSharedPointer<CloudFolder> CloudDiskDb::getMountFolderByDelHistoryLocalePath(const QString&) {
    return QSharedPointer<CloudFolder>::create();
}
