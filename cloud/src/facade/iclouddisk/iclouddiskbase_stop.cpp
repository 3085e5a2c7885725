// Stop of uploads and downloads: final for the tasks, and the end of what they leave behind. Clearing what is
// over.
#include "../pages/messages.h"
#include "../requests/commandtasks.h"
#include "base/host/hooks.h"
#include "cache/cache.h"
#include "cache/taskidsets.h"
#include "disk/partialfiles.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"
#include "mountedcommands.h"
#include "schedule/queues.h"
#include "schedule/retrytaskregistry.h"
#include "stoppedfolders.h"
#include "transfer/cfileuploadprehandler.h"

using commands::By;
using commands::Keys;
using commands::Tasks;

static bool isFolder(const CloudFileBasePtr& task) { return task->nodeType == NodeFolder; }
static bool isFile(const CloudFileBasePtr& task) { return !isFolder(task); }
static bool isStopped(const CloudFileBasePtr& task) { return task::state(task->status) == task::State::Stopped; }
static bool isUnfinished(const CloudFileBasePtr& task) { return !task::isOver(task->status); }

static void forgetMountedRetries(const QVector<int>& ids) {
    for (int id : ids) RetryTaskRegistry::instance().Remove(QString::number(id));
}
static void forgetRetries(const Keys& lsids) {
    for (const QString& lsid : lsids) RetryTaskRegistry::instance().Remove(lsid);
}

// Stops the tasks, all below them, and a folder at the top of which nothing else remains. Gives whatever is
// stopped by it; what was over before isn't among it.
static Tasks stopInBook(const Tasks& named) {
    Tasks all = commands::withAllBelow(named);
    const QSet<CloudFileBasePtr> known(all.begin(), all.end());
    const auto roots = gathered<QSet<QString>>(named, &CloudFileBase::getsourceLsid);
    for (const CloudFileBasePtr& root : commands::tasksOf(roots.values().toVector()))
        if (!known.contains(root)) all.append(root);
    // A folder may be there already, and is stopped all the same while others look for what is in it.
    all = filtered(
        all, [](const CloudFileBasePtr& task) { return isUnfinished(task) || (isFolder(task) && !isStopped(task)); });
    cache().book().stop(lsidsOf(named));
    const Tasks stopped = filtered(all, isStopped);
    cache().addDelRecord(commands::rowsOf(stopped));
    return stopped;
}

// Those that were named, and those at the top that were closed because nothing remained of them.
static Tasks foldersToKeep(const Tasks& named, const Tasks& stopped) {
    const QSet<CloudFileBasePtr> wanted(named.begin(), named.end());
    return filtered(stopped, [&wanted](const CloudFileBasePtr& task) {
        return isFolder(task) && (wanted.contains(task) || task->getsourceLsid().isEmpty());
    });
}

// ---- uploads ----

static Tasks stopUploads(const Tasks& named, const commands::Log& log) {
    const Tasks stopped = stopInBook(named);
    const Tasks files = filtered(stopped, isFile);
    log.line() << " collect children finish |rootCount=" << named.size() << " |newLsids=" << stopped.size();
    const QSet<CloudFileBasePtr> wanted(named.begin(), named.end());
    saveShrunkRoots(filtered(files, [&wanted](const CloudFileBasePtr& file) { return wanted.contains(file); }));
    keepSnapshots(foldersToKeep(named, stopped));
    commands::takeOffQueues(stopped);
    forgetSlicesLater(files);
    if (named.size() > 1) {
        for (const QString& batch : mapped<QSet<QString>>(files, &CloudFileBase::getseqNo))
            queues().addStopUploadKey(batch);
    }
    log.line() << "removeUp end";
    return files;
}

int ICloudDiskBase::stopUpload(const QVector<int>& ids, bool mount) {
    const commands::Log log("ICloudDiskBase::stopUpload");
    if (mount) {
        forgetMountedRetries(ids);
        mounted::stop(ids);
        return 0;
    }
    const Tasks named = commands::tasksOf(ids);
    forgetRetries(lsidsOf(named));
    forgetUploads(named);
    const Tasks files = stopUploads(named, log);
    deleteUploadTask(commands::rowsOf(files));  // at the service as well, and then their records
    return 0;
}

int ICloudDiskBase::stopUpload(const QVector<QString>& lsids, bool mount) {
    if (mount) return stopUpload(commands::numbersIn(lsids), true);
    const commands::Log log("ICloudDiskBase::stopUpload");
    forgetRetries(lsids);
    const Tasks named = commands::tasksOf(lsids);
    CFileUploadPreHandler::abortWaits(lsidsOf(commands::withAllBelow(named)));
    forgetUploads(named);
    const Tasks files = stopUploads(named, log);
    for (const CloudFileBasePtr& file : files) UploadLimitFailTaskCache::instance()->remove(file->getlsid());
    return 0;
}

// ---- downloads ----

static bool hasFailedFiles(const CloudFileBasePtr& task) {
    const auto folder = task.dynamicCast<CloudFolder>();
    return folder && folder->errorChildCount > 0;
}

