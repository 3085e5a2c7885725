// Stop of uploads and downloads: final for the tasks, and the end of what they leave behind. Clearing what is
// over.
#include <functional>

#include "base/host/hooks.h"
#include "cache/cache.h"
#include "cache/taskidsets.h"
#include "commandtasks.h"
#include "core/timermanager.h"
#include "facade/iclouddiskbase.h"
#include "facade/mountports.h"
#include "mountedcommands.h"
#include "partialfiles.h"
#include "schedule/retrytaskregistry.h"
#include "schedule/queues.h"
#include "stoppedfolders.h"
#include "transfer/cfileuploadprehandler.h"

using commands::By;
using commands::Keys;
using commands::Tasks;

template <class Test>
static Tasks filtered(const Tasks& tasks, Test test) {
    Tasks found;
    std::copy_if(tasks.begin(), tasks.end(), std::back_inserter(found), test);
    return found;
}
static bool isFolder(const CloudFileBasePtr& task) {
    return task->nodeType == NodeFolder;
}
static bool isFile(const CloudFileBasePtr& task) {
    return !isFolder(task);
}
static bool isStopped(const CloudFileBasePtr& task) {
    return task::state(task->status) == task::State::Stopped;
}
static bool isUnfinished(const CloudFileBasePtr& task) {
    return !task::isOver(task->status);
}

// No longer one of the current batch.
static void forget(std::mutex& lock, Tasks& batch, const Tasks& stopped) {
    QSet<const CloudFileBase*> gone;
    for (const CloudFileBasePtr& task : stopped) gone.insert(task.data());
    std::lock_guard<std::mutex> locker(lock);
    batch.erase(std::remove_if(batch.begin(), batch.end(),
                               [&gone](const CloudFileBasePtr& task) { return gone.contains(task.data()); }),
                batch.end());
}

static void forgetRetries(const QVector<int>& ids) {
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
    QSet<QString> roots;
    for (const CloudFileBasePtr& task : named)
        if (const QString root = task->getsourceLsid(); !root.isEmpty()) roots.insert(root);
    for (const CloudFileBasePtr& root : commands::tasksOf(roots.values().toVector()))
        if (!known.contains(root)) all.append(root);
    // A folder may be there already, and is stopped all the same while others look for what is in it.
    all = filtered(all, [](const CloudFileBasePtr& task) {
        return isUnfinished(task) || (isFolder(task) && !isStopped(task));
    });
    cache().book().stop(commands::lsidsOf(named));
    const Tasks stopped = filtered(all, isStopped);
    cache().addDelRecord(commands::idsOf(stopped));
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
    if (named.size() > 1) {
        QSet<QString> batches;
        for (const CloudFileBasePtr& file : files) batches.insert(file->getseqNo());
        for (const QString& batch : qAsConst(batches)) queues().addStopUploadKey(batch);
    }
    log.line() << "removeUp end";
    return files;
}

int ICloudDiskBase::stopUpload(const QVector<int>& ids, bool mount) {
    const commands::Log log("ICloudDiskBase::stopUpload");
    forgetRetries(ids);
    if (mount) {
        mountDeleteUploadTask(mounted::stopUploads(ids));
        return 0;
    }
    const Tasks named = commands::tasksOf(ids);
    forget(m_uploadingTaskLock, m_uploadingTask, named);
    const Tasks files = stopUploads(named, log);
    deleteUploadTask(commands::idsOf(files));  // at the service as well, and then their records
    return 0;
}

int ICloudDiskBase::stopUpload(const QVector<QString>& lsids, bool mount) {
    if (mount) return stopUpload(commands::numbersIn(lsids), true);
    const commands::Log log("ICloudDiskBase::stopUpload");
    forgetRetries(lsids);
    const Tasks named = commands::tasksOf(lsids);
    CFileUploadPreHandler::abortWaits(commands::lsidsOf(commands::withAllBelow(named)));
    forget(m_uploadingTaskLock, m_uploadingTask, named);
    const Tasks files = stopUploads(named, log);

    const QSet<QString> overLimit = UploadLimitFailTaskCache::instance()->getData();
    for (const CloudFileBasePtr& file : files)
        if (const QString lsid = file->getlsid(); overLimit.contains(lsid))
            UploadLimitFailTaskCache::instance()->remove(lsid);

    const QList<QString> folders = commands::keysOf(
        filtered(named, [](const CloudFileBasePtr& task) { return isFolder(task) && isStopped(task); }));
    if (!folders.isEmpty())  // a host that holds the record may have written it meanwhile
        TimerManager::instance()->addTask(std::chrono::seconds(3), [folders] {
            cache().modifyAll(folders, CloudDiskDb::status, STATUS_UP_STOP);
        });
    return 0;
}

