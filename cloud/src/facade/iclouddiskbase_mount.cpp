
#include "base/async/asynop.h"
#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/limits.h"
#include "base/refused.h"
#include "bulkcommands.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "disk/clouddiskmanager.h"
#include "downloadtasks.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountpdsmanager.h"
#include "mount/drive.h"
#include "mount/mounttaskqueuemanager.h"
#include "mount/taskmountprocessthread.h"
#include "mountedcommands.h"
#include "mountedfolders.h"
#include "pages/messages.h"
#include "pages/pagenews.h"
#include "session.h"
#include "transfer/targetfolder.h"
#include "transferbatch.h"
#include "uploadadmission.h"

namespace {

MountTaskQueueManager& driveQueues() { return *MountTaskQueueManager::instance(); }

void refreshLists() { pages::resetLists(); }

}  // namespace

// ---- uploads ----

int ICloudDiskBase::h5MountUploadEx(const QString& psid, int accId, const QVector<QString>& paths,
                                    QVector<QString>& outPaths, int businessType, int h5CatalogType,
                                    const QString& serverParentPath, const QString& businessRootSid, int,
                                    const QString& seqNo, const QString& upSrvFilePath, const QString& sessionId) {
    forgetUploadsThatEnded();
    const QString target = psid.isEmpty() ? h5CurrentDirId() : psid;
    if (psid.isEmpty())
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << " i_psid is empty, m_h5currentDirId = " << target << "| accId = " << accId
            << "| paths.size = " << paths.size() << "| businessType = " << businessType;
    const auto session = sessionOf(accId, drive());
    if (target.isEmpty() || paths.isEmpty() || !session) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << " psid = " << target << "| accId = " << accId << "| paths.size = " << paths.size()
            << "| businessType = " << businessType << "| parameter is error";
        return 1;
    }
    return mountUpload(target, paths, outPaths, seqNo, businessType, h5CatalogType, serverParentPath, businessRootSid,
                       upSrvFilePath, 0, sessionId);
}

int ICloudDiskBase::mountUpload(const QString& psid, const QVector<QString>& paths, QVector<QString>& outPaths,
                                const QString& seqNo, int businessType, int h5CatalogType,
                                const QString& serverParentPath, const QString& businessRootSid,
                                const QString& upSrvFilePath, int isOfficeFile, const QString& sessionId) {
    const auto session = sessionOf(getCurrentAccount(), drive());
    if (!session) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << " psid = " << psid << "| paths = " << paths << "| accountId was got failure.";
        return 1;
    }
    const mounted::Walk walk = walkMounted(Direction::Up);
    const int queued = drive().book().topSums(session->userId, Direction::Up).limited;
    if (const int code = upload::refuseAboveLimit(paths, queued, pages::Dialect::Disk, Links::Followed)) return code;

    driveQueues().setUploadStopped(false);
    int failure = 0, loss = 0;  // the latter no list would show
    bool isAnyAdmitted = false;
    for (const QString& path : paths) {
        int code = task::StopRequested;
        if (!session->isOver && !driveQueues().isUploadStopped())
            code = mountUploadCreateDirEx(-1, {}, psid, path, outPaths, seqNo, businessType, h5CatalogType,
                                          serverParentPath, businessRootSid, upSrvFilePath, isOfficeFile, sessionId,
                                          &walk);
        if (session->isOver && code == task::StopRequested) NotifyUploadResult({}, path, code, {});
        if (code == task::SpaceIsGone) return code;
        isAnyAdmitted = isAnyAdmitted || code == 0;
        if (code == 0) continue;
        failure = code;
        if (code == task::DiskFull || code == task::StopRequested) loss = code;
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << " psid = " << psid << "| path = " << path << "| uploadCreateDir return failure, err = " << code;
        if (code == task::TooDeep || code == task::TooDeepInSpace) pushTransferListError(task::TooDeep, 0, 0);
    }
    if (!outPaths.isEmpty() || !isAnyAdmitted) return failure ? failure : 1;
    h5PushTransferCount();
    return loss;
}

