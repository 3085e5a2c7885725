#include "base/host/hooks.h"
#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "net/businesstype.h"
#include "schedule/diskmanager.h"
#include "schedule/taskprocessthread.h"
#include "schedule/taskqueuemanager.h"
#include "schedule/transferfacade.h"

namespace {

using FilePtr = QSharedPointer<CloudFileBase>;
using Files = QVector<FilePtr>;

CloudDiskCache& cache() { return *CloudDiskCache::instance(); }
TaskQueueManager& queues() { return *TaskQueueManager::instance(); }

// To its pool. What can't go there now waits on the queue; a gate that opens calls it again.
bool schedule(const FilePtr& task, bool fast) {
    task->recordTimestamp("schudleUpTask");
    if (queues().scheduleUpTask(task, fast)) return true;
    queues().pushUploadTask(task->getlsid());
    return false;
}

// Once more when the folder exists: it may have been made between the test and the parking.
void park(const FilePtr& task) {
    const QString lsid = task->getlsid();
    queues().enqueueWaitDir(lsid);
    CLOUD_LOG_PLAIN(level::info) << "[PERF] wait-dir enqueue |lsid=" << lsid << " |name=" << task->getname()
                                 << " |plsid=" << task->getplsid();
    const FilePtr parent = cache().at(task->getplsid());
    if (!parent || parent->getsid().isEmpty()) return;
    queues().releaseWaitDir(lsid);
    queues().pushUploadTask(lsid);
}

}  // namespace

// One pass: files of the upload root that is at work go first, small ones are created at the service together.
void TaskProcessThread::upHandle() {
    if (queues().isUploadQueueEmpty()) return;
    const int capacity = std::max(1, queues().uploadPoolSize(false) + queues().uploadPoolSize(true));
    const int batchLimit = std::min(2 * capacity, 30);
    const auto mustStop = [this] { return isStopRequested() || queues().isClearUp() || queues().isPauseUploadAll(); };
    Files batch;
    const auto sendBatch = [&] {
        Files files = std::exchange(batch, {});
        if (!files.isEmpty()) uploadBatchCreateFiles(files);
    };
    while (!queues().isUploadQueueEmpty() && !mustStop()) {
        if (queues().totalActiveUploads() >= capacity) {
            sendBatch();
            queues().awaitUploadCapacity(capacity, mustStop);
            if (mustStop()) break;
        }
        const QString key = queues().takeUploadTask();
        const FilePtr task = cache().at(key);
        if (!task || task->status != STATUS_UP_WAIT) continue;  // a key that came twice or late
        task->recordTimestamp("enterBatchTask");
        if (task->getname().trimmed().isEmpty()) {
            markTaskFailed(task, task::NameEmpty, false);
            continue;
        }
        const auto file = task.dynamicCast<CloudFile>();
        const bool isSmall = isSmallUploadTask(task);
        if (!isSmall || (file && !file->gettransferUrl().isEmpty())) {
            schedule(task, isSmall);
            continue;
        }
        int code = 0;
        const CanRun can = mayRun(task, code);
        if (can == CanRun::Settled) continue;
        if (can == CanRun::WaitForFolder) {
            schedule(task, true);
            continue;
        }
        batch.append(task);
        if (batch.size() >= batchLimit) sendBatch();
    }
    if (!mustStop()) return sendBatch();
    for (const FilePtr& task : qAsConst(batch)) queues().pushUploadTask(task->getlsid());
}

void TaskProcessThread::excUpHandle(QSharedPointer<CloudFileBase> task) {
    if (!task) return;
    const QString lsid = task->getlsid();
    const TaskRunPtr run = TaskRun::take(lsid);
    if (!run) return;
    UploadingTaskCache::instance()->add(lsid);
    int code = 0;
    const CanRun can = mayRun(task, code);
    if (can == CanRun::WaitForFolder) {
        run->giveBack();
        return park(task);  // its key stays in the set
    }
    if (can == CanRun::Run) handleTask(task);
    if (run->isMine()) run->giveBack();
    UploadingTaskCache::instance()->remove(lsid);
}

void TaskProcessThread::uploadBatchCreateFiles(QVector<QSharedPointer<CloudFileBase>>& tasks) {
    QMap<int, Files> groups;  // by space; only these two have a request for many
    for (const FilePtr& task : qAsConst(tasks)) {
        const int space = task->businessType;
        if (tasks.size() > 1 && (space == PersonalSpace || space == SafeBoxSpace)) groups[space].append(task);
        else schedule(task, isSmallUploadTask(task));
    }
    for (Files& group : groups) {
        Files ready;
        QVector<TaskRunPtr> runs;
        for (const FilePtr& task : qAsConst(group)) {
            const TaskRunPtr run = TaskRun::take(task->getlsid());
            if (!run || !run->begin()) continue;
            task->recordTimestamp("uploadBatchCreateFiles<bf>");
            ready.append(task);
            runs.append(run);
        }
        if (ready.isEmpty()) continue;
        Files succeeded, failed;
        const qint64 result =
            ready.size() > 1 ? PdsDiskManager::current().uploadBatchCreateFiles(ready, succeeded, failed) : task::Failed;
        for (const FilePtr& task : qAsConst(ready)) task->recordTimestamp("uploadBatchCreateFiles<af>");
        handleUploadBatchFileUrlsResp(result, ready, succeeded, failed);
    }
}

// The thread has the run of every file in the group. Files that the service had already are done; all others go to
// their pool, those without an address to ask for one by themselves.
void TaskProcessThread::handleUploadBatchFileUrlsResp(qint64 result, QVector<QSharedPointer<CloudFileBase>>& group,
                                                      QVector<QSharedPointer<CloudFileBase>>& succeeded,
                                                      QVector<QSharedPointer<CloudFileBase>>&) {
    QStringList folders;
    int accountId = -1;
    for (const FilePtr& task : qAsConst(group)) {
        const bool isThere = result == 0 && succeeded.contains(task) && task->status2 == STAGE_RAPID;
        if (!isThere) {
            if (const TaskRunPtr run = TaskRun::take(task->getlsid())) run->giveBack();
            schedule(task, isSmallUploadTask(task));
            continue;
        }
        if (accountId == -1) accountId = task->accountId;
        if (const QString psid = task->getpsid(); !psid.isEmpty() && !folders.contains(psid)) folders.append(psid);
        afterUploadComplete(task, 0, true, {});
        CLOUD_LOG_PLAIN(level::info) << task->stageTimeToString();
        task->clearStageTimestamp();
        if (task->notifyFlag > 0) NotifyUploadResult(task->getsid(), task->getlocalPath(), 0, {});
    }
    if (folders.isEmpty()) return;
    TransferFacade::current().noticeH5PushListModify(accountId, -1, folders);
    TransferFacade::current().h5PushTransferCount();
}
