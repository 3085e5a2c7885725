#include <QElapsedTimer>
#include <algorithm>

#include "base/log.h"
#include "cache/cache.h"
#include "cache/folderstatscounter.h"
#include "clouddiskcache_state.h"
#include "db/clouddiskpdsdb.h"
#include "db/treenodes.h"

namespace {

// Older versions kept transfer tasks in the table of the classic tree. This moves them to the task table. A transaction
// for each task ensures that it is always in one of the two tables.
void importOldTasks(int accountId, const QString& accountName) {
    if (accountId == -1) return;  // see tasksOf()
    CloudDiskDb& db = *CloudDiskDb::instance();
    const auto lock = db.hold();  // so that TreeEntries::load() can't take the same lists for ICloud meanwhile
    const int account = db.getOldAccountId(accountName);
    const int lists = account == -1 ? -1 : db.getOldTransListId(account);
    if (lists == -1) return;
    QVector<CloudFileBasePtr> tasks;
    for (const char* name : {uploadListName, downloadListName, finishListName}) {
        const int list = db.getOldFileListId(name, lists);
        if (list == -1) return;
        tasks += db.getOldCloudFileList(list, account);
    }
    for (const CloudFileBasePtr& task : qAsConst(tasks)) {
        const int oldRow = task->id;
        // The old table had other values here: the ids of the account's row and of a list.
        task->accountId = accountId;
        task->pid = -1;
        DbTransaction transaction(db);
        if (!transaction.hasBegun()) return;
        const int row = db.add(task);
        cache().forgetDeleted(row);  // if a deleted task had this id, isDeleted() must not return true for the new one
        if (row == -1 || !db.delOldCloudFileList(oldRow)) continue;
        if (!transaction.commit()) return;  // for example the disk is full: a later login imports the rest
    }
}

void listChildren(const QVector<CloudFileBasePtr>& tasks) {
    QHash<QString, QSharedPointer<CloudFolder>> folders;
    for (const CloudFileBasePtr& task : tasks)
        if (const auto folder = task.dynamicCast<CloudFolder>()) folders[task->getlsid()] = folder;
    QHash<QString, QVector<int>> ids;
    QHash<QString, QVector<QString>> lsids;
    for (const CloudFileBasePtr& task : tasks) {
        const QString parent = task->getplsid();
        if (parent.isEmpty()) continue;
        lsids[parent].append(task->getlsid());
        ids[parent].append(task->id);
    }
    for (auto folder = folders.cbegin(); folder != folders.cend(); ++folder) {
        (*folder)->setChildrenLsid(lsids.value(folder.key()));
        (*folder)->setChildren(ids.value(folder.key()));
    }
}

// Saves memory: neighbours in the list mostly lie in the same folder, so they can share texts such as the folder's id.
void shareTexts(const QVector<CloudFileBasePtr>& tasks) {
    for (int i = 1; i < tasks.size(); i++) {
        const CloudFileBase& before = *tasks[i - 1];
        CloudFileBase& task = *tasks[i];
        const auto share = [&](auto get, auto set) {
            if (const QString text = (before.*get)(); !text.isEmpty() && text == (task.*get)()) (task.*set)(text);
        };
        share(&CloudFileBase::getplsid, &CloudFileBase::setplsid);
        share(&CloudFileBase::getsourceLsid, &CloudFileBase::setsourceLsid);
        share(&CloudFileBase::getpsid, &CloudFileBase::setpsid);
        share(&CloudFileBase::getserverParentPath, &CloudFileBase::setserverParentPath);
        share(&CloudFileBase::getbusinessRootSid, &CloudFileBase::setbusinessRootSid);
        share(&CloudFileBase::getseqNo, &CloudFileBase::setseqNo);
        share(&CloudFileBase::getSessionId, &CloudFileBase::setSessionId);
    }
}

bool hasStoppedUploadChild(const QString& lsid) {
    const auto isStopped = [](const CloudFileBasePtr& task) {
        return task->operType == OperUpload && isStoppedTask(task);
    };
    return !cache().getChildsByLsid(lsid, true, isStopped).isEmpty();
}

bool isListedAndScanned(const CloudFolder& root) {
    return root.showInFinishList == 1 && root.scanFinished == SCAN_COMPLETE && root.totalChildCount > 0 &&
           !root.errorChildCount;
}

// Returns whether this upload is marked as finished, although the user had stopped some tasks in it and other files are
// unfinished.
bool isDeletedPartialUploadRoot(const CloudFolder& root) {
    return isListedAndScanned(root) && root.operType == OperUpload && root.status == STATUS_UP_FINISH &&
           root.status2 == STAGE_DONE && root.finishedChildCount < root.totalChildCount && root.currentSize > 0 &&
           root.size > root.currentSize && hasStoppedUploadChild(root.getlsid());
}

// Returns true only if everything below the top folder is over. The counters in its record are only for files, so
// sumsBelow() tells about the folders.
bool isFinishedRootFolder(const CloudFolder& root) {
    const int status = root.status, stage = root.status2;
    return isListedAndScanned(root) && !cache().book().sumsBelow(root.getlsid()).unfinished &&
           status != STATUS_UP_STOP && status != STATUS_DOWN_STOP &&
           (root.operType == OperUpload || root.operType == OperDownload) &&
           (stage == STAGE_DONE || stage == STAGE_PARTLY) && root.finishedChildCount == root.totalChildCount;
}

void settleRoot(const QSharedPointer<CloudFolder>& root, const char* what, int status, int stage, qint64 done) {
    CLOUD_LOG(level::warning) << what << " |root lsid=" << root->getlsid() << "|root name" << root->getname()
                              << " |oldStatus=" << root->status << "|oldStatus2=" << root->status2
                              << " |oldError=" << root->error << " |currentSize=" << root->currentSize
                              << "|totalSize=" << root->size << " |finished=" << root->finishedChildCount
                              << "|totalchild=" << root->totalChildCount << "|errorchild=" << root->errorChildCount;
    root->status2 = stage;
    root->showInFinishList = 1;
    root->currentSize = done;
    cache().book().setError(root->getlsid(), 0);
    cache().book().setStatus({root->getlsid()}, status);
    cache().rows().now({{root,
                         {CloudDiskDb::status, CloudDiskDb::status2, CloudDiskDb::error, CloudDiskDb::showInFinishList,
                          CloudDiskDb::currentSize}}});
}

void normalizeFinishedRootFoldersAfterInit() {
    const auto roots = cache().statsRootFolders();
    for (int i = 0; i < roots.size(); i++) {
        const auto& root = roots[i];
        cache().setRestoreProgress(80 + 20 * i / roots.size());
        root->restoreProgress = 99;
        if (isDeletedPartialUploadRoot(*root)) {
            settleRoot(root, " normalize deleted partial upload root folder after cache init", STATUS_UP_STOP,
                       STAGE_PARTLY, root->currentSize);
        } else if (isFinishedRootFolder(*root)) {
            const bool isUpload = root->operType == OperUpload;
            const int status = isUpload ? STATUS_UP_FINISH : STATUS_DOWN_FINISH;
            const bool hasSize = isUpload && root->size > 0;
            const bool isWhole = !hasSize || root->currentSize == root->size;
            if (root->status == status && root->status2 == STAGE_DONE && !root->error && isWhole) continue;
            settleRoot(root, " normalize finished root folder after cache init", status, STAGE_DONE,
                       hasSize ? root->size : root->currentSize);
        }
    }
}

// If some rows couldn't be read, all unfinished top folders are scanned again, to find the missing files.
void scanAgain(const QVector<CloudFileBasePtr>& tasks) {
    for (const CloudFileBasePtr& task : tasks)
        if (task->nodeType == NodeFolder && task->getplsid().isEmpty() && !task::isOver(task->status))
            task->scanFinished = SCAN_DUE;
}

}  // namespace

