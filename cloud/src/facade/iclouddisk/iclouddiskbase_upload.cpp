/*
 * Turns a host's request to upload local paths into tasks. h5UploadEx() checks the parameters and
 * calls upload(), which packs them into an UploadRequest, applies the file limit, drops paths that
 * are unreadable or already on their way, and posts a message if the target is a group. Only then
 * does it make the tasks, because they carry the message's id. They are stored before files go to
 * the upload queue and folders to the scan queue; uploadCreateDirEx() scans a folder. The
 * request's era, taken at the start, shows later steps whether a stop came in between.
 */
#include <QDir>
#include <QFileInfo>
#include <QScopeGuard>

#include "../pages/messages.h"
#include "../requests/commandtasks.h"
#include "../requests/folderscan.h"
#include "../requests/session.h"
#include "../requests/uploadadmission.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/uploadrecord.h"
#include "disk/clouddiskpdsmanager.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"
#include "net/businesstype.h"
#include "net/patience.h"
#include "net/spaces/groupdynamicpublish.h"
#include "schedule/queues.h"
#include "transferbatch.h"

// Filled once in upload(), by position, so a new member must be added there at the same place. Two
// steps change it afterwards: dropUselessPaths() shortens paths, and postToGroup() fills in
// dynamicId.
struct ICloudDiskBase::UploadRequest {
    QVector<QString> paths;
    QString psid;
    QString seqNo;
    int businessType;
    int h5CatalogType;
    QString businessRootSid;
    QString serverParentPath;
    QString upSrvFilePath;
    int uploadFlag;
    QString sessionId;
    int notifyFlag;
    QString dynamicId;
    QString content;
    int publishMode;
    Era era;  // ends with a "stop all" or a logout; then no more tasks are added for this request
};

namespace {

// With this mode the message to a group gets the kinds of the files and no target folder; see
// postToGroup().
enum PublishMode { PostWithKinds = 1 };

// Removes a slash at the end. Backslashes become slashes only on Windows; elsewhere they can be part of a name.
QString normalized(const QString& chosen) {
    const QString path = QDir::fromNativeSeparators(chosen);
    // The size check keeps the root "/" from becoming an empty path.
    return path.size() > 1 && path.endsWith('/') ? path.chopped(1) : path;
}

// Describes the wanted upload as a task, so that uploadLike() and onItsWay() can look for one like
// it. As a template it can take the nested UploadRequest without naming that type.
template <class Request>
FilePtr askedFor(const Request& request, const QString& path) {
    // QFileInfo finds no file name in a path that ends with a slash, so the path is normalized
    // first.
    const FilePtr asked = newUpload(QFileInfo(normalized(path)), cache().accountId());
    asked->setpsid(request.psid);
    asked->businessType = request.businessType;
    asked->setbusinessRootSid(request.businessRootSid);
    asked->notifyFlag = request.notifyFlag;
    return asked;
}

}  // namespace

// Returns 1 if a parameter is unusable, otherwise the result of upload(). The list `paths` is
// handed on by reference, so the caller sees which paths upload() has taken out.
int ICloudDiskBase::h5UploadEx(const QString& psid, int accId, QVector<QString>& paths, QVector<QString>& results,
                               int businessType, int h5CatalogType, const QString& reserved1,
                               const QString& businessRootSid, int, const QString& seqNo, const QString& upSrvFilePath,
                               const QString& sessionId, int notifyFlag, const QString& dynamicId,
                               const QString& content, int publishMode, const QString& serverParentPath) {
    CLOUD_LOG_PLAIN(level::info) << "start, seqNo = " << seqNo;
    // Begins a new speed measurement with the first request after an idle time. The lock in
    // forgetUploadsThatEnded() is released before this one is taken, so the two are not held
    // together here.
    if (forgetUploadsThatEnded()) {
        QMutexLocker lock(&m_addDownloadLock);
        restartSpeedStatistic();
    }

    // Without a target folder, the folder that h5CurrentDirId() returns is used. The log line at
    // critical level below records this case too, not just errors.
    const QString target = psid.isEmpty() ? h5CurrentDirId() : psid;
    const auto describe = [&](const char* end) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << (psid.isEmpty() ? " i_psid is empty, m_h5currentDirId = " : " psid = ") << target
            << "| accId = " << accId << "| paths.size = " << paths.size() << "| businessType = " << businessType << end;
    };
    const bool isTypeOfClients = businessType >= PersonalPds;  // these numbers select an API; such uploads would fail
    const auto session = sessionOf(accId, cache());
    if (target.isEmpty() || paths.isEmpty() || isTypeOfClients || !session) {
        describe("| parameter is error");
        return 1;
    }
    if (psid.isEmpty()) describe("");
    CLOUD_LOG_PLAIN(level::info) << "end, seqNo = " << seqNo;
    return upload(target, paths, results, seqNo, businessType, h5CatalogType, reserved1, businessRootSid, upSrvFilePath,
                  0, sessionId, notifyFlag, dynamicId, content, publishMode, serverParentPath);
}

