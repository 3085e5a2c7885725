// Opening the store: every table is brought up to date at every start.
#include "db/clouddiskdb.h"

#include "account/accountnetconfig.h"
#include "base/db/dbutils.h"
#include "base/log.h"
#include "db/clouddisktables.h"
#include "db/oldtransferlists.h"

CloudDiskDb::CloudDiskDb()
    : DbBase("clouddb", AccountNetConfig::instance()->values().databasePassword, "../"),
      deferred(std::make_shared<DeferredWrites>(*this)) {
    CLOUD_LOG_BAR(level::critical, "CLOUD", "init") << "CloudDiskDb::CloudDiskDb"
                                                    << "call construction!";
    bringTablesUpToDate();
    writeAtProcessEnd();
}

// One transaction: a start that is cut off leaves no column that never gets its values.
void CloudDiskDb::bringTablesUpToDate() {
    DbTransaction transaction(*this);
    if (!transaction.hasBegun()) return;
    const QStringList known = tables();
    if (downUpTasks().table().bringUpToDate(*this, known).contains("sourceLsid")) {
        run("UPDATE DownUpTasks SET sourceLsid = (SELECT lsid FROM DownUpTasks t2 WHERE t2.id = "
            "DownUpTasks.sourceId) "
            "WHERE sourceId IS NOT NULL AND sourceId != -1");
        run("UPDATE DownUpTasks SET sourceLsid = '' WHERE sourceId < 0");
    }
    downloadSlices().bringUpToDate(*this, known);
    repairUploadSlices(known);
    uploadSlices().bringUpToDate(*this, known);
    deletedTasks().table().bringUpToDate(*this, known);
    mountTasks().table().bringUpToDate(*this, known);
    skins().bringUpToDate(*this, known);
    playHistory().bringUpToDate(*this, known);
    transaction.commit();
}

// Some files lost the columns that say whose a slice is.
void CloudDiskDb::repairUploadSlices(const QStringList& known) {
    if (!isTableExist(uploadSlices().name(), known)) return;
    SqlQuery query(db());
    for (const QString& column : {QString("sid"), QString("lsid")}) {
        const QString definition = column + " TEXT NOT NULL DEFAULT ''";
        if (DBUtils::isFieldExists(query, uploadSlices().name(), definition)) continue;
        CLOUD_LOG(level::critical) << " SliceUploadInfo " << column << " column disappeared, fix......";
        DBUtils::addField(query, uploadSlices().name(), definition);
    }
}

void CloudDiskDb::tableAndField(int field, QString& column) {
    column = downUpTasks().table().columnOf(field);
}

int CloudDiskDb::checkNodetype(int oldCode) {
    return oldlists::nodeTypeOf(oldCode);
}
int CloudDiskDb::checkOpertype(int oldCode) {
    return oldlists::operTypeOf(oldCode);
}