// Returns the account's tasks, the newest first. listChildren() keeps this order.
QVector<CloudFileBasePtr> CloudDiskCache::tasksOf(int accountId, const Filter& note) {
    QVector<FilePtr> tasks;
    // -1: the account's number isn't known yet. Older versions stored tasks of several accounts under it.
    if (accountId == -1) return tasks;
    if (findUnwritten(accountId, tasks)) {
        const auto age = [](const FilePtr& task) { return uint(task->id); };  // -1 (no row yet) counts as the newest
        std::stable_sort(tasks.begin(), tasks.end(), [&](const auto& a, const auto& b) { return age(a) > age(b); });
        std::for_each(tasks.begin(), tasks.end(), note);
    } else {
        tasks = CloudDiskDb::instance()->getDownUpTaskList(accountId, note, false);
        std::reverse(tasks.begin(), tasks.end());
    }
    return tasks;
}

int CloudDiskCache::refreshAccount(int accountId, const QString& accountName) {
    m_rows.flush();  // the tasks are read from their rows, so these must be up to date
    m_state->restoring = true;
    clearAll();
    setAccount(accountId, accountName);
    m_rows.flush();  // clearAll() has waited for long commands, which may have changed more tasks

    CloudDiskPDSDb::instance();  // creates its database file, which hosts expect after a login
    importOldTasks(accountId, accountName);

    setRestoreProgress(0);
    QElapsedTimer timer;
    timer.start();
    CLOUD_LOG(level::info) << "[RESTORE_PROGRESS] init begin";
    const int total = CloudDiskDb::instance()->getDownUpTaskCount(accountId);
    qint64 loaded = 0;
    QHash<QString, int> perRoot;
    const auto note = [&](const CloudFileBasePtr& task) {
        const int progress = total > 0 ? qBound(10, int(10 + ++loaded * 80 / total), 90) : 90;
        if (progress != restoreProgress()) {
            setRestoreProgress(progress);
            CLOUD_LOG(level::info) << "[RESTORE_PROGRESS] loading tasks=" << loaded << ", progress=" << progress
                                   << ", elapsedMs=" << timer.elapsed();
        }
        if (const QString root = task->getsourceLsid(); !root.isEmpty()) perRoot[root]++;
        return true;
    };
    const auto tasks = tasksOf(accountId, note);
    setRestoreProgress(90);
    if (tasks.size() < total) scanAgain(tasks);
    shareTexts(tasks);
    listChildren(tasks);
    m_book.load(tasks);
    m_state->isLoaded = true;
    const auto roots = statsRootFolders();
    for (const auto& root : roots) {
        root->loadedChildren = perRoot.value(root->getlsid());
        root->restoreProgress = 90;
    }
    CLOUD_LOG(level::info) << "[RESTORE_PROGRESS] db load done, tasks=" << tasks.size() << ", roots=" << roots.size()
                           << ", elapsedMs=" << timer.elapsed();
    setRestoreProgress(95);
    FolderStatsCounter::aggregateAll();
    CLOUD_LOG(level::info) << "[RESTORE_PROGRESS] aggregateAll done, elapsedMs=" << timer.elapsed();
    normalizeFinishedRootFoldersAfterInit();
    setRestoreProgress(100);
    m_state->restoring = false;
    for (const auto& root : roots) root->restoreProgress = 100;
    CLOUD_LOG(level::info) << "[RESTORE_PROGRESS] init done, elapsedMs=" << timer.elapsed();
    return 0;
}
