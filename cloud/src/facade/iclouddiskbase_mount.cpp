#include <QDir>
#include <QFileInfo>

#include "account/accountmanager.h"
#include "base/async/asynop.h"
#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "disk/clouddiskmanager.h"
#include "downloadtasks.h"
#include "facade/iclouddiskbase.h"
#include "facade/mountports.h"
#include "pages/pagenews.h"
#include "schedule/taskqueuemanager.h"
#include "uploadadmission.h"

using FilePtr = QSharedPointer<CloudFileBase>;

namespace {

constexpr int MostDownloads = 50000;
enum Code { TooManyDownloads = 500, TooDeep = 200000650, TooDeepAtService = 1909011536, EndsRequest = 1909011543 };

MountCache& drive() { return MountCache::current(); }
MountQueues& driveQueues() { return MountQueues::current(); }

void refreshLists() {
    ResetListUI(41, 7);
    RefreshCloudFolderUI();
}

int queuedUploads(int accountId) {
    int files = 0;
    for (int id : drive().uploadList(accountId, false, true))
        if (const FilePtr task = drive().at(id)) files += task->nodeType == NodeFile;
    return files;
}

// A link that leads back to a folder above it would be walked for ever.
bool leadsBack(const QFileInfo& folder) {
    if (!folder.isSymLink()) return false;
    const QString target = folder.canonicalFilePath();
    for (QString above = folder.path();; above = QFileInfo(above).path()) {
        if (QFileInfo(above).canonicalFilePath() == target) return true;
        if (above == QFileInfo(above).path()) return false;
    }
}

}  // namespace

// ---- uploads ----

int ICloudDiskBase::h5MountUploadEx(const QString& psid, int accId, const QVector<QString>& paths,
                                    QVector<QString>& outPaths, int businessType, int h5CatalogType,
                                    const QString& serverParentPath, const QString& businessRootSid, int,
                                    const QString& seqNo, const QString& upSrvFilePath, const QString& sessionId) {
    forgetUploadsThatEnded();
    drive().setSeqNo(seqNo);
    const QString target = psid.isEmpty() ? h5CurrentDirId() : psid;
    if (psid.isEmpty())
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << " i_psid is empty, m_h5currentDirId = " << target << "| accId = " << accId
            << "| paths.size = " << paths.size() << "| businessType = " << businessType;
    if (target.isEmpty() || accId == -1 || paths.isEmpty()) {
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
    const int accountId = drive().accountId();
    if (accountId == -1) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << " psid = " << psid << "| paths = " << paths << "| accountId was got failure.";
        return 1;
    }
    const int limit = AccountManager::instance()->getUserVipLevel() == 3 ? 100000 : 50000;
    const int queued = queuedUploads(accountId);
    int count = 0;
    for (const QString& path : paths) {
        const bool isTooMuchAlone = checkLimit(path, count, limit);
        if (!isTooMuchAlone && count + queued <= limit) continue;
        const int code = isTooMuchAlone ? upload::TooManyFiles : upload::TooManyTasks;
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << "| path = " << path << (isTooMuchAlone ? "| single upload num limit = " : "| upload list limit ")
            << limit << "| pathCount = " << count << "| uplaodListCount = " << queued;
        pushTransferListError(code, queued, count);
        return code;
    }

    driveQueues().setUploadStopped(false);
    int failure = 0;
    bool isAnyAdmitted = false;
    for (const QString& path : paths) {
        if (driveQueues().isUploadStopped()) break;
        const int code = mountUploadCreateDirEx(-1, {}, psid, path, outPaths, seqNo, businessType, h5CatalogType,
                                                serverParentPath, businessRootSid, upSrvFilePath, isOfficeFile, sessionId);
        if (code == EndsRequest) return code;
        isAnyAdmitted = isAnyAdmitted || code == 0;
        if (code == 0) continue;
        failure = code;
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << " psid = " << psid << "| path = " << path << "| uploadCreateDir return failure, err = " << code;
        if (code == TooDeep || code == TooDeepAtService) pushTransferListError(TooDeep, 0, 0);
    }
    if (!outPaths.isEmpty() || !isAnyAdmitted) return failure ? failure : 1;
    h5PushTransferCount();
    return 0;
}

