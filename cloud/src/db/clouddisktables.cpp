/*
 * Describes the tables for transfer tasks and file slices as data: columns, indexes and, for task
 * tables, the lists of columns that the statements use. Each table function builds its description
 * at the first call and returns the same object from then on. The task tables share their columns
 * through firstTaskColumns() and their lists through the small helper functions, so a change to a
 * helper reaches several tables. The descriptions are created with new and not deleted, so
 * references to them stay valid while the program shuts down.
 */
#include "db/clouddisktables.h"

#include "db/clouddiskpdsdb.h"

namespace {
// The columns that every task table has. They are those that the first version of DownUpTasks had.
const QVector<TaskColumn>& firstTaskColumns() {
    // This takes positions 0 to 28 of taskColumns(), so the order there matters. A column inserted
    // among them would push the one at position 28 out of mountTasks(), deletedTasks() and
    // pdsTasks(). New columns therefore belong behind these.
    static const auto& columns = *new QVector<TaskColumn>(taskColumns().mid(0, 29));
    return columns;
}
// Returns a copy, so a caller such as scanOfMounted() can change the definition without changing
// it for the other tables. An unknown name ends the program through qFatal(), at the latest when
// the table that asks for it is first built.
TaskColumn taskColumn(const QString& name) {
    for (const TaskColumn& column : taskColumns())
        if (column.name == name) return column;
    qFatal("no task column %s", qPrintable(name));
}
// The column scanFinished of the mounted drive. Rows of older versions get 1 (scanned), because these versions scanned
// a folder right after storing it. CloudDiskDb::bringTablesUpToDate() sets 0 where the scan may have been interrupted.
TaskColumn scanOfMounted() {
    TaskColumn column = taskColumn("scanFinished");
    column.definition = "INTEGER DEFAULT 1";
    return column;
}

// The insert lists build on each other: the one for files contains the one for folders. A column
// added here is thus inserted for folders and files, both in mountTasks() and in deletedTasks().
QStringList sideFolderInsert() { return commonTaskColumns() + QStringList{"taskStartTime", "serverFilePath"}; }
QStringList sideFileInsert() {
    return sideFolderInsert() + QStringList{"size", "error", "transferUrl", "upSrvFilePath"};
}
// The id is added here because commonTaskColumns() also serves the inserts, where the database
// assigns the id.
QStringList sideLookup() { return QStringList{"id"} + commonTaskColumns(); }
// The columns that are read for each task of the mounted drive. Error and progress are among them, so they survive a
// restart.
QStringList mountRead() {
    // Both read lists of mountTasks() start with these columns. What only folders or only files
    // need is added there.
    return sideLookup() + QStringList{"serverFilePath", "size",          "currentSize",     "taskStartTime",
                                      "error",          "upSrvFilePath", "localUpdateTime", "askedAt"};
}
}  // namespace

