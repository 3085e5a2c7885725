/*
 * Runs a task from its record to its result, and decides beforehand whether it may start at all.
 * mayRun() asks the task book about the folder above and fails the task if the way is closed;
 * handleTask() then calls the function for the task's direction and node type, and settles what
 * that function left open. The remaining functions mark tasks as finished or failed from outside,
 * and answer questions about stopped uploads, top folders and small files.
 */
#include "base/limits.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "schedule/taskprocessthread.h"
#include "schedule/taskqueuemanager.h"
#include "schedule/transfernotices.h"

namespace {

QString describe(const CloudFileBase& task) {
    return "| lsid=" + task.getlsid() + "| name=" + task.getname() + "| localpath=" + task.getlocalPath();
}

// Called if the record of an uploaded folder has lost the folder's id at the service. Takes the id from a row with the
// same local path, account, space and (if known) parent.
void recoverServerId(const FilePtr& folder) {
    // The local path alone doesn't identify a folder at the service, because several accounts or
    // spaces can upload the same one. With an id from the wrong row, the contents would go to a
    // different folder.
    const auto isSame = [&folder](const QSharedPointer<CloudFolder>& row) {
        return row && row->id != -1 && !row->getsid().isEmpty() && row->operType == OperUpload &&
               row->accountId == folder->accountId && row->businessType == folder->businessType &&
               (folder->getpsid().isEmpty() || row->getpsid() == folder->getpsid());
    };
    CloudDiskDb& db = *CloudDiskDb::instance();
    // A row with the same seqNo is preferred. Only if it doesn't fit is the path searched without
    // the seqNo, and that row has to pass the same test.
    QSharedPointer<CloudFolder> row = db.getFolderByLocalePath(folder->getlocalPath(), folder->getseqNo());
    if (!isSame(row)) row = db.getFolderByLocalePathWithSid(folder->getlocalPath());
    if (!isSame(row)) return;
    // Empty values in the row don't overwrite the record's, and a server parent path that the
    // record already has is kept.
    if (!row->getpsid().isEmpty()) folder->setpsid(row->getpsid());
    if (folder->getserverParentPath().isEmpty()) folder->setserverParentPath(row->getserverParentPath());
    if (!row->getbusinessRootSid().isEmpty()) folder->setbusinessRootSid(row->getbusinessRootSid());
    cache().book().folderExists(folder->getlsid(), row->getsid());
    CLOUD_LOG(level::info) << "recover parent sid from db| parent lsid=" << folder->getlsid()
                           << "| parent path=" << folder->getlocalPath() << "| sid=" << row->getsid();
}

}  // namespace

bool TaskProcessThread::isFinalCodeGroup1(int code) { return task::isTooDeep(code); }
bool TaskProcessThread::isFinalCodeGroup2(int code) { return task::isForbiddenName(code); }
bool TaskProcessThread::isFinalCodeGroup3(int code) { return task::isInvalidName(code); }

// Returns 0 for a task of any other kind and leaves its run open, so callers give the run back
// afterwards.
int TaskProcessThread::handleTask(QSharedPointer<CloudFileBase> task) {
    CLOUD_LOG(level::info) << "handleTask start |operType=" << task->operType << "|status=" << task->status;
    setCurrentTaskKey(task->getlsid());
    const bool isUpload = task->operType == OperUpload, isFolder = task->nodeType == NodeFolder;
    if ((!isUpload && task->operType != OperDownload) || (!isFolder && task->nodeType != NodeFile)) return 0;

    // The flag is a member and outlives a task. Without this reset, a value from an earlier task
    // could hide this one's result.
    m_hasNoResult = false;
    const TaskRunPtr run = TaskRun::take(task->getlsid());
    // Uploads get no stage here; createCloudDir(), for example, records its own timestamps.
    const char* const stage = isUpload ? nullptr : isFolder ? "createLocalDir" : "down";
    if (stage) task->recordTimestamp(QString(stage) + "<BF>");
    // codeOf() turns an exception into a code, so the steps below also happen after a throw: the
    // run is ended and the status updated.
    const int code = int(task::codeOf([&] {
        return isUpload ? (isFolder ? createCloudDirThenUpload(task) : upload(task))
                        : (isFolder ? createLocalDir(task) : download(task));
    }));
    // End the run if the function above hasn't, for example because of an exception.
    if (code != task::Ok && run && run->isMine()) run->end(code);
    if (stage) {
        task->recordTimestamp(QString(stage) + "<AF>");
        CLOUD_LOG(level::info) << task->stageTimeToString();
        task->clearStageTimestamp();
    }
    if (!m_hasNoResult) tellResult(*task, code);
    isUpload ? cache().updateUploadStatus(task) : cache().updateDownloadStatus(task);
    CLOUD_LOG(level::info) << "handleTask end";
    return code;
}

// A settled task counts as runnable, too, because it has nothing to wait for. `code` is then the
// reason if the way was closed, but 0 if the upload was stopped.
bool TaskProcessThread::canRunTask(QSharedPointer<CloudFileBase> task, int& code) {
    return task && mayRun(task, code) != CanRun::WaitForFolder;
}