// A folder and all below it, on the caller's thread: the folder's own task first, then its files, then its folders.
// Records are complete before their rows are written. The first failure is the result; the rest goes on.
int ICloudDiskBase::mountUploadCreateDirEx(int pid, QString plsid, QString psid, const QString& localPath,
                                           QVector<QString>& results, const QString& seqNo, int businessType,
                                           int h5CatalogType, const QString& serverParentPath,
                                           const QString& businessRootSid, const QString& upSrvFilePath,
                                           int isOfficeFile, const QString& sessionId) {
    if (localPath.isEmpty()) return 1;
    const QString path = localPath.size() > 1 && localPath.endsWith('/') ? localPath.chopped(1) : localPath;
    const QFileInfo info(path);
    if (!info.isFile() && !info.isDir()) {
        CLOUD_LOG(level::critical) << " psid = " << psid << "| path = " << path << "| name = " << info.fileName()
                                   << "| type of file is nuknow. ";
        return 1;
    }
    const auto make = [&](int parent, const QString& parentLsid, const QString& local, const QString& parentSid,
                          int office) {
        const FilePtr task = drive().makeUploadNode(parent, parentLsid, local, parentSid, businessType, seqNo,
                                                    serverParentPath, businessRootSid, upSrvFilePath, false);
        if (task) upload::setOrigin(*task, {h5CatalogType, sessionId, office});
        else CLOUD_LOG(level::critical) << " plsid = " << parentLsid << "| path = " << local
                                        << "| makeUploadNode return failure. ";
        return task;
    };

    const FilePtr task = make(pid, plsid, path, psid, isOfficeFile);
    if (!task) return 1;
    drive().addNodetoDB({task});
    if (task->id == -1) return 1;
    mountAddToUploadQueue(QVector<FilePtr>{task});
    if (!info.isDir()) {
        rememberUploads({task});
        return 0;
    }

    const int id = task->id;
    const QString lsid = task->getlsid();
    QVector<FilePtr> files;
    bool isStopped = false;
    CLOUD_LOG(level::critical) << "info=begin for file list";
    for (const QString& name : QDir(path).entryList(QDir::Files, QDir::Unsorted)) {
        isStopped = driveQueues().isUploadStopped();
        if (isStopped) break;
        if (const FilePtr file = make(id, lsid, path + '/' + name, {}, 0)) files.append(file);
    }
    CLOUD_LOG(level::critical) << "info=end for file list | indexFile=" << files.size();
    drive().addNodetoDB(files);  // also after a stop: the folder mustn't look complete without them
    if (isStopped) return 1;
    mountAddToUploadQueue(files);
    rememberUploads(files);
    if (!QFileInfo::exists(path)) {
        CLOUD_LOG(level::critical) << " psid = " << psid << "| path = " << path << "| dir is not exists. ";
        return 1;
    }
    int failure = 0;
    for (const QFileInfo& folder : QDir(path).entryInfoList(QDir::AllDirs | QDir::NoDotAndDotDot, QDir::Unsorted)) {
        if (driveQueues().isUploadStopped()) break;
        if (leadsBack(folder)) continue;
        const int code = mountUploadCreateDirEx(id, lsid, {}, path + '/' + folder.fileName(), results, seqNo,
                                                businessType, h5CatalogType, serverParentPath, businessRootSid,
                                                upSrvFilePath, 0, sessionId);
        if (!failure) failure = code;
    }
    return failure;
}

// ---- downloads ----