const TaskTable& downUpTasks() {
    // The lambda runs once, even if several threads make the first call together, because C++
    // makes the others wait until a static local variable is initialized.
    static const auto& table = []() -> const TaskTable& {
        // These columns are part of both insert lists and both read lists, so one that is added
        // here is stored and read for folders as well as files. The lookup list doesn't use them
        // and needs its own entry, as dynamicId has.
        const QStringList all = commonTaskColumns() + QStringList{"size",           "taskStartTime", "upSrvFilePath",
                                                                  "serverFilePath", "sourceId",      "sourceLsid",
                                                                  "sessionId",      "notifyFlag",    "dynamicId"};
        const QStringList ofFolders{"scanFinished", "showInFinishList", "localUpdateTime", "pdsListing", "localStamp"};
        const QStringList ofFiles{"transferUrl", "thumbnailUrl"};
        // These are added only to the read lists. Where a new row shall also store one of them,
        // the insert list has to name it itself, as both do with error and askedAt, and the one
        // for files with currentSize.
        const QStringList alsoRead{"id", "currentSize", "error", "askedAt"};
        // The five lists at the end are told apart only by their position: insert a folder, insert
        // a file, read a folder, read a file, look up a task. They have the same type, so the
        // compiler doesn't notice if two are swapped.
        return *new TaskTable(
            "DownUpTasks", taskColumns(),
            {
                {"idId", "id", Index::NoMore},
                {"idxPid", "pid", Index::NoMore},
                {"idxSidPid", "localPath, seqNo"},
                {"idxUpdateTime", "localUpdateTime", Index::NoMore},
                {"idx_unique_lsid", "lsid", Index::EveryStart, true},
                {"idxDownUpSourceLsidTransfer", "accountId, sourceLsid, operType, nodeType, status, taskStartTime"},
                {"idx_account_taskstart", "accountId, taskStartTime DESC"},
                // This index only has the tasks without an id at the service. If it had the others, too, SQLite would
                // have to write one more page of the database for each file that gets its id.
                {"idx_seqno_sid", "seqNo, sid", Index::EveryStart, false, "sid IS NULL OR sid=''"},
            },
            {
                all + ofFolders + QStringList{"error", "askedAt"},
                // A transfer may begin before its row is stored. So a new row includes its progress.
                all + ofFiles +
                    QStringList{"error", "currentSize", "taskId", "MD5", "HASH", "localStamp", "revisionId", "askedAt"},
                all + ofFolders + alsoRead,
                all + ofFiles + alsoRead +
                    QStringList{"taskId", "localUpdateTime", "MD5", "HASH", "localStamp", "revisionId"},
                sideLookup() + QStringList{"dynamicId"},
            },
            Repeated::IsIgnored);
    }();
    return table;
}

const TaskTable& mountTasks() {
    // The six columns listed here follow the 29 shared ones, at positions 29 to 34. scanFinished
    // comes from scanOfMounted() rather than taskColumn(), as its default differs in this table.
    // The folder insert names error itself, because sideFolderInsert() lacks it, while
    // sideFileInsert() already has it.
    static const auto& table =
        *new TaskTable("MountDownUpTasks",
                       firstTaskColumns() + QVector<TaskColumn>{scanOfMounted(), taskColumn("thumbnailUrl"),
                                                                taskColumn("HASH"), taskColumn("localStamp"),
                                                                taskColumn("revisionId"), taskColumn("askedAt")},
                       {
                           {"idx_mount_account_taskstart", "accountId, taskStartTime DESC"},
                           {"idx_mount_pid_name", "pid, name"},
                           {"idx_mount_path", "localPath, seqNo"},
                           {"idx_mount_update", "localUpdateTime", Index::NoMore},
                       },
                       {
                           sideFolderInsert() + QStringList{"scanFinished", "error", "localStamp"},
                           sideFileInsert() + QStringList{"thumbnailUrl", "revisionId", "MD5", "HASH", "localStamp"},
                           mountRead() + QStringList{"scanFinished", "localStamp"},
                           mountRead() + QStringList{"transferUrl", "taskId", "MD5", "thumbnailUrl", "HASH",
                                                     "localStamp", "revisionId"},
                           sideLookup(),
                       });
    return table;
}

const TaskTable& deletedTasks() {
    // The lists for reading folders and files are empty, so this table names no columns for them.
    // Only the lookup list is filled, and it has serverFilePath in addition to the usual columns.
    static const auto& table =
        *new TaskTable("DownUpTasksDelHistory", firstTaskColumns(),
                       {
                           {"idx_delhistory_pid_name", "pid, name"},
                           {"idx_delhistory_path", "localPath, seqNo"},
                           {"idx_delhistory_update", "localUpdateTime"},
                       },
                       {sideFolderInsert(), sideFileInsert(), {}, {}, sideLookup() + QStringList{"serverFilePath"}});
    return table;
}