// This is more than a query: it can restore the id of the folder above, and it ends the task's run
// if that folder can't be had. `task` must not be null; canRunTask() checks that first.
TaskProcessThread::CanRun TaskProcessThread::mayRun(const QSharedPointer<CloudFileBase>& task, int& code) {
    code = 0;
    if (isUploadDeleted(task)) return CanRun::Settled;
    const FilePtr parent = task->getpsid().isEmpty() ? cache().at(task->getplsid()) : FilePtr();
    // The folder above is done but its id is gone. This has to come before wayOf(), so that the
    // book's answer takes the recovered id into account.
    if (parent && parent->getsid().isEmpty() && parent->status2 == STAGE_DONE) recoverServerId(parent);
    qint64 reason = task::Ok;
    switch (cache().book().wayOf(task->getlsid(), reason)) {
        case TaskBook::Way::Open: return CanRun::Run;
        case TaskBook::Way::Waits:
            CLOUD_LOG(level::info) << (parent ? "| it psid is empty, parent name=" + parent->getname()
                                              : "plsid = " + task->getplsid() + " not find!")
                                   << describe(*task);
            return CanRun::WaitForFolder;
        case TaskBook::Way::Closed: break;
    }
    code = int(reason);
    // Let the task fail. But if take() returns no run, leave it alone: it was paused or stopped, for example.
    if (const TaskRunPtr run = TaskRun::take(task->getlsid())) run->end(reason);
    return CanRun::Settled;
}

// The stage and the end time are written even if the run can't be taken. With setFinished false,
// the run is left alone and somebody else has to end it.
void TaskProcessThread::markDownloadFinished(QSharedPointer<CloudFileBase> task, bool setFinished) {
    if (!task) return;
    const QString lsid = task->getlsid();
    cache().modify(lsid, CloudDiskDb::status2, STAGE_DONE, true, false);
    cache().modify(lsid, CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc(), true, false);
    if (!setFinished) return;
    if (const TaskRunPtr run = TaskRun::take(lsid)) run->end(0);
}

// Does nothing if the run can't be taken, for example because the task was paused. So a late error
// doesn't replace the pause.
void TaskProcessThread::markTaskFailed(QSharedPointer<CloudFileBase> task, qint64 error, bool markStage) {
    if (!task) return;
    if (const TaskRunPtr run = TaskRun::take(task->getlsid()))
        run->end(error, markStage ? int(STAGE_BEGUN) : TaskRun::StageUnchanged);
}

// Holds the unfinished uploads in a folder with the folder's error, instead of ending their runs.
// An error of 0 is ignored, since it would make them look merely paused.
void TaskProcessThread::markChildUploadsFailed(QSharedPointer<CloudFileBase> folder, qint64 error) {
    if (!folder.dynamicCast<CloudFolder>() || error == 0) return;
    // A child that is already held with an error keeps it. For example, if the folder fails with
    // 7, a held child with error 5 keeps 5, while one with error 0 gets 7.
    const auto isUnfinished = [](const FilePtr& child) {
        const task::State state = task::state(child->status);
        return child->operType == OperUpload && !task::isOver(state) &&
               !(state == task::State::Held && child->error != 0);
    };
    const QList<QString> children = cache().getChildsByLsid(folder->getlsid(), true, isUnfinished);
    if (children.isEmpty()) return;
    cache().modifyAll(children, CloudDiskDb::status, STATUS_UP_PAUSE);
    cache().modifyAll(children, CloudDiskDb::error, error);
}

bool TaskProcessThread::isUploadDeleted(QSharedPointer<CloudFileBase> task) { return isStoppedUpload(task); }

// An upload also counts as stopped if its top folder is, even while its own status is still
// waiting or running. During a clear-up this is true for every task.
bool TaskProcessThread::isUploadStopped(QSharedPointer<CloudFileBase> task) {
    const auto isStopped = [](const FilePtr& record) {
        const int status = record->status;
        return status == STATUS_UP_PAUSE || status == STATUS_UP_STOP || status == STATUS_UP_PAUSING;
    };
    if (TaskQueueManager::instance()->isClearUp() || isStopped(task)) return true;
    const FilePtr root = cache().at(task->getsourceLsid());
    return root && isStopped(root);
}

// A top folder, or a file uploaded by itself, has no sourceLsid and so is its own root.
QString TaskProcessThread::uploadRootKey(const QSharedPointer<CloudFileBase>& task) {
    if (!task) return {};
    const QString root = task->getsourceLsid();
    return root.isEmpty() ? task->getlsid() : root;
}

bool TaskProcessThread::isSmallUploadTask(const QSharedPointer<CloudFileBase>& task) {
    return task && !TaskQueueManager::isLimitedTask(task);
}

// The comparison is strict: a file of exactly SmallestSlicedDownload bytes is not small.
bool isSmallDownloadTask(const QSharedPointer<CloudFileBase>& task) {
    return task && task->size < limits::SmallestSlicedDownload;
}
