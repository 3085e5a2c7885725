// The disk's transfer tasks: adding, changing, deleting and listing them.
#include <QThread>

#include "base/log.h"
#include "db/changefields.h"
#include "db/clouddiskdb.h"
#include "db/clouddisktables.h"

constexpr int lsidsInOneStatement = 500;

static const Table<CloudFileBase>& tasks() { return downUpTasks().table(); }

// Deletes the row of a stopped task with the same name, because the unique indexes may refuse a second one. Rows of
// stopped tasks are kept for a while, for example until their top folder has been scanned.
static bool removeStopped(CloudDiskDb& db, const CloudFileBase& task) {
    return !task.getplsid().isEmpty() &&
           db.run(
               "DELETE FROM DownUpTasks WHERE plsid=? AND netCatalogType=? AND name=? AND nodeType=? AND "
               "status IN (5,10)",
               task.getplsid(), task.netCatalogType, task.getname(), task.nodeType);
}

int CloudDiskDb::add(CloudFileBasePtr task) {
    if (!TaskTable::canKeep(task)) return -1;
    const auto lock = hold();
    const int known = m_lsidsAreUnique ? -1 : idOf(task->getlsid());
    int id = known != -1 ? known : downUpTasks().insert(*this, task);
    if (id == -1) id = idOf(task->getlsid());
    return id == -1 && removeStopped(*this, *task) ? downUpTasks().insert(*this, task) : id;
}

int CloudDiskDb::idOf(const QString& lsid) {
    if (lsid.isEmpty()) return -1;
    SqlQuery rows(db());
    rows.run("SELECT id FROM DownUpTasks WHERE lsid=?", lsid);
    return rows.next() ? rows.intValue(0) : -1;
}

bool CloudDiskDb::modifyStatus(int id, int value) { return tasks().change(*this, {{status, value}}, "id", id); }

bool CloudDiskDb::modify(int id, int field, const QVariant& value) {
    return changeFields(__PRETTY_FUNCTION__, *this, tasks(), "id", id, {{field, value}});
}

bool CloudDiskDb::modify(const QString& lsid, int field, const QVariant& value) {
    return changeFields(__PRETTY_FUNCTION__, *this, tasks(), "lsid", lsid, {{field, value}});
}

bool CloudDiskDb::modify(const QString& lsid, const QVector<QPair<int, QVariant>>& values) {
    return !lsid.isEmpty() && !values.isEmpty() &&
           changeFields(__PRETTY_FUNCTION__, *this, tasks(), "lsid", lsid, values);
}

bool CloudDiskDb::modifyAll(const QVector<QString>& lsids, int field, const QVariant& value) {
    return modifyAll(lsids, {{field, value}});
}

bool CloudDiskDb::modifyAll(const QVector<QString>& lsids, const QVector<QPair<int, QVariant>>& values) {
    if (lsids.isEmpty()) return true;
    QStringList columns;
    for (const auto& [field, value] : values) {
        columns << tasks().columnOf(field) + "=?";
        if (columns.last() != "=?") continue;
        CLOUD_LOG_BAR(level::critical, "CLOUD", "modifyAll") << " field is error, "
                                                             << " field = " << field << "| newValue = " << value;
        return false;
    }
    const auto lock = hold();
    SqlQuery query(db());
    bool allDone = true;
    for (int first = 0; first < lsids.size(); first += lsidsInOneStatement) {
        const QVector<QString> chunk = lsids.mid(first, lsidsInOneStatement);
        query.prepare("UPDATE DownUpTasks SET " + columns.join(',') + " WHERE lsid IN (" + placeholders(chunk.size()) +
                      ")");
        for (const auto& [field, value] : values) query.addBindValue(value);
        for (const QString& lsid : chunk) query.addBindValue(lsid);
        allDone = query.blockExec() && allDone;
    }
    return allDone;
}

bool CloudDiskDb::modifyPidByPlsid(QVector<int>& ids, int newPid) {
    return downUpTasks().changeParent(*this, ids, newPid);
}

// Takes the lock before it reads the record. Otherwise, if two threads store the same record, an older value could
// overwrite the newer one.
bool CloudDiskDb::store(const CloudFileBase& task, const QVector<int>& fields) {
    const auto lock = hold();
    if (tasks().store(*this, task, fields, "lsid")) return true;
    CLOUD_LOG_BAR(level::critical, "CLOUD", "modify")
        << " a task's fields weren't stored, lsid = " << task.getlsid() << "| field count = " << fields.size();
    return false;
}

bool CloudDiskDb::del(int id) { return downUpTasks().remove(*this, id); }
bool CloudDiskDb::del(const QString& lsid) { return run("DELETE FROM DownUpTasks WHERE lsid=?", lsid); }

