// Starts and pauses uploads and downloads. The task books change the states. These functions do the rest: they open the
// gates before a start, take tasks off the queues before a pause, and tell the host.
#include <QFileInfo>
#include <algorithm>
#include <optional>

#include "../requests/commandtasks.h"
#include "../requests/session.h"
#include "account/accountmanager.h"
#include "base/host/hooks.h"
#include "cache/cache.h"
#include "cache/cloudcache.h"
#include "disk/clouddiskpdsmanager.h"
#include "facade/iclouddiskbase.h"
#include "mount/mounttaskqueuemanager.h"
#include "mountedcommands.h"
#include "schedule/queues.h"
#include "transfer/cfileuploadprehandler.h"

using commands::By;
using commands::Keys;
using commands::Tasks;

// ---- start ----

// Returns the top folders of these tasks; a task can be one itself.
static Tasks rootFolders(const Tasks& tasks) {
    QSet<QString> lsids;
    for (const CloudFileBasePtr& task : tasks) {
        const QString root = task->getsourceLsid();
        if (!root.isEmpty())
            lsids.insert(root);
        else if (task->nodeType == NodeFolder)
            lsids.insert(task->getlsid());
    }
    return commands::tasksOf(lsids.values().toVector());
}

// Removes the results of an earlier try ("partly", "failed"). Call this before the book starts the tasks. Afterwards it
// could remove a result of the new try.
static void forgetResults(const Tasks& folders) {
    for (const CloudFileBasePtr& folder : folders) {
        if (task::isOver(folder->status)) continue;
        const int stage = folder->status2;
        const bool isUpload = directionOf(*folder) == Direction::Up;
        const bool hasResult = stage == STAGE_PARTLY || stage == STAGE_FAILED;
        // A download's folder that doesn't exist still has to be made, so it must not get STAGE_DONE below.
        if (!hasResult || (!isUpload && !QFileInfo(folder->getlocalPath()).isDir())) continue;
        const QString lsid = folder->getlsid();
        cache().modify(lsid, CloudDiskDb::status2, isUpload ? STAGE_DATA : STAGE_DONE, true, false);
        cache().modify(lsid, CloudDiskDb::showInFinishList, 0, true, false);
    }
}

// Writes the rows at once. Otherwise the folders would be "failed" again if the process is killed after the click.
static void writeNow(const Tasks& folders) {
    QVector<TaskRows::Due> rows;
    for (const CloudFileBasePtr& folder : folders)
        rows.append(
            {folder, {CloudDiskDb::status, CloudDiskDb::status2, CloudDiskDb::error, CloudDiskDb::showInFinishList}});
    if (!rows.isEmpty()) cache().rows().now(rows);
}

void commands::goOn(const Tasks& tasks) {
    if (tasks.isEmpty()) return;
    forgetResults(rootFolders(tasks));
    cache().book().goOn(lsidsOf(tasks));
    ResetListUI(41, 7);
}

void commands::openSafeBox(const QString& account, int businessType, const QString& sessionId) {
    if (CloudDiskPDSManager::instance()->takeSboxSession(account, businessType, sessionId)) goOnInSafeBox(account);
}

void commands::goOnInSafeBox(const QString& account) {
    if (CloudCache::isInstanceExist()) CloudCache::instance()->entries().book().hasLoggedIn();
    const Sessions::Held session = diskSessions().holdForClick();
    if (!session) return;
    // The host may give the current account by what the user typed to log in.
    if (session->account != account && !AccountManager::instance()->checkAccountNotChanged(account)) return;
    forgetResults(rootFolders(
        filtered(cache().book().all(), [](const auto& task) { return task->error == result::SafeBoxClosed; })));
    cache().book().hasLoggedIn();
    ResetListUI(41, 7);
}