static Tasks stopDownloads(const Tasks& named) {
    const Tasks failed = filtered(named, hasFailedFiles);  // first: a stop clears their errors
    const Tasks stopped = stopInBook(named);
    commands::takeOffQueues(stopped);
    const Tasks files = filtered(stopped, isFile);
    for (const CloudFileBasePtr& file : files) removePartialFile(*file);
    forgetSlicesLater(files);
    // At last: nobody looks after the files of a row that says stopped.
    keepSnapshots(foldersToKeep(named, stopped), {failed.begin(), failed.end()});
    return files;
}

int ICloudDiskBase::stopDown(const QVector<int>& ids, bool mount) {
    const commands::Log log("ICloudDiskBase::stopDown");
    if (mount) {
        forgetMountedRetries(ids);
        mounted::stop(ids);
        return 0;
    }
    const Tasks named = commands::tasksOf(ids);
    forgetRetries(lsidsOf(named));
    forgetDownloads(named);
    if (!stopDownloads(named).isEmpty()) pages::resetLists();
    return 0;
}

int ICloudDiskBase::stopDown(const QVector<QString>& lsids, bool mount) {
    if (mount) return stopDown(commands::numbersIn(lsids), true);
    const commands::Log log("ICloudDiskBase::stopDown");
    forgetRetries(lsids);
    const Tasks named = commands::tasksOf(lsids);
    forgetDownloads(named);
    const Tasks files = stopDownloads(named);
    if (files.isEmpty()) return 0;
    NextScans scans;
    cache().delTransferList(lsidsOf(filtered(files, [&](const auto& file) { return !scans.need(file); })));
    pages::resetLists();
    return 0;
}

// ---- what is over ----

// A folder that has been made is finished, too, while files in it are still on their way.
static bool isSettled(const CloudFileBasePtr& task, By by) {
    const bool isFruitless = task->operType == OperUpload && task->status2 == STAGE_FAILED;
    if (isFile(task)) return !isUnfinished(task);  // a late page may still show it
    if (isFruitless && by == By::Lsids) return true;
    const Tasks below = isUnfinished(task) ? Tasks() : cache().book().below(task->getlsid(), true);
    return !isUnfinished(task) && std::none_of(below.begin(), below.end(), isUnfinished);
}

// What a scan would transfer once more, over what the user may have made of it, only leaves the list.
static void hideFinished(const Tasks& kept) {
    cache().modifyAll(lsidsOf(filtered(kept, isFolder)).toList(), CloudDiskDb::showInFinishList, 0);
    for (const auto& [finished, stopped] :
         {std::pair(STATUS_UP_FINISH, STATUS_UP_STOP), std::pair(STATUS_DOWN_FINISH, STATUS_DOWN_STOP)}) {
        const auto isHere = [status = finished](const CloudFileBasePtr& task) {
            return isFile(task) && task->status == status;
        };
        cache().modifyAll(lsidsOf(filtered(kept, isHere)).toList(), CloudDiskDb::status, stopped);
    }
}

// Whoever asks for the rest of an upload has it looked through anew. Of a file that is there already the service makes no other
// one, but a folder would be made beside the old one.
static bool isFolderOfOpenUpload(const CloudFileBasePtr& task) {
    const CloudFileBasePtr root = isFolder(task) ? cache().at(task->getsourceLsid()) : nullptr;
    return root && root->operType == OperUpload && !task::isOver(root->status);
}

// Files and settled folders with all below them, and what no list shows any more. Other folders are only
// hidden from the finished list.
static Tasks toBeCleared(const Tasks& named, By by) {
    Tasks kept, cleared = unlistedTasks();  // before others are hidden
    cache().modifyAll(lsidsOf(filtered(named, isFolder)).toList(), CloudDiskDb::showInFinishList, 0);
    const QSet<CloudFileBasePtr> unlisted(cleared.begin(), cleared.end());
    const Tasks settled =
        filtered(named, [&](const CloudFileBasePtr& task) { return !unlisted.contains(task) && isSettled(task, by); });
    const Keys lsids = lsidsOf(settled);
    const QSet<QString> clearedFolders(lsids.begin(), lsids.end());
    NextScans scans;
    for (const CloudFileBasePtr& task : commands::withAllBelow(settled)) {
        const bool isLookedFor = scans.need(task) || isFolderOfOpenUpload(task);
        (!clearedFolders.contains(task->getsourceLsid()) && isLookedFor ? kept : cleared).append(task);
    }
    hideFinished(kept);
    forgetSlicesLater(cleared);
    return cleared;
}

int ICloudDiskBase::stopFinish(const QVector<int>& ids, bool mount) {
    const commands::Log log("ICloudDiskBase::stopFinish");
    if (mount) {
        CloudMountCache::instance()->delFinishList(ids);
    } else {
        const Tasks cleared = toBeCleared(commands::tasksOf(ids), By::Ids);
        forgetUploads(cleared);
        cache().delFinishList(commands::rowsOf(cleared));
    }
    ResetListUI(41, 7);
    return 0;
}

int ICloudDiskBase::stopFinish(const QVector<QString>& lsids, bool mount) {
    if (mount) return stopFinish(commands::numbersIn(lsids), true);
    const commands::Log log("ICloudDiskBase::stopFinish");
    const Tasks cleared = toBeCleared(commands::tasksOf(lsids), By::Lsids);
    forgetUploads(cleared);
    cache().delTransferList(lsidsOf(cleared));
    ResetListUI(41, 7);
    return 0;
}
