// The user may request a file or folder again before its transfer has ended. Then the known task usually goes on, and
// also transfers what has changed since.
#include "../requests/session.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/remotefile.h"
#include "cache/sameness.h"
#include "cache/taskkeys.h"
#include "disk/clouddiskpdsmanager.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"
#include "mount/mounttaskqueuemanager.h"
#include "mountedcommands.h"
#include "net/businesstype.h"
#include "platform/directory.h"
#include "schedule/queues.h"
#include "transferbatch.h"

// Returns whether an upload's file was changed since the upload began. The worker may not have noticed that, even if
// the upload has just finished.
static bool isWrittenSinceSent(const CloudFileBase& task) {
    const auto* const file = dynamic_cast<const CloudFile*>(&task);
    const task::State state = task::state(task.status);
    const bool hasBegun = state == task::State::Running || state == task::State::Sent || state == task::State::Finished;
    return file && directionOf(task) == Direction::Up && hasBegun &&
           !same::needsNoTransfer(*file, fileStamp(file->getlocalPath()));
}

// Prepares the folder for another scan. Deletes the tasks of stopped files, so that the scan adds these files again.
// Uploads whose files have changed, and downloads whose files are gone, are transferred again, too.
bool ICloudDiskBase::prepareRescan(TaskStore& tasks, const FilePtr& folder) {
    // From here on the folder's task can't finish, because a scan is due. The row is written at once, so that the scan
    // isn't forgotten if the process is killed.
    const int scanBefore = folder->scanFinished;
    tasks.modify(folder->getlsid(), CloudDiskDb::scanFinished, SCAN_DUE, true, true);
    if (task::isOver(folder->status)) {
        tasks.modify(folder->getlsid(), CloudDiskDb::scanFinished, scanBefore, true, true);
        return false;
    }
    QVector<QString> leftOut, changed;
    QVector<TaskRows::Due> gone;
    for (const FilePtr& task : tasks.book().below(folder->getlsid(), true)) {
        // Ended tasks are compared below, and not here, too: each comparison reads from the local disk.
        if (!task::isOver(task->status) && isWrittenSinceSent(*task)) changed.append(task->getlsid());
        const auto file = task.dynamicCast<CloudFile>();
        const bool isOver = task::isOver(task->status);
        const bool mayReplace =
            file && directionOf(*task) == Direction::Up && remote::mayBeOurs(*task) && !task->getsid().isEmpty();
        if (!isOver && !mayReplace) continue;
        const FileStamp now = file ? fileStamp(file->getlocalPath()) : FileStamp();
        // The uploaded file is gone from this computer, perhaps because the user has emptied a memory card. If another
        // file gets this name later, askedAt = 0 keeps it from replacing the uploaded one in the cloud
        // (remote::State::NotOurs).
        if (mayReplace && !now.exists() && isGone(file->getlocalPath())) {
            task->askedAt = 0;
            gone.append({task, {CloudDiskDb::askedAt}});
        }
        if (!isOver) continue;
        // If the user clears a finished file from the list, its status becomes "stopped", but its stage stays.
        const bool hasArrived = task::state(task->status) == task::State::Finished || task::hasArrived(task->status2);
        // If the user has deleted this folder here, it isn't made at the service. Its task is deleted: if the folder is
        // back when the scan comes, it gets a new one.
        const bool isGoneFolder =
            !file && directionOf(*task) == Direction::Up && task->getsid().isEmpty() && isGone(task->getlocalPath());
        if (!file) tasks.forgetDeleted(task->id);
        if (isGoneFolder || (file && !hasArrived))
            leftOut.append(task->getlsid());
        else if (!file || !same::needsNoTransfer(*file, now))
            changed.append(task->getlsid());
    }
    if (!gone.isEmpty()) tasks.rows().now(gone);
    tasks.removeAll(leftOut);
    tasks.book().transferAgain(changed);
    return true;
}

