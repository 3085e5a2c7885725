/*
 * Turns download requests into tasks. downloadEx handles a batch in a fixed order: it makes a
 * record for each request, chooses its folder and name, puts it into the cache, stores it, and
 * last hands files to the download queue and folders to the scan. addDownload does much the same
 * for a single record and can also open a local copy instead. Both put files through
 * download::admit, whose isNew flag tells a new task, which still needs a stored row, from one
 * that was known before. downloadDir scans one folder and turns the outcome into a task code.
 */
#include "../pages/messages.h"
#include "../requests/commandtasks.h"
#include "../requests/downloadtasks.h"
#include "../requests/folderscan.h"
#include "../requests/session.h"
#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/refused.h"
#include "cache/cache.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskpdsmanager.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"
#include "mount/mounttaskqueuemanager.h"
#include "net/patience.h"
#include "schedule/taskqueuemanager.h"
#include "transfer/targetfolder.h"
#include "transferbatch.h"

// Makes the record for a download task, and asks the service how much a folder contains. If isOutOfReach is set, the
// service hasn't answered for an earlier folder. Then it isn't asked now, but only when the folder is scanned.
static FilePtr nodeWithTotals(const CloudH5DownloadRequest& request, int accountId, int pid, bool& isOutOfReach) {
    const FilePtr node = download::nodeOf(request, accountId, pid);
    if (!node) {
        CLOUD_LOG(level::critical) << " sid = " << request.sid << ", name = " << request.name
                                   << " cache type is error.";
        return node;
    }
    node->notifyFlag = request.notifyFlag;
    commands::openSafeBox(cache().accountOf(*node), request.businessType, request.sessionId);
    if (const auto folder = node.dynamicCast<CloudFolder>()) {
        // The order of the operands matters: once isOutOfReach is set, askTotals isn't called, so
        // a service that doesn't answer costs a batch one wait and not one per folder. A result of
        // 0 or less counts as unknown, and the size given in the request is used instead.
        const bool isKnown = !isOutOfReach && download::askTotals(*folder, request.account, &isOutOfReach) > 0;
        if (!isKnown && request.size > 0) {
            folder->size = request.size;
            // downloadDir reads this later: a value above 0 tells it that the folder wasn't empty
            // when it was requested.
            folder->fixedTotalSize = request.size;
        }
    }
    return node;
}

