#include "db/tasktable.h"

#include "db/clouddiskdb.h"

namespace {
// Stores an empty lsid as NULL. The lsid has a unique index, in which two empty texts would be equal, but two NULLs
// aren't.
struct EmptyIsNull : Plain<QString> {
    static void bind(SqlQuery& query, const QString& value) {
        query.addBindValue(value.isEmpty() ? QVariant() : QVariant(value));
    }
};
}  // namespace

// transferUrl and sessionId are masked in the log: anybody can use a transferUrl to read or write the file, and the
// sessionId belongs to an open safe box.
const QVector<TaskColumn>& taskColumns() {
    using Db = CloudDiskDb;
    using Task = CloudFileBase;
    using File = CloudFile;
    static const auto& columns = *new QVector<TaskColumn>{
        {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL", NoSelector, field<&Task::id>()},
        {"accountId", "INTEGER", NoSelector, field<&Task::accountId>()},
        {"lsid", "TEXT", NoSelector, field<&Task::getlsid, &Task::setlsid, EmptyIsNull>()},
        {"plsid", "TEXT", Db::plsid, field<&Task::getplsid, &Task::setplsid>()},
        {"sid", "TEXT", Db::sid, field<&Task::getsid, &Task::setsid>()},
        {"pid", "INTEGER", Db::pid, field<&Task::pid>()},
        {"psid", "TEXT", Db::psid, field<&Task::getpsid, &Task::setpsid>()},
        {"name", "TEXT", Db::name, field<&Task::getname, &Task::setname>()},
        {"seqNo", "TEXT", Db::seqNo, field<&Task::getseqNo, &Task::setseqNo>()},
        {"nodeType", "INTEGER", Db::nodeType, field<&Task::nodeType>()},
        {"operType", "INTEGER", Db::operType, field<&Task::operType>()},
        {"h5CatalogType", "INTEGER", Db::h5CatalogType, field<&Task::h5CatalogType>()},
        {"netCatalogType", "INTEGER", Db::netCatalogType, field<&Task::netCatalogType>()},
        {"businessType", "INTEGER DEFAULT 0", Db::businessType, field<&Task::businessType>()},
        {"status", "INTEGER", Db::status, field<&Task::status>()},
        {"status2", "INTEGER", Db::status2, field<&Task::status2>()},
        {"businessRootSid", "TEXT", Db::businessRootSid, field<&Task::getbusinessRootSid, &Task::setbusinessRootSid>()},
        {"serverFilePath", "TEXT", Db::serverFilePath, field<&Task::getserverFilePath, &Task::setserverFilePath>()},
        {"serverParentPath", "TEXT", Db::serverParentPath,
         field<&Task::getserverParentPath, &Task::setserverParentPath>()},
        {"transferUrl", "TEXT", Db::transferUrl, field<&File::gettransferUrl, &File::settransferUrl>(),
         Logging::Masked},
        {"taskId", "TEXT", Db::taskId, field<&File::gettaskId, &File::settaskId>()},
        {"size", "BIGINT", Db::size, field<&Task::size>()},
        {"currentSize", "BIGINT", Db::currentSize, field<&Task::currentSize>()},
        {"localPath", "TEXT", Db::localPath, field<&Task::getlocalPath, &Task::setlocalPath>()},
        {"localUpdateTime", "INTEGER", Db::localUpdateTime,
         field<&Task::getlocalupdateTime, &Task::setlocalupdateTime>()},
        {"MD5", "TEXT", Db::MD5, field<&File::getMD5, &File::setMD5>()},
        {"taskStartTime", "INTEGER", Db::taskStartTime, field<&Task::gettaskStartTime, &Task::settaskStartTime>()},
        {"error", "INTEGER", Db::error, field<&Task::error>()},
        {"upSrvFilePath", "TEXT", Db::upSrvFilePath, field<&Task::getupSrvFilePath, &Task::setupSrvFilePath>()},
        {"scanFinished", "INTEGER DEFAULT 0", Db::scanFinished, field<&Task::scanFinished>()},
        {"showInFinishList", "INTEGER DEFAULT 0", Db::showInFinishList, field<&Task::showInFinishList>()},
        {"sourceId", "INTEGER DEFAULT -1", NoSelector, field<&Task::sourceId>()},
        {"sourceLsid", "TEXT DEFAULT ''", Db::sourceLsid, field<&Task::getsourceLsid, &Task::setsourceLsid>()},
        {"notifyFlag", "INTEGER DEFAULT 0", Db::notifyFlag, field<&Task::notifyFlag>()},
        {"dynamicId", "TEXT DEFAULT ''", NoSelector, field<&Task::getDynamicId, &Task::setDynamicId>()},
        {"thumbnailUrl", "TEXT", Db::thumbnailUrl, field<&File::getthumbnailUrl, &File::setthumbnailUrl>()},
        {"HASH", "TEXT", Db::HASH, field<&File::getHASH, &File::setHASH>()},
        {"sessionId", "TEXT", Db::sessionId, field<&Task::getSessionId, &Task::setSessionId>(), Logging::Masked},
        {"localStamp", "TEXT", Db::localStamp, field<&Task::getlocalStamp, &Task::setlocalStamp>()},
        {"revisionId", "TEXT", NoSelector, field<&File::getrevisionId, &File::setrevisionId>()},
        {"pdsListing", "INTEGER DEFAULT 1", NoSelector, field<&Task::pdsListing>()},
        {"askedAt", "INTEGER DEFAULT 0", Db::askedAt, field<&Task::askedAt>()},
    };
    return columns;
}

const QStringList& commonTaskColumns() {
    static const auto& columns = *new QStringList(
        QString("accountId pid lsid plsid sid psid name seqNo nodeType operType h5CatalogType netCatalogType "
                "businessType status status2 businessRootSid serverParentPath localPath")
            .split(' '));
    return columns;
}

TaskTable::TaskTable(const QString& name, const QVector<TaskColumn>& columns, const QVector<Index>& indexes,
                     const Sets& sets, Repeated repeated)
    : m_columns(name, columns, indexes),
      m_folderInsert(m_columns.columns<CloudFolder>(sets.folderInsert, repeated)),
      m_folderRead(m_columns.columns<CloudFolder>(sets.folderRead)),
      m_lookup(m_columns.columns<CloudFolder>(sets.lookup)),
      m_fileInsert(m_columns.columns<CloudFile>(sets.fileInsert, repeated)),
      m_fileRead(m_columns.columns<CloudFile>(sets.fileRead)),
      m_nodeTypePlace(m_columns.placeOf("nodeType")) {}

bool TaskTable::canKeep(const CloudFileBasePtr& record) {
    return record &&
           (record.dynamicCast<CloudFile>() || (record.dynamicCast<CloudFolder>() && record->nodeType == NodeFolder));
}

int TaskTable::insert(DbBase& db, const CloudFileBasePtr& record) const {
    if (!canKeep(record)) return -1;
    if (const auto folder = record.dynamicCast<CloudFolder>()) return m_folderInsert.insert(db, *folder);
    return m_fileInsert.insert(db, *record.staticCast<CloudFile>());
}

int TaskTable::add(DbBase& db, const CloudFileBasePtr& record, bool lookFirst) const {
    if (!record) return -1;
    const auto lock = db.hold();
    if (lookFirst) {
        SqlQuery rows(db.db());
        rows.run("SELECT id FROM " + m_columns.name() + " WHERE pid=? AND netCatalogType=? AND name=? AND accountId=?",
                 record->pid, record->netCatalogType, record->getname(), record->accountId);
        if (rows.next()) return rows.intValue(0);
    }
    return insert(db, record);
}

bool TaskTable::changeParent(DbBase& db, const QVector<int>& ids, int pid) const {
    DbTransaction transaction(db);
    if (!transaction.hasBegun()) return false;
    for (const int id : ids)
        if (!db.run("UPDATE " + m_columns.name() + " SET pid=? WHERE id=?", pid, id)) return false;
    return transaction.commit();
}

int TaskTable::countWithoutSid(DbBase& db, const QString& seqNo) const {
    // Counts in two steps, which both use the index. With OR in one condition SQLite would read the whole batch.
    const QString count = "(SELECT COUNT(*) FROM " + m_columns.name() + " WHERE seqNo=? AND sid";
    SqlQuery rows(db.db());
    rows.run("SELECT " + count + " IS NULL) + " + count + "='')", seqNo, seqNo);
    return rows.next() ? rows.intValue(0) : -1;
}

QSharedPointer<CloudFolder> TaskTable::findFolderOfBatch(DbBase& db, const QString& localPath,
                                                         const QString& seqNo) const {
    const auto lock = db.hold();
    const auto folder = findFolder(db, "WHERE localPath=? AND seqNo=?", "id DESC", localPath, seqNo);
    return folder->id != -1 ? folder : findFolder(db, "WHERE localPath=?", "id DESC", localPath);
}

QVector<CloudFileBasePtr> TaskTable::ofAccount(DbBase& db, int accountId) const {
    // "NOT INDEXED" lets SQLite read the rows in the order of their ids. With the index over the account it would sort
    // all remaining rows for each part.
    constexpr int AtOnce = 1000;
    QVector<CloudFileBasePtr> all;
    for (int last = -1;;) {
        SqlQuery rows(db.db());
        rows.run(m_columns.select() + "NOT INDEXED WHERE accountId=? AND id>? ORDER BY id LIMIT ?", accountId, last,
                 AtOnce);
        const QVector<CloudFileBasePtr> part = readAll(rows);
        if (rows.hasFailed()) return {};
        all += part;
        if (part.size() < AtOnce) return all;
        last = part.last()->id;
    }
}

QVector<CloudFileBasePtr> TaskTable::readAll(SqlQuery& rows) const {
    QVector<CloudFileBasePtr> records;
    while (rows.next()) {
        if (rows.intValue(m_nodeTypePlace) == NodeFolder) {
            auto folder = QSharedPointer<CloudFolder>::create();
            m_folderRead.read(rows, *folder);
            // A download's top folder is stored with its final size: the sum of its files mustn't replace that.
            if (folder->operType == OperDownload && folder->size > 0 && folder->getsourceLsid().isEmpty())
                folder->fixedTotalSize = folder->size;
            records << folder;
        } else {
            auto file = QSharedPointer<CloudFile>::create();
            m_fileRead.read(rows, *file);
            records << file;
        }
    }
    return rows.hasFailed() ? QVector<CloudFileBasePtr>() : records;
}
