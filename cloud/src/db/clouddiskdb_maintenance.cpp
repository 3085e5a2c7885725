// Upkeep of the task table.
#include "base/db/dbutils.h"
#include "base/log.h"
#include "db/clouddiskdb.h"
#include "db/clouddisktables.h"

namespace {
const char* const createUniqueIndex =
    "CREATE UNIQUE INDEX IF NOT EXISTS idx_unique_subtask ON DownUpTasks (plsid, netCatalogType, name, "
    "nodeType) "
    "WHERE plsid IS NOT NULL AND plsid <> ''";

// The rows that the index compares: those without an empty value, which it takes for different ones.
const char* const comparedRows =
    "plsid <> '' AND netCatalogType IS NOT NULL AND name IS NOT NULL AND nodeType IS NOT NULL";
}  // namespace

void CloudDiskDb::deDuplicateSubTask() {
    const auto lock = hold();
    SqlQuery query(db());
    if (DBUtils::isIndexExists(query, "idx_unique_subtask")) return;
    if (DBUtils::isIndexExists(query, "idx_unique_task")) run("DROP INDEX idx_unique_task");
    if (run(createUniqueIndex)) return;

    CLOUD_LOG(level::critical) << "create idx_unique_subtask failed, running dedup on child tasks before retry.";
    const QString compared = comparedRows;
    if (!run("DELETE FROM DownUpTasks WHERE " + compared + " AND id NOT IN (SELECT MIN(id) FROM DownUpTasks WHERE " +
             compared + " GROUP BY plsid, netCatalogType, name, nodeType)"))
        CLOUD_LOG(level::critical) << "deduplicate (children only) failed";
    if (!run(createUniqueIndex)) CLOUD_LOG(level::critical) << "create idx_unique_subtask still failed after dedup";
}

bool CloudDiskDb::updateDownUpTaskListFolderSize() {
    return run("UPDATE DownUpTasks SET size=-1 WHERE nodeType=2 AND sourceId=-1 AND size=0");
}

int CloudDiskDb::getChildFileUnFinishTaskNum(const QString& batch) {
    return downUpTasks().countWithoutSid(*this, batch);
}
