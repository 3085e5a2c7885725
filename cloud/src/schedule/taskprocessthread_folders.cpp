#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "net/businesstype.h"
#include "schedule/diskmanager.h"
#include "schedule/queues.h"
#include "schedule/taskprocessthread.h"
#include "schedule/transferfacade.h"
#include "schedule/transfernotices.h"

namespace {

using FilePtr = QSharedPointer<CloudFileBase>;

QString describe(const CloudFileBase& task) {
    return QString("|id=%1|lsid=").arg(task.id) + task.getlsid() + "|name" + task.getname();
}

qint64 request(const QSharedPointer<CloudFolder>& folder) {
    const int space = folder->businessType;
    if (space != PersonalSpace && space != SafeBoxSpace) {
        folder->recordTimestamp("CloudDiskManager::UploadcreateDir<bf>");
        const qint64 code = ClassicDiskManager::current().UploadcreateDir(folder, false);
        folder->recordTimestamp("CloudDiskManager::UploadcreateDir<af>");
        return code == task::FolderNameRefused && isNameExceedMaxLength(folder->getname())
                   ? qint64(task::FolderNameTooLong)
                   : code;
    }
    folder->recordTimestamp("CloudDiskPDSManager::UploadcreateDir<bf>");
    qint64 code = PdsDiskManager::current().UploadcreateDir(folder, false);
    if (code == task::ParentMissing) {
        CLOUD_LOG(level::critical) << " upload folder parent missing, recreate parent chain and retry "
                                   << describe(*folder) << " |psid=" << folder->getpsid()
                                   << " |plsid=" << folder->getplsid();
        code = PdsDiskManager::current().recreateUploadFolderForMissingParent(folder);
    }
    folder->recordTimestamp("CloudDiskPDSManager::UploadcreateDir<af>");
    return code;
}

// A code that the service would only repeat, of the folder or of the one above it.
qint64 lastingError(const FilePtr& folder) {
    if (task::isFinalOwnError(folder->error)) return folder->error;
    if (!folder->getpsid().isEmpty()) return task::Ok;
    const FilePtr parent = cache().at(folder->getplsid());
    if (!parent) return task::Ok;  // the request answers for it
    if (task::isFinalParentError(parent->error)) return parent->error;
    if (!parent->getsid().isEmpty())
        cache().modify(folder->getlsid(), CloudDiskDb::psid, parent->getsid(), true, false);
    return task::Ok;
}

}  // namespace

int TaskProcessThread::createCloudDirThenUpload(QSharedPointer<CloudFileBase> task) {
    const QString lsid = task->getlsid();
    const bool wasThere = !task->getsid().isEmpty();
    const int code = createCloudDir(task);
    if (code == task::StopRequested) return code;  // somebody else decides about what lies below
    if (code == 0 && wasThere) cache().book().folderExists(lsid, task->getsid());  // calls it; a new one has done so
    wakeUpWaitForCloudDirChildren(lsid, code != 0);
    if (code != 0)
        CLOUD_LOG(level::info) << "createCloudDir " << describe(*task) << "|businessType=" << task->businessType;
    return code;
}

int TaskProcessThread::createCloudDir(QSharedPointer<CloudFileBase> task) {
    const auto folder = task.dynamicCast<CloudFolder>();
    if (!folder) return task::Failed;
    const QString lsid = task->getlsid();
    const TaskRunPtr run = TaskRun::take(lsid);
    if (!task->getsid().isEmpty()) {
        CLOUD_LOG(level::info) << "alread created, taskItem->status2" << task->status2
                               << ", taskItem->getsid() = " << task->getsid();
        if (run) run->end(task::Ok);
        return task::Ok;
    }
    if (!run || !run->begin()) return task::StopRequested;

    task->recordTimestamp("TaskProcessThread::createCloudDir<bf>");
    qint64 code = lastingError(task);
    const bool isKnown = code != task::Ok;
    if (!isKnown) {
        CLOUD_LOG(level::info) << "start " << describe(*task) << "|businessType=" << task->businessType;
        code = request(folder);
        CLOUD_LOG(level::info) << "finish " << describe(*task) << " |sid=" << task->getsid()
                               << "|psid=" << task->getpsid() << "|err=" << code;
    }
    const Ending ending = run->end(code);  // a failure takes everything unfinished below along
    if (ending == Ending::Finished) {
        cache().modify(lsid, CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc(), true, false);
        const QString root = uploadRootKey(task);
        cache().modify(root, CloudDiskDb::showInFinishList, 1, true, false);
        TransferFacade::current().pushH5LoadCurrentPage(lsid);
        TransferFacade::current().h5PushTransferCount();
    }
    if (ending == Ending::Failed && !isKnown) {
        CLOUD_LOG(level::info) << "failed|task id = " << task->id << "|task name = " << task->getname()
                               << "|err = " << code;
        tellFailedFolder(task, code);
    }
    task->recordTimestamp("TaskProcessThread::createCloudDir<af>");
    return ending == Ending::Released ? int(task::StopRequested) : int(code);
}

void TaskProcessThread::wakeUpWaitForCloudDirChildren(const QString& folderLsid, bool parentFailed) {
    const QStringList keys = folderLsid.isEmpty() ? QStringList() : queues().waitDirChildren(folderLsid);
    if (keys.isEmpty()) return;
    QStringList released, files, folders;
    for (const QString& key : keys) {
        const FilePtr child = cache().at(key);
        const auto waits = [&] {
            return child && !queues().isClearUp() && task::state(child->status) == task::State::Waiting;
        };
        int code = 0;
        if (waits() && !parentFailed && mayRun(child, code) == CanRun::WaitForFolder) continue;
        released.append(key);
        if (!waits()) continue;  // the test may have ended it
        if (parentFailed) requestBlockFolderRepair(child, "parent cloud dir create failed");
        (child->nodeType == NodeFile ? files : folders).append(key);
    }
    queues().releaseWaitDirs(released);
    for (const QString& key : qAsConst(released)) UploadingTaskCache::instance()->remove(key);
    queues().pushUploadTasks(files);
    queues().pushNonUpDownTasks(folders);  // as their jobs will; who comes second finds nothing to do
    CLOUD_LOG(level::info) << "[PERF] wake wait-dir parent |lsid=" << folderLsid << " |waiting=" << keys.size()
                           << " |parentFailed=" << parentFailed << " |woken=" << files.size() + folders.size();
}
