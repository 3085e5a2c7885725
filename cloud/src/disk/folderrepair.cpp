#include "folderrepair.h"

#include "base/limits.h"
#include "base/refused.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/taskfacts.h"
#include "schedule/taskqueuemanager.h"

constexpr std::chrono::milliseconds LongestWait{200};  // after that, the stop test is asked again

// Creates the folder, and first those above it that are missing. If that fails, queues the folder for another try. The
// calling thread has the folder's run.
static qint64 make(const QSharedPointer<CloudFolder>& folder, const TaskRunPtr& run,
                   const FolderRepair::StopTest& isStopped, int level) {
    if (!run->begin()) return task::StopRequested;
    qint64 code = CloudDiskPDSManager::instance()->UploadcreateDir(folder, true);
    if (code == task::ParentMissing) code = FolderRepair::makeWithParents(folder, isStopped, level);
    const QString lsid = folder->getlsid();
    if (code == task::Ok) {
        run->end(task::Ok);
        return code;
    }
    run->giveBack();
    TaskQueueManager::instance()->enqueueNonUpDownFront(lsid);
    return code;
}

qint64 FolderRepair::recreate(const QString& folderLsid, const QString& goneSid, const StopTest& isStopped, int level) {
    const auto folder = cache().getCloudFolderByLsid(folderLsid);
    if (!folder || folder->operType != OperUpload || level >= limits::MostFolderLevels) {
        const char* const reason = folderLsid.isEmpty()               ? "upload root task"
                                   : !folder                          ? "parent not in cache"
                                   : level < limits::MostFolderLevels ? "parent is not an upload task"
                                                                      : "too many levels";
        CLOUD_LOG(level::critical) << " upload parent chain can not be recreated |plsid=" << folderLsid
                                   << " |reason=" << reason;
        return task::ParentNotRepaired;
    }
    CLOUD_LOG(level::critical) << " reset direct missing parent folder identity |lsid=" << folderLsid
                               << " |name=" << folder->getname() << " |sid=" << goneSid
                               << " |psid=" << folder->getpsid();
    if (!goneSid.isEmpty()) cache().book().folderIsGone(folderLsid, goneSid);
    for (bool wasIdle = false;;) {
        if (isStopped()) {  // other tasks may wait for the folder, so the loop for folders creates it
            TaskQueueManager::instance()->enqueueNonUpDownFront(folderLsid);
            return task::StopRequested;
        }
        if (!folder->getsid().isEmpty()) return task::Ok;
        if (const TaskRunPtr run = TaskRun::take(folderLsid)) {
            const qint64 code = make(folder, run, isStopped, level);
            if (code == task::Ok && folder->getsid().isEmpty()) continue;  // the folder has vanished again
            return code == task::ParentMissing ? task::ParentNotRepaired : code;
        }
        const bool isIdle = cache().book().awaitRun(folderLsid, LongestWait);
        // Another thread may have ended its run just after take() failed. So if no thread has the run now, take() is
        // tried once more. If that fails, too, the folder is paused, stopped or has failed, for example.
        if (isIdle && wasIdle) return task::ParentNotRepaired;
        wasIdle = isIdle;
    }
}

qint64 FolderRepair::makeWithParents(const QSharedPointer<CloudFolder>& folder, const StopTest& isStopped, int level) {
    if (folder->getplsid().isEmpty())
        return REFUSED(task::ParentNotRepaired)
               << " upload target directory was deleted, give up recreate |lsid=" << folder->getlsid()
               << " |name=" << folder->getname() << " |target psid=" << folder->getpsid()
               << " |localPath=" << folder->getlocalPath();
    if (const qint64 code = recreate(folder->getplsid(), folder->getpsid(), isStopped, level + 1)) return code;
    if (isStopped()) return task::StopRequested;
    const auto parent = cache().getCloudFolderByLsid(folder->getplsid());
    if (!parent) return task::ParentNotRepaired;  // deleted meanwhile
    keepFacts(cache(), folder, {{CloudDiskDb::psid, parent->getsid()}});
    return CloudDiskPDSManager::instance()->UploadcreateDir(folder, true);
}
