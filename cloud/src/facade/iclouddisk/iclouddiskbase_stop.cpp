// Stops uploads and downloads for good, and deletes what they leave behind, such as partial files. Also clears ended
// tasks from the lists.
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

// Stops the tasks and everything below them. If nothing unfinished is left in their top folder, it is stopped, too. But
// a download's top folder is finished if files have arrived in it. Returns all tasks that this call has stopped.
static Tasks stopInBook(const Tasks& named) {
    Tasks all = commands::withAllBelow(named);
    const QSet<CloudFileBasePtr> known(all.begin(), all.end());
    const auto roots = gathered<QSet<QString>>(named, &CloudFileBase::getsourceLsid);
    for (const CloudFileBasePtr& root : commands::tasksOf(roots.values().toVector()))
        if (!known.contains(root)) all.append(root);
    // Leaves out what had ended before this stop, except finished folders. In a download, a folder below the top folder
    // is finished as soon as it exists, but the book still stops it if a scan may find more files for it.
    all = filtered(
        all, [](const CloudFileBasePtr& task) { return isUnfinished(task) || (isFolder(task) && !isStopped(task)); });
    cache().book().stop(lsidsOf(named));
    commands::storeFound(named);
    const Tasks stopped = filtered(all, isStopped);
    cache().addDelRecord(commands::rowsOf(stopped));
    // An upload may have arrived in spite of the stop, even since `stopped` was made.
    for (const CloudFileBasePtr& task : stopped)
        if (!isStopped(task)) cache().forgetDeleted(task->id);
    return stopped;
}

// Returns the stopped folders that the list of ended transfers may show: those that the user has stopped, and top
// folders in which nothing unfinished was left.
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
    deleteUploadTask(commands::rowsOf(files));  // at the service, then on this computer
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
    const Tasks failed = filtered(named, hasFailedFiles);  // before the stop, which clears the errors
    const Tasks stopped = stopInBook(named);
    commands::takeOffQueues(stopped);
    const Tasks files = filtered(stopped, isFile);
    for (const CloudFileBasePtr& file : files) removePartialFile(*file);
    forgetSlicesLater(files);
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

// ---- the list of ended transfers ----

// Returns whether the task has ended, and for a folder also everything in it. If the host names tasks by their lsids,
// an upload's folder in which everything has failed counts as ended, too.
static bool isSettled(const CloudFileBasePtr& task, By by) {
    const bool isFruitless = task->operType == OperUpload && task->status2 == STAGE_FAILED;
    // A file that the page shows as ended may have been requested again since. Then it is unfinished and stays.
    if (isFile(task)) return !isUnfinished(task);
    if (isFruitless && by == By::Lsids) return true;
    const Tasks below = isUnfinished(task) ? Tasks() : cache().book().below(task->getlsid(), true);
    return !isUnfinished(task) && std::none_of(below.begin(), below.end(), isUnfinished);
}

// Removes tasks from the list of ended transfers: files are marked as stopped for that. The tasks aren't deleted, or a
// later scan would transfer their files once more.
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

// Returns whether the task is a folder in an unfinished upload. Such a task has to stay. Otherwise the folder would be
// made a second time at the service if the user requests the upload again.
static bool isFolderOfOpenUpload(const CloudFileBasePtr& task) {
    const CloudFileBasePtr root = isFolder(task) ? cache().at(task->getsourceLsid()) : nullptr;
    return root && root->operType == OperUpload && !task::isOver(root->status);
}

// Removes the named tasks from the list of ended transfers. Returns what can be deleted now: those of them that aren't
// needed any more, and all ended tasks at the top that this list didn't show before.
static Tasks toBeCleared(const Tasks& named, By by) {
    // Call unlistedTasks() before the named folders are hidden. Otherwise it would also return the stopped ones, and
    // they would be deleted without the checks below.
    Tasks kept, cleared = unlistedTasks();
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
