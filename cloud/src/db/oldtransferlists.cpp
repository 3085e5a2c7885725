#include "db/oldtransferlists.h"

#include <QCryptographicHash>

#include "base/records/cloudfile.h"

namespace {
enum OldType { OldAccount = 100, OldList = 103 };

template <class... Values>
int firstId(DbBase& db, const QString& condition, const Values&... values) {
    SqlQuery rows(db.db());
    rows.run("SELECT id FROM CloudFile WHERE status=0 AND " + condition, values...);
    return rows.next() ? rows.intValue(0) : -1;
}

QString lsidOf(int accountId, int row) {
    const QString origin = QString("old transfer list/%1/%2").arg(accountId).arg(row);
    return QCryptographicHash::hash(origin.toUtf8(), QCryptographicHash::Md5).toHex();
}

// By name, since the oldest tables lack some of the columns; these read as 0 or empty.
CloudFileBasePtr readTask(const SqlQuery& row, int listRow, int accountId) {
    const auto text = [&](const char* column) { return row.value(QString(column)).toString(); };
    const auto number = [&](const char* column) { return row.value(QString(column)).toLongLong(); };
    const auto time = [&](const char* column) { return fromDbSeconds(number(column)); };

    auto task = QSharedPointer<CloudFile>::create();
    task->id = int(number("id"));
    task->accountId = accountId;
    task->pid = listRow;
    task->setlsid(lsidOf(accountId, task->id));
    task->nodeType = oldlists::nodeTypeOf(int(number("type")));
    task->operType = oldlists::operTypeOf(int(number("status")));
    task->status = int(number("status"));
    task->status2 = int(number("status2"));
    task->realDownloadId = int(number("realDownloadId"));
    task->isShared = int(number("isShared"));
    task->businessType = int(number("businessType"));
    task->isOfficeFile = int(number("isOfficeFile"));
    task->error = number("error");
    task->size = number("size");
    task->currentSize = number("currentSize");
    task->setcreateTime(time("createTime"));
    task->setupdateTime(time("updateTime"));
    task->settaskStartTime(time("taskStartTime"));
    task->setlocalupdateTime(time("localUpdateTime"));
    task->setlocalPath(text("localPath").replace('\\', '/'));
    task->setbigThumbnailPath(text("thumbnailPath"));
    task->setbigThumbnailUrl(text("thumbnailUrl"));
    task->setsid(text("sid"));
    task->setpsid(text("psid"));
    task->setname(text("name"));
    task->settaskId(text("taskId"));
    task->settransferUrl(text("transferUrl"));
    task->setuploadPsid(text("uploadPsid"));
    task->setMD5(text("MD5"));
    task->setsharer(text("sharer"));
    task->setserverFilePath(text("serverFilePath"));
    task->setbusinessRootSid(text("businessRootSid"));
    task->setmodifier(text("modifier"));
    task->setversion(text("version"));
    task->setcurrentSid(text("currentSid"));
    return task;
}
}  // namespace

int oldlists::accountRow(DbBase& db, const QString& accountName) {
    if (!DbBase::isTableExist("CloudFile", db.tables())) return -1;  // nothing to be found, and no failure
    return firstId(db, "name=? AND type=?", accountName, OldAccount);
}
int oldlists::transferListRow(DbBase& db, int accountRow) {
    return firstId(db, "type=? AND pid=?", OldList, accountRow);
}
int oldlists::listRow(DbBase& db, const QString& listName, int transferListRow) {
    return firstId(db, "name=? AND type=? AND pid=?", listName, OldList, transferListRow);
}

QVector<CloudFileBasePtr> oldlists::tasks(DbBase& db, int listRow, int accountId) {
    QVector<CloudFileBasePtr> tasks;
    SqlQuery rows(db.db());
    rows.run("SELECT * FROM CloudFile WHERE pid=? ORDER BY taskStartTime", listRow);
    while (rows.next()) tasks << readTask(rows, listRow, accountId);
    return tasks;
}

bool oldlists::remove(DbBase& db, int row) {
    return db.run("DELETE FROM CloudFile WHERE id=?", row);
}

int oldlists::nodeTypeOf(int oldType) {
    if (oldType == 106 || oldType == 110 || (oldType >= 300 && oldType <= 303)) return NodeFile;
    if (oldType == 0 || oldType == 8 || (oldType >= 107 && oldType <= 116)) return NodeFolder;
    return NodeUnknown;
}

int oldlists::operTypeOf(int oldStatus) {
    if (oldStatus >= 1 && oldStatus <= 5) return OperUpload;
    if (oldStatus >= 6 && oldStatus <= 10) return OperDownload;
    return OperUnknown;
}
