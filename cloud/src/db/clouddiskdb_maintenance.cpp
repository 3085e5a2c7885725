// Upkeep of the task table.
#include <algorithm>

#include "base/db/dbutils.h"
#include "base/log.h"
#include "db/clouddiskdb.h"
#include "db/clouddisktables.h"

namespace {
// With these indexes, two files in a folder task can't have the same name. Two folders can, if the user has replaced
// one by the other: then their localStamp differs. If the new folder got no row, it would be missing after a restart,
// and its files would wait for it for ever.
const char* const createUniqueIndexes[] = {
    "CREATE UNIQUE INDEX IF NOT EXISTS idx_unique_subtask ON DownUpTasks (plsid, netCatalogType, name, "
    "nodeType) "
    "WHERE plsid IS NOT NULL AND plsid <> '' AND nodeType <> 2",
    "CREATE UNIQUE INDEX IF NOT EXISTS idx_unique_subfolder ON DownUpTasks (plsid, netCatalogType, name, "
    "IFNULL(localStamp, '')) "
    "WHERE plsid IS NOT NULL AND plsid <> '' AND nodeType = 2"};

// Only rows that match this condition can break the unique indexes. A row with NULL in an indexed column never counts
// as equal to another row.
const char* const comparedRows =
    "plsid <> '' AND netCatalogType IS NOT NULL AND name IS NOT NULL AND nodeType IS NOT NULL";
}  // namespace

void CloudDiskDb::deDuplicateSubTask() {
    const auto lock = hold();
    SqlQuery query(db());
    if (DBUtils::isIndexExists(query, "idx_unique_subfolder")) return;
    for (const QString& older : {QString("idx_unique_task"), QString("idx_unique_subtask")})
        if (DBUtils::isIndexExists(query, older)) run("DROP INDEX " + older);
    const auto create = [this] {
        return std::all_of(std::begin(createUniqueIndexes), std::end(createUniqueIndexes),
                           [this](const char* index) { return run(index); });
    };
    if (create()) return;

    CLOUD_LOG(level::critical) << "create idx_unique_subtask failed, running dedup on child tasks before retry.";
    const QString compared = comparedRows;
    if (!run("DELETE FROM DownUpTasks WHERE " + compared + " AND id NOT IN (SELECT MIN(id) FROM DownUpTasks WHERE " +
             compared +
             " GROUP BY plsid, netCatalogType, name, nodeType, CASE nodeType WHEN 2 THEN IFNULL(localStamp, '') END)"))
        CLOUD_LOG(level::critical) << "deduplicate (children only) failed";
    if (!create()) CLOUD_LOG(level::critical) << "create idx_unique_subtask still failed after dedup";
}

bool CloudDiskDb::updateDownUpTaskListFolderSize() {
    return run("UPDATE DownUpTasks SET size=-1 WHERE nodeType=2 AND sourceId=-1 AND size=0");
}

int CloudDiskDb::getChildFileUnFinishTaskNum(const QString& batch) {
    return downUpTasks().countWithoutSid(*this, batch);
}
