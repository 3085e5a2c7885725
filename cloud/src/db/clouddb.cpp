#include "db/clouddb.h"

#include "account/accountnetconfig.h"
#include "account/mailaccount.h"
#include "base/mapped.h"
#include "base/records/cloudfile.h"
#include "base/records/spaces.h"
#include "db/changefields.h"
#include "db/openscans.h"
#include "db/treenodes.h"

template class Singleton<CloudDb>;

namespace {
constexpr int idsInOneStatement = 500;
const char* const inOrder = " ORDER BY taskStartTime, id";
const char* const inReverse = " ORDER BY taskStartTime DESC, id DESC";
constexpr int PlainFile = 106;

// The columns that are written and read for one kind of node.
template <class Kind>
struct KindColumns {
    KindColumns(const QStringList& written, const QStringList& read)
        : written(treeNodes().columns<Kind>(written)), read(treeNodes().columns<Kind>(read)) {
        for (const QString& column : written) fields << treeNodes().selectorOf(column);
    }
    ColumnSet<CloudFileBase, Kind> written, read;
    QVector<int> fields;  // the written columns, as numbers of CloudDb::Field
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
            business + QStringList{"size",        "currentSize", "taskId",     "thumbnailPath", "thumbnailUrl",
                                   "transferUrl", "uploadPsid",  "MD5",        "isOfficeFile",  "version",
                                   "currentSid",  "HASH",        "localStamp", "askedAt",       "revisionId"};
        const QStringList id{"id"};
        return *new AllColumns{{common, shared + id}, {folder, folder + id}, {file, file + id}};
    }();
    return all;
}

const QVector<int>& fieldsOf(const CloudFileBase& node) {
    if (dynamic_cast<const CloudFile*>(&node)) return columns().file.fields;
    return node.type == AccountNode ? columns().account.fields : columns().folder.fields;
}

CloudFileBasePtr readNode(const SqlQuery& row) {
    static const int typePlace = treeNodes().placeOf("type");
    const CloudFileBasePtr node = newTreeNode(row.intValue(typePlace));
    if (const auto file = node.dynamicCast<CloudFile>())
        columns().file.read.read(row, *file);
    else if (const auto account = node.dynamicCast<CloudAccount>())
        columns().account.read.read(row, *account);
    else
        columns().folder.read.read(row, *node.staticCast<CloudFolder>());
    if (node->type != AccountNode) dropColumnNames(*node);
    return node;
}

// Appends " IN (?,?,...)" with the ids to the statement, then `order`, and runs it.
bool runForIds(SqlQuery& query, const QString& statement, const QVector<int>& ids, const QString& order = {}) {
    query.prepare(statement + " IN (" + placeholders(ids.size()) + ')' + order);
    for (const int id : ids) query.addBindValue(id);
    return query.blockExec();
}

// Runs the statement for 500 ids at a time, and calls `read` for each row. `end` follows the list of ids in the
// statement.
template <class Read>
void readForIds(SqlQuery& rows, const QString& statement, const QVector<int>& ids, const QString& end, Read read) {
    for (int first = 0; first < ids.size(); first += idsInOneStatement) {
        runForIds(rows, statement, ids.mid(first, idsInOneStatement), end);
        while (rows.next()) read();
    }
}
}  // namespace

CloudDb::CloudDb() : DbBase("clouddb", AccountNetConfig::instance()->values().databasePassword, "..") {
    makeTables([this] {
        if (!treeNodes().bringUpToDate(*this)) return false;
        // If this version has opened the file before, it has this table. Then a whole address is an account's real name.
        if (!isTableExist(openScans().name(), tables())) compatibleOldData();
        return openScans().bringUpToDate(*this);
    });
}

// Older versions stored some accounts by their whole mail address. This removes "@" and the service's domain from the
// names.
void CloudDb::compatibleOldData() {
    const QString domain = AccountNetConfig::instance()->values().mailDomain;
    if (domain.isEmpty()) return;
    const QString suffix = '@' + domain;
    // If the service itself calls accounts by their whole address, the shorter name may be another account's.
    for (const MailAccount& known : MailAccount::all())
        if (known.account.endsWith(suffix)) return;
    run("UPDATE CloudFile SET name=substr(name, 1, instr(name, ?) - 1) "
        "WHERE pid=? AND name LIKE ? AND instr(name, ?) > 1",
        suffix, treeRoot, '%' + suffix, suffix);
}

