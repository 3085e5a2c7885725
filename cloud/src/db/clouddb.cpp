#include "db/clouddb.h"

#include "account/accountnetconfig.h"
#include "base/db/table.h"
#include "base/records/cloudfile.h"
#include "base/records/spaces.h"
#include "db/changefield.h"
#include "db/oldtransferlists.h"

namespace {
constexpr int idsInOneStatement = 500;
constexpr int rootId = -2;  // has no row
const char* const inOrder = " ORDER BY taskStartTime, id";
const char* const inReverse = " ORDER BY taskStartTime DESC, id DESC";
enum NodeKind { AccountNode = 100, TransferList = 103, PlainFile = 106 };

struct SlashedPath : Plain<QString> {
    static QString read(const SqlQuery& row, int column) {
        return row.stringValue(column).replace('\\', '/');
    }
};

// The default texts are those that the tables of all versions have: each the name of its column.
const Table<CloudFileBase>& nodes() {
    using Db = CloudDb;
    using Node = CloudFileBase;
    using File = CloudFile;
    static const auto& table = *new Table<Node>(
        "CloudFile",
        {
            {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL", NoSelector, field<&Node::id>()},
            {"sid", "TEXT", Db::sid, field<&Node::getsid, &Node::setsid>()},
            {"pid", "INTEGER", Db::pid, field<&Node::pid>()},
            {"psid", "TEXT", Db::psid, field<&Node::getpsid, &Node::setpsid>()},
            {"name", "TEXT", Db::name, field<&Node::getname, &Node::setname>()},
            {"type", "INTEGER", Db::type, field<&Node::type>()},
            {"status", "INTEGER", Db::status, field<&Node::status>()},
            {"realDownloadId", "INTEGER", Db::realDownloadId, field<&Node::realDownloadId>()},
            {"downRootDir", "TEXT", Db::downRootDir, field<&Node::getdownRootDir, &Node::setdownRootDir>()},
            {"error", "INTEGER", Db::error, field<&Node::error>()},
            {"flags", "INTEGER", Db::flags},
            {"size", "BIGINT", Db::size, field<&Node::size>()},
            {"currentSize", "BIGINT", Db::currentSize, field<&Node::currentSize>()},
            {"taskId", "TEXT", Db::taskId, field<&File::gettaskId, &File::settaskId>()},
            {"localPath", "TEXT", Db::localPath,
             field<&Node::getlocalPath, &Node::setlocalPath, SlashedPath>()},
            {"thumbnailPath", "TEXT", Db::thumbnailPath,
             field<&File::getbigThumbnailPath, &File::setbigThumbnailPath>()},
            {"thumbnailUrl", "TEXT", Db::thumbnailUrl,
             field<&File::getbigThumbnailUrl, &File::setbigThumbnailUrl>()},
            {"transferUrl", "TEXT", Db::transferUrl, field<&File::gettransferUrl, &File::settransferUrl>(),
             Logging::Masked},
            {"uploadPsid", "TEXT", NoSelector, field<&File::getuploadPsid, &File::setuploadPsid>()},
            {"createTime", "INTEGER", Db::createTime, field<&Node::getcreateTime, &Node::setcreateTime>()},
            {"updateTime", "INTEGER", Db::updateTime, field<&Node::getupdateTime, &Node::setupdateTime>()},
            {"taskStartTime", "INTEGER", Db::taskStartTime,
             field<&Node::gettaskStartTime, &Node::settaskStartTime>()},
            {"localUpdateTime", "INTEGER DEFAULT -1", Db::localUpdateTime,
             field<&Node::getlocalupdateTime, &Node::setlocalupdateTime>()},
            {"MD5", "TEXT DEFAULT MD5", Db::MD5, field<&File::getMD5, &File::setMD5>()},
            {"sharer", "TEXT DEFAULT sharer", Db::sharer, field<&Node::getsharer, &Node::setsharer>()},
            {"totalRecord", "INTEGER DEFAULT -1", Db::totalRecord,
             field<&CloudFolder::totalRecord, CloudFolder>()},
            {"serverFilePath", "TEXT DEFAULT serverFilePath", Db::serverFilePath,
             field<&Node::getserverFilePath, &Node::setserverFilePath>()},
            {"isShared", "INTEGER DEFAULT -1", Db::isShared, field<&Node::isShared>()},
            {"businessType", "INTEGER DEFAULT 0", Db::businessType, field<&Node::businessType>()},
            {"businessRootSid", "TEXT", Db::businessRootSid,
             field<&Node::getbusinessRootSid, &Node::setbusinessRootSid>()},
            {"modifier", "TEXT", Db::modifier, field<&Node::getmodifier, &Node::setmodifier>()},
            {"status2", "INTEGER DEFAULT 1", Db::status2, field<&Node::status2>()},
            {"isOfficeFile", "INTEGER DEFAULT 0", Db::isOfficeFile, field<&Node::isOfficeFile>()},
            {"version", "TEXT", Db::version, field<&File::getversion, &File::setversion>()},
            {"currentSid", "TEXT", Db::currentSid, field<&File::getcurrentSid, &File::setcurrentSid>()},
        },
        {
            {"idxId", "id, type", Index::WithTable},
            {"idxPid", "pid", Index::WithTable},
            {"idxSidPid", "sid, pid"},
            {"idxRealDownloadId", "realDownloadId"},
            {"idxUpdateTime", "updateTime", Index::WithTable},
            {"idxPidType", "pid, type, name"},
            {"idxMD5", "MD5"},
        });
    return table;
}

// What is written and read of each kind of node.
template <class Kind>
struct KindColumns {
    ColumnSet<CloudFileBase, Kind> written, read;
};
struct AllColumns {
    KindColumns<CloudAccount> account;
    KindColumns<CloudFolder> folder;
    KindColumns<CloudFile> file;
};
const AllColumns& columns() {
    static const auto& all = []() -> const AllColumns& {
        const QStringList common{"sid",       "pid",        "psid",           "name",           "type",
                                 "status",    "status2",    "realDownloadId", "downRootDir",    "error",
                                 "localPath", "createTime", "updateTime",     "localUpdateTime"};
        const QStringList shared = common + QStringList{"sharer", "serverFilePath", "isShared"};
        const QStringList business =
            shared + QStringList{"businessType", "businessRootSid", "modifier", "taskStartTime"};
        const QStringList folder = business + QStringList{"totalRecord"};
        const QStringList file =
            business + QStringList{"size",         "currentSize", "taskId",     "thumbnailPath",
                                   "thumbnailUrl", "transferUrl", "uploadPsid", "MD5",
                                   "isOfficeFile", "version",     "currentSid"};
        const QStringList id{"id"};
        return *new AllColumns{
            {nodes().columns<CloudAccount>(common), nodes().columns<CloudAccount>(shared + id)},
            {nodes().columns<CloudFolder>(folder), nodes().columns<CloudFolder>(folder + id)},
            {nodes().columns<CloudFile>(file), nodes().columns<CloudFile>(file + id)},
        };
    }();
    return all;
}

template <class Kind>
CloudFileBasePtr read(const SqlQuery& row, const KindColumns<Kind>& columns) {
    const auto node = QSharedPointer<Kind>::create();
    columns.read.read(row, *node);
    return node;
}

CloudFileBasePtr readNode(const SqlQuery& row) {
    static const int typePlace = nodes().placeOf("type");
    const int type = row.intValue(typePlace);
    if (oldlists::nodeTypeOf(type) == NodeFile) return read(row, columns().file);
    return type == AccountNode ? read(row, columns().account) : read(row, columns().folder);
}

// Runs a statement that ends in "IN (one ? for each id)" and whatever the order is.
bool runForIds(SqlQuery& query, const QString& statement, const QVector<int>& ids,
               const QString& order = {}) {
    query.prepare(statement + " IN (" + placeholders(ids.size()) + ')' + order);
    for (const int id : ids) query.addBindValue(id);
    return query.blockExec();
}
}  // namespace

CloudDb::CloudDb() : DbBase("clouddb", AccountNetConfig::instance()->values().databasePassword, "..") {
    nodes().bringUpToDate(*this, tables());
    compatibleOldData();
}

// Older versions named an account by its whole address where the service had given it.
void CloudDb::compatibleOldData() {
    const QString domain = AccountNetConfig::instance()->values().mailDomain;
    if (domain.isEmpty()) return;
    const QString suffix = '@' + domain;
    run("UPDATE CloudFile SET name=substr(name, 1, instr(name, ?) - 1) "
        "WHERE pid=? AND name LIKE ? AND instr(name, ?) > 1",
        suffix, rootId, '%' + suffix, suffix);
}

void CloudDb::tableAndField(int field, QString& column) {
    column = nodes().columnOf(field == sidAgain ? sid : field);
}

int CloudDb::add(CloudFileBasePtr node, bool reuse) {
    if (!node || node->pid == -1) return -1;
    const auto lock = hold();
    if (reuse) {
        SqlQuery rows(db());
        rows.run("SELECT id FROM CloudFile WHERE pid=? AND type=? AND name=? ORDER BY id LIMIT 1", node->pid,
                 node->type, node->getname());
        if (rows.next()) return rows.intValue(0);
    }
    if (const auto file = node.dynamicCast<CloudFile>()) return columns().file.written.insert(*this, *file);
    const auto account = node.dynamicCast<CloudAccount>();
    if (node->type == AccountNode) return account ? columns().account.written.insert(*this, *account) : -1;
    const auto folder = node.dynamicCast<CloudFolder>();
    return folder ? columns().folder.written.insert(*this, *folder) : -1;
}

bool CloudDb::modify(int id, int field, const QVariant& value) {
    return changeField(__PRETTY_FUNCTION__, *this, nodes(), id, field == sidAgain ? sid : field, value);
}

bool CloudDb::del(int id) {
    return run("DELETE FROM CloudFile WHERE id=?", id);
}

bool CloudDb::del(const QSet<int>& ids) {
    DbTransaction transaction(*this);
    if (!transaction.hasBegun()) return false;
    const QVector<int> all(ids.begin(), ids.end());
    SqlQuery query(db());
    for (int first = 0; first < all.size(); first += idsInOneStatement)
        if (!runForIds(query, "DELETE FROM CloudFile WHERE id", all.mid(first, idsInOneStatement)))
            return false;
    return transaction.commit();
}

CloudFileBasePtr CloudDb::fetch(int id) {
    return fetchSome({id}).value(0);
}

QVector<CloudFileBasePtr> CloudDb::fetch(const QVector<int>& ids) {
    QVector<CloudFileBasePtr> found;
    for (int first = 0; first < ids.size(); first += idsInOneStatement)
        found += fetchSome(ids.mid(first, idsInOneStatement));
    return found;
}

QVector<CloudFileBasePtr> CloudDb::fetchSome(const QVector<int>& ids) {
    const auto lock = hold();
    SqlQuery rows(db());
    QHash<int, CloudFileBasePtr> nodesById;
    QVector<int> folderIds;
    runForIds(rows, nodes().select() + "WHERE id", ids);
    while (rows.next()) {
        const CloudFileBasePtr node = readNode(rows);
        nodesById[node->id] = node;
        if (node.dynamicCast<CloudFolder>()) folderIds << node->id;
    }
    if (nodesById.isEmpty()) return {};

    // A node whose lists can't be read isn't given without them: it would pass for an empty folder.
    QHash<int, QVector<int>> downloads, children, folderChildren;
    if (!runForIds(rows, "SELECT realDownloadId, id FROM CloudFile WHERE realDownloadId", ids,
                   " ORDER BY id"))
        return {};
    while (rows.next()) downloads[rows.intValue(0)] << rows.intValue(1);
    if (!folderIds.isEmpty() &&
        !runForIds(rows, "SELECT pid, id, type FROM CloudFile WHERE pid", folderIds, inOrder))
        return {};
    while (rows.next()) {
        children[rows.intValue(0)] << rows.intValue(1);
        if (rows.intValue(2) != PlainFile) folderChildren[rows.intValue(0)] << rows.intValue(1);
    }

    QVector<CloudFileBasePtr> found;
    for (const int id : ids) {
        const CloudFileBasePtr node = nodesById.value(id);
        if (!node) continue;
        found << node;
        node->setdownloadIds(downloads.value(id));
        const auto folder = node.dynamicCast<CloudFolder>();
        if (!folder) continue;
        QVector<int> listed = children.value(id);
        const bool newestFirst = folder->type == TransferList && folder->getname() == "finish list";
        if (newestFirst) std::reverse(listed.begin(), listed.end());
        folder->setChildren(listed);
        folder->setfolderChildren(folderChildren.value(id));
    }
    return found;
}

QVector<int> CloudDb::children(int parent, int mode, QString direction) {
    const bool newestFirst = direction.compare("desc", Qt::CaseInsensitive) == 0;
    const QString order = newestFirst ? inReverse : inOrder;
    if (mode == 1) return idsWhere("pid=? AND type<>?" + order, parent, int(PlainFile));
    return idsWhere("pid=?" + order, parent);
}

QVector<int> CloudDb::fetchId(const QVariant& value, int parent, int field) {
    QString column;
    tableAndField(field, column);
    if (column.isEmpty()) return {};
    if (parent == -1) return idsWhere(column + "=? ORDER BY id", value);
    return idsWhere(column + "=? AND pid=? ORDER BY id", value, parent);
}

QVariant CloudDb::fetchField(int id, int field) {
    QString column;
    tableAndField(field, column);
    if (column.isEmpty()) return {};
    SqlQuery rows(db());
    rows.run("SELECT " + column + " FROM CloudFile WHERE id=?", id);
    return rows.next() ? rows.value(0) : QVariant();
}