// The task of a file or folder, and then all below it, on the caller's thread.
int ICloudDiskBase::mountUploadCreateDirEx(int pid, QString plsid, QString psid, const QString& localPath,
                                           QVector<QString>&, const QString& seqNo, int businessType, int h5CatalogType,
                                           const QString& serverParentPath, const QString& businessRootSid,
                                           const QString& upSrvFilePath, int isOfficeFile, const QString& sessionId,
                                           const mounted::Walk* request) {
    const mounted::Walk walk = request ? *request : walkMounted(Direction::Up);
    const QString path = localPath.size() > 1 && localPath.endsWith('/') ? localPath.chopped(1) : localPath;
    if (path.isEmpty()) return 1;
    upload::Code failure = upload::whyUnreadable(path);
    const auto make = [&] {
        return drive().makeUploadNode(pid, plsid, path, psid, businessType, seqNo, serverParentPath, businessRootSid,
                                      upSrvFilePath, false, {}, failure);
    };
    FilePtr task = make();
    if (!task) {  // it has gone just now
        failure = upload::Unreadable;
        task = make();
    }
    upload::setOrigin(*task, {h5CatalogType, sessionId, isOfficeFile});
    task->setupSrvFilePath(upSrvFilePath);  // a folder's files inherit it
    qint64 code = 0;
    const auto isOnItsWay = [&](const FilePtr& known) { return known && mounted::goOnWithKnown(known, walk, code); };
    const auto sameWay = [&task] { return drive().book().uploadsOf(task->getlocalPath()); };
    const QVector<int> older = idsOf(sameWay());
    if (!failure && isOnItsWay(uploadLike(drive(), *task))) return int(code);
    stopFormer(drive(), *task);
    drive().addNodetoDB({task}, walk.era);
    if (task->id == -1) return int(task::DiskFull);
    // Somebody may have asked for it at the same moment; a folder, or all of it, may even be there by now.
    for (const FilePtr& other : sameWay()) {
        const bool isFirst = other->id < task->id && !older.contains(other->id);
        const bool isStopped = task::state(other->status) == task::State::Stopped;
        if (failure || !isFirst || isStopped || !same::isSameRequest(*other, *task)) continue;
        drive().deleteDB(task->id);
        mounted::goOnWithKnown(other, walk, code);
        return int(code);
    }
    if (!drive().at(task->getlsid()))  // maybe somebody has asked for it at the same moment
        return isOnItsWay(drive().book().onItsWay(*task)) ? int(code) : int(task::StopRequested);
    walk.added({task});
    if (failure) return REFUSED(failure) << " psid = " << psid << "| path = " << path << "| type of file is nuknow. ";
    const auto folder = task.dynamicCast<CloudFolder>();
    return folder ? int(mounted::goThrough(folder, walk)) : 0;
}

mounted::Walk ICloudDiskBase::walkMounted(const mounted::SinceNow& clicks) {
    const Sessions::Held session = diskSessions().hold();
    return {drive().book().era(clicks.direction),
            [this, clicks](const QVector<FilePtr>& tasks) {
                clicks.direction == Direction::Up ? rememberUploads(tasks) : rememberDownloads(tasks);
                if (clicks.isAllPaused()) {
                    mounted::pauseFiles(tasks);
                    if (!clicks.isAllPaused()) drive().book().start(lsidsOf(tasks));  // the next click came in between
                }
                ensureMountTaskProcessStarted();
                drive().book().call(lsidsOf(tasks));
            },
            session};
}

// ---- downloads ----

