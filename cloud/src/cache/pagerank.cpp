#include "pagerank.h"

#include "cache/taskstatus.h"

namespace pages {

namespace {

constexpr int Last = Ranks - 1;

int rankOfUpload(int status) {
    switch (status) {
        case STATUS_UP_RUN: return 0;
        case STATUS_UP_WAIT: return 1;
        case STATUS_UP_PAUSING: return 2;
        case STATUS_UP_PAUSE: return 3;
        default: return Last;
    }
}

int rankOfDownload(int status, int stage) {
    switch (status) {
        case STATUS_DOWN_RUN: return stage == STAGE_PLACING ? 0 : 1;
        case STATUS_DOWN_WAIT: return 2;
        case STATUS_DOWN_PAUSING: return 3;
        case STATUS_DOWN_PAUSE: return 4;
        default: return Last;
    }
}

}  // namespace

bool isActiveUpload(const CloudFileBase& task) {
    return task.operType == OperUpload && rankOfUpload(task.status) != Last;
}
bool isActiveDownload(const CloudFileBase& task) {
    return task.operType == OperDownload && rankOfDownload(task.status, STAGE_NONE) != Last;
}

// A folder below another is listed only when it has failed.
int rankOf(const CloudFileBase& child, bool isFolder) {
    const int status = child.status;
    if (child.operType == OperUpload) {
        const bool isShown = isFolder ? child.error && status != STATUS_UP_STOP : isActiveUpload(child);
        return isShown ? rankOfUpload(status) : Hidden;
    }
    const bool isShown = isFolder ? child.operType == OperDownload && child.error && status != STATUS_DOWN_STOP &&
                                        status != STATUS_DOWN_FINISH
                                  : isActiveDownload(child);
    return isShown ? rankOfDownload(status, child.status2) : Hidden;
}

bool hidesFailed(const CloudFileBase& folder, bool isAtTop) {
    return folder.error && (isAtTop || folder.operType != OperUpload);
}

bool countsForUploadLimit(const CloudFileBase& task, bool isFolder) {
    return !isFolder && isActiveUpload(task) && task.status != STATUS_UP_PAUSING && !task.error;
}

bool isOpenDownload(const CloudFileBase& task, bool isFolder) {
    if (!isActiveDownload(task) || task.status == STATUS_DOWN_PAUSING) return false;
    return !isFolder || task.status != STATUS_DOWN_RUN || task.status2 != STAGE_DONE;
}

}  // namespace pages