int ICloudDiskBase::downloadEx(const QVector<CloudH5DownloadRequest>& requests, int accId, const QString& dir,
                               const QString& sessionId) {
    CLOUD_LOG_PLAIN(level::info) << "start, dir = " << dir;
    const auto session = sessionOf(accId, cache());
    if (requests.isEmpty() || dir.isEmpty() || !session)
        return REFUSED(1) << " request = " << requests.size() << ", accId = " << accId << ", dir = " << dir
                          << ", parameter is error. ";
    forgetDownloadsThatEnded();
    CLOUD_LOG_PLAIN(level::info) << "generate task start, dir = " << dir;
    TaskQueueManager::instance()->setClearDown(false);
    const Era era = cache().book().era(Direction::Down);  // a "stop all" ends it; then this request adds no more tasks
    const auto isStopped = [&] { return !(cache().book().era(Direction::Down) == era); };

    QVector<FilePtr> nodes, files, added, folders, refused;
    {
        // The block ends the life of this object as soon as the records are made, so it covers the
        // questions to the service but not the choice of names and the adding below.
        const Patience patience([&] { return isStopped() || diskSessions().isAboutToEnd(); }, Patience::Harmless, 1);
        bool isOutOfReach = false;
        // Each request is copied, so replacing its session id doesn't change the caller's list.
        for (CloudH5DownloadRequest request : requests) {
            if (!sessionId.isEmpty()) request.sessionId = sessionId;
            if (const FilePtr node = nodeWithTotals(request, session->userId, -1, isOutOfReach)) nodes.append(node);
        }
    }
    chooseForDownloads(dir);
    download::Owners owners = download::ownersUnderWay(cache().book(), nodes, dir);
    for (FilePtr& node : nodes) {
        const QString target = download::knownFolder(cache().book(), *node, dir, owners.folders);
        node->setdownRootDir(target);
        if (const auto folder = node.dynamicCast<CloudFolder>()) {
            // Looks for a task that already brings this folder to the same target and lets it go
            // on. On success the known record takes the new one's place in nodes. The new one
            // stays valid meanwhile, because folder holds its own reference.
            const auto isOnItsWay = [&] {
                const FilePtr known = download::folderOnItsWay(cache().book(), *folder, target);
                if (!known || !goOnWith(known, folder->notifyFlag)) return false;
                node = known;
                return true;
            };
            // Asked before a name is chosen and the folder is added, so that a folder that is
            // already on its way gets no second task.
            if (isOnItsWay()) continue;
            download::chooseFolderName(folder, target, owners);
            folder->setsourceLsid({});
            folder->status = STATUS_DOWN_WAIT;
            // add() also fails if another request has just added this folder. Then its task goes on.
            if (cache().add(folder, true, false, era) == 0)
                folders.append(folder);
            else if (!isOnItsWay())
                refused.append(folder);
            continue;
        }
        download::chooseFileName(*node, target, owners);
        bool isNew = false;
        const int code = download::admit(cache(), node, era, isNew);
        // A new file must first be stored, so it waits in added. A file whose task was known
        // before goes straight to files and is queued without being stored again.
        if (code == download::Admitted) (isNew ? added : files).append(node);
        // Without a "stop all", a file is refused because another request has just downloaded it. That is no failure.
        if (code == download::Refused && isStopped()) refused.append(node);
        // A full list ends the loop, and the nodes after this one are dropped. What was admitted
        // before it is still stored and queued below.
        if (code != download::ListFull) continue;
        pushTransferListError(code, 0, 0);
        break;
    }
    cache().keepRequested(added + folders);
    // Must follow keepRequested, which gives the records the chance to be stored. The reason found
    // here is what the caller gets in the end, after the remaining tasks have been queued.
    const int reason = commands::removeUnstored(added + folders + refused, era);
    // A record whose id is still -1 has no row and must not be queued. If one of three new files
    // has kept -1, the other two go on.
    files += filtered(added, [](const FilePtr& file) { return file->id != -1; });
    if (SpdlogBridge::getInstance().isWritten(level::info))
        for (const FilePtr& file : qAsConst(files))
            CLOUD_LOG_PLAIN(level::info) << "generate task ,fileId=" << file->getsid()
                                         << ",notifyFlag=" << file->notifyFlag << ", dir = " << dir;
    addToDownQueue(files);
    rememberDownloads(files);
    rememberDownloads(folders);
    QVector<QString> roots;
    for (const FilePtr& folder : qAsConst(folders)) {
        CLOUD_LOG_BAR(level::info, "CLOUD", "Down")
            << "enqueueScan | id = " << folder->id << "| name = " << folder->getname()
            << "| localpath = " << folder->getlocalPath();
        roots.append(folder->getlsid());
    }
    if (!roots.isEmpty()) cache().book().queueWhenReady(roots);  // to make the local folders and to scan them
    CLOUD_LOG_PLAIN(level::info) << "generate task end, dir = " << dir;
    h5PushTransferCount();
    pages::resetLists();
    return reason;
}

// If no download is unfinished, forgets the finished ones. Then the list's progress begins at 0 again.
void ICloudDiskBase::forgetDownloadsThatEnded() {
    // Three places are asked: the mounted drive's queue, its book for this user, and the disk's
    // own book. One unfinished download in them is enough to keep the batch, and new downloads
    // then count towards the same progress.
    const bool isIdle = MountTaskQueueManager::instance()->isDownloadQueueEmpty() &&
                        CloudMountCache::instance()->book().topSums(m_userId, Direction::Down).tasks == 0 &&
                        !cache().book().hasUnfinished(Direction::Down);
    if (!isIdle) return;
    std::lock_guard<std::mutex> lock(m_downloadBatchLock);
    m_downloadBatchTasks->clear();
}

