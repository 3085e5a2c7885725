/*
 * Makes folders at the service for upload tasks. createCloudDirThenUpload() is the way in:
 * createCloudDir() takes the run, sends the request through the manager for the folder's space and
 * ends the run, and the task book queues the contents once the folder exists. StopRequested means
 * that there is no outcome yet, because the task was paused, stopped or parked, so callers must
 * not treat it as a failure.
 */
#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "net/businesstype.h"
#include "schedule/diskmanager.h"
#include "schedule/taskprocessthread.h"
#include "schedule/transferfacade.h"
#include "schedule/transfernotices.h"

namespace {

QString describe(const CloudFileBase& task) {
    return QString("|id=%1|lsid=").arg(task.id) + task.getlsid() + "|name" + task.getname();
}

qint64 request(const QSharedPointer<CloudFolder>& folder) {
    if (!isOwnSpace(folder->businessType)) {
        folder->recordTimestamp("CloudDiskManager::UploadcreateDir<bf>");
        const qint64 code = ClassicDiskManager::current().UploadcreateDir(folder, false);
        folder->recordTimestamp("CloudDiskManager::UploadcreateDir<af>");
        // FolderNameRefused covers more than one cause. If the name is over the length limit, the
        // more exact code replaces it.
        return code == task::FolderNameRefused && isNameExceedMaxLength(folder->getname()) ? task::FolderNameTooLong
                                                                                           : code;
    }
    folder->recordTimestamp("CloudDiskPDSManager::UploadcreateDir<bf>");
    qint64 code = PdsDiskManager::current().UploadcreateDir(folder, false);
    // The psid in the record names a folder that the service doesn't have. The code of the second
    // attempt replaces this one, so the task fails only if that attempt fails, too.
    if (code == task::ParentMissing) {
        CLOUD_LOG(level::critical) << " upload folder parent missing, recreate parent chain and retry "
                                   << describe(*folder) << " |psid=" << folder->getpsid()
                                   << " |plsid=" << folder->getplsid();
        code = PdsDiskManager::current().recreateUploadFolderForMissingParent(folder);
    }
    folder->recordTimestamp("CloudDiskPDSManager::UploadcreateDir<af>");
    return code;
}

}  // namespace

int TaskProcessThread::createCloudDirThenUpload(QSharedPointer<CloudFileBase> task) {
    const QString lsid = task->getlsid();
    // This must be read before createCloudDir(), because a successful request sets the sid.
    // Afterwards a new folder would look like one made earlier.
    const bool wasThere = !task->getsid().isEmpty();
    const int code = createCloudDir(task);
    if (code == task::StopRequested) return code;                  // paused, stopped or parked, for example
    if (code == 0 && wasThere) cache().book().folderExists(lsid);  // the folder was made earlier: queue its contents
    if (code != 0)
        CLOUD_LOG(level::info) << "createCloudDir " << describe(*task) << "|businessType=" << task->businessType;
    return code;
}

int TaskProcessThread::createCloudDir(QSharedPointer<CloudFileBase> task) {
    const auto folder = task.dynamicCast<CloudFolder>();
    if (!folder) return task::Failed;
    const QString lsid = task->getlsid();
    const TaskRunPtr run = TaskRun::take(lsid);
    // A folder with an id gets no second request, which could make a duplicate. Its run, if there
    // is one, just ends as successful.
    if (!task->getsid().isEmpty()) {
        CLOUD_LOG(level::info) << "alread created, taskItem->status2" << task->status2
                               << ", taskItem->getsid() = " << task->getsid();
        if (run) run->end(task::Ok);
        return task::Ok;
    }
    qint64 code = task::Ok;
    // If the way is closed, wayOf() puts the reason in `code`. Then no request is sent, and the
    // run ends with that reason.
    const bool isKnown = cache().book().wayOf(lsid, code) == TaskBook::Way::Closed;
    if (!run || !run->begin()) return task::StopRequested;

    task->recordTimestamp("TaskProcessThread::createCloudDir<bf>");
    if (!isKnown) {
        CLOUD_LOG(level::info) << "start " << describe(*task) << "|businessType=" << task->businessType;
        code = request(folder);
        CLOUD_LOG(level::info) << "finish " << describe(*task) << " |sid=" << task->getsid()
                               << "|psid=" << task->getpsid() << "|err=" << code;
    }
    // This is checked after the request, which can clear the psid. An empty psid beside a plsid
    // means that the folder above is known here but has no id at the service. Parking keeps the
    // task alive; ending it with the code would also fail everything that waits in it.
    const bool lostItsFolder = !isKnown && code != task::Ok && task->getpsid().isEmpty() && !task->getplsid().isEmpty();
    if (lostItsFolder && !run->isRevoked()) {  // the folder above is made again, which queues this one
        run->park();
        return task::StopRequested;
    }
    const Ending ending = run->end(code);  // if the folder fails, what waits in it fails, too
    if (ending == Ending::Finished) {
        cache().modify(lsid, CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc(), true, false);
        TransferFacade::current().pushH5LoadCurrentPage(lsid);
        TransferFacade::current().h5PushTransferCount();
    }
    // Only a failure of this request is told. A reason that the book already had ends the task
    // without a notice from here.
    if (ending == Ending::Failed && !isKnown) {
        CLOUD_LOG(level::info) << "failed|task id = " << task->id << "|task name = " << task->getname()
                               << "|err = " << code;
        tellFailedFolder(task, code);
    }
    task->recordTimestamp("TaskProcessThread::createCloudDir<af>");
    // If the run was released during the request, the code isn't the task's outcome, even if it is
    // 0.
    return ending == Ending::Released ? int(task::StopRequested) : int(code);
}

void TaskProcessThread::wakeUpWaitForCloudDirChildren(const QString& folderLsid, bool) {
    if (!folderLsid.isEmpty()) cache().book().queueParked(folderLsid);
}
