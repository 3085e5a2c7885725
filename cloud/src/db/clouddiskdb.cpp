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
    bool areUsable = true;
    for (const TableSchema* table : tables) areUsable = table->addColumns(*this) && areUsable;
    learnSourceLsids();
    for (const TableSchema* table : tables) table->makeIndexes(*this);
    SqlQuery query(db());
    lsidsAreUnique = DBUtils::isIndexExists(query, "idx_unique_lsid");
    return areUsable;
}

// Older versions knew only the row of the folder task that a task belongs to. The index over the new column
// is made afterwards, so a file that has it has been through this. In steps, each with room for a few changes
// only.
void CloudDiskDb::learnSourceLsids() {
    SqlQuery query(db());
    if (DBUtils::isIndexExists(query, "idxDownUpSourceLsidTransfer")) return;
    const auto lastOfStep = [&](int first) {
        query.run("SELECT MAX(id) FROM (SELECT id FROM DownUpTasks WHERE id>? ORDER BY id LIMIT 2000)", first);
        const int last = query.next() ? query.intValue(0) : 0;
        query.finish();
        return last;
    };
    int done = 0;
    for (int last = lastOfStep(done); last > done; done = last, last = lastOfStep(done))
        if (!run("UPDATE DownUpTasks SET sourceLsid=(SELECT lsid FROM DownUpTasks t2 WHERE "
                 "t2.id=DownUpTasks.sourceId) WHERE id>? AND id<=? AND sourceId>=0 AND sourceLsid=''",
                 done, last))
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
