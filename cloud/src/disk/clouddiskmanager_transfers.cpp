#include "base/records/spaces.h"
#include "base/refused.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskmanager.h"
#include "disk/taskfacts.h"
#include "diskdownload.h"
#include "schedule/taskqueuemanager.h"
#include "schedule/transferfacade.h"

// ---- files ----

// Returns 0 if the bytes were sent. Then scheduleUploadEnd() has taken over the run, unless the run was revoked.
// RapidUpload: the service had the content already.
qint64 CloudDiskManager::uploadEx(QString lsid, const Params&) {
    const auto file = cache().getCloudFileByLsid(lsid);
    if (!file) return REFUSED(task::Failed) << ", cloudFile is null. lsid=" << lsid;
    bool isOurs;  // false: the caller is a worker that has the run already
    const TaskRunPtr run = TaskRun::take(lsid, &isOurs);
    if (!run || !run->begin()) return task::StopRequested;
    cache().updateUploadStatus(file);
    TransferFacade::current().h5PushTransferCount();

    CloudNetUploadRequestParam target;
    target.folderID = file->getpsid();
    target.serverPath = file->getserverParentPath();
    target.fileType = file->netCatalogType;
    const qint64 code = sendFile(run, file, target);
    if (code == task::Ok && run->sent()) {
        TaskQueueManager::instance()->scheduleUploadEnd(run);
    } else if (isOurs) {
        run->end(code == task::RapidUpload ? task::Ok : code, STAGE_BEGUN);
        cache().updateUploadStatus(file);
        TransferFacade::current().pushH5LoadCurrentPage(lsid);
    }
    return code;
}

qint64 CloudDiskManager::uploadEx(int id) {
    const QString lsid = cache().lsidById(id);
    const qint64 code = lsid.isEmpty() ? task::Failed : uploadEx(lsid, {});
    return code == task::RapidUpload ? task::Ok : code;
}

qint64 CloudDiskManager::download(QString lsid, Progress) {
    return downloadForDisk(lsid, [this](const QSharedPointer<CloudFile>& file) { return originOf(file); });
}

// ---- uploads that are given up ----

qint64 CloudDiskManager::deleteUploadTask(int id, bool markFailure, bool deleteRecord) {
    const auto file = cache().getCloudFileById(id);
    if (!file) {
        CLOUD_LOG(level::critical) << ", id = " << id << ", parameter inputed is error.";
        return task::Ok;
    }
    if (const QString taskId = file->gettaskId(); !taskId.isEmpty()) {
        const qint64 code = dropUpload(accountOf(file), taskId);
        if (!markFailure) return code;
        if (code != task::Ok) {
            if (!task::isOver(file->status)) {  // a stopped task stays stopped
                cache().modify(id, CloudDiskDb::status, STATUS_UP_PAUSE, true, false);
                cache().modify(id, CloudDiskDb::error, 1, true, false);
            }
            return code;
        }
    }
    if (deleteRecord) cache().deleteDB(id);
    return task::Ok;
}

qint64 CloudDiskManager::deleteUploadTaskEx(int id, int, bool, bool deleteRecord) {
    const auto file = cache().getCloudFileById(id);
    if (!file) {
        CLOUD_LOG(level::critical) << ", id = " << id << ", parameter inputed is error.";
        return task::Ok;
    }
    if (!file->gettaskId().isEmpty()) dropUpload(accountOf(file), file->gettaskId());
    if (deleteRecord) cache().deleteDB(id);
    return task::Ok;
}

// ---- folders ----

// Uses an existing folder with this name: several people may upload into the same folder of a family or group.
qint64 CloudDiskManager::UploadcreateDir(QSharedPointer<CloudFolder> folder, bool) {
    constexpr int MostTries = 3, TakeWhatIsThere = 2, PhotoAlbum = 111;
    if (!folder || folder->getpsid().isEmpty())
        return REFUSED(task::Failed) << " psid is empty dir name: " << (folder ? folder->getname() : QString());
    qint64 code = task::Failed;
    const Net client = getCloudNetEx(folder, code, NodesOwnType);
    if (!client) return REFUSED(code) << " getCloudNetEx return failure,, parentName = " << folder->getname();
    const TaskRunPtr run = TaskRun::take(folder->getlsid());  // this thread's run, a new one, or null
    opCloudContentReq request;
    request.cloudID = folder->getbusinessRootSid();
    request.parentCatalogID = folder->getpsid();
    request.newCatalogName = folder->getname();
    request.path = folder->getserverParentPath();
    request.manualRename = TakeWhatIsThere;
    const bool isAlbum = folder->h5CatalogType == PhotoAlbum;
    request.catalogType = isAlbum ? folder->netCatalogType : folder->h5CatalogType;
    for (int tries = 1;; ++tries) {
        if (run && run->isRevoked()) return task::StopRequested;  // for example because another user has logged in
        auto made = isAlbum ? QSharedPointer<CloudPhoto>::create().staticCast<CloudFolder>()
                            : QSharedPointer<CloudFolder>::create();
        code = client->createCatalog(request, made);
        // The folder may exist: maybe only the answer got lost, or the name is taken. So look for it before the next
        // request.
        const auto isThere = [&folder](const CloudFileBase& node) {
            return node.nodeType == NodeFolder && node.getname() == folder->getname();
        };
        CloudFileBasePtr there;
        if (code != task::Ok && findBeside(*folder, isThere, there) == task::Ok && there) {
            made = there.staticCast<CloudFolder>();
            code = task::Ok;
        }
        if (code == task::Ok && made) return keepMade(folder, *made);
        CLOUD_LOG(level::critical) << " createCatalog return failure,, parentName = " << folder->getname()
                                   << ", err = " << code << ", businessType = " << folder->businessType
                                   << ", continue times = " << tries;
        if ((code == task::ParentMissing || code == task::UnknownToClassic) && cache().at(folder->getplsid())) {
            queueFolderAbove(cache(), folder);
            return task::ParentNotRepaired;
        }
        if (tries == MostTries || task::isLasting(code)) return code;
        NetClient::pause(1000);
    }
}

// Stores the folder's paths first: folderExists() queues the files in it, and they need the path as well as the id.
qint64 CloudDiskManager::keepMade(const QSharedPointer<CloudFolder>& folder, const CloudFolder& made) {
    const QString sid = made.getsid();
    if (sid.isEmpty())
        return REFUSED(task::Failed) << "createCatalog success but sid is empty| lsid=" << folder->getlsid()
                                     << "| name=" << folder->getname() << "| psid=" << folder->getpsid();
    TaskFacts paths{{CloudDiskDb::serverParentPath, made.getserverParentPath()}};
    if (made.getserverFilePath().isEmpty())
        CLOUD_LOG(level::critical) << "newFolder serverFilepath isEmpty, taskTiem->id=" << folder->id
                                   << ", lsid=" << folder->getlsid() << ", psid=" << folder->getpsid();
    else
        paths.append({CloudDiskDb::serverFilePath, made.getserverFilePath()});
    keepFacts(cache(), folder, paths, RowWrite::AtOnce);
    cache().book().folderExists(folder->getlsid(), sid);
    // folderExists() has set the id in the task book's record. Set it here only if `folder` is another object: if the
    // folder has vanished since, the book's record must stay without an id.
    if (cache().at(folder->getlsid()) != folder) folder->setsid(sid);
    return task::Ok;
}
