#include "cache/pagerank.h"

#include "cache/taskstatus.h"
#include "net/businesstype.h"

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

bool isActiveUpload(const CloudFileBase& task) {
    return task.operType == OperUpload && rankOfUpload(task.status) != Last;
}
bool isActiveDownload(const CloudFileBase& task) {
    return task.operType == OperDownload && rankOfDownload(task.status, STAGE_NONE) != Last;
}

// ---- what the finish list shows ----

bool isFinishedRootEntry(const CloudFolder& folder) {
    return folder.getsourceLsid().isEmpty() && folder.status2 == STAGE_PARTLY && folder.scanFinished == 1 &&
           folder.showInFinishList == 1;
}

bool isUploadFinishCandidate(const CloudFolder& folder) {
    const int total = folder.totalChildCount, finished = folder.finishedChildCount, failed = folder.errorChildCount;
    const bool isPartly = folder.status2 == STAGE_PARTLY, isScanned = folder.scanFinished == 1 && total > 0;
    const bool isStoppedWithData = folder.status == STATUS_UP_STOP && isPartly && folder.currentSize > 0;
    const bool isComplete = isScanned && !folder.getsid().isEmpty() && finished == total && !failed;
    const bool hasErrors = isScanned && (isPartly || folder.status2 == STAGE_FAILED) && failed > 0 && finished + failed >= total;
    return folder.status == STATUS_UP_FINISH || isStoppedWithData || isComplete || hasErrors || isFinishedRootEntry(folder);
}

bool isDownloadFinishCandidate(const CloudFolder& folder) {
    if (folder.status == STATUS_DOWN_FINISH) return true;
    const bool isOpen = folder.status != STATUS_DOWN_STOP && folder.totalChildCount > 0 &&
                        (folder.finishedChildCount < folder.totalChildCount || folder.errorChildCount > 0 ||
                         folder.status2 == STAGE_PARTLY || folder.status2 == STAGE_FAILED);
    return !isOpen && isFinishedRootEntry(folder);
}

}  // namespace

bool isInFinishList(const CloudFileBase& task, const CloudFolder* folder) {
    if (task.businessType == SafeBoxSpace || task.businessType == SafeBoxPds) return false;  // they never show there
    if (!folder) return task.status == STATUS_UP_FINISH || task.status == STATUS_DOWN_FINISH;
    const bool hasDoneChildren = folder->totalChildCount > 0 && (folder->finishedChildCount > 0 || folder->errorChildCount > 0);
    return hasDoneChildren || (task.operType == OperUpload ? isUploadFinishCandidate(*folder) : isDownloadFinishCandidate(*folder));
}

// ---- at the top ----

Progress progressOf(const CloudFileBase& task) {
    const qint64 total = qMax<qint64>(task.fixedTotalSize > 0 ? task.fixedTotalSize : task.size, 0);
    const qint64 current = qMax<qint64>(task.currentSize, 0);
    if (total == 0) return {current, current};
    const bool isFinished = task.status == STATUS_UP_FINISH || task.status == STATUS_DOWN_FINISH;
    return {isFinished ? total : qMin(current, total), total};
}

Standing standingOf(const CloudFileBase& task, const CloudFolder* folder, bool isPausingBelow) {
    Standing s;
    const int status = task.status, paused = folder ? int(folder->pausedChildCount) : 0;
    s.accountId = task.accountId;
    s.isEnded = isInFinishList(task, folder);
    if (task.operType == OperUpload) {
        s.isShown = isActiveUpload(task);
        s.isPausing = status == STATUS_UP_PAUSING || isPausingBelow;
        s.isBusy = status == STATUS_UP_RUN || status == STATUS_UP_COMMIT;
        s.canStart = status == STATUS_UP_PAUSE || paused > 0;
        s.canPause = !s.isPausing && (s.isBusy || status == STATUS_UP_WAIT);
    } else {
        const int ended = folder ? folder->finishedChildCount + folder->errorChildCount : 0;
        const bool isActive = folder && folder->downloadingChildCount > 0;
        const bool isUnscanned = folder && folder->scanFinished == 2 && !isActive && folder->totalChildCount > ended;
        s.isShown = isActiveDownload(task) && !(folder && isDownloadFinishCandidate(*folder));
        s.isBusy = isActive || (status == STATUS_DOWN_RUN && !paused && !isUnscanned);
        s.canStart = status == STATUS_DOWN_PAUSE || status == STATUS_DOWN_PAUSING || paused || isUnscanned;
        s.canPause = s.isBusy || status == STATUS_DOWN_WAIT;
    }
    const Progress progress = progressOf(task);
    s.total = progress.total;
    s.left = progress.left();
    return s;
}

// ---- below a folder ----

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
