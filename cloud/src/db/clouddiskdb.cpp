// Opening the store: every table is brought up to date at every start.
#include "db/clouddiskdb.h"

#include "base/db/dbutils.h"
#include "base/log.h"
#include "db/clouddisktables.h"

CloudDiskDb::CloudDiskDb()
    : DiskStoreBase("CloudDiskDb", "clouddb", "../"), deferred(std::make_shared<DeferredWrites>(*this)) {
    CLOUD_LOG_BAR(level::critical, "CLOUD", "init") << "CloudDiskDb::CloudDiskDb"
                                                    << "call construction!";
    bringTablesUpToDate();
    writeAtProcessEnd();
}

// One transaction: a start that is cut off leaves no column that never gets its values.
void CloudDiskDb::bringTablesUpToDate() {
    DbTransaction transaction(*this);
    if (!transaction.hasBegun()) return;
    if (downUpTasks().table().bringUpToDate(*this).contains("sourceLsid")) {
        run("UPDATE DownUpTasks SET sourceLsid = (SELECT lsid FROM DownUpTasks t2 WHERE t2.id = "
            "DownUpTasks.sourceId) "
            "WHERE sourceId IS NOT NULL AND sourceId != -1");
        run("UPDATE DownUpTasks SET sourceLsid = '' WHERE sourceId < 0");
    }
    downloadSlices().bringUpToDate(*this);
    repairUploadSlices();
    uploadSlices().bringUpToDate(*this);
    deletedTasks().table().bringUpToDate(*this);
    mountTasks().table().bringUpToDate(*this);
    skins().bringUpToDate(*this);
    playHistory().bringUpToDate(*this);
    transaction.commit();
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

void CloudDiskDb::tableAndField(int field, QString& column) {
    column = downUpTasks().table().columnOf(field);
}
