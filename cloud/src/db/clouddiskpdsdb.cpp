#include "db/clouddiskpdsdb.h"

#include "account/accountnetconfig.h"
#include "db/changefield.h"
#include "db/clouddisktables.h"
#include "db/oldtransferlists.h"
#include "db/playhistory.h"

CloudDiskPDSDb::CloudDiskPDSDb()
    : DbBase("cloudpdsdb", AccountNetConfig::instance()->values().databasePassword, {}) {
    const QStringList known = tables();
    pdsTasks().table().bringUpToDate(*this, known);
    playHistory().bringUpToDate(*this, known);
}

void CloudDiskPDSDb::tableAndField(int field, QString& column) {
    column = pdsTasks().table().columnOf(field);
}
int CloudDiskPDSDb::checkNodetype(int oldCode) {
    return oldlists::nodeTypeOf(oldCode);
}
int CloudDiskPDSDb::checkOpertype(int oldCode) {
    return oldlists::operTypeOf(oldCode);
}

// --- Tasks ---

int CloudDiskPDSDb::add(CloudFileBasePtr task, bool lookFirst) {
    return pdsTasks().add(*this, task, lookFirst);
}
bool CloudDiskPDSDb::modify(int id, int field, const QVariant& value) {
    return changeField(__PRETTY_FUNCTION__, *this, pdsTasks().table(), id, field, value);
}
bool CloudDiskPDSDb::modifyStatus(int id, int status) {
    return run("UPDATE DownUpTasks SET status=? WHERE id=?", status, id);
}
bool CloudDiskPDSDb::del(int id) {
    return pdsTasks().remove(*this, id);
}
QVector<CloudFileBasePtr> CloudDiskPDSDb::getDownUpTaskList(int accountId) {
    return pdsTasks().list(*this, "WHERE accountId=? ORDER BY taskStartTime DESC", accountId);
}
QSharedPointer<CloudFolder> CloudDiskPDSDb::getFolderByLocalePath(const QString& path, const QString& batch) {
    return pdsTasks().findFolderOfBatch(*this, path, batch);
}
int CloudDiskPDSDb::getChildFileUnFinishTaskNum(const QString& batch) {
    return pdsTasks().countWithoutSid(*this, batch);
}

// --- Play history ---

QVector<QSharedPointer<HistoryVideoList>> CloudDiskPDSDb::getHistoryVideoList(int accountId) {
    return playhistory::list(*this, accountId);
}
int CloudDiskPDSDb::addHistoryVideoRecord(QSharedPointer<HistoryVideoList> video, bool lookFirst) {
    return playhistory::add(*this, video, lookFirst);
}
int CloudDiskPDSDb::updateHVRecordUpdateTime(QSharedPointer<HistoryVideoList>& video) {
    return playhistory::refresh(__PRETTY_FUNCTION__, *this, video);
}
int CloudDiskPDSDb::delHistoryVideoRecord(QSharedPointer<HistoryVideoList>& video) {
    return playhistory::remove(*this, video);
}
int CloudDiskPDSDb::delHistoryVideoRecord(QVector<QSharedPointer<HistoryVideoList>>& videos) {
    return playhistory::remove(*this, videos);
}
int CloudDiskPDSDb::delAllHistoryVideoRecordByAccountId(int accountId) {
    return playhistory::removeAll(*this, accountId);
}

// --- Transfer lists of older versions ---

int CloudDiskPDSDb::getOldAccountId(QString accountName) {
    return oldlists::accountRow(*this, accountName);
}
int CloudDiskPDSDb::getOldTransListId(int accountRow) {
    return oldlists::transferListRow(*this, accountRow);
}
int CloudDiskPDSDb::getOldFileListId(const QString& listName, int transferListRow) {
    return oldlists::listRow(*this, listName, transferListRow);
}
QVector<CloudFileBasePtr> CloudDiskPDSDb::getOldCloudFileList(int listRow, int accountId) {
    return oldlists::tasks(*this, listRow, accountId);
}
bool CloudDiskPDSDb::delOldCloudFileList(int row) {
    return oldlists::remove(*this, row);
}
