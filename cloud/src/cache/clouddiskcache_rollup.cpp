#include <algorithm>

#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "cache/columnvalues.h"
#include "cache/folderstatscounter.h"
#include "cache/taskqueues.h"
#include "clouddiskcache_state.h"
#include "core/timermanager.h"
#include "idleuploads.h"

namespace {

constexpr unsigned int SecondsUntilNextLook = 5;

void logRollUp(const char* member, const CloudFileBase& task, const CloudFolder& root, TaskQueues::Pool fast,
               TaskQueues::Pool normal) {
    CLOUD_LOG_PLAIN(level::info) << member << " |task lsid=" << task.getlsid() << "|task localpath" << task.getlocalPath()
                                 << "  |root lsid=" << root.getlsid() << "|root name" << root.getname()
                                 << " |finished=" << root.finishedChildCount << "|totalchild=" << root.totalChildCount
                                 << "|errorchild=" << root.errorChildCount << "|fast_pool_size=" << fast.size
                                 << "|normal_pool_size=" << normal.size << "|fast_pool_waiting=" << fast.waiting
                                 << "|normal_pool_waiting=" << normal.waiting;
}

// How a root stands whose files haven't all ended; the number is of those that are being transferred.
void logRest(const CloudFileBase& task, const CloudFolder& root, const char* name, int running) {
    const int ended = root.finishedChildCount + root.errorChildCount, paused = root.pausedChildCount;
    if (ended == root.totalChildCount || root.scanFinished == 0) return;
    CLOUD_LOG_PLAIN(level::info) << " |task lsid=" << task.getlsid() << "|task localpath" << task.getlocalPath()
                                 << " |root lsid=" << root.getlsid() << "|root name" << root.getname()
                                 << " |finished=" << root.finishedChildCount << " |pause=" << paused
                                 << "|totalchild=" << root.totalChildCount << "|errorchild=" << root.errorChildCount
                                 << name << running << " |active=" << root.totalChildCount - ended - paused;
}

void logFinished(const CloudFolder& root, int oldStatus, int oldStage) {
    CLOUD_LOG(level::info) << " mark download folder finish after all children finished |root lsid=" << root.getlsid()
                           << "|root name" << root.getname() << " |oldStatus=" << oldStatus
                           << "|oldStatus2=" << oldStage
                           << " |finished=" << root.finishedChildCount << "|totalchild=" << root.totalChildCount
                           << "|errorchild=" << root.errorChildCount;
}

void logNormalized(const char* what, const CloudFolder& root, int count) {
    CLOUD_LOG(level::warning) << what << " |root lsid=" << root.getlsid() << "|root name" << root.getname()
                              << " |normalize count=" << count;
}

}  // namespace

static QSharedPointer<CloudFolder> rootOf(const CloudFileBasePtr& task) {
    const auto root = CloudDiskCache::instance()->at(task->getsourceLsid());
    return (root ? root : task).dynamicCast<CloudFolder>();
}

void CloudDiskCache::updateDownloadStatus(QSharedPointer<CloudFileBase> task) {
    if (!task) return;
    m_book.recount(task->getlsid());
    const auto root = rootOf(task);
    if (!root) return;
    const TaskQueues& queues = TaskQueues::current();
    logRollUp("CloudDiskCache::updateDownloadStatus", *task, *root, queues.downloadPool(true), queues.downloadPool(false));
    logRest(*task, *root, " |downloading=", root->downloadingChildCount);
    const int status = root->status, stage = root->status2;
    m_book.rollUp(root->getlsid());
    if (status != STATUS_DOWN_FINISH && root->status == STATUS_DOWN_FINISH) logFinished(*root, status, stage);
}

void CloudDiskCache::updateUploadStatus(QSharedPointer<CloudFileBase> task) {
    if (!task) return;
    m_book.recount(task->getlsid());
    const auto root = rootOf(task);
    if (!root) return;
    const QString lsid = root->getlsid();
    bool isUnclear = false;
    if (!isStoppedTask(root)) {
        if (const int count = m_book.failStrays(lsid))
            logNormalized(" normalize upload error residual children", *root, count);
        const TaskQueues& queues = TaskQueues::current();
        logRollUp("CloudDiskCache::updateUploadStatus", *task, *root, queues.uploadPool(true), queues.uploadPool(false));
        logRest(*task, *root, " |uploading=", root->uploadingChildCount);
        if (const int count = m_book.holdStrays(lsid)) logNormalized(" normalize pausing upload children", *root, count);
        isUnclear = m_book.rollUp(lsid);
    }
    if (isUnclear) {
        setUpdateStatusTimeout(lsid, SecondsUntilNextLook, [this, lsid, task] {
            clearUpdateStatusTimeout(lsid);
            if (at(lsid)) updateUploadStatus(task);
        });
        return;
    }
    clearUpdateStatusTimeout(lsid);
    requeueIdleWaitingUploadChildrenGlobally(task->getlsid());
}

void CloudDiskCache::setUpdateStatusTimeout(const QString& lsid, unsigned int seconds, std::function<void()> callback) {
    QMutexLocker lock(&m_state->timeoutMutex);
    if (const qint64 pending = m_state->statusTimeouts.take(lsid)) TimerManager::instance()->cancelTask(pending);
    m_state->statusTimeouts[lsid] = TimerManager::instance()->addTask(std::chrono::seconds(seconds), std::move(callback));
}

void CloudDiskCache::clearUpdateStatusTimeout(const QString& lsid) {
    QMutexLocker lock(&m_state->timeoutMutex);
    if (const qint64 pending = m_state->statusTimeouts.take(lsid)) TimerManager::instance()->cancelTask(pending);
}

// ---- sizes ----

void CloudDiskCache::calcuSizeRecurce(QSharedPointer<CloudFileBase> task, qint64& current, qint64& total) const {
    if (!task) return;
    if (!task.dynamicCast<CloudFolder>()) {
        total = std::max<qint64>(task->size, 0);
        current = clampToLimit(task->currentSize, total);
        return;
    }
    if (task->getsourceLsid().isEmpty()) {
        const TaskBook::Sums bytes = m_book.sumsBelow(task->getlsid());
        total += bytes.size;
        current += bytes.done;
        return;
    }
    for (const FilePtr& file : m_book.below(task->getlsid(), false)) {  // a folder below a root
        if (task::state(file->status) == task::State::Stopped) continue;
        total += std::max<qint64>(file->size, 0);
        current += FolderStatsCounter::taskFinishedBytes(file);
    }
}

// Files below a sub-folder belong to its root.
qint64 CloudDiskCache::calcuCurrentSizeRecurce(QSharedPointer<CloudFileBase> task) const {
    if (!task) return 0;
    if (task.dynamicCast<CloudFolder>()) return m_book.sumsBelow(task->getlsid()).done;
    return clampToLimit(task->currentSize, task->size);
}

qint64 CloudDiskCache::calcuUploadFinishSizeRecurce(QSharedPointer<CloudFileBase> task) const {
    if (!task) return 0;
    const qint64 size = std::max<qint64>(task->size, 0);
    if (!task.dynamicCast<CloudFolder>()) return task->status == STATUS_UP_FINISH ? size : 0;
    if (task->operType != OperUpload) return 0;
    return clampToLimit(m_book.sumsBelow(task->getlsid()).finished, size);
}