// ---- downloads ----

static Tasks stopDownloads(const Tasks& named) {
    const Tasks stopped = stopInBook(named);
    commands::takeOffQueues(stopped);
    const Tasks files = filtered(stopped, isFile);
    for (const CloudFileBasePtr& file : files) removePartialFile(*file);
    forgetSlicesLater(files);
    keepSnapshots(foldersToKeep(named, stopped));  // at last: nobody looks after the files of a row that says stopped
    return files;
}

static void resetLists() {
    ResetListUI(41, 7);
    RefreshCloudFolderUI();
}

// Its next scan would take what it doesn't know for something new. It passes by the folders that were stopped.
static bool isToBeScanned(const CloudFileBasePtr& file) {
    const auto root = cache().getCloudFolderByLsid(file->getsourceLsid());
    if (!root || root->scanFinished == 1 || !isUnfinished(root)) return false;
    const CloudFileBasePtr folder = cache().at(file->getplsid());
    return folder && !isStopped(folder);
}

int ICloudDiskBase::stopDown(const QVector<int>& ids, bool mount) {
    const commands::Log log("ICloudDiskBase::stopDown");
    forgetRetries(ids);
    if (mount) {
        if (mounted::stopDownloads(ids)) resetLists();
        return 0;
    }
    const Tasks named = commands::tasksOf(ids);
    forget(m_downloadBatchLock, m_downloadBatchTasks, named);
    if (!stopDownloads(named).isEmpty()) resetLists();
    return 0;
}

int ICloudDiskBase::stopDown(const QVector<QString>& lsids, bool mount) {
    if (mount) return stopDown(commands::numbersIn(lsids), true);
    const commands::Log log("ICloudDiskBase::stopDown");
    forgetRetries(lsids);
    const Tasks named = commands::tasksOf(lsids);
    forget(m_downloadBatchLock, m_downloadBatchTasks, named);
    const Tasks files = stopDownloads(named);
    if (files.isEmpty()) return 0;
    cache().delTransferList(commands::lsidsOf(filtered(files, std::not_fn(isToBeScanned))));
    resetLists();
    return 0;
}

// ---- what is over ----

// Files, and folders that have come to an end, with all below them. Others are only hidden from the finished
// list.
static Tasks toBeCleared(const Tasks& named, By by) {
    Tasks settled;
    QList<QString> folders;
    for (const CloudFileBasePtr& task : named) {
        const bool isFruitless =
            by == By::Lsids && task->operType == OperUpload && task->status2 == STAGE_FAILED;
        if (isFile(task) || task::isOver(task->status) || isFruitless) settled.append(task);
        if (isFolder(task)) folders.append(task->getlsid());
    }
    const Tasks cleared = commands::withAllBelow(settled);
    cache().modifyAll(folders, CloudDiskDb::showInFinishList, 0);
    // What a scan would fetch once more, over what the user may have made of it, only leaves the list. What lies in a
    // cleared folder and isn't here yet still comes down.
    const auto isKept = [](const CloudFileBasePtr& task) { return task->operType == OperDownload && isToBeScanned(task); };
    const auto isHere = [](const CloudFileBasePtr& task) { return isFile(task) && task->status == STATUS_DOWN_FINISH; };
    cache().modifyAll(commands::keysOf(filtered(filtered(cleared, isKept), isHere)), CloudDiskDb::status, STATUS_DOWN_STOP);
    return filtered(cleared, std::not_fn(isKept));
}

int ICloudDiskBase::stopFinish(const QVector<int>& ids, bool mount) {
    const commands::Log log("ICloudDiskBase::stopFinish");
    if (mount)
        MountCache::current().delFinishList(ids);
    else
        cache().delFinishList(commands::idsOf(toBeCleared(commands::tasksOf(ids), By::Ids)));
    ResetListUI(41, 7);
    return 0;
}

int ICloudDiskBase::stopFinish(const QVector<QString>& lsids, bool mount) {
    if (mount) return stopFinish(commands::numbersIn(lsids), true);
    const commands::Log log("ICloudDiskBase::stopFinish");
    cache().delTransferList(commands::lsidsOf(toBeCleared(commands::tasksOf(lsids), By::Lsids)));
    ResetListUI(41, 7);
    return 0;
}
