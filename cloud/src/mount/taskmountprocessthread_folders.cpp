#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "disk/taskfacts.h"
#include "mount/cloudmountpdsmanager.h"
#include "mount/drive.h"
#include "mount/mounttaskqueuemanager.h"
#include "mount/taskmountprocessthread.h"
#include "platform/directory.h"
#include "schedule/downloadplace.h"
#include "schedule/transferfacade.h"
#include "schedule/transfernotices.h"

using task::State;

static MountTaskQueueManager& queues() { return *MountTaskQueueManager::instance(); }

void TaskMountProcessThread::nonUpDownHandle() {
    if (const int id = queues().takeFolderNow()) work(id);
}

int TaskMountProcessThread::createLocalDir(QSharedPointer<CloudFileBase> task) {
    const TaskRunPtr run = task ? TaskRun::take(drive(), task->getlsid()) : nullptr;
    if (!run) return task && CXDir::exists(task->getlocalPath()) ? task::Ok : task::StopRequested;
    const qint64 code = makeFolder(drive(), *task);
    if (code == task::Ok) drive().book().folderExists(task->getlsid(), task->getsid());
    if (run->end(code, STAGE_FAILED) != Ending::Released) tellOfBatch(task->getseqNo());
    return int(code);
}

int TaskMountProcessThread::createCloudDir(QSharedPointer<CloudFileBase> task) {
    const auto folder = task.dynamicCast<CloudFolder>();
    if (!folder) return task::Ok;
    const TaskRunPtr run = TaskRun::take(drive(), folder->getlsid());
    qint64 code;
    const bool isKnown = drive().book().wayOf(folder->getlsid(), code) == TaskBook::Way::Closed;
    // If another thread is making the folder, this one gets no run, and may return 0 although the folder doesn't exist
    // yet. Callers see from the task's sid whether it exists.
    if (!run || !run->begin()) return int(code);
    const int id = folder->id;
    if (const QString path = folder->getlocalPath(); !isKnown && !CXDir::exists(path))
        code = isDamaged(path) ? task::FileUnreadable : isIllegible(path) ? task::NameInvalid : task::LocalFileMissing;
    if (code == task::Ok && folder->getsid().isEmpty())
        code = CloudMountPDSManager::instance()->UploadcreateDir(folder);
    CLOUD_LOG(level::info) << "finish |id=" << id << "lsid=" << folder->getlsid() << "|name" << folder->getname()
                           << " |sid=" << folder->getsid() << "|psid=" << folder->getpsid() << "|err=" << code;
    if (code == task::ParentMissing) queueFolderAbove(drive(), folder);
    if (!isKnown && waitsForNewFolder(run, code)) return task::Ok;
    const Ending ending = run->end(code);
    if (ending == Ending::Finished) {
        TransferFacade::current().pushH5MountLoadCurrentPage(id);
        TransferFacade::current().h5PushTransferCount();
    }
    if (ending == Ending::Failed && !isKnown) tellFailedFolder(folder, code);
    return isKnown ? int(code) : int(task::Ok);
}

// ---- folders without a task, for which uploads wait ----

void TaskMountProcessThread::blockRepairHandle() {
    for (const BlockData& block : queues().takeBlockRepairRequests()) {
        // A stop drops the remaining requests. If files still wait for these folders later, the loop below adds the
        // requests again.
        if (isStopRequested() || queues().isUploadStopped()) return;
        generateFolderTask(block.folderPath, block.seqNo, block.plsid);
    }
    // A host may add a folder's task after those of its files. So a missing task is requested only after two minutes:
    // this function runs once a second.
    constexpr int MostLooks = 120;
    QHash<QString, int> looks;
    for (const TaskBook::Keys& orphans : drive().book().lookAfterParked()) {
        const FilePtr first = drive().at(orphans.first());
        if (!first) continue;
        const QString folder = first->getplsid();
        looks[folder] = m_looksForFolders.value(folder) + 1;
        if (looks[folder] <= MostLooks) continue;
        looks[folder] = 0;
        queues().addBlockRepairRequest({parentFolderPath(first->getlocalPath()), first->getseqNo(), folder});
    }
    m_looksForFolders = looks;
}

// Makes the missing tasks for this folder and those above it, up to the nearest folder that has a task, and starts
// them. If there is no such folder, nobody knows where the files belong at the service, and the waiting uploads fail.
void TaskMountProcessThread::generateFolderTask(QString path, QString seqNo, QString lsid) {
    const int account = drive().accountId();
    QStringList missing;
    FilePtr folder;
    for (QString level = path.endsWith('/') ? path.chopped(1) : path; !level.isEmpty() && !folder;
         level = parentFolderPath(level)) {
        folder = drive().book().byPath(account, level, seqNo);
        const bool isOurs = folder && folder->operType == OperUpload && folder->nodeType == NodeFolder &&
                            task::state(folder->status) != State::Stopped;
        if (!isOurs) folder.reset();
        if (!folder) missing.prepend(level);
    }
    if (!folder) {
        CLOUD_LOG(level::critical) << "no folder of this upload is known above | path = " << path;
        TaskBook::Keys lost;
        for (const FilePtr& task : drive().book().children(lsid))
            if (task::state(task->status) == State::Waiting) lost << task->getlsid();
        for (const QString& key : lost)
            if (const TaskRunPtr run = TaskRun::take(drive(), key)) run->end(task::Failed);
        return;
    }
    TaskBook::Keys toStart;
    for (FilePtr above = folder; above && above->getsid().isEmpty(); above = drive().at(above->pid))
        toStart << above->getlsid();
    for (const QString& level : missing) {
        const bool isLast = level == missing.last();
        const FilePtr made = drive().makeBlockUploadNode(
            folder->id, isLast && !lsid.isEmpty() ? lsid : newTaskLsid(), folder->getlsid(), level, folder->getsid(),
            folder->businessType, seqNo, folder->getserverFilePath(), folder->getbusinessRootSid());
        if (!made || made->id == -1) break;
        toStart << made->getlsid();
        folder = made;
    }
    drive().book().start(toStart);
}