// If no upload is unfinished, forgets the finished ones and returns true. Then the list's progress begins at 0 again.
bool ICloudDiskBase::forgetUploadsThatEnded() {
    // The mount cache has a book of its own, so both books and the queue must have nothing left to
    // upload.
    const bool isIdle = queues().isUploadQueueEmpty() && !cache().book().hasUnfinished(Direction::Up) &&
                        CloudMountCache::instance()->book().topSums(m_userId, Direction::Up).tasks == 0;
    if (!isIdle) return false;
    std::lock_guard<std::mutex> lock(m_uploadingTaskLock);
    m_uploadingTask->clear();
    return true;
}

// Returns the code of the first step that ends the request, or at the end the reason that
// removeUnstored() gives. In `paths`, the loop below takes out files whose upload already goes on
// or that got no task; folders stay in.
int ICloudDiskBase::upload(const QString& psid, QVector<QString>& paths, QVector<QString>& results,
                           const QString& seqNo, int businessType, int h5CatalogType, const QString&,
                           const QString& businessRootSid, const QString& upSrvFilePath, int uploadFlag,
                           const QString& sessionId, int notifyFlag, QString dynamicId, const QString& content,
                           int publishMode, const QString& serverParentPath) {
    cache().addUploadTaskSeqNo(seqNo);
    // Runs at each return below, so a refused request doesn't leave its seqNo in the cache.
    const auto leave = qScopeGuard([seqNo] { cache().removeUploadTaskSeqNo(seqNo); });
    const auto session = sessionOf(getCurrentAccount(), cache());
    // The era is taken before the files are counted and the group message is posted. If a stop
    // comes during these steps, the era of the book differs from this one, and the request adds
    // nothing more.
    UploadRequest request{paths,
                          upload::targetOf(psid, businessType, businessRootSid),
                          seqNo,
                          businessType,
                          h5CatalogType,
                          businessRootSid,
                          serverParentPath == "/" ? QString() : serverParentPath,
                          upSrvFilePath,
                          uploadFlag,
                          sessionId,
                          notifyFlag,
                          dynamicId,
                          content,
                          publishMode,
                          cache().book().era(Direction::Up)};
    if (!session) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << " psid = " << request.psid << "| paths = " << paths << "| accountId was got failure.";
        return 1;
    }
    // If the session is accepted, this also calls goOnInSafeBox() for earlier tasks. That happens
    // even if the limit refuses the new request below.
    commands::openSafeBox(session->account, businessType, sessionId);
    CLOUD_LOG_PLAIN(level::info) << "count limit start, paths = " << paths.size();
    const int active = cache().activeUploadFileCountForLimit(cache().accountId());
    // Refuses the request as a whole. No task has been made yet, so nothing has to be undone.
    if (const int code = upload::refuseAboveLimit(paths, active, pages::Dialect::Disk, Links::LeftOut)) return code;
    CLOUD_LOG_PLAIN(level::info) << "count limit end, paths = " << paths.size();
    const int refusal = dropUselessPaths(request);
    // The result is NoCode if all paths had an upload that goes on. If other paths are left,
    // refusal isn't returned, as dropUselessPaths() has already reported the failures.
    if (request.paths.isEmpty()) {
        paths.clear();
        return refusal;
    }

    // Comes after the returns above, so a request that has nothing to add doesn't lift an earlier
    // pause of all uploads.
    queues().setPauseUploadAll(false);
    queues().setClearUp(false);
    CLOUD_LOG_PLAIN(level::info) << "generate task start, paths = " << request.paths.size()
                                 << ",notifyFlag=" << notifyFlag;
    // Must come before makeUpload(), which copies dynamicId into each task. If posting fails, the
    // remaining paths have no tasks yet that would have to be removed.
    if (const int code = postToGroup(request)) {
        if (code == task::StopRequested && notifyFlag > 0)  // a login or logout has interrupted the request
            for (const QString& path : qAsConst(request.paths)) NotifyUploadResult({}, path, code, {});
        return code;
    }

    QVector<FilePtr> made, refused, files, folders;
    same::FolderNames names;
    for (const QString& path : qAsConst(request.paths)) {
        // While the message was posted to the group, another request may have sent the same file. makeUpload() would add
        // it again if the service is still confirming it.
        const FilePtr sent =
            businessType == GroupSpace ? uploadLike(cache(), *askedFor(request, path), names) : FilePtr();
        if (sent && goOnWith(sent, notifyFlag)) {
            if (sent->nodeType == NodeFile) paths.removeAll(path);
            continue;
        }
        const FilePtr task = makeUpload(request, path);
        if (!task) {
            // No task was made. Either the same upload has been added in the meantime and goes on,
            // or the era has ended and the path counts as refused. In other cases there is just
            // the log entry from makeUpload().
            const FilePtr asked = askedFor(request, path), known = cache().book().onItsWay(*asked);
            if (known)
                goOnWith(known, notifyFlag);  // another request has just added the same upload
            else if (!(cache().book().era(Direction::Up) == request.era))
                refused.append(asked);
            if (!QFileInfo(path).isDir()) paths.removeAll(path);
            continue;
        }
        stopFormer(cache(), *task);
        const bool isFolder = task->nodeType == NodeFolder;
        // A task whose name is too long stays in this list, so it is stored like the others. But
        // it gets into neither files nor folders, and so into no queue.
        made.append(task);
        if (!upload::refuse(cache(), task, isFolder ? upload::FolderNameTooLong : upload::FileNameTooLong))
            (isFolder ? folders : files).append(task);
    }
    // Stores all tasks together. A task whose id is still -1 afterwards has no row; the filters
    // below keep it out of the queues.
    cache().keepRequested(made);
    const int reason = commands::removeUnstored(made + refused, request.era);
    const auto hasRow = [](const FilePtr& task) { return task->id != -1; };
    files = filtered(files, hasRow);
    folders = filtered(folders, hasRow);
    // Tasks are remembered before they are queued, because a worker may take one as soon as it is
    // in the queue.
    rememberUploads(files);
    rememberUploads(folders);
    addToUploadQueue(files);
    // A folder isn't uploaded directly. It has to be scanned first for what is in it.
    for (const FilePtr& folder : qAsConst(folders)) queues().addScanTask(folder->getlsid());
    CLOUD_LOG_PLAIN(level::info) << "generate task end, paths = " << request.paths.size();

    if (!results.isEmpty()) return 1;
    h5PushTransferCount();
    return reason;
}

