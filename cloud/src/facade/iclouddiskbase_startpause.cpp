// Start and pause of uploads and downloads. The task book changes the states; what is done here is what it can't do:
// opening the gates, emptying queues before a pause, and telling the host.
#include "base/host/hooks.h"
#include "cache/clouddiskcache.h"
#include "commandtasks.h"
#include "facade/iclouddiskbase.h"
#include "mountedcommands.h"
#include "schedule/taskqueuemanager.h"
#include "transfer/cfileuploadprehandler.h"

using commands::By;
using commands::Keys;
using commands::Tasks;

static CloudDiskCache& cache() { return *CloudDiskCache::instance(); }
static TaskQueueManager& queues() { return *TaskQueueManager::instance(); }

// ---- start ----

// The folders at the top that go on: a kill right after the click must not bring back "failed".
static void writeRootsNow(const Tasks& started) {
    QVector<TaskRows::Due> rows;
    QSet<QString> known;
    for (const CloudFileBasePtr& task : started) {
        const QString above = task->getsourceLsid();
        const CloudFileBasePtr root = above.isEmpty() ? task : cache().at(above);
        if (!root || root->nodeType != NodeFolder || known.contains(root->getlsid())) continue;
        known.insert(root->getlsid());
        rows.append({root, {CloudDiskDb::status, CloudDiskDb::status2, CloudDiskDb::error, CloudDiskDb::showInFinishList}});
    }
    if (!rows.isEmpty()) cache().rows().now(rows);
}

static int startUploads(const Tasks& named, By by) {
    const char* const member = "ICloudDiskBase::startUpload";
    const commands::Log log(member);
    queues().setClearUp(false);
    TransferOpBatchGuard guard;
    const Tasks tasks = by == By::Ids ? named : commands::enter(guard, named, member, "skip resume");
    queues().setPauseUploadAll(false);
    if (tasks.isEmpty()) {
        if (by == By::Lsids) log.line() << "skip resume, no guarded upload task";
        return 0;
    }
    cache().book().start(commands::lsidsOf(tasks));
    writeRootsNow(tasks);
    ResetListUI(41, 7);
    return 0;
}

int ICloudDiskBase::startUpload(const QVector<int>& ids, bool mount) {
    if (!mount) return startUploads(commands::tasksOf(ids), By::Ids);
    const commands::Log log("ICloudDiskBase::startUpload");
    queues().setClearUp(false);
    const QVector<int> started = mounted::startUploads(ids);
    if (started.isEmpty()) return 0;
    mountAddToUploadQueue(started);
    ResetListUI(41, 7);
    return 0;
}
int ICloudDiskBase::startUpload(const QVector<QString>& lsids, bool mount) {
    if (mount) return startUpload(commands::numbersIn(lsids), true);
    return startUploads(commands::tasksOf(lsids), By::Lsids);
}

static int startDownloads(const Tasks& tasks) {
    const commands::Log log("ICloudDiskBase::startDown");
    queues().setClearDown(false);
    if (tasks.isEmpty()) return 0;
    cache().book().start(commands::lsidsOf(tasks));
    ResetListUI(41, 7);
    return 0;
}

int ICloudDiskBase::startDown(const QVector<int>& ids, bool mount) {
    if (!mount) return startDownloads(commands::tasksOf(ids));
    const commands::Log log("ICloudDiskBase::startDown");
    queues().setClearDown(false);
    const QVector<int> started = mounted::startDownloads(ids);
    if (started.isEmpty()) return 0;
    mountAddToDownQueue(started);
    ResetListUI(41, 7);
    return 0;
}
int ICloudDiskBase::startDown(const QVector<QString>& lsids, bool mount) {
    if (mount) return startDown(commands::numbersIn(lsids), true);
    return startDownloads(commands::tasksOf(lsids));
}

// ---- pause ----

static void pauseTasks(const Tasks& named, const Tasks& all) {
    if (named.isEmpty()) return;
    commands::takeWaitingOffQueues(all);
    cache().book().pause(commands::lsidsOf(named));
    ResetListUI(41, 7);
}

int ICloudDiskBase::pauseUpload(const QVector<int>& ids, bool mount) {
    const commands::Log log("ICloudDiskBase::pauseUpload");
    if (mount) {
        if (mounted::pauseUploads(ids)) ResetListUI(41, 7);
        return 0;
    }
    const Tasks named = commands::tasksOf(ids);
    pauseTasks(named, commands::withAllBelow(named));
    return 0;
}
int ICloudDiskBase::pauseUpload(const QVector<QString>& lsids, bool mount) {
    if (mount) return pauseUpload(commands::numbersIn(lsids), true);
    const char* const member = "ICloudDiskBase::pauseUpload";
    const commands::Log log(member);
    const Tasks known = commands::tasksOf(lsids);
    // Without a wait for the guard's sake: a worker may be waiting for the content of one of these files.
    CFileUploadPreHandler::cancelWaitingUploads(commands::lsidsOf(commands::withAllBelow(known)));
    TransferOpBatchGuard guard;
    const Tasks named = commands::enter(guard, known, member, "skip pause");
    pauseTasks(named, commands::withAllBelow(named));
    return 0;
}

int ICloudDiskBase::pauseDown(const QVector<int>& ids, bool mount) {
    const commands::Log log("ICloudDiskBase::pauseDown");
    if (mount) {
        if (mounted::pauseDownloads(ids)) ResetListUI(41, 7);
        return 0;
    }
    const Tasks named = commands::tasksOf(ids);
    pauseTasks(named, commands::withAllBelow(named));
    return 0;
}
int ICloudDiskBase::pauseDown(const QVector<QString>& lsids, bool mount) {
    if (mount) return pauseDown(commands::numbersIn(lsids), true);
    const commands::Log log("ICloudDiskBase::pauseDown");
    const Tasks named = commands::tasksOf(lsids);
    pauseTasks(named, commands::withAllBelow(named));
    return 0;
}
