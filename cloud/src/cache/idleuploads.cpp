#include "idleuploads.h"

#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskqueues.h"

bool isStoppedTask(const CloudFileBasePtr& task) {
    return task && (task->status == STATUS_UP_STOP || cache().isDeleted(task->id));
}

bool isFolderDoneWithErrors(const CloudFileBasePtr& task) {
    const auto folder = task.dynamicCast<CloudFolder>();
    if (!folder || folder->nodeType != NodeFolder || folder->scanFinished != 1) return false;
    if (folder->status2 != STAGE_PARTLY && folder->status2 != STAGE_FAILED) return false;
    const int total = folder->totalChildCount, failed = folder->errorChildCount;
    return total > 0 && failed > 0 && folder->finishedChildCount + failed >= total;
}

static bool isIdleRoot(const QSharedPointer<CloudFolder>& root) {
    const int status = root->status;
    return root->operType == OperUpload && !root->error && isFolderDoneWithErrors(root) && status != STATUS_UP_PAUSE &&
           status != STATUS_UP_PAUSING && status != STATUS_UP_STOP && status != STATUS_UP_FINISH;
}

static int requeueIdleWaitingUploadChildrenForRoot(const QSharedPointer<CloudFolder>& root) {
    if (!isIdleRoot(root) || !cache().book().sumsBelow(root->getlsid()).waiting) return 0;
    int waiting = 0;
    TaskBook::Keys taken;
    for (const CloudFileBasePtr& file : cache().book().below(root->getlsid(), false)) {
        if (file->status != STATUS_UP_WAIT || file->error) continue;
        waiting++;
        const auto parent = cache().at(file->getplsid());
        const bool hasFolder = file->getplsid().isEmpty() || (parent && !parent->getsid().isEmpty());
        if (hasFolder && !TaskQueues::current().isUploading(file->getlsid())) taken.append(file->getlsid());
    }
    if (taken.isEmpty()) return 0;
    cache().modify(root->getlsid(), CloudDiskDb::status, STATUS_UP_WAIT, true, false);
    CLOUD_LOG(level::warning) << " requeue idle waiting upload children"
                              << " |root lsid=" << root->getlsid() << " |root name" << root->getname()
                              << " |wait count=" << waiting << " |requeue count=" << taken.size();
    cache().book().call(taken);
    return taken.size();
}

int requeueIdleWaitingUploadChildrenGlobally(const QString& lsid) {
    int roots = 0, tasks = 0;
    for (const auto& root : cache().statsRootFolders()) {
        if (!isIdleRoot(root)) continue;
        if (TaskQueues::current().hasOtherUploadActivity(lsid)) return 0;  // the queues bring them by themselves
        if (const int count = requeueIdleWaitingUploadChildrenForRoot(root)) {
            roots++;
            tasks += count;
        }
    }
    if (tasks)
        CLOUD_LOG(level::warning) << " requeue idle waiting upload children globally"
                                  << " |root count=" << roots << " |task count=" << tasks;
    return tasks;
}
