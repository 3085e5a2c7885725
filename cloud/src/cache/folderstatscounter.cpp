#include "cache/folderstatscounter.h"

#include <algorithm>

#include "base/log.h"
#include "cache/cache.h"

static void recount(const CloudFileBasePtr& task) {
    if (task) cache().book().recount(task->getlsid());
}

void FolderStatsCounter::onTaskAdded(const QSharedPointer<CloudFileBase>& task) { recount(task); }
void FolderStatsCounter::onTaskRemoved(const QSharedPointer<CloudFileBase>& task) { recount(task); }
void FolderStatsCounter::onTaskStatusChanged(const QSharedPointer<CloudFileBase>& task) { recount(task); }
void FolderStatsCounter::refreshFinishedSize(const QSharedPointer<CloudFileBase>& task) { recount(task); }
void FolderStatsCounter::applySizeDelta(const QSharedPointer<CloudFileBase>& task, qint64, qint64) { recount(task); }

void FolderStatsCounter::retainStats(const QSharedPointer<CloudFileBase>& task) {
    if (const auto root = rootFolderOf(task)) root->preparingChildCount.ref();
}

void FolderStatsCounter::releaseStats(const QSharedPointer<CloudFileBase>& task) {
    const auto root = rootFolderOf(task);
    if (root && root->preparingChildCount.fetchAndAddOrdered(-1) <= 0) root->preparingChildCount = 0;
}

// ---- after the account's tasks have been loaded ----

void FolderStatsCounter::aggregateAll() {
    const auto roots = cache().statsRootFolders();
    CLOUD_LOG(level::info) << "[RESTORE_PROGRESS] aggregateAll roots=" << roots.size();
    for (int i = 0; i < roots.size(); i++) {
        const auto& root = roots[i];
        cache().setRestoreProgress(95 + 4 * i / roots.size());
        CLOUD_LOG(level::info) << "[RESTORE_PROGRESS] aggregate root=" << root->getlsid()
                               << ", name=" << root->getname() << ", loadedChildren=" << root->loadedChildren;
        root->restoreProgress = 96;
        aggregateRoot(root);
        CLOUD_LOG(level::info) << "[RESTORE_PROGRESS] aggregate root done=" << root->getlsid()
                               << ", total=" << root->totalChildCount << ", progress=" << root->restoreProgress;
        root->restoreProgress = 99;
    }
}

// Corrects the sums that the book has just made from a top folder's files. The folder's own row may have better values:
// for example, if the files have no rows any more, only the folder's row tells the size.
static void keepWhatItsRowKnew(const QSharedPointer<CloudFolder>& root, qint64 knownSize, qint64 knownDone) {
    const int total = root->totalChildCount;
    const qint64 counted = root->fixedTotalSize > 0 ? 0 : root->size.loadAcquire();  // sum of file sizes; 0: unknown
    if (counted <= 0 && root->fixedTotalSize <= 0) root->size = knownSize;
    if (FolderStatsCounter::isFinishedUploadRoot(root)) {
        if (!total) return;
        root->finishedChildCount = total;
        for (auto* count : {&root->errorChildCount, &root->pausedChildCount, &root->downloadingChildCount,
                            &root->uploadingChildCount})
            *count = 0;
        if (const qint64 size = counted > 0 ? counted : knownSize; size > 0) root->currentSize = size;
        return;
    }
    const bool isUploaded = root->operType == OperUpload && root->getsourceLsid().isEmpty() &&
                            root->status == STATUS_UP_FINISH && root->status2 == STAGE_DONE;
    if (isUploaded && root->finishedChildCount < total && !root->errorChildCount && knownSize > 0 &&
        counted > knownSize)
        root->currentSize = knownDone > 0 ? knownDone : knownSize;
}

void FolderStatsCounter::aggregateRoot(const QSharedPointer<CloudFolder>& root) {
    if (!root) return;
    const qint64 knownSize = root->size, knownDone = root->currentSize;
    cache().book().showCounters(root->getlsid());
    keepWhatItsRowKnew(root, knownSize, knownDone);
    recount(root);  // updates the transfer lists, which show values of this record
}

void FolderStatsCounter::recountChildren(const QSharedPointer<CloudFolder>& root) {
    if (root) cache().book().showCounters(root->getlsid());
}

// ---- what the counters mean ----

int FolderStatsCounter::classifyStatus(int status, qint64 error) {
    switch (status) {
        case STATUS_UP_FINISH:
        case STATUS_UP_STOP:
        case STATUS_DOWN_FINISH:
        case STATUS_DOWN_STOP: return Finished;
        case STATUS_UP_PAUSE:
        case STATUS_DOWN_PAUSE: return error ? Failed : Paused;
        case STATUS_UP_PAUSING:
        case STATUS_DOWN_PAUSING: return Paused;
        case STATUS_DOWN_RUN: return Downloading;
        case STATUS_UP_RUN:
        case STATUS_UP_COMMIT: return Uploading;
        default: return Waiting;
    }
}

QSharedPointer<CloudFolder> FolderStatsCounter::rootFolderOf(const QSharedPointer<CloudFileBase>& task) {
    if (!isFileTask(task)) return {};
    const QString root = task->getsourceLsid();
    return root.isEmpty() || root == task->getlsid() ? nullptr : cache().getCloudFolderByLsid(root);
}

void FolderStatsCounter::addToCounter(const QSharedPointer<CloudFolder>& root, int kind, int delta) {
    if (!root || !delta) return;
    switch (kind) {
        case Finished: root->finishedChildCount.fetchAndAddOrdered(delta); break;
        case Failed: root->errorChildCount.fetchAndAddOrdered(delta); break;
        case Paused: root->pausedChildCount.fetchAndAddOrdered(delta); break;
        case Downloading: root->downloadingChildCount.fetchAndAddOrdered(delta); break;
        case Uploading: root->uploadingChildCount.fetchAndAddOrdered(delta); break;
        default: break;
    }
}

qint64 FolderStatsCounter::taskFinishedBytes(const QSharedPointer<CloudFileBase>& task) {
    if (!task) return 0;
    const qint64 size = std::max<qint64>(task->size, 0);
    const int status = task->status;
    if (status == STATUS_UP_FINISH || status == STATUS_DOWN_FINISH) return size;
    const qint64 done = std::max<qint64>(task->currentSize, 0);
    return size > 0 ? std::min(done, size) : done;
}

bool FolderStatsCounter::isFileTask(const QSharedPointer<CloudFileBase>& task) {
    return task && task->nodeType == NodeFile && !task.dynamicCast<CloudFolder>();
}
bool FolderStatsCounter::isFinishedUploadRoot(const QSharedPointer<CloudFolder>& root) {
    return root && root->getsourceLsid().isEmpty() && root->operType == OperUpload &&
           root->status == STATUS_UP_FINISH && root->status2 == STAGE_DONE && !root->error &&
           root->scanFinished == SCAN_COMPLETE && root->showInFinishList == 1;
}
