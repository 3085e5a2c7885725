// Uploads and downloads of the mounted drive, with the scans of their folders.
#include "../pages/messages.h"
#include "../pages/pagenews.h"
#include "../requests/commandtasks.h"
#include "../requests/downloadtasks.h"
#include "../requests/folderscan.h"
#include "../requests/session.h"
#include "../requests/uploadadmission.h"
#include "base/async/asynop.h"
#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/limits.h"
#include "base/refused.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "disk/clouddiskmanager.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountpdsmanager.h"
#include "mount/drive.h"
#include "mount/mounttaskqueuemanager.h"
#include "mount/taskmountprocessthread.h"
#include "net/patience.h"
#include "schedule/transfernotices.h"
#include "transfer/targetfolder.h"
#include "transferbatch.h"

static MountTaskQueueManager& driveQueues() { return *MountTaskQueueManager::instance(); }

// Returns whether the code means that a requested file, or something in a requested folder, has got no task. No list
// shows that, so the request has to return the code.
static bool isLoss(int code) { return code == task::DiskFull || code == task::StopRequested; }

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
    const Era era = drive().book().era(Direction::Up);
    const int queued = drive().book().topSums(session->userId, Direction::Up).limited;
    if (const int code = upload::refuseAboveLimit(paths, queued, pages::Dialect::Disk, Links::Followed)) return code;

    driveQueues().setUploadStopped(false);
    QVector<int> codes(paths.size(), task::StopRequested);
    QVector<TaskScanPtr> scans(paths.size());
    for (int i = 0; i < paths.size(); i++) {
        // If a logout has failed meanwhile, the queue is stopped. The tasks are still added, and wait until the next
        // start, request or login.
        if (!session->isOver && drive().book().era(Direction::Up) == era)
            codes[i] = mountUploadCreateDirEx(-1, {}, psid, paths[i], outPaths, seqNo, businessType, h5CatalogType,
                                              serverParentPath, businessRootSid, upSrvFilePath, isOfficeFile, sessionId,
                                              era, &scans[i]);
        if (session->isOver && codes[i] == task::StopRequested) NotifyUploadResult({}, paths[i], codes[i], {});
    }
    // The scans may take minutes. They begin when all tasks have rows, so that a killed process loses none.
    for (int i = 0; i < paths.size(); i++)
        if (scans[i]) codes[i] = int(scanForRequest(scans[i]));

    int failure = 0, loss = 0;
    bool isAnyAdmitted = false;
    for (int i = 0; i < paths.size(); i++) {
        const int code = codes[i];
        if (code == task::SpaceIsGone) return code;
        isAnyAdmitted = isAnyAdmitted || code == 0;
        if (code == 0) continue;
        failure = code;
        if (isLoss(code)) loss = code;
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << " psid = " << psid << "| path = " << paths[i] << "| uploadCreateDir return failure, err = " << code;
        if (code == task::TooDeep || code == task::TooDeepInSpace) pushTransferListError(task::TooDeep, 0, 0);
    }
    if (!outPaths.isEmpty() || !isAnyAdmitted) return failure ? failure : 1;
    h5PushTransferCount();
    return loss;
}