// Reads the tasks one by one, so that a damaged row doesn't hide the others. The task of a damaged row is lost, until a
// scan finds its file again or the user requests it again.
static QVector<CloudFileBasePtr> readOneByOne(CloudDiskDb& db, int accountId) {
    constexpr int MostTries = 5, PauseMs = 200;
    QVector<int> ids;
    bool isUnreadable = true;
    for (int tries = 1; isUnreadable && db.isOpen() && tries <= MostTries; tries++) {
        if (tries > 1) QThread::msleep(PauseMs);
        SqlQuery rows(db.db());
        rows.run("SELECT id FROM DownUpTasks WHERE accountId=? ORDER BY id", accountId);
        while (rows.next()) ids.append(rows.intValue(0));
        isUnreadable = ids.isEmpty() && rows.hasFailed();
    }
    QVector<CloudFileBasePtr> tasks;
    for (const int id : qAsConst(ids)) tasks += downUpTasks().list(db, "WHERE id=?", id);
    if (isUnreadable || tasks.size() < ids.size())
        CLOUD_LOG(level::critical) << " transfer tasks can't be read, known = " << ids.size()
                                   << ", read = " << tasks.size();
    return tasks;
}

QVector<CloudFileBasePtr> CloudDiskDb::getDownUpTaskList(int accountId, Filter filter, bool newestFirst) {
    auto tasks = newestFirst ? downUpTasks().list(*this, "WHERE accountId=? ORDER BY taskStartTime DESC", accountId)
                             : downUpTasks().ofAccount(*this, accountId);
    if (tasks.isEmpty() && !newestFirst) tasks = readOneByOne(*this, accountId);
    if (filter) {
        const auto dropped = [&](const CloudFileBasePtr& task) { return !filter(task); };
        tasks.erase(std::remove_if(tasks.begin(), tasks.end(), dropped), tasks.end());
    }
    return tasks;
}

QVector<CloudFileBasePtr> CloudDiskDb::getDownloadsAt(const QString& path) {
    const QString condition = QStringLiteral("WHERE localPath=? AND operType=?");
    return downUpTasks().list(*this, condition, path, OperDownload) +
           mountTasks().list(*this, condition, path, OperDownload);
}

int CloudDiskDb::getDownUpTaskCount(int accountId) {
    SqlQuery rows(db());
    rows.run("SELECT COUNT(*) FROM DownUpTasks WHERE accountId=?", accountId);
    return rows.next() ? rows.intValue(0) : 0;
}

// Runs several statements, each for one state. In the index, the rows of each state are already sorted by time, so
// SQLite needn't read and sort all files of the folder.
QVector<CloudFileBasePtr> CloudDiskDb::getTransferChildrenPageBySourceLsid(int accountId, const QString& rootLsid,
                                                                           bool isUpload, int limit, int& total) {
    total = 0;
    if (accountId == -1 || rootLsid.isEmpty() || limit <= 0) return {};
    static const QStringList uploadRanks{"status=1", "status=3", "status=15", "status=2"};
    static const QStringList downloadRanks{"status=6 AND status2=3", "status=6 AND status2 IS NOT 3", "status=8",
                                           "status=16", "status=7"};
    const QString children = QString("WHERE accountId=? AND sourceLsid=? AND nodeType=3 AND operType=%1 AND ")
                                 .arg(isUpload ? OperUpload : OperDownload);

    const auto lock = hold();
    SqlQuery count(db());
    count.run(
        "SELECT COUNT(*) FROM DownUpTasks " + children + (isUpload ? "status IN (1,3,15,2)" : "status IN (6,8,16,7)"),
        accountId, rootLsid);
    if (count.next()) total = count.intValue(0);

    QVector<CloudFileBasePtr> page;
    for (const QString& rank : isUpload ? uploadRanks : downloadRanks) {
        if (page.size() >= std::min(limit, total)) break;
        page += downUpTasks().list(*this, children + rank + " ORDER BY taskStartTime DESC, id DESC LIMIT ?", accountId,
                                   rootLsid, limit - page.size());
    }
    // If a statement has failed, there are fewer rows than were counted. Then return nothing, as the rest would seem to
    // be the whole page.
    return page.size() < std::min(limit, total) ? QVector<CloudFileBasePtr>() : page;
}

QSharedPointer<CloudFolder> CloudDiskDb::getFolderByLocalePath(const QString& path, const QString& batch) {
    return downUpTasks().findFolderOfBatch(*this, path, batch);
}

QSharedPointer<CloudFolder> CloudDiskDb::getFolderByLocalePathWithSid(const QString& path) {
    return downUpTasks().findFolder(*this, "WHERE localPath=? AND sid<>''", "status2 DESC, id DESC", path);
}