void CloudDb::tableAndField(int field, QString& column) {
    column = treeNodes().columnOf(field == sidAgain ? sid : field);
}

template <class... Values>
QVector<int> CloudDb::idsWhere(const QString& condition, const Values&... values) {
    QVector<int> ids;
    SqlQuery rows(db());
    rows.run("SELECT id FROM CloudFile WHERE " + condition, values...);
    while (rows.next()) ids << rows.intValue(0);
    return rows.hasFailed() ? QVector<int>() : ids;
}

int CloudDb::add(CloudFileBasePtr node, bool reuse) {
    if (!node || node->pid == -1) return -1;
    const auto lock = hold();
    if (const int known = reuse ? namesake(*node) : -1; known != -1) return known;
    if (const auto file = node.dynamicCast<CloudFile>()) return columns().file.written.insert(*this, *file);
    const auto account = node.dynamicCast<CloudAccount>();
    if (node->type == AccountNode) return account ? columns().account.written.insert(*this, *account) : -1;
    return doAddFolder(node.dynamicCast<CloudFolder>());
}

int CloudDb::namesake(const CloudFileBase& node) {
    return idsWhere("pid=? AND type=? AND name=? AND ifnull(sid, '') IN ('', ?) ORDER BY id LIMIT 1", node.pid,
                    node.type, node.getname(), node.getsid())
        .value(0, -1);
}

int CloudDb::doAddFolder(QSharedPointer<CloudFolder> folder) {
    return folder ? columns().folder.written.insert(*this, *folder) : -1;
}

bool CloudDb::modify(int id, int field, const QVariant& value) {
    return changeFields(__PRETTY_FUNCTION__, *this, treeNodes(), "id", id, {{field == sidAgain ? sid : field, value}});
}

bool CloudDb::store(const CloudFileBase& node, const QVector<int>& fields) {
    return treeNodes().store(*this, node, fields.isEmpty() ? fieldsOf(node) : fields, "id");
}

bool CloudDb::del(int id) { return run("DELETE FROM CloudFile WHERE id=?", id); }

bool CloudDb::del(const QSet<int>& ids) {
    DbTransaction transaction(*this);
    if (!transaction.hasBegun()) return false;
    const QVector<int> all(ids.begin(), ids.end());
    SqlQuery query(db());
    for (int first = 0; first < all.size(); first += idsInOneStatement)
        if (!runForIds(query, "DELETE FROM CloudFile WHERE id", all.mid(first, idsInOneStatement))) return false;
    return transaction.commit();
}

CloudFileBasePtr CloudDb::fetch(int id) { return fetchSome({id}).value(0); }

QVector<CloudFileBasePtr> CloudDb::fetch(const QVector<int>& ids) {
    QVector<CloudFileBasePtr> found;
    for (int first = 0; first < ids.size(); first += idsInOneStatement)
        found += fetchSome(ids.mid(first, idsInOneStatement));
    return found;
}

QVector<CloudFileBasePtr> CloudDb::fetchSome(const QVector<int>& ids) {
    const auto lock = hold();
    SqlQuery rows(db());
    NodesById nodes;
    runForIds(rows, treeNodes().select() + "WHERE id", ids);
    while (rows.next()) {
        const CloudFileBasePtr node = readNode(rows);
        nodes[node->id] = node;
    }
    if (rows.hasFailed() || !fetchLists(rows, nodes)) return {};
    return gathered<QVector<CloudFileBasePtr>>(ids, [&nodes](int id) { return nodes.value(id); });
}

CloudFileBasePtr CloudDb::doFetch(const QString& statement) {
    const auto lock = hold();
    SqlQuery rows(db());
    rows.run(statement);
    if (!rows.next()) return {};
    const CloudFileBasePtr node = readNode(rows);
    return fetchLists(rows, {{node->id, node}}) ? node : CloudFileBasePtr();
}