// Adds the upload task of a file or folder, and queues it if the path can be read. A folder is then also scanned, on
// this thread. With `scan`, the caller gets the scan instead and carries it out later.
int ICloudDiskBase::mountUploadCreateDirEx(int pid, QString plsid, QString psid, const QString& localPath,
                                           QVector<QString>&, const QString& seqNo, int businessType, int h5CatalogType,
                                           const QString& serverParentPath, const QString& businessRootSid,
                                           const QString& upSrvFilePath, int isOfficeFile, const QString& sessionId,
                                           Era era, TaskScanPtr* scan) {
    const Sessions::Held session = diskSessions().hold();
    if (!era.number) era = drive().book().era(Direction::Up);
    const QString path = localPath.size() > 1 && localPath.endsWith('/') ? localPath.chopped(1) : localPath;
    if (path.isEmpty()) return 1;
    upload::Code failure = upload::whyUnreadable(path);
    const auto make = [&] {
        return drive().makeUploadNode(pid, plsid, path, psid, businessType, seqNo, serverParentPath, businessRootSid,
                                      upSrvFilePath, false, {}, failure);
    };
    FilePtr task = make();
    if (!task) {  // the file has just disappeared; it gets a task that has failed
        failure = upload::Unreadable;
        task = make();
    }
    upload::setOrigin(*task, {h5CatalogType, sessionId, isOfficeFile});
    task->setupSrvFilePath(upSrvFilePath);  // a folder's files inherit it
    qint64 code = 0;
    const auto isOnItsWay = [&] {
        same::FolderNames names;
        const FilePtr known = uploadLike(drive(), *task, names);
        return known && goOnWithMounted(known, code, scan);
    };
    if (!failure && isOnItsWay()) return int(code);
    stopFormer(drive(), *task);
    drive().addNodetoDB({task}, era);
    if (task->id == -1) return int(task::DiskFull);
    if (!drive().at(task->getlsid()))  // refused, perhaps because another request has just added the same upload
        return isOnItsWay() ? int(code) : int(task::StopRequested);
    rememberUploads({task});
    if (failure) return REFUSED(failure) << " psid = " << psid << "| path = " << path << "| type of file is nuknow. ";
    return int(beginMounted(task, scan));
}

// ---- downloads ----

int ICloudDiskBase::mountDownloadEx(const QVector<CloudH5DownloadRequest>& requests, int accId, const QString& localDir,
                                    const QString& seqNo) {
    const auto session = sessionOf(accId, drive());
    if (requests.isEmpty() || localDir.isEmpty() || !session)
        return REFUSED(1) << " request = " << requests.size() << ", accId = " << accId << ", dir = " << localDir
                          << ", parameter is error. ";
    const Era era = drive().book().era(Direction::Down);
    driveQueues().setDownloadStopped(false);
    forgetDownloadsThatEnded();
    QVector<FilePtr> tasks;
    for (CloudH5DownloadRequest request : requests) genMountDownNode(request, session->userId, -1, {}, tasks, seqNo);
    chooseForDownloads(localDir);
    download::Owners names = download::ownersUnderWay(drive().book(), tasks, localDir);
    drive().beginRequest(seqNo);
    int loss = 0;
    bool isWhole = true;
    QVector<TaskScanPtr> scans;
    for (const FilePtr& task : qAsConst(tasks)) {
        const QString target = download::knownFolder(drive().book(), *task, localDir, names.folders);
        const auto folder = task.dynamicCast<CloudFolder>();
        qint64 result = 0;
        TaskScanPtr scan;
        const auto isOnItsWay = [&] {
            const FilePtr known = folder ? download::folderOnItsWay(drive().book(), *folder, target) : nullptr;
            if (!known || !goOnWithMounted(known, result, &scan)) return false;
            folder->id = known->id.loadAcquire();
            return true;
        };
        if (session->isOver) {
            result = task::StopRequested;
        } else if (!isOnItsWay()) {
            if (folder)
                download::chooseFolderName(folder, target, names);
            else
                download::chooseFileName(*task.staticCast<CloudFile>(), target, names);
            result = folder ? mountAddDownloadFolder(folder, target, target, era, &scan)
                            : mountDoAddDownloadBase(task, target, target, 0, era);
            // Another request may have just added the same folder. Then that task goes on.
            if (folder && result == task::StopRequested) isOnItsWay();
        }
        if (scan) scans.append(scan);
        const int code = int(result);
        if (isLoss(code)) loss = code;
        if (session->isOver && code == task::StopRequested)
            NotifyDownloadResult(task->getsid(), localDir + '/' + safeLocalName(task->getname()), code, {});
        if (code && task->id == -1) isWhole = false;         // no task was added: the batch has failed in part
        if (code != download::ListFull || folder) continue;  // a folder shows this error in its row of the list
        pushTransferListError(code, 0, 0);
        break;
    }
    // The scans begin when all tasks have rows, so that a killed process loses none. If the service can't be reached
    // for one folder, the later scans fail at once. Otherwise each would wait for a time-out.
    qint64 outOfReach = 0;
    for (const TaskScanPtr& scan : qAsConst(scans)) {
        const qint64 code = scanForRequest(scan, outOfReach);
        if (isLoss(int(code))) loss = int(code);
        if (task::isUnreachable(code)) outOfReach = code;
    }
    drive().endRequest(seqNo, isWhole);
    TaskMountProcessThread::tellOfBatch(seqNo);
    pages::resetLists();
    return loss;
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
                                           Era era) {
    const Sessions::Held session = diskSessions().hold();
    const bool isByItself = !era.number;  // mountDownloadEx() passes an era, and has prepared the local folder
    if (isByItself) era = drive().book().era(Direction::Down);
    const auto file = node.dynamicCast<CloudFile>();
    if (!file || localDir.isEmpty())
        return REFUSED(1) << (file ? " local dir is empty." : " parameter inputed is error.");
    if (drive().downloadNumber() > limits::MostTransfers)
        return REFUSED(download::ListFull) << " sid = " << file->getsid() << ", name = " << file->getname()
                                           << " number downloaded is bigger than " << limits::MostTransfers;
    if (isByItself && openMode && !isWithoutItsDisk(localDir)) CXDir::mkpath(localDir);
    if (isByItself && !openMode) chooseForDownloads(localDir);
    file->openMode = openMode == 1 || openMode == 2 ? openMode : 0;
    if (openLocalExistFile(*file, localDir)) return 0;
    if (file->openMode == 0 && !same::isTargetNoted(*file)) download::allowReplacing(localDir, *file);
    download::sendTo(localDir, *file);
    const auto isOnItsWay = [&] {
        const FilePtr known = download::askAgain(drive(), *file);
        if (!known || !drive().isInDowning(file)) return false;
        startMounted({file->id});  // isInDowning() has copied the known task's id into *file
        return true;
    };
    if (isOnItsWay()) return 0;
    file->status = STATUS_DOWN_WAIT;
    file->currentSize = 0;
    if (drive().add(file, false, era) != 0) {
        if (isOnItsWay()) return 0;  // another request has just added the same file
        return int(file->id == -1 ? task::DiskFull : task::StopRequested);
    }
    rememberDownloads({file});
    beginMounted(file);
    h5PushTransferCount();
    return 0;
}

