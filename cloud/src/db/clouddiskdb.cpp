// Opening the store: every table is brought up to date at every start.
#include "db/clouddiskdb.h"

#include "account/accountnetconfig.h"
#include "base/log.h"
#include "db/clouddisktables.h"

CloudDiskDb::CloudDiskDb() : DbBase("clouddb", AccountNetConfig::instance()->values().databasePassword, "../") {
    CLOUD_LOG_BAR(level::critical, "CLOUD", "init") << "CloudDiskDb::CloudDiskDb" << "call construction!";
    const QStringList known = tables();

    // One transaction: a start that is cut off leaves no column that never gets its values.
    DbTransaction transaction(*this);
    const QStringList added = downUpTasks().table().bringUpToDate(*this, known);
    if (added.contains("sourceLsid")) {
        run("UPDATE DownUpTasks SET sourceLsid = (SELECT lsid FROM DownUpTasks t2 WHERE t2.id = DownUpTasks.sourceId) "
            "WHERE (sourceLsid IS NULL OR sourceLsid = '') AND sourceId IS NOT NULL AND sourceId != ?", -1);
        run("UPDATE DownUpTasks SET sourceLsid = '' WHERE sourceId < 0");
    }
    transaction.commit();
}

CloudDiskDb::~CloudDiskDb() = default;

void CloudDiskDb::tableAndField(int field, QString& column) { column = downUpTasks().table().columnOf(field); }

int CloudDiskDb::checkNodetype(int oldCode) {
    if (oldCode == 106 || oldCode == 110 || (oldCode >= 300 && oldCode <= 303)) return NodeFile;
    if (oldCode == 0 || oldCode == 8 || (oldCode >= 107 && oldCode <= 116)) return NodeFolder;
    return NodeUnknown;
}

int CloudDiskDb::checkOpertype(int oldCode) {
    if (oldCode >= 1 && oldCode <= 5) return OperUpload;
    if (oldCode >= 6 && oldCode <= 10) return OperDownload;
    return OperUnknown;
}