bool ICloudDiskBase::goOnWith(const FilePtr& known, int notifyFlag) {
    if (notifyFlag > 0 && known->notifyFlag == 0) {  // only this second request wants the host to be notified
        known->notifyFlag = notifyFlag;
        cache().rows().later({{known, {CloudDiskDb::notifyFlag}}});
    }
    const QVector<QString> lsid{known->getlsid()};  // not the id, which a task without a row doesn't have yet
    const bool isPaused = task::isPaused(known->status);
    // A logout that failed may have left the gate for uploads shut.
    if (directionOf(*known) == Direction::Up && queues().isClearUp()) queues().setClearUp(false);
    // Somebody may have just moved or renamed the folder at the service. Uploads look for it there, but only every five
    // seconds. After lookForDirsAgain(), the next upload looks at once.
    if (known->nodeType == NodeFolder) {
        CloudDiskPDSManager::instance()->lookForDirsAgain();
        if (!prepareRescan(cache(), known)) return false;
        cache().book().askScan(known->getlsid());
    } else if (isWrittenSinceSent(*known)) {
        cache().book().transferAgain(lsid);
    }
    if (isPaused) directionOf(*known) == Direction::Up ? startUpload(lsid, false) : startDown(lsid, false);
    return true;
}

FilePtr ICloudDiskBase::findUpload(const TaskStore& store, const QString& psid, const QString& name,
                                   const std::function<bool(const CloudFileBase&)>& isMeant) {
    std::unique_lock<std::mutex> lock(m_uploadingTaskLock);
    const QVector<FilePtr> tasks = m_uploadingTask->named(psid, name);
    lock.unlock();
    for (const FilePtr& task : tasks) {
        const bool isHere = store.at(task->getlsid()) == task;  // false if deleted since, or a task of the other drive
        if (isHere && isMeant(*task)) return task;
    }
    return {};
}

FilePtr ICloudDiskBase::uploadLike(const TaskStore& store, const CloudFileBase& asked, same::FolderNames& names) {
    const FilePtr known = &store == &cache() ? nullptr : CloudMountCache::instance()->book().onItsWay(asked);
    if (known) return known;
    return findUpload(store, asked.getpsid(), asked.getname(),
                      [&](const CloudFileBase& task) { return same::isAskedFor(task, asked, &names); });
}

void ICloudDiskBase::stopFormer(const TaskStore& store, const CloudFileBase& asked) {
    CloudFileBase former(asked);
    former.nodeType = asked.nodeType == NodeFolder ? NodeFile : NodeFolder;
    same::FolderNames names;
    const FilePtr task = uploadLike(store, former, names);
    if (!task) return;
    if (&store == &cache())
        stopUpload(QVector<QString>{task->getlsid()}, false);
    else
        mounted::stop({task->id});
}

bool ICloudDiskBase::hasUploadingTaskByDirectoryAndName(const QString& psid, const QString& name,
                                                        const QString& localPath, int businessType,
                                                        const QString& businessRootSid) {
    if (psid.isEmpty() || name.isEmpty()) return false;
    const bool isAnywhere = businessType == AnySpace, isMounted = businessType == MountedPds;
    const auto isMeant = [&](const CloudFileBase& task) {
        const bool isInSpace = task.businessType == businessType && task.getbusinessRootSid() == businessRootSid;
        const bool isFile = localPath.isEmpty() || (task.getlocalPath() == localPath && !same::hasOtherFolder(task));
        return !task::isOver(task.status) && isFile && (isAnywhere || isMounted || isInSpace);
    };
    const FilePtr known = isMounted ? FilePtr() : findUpload(cache(), psid, name, isMeant);
    if (known && goOnWith(known, 0)) return true;

    const auto findMounted = [&] {
        return isAnywhere || isMounted ? findUpload(*CloudMountCache::instance(), psid, name, isMeant) : FilePtr();
    };
    const Sessions::Held session = findMounted() ? diskSessions().hold() : nullptr;
    const FilePtr mounted = session ? findMounted() : FilePtr();  // again, as a logout may have removed the task
    if (!mounted) return false;
    MountTaskQueueManager::instance()->setUploadStopped(false);
    qint64 code = task::Ok;
    return goOnWithMounted(mounted, code);
}

// Stops the upload of an older version of a document. Office programs save often, and only the last version has to be
// uploaded.
bool ICloudDiskBase::delOfficeSameUploadTask(const QString& psid, const QString& name) {
    for (int id : cache().uploadList(ownerOf(m_h5currentUserId), false, false)) {
        const auto task = cache().getCloudFileById(id);
        if (!task || !same::isNamed(*task, psid, name)) continue;
        const int status = task->status;
        if (status != STATUS_UP_RUN && status != STATUS_UP_WAIT && status != STATUS_UP_PAUSE) continue;
        stopUpload(QVector<int>{id}, false);
        // Waits for the old upload to end, because the caller will upload the file again.
        cache().book().awaitRun(task->getlsid(), std::chrono::seconds(2));
        break;
    }
    return true;
}