int ICloudDiskBase::mountDownloadEx(const QVector<CloudH5DownloadRequest>& requests, int accId, const QString& localDir,
                                    const QString& seqNo) {
    const auto session = sessionOf(accId, drive());
    if (requests.isEmpty() || localDir.isEmpty() || !session)
        return REFUSED(1) << " request = " << requests.size() << ", accId = " << accId << ", dir = " << localDir
                          << ", parameter is error. ";
    const mounted::Walk walk = walkMounted(Direction::Down);
    driveQueues().setDownloadStopped(false);
    forgetDownloadsThatEnded();
    QVector<FilePtr> tasks;
    for (CloudH5DownloadRequest request : requests) genMountDownNode(request, accId, -1, {}, tasks, seqNo);
    chooseForDownloads(localDir);
    download::Owners names = download::ownersUnderWay(drive().book(), tasks, localDir);
    drive().beginRequest(seqNo);
    int failure = 0;
    bool isWhole = true;
    for (const FilePtr& task : qAsConst(tasks)) {
        const auto folder = task.dynamicCast<CloudFolder>();
        qint64 result = 0;
        const auto isOnItsWay = [&] {
            const FilePtr known = folder ? download::folderLike(drive(), *folder, localDir) : nullptr;
            if (!known || !mounted::goOnWithKnown(known, walk, result)) return false;
            folder->id = known->id.loadAcquire();
            return true;
        };
        if (session->isOver) {
            result = task::StopRequested;
        } else if (!isOnItsWay()) {
            if (folder)
                download::chooseFolderName(*folder, localDir, names);
            else
                download::chooseFileName(*task.staticCast<CloudFile>(), localDir, names);
            result = folder ? mountAddDownloadFolder(folder, localDir, localDir, &walk)
                            : mountDoAddDownloadBase(task, localDir, localDir, 0, &walk);
            if (folder && result == task::StopRequested) isOnItsWay();  // somebody has asked for it at the same moment
        }
        const int code = int(result);
        if (!failure || (session->isOver && code)) failure = code;
        if (session->isOver && code == task::StopRequested)
            NotifyDownloadResult(task->getsid(), localDir + '/' + safeLocalName(task->getname()), code, {});
        if (code && task->id == -1) isWhole = false;  // no list shows it
        if (code != mounted::TooManyDownloads) continue;
        pushTransferListError(code, 0, 0);
        break;
    }
    drive().endRequest(seqNo, isWhole);
    TaskMountProcessThread::tellOfBatch(seqNo);
    refreshLists();
    return failure;
}

int ICloudDiskBase::genMountDownNode(CloudH5DownloadRequest& request, int accId, int pid, const QString&,
                                     QVector<FilePtr>& out, const QString& seqNo) {
    const FilePtr task = download::nodeOf(request, accId, pid);
    if (!task) return 0;
    if (task->nodeType == NodeFolder && request.size > 0) {
        task->size = request.size;
        task->fixedTotalSize = request.size;
    }
    task->setseqNo(seqNo);
    out.append(task);
    return 0;
}

int ICloudDiskBase::mountDoAddDownloadBase(FilePtr node, const QString& localDir, const QString&, int openMode,
                                           const mounted::Walk* request) {
    const mounted::Walk walk = request ? *request : walkMounted(Direction::Down);
    const auto file = node.dynamicCast<CloudFile>();
    if (!file || localDir.isEmpty())
        return REFUSED(1) << (file ? " local dir is empty." : " parameter inputed is error.");
    if (mounted::haveTooManyDownloads())
        return REFUSED(mounted::TooManyDownloads) << " sid = " << file->getsid() << ", name = " << file->getname()
                                                  << " number downloaded is bigger than " << limits::MostTransfers;
    if (!request && openMode) CXDir::mkpath(localDir);
    if (!request && !openMode) chooseForDownloads(localDir);
    file->openMode = openMode == 1 || openMode == 2 ? openMode : 0;
    if (openLocalExistFile(file, localDir + '/' + safeLocalName(file->getname())) == 0) return 0;
    if (file->openMode == 0 && file->getlocalStamp().isEmpty()) download::mayReplaceNow(localDir, *file);
    download::sendTo(localDir, *file);
    const auto isOnItsWay = [&] {
        const FilePtr known = download::askAgain(drive(), *file);
        if (!known || !drive().isInDowning(file)) return false;  // which gives it that task's id
        startMounted({file->id});
        return true;
    };
    if (isOnItsWay()) return 0;
    file->status = STATUS_DOWN_WAIT;
    file->currentSize = 0;
    if (drive().add(file, false, walk.era) != 0) {
        if (isOnItsWay()) return 0;  // somebody has asked for it at the same moment
        return int(file->id == -1 ? task::DiskFull : task::StopRequested);
    }
    walk.added({file});
    h5PushTransferCount();
    return 0;
}