static int startUploads(Tasks named, By by) {
    const char* const member = "ICloudDiskBase::startUpload";
    const commands::Log log(member);
    queues().setClearUp(false);
    const auto stopped = std::stable_partition(named.begin(), named.end(),
                                               [](const auto& task) { return task->status != STATUS_UP_STOP; });
    if (stopped != named.end())
        log.line() << "skip deleted upload resume task |lsid=" << (*stopped)->getlsid()
                   << " |count=" << named.end() - stopped;
    named.erase(stopped, named.end());
    std::optional<TransferOpBatchGuard> guard(std::in_place);
    const Tasks tasks = by == By::Ids ? named : commands::enter(*guard, named, member, "skip resume");
    queues().setPauseUploadAll(false);
    if (tasks.isEmpty()) {
        if (by == By::Lsids) log.line() << "skip resume, no guarded upload task";
        return 0;
    }
    log.line() << "upload start file name = " << tasks.first()->getname() << "lsid = " << tasks.first()->getlsid()
               << " |count=" << tasks.size();
    const Tasks folders = rootFolders(tasks);
    forgetResults(folders);
    cache().book().start(lsidsOf(tasks));
    writeNow(folders);
    guard.reset();  // else commands that the host gives in the next line's hook could skip these tasks
    ResetListUI(41, 7);
    return 0;
}

void ICloudDiskBase::startMounted(const QVector<int>& ids) {
    const Sessions::Held session = diskSessions().holdForClick();
    if (!mounted::start(ids)) return;
    ensureMountTaskProcessStarted();
    ResetListUI(41, 7);
}

int ICloudDiskBase::startUpload(const QVector<int>& ids, bool mount) {
    if (!mount) return startUploads(commands::tasksOf(ids), By::Ids);
    const commands::Log log("ICloudDiskBase::startUpload");
    queues().setClearUp(false);
    MountTaskQueueManager::instance()->setUploadStopped(false);
    startMounted(ids);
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
    forgetResults(rootFolders(tasks));
    cache().book().start(lsidsOf(tasks));
    ResetListUI(41, 7);
    return 0;
}

int ICloudDiskBase::startDown(const QVector<int>& ids, bool mount) {
    if (!mount) return startDownloads(commands::tasksOf(ids));
    const commands::Log log("ICloudDiskBase::startDown");
    queues().setClearDown(false);
    MountTaskQueueManager::instance()->setDownloadStopped(false);
    startMounted(ids);
    return 0;
}
int ICloudDiskBase::startDown(const QVector<QString>& lsids, bool mount) {
    if (mount) return startDown(commands::numbersIn(lsids), true);
    return startDownloads(commands::tasksOf(lsids));
}

// ---- pause ----

static void hold(const Tasks& named, const Tasks& all) {
    commands::takeWaitingOffQueues(all);
    cache().book().pause(lsidsOf(named));
    commands::storeFound(named);
}
static int pauseTasks(const char* member, const Tasks& named) {
    const commands::Log log(member);
    hold(named, commands::withAllBelow(named));
    if (!named.isEmpty()) ResetListUI(41, 7);
    return 0;
}
static int pauseMounted(const char* member, const QVector<int>& ids) {
    const commands::Log log(member);
    if (mounted::pause(ids)) ResetListUI(41, 7);
    return 0;
}

int ICloudDiskBase::pauseUpload(const QVector<int>& ids, bool mount) {
    const char* const member = "ICloudDiskBase::pauseUpload";
    return mount ? pauseMounted(member, ids) : pauseTasks(member, commands::tasksOf(ids));
}
int ICloudDiskBase::pauseUpload(const QVector<QString>& lsids, bool mount) {
    if (mount) return pauseUpload(commands::numbersIn(lsids), true);
    const char* const member = "ICloudDiskBase::pauseUpload";
    const commands::Log log(member);
    const Tasks known = commands::tasksOf(lsids);
    // Workers may be waiting for the host to fetch the content of these files. Ends this wait first, because enter()
    // may take five seconds if another command is busy with the same tasks.
    const Tasks all = commands::withAllBelow(known);
    CFileUploadPreHandler::cancelWaitingUploads(lsidsOf(all));
    std::optional<TransferOpBatchGuard> guard(std::in_place);
    const Tasks named = commands::enter(*guard, known, member, "skip pause");
    hold(named, named.size() == known.size() ? all : commands::withAllBelow(named));
    guard.reset();
    if (!named.isEmpty()) ResetListUI(41, 7);
    return 0;
}

int ICloudDiskBase::pauseDown(const QVector<int>& ids, bool mount) {
    const char* const member = "ICloudDiskBase::pauseDown";
    return mount ? pauseMounted(member, ids) : pauseTasks(member, commands::tasksOf(ids));
}
int ICloudDiskBase::pauseDown(const QVector<QString>& lsids, bool mount) {
    if (mount) return pauseDown(commands::numbersIn(lsids), true);
    return pauseTasks("ICloudDiskBase::pauseDown", commands::tasksOf(lsids));
}