const TaskTable& pdsTasks() {
    using Db = CloudDiskPDSDb;
    // A lambda is needed here because the column list has to be merged in several steps before the
    // table can be built from it.
    static const auto& table = []() -> const TaskTable& {
        QVector<TaskColumn> columns{
            {"id", "INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL"},
            {"accountId", "INTEGER"},
            {"fileName", "TEXT", Db::fileName},
            {"contentHash", "TEXT", Db::contentHash},
            {"contentHashAlgorithm", "TEXT", Db::contentHashAlgorithm},
            {"uploadId", "TEXT", Db::uploadId},
            {"fileId", "TEXT", Db::fileId},
            {"parentFileId", "TEXT", Db::parentFileId},
            {"localPath", "TEXT", Db::localPath},
            {"size", "INTEGER", Db::size},
            {"type", "TEXT", Db::type},
            {"rapidUpload", "INTEGER", Db::rapidUpload},
            {"crc64Hash", "TEXT", Db::crc64Hash},
            {"partNumber", "INTEGER", Db::partNumber},
            {"partSize", "INTEGER", Db::partSize},
            {"uploadUrl", "TEXT", Db::uploadUrl, {}, Logging::Masked},
            {"downloadUrl", "TEXT", Db::downloadUrl, {}, Logging::Masked},
            {"createTime", "INTEGER", Db::createTime},
            {"expiration", "INTEGER", Db::expiration},
            {"etag", "TEXT", Db::etag},
            {"parallelHashCtxH", "INTEGER", Db::parallelHashCtxH},
            {"parallelHashCtxPartOffset", "INTEGER", Db::parallelHashCtxPartOffset},
            {"exist", "INTEGER", Db::exist},
        };
        // The columns above are for hosts. Now add the columns that every task table has, because records are stored in
        // them. If a column is in both lists, the table gets it only once.
        for (TaskColumn common : firstTaskColumns()) {
            // The search is repeated for each common column, because appending to the vector can
            // invalidate older iterators. Take size: its entry above has the selector Db::size but
            // no field. If the common list has size too, the entry keeps its definition and
            // selector and gains the field, through which records are stored and read. A name that
            // isn't found is appended as a whole.
            const auto own = std::find_if(columns.begin(), columns.end(),
                                          [&](const TaskColumn& column) { return column.name == common.name; });
            // The loop variable is a copy, so this leaves the shared list unchanged. As a result,
            // only columns of the list above carry a selector in this table, and tableAndField()
            // and modify() work with the selectors of Db.
            common.selector = NoSelector;
            if (own == columns.end())
                columns << common;
            else
                own->field = common.field;
        }
        // idx_account_taskstart fits the query of CloudDiskPDSDb::getDownUpTaskList(): the rows of
        // one account are adjacent in it and already in descending order of taskStartTime, so
        // SQLite can return them without sorting.
        return *new TaskTable(
            "DownUpTasks", columns,
            {
                {"idxId", "id, type", Index::WithTable},
                {"idxFileId", "fileId", Index::WithTable},
                {"idxCreateTime", "createTime", Index::WithTable},
                {"idx_account_taskstart", "accountId, taskStartTime DESC"},
                {"idx_seqno_sid", "seqNo, sid"},
                // These two indexes must be made last. If several indexes seem equally good, SQLite uses the one that
                // was made last, and with one of those above it would read all tasks of an account or batch.
                {"idxLocalPath", "localPath, seqNo"},
                {"idxPid", "pid, name"},
            },
            {
                commonTaskColumns() + QStringList{"taskStartTime"},
                commonTaskColumns() + QStringList{"taskStartTime", "size", "error", "transferUrl", "upSrvFilePath"},
                sideLookup() + QStringList{"serverFilePath"},
                sideLookup() +
                    QStringList{"size", "taskStartTime", "transferUrl", "taskId", "upSrvFilePath", "localUpdateTime"},
                sideLookup(),
            });
    }();
    return table;
}