int ICloudDiskBase::mountAddDownloadFolder(QSharedPointer<CloudFolder> folder, const QString& localDir, const QString&,
                                           Era era, TaskScanPtr* scan) {
    if (!folder) return REFUSED(1) << " parameter inputed is error.";
    const Sessions::Held session = diskSessions().hold();
    if (!era.number) {
        era = drive().book().era(Direction::Down);
        chooseForDownloads(localDir);
    }
    if (folder->getlocalPath().isEmpty()) folder->setlocalPath(localDir + '/' + safeLocalName(folder->getname()));
    folder->settaskStartTime(QDateTime::currentDateTimeUtc());
    folder->status = STATUS_DOWN_WAIT;
    if (drive().add(folder, false, era) != 0) return int(folder->id == -1 ? task::DiskFull : task::StopRequested);
    return int(beginMounted(folder, scan));
}

// ---- scans of folders ----

// The thread that requests a folder also scans it, so that the request can return why something can't be transferred.
// It begins the scan before the task is queued, or a loop could begin it first.
qint64 ICloudDiskBase::beginMounted(const FilePtr& task, TaskScanPtr* scanOfCaller,
                                    const std::function<void()>& queueTask) {
    ensureMountTaskProcessStarted();
    const QString lsid = task->getlsid();
    const bool isFolder = task->nodeType == NodeFolder;
    const TaskScanPtr scan = isFolder ? drive().book().beginScan(lsid, true) : nullptr;
    // No scan could begin, for example because the folder is already being scanned. Another scan follows later.
    if (isFolder && !scan) drive().book().askScan(lsid);
    queueTask();
    if (scanOfCaller) *scanOfCaller = scan;
    return scan && !scanOfCaller ? scanForRequest(scan) : task::Ok;
}
qint64 ICloudDiskBase::beginMounted(const FilePtr& task, TaskScanPtr* scanOfCaller) {
    return beginMounted(task, scanOfCaller, [&task] { drive().book().queueWhenReady({task->getlsid()}); });
}