// Scans the folder and returns the scan's code, or task::Failed if the record isn't a folder.
int ICloudDiskBase::downloadDir(QSharedPointer<CloudFileBase> node) {
    const auto folder = node.dynamicCast<CloudFolder>();
    if (!folder) return REFUSED(task::Failed) << " parameter inputed is error.";
    // Both counts are 0 if nodeWithTotals got no answer or didn't ask. The size it takes from the
    // request doesn't fill them, so such a folder is asked about here.
    if (folder->totalFileCount == 0 && folder->totalDirCount == 0) download::askTotals(*folder, {});
    CLOUD_LOG_BAR(level::critical, "CLOUD", "Down") << "info=begin for file list";
    const qint64 code = scanDownload({cache(), *CloudDiskPDSManager::instance(), Links::LeftOut}, folder,
                                     cache().book().scanOf(folder->getlsid()));
    // The scan has found no file, although the folder wasn't empty when it was requested. Asks the service whether it
    // is empty now. If not, the download fails.
    if (code == task::Ok && folder->scanFileCount == 0 && folder->fixedTotalSize > 0) download::askTotals(*folder, {});
    if (code == download::ListFull) pushTransferListError(download::ListFull, 0, 0);
    CLOUD_LOG_BAR(level::critical, "CLOUD", "Down") << "info=end for file list";
    // A code that doesn't fit into an int becomes task::Failed. Cut to 32 bits, 4294967296 would
    // turn into 0 and pass for a different code.
    return code == int(code) ? int(code) : int(task::Failed);
}

int ICloudDiskBase::doAddDownloadBase(FilePtr node, bool enqueue, int openMode) {
    return addDownload(node, enqueue, openMode, {});
}

// Adds one download. Returns 0 if an existing local file was opened instead, download::Refused if
// the row couldn't be stored, and otherwise the code from admit.
int ICloudDiskBase::addDownload(FilePtr& node, bool enqueue, int openMode, Era era) {
    // Stays empty for a null record and for a task that has a parent, so the steps that prepare
    // the target folder are skipped for them.
    const QString dir = node && node->getplsid().isEmpty() ? node->getdownRootDir() : QString();
    if (!dir.isEmpty()) {
        if (!openMode)
            chooseForDownloads(dir);
        else if (!isWithoutItsDisk(dir))
            CXDir::mkpath(dir);
    }
    if (const auto file = node.dynamicCast<CloudFile>()) {
        // Values other than 1 and 2 are stored as 0, so 5 becomes 0 as well.
        file->openMode = openMode == 1 || openMode == 2 ? openMode : 0;
        if (openLocalExistFile(*file, file->getdownRootDir())) return 0;
        if (file->openMode == 0 && !same::isTargetNoted(*file) && !dir.isEmpty()) download::allowReplacing(dir, *file);
    }
    bool isNew = false;
    const int code = download::admit(cache(), node, era, isNew);
    // A task that was known before has its row already, so it is neither stored nor queued again.
    if (code != download::Admitted || !isNew) return code;
    if (!cache().rows().addNow(node)) {
        // Takes back what admit did. Otherwise the cache would keep a task that has no row.
        cache().deleteCache(node->getlsid());
        return download::Refused;
    }
    if (enqueue) addToDownQueue(QVector<QString>{node->getlsid()});
    if (node->getsourceLsid().isEmpty()) h5PushTransferCount();
    return code;
}

// Returns 0 even if no record could be made. The caller can tell this only from out, which then
// hasn't grown.
int ICloudDiskBase::genDownNode(CloudH5DownloadRequest& request, int accountId, int pid, const QString&,
                                QVector<FilePtr>& out) {
    bool isOutOfReach = false;
    if (const FilePtr node = nodeWithTotals(request, ownerOf(accountId), pid, isOutOfReach)) out.append(node);
    return 0;
}
