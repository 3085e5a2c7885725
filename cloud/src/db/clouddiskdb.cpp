// Opening the store: every table is brought up to date at every start.
#include "db/clouddiskdb.h"

#include "base/db/dbutils.h"
#include "base/log.h"
#include "db/clouddisktables.h"

CloudDiskDb::CloudDiskDb()
    : DiskStoreBase("CloudDiskDb", "clouddb", "../"), deferred(std::make_shared<DeferredWrites>(*this)) {
    CLOUD_LOG_BAR(level::critical, "CLOUD", "init") << "CloudDiskDb::CloudDiskDb"
                                                    << "call construction!";
    makeTables([this] { return bringTablesUpToDate(); });
    writeAtProcessEnd();
}

// First what no row can be read without. Whatever needs more room on the disk may then fail.
bool CloudDiskDb::bringTablesUpToDate() {
    const TableSchema* const tables[] = {&downUpTasks().table(),  &downloadSlices(),     &uploadSlices(),
                                         &deletedTasks().table(), &mountTasks().table(), &skins(),
                                         &playHistory()};
    repairUploadSlices();
    if (!tables[0]->addColumns(*this)) return false;  // without the tasks there is nothing to learn or to find
    SqlQuery query(db());
    const QString& mounted = mountTasks().table().name();
    const bool knowsScans = DBUtils::isFieldExists(query, mounted, "scanFinished");
    bool areUsable = true;
    for (const TableSchema* table : tables) areUsable = table->addColumns(*this) && areUsable;
    // Older versions looked into a folder right after storing it. One that isn't even made may have been left before that, and
    // none of its files has come.
    if (!knowsScans)
        run("UPDATE " + mounted +
            " SET scanFinished=0 WHERE nodeType=2 AND ifnull(plsid, '')='' AND status IN (1,2,3,6,7,8)");
    learnSourceLsids();
    for (const TableSchema* table : tables) table->makeIndexes(*this);
    lsidsAreUnique = DBUtils::isIndexExists(query, "idx_unique_lsid");
    return areUsable;
}

namespace {
// Of tasks that know only the folder right above them. The folders: each with the one above it.
bool learnTops(DbBase& db, int before, int last, const QHash<QString, QString>& above) {
    constexpr int MostLevels = 256;  // damaged rows may name each other
    QVector<QPair<int, QString>> tops;
    SqlQuery rows(db.db());
    rows.run("SELECT id, plsid FROM DownUpTasks WHERE id>? AND id<=? AND ifnull(sourceId, -1)<0 AND sourceLsid=''",
             before, last);
    while (rows.next()) {
        QString top = rows.stringValue(1);
        if (!above.contains(top)) continue;
        int level = 0;
        while (++level < MostLevels && above.contains(above[top])) top = above[top];
        if (level < MostLevels) tops.append({rows.intValue(0), top});
    }
    return !rows.hasFailed() && writeEach(db, tops, [&db](const auto& task) {
        return db.run("UPDATE DownUpTasks SET sourceLsid=? WHERE id=?", task.second, task.first);
    });
}
}  // namespace

// Older versions knew only the row of the folder task that a task belongs to, and those before them only the folder right
// above it. The index over the new column is made afterwards, so a file that has it has been through this. In steps, each
// with room for a few changes only.
void CloudDiskDb::learnSourceLsids() {
    SqlQuery query(db());
    if (DBUtils::isIndexExists(query, "idxDownUpSourceLsidTransfer")) return;
    const auto lastOfStep = [&](int first) {
        query.run("SELECT MAX(id) FROM (SELECT id FROM DownUpTasks WHERE id>? ORDER BY id LIMIT 2000)", first);
        const int last = query.next() ? query.intValue(0) : 0;
        query.finish();
        return last;
    };
    QHash<QString, QString> above;  // by each folder; nothing finds a row by its lsid yet
    query.run("SELECT lsid, plsid FROM DownUpTasks WHERE nodeType=?", int(NodeFolder));
    while (query.next()) above[query.stringValue(0)] = query.stringValue(1);
    int done = 0;
    for (int last = lastOfStep(done); last > done; done = last, last = lastOfStep(done))
        if (!run("UPDATE DownUpTasks SET sourceLsid=(SELECT lsid FROM DownUpTasks t2 WHERE "
                 "t2.id=DownUpTasks.sourceId) WHERE id>? AND id<=? AND sourceId>=0 AND sourceLsid=''",
                 done, last) ||
            !learnTops(*this, done, last, above))
            return;
}

// Some files lost the columns that say whose a slice is.
void CloudDiskDb::repairUploadSlices() {
    SqlQuery query(db());
    const QString& table = uploadSlices().name();
    const QStringList present = DBUtils::columns(query, table);
    for (const QString& column : {QString("sid"), QString("lsid")}) {
        if (present.isEmpty() || present.contains(column, Qt::CaseInsensitive)) continue;
        CLOUD_LOG(level::critical) << table << " " << column << " column disappeared, fix......";
        DBUtils::addField(query, table, column + " TEXT NOT NULL DEFAULT ''");
    }
}

void CloudDiskDb::tableAndField(int field, QString& column) { column = downUpTasks().table().columnOf(field); }