void CloudDb::doFetchFolder(int id, SqlQuery& query, QSharedPointer<CloudFolder> folder) {
    columns().folder.read.read(query, *folder);
    fetchLists(query, {{id, folder}});
}

// Fills the nodes' lists of children and transfers. If it returns false, the lists couldn't be read. Then the caller
// must not return the nodes, because a folder without its children would seem to be empty.
bool CloudDb::fetchLists(SqlQuery& rows, const NodesById& nodes) {
    if (nodes.isEmpty()) return true;
    const QVector<int> ids = nodes.keys().toVector();
    QVector<int> folderIds;
    for (const int id : ids)
        if (nodes[id].dynamicCast<CloudFolder>()) folderIds << id;

    QHash<int, QVector<int>> downloads, children, folderChildren;
    runForIds(rows, "SELECT realDownloadId, id FROM CloudFile WHERE realDownloadId", ids,
              " ORDER BY realDownloadId, id");
    while (rows.next()) downloads[rows.intValue(0)] << rows.intValue(1);
    if (rows.hasFailed()) return false;
    if (!folderIds.isEmpty())
        runForIds(rows, "SELECT pid, id, type FROM CloudFile WHERE pid", folderIds, " ORDER BY pid, taskStartTime, id");
    while (rows.next()) {
        children[rows.intValue(0)] << rows.intValue(1);
        if (nodeTypeOf(rows.intValue(2)) != NodeFile) folderChildren[rows.intValue(0)] << rows.intValue(1);
    }
    if (rows.hasFailed()) return false;

    for (const int id : ids) {
        nodes[id]->setdownloadIds(downloads.value(id));
        const auto folder = nodes[id].dynamicCast<CloudFolder>();
        if (!folder) continue;
        QVector<int> listed = children.value(id);
        if (isNewestFirst(*folder)) std::reverse(listed.begin(), listed.end());
        folder->setChildren(listed);
        folder->setfolderChildren(folderChildren.value(id));
    }
    return true;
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

// The statement names all types of folders, so that SQLite can use the index over pid, type and name. "+id" prevents it
// from reading all children in the order of their ids instead.
QVector<int> CloudDb::foldersNamed(const QString& name, int parent) {
    static const QString types = [] {
        QStringList numbers;
        for (const int type : folderTypes()) numbers << QString::number(type);
        return numbers.join(',');
    }();
    return idsWhere("pid=? AND type IN (" + types + ") AND name=? ORDER BY +id", parent, name);
}

QVariant CloudDb::fetchField(int id, int field) {
    QString column;
    tableAndField(field, column);
    if (column.isEmpty()) return {};
    SqlQuery rows(db());
    rows.run("SELECT " + column + " FROM CloudFile WHERE id=?", id);
    return rows.next() ? rows.value(0) : QVariant();
}

QHash<int, int> CloudDb::parents(const QVector<int>& ids) {
    QHash<int, int> found;
    SqlQuery rows(db());
    readForIds(rows, "SELECT id, pid FROM CloudFile WHERE id", ids, {},
               [&] { found[rows.intValue(0)] = rows.intValue(1); });
    return found;
}

QSet<int> CloudDb::descendants(const QVector<int>& ids) {
    QSet<int> found;
    SqlQuery rows(db());
    readForIds(rows, "WITH RECURSIVE below(id) AS (SELECT id FROM CloudFile WHERE pid", ids,
               " UNION SELECT CloudFile.id FROM CloudFile JOIN below ON pid=below.id) SELECT id FROM below",
               [&] { found << rows.intValue(0); });
    return found;
}

QVector<CloudDb::Standing> CloudDb::standings(const QVector<int>& ids) {
    QVector<Standing> found;
    SqlQuery rows(db());
    readForIds(rows, "SELECT id, type, updateTime FROM CloudFile WHERE id", ids, {}, [&] {
        found << Standing{rows.intValue(0), nodeTypeOf(rows.intValue(1)) == NodeFile, rows.timeValue(2)};
    });
    return found;
}
