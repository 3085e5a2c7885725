/*
 * Keeps the play history of the accounts and reads the transfer lists that older versions left as
 * a tree of nodes in the table CloudFile. To reach such a list, a caller goes down the tree:
 * getOldAccountId() gives the row of the account, getOldTransListId() the node below it,
 * getOldFileListId() a named list below that, and getOldCloudFileList() its tasks.
 * getOldAccountId() has to come first, because the two methods after it query the table without
 * checking that it exists. A step that finds nothing returns -1.
 */
#include "db/diskstorebase.h"

#include <QCryptographicHash>

#include "account/accountnetconfig.h"
#include "base/log.h"
#include "base/mapped.h"
#include "base/records/cloudfile.h"
#include "db/clouddisktables.h"
#include "db/treenodes.h"

namespace {
using Video = QSharedPointer<HistoryVideoList>;

// The condition becomes part of the SQL text, so it must be fixed text with a ? for each value;
// the values are bound separately. Only nodes with status 0 count.
template <class... Values>
int idOfOldNode(DbBase& db, const QString& condition, const Values&... values) {
    SqlQuery rows(db.db());
    rows.run("SELECT id FROM CloudFile WHERE status=0 AND " + condition, values...);
    return rows.next() ? rows.intValue(0) : -1;
}

// The lsid is derived from the account and the row, so reading the same old task again gives the
// same one. For account 7 and row 42 it is the MD5 of "old transfer list/7/42", as 32 hexadecimal
// digits.
QString lsidOfOldTask(int accountId, int row) {
    const QString origin = QString("old transfer list/%1/%2").arg(accountId).arg(row);
    return QCryptographicHash::hash(origin.toUtf8(), QCryptographicHash::Md5).toHex();
}
}  // namespace

DiskStoreBase::DiskStoreBase(const char* storeName, const QString& file, const QString& folder)
    : DbBase(file, AccountNetConfig::instance()->values().databasePassword, folder), m_storeName(storeName) {}

// --- Play history ---

