#include <algorithm>

#include "base/log.h"
#include "cache/cache.h"
#include "cache/folderstatscounter.h"
#include "cache/taskqueues.h"
#include "clouddiskcache_state.h"
#include "core/timermanager.h"

namespace {

constexpr unsigned int SecondsUntilNextLook = 5;

// Logs the counters of the task's top folder. This runs for every file, so it first checks the log's level.
void logRollUp(const CloudFileBase& task, const CloudFolder& root) {
    if (!SpdlogBridge::getInstance().isWritten(level::info)) return;
    const bool isUpload = directionOf(root) == Direction::Up;
    const TaskQueues& queues = TaskQueues::current();
    const auto fast = isUpload ? queues.uploadPool(true) : queues.downloadPool(true);
    const auto normal = isUpload ? queues.uploadPool(false) : queues.downloadPool(false);
    const auto line = [&](const char* member) -> SpdlogStream {
        SpdlogStream stream = CLOUD_LOG_LINE(level::info);
        stream << member << " |task lsid=" << task.getlsid() << "|task localpath" << task.getlocalPath()
               << "  |root lsid=" << root.getlsid() << "|root name" << root.getname()
               << " |finished=" << root.finishedChildCount;
        return stream;
    };
    line(isUpload ? "CloudDiskCache::updateUploadStatus" : "CloudDiskCache::updateDownloadStatus")
        << "|totalchild=" << root.totalChildCount << "|errorchild=" << root.errorChildCount
        << "|fast_pool_size=" << fast.size << "|normal_pool_size=" << normal.size
        << "|fast_pool_waiting=" << fast.waiting << "|normal_pool_waiting=" << normal.waiting;
    const int ended = root.finishedChildCount + root.errorChildCount, paused = root.pausedChildCount;
    if (ended == root.totalChildCount || root.scanFinished == SCAN_DUE) return;
    line("") << " |pause=" << paused << "|totalchild=" << root.totalChildCount << "|errorchild=" << root.errorChildCount
             << (isUpload ? " |uploading=" : " |downloading=")
             << (isUpload ? root.uploadingChildCount : root.downloadingChildCount)
             << " |active=" << root.totalChildCount - ended - paused;
}

void logNormalized(const char* what, const char* afterwards, const CloudFolder& root, int count) {
    if (count == 0) return;
    CLOUD_LOG(level::warning) << what << " |root lsid=" << root.getlsid() << "|root name" << root.getname()
                              << " |normalize count=" << count;
    CLOUD_LOG(level::info) << afterwards << " |root lsid=" << root.getlsid() << "|root name" << root.getname()
                           << " |finished=" << root.finishedChildCount << " |pause=" << root.pausedChildCount
                           << "|totalchild=" << root.totalChildCount << "|errorchild=" << root.errorChildCount;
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
    logRollUp(*task, *root);
    m_book.rollUp(root->getlsid());
}

void CloudDiskCache::updateUploadStatus(QSharedPointer<CloudFileBase> task) {
    if (!task) return;
    m_book.recount(task->getlsid());
    const auto root = rootOf(task);
    if (!root) return;
    const QString lsid = root->getlsid();
    bool isUnclear = false;
    if (!isStoppedTask(root)) {
        logNormalized(" normalize upload error residual children", " after normalize upload error residual", *root,
                      m_book.failStrays(lsid));
        logRollUp(*task, *root);
        logNormalized(" normalize pausing upload children", " after normalize upload pause", *root,
                      m_book.pauseStrays(lsid));
        isUnclear = m_book.rollUp(lsid);
    }
    if (!isUnclear) return clearUpdateStatusTimeout(lsid);
    setUpdateStatusTimeout(lsid, SecondsUntilNextLook, [this, lsid, task] {
        clearUpdateStatusTimeout(lsid);
        if (at(lsid)) updateUploadStatus(task);
    });
}

void CloudDiskCache::setUpdateStatusTimeout(const QString& lsid, unsigned int seconds, std::function<void()> callback) {
    const auto timeouts = m_state->statusTimeouts.hold();
    if (const qint64 pending = timeouts->take(lsid)) TimerManager::instance()->cancelTask(pending);
    timeouts->insert(lsid, TimerManager::instance()->addTask(std::chrono::seconds(seconds), std::move(callback)));
}

void CloudDiskCache::clearUpdateStatusTimeout(const QString& lsid) {
    if (const qint64 pending = m_state->statusTimeouts->take(lsid)) TimerManager::instance()->cancelTask(pending);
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
    // The book has no sums for a folder that isn't at the top, so its files are added up here.
    for (const FilePtr& file : m_book.below(task->getlsid(), false)) {
        if (task::state(file->status) == task::State::Stopped) continue;
        total += std::max<qint64>(file->size, 0);
        current += FolderStatsCounter::taskFinishedBytes(file);
    }
}

// Returns 0 for a folder that isn't at the top, because the book keeps sums only for top folders.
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
