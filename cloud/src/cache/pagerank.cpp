/*
 * Places tasks in the lists of transfers by looking at their records. The two rank functions turn
 * a status into an order, and the tests for active tasks build on them, so a status added to
 * either switch also becomes active. rankOf() uses both for what lies below a folder, while
 * standingOf() joins them with isInFinishList() and progressOf() to sum up a task at the top.
 */
#include "cache/pagerank.h"

#include "cache/taskstatus.h"
#include "net/businesstype.h"

namespace pages {

namespace {

// Serves both as the lowest rank, 5, and as the mark of a status that isn't active, so no active
// status may be given this rank.
constexpr int Last = Ranks - 1;

int rankOfUpload(int status) {
    switch (status) {
        case STATUS_UP_RUN:
        case STATUS_UP_COMMIT: return 0;  // all bytes are sent, but it isn't finished yet: listed as running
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
    // The stage only chooses between ranks 0 and 1, neither of which is Last, so any stage would
    // do here.
    return task.operType == OperDownload && rankOfDownload(task.status, STAGE_NONE) != Last;
}

}  // namespace

// A folder comes into the list of finished tasks when something in it has ended. If the user clears the folder from the
// list, it comes back when something else in it finishes. Transfers of the safe box never come into this list.
bool isInFinishList(const CloudFileBase& task, const CloudFolder* folder) {
    if (isSafeBoxSpace(task.businessType)) return false;
    const task::State state = task::state(task.status);
    const bool isFinished = state == task::State::Finished;
    if (!folder) return isFinished;
    if (isFinished && folder->getsourceLsid().isEmpty()) return true;
    // From here on the flag decides, even for a folder that has finished but has a sourceLsid.
    if (folder->showInFinishList != 1) return false;
    const bool hasEnded = task::isOver(state) || folder->status2 == STAGE_PARTLY;
    // With 10 children, one failed child is enough to list a folder that is still running.
    return hasEnded || (folder->totalChildCount > 0 && (folder->finishedChildCount > 0 || folder->errorChildCount > 0));
}

// ---- at the top ----

Progress progressOf(const CloudFileBase& task) {
    const qint64 total = qMax<qint64>(task.fixedTotalSize > 0 ? task.fixedTotalSize : task.size, 0);
    const qint64 current = qMax<qint64>(task.currentSize, 0);
    // Without a known size, the bytes so far also serve as the total.
    if (total == 0) return {current, current};
    const bool isFinished = task.status == STATUS_UP_FINISH || task.status == STATUS_DOWN_FINISH;
    // A finished task counts as complete even if currentSize lags behind. Otherwise 120 bytes of
    // 100 are reported as 100.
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
        // The scan was broken off, nothing is downloading, and some children have neither finished
        // nor failed: with 10 children, 6 finished and 1 failed, 10 > 7 holds. Such a folder can
        // be started and doesn't count as busy, even if its status says that it runs.
        const bool isUnscanned =
            folder && folder->scanFinished == SCAN_INCOMPLETE && !isActive && folder->totalChildCount > ended;
        s.isShown = isActiveDownload(task);
        s.isBusy = isActive || (status == STATUS_DOWN_RUN && !paused && !isUnscanned);
        // Unlike an upload, a download can be started again while it is still pausing.
        s.canStart = status == STATUS_DOWN_PAUSE || status == STATUS_DOWN_PAUSING || paused || isUnscanned;
        s.canPause = s.isBusy || status == STATUS_DOWN_WAIT;
    }
    const Progress progress = progressOf(task);
    s.total = progress.total;
    s.left = progress.left();
    return s;
}

Standing standingOfFailed(const CloudFileBase& folder) {
    Standing s;
    s.accountId = folder.accountId;
    s.isShown = s.canStart = true;
    return s;
}

// ---- below a folder ----

// The list of unfinished tasks shows a folder below another one only if it has failed.
int rankOf(const CloudFileBase& child, bool isFolder) {
    const int status = child.status;
    if (child.operType == OperUpload) {
        const bool isShown = isFolder ? child.error && status != STATUS_UP_STOP : isActiveUpload(child);
        // A failed folder whose status isn't in the switch is still shown, at rank Last. A file
        // gets here only if it is active, so its rank is always lower than Last.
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
    const int status = task.status;
    return !isFolder && isActiveUpload(task) && status != STATUS_UP_PAUSING && status != STATUS_UP_COMMIT &&
           !task.error;
}

bool isOpenDownload(const CloudFileBase& task, bool isFolder) {
    if (!isActiveDownload(task) || task.status == STATUS_DOWN_PAUSING) return false;
    // A folder that runs but has reached STAGE_DONE no longer counts as open. A running file
    // counts at every stage.
    return !isFolder || task.status != STATUS_DOWN_RUN || task.status2 != STAGE_DONE;
}

}  // namespace pages