// ---- checks before an upload ----

bool ICloudDiskBase::checkLimit(const QString& localPath, int& count, int limit) {
    // Leaves out links, as upload() and uploadCreateDirEx() do, so that a check in advance counts
    // by the same rule. checkLimitNt() differs only in the type of the path and the name it passes
    // on.
    return upload::countFiles("checkLimit", localPath, count, limit, Links::LeftOut);
}
bool ICloudDiskBase::checkLimitNt(const std::wstring& localPath, int& count, int limit) {
    return upload::countFiles("checkLimitNt", QString::fromStdWString(localPath), count, limit, Links::LeftOut);
}

// Removes two kinds of paths from the request: those that can't be read, and those that have an unfinished upload,
// which goes on. The list shows the unreadable ones as failed. Returns the reason of the last unreadable path, or
// NoCode.
int ICloudDiskBase::dropUselessPaths(UploadRequest& request) {
    int refusal = upload::NoCode;
    bool onlyReadErrors = true;  // upload::Damaged; pages get no message about these
    QVector<QString> kept;
    QVector<FilePtr> failed;
    same::FolderNames names;
    for (const QString& path : qAsConst(request.paths)) {
        const QString local = normalized(path);
        // Looked up before the path is checked, because both branches need it: an unreadable path
        // with a known upload must not get a second task.
        const FilePtr known = uploadLike(cache(), *askedFor(request, path), names);
        if (const upload::Code problem = upload::whyUnreadable(local)) {
            CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
                << "skip no-permission/no-exist dir or file path = " << local;
            if (request.notifyFlag > 0) NotifyUploadResult({}, path, problem, {});
            refusal = problem;
            // Becomes false with the first other problem and stays so. If one path can't be found
            // and the next is Damaged, the function returns Damaged, but the pages still get their
            // message.
            onlyReadErrors = onlyReadErrors && problem == upload::Damaged;
            // This task exists just to show the failure. It is marked as failed before
            // keepRequested() stores it, and it goes into no queue.
            const FilePtr task = known ? FilePtr() : makeUpload(request, path);
            if (!task) continue;
            upload::fail(cache(), task, problem);
            rememberUploads({task});
            failed.append(task);
        } else if (known && goOnWith(known, request.notifyFlag)) {
            CLOUD_LOG_BAR(level::info, "CLOUD", "Upload")
                << "skip duplicate uploading task by m_uploadingTask, psid = " << request.psid
                << ", fileName = " << known->getname();
        } else {
            // Also reached if a similar upload is known but goOnWith() can't continue it. Then
            // upload() makes a new task.
            kept.append(path);
        }
    }
    request.paths = kept;
    if (refusal == upload::NoCode) return refusal;
    cache().keepRequested(failed);
    for (const FilePtr& task : qAsConst(failed))
        if (task->id == -1) cache().deleteCache(task->getlsid());  // it got no row: the local disk may be full
    h5PushTransferCount();
    // Sent once for the request, however many paths have failed.
    if (!onlyReadErrors) pushTransferListError(upload::Unreadable, 0, 0);
    return refusal;
}

