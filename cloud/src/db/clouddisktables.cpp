#include "db/clouddisktables.h"

const TaskTable& downUpTasks() {
    static const QStringList all = commonTaskColumns() + QStringList{"size",      "taskStartTime", "upSrvFilePath",
                                                                     "serverFilePath", "sourceId", "sourceLsid",
                                                                     "sessionId", "notifyFlag",    "dynamicId"};
    static const QStringList folders{"scanFinished", "showInFinishList"};
    static const QStringList files{"error", "transferUrl", "thumbnailUrl"};
    static const QStringList read = all + QStringList{"id", "currentSize"};
    static const auto& table = *new TaskTable(
        "DownUpTasks", taskColumns(),
        {
            {"idId", "id", Index::WithTable},
            {"idxPid", "pid", Index::WithTable},
            {"idxSidPid", "localPath, seqNo", Index::WithTable},
            {"idxUpdateTime", "localUpdateTime", Index::WithTable},
            {"idx_unique_lsid", "lsid", Index::EveryStart, true},
            {"idxDownUpSourceLsidTransfer", "accountId, sourceLsid, operType, nodeType, status, taskStartTime"},
            {"idx_account_taskstart", "accountId, taskStartTime DESC"},
            {"idx_seqno_sid", "seqNo, sid"},
        },
        {
            all + folders,
            all + files,
            read + folders + QStringList{"error"},
            read + files + QStringList{"taskId", "localUpdateTime", "HASH"},
            QStringList{"id", "dynamicId"} + commonTaskColumns(),
        },
        TaskTable::Repeated::IsIgnored);
    return table;
}