qint64 ICloudDiskBase::scanForRequest(const TaskScanPtr& scan, qint64 outOfReach) {
    const qint64 code = scanMounted(scan, outOfReach);
    if (code != task::ScanBrokenOff) return code;
    // After a logout the scan is repeated later, so this isn't a failure. After a stop it isn't repeated.
    const Sessions::Held session = diskSessions().hold();
    const bool isLeftToLogin = drive().book().isShut(Gate::Loading) || !session || session->isOver;
    const CloudFileBase& folder = *scan->folder();
    const bool isStopped = task::isOver(folder.status) || !(drive().book().era(directionOf(folder)) == scan->era());
    return isLeftToLogin || !isStopped ? task::Ok : task::StopRequested;
}

qint64 ICloudDiskBase::scanMounted(const TaskScanPtr& scan, qint64 outOfReach) {
    const auto folder = scan->folder().staticCast<CloudFolder>();
    const bool isUpload = directionOf(*folder) == Direction::Up;
    const auto found = [this, isUpload](const QVector<FilePtr>& tasks) {
        isUpload ? rememberUploads(tasks) : rememberDownloads(tasks);
    };
    const ScanRules rules{drive(), *CloudMountPDSManager::instance(), Links::Followed, true, found};
    // If the scan is revoked, this breaks off requests that only ask the service for something, such as listings. So a
    // logout needn't wait for them.
    const Patience patience([&scan] { return scan->isRevoked(); }, Patience::Harmless, 1);
    qint64 code = outOfReach ? outOfReach : task::codeOf([&] {
        return isUpload ? scanUpload(rules, folder, scan) : scanDownload(rules, folder, scan);
    });
    if (code == task::Ok && !drive().rows().flush()) code = task::DiskFull;
    if (code != task::Ok && scan->isRevoked()) code = task::ScanBrokenOff;
    drive().book().endScan(scan, code);
    pages::resetLists();
    if (!isUpload) TaskMountProcessThread::tellOfBatch(folder->getseqNo());
    if (code != task::Ok && code != task::ScanBrokenOff) tellFailedFolder(folder, code);
    return code;
}

// Worker loops call this for queued scans, for example after a login or a start.
void ICloudDiskBase::scanMounted(const QString& lsid) {
    const TaskScanPtr scan = drive().book().beginScan(lsid);
    if (!scan) return;
    drive().goOnWithBatch(scan->folder()->getseqNo());  // so that the host is told again when the batch has ended
    scanMounted(scan);
}

bool ICloudDiskBase::goOnWithMounted(const FilePtr& known, qint64& code, TaskScanPtr* scanOfCaller) {
    const auto allOfIt = [&known] { return commands::withAllBelow({known}, drive().book()); };
    const auto isMoving = [](const FilePtr& task) {
        return task->nodeType == NodeFile && !task::isOver(task->status) &&
               task::state(task->status) != task::State::Held;
    };
    const QVector<FilePtr> moving = filtered(allOfIt(), isMoving);
    if (known->nodeType == NodeFolder && !prepareRescan(drive(), known)) return false;
    // Files may have changed while they were being uploaded, which a worker can miss. So these are checked once more
    // before they count as finished.
    if (directionOf(*known) == Direction::Up) drive().book().transferAgain(lsidsOf(moving));
    code = beginMounted(known, scanOfCaller, [&] {
        const auto hasFailed = [](const FilePtr& task) { return task->error && !task::isOver(task->status); };
        // If files in the folder are still on their way, only failed tasks start again, and what the user has paused
        // stays paused. If nothing is on its way, or the folder itself was paused or has failed, everything starts.
        const bool isHeld = task::state(drive().book().rowStatus(*known)) == task::State::Held;
        const bool isWhole = isHeld || moving.isEmpty();
        const QVector<FilePtr> meant = isWhole ? QVector<FilePtr>{known} : filtered(allOfIt(), hasFailed);
        drive().book().start(lsidsOf(meant));
    });
    return true;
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
        pages::resetLists();
    });
    return 0;
}

// ---- news ----

int ICloudDiskBase::pushH5MountLoadCurrentPage(int id) {
    const FilePtr task = drive().at(id);
    if (!task || task->getpsid().isEmpty()) return 1;
    m_news->listingWillChange(task->accountId, task->getpsid());
    return 0;
}
int ICloudDiskBase::pushH5MountToastCurrentPage(int toast) {
    ExecNotify(NotifyGeneral, EventToast, &toast);
    return 0;
}