const Table<HistoryVideoList>& playHistory() {
    using V = HistoryVideoList;
    static const auto& table =
        *new Table<V>("HistoryVideoList",
                      {
                          {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL", NoSelector, field<&V::id>()},
                          {"accountId", "INTEGER", NoSelector, field<&V::accountId>()},
                          {"vid", "TEXT", NoSelector, field<&V::vId>()},
                          {"videoName", "TEXT", NoSelector, field<&V::videoName>()},
                          {"url", "TEXT", NoSelector, field<&V::url>()},
                          {"updateTime", "INTEGER", NoSelector, field<&V::updateTime>()},
                      },
                      {{"vidxvid", "accountId, vid", Index::WithTable},
                       {"idx_history_account_update", "accountId, updateTime DESC"}});
    return table;
}

QVector<Video> DiskStoreBase::getHistoryVideoList(int accountId) {
    QVector<HistoryVideoList> found;
    // Returns the 100 videos that were updated last, newest first. Older ones stay in the table.
    playHistory().fetch(*this, found, "WHERE accountId=? ORDER BY updateTime DESC LIMIT 100", accountId);
    return mapped<QVector<Video>>(found, [](const HistoryVideoList& video) { return Video::create(video); });
}

int DiskStoreBase::addHistoryVideoRecord(Video video, bool lookFirst) {
    if (!video) return -1;
    // The lock is held from the search to the insert. Otherwise two threads could both find
    // nothing and add the same video twice.
    const auto lock = hold();
    if (lookFirst) {
        SqlQuery rows(db());
        rows.run("SELECT id FROM HistoryVideoList WHERE accountId=? AND vid=? ORDER BY id", video->accountId,
                 video->vId);
        // A video that is already there keeps its row unchanged, including its old updateTime. If
        // it has several rows, the lowest id is returned.
        if (rows.next()) return rows.intValue(0);
    }
    return playHistory().insert(*this, *video);
}

// Returns -1 without a video, 1 on success and otherwise 0. The new time goes only into the table;
// the record that was passed in keeps its old one.
int DiskStoreBase::updateHVRecordUpdateTime(Video& video) {
    if (!video) return -1;
    const quint32 now = toDbSeconds(QDateTime::currentDateTime());
    if (run("UPDATE HistoryVideoList SET updateTime=?, videoName=? WHERE accountId=? AND vid=?", now, video->videoName,
            video->accountId, video->vId))
        return 1;
    const std::string caller = std::string(m_storeName) + "::updateHVRecordUpdateTime";
    CLOUD_LOG_PLAIN(level::critical).bar(caller.c_str(), "CLOUD", "update")
        << " blockExec is error, accountId = " << video->accountId << "| vId = " << video->vId << "| newTime = " << now
        << "| videoName = " << video->videoName;
    return 0;
}

int DiskStoreBase::delHistoryVideoRecord(Video& video) {
    if (!video) return -1;
    // The name must match, too. A row whose videoName has changed since the caller read it is not
    // deleted.
    return run("DELETE FROM HistoryVideoList WHERE accountId=? AND vid=? AND videoName=?", video->accountId, video->vId,
               video->videoName);
}

int DiskStoreBase::delHistoryVideoRecord(QVector<Video>& videos) {
    // Only 0 is reported as false. A null video gives -1 and therefore counts as true.
    return writeEach(*this, videos, [this](Video video) { return delHistoryVideoRecord(video) != 0; });
}

int DiskStoreBase::delAllHistoryVideoRecordByAccountId(int accountId) {
    return run("DELETE FROM HistoryVideoList WHERE accountId=?", accountId);
}

// --- Transfer lists of older versions ---

bool DiskStoreBase::hasTree() {
    if (!isTableExist(treeNodes().name(), tables())) return false;  // no older version has left anything
    treeNodes().bringUpToDate(*this);                               // adds the columns that the oldest versions lacked
    return true;
}

int DiskStoreBase::getOldAccountId(QString accountName) {
    if (!hasTree()) return -1;
    // Also look for the account's whole mail address, which the oldest versions stored.
    const QString domain = AccountNetConfig::instance()->values().mailDomain;
    const QString address = domain.isEmpty() ? accountName : accountName + '@' + domain;
    return idOfOldNode(*this, "name IN (?,?) AND type=?", accountName, address, AccountNode);
}

int DiskStoreBase::getOldTransListId(int accountRow) {
    // In SQL, NULL=0 isn't true, so ifnull() is needed to find nodes without flags as well.
    return idOfOldNode(*this, "type=? AND pid=? AND ifnull(flags, 0)=0", TransferListNode, accountRow);
}

int DiskStoreBase::getOldFileListId(const QString& listName, int transferListRow) {
    return idOfOldNode(*this, "name=? AND type=? AND pid=?", listName, TransferListNode, transferListRow);
}

QVector<CloudFileBasePtr> DiskStoreBase::getOldCloudFileList(int listRow, int accountId) {
    if (!hasTree()) return {};
    static const int typePlace = treeNodes().placeOf("type");
    // The type is not in this list, because it is an old code that is translated below. Each part
    // of the text but the last must end with a space, or two names would merge when it is split.
    static const auto& columns = *new auto(treeNodes().columns<CloudFile>(
        QString("id sid psid name status status2 size currentSize realDownloadId isShared businessType "
                "isOfficeFile error createTime updateTime localPath taskStartTime thumbnailPath localUpdateTime "
                "thumbnailUrl taskId transferUrl uploadPsid MD5 sharer modifier version serverFilePath "
                "businessRootSid currentSid")
            .split(' ')));

    QVector<CloudFileBasePtr> tasks;
    SqlQuery rows(db());
    rows.run(treeNodes().select() + "WHERE pid=? ORDER BY taskStartTime", listRow);
    while (rows.next()) {
        const auto task = QSharedPointer<CloudFile>::create();
        // This must come before the lines below, which use the id and status that it reads.
        columns.read(rows, *task);
        task->pid = listRow;
        task->accountId = accountId;
        task->setlsid(lsidOfOldTask(accountId, task->id));
        task->nodeType = checkNodetype(rows.intValue(typePlace));
        task->operType = checkOpertype(task->status);
        dropColumnNames(*task);
        tasks << task;
    }
    // If reading fails midway, the tasks read so far are dropped.
    return rows.hasFailed() ? QVector<CloudFileBasePtr>() : tasks;
}

// The statement deletes this one row, not the rows that have it as their pid.
bool DiskStoreBase::delOldCloudFileList(int row) { return run("DELETE FROM CloudFile WHERE id=?", row); }

int DiskStoreBase::checkNodetype(int oldCode) { return nodeTypeOf(oldCode); }

// Both ranges include their limits: 5 is still an upload, 6 already a download, and 0 or 11 is
// unknown.
int DiskStoreBase::checkOpertype(int oldCode) {
    if (oldCode >= 1 && oldCode <= 5) return OperUpload;
    if (oldCode >= 6 && oldCode <= 10) return OperDownload;
    return OperUnknown;
}
