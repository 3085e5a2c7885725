#include "listedtasks.h"

#include "cache/cache.h"
#include "mount/cloudmountcache.h"
#include "schedule/taskqueuemanager.h"

namespace listedtasks {

namespace {
const QString MountPrefix = QStringLiteral("mount-");

bool hasPausingChild(const FilePtr& task) {
    return task->nodeType == NodeFolder && cache().book().sumsBelow(task->getlsid()).pausing > 0;
}
bool isRootFolder(const FilePtr& task, int operType) {
    return task && task->operType == operType && task->nodeType == NodeFolder && task->getsourceLsid().isEmpty();
}
}  // namespace

QString mountedListId(int id) { return MountPrefix + QString::number(id); }

ListedTask findListed(const QString& listId) {
    if (listId.startsWith(MountPrefix))
        return {CloudMountCache::instance()->at(listId.mid(MountPrefix.size()).toInt()), true};
    if (const FilePtr task = cache().at(listId)) return {task, false};
    bool isNumber = false;
    const int id = listId.toInt(&isNumber);
    return {isNumber ? cache().at(id) : nullptr, false};
}

bool isRunning(int status) { return status == STATUS_UP_RUN || status == STATUS_UP_COMMIT; }

bool isUploadInFlight(const FilePtr& task) {
    if (!task || task->operType != OperUpload) return false;
    const int status = task->status;
    if (status == STATUS_UP_PAUSE || status == STATUS_UP_FINISH || status == STATUS_UP_STOP ||
        status == STATUS_UP_PAUSING)
        return false;
    return cache().book().hasRun(task->getlsid());
}

bool holdsPausedUpload(const FilePtr& task) {
    if (!task || task->operType != OperUpload) return false;
    const auto folder = task.dynamicCast<CloudFolder>();
    return task->status == STATUS_UP_PAUSE || (folder && folder->pausedChildCount > 0);
}

bool isUploadPausing(const FilePtr& task) {
    if (!task || task->operType != OperUpload) return false;
    if (task->status == STATUS_UP_PAUSING || hasPausingChild(task)) return true;
    const QString lsid = task->getsourceLsid();
    const FilePtr root = lsid.isEmpty() || task->nodeType == NodeFolder ? nullptr : cache().at(lsid);
    return root && (root->status == STATUS_UP_PAUSING || hasPausingChild(root));
}

bool isUploadPausable(const FilePtr& task) {
    if (!task || task->operType != OperUpload || TaskQueueManager::instance()->isPauseUploadAll()) return false;
    const int status = task->status;
    return !isUploadPausing(task) && (isRunning(status) || status == STATUS_UP_WAIT || isUploadInFlight(task));
}

bool mustBeStarted(const TaskBook& book, Direction direction) {
    return book.isShut(direction == Direction::Up ? Gate::StopUploads : Gate::StopDownloads) &&
           !book.isShut(Gate::Loading);
}

bool isSettledUploadFolder(const FilePtr& task) {
    const auto folder = task.dynamicCast<CloudFolder>();
    if (!folder || !isRootFolder(task, OperUpload) || folder->scanFinished != SCAN_COMPLETE) return false;
    const int total = folder->totalChildCount, failed = folder->errorChildCount;
    const bool isPartly = folder->status2 == STAGE_PARTLY || folder->status2 == STAGE_FAILED;
    return isPartly && failed > 0 && folder->finishedChildCount + failed >= total;
}

bool isDownloadFolderComplete(const FilePtr& task) {
    const auto folder = task.dynamicCast<CloudFolder>();
    if (!folder || !isRootFolder(task, OperDownload) || folder->status != STATUS_DOWN_STOP ||
        folder->status2 != STAGE_DONE || folder->scanFinished != SCAN_COMPLETE || folder->errorChildCount != 0)
        return false;
    const int wanted = folder->totalFileCount >= 1 ? int(folder->totalFileCount) : int(folder->totalChildCount);
    return wanted > 0 && folder->finishedChildCount >= wanted && progressOf(task).left() == 0 &&
           !cache().book().sumsBelow(task->getlsid()).stoppedFiles;  // finishedChildCount includes stopped files
}

bool isDownloadFolderPartial(const FilePtr& task) {
    const auto folder = task.dynamicCast<CloudFolder>();
    if (!folder || !isRootFolder(task, OperDownload) || folder->status != STATUS_DOWN_STOP ||
        isDownloadFolderComplete(task))
        return false;
    return folder->status2 == STAGE_PARTLY || folder->status2 == STAGE_FAILED || progressOf(task).current > 0 ||
           folder->finishedChildCount > 0 || folder->errorChildCount > 0;
}

bool isUploadFolderPartial(const FilePtr& folder) {
    return folder->status == STATUS_UP_STOP && (folder->status2 == STAGE_PARTLY || folder->status2 == STAGE_FAILED);
}

}  // namespace listedtasks