int ICloudDiskBase::mountAddDownloadFolder(QSharedPointer<CloudFolder> folder, const QString& localDir, const QString&,
                                           const mounted::Walk* request) {
    if (!folder) return REFUSED(1) << " parameter inputed is error.";
    if (!request) chooseForDownloads(localDir);
    if (folder->getlocalPath().isEmpty()) folder->setlocalPath(localDir + '/' + safeLocalName(folder->getname()));
    const mounted::Walk walk = request ? *request : walkMounted(Direction::Down);
    folder->settaskStartTime(QDateTime::currentDateTimeUtc());
    folder->status = STATUS_DOWN_WAIT;
    if (drive().add(folder, false, walk.era) != 0) return int(folder->id == -1 ? task::DiskFull : task::StopRequested);
    walk.added({folder});
    const qint64 code = mounted::goThrough(folder, walk);
    refreshLists();
    return int(code);
}

// A request that still makes tasks of a folder keeps it; it comes again with the next login or start.
void ICloudDiskBase::goThroughMountedFolders() {
    if (drive().unwalkedFolders().isEmpty()) return;
    m_transThreadPool.enqueue(
        [this, uploads = mounted::SinceNow(Direction::Up), downloads = mounted::SinceNow(Direction::Down)] {
            mounted::goThroughRest(walkMounted(uploads), walkMounted(downloads));
        });
}

int ICloudDiskBase::mountOpenFileById(int userId, CloudH5DownloadRequest& request) {
    if (userId == -1) return REFUSED(1) << " parameter is error. id is invalid";
    QVector<FilePtr> tasks;
    genDownNode(request, userId, -1, {}, tasks);
    const QString folder = CloudDiskManager::instance()->defaultFileStorageDir();
    if (folder.isEmpty())
        return REFUSED(1) << "  name = " << request.name << ", storage folder get failure, path is empty";
    driveQueues().setDownloadStopped(false);
    for (const FilePtr& task : qAsConst(tasks)) {
        if (!task.dynamicCast<CloudFile>()) continue;
        const int code = mountDoAddDownloadBase(task, folder, folder, request.openMode);
        if (!code) continue;
        CLOUD_LOG(level::critical) << ", doAddDownloadBase return failure, err = " << code
                                   << "  name = " << request.name << ", path = " << folder;
        return code;
    }
    return 0;
}

// ---- queues ----

void ICloudDiskBase::mountAddToUploadQueue(const QVector<int>& ids) {
    if (ids.isEmpty()) return;
    ensureMountTaskProcessStarted();
    drive().book().start(drive().keysOf(ids));
}
void ICloudDiskBase::mountAddToUploadQueue(const QVector<FilePtr>& tasks) {
    QVector<int> ids;
    for (const FilePtr& task : tasks) {
        if (!task) continue;
        if (task->id != -1)
            ids.append(task->id);
        else
            CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
                << " failed, id = -1, file = " << task->getname() << "| path = " << task->getlocalPath();
    }
    mountAddToUploadQueue(ids);
}
bool ICloudDiskBase::mountIsUploading(int id) { return driveQueues().containsTask(id); }
bool ICloudDiskBase::mountIsDownloading(int id) { return driveQueues().containsDownloadTask(id); }

int ICloudDiskBase::mountDeleteUploadTask(const QVector<int>& ids) {
    if (ids.isEmpty()) return 0;
    AsynOp::run([ids] {
        QVector<int> deleted;
        for (int id : ids) {
            if (const qint64 code = CloudMountPDSManager::instance()->deleteUploadTask(id, true, false))
                CLOUD_LOG(level::critical) << " Task uploaded deleted failure, err = " << code;
            else if (drive().getCloudFileById(id))
                deleted.append(id);
        }
        drive().deleteDB(deleted);
        refreshLists();
    });
    return 0;
}

// ---- news ----

int ICloudDiskBase::pushH5MountLoadCurrentPage(int id) {
    const FilePtr task = drive().at(id);
    if (!task || task->getpsid().isEmpty()) return 1;
    m_news->listingChanges(task->accountId, task->getpsid());
    return 0;
}
int ICloudDiskBase::pushH5MountToastCurrentPage(int toast) {
    ExecNotify(NotifyGeneral, EventToast, &toast);
    return 0;
}
