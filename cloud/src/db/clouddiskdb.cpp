// Opens the store. At each start it brings every table up to date.
#include "db/clouddiskdb.h"

#include "base/db/dbutils.h"
#include "base/log.h"
#include "db/clouddisktables.h"

template class Singleton<CloudDiskDb>;

CloudDiskDb::CloudDiskDb()
    : DiskStoreBase("CloudDiskDb", "clouddb", "../"), m_deferred(std::make_shared<DeferredWrites>(*this)) {
    CLOUD_LOG_BAR(level::critical, "CLOUD", "init") << "CloudDiskDb::CloudDiskDb"
                                                    << " call construction!";
    makeTables([this] { return bringTablesUpToDate(); });
    writeAtProcessEnd();
}

// First adds the missing columns, because no row can be read without them. The later steps need more room on the local
// disk and may fail.
bool CloudDiskDb::bringTablesUpToDate() {
    const TableSchema* const tables[] = {&downUpTasks().table(),  &downloadSlices(),     &uploadSlices(),
                                         &deletedTasks().table(), &mountTasks().table(), &skins(),
                                         &playHistory()};
    repairUploadSlices();
    if (!tables[0]->addColumns(*this)) return false;  // some steps below need the table of the disk's tasks
    SqlQuery query(db());
    const QString& mounted = mountTasks().table().name();
    const bool knowsScans = DBUtils::isFieldExists(query, mounted, "scanFinished");
    bool areUsable = true;
    for (const TableSchema* table : tables) areUsable = table->addColumns(*this) && areUsable;
    // If the column scanFinished is new, it says 1 (scanned) in all rows. But the process of an older version may have
    // ended between storing a folder and scanning it. So top folders that aren't made yet get 0 and are scanned again.
    // None of their files can have been transferred, so nothing is transferred twice.
    if (!knowsScans)
        run("UPDATE " + mounted +
            " SET scanFinished=0 WHERE nodeType=2 AND ifnull(plsid, '')='' AND status IN (1,2,3,6,7,8)");
    learnSourceLsids();
    for (const TableSchema* table : tables) table->makeIndexes(*this);
    m_lsidsAreUnique = DBUtils::isIndexExists(query, "idx_unique_lsid");
    return areUsable;
}

namespace {
// Sets sourceLsid, the lsid of the top folder, for tasks that only know the folder right above them. Handles the rows
// whose id is greater than `before` and at most `last`. `above` has the plsid of each folder task by its lsid.
bool learnTops(DbBase& db, int before, int last, const QHash<QString, QString>& above) {
    constexpr int MostLevels = 256;  // ends the loop below if damaged rows name each other as parent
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

// Fills the new column sourceLsid, the lsid of a task's top folder, in databases of older versions. Some versions
// stored the row of the top folder instead (sourceId), the oldest ones only the folder right above a task (plsid).
//
// If the index over the new column exists, there is nothing to do: it is made only after this function has run, or with
// a new table. The rows are changed in steps, because one large change would need much room on the local disk.
void CloudDiskDb::learnSourceLsids() {
    SqlQuery query(db());
    if (DBUtils::isIndexExists(query, "idxDownUpSourceLsidTransfer")) return;
    const auto lastOfStep = [&](int first) {
        query.run("SELECT MAX(id) FROM (SELECT id FROM DownUpTasks WHERE id>? ORDER BY id LIMIT 2000)", first);
        const int last = query.next() ? query.intValue(0) : 0;
        query.finish();
        return last;
    };
    // The plsid of each folder task by its lsid. Read in advance, as the table may have no index over the lsid yet.
    QHash<QString, QString> above;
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

// Some databases have lost the columns that tell which task a slice belongs to. This adds them again.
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