const Table<SliceDownloadInfo>& downloadSlices() {
    using Slice = SliceDownloadInfo;
    // A column is connected to the record only by field<>(). The table also has sid, partSize,
    // rangeBegin, rangeEnd and downloadUrl, but no member of the record is tied to them here. Id
    // has no AUTOINCREMENT, so SQLite may give the number of a deleted last row to a new one.
    static const auto& table =
        *new Table<Slice>("SliceDownloadInfo",
                          {
                              {"Id", "INTEGER PRIMARY KEY NOT NULL", NoSelector, field<&Slice::Id>()},
                              {"sid", "TEXT"},
                              {"lsid", "TEXT", NoSelector, field<&Slice::lsid>()},
                              {"partIndex", "INTEGER", NoSelector, field<&Slice::partIndex>()},
                              {"partUint", "BIGINT", NoSelector, field<&Slice::partUint>()},
                              {"partSize", "BIGINT"},
                              {"state", "INTEGER", NoSelector, field<&Slice::state>()},
                              {"rangeBegin", "BIGINT"},
                              {"rangeEnd", "BIGINT"},
                              {"downloadUrl", "TEXT"},
                              {"writeBytes", "BIGINT", NoSelector, field<&Slice::writeBytes>()},
                          },
                          {{"idxSDLsidPartIndex", "lsid, partIndex"}});
    return table;
}

namespace {
// Makes the column for one element of the array hashCtx; hashWord<3>() gives the column hashCtx3.
// As the index is a template parameter, the two lambdas can use it without capturing anything.
template <std::size_t Word>
Column<SliceUploadInfo> hashWord() {
    return {"hashCtx" + QString::number(Word),
            "BIGINT",
            NoSelector,
            {[](const SliceUploadInfo& slice, SqlQuery& query) { query.addBindValue(slice.hashCtx[Word]); },
             [](SliceUploadInfo& slice, const SqlQuery& row, int column) {
                 // The number is read as a signed one. The cast restores the unsigned value with
                 // the same 64 bits, for example 18446744073709551615 from -1.
                 slice.hashCtx[Word] = static_cast<quint64>(row.longLongValue(column));
             }}};
}
}  // namespace

const Table<SliceUploadInfo>& uploadSlices() {
    using Slice = SliceUploadInfo;
    // Here each column is tied to the record, unlike in downloadSlices(). The array hashCtx is
    // spread over eight columns, hashCtx0 to hashCtx7, so it needs at least eight elements, and a
    // longer one would need further columns here.
    static const auto& table = *new Table<Slice>(
        "SliceUploadInfo",
        {
            {"Id", "INTEGER PRIMARY KEY NOT NULL", NoSelector, field<&Slice::Id>()},
            {"sid", "TEXT", NoSelector, field<&Slice::sid>()},
            {"lsid", "TEXT", NoSelector, field<&Slice::lsid>()},
            {"partIndex", "INTEGER", NoSelector, field<&Slice::partIndex>()},
            {"partUint", "BIGINT", NoSelector, field<&Slice::partUint>()},
            {"partSize", "BIGINT", NoSelector, field<&Slice::partSize>()},
            {"partDigest", "TEXT", NoSelector, field<&Slice::partDigest>()},
            {"state", "INTEGER", NoSelector, field<&Slice::state>()},
            {"rangeBegin", "BIGINT", NoSelector, field<&Slice::rangeBegin>()},
            {"rangeEnd", "BIGINT", NoSelector, field<&Slice::rangeEnd>()},
            {"uploadUrl", "TEXT", NoSelector, field<&Slice::uploadUrl>()},
            {"sendBytes", "BIGINT", NoSelector, field<&Slice::sendBytes>()},
            hashWord<0>(),
            hashWord<1>(),
            hashWord<2>(),
            hashWord<3>(),
            hashWord<4>(),
            hashWord<5>(),
            hashWord<6>(),
            hashWord<7>(),
            {"cdnUploadUrl", "TEXT", NoSelector, field<&Slice::cdnUploadUrl>()},
        },
        {{"idx_slice_upload_lsid_part", "lsid, partIndex"}, {"idxSULsidPartIndex", "lsid, partIndex"}});
    return table;
}