// Announces an upload to a group by one message for all files of the request. The message's id (dynamicId) goes to the
// service with each file.
int ICloudDiskBase::postToGroup(UploadRequest& request) {
    // A request that already has a dynamicId belongs to an existing message, so no second one is
    // posted.
    if (request.businessType != GroupSpace || !request.dynamicId.isEmpty()) return 0;
    const int files = GroupDynamicPublish::countBatchFiles(request.paths);
    const bool isOver = !(cache().book().era(Direction::Up) == request.era);  // stopped: nothing will be uploaded
    // Returning 0 lets upload() go on. After a stop, makeUpload() gets the outdated era and the
    // paths end up among the refused ones, so the caller still gets a reason.
    if (files <= 0 || isOver) return 0;
    // Must live until the code is returned: it covers the call to the service by its scope, and
    // isOver() then tells an interruption by the end of the session from a real error. upload()
    // notifies the host about each path only after an interruption.
    const Patience patience([] { return diskSessions().isAboutToEnd(); }, Patience::Everything, 1);
    // Three cases: PostWithKinds sends the calculated kinds and no folder; any other mode sends 0
    // as kinds, plus psid if the target isn't the group's root; for the root itself the folder
    // stays empty. The ids are compared without regard to case.
    const bool withKinds = request.publishMode == PostWithKinds;
    const bool isBelowRoot = request.psid.compare(request.businessRootSid, Qt::CaseInsensitive) != 0;
    const int kinds = withKinds ? GroupDynamicPublish::calcDynamicType(QStringList(request.paths.toList())) : 0;
    const qint64 code =
        GroupDynamicPublish(cache().accountName())
            .publishLocalDynamic(request.businessRootSid, files, kinds, request.content,
                                 !withKinds && isBelowRoot ? request.psid : QString(), request.dynamicId);
    CLOUD_LOG_PLAIN(level::info) << "publishLocalDynamic finish, dynamicId = " << request.dynamicId
                                 << ", assetsNum = " << files;
    if (code != 0) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << "publishLocalDynamic failed, abort batch before creating upload tasks. err = " << code;
        return int(patience.isOver() ? task::StopRequested : code);
    }
    // Without an id the files couldn't be linked to the message, so even a reported success ends
    // the request here.
    if (!request.dynamicId.isEmpty()) return 0;
    CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
        << "publishLocalDynamic returned success but dynamicId is empty, abort batch before creating upload tasks.";
    return 1;
}

// Returns null if the cache adds no task, for example because request.era has ended. The new task
// has no row yet, so the caller has to pass it to keepRequested() before queueing it.
FilePtr ICloudDiskBase::makeUpload(const UploadRequest& request, const QString& path) {
    const FilePtr task = cache().makeUploadNode(
        {}, path, request.psid, request.businessType, request.seqNo, request.serverParentPath, request.businessRootSid,
        request.upSrvFilePath, {}, false, request.notifyFlag, request.dynamicId, request.era);
    if (!task) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload")
            << "| path = " << path << "| id = nullptr| makeUploadNode return failure. ";
        return {};
    }
    upload::setOrigin(*task, {request.h5CatalogType, request.sessionId, request.uploadFlag});
    return task;
}

// Scans a folder to be uploaded. With a parentFolder, that folder is handed to the scan as the
// parent; without one, folderTask takes this role itself. Returns 1 if there is no task or no
// local path, and the scan's code if the scan fails; the folder isn't queued then.
int ICloudDiskBase::uploadCreateDirEx(FilePtr folderTask, int h5CatalogType, int uploadFlag, const QString& sessionId,
                                      QSharedPointer<CloudFolder> parentFolder) {
    if (!folderTask || folderTask->getlocalPath().isEmpty()) return 1;
    const TaskScanPtr scan = cache().book().scanOf(folderTask->getlsid());  // null if a host calls this itself
    const qint64 code =
        scanUpload({cache(), *CloudDiskPDSManager::instance(), Links::LeftOut}, folderTask,
                   parentFolder ? FilePtr(parentFolder) : folderTask, {h5CatalogType, sessionId, uploadFlag}, scan);
    if (code != task::Ok) return int(code);
    // A folder inside another upload is neither remembered nor queued here; that is done just for
    // a folder without a parentFolder.
    if (parentFolder) {
        CLOUD_LOG(level::info) << " uploadCreateEx() from folder:" << parentFolder->getlocalPath();
        return 0;
    }
    if (scan)
        rememberUploads({folderTask});  // the end of the scan queues it
    else
        scheduleToUploadQueue(folderTask);
    return 0;
}
