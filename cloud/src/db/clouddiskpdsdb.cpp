/*
 * Keeps transfer tasks and the play history in one database, cloudpdsdb. The constructor registers
 * the step that brings both tables up to date; the task methods then pass this object as the
 * database to pdsTasks(), which knows the columns. modifyStatus() instead has its own SQL
 * statement.
 */
#include "db/clouddiskpdsdb.h"

#include "db/changefields.h"
#include "db/clouddisktables.h"

template class Singleton<CloudDiskPDSDb>;

CloudDiskPDSDb::CloudDiskPDSDb() : DiskStoreBase("CloudDiskPDSDb", "cloudpdsdb", {}) {
    // The play history is only brought up to date if the task table succeeded, and false is
    // returned if either fails.
    makeTables([this] { return pdsTasks().table().bringUpToDate(*this) && playHistory().bringUpToDate(*this); });
}

void CloudDiskPDSDb::tableAndField(int field, QString& column) { column = pdsTasks().table().columnOf(field); }
int CloudDiskPDSDb::add(CloudFileBasePtr task, bool lookFirst) { return pdsTasks().add(*this, task, lookFirst); }
bool CloudDiskPDSDb::modify(int id, int field, const QVariant& value) {
    return changeFields(__PRETTY_FUNCTION__, *this, pdsTasks().table(), "id", id, {{field, value}});
}
bool CloudDiskPDSDb::modifyStatus(int id, int status) {
    return run("UPDATE DownUpTasks SET status=? WHERE id=?", status, id);
}
bool CloudDiskPDSDb::del(int id) { return pdsTasks().remove(*this, id); }
QVector<CloudFileBasePtr> CloudDiskPDSDb::getDownUpTaskList(int accountId) {
    return pdsTasks().list(*this, "WHERE accountId=? ORDER BY taskStartTime DESC", accountId);
}
QSharedPointer<CloudFolder> CloudDiskPDSDb::getFolderByLocalePath(const QString& path, const QString& batch) {
    return pdsTasks().findFolderOfBatch(*this, path, batch);
}
int CloudDiskPDSDb::getChildFileUnFinishTaskNum(const QString& batch) {
    return pdsTasks().countWithoutSid(*this, batch);
}