int ICloudDiskBase::mountDownloadEx(const QVector<CloudH5DownloadRequest>& requests, int accId, const QString& localDir,
                                    const QString& seqNo) {
    if (requests.isEmpty() || accId == -1 || localDir.isEmpty() || getCurrentAccount().isEmpty()) {
        CLOUD_LOG(level::critical) << " request = " << requests.size() << ", accId = " << accId << ", dir = " << localDir
                                   << ", parameter is error. ";
        return 1;
    }
    driveQueues().setDownloadStopped(false);
    forgetDownloadsThatEnded();
    QVector<FilePtr> tasks;
    for (CloudH5DownloadRequest request : requests) genMountDownNode(request, accId, -1, {}, tasks, seqNo);
    for (const FilePtr& task : qAsConst(tasks)) {
        const auto folder = task.dynamicCast<CloudFolder>();
        const int code = folder ? mountAddDownloadFolder(folder, localDir, localDir)
                                : mountDoAddDownloadBase(task, localDir, localDir, 0);
        if (code != TooManyDownloads) continue;
        pushTransferListError(code, 0, 0);
        break;
    }
    refreshLists();
    return 0;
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

int ICloudDiskBase::mountDoAddDownloadBase(FilePtr node, const QString& localDir, const QString&, int openMode) {
    const auto file = node.dynamicCast<CloudFile>();
    if (!file || localDir.isEmpty()) {
        CLOUD_LOG(level::critical) << (file ? " local dir is empty." : " parameter inputed is error.");
        return 1;
    }
    if (drive().downloadNumber() > MostDownloads) {
        CLOUD_LOG(level::critical) << " sid = " << file->getsid() << ", name = " << file->getname()
                                   << " number downloaded is bigger than " << MostDownloads;
        return TooManyDownloads;
    }
    file->openMode = openMode == 1 || openMode == 2 ? openMode : 0;
    if (openLocalExistFile(file, localDir + '/' + safeLocalName(file->getname())) == 0) return 0;
    file->setlocalPath(localDir + '/' + safeLocalName(file->getsid()) + ".CloudDownload");
    if (drive().isInDowning(file)) {  // which has given it that task's id
        if (file->status != STATUS_DOWN_PAUSE) return 1;
        if (drive().modify(file->id, CloudDiskDb::status, STATUS_DOWN_WAIT, true, true) == 0)
            mountAddToDownQueue({file->id});
        else CLOUD_LOG(level::critical) << " sid = " << file->getsid() << " modify status failure.";
        return 1;
    }
    file->status = STATUS_DOWN_WAIT;
    file->currentSize = 0;
    if (drive().add(file, false) != 0) return 1;
    rememberDownloads({file});
    mountAddToDownQueue({file->id});
    h5PushTransferCount();
    return 0;
}

int ICloudDiskBase::mountAddDownloadFolder(QSharedPointer<CloudFolder> folder, const QString& localDir, const QString&) {
    if (!folder) {
        CLOUD_LOG(level::critical) << " parameter inputed is error.";
        return 1;
    }
    const QString path = localDir + '/' + safeLocalName(folder->getname());
    folder->setlocalPath(path);
    if (drive().add(folder, false) != 0) return 1;
    mountAddToDownQueue({folder->id});
    QVector<FilePtr> children;
    if (const qint64 code = MountDisk::current().refreshDirInfo(folder->id, children)) {
        CLOUD_LOG(level::critical) << " psid = " << folder->getsid() << ", parentName = " << folder->getname()
                                   << ", err = " << code << ", directory refresh failure.";
        constexpr qint64 ListingStopped = 9152;
        if (code == ListingStopped) refreshLists();
        return 1;
    }
    QVector<QSharedPointer<CloudFolder>> folders;
    for (const FilePtr& child : qAsConst(children)) {
        if (driveQueues().isDownloadStopped()) break;
        child->setseqNo(folder->getseqNo());
        child->accountId = folder->accountId.loadAcquire();
        child->setSessionId(folder->getSessionId());
        child->pdsListing = folder->pdsListing.loadAcquire();
        child->operType = OperDownload;
        child->setlsid(newTaskLsid());
        if (const auto below = child.dynamicCast<CloudFolder>()) folders.append(below);
        else mountDoAddDownloadBase(child, path, path, 0);
    }
    for (const auto& below : qAsConst(folders)) {
        if (driveQueues().isDownloadStopped()) break;
        mountAddDownloadFolder(below, path, path);
    }
    refreshLists();
    return 0;
}

int ICloudDiskBase::mountOpenFileById(int userId, CloudH5DownloadRequest& request) {
    if (userId == -1) {
        CLOUD_LOG(level::critical) << " parameter is error. id is invalid";
        return 1;
    }
    QVector<FilePtr> tasks;
    genDownNode(request, userId, -1, {}, tasks);
    const QString folder = CloudDiskManager::instance()->defaultFileStorageDir();
    if (folder.isEmpty()) {
        CLOUD_LOG(level::critical) << "  name = " << request.name << ", storage folder get failure, path is empty";
        return 1;
    }
    for (const FilePtr& task : qAsConst(tasks)) {
        if (!task.dynamicCast<CloudFile>()) continue;
        const int code = mountDoAddDownloadBase(task, folder, folder, request.openMode);
        if (!code) continue;
        CLOUD_LOG(level::critical) << ", doAddDownloadBase return failure, err = " << code << "  name = " << request.name
                                   << ", path = " << folder;
        return code;
    }
    return 0;
}

// ---- queues ----

// Each kind of task on its queue; a file that stands there already is left alone.
static void queueMounted(const QVector<int>& ids, int status, bool (MountQueues::*isQueued)(int) const,
                         void (MountQueues::*pushFiles)(const QList<int>&), const std::function<void()>& startLoops) {
    QList<int> files, folders;
    for (int id : ids) {
        const FilePtr task = drive().at(id);
        if (!task || (task->nodeType == NodeFile && (driveQueues().*isQueued)(id))) continue;
        (task->nodeType == NodeFile ? files : folders).append(id);
    }
    if (files.isEmpty() && folders.isEmpty()) return;
    drive().modifyAll((folders + files).toVector(), CloudDiskDb::status, status);
    startLoops();
    if (!folders.isEmpty()) driveQueues().pushNonUpDownTasks(folders);
    if (!files.isEmpty()) (driveQueues().*pushFiles)(files);
}

void ICloudDiskBase::mountAddToUploadQueue(const QVector<int>& ids) {
    queueMounted(ids, STATUS_UP_WAIT, &MountQueues::containsTask, &MountQueues::pushUploadTasks,
                 [this] { ensureMountTaskProcessStarted(); });
}
void ICloudDiskBase::mountAddToDownQueue(const QVector<int>& ids) {
    queueMounted(ids, STATUS_DOWN_WAIT, &MountQueues::containsDownloadTask, &MountQueues::pushDownloadTasks,
                 [this] { ensureMountTaskProcessStarted(); });
}
void ICloudDiskBase::mountAddToUploadQueue(const QVector<FilePtr>& tasks) {
    QVector<int> ids;
    for (const FilePtr& task : tasks) {
        if (task->id != -1) ids.append(task->id);
        else CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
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
            if (const qint64 code = MountDisk::current().deleteUploadTask(id, true, false))
                CLOUD_LOG(level::critical) << " Task uploaded deleted failure, err = " << code;
            else if (drive().getCloudFileById(id)) deleted.append(id);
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
    m_news->listingChanged(task->accountId, task->getpsid());
    return 0;
}
int ICloudDiskBase::pushH5MountToastCurrentPage(int toast) {
    ExecNotify(NotifyGeneral, EventToast, &toast);
    return 0;
}
