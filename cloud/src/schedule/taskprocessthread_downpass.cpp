#include <QElapsedTimer>
#include <QScopeGuard>
#include <chrono>

#include "base/limits.h"
#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "net/businesstype.h"
#include "schedule/diskmanager.h"
#include "schedule/queues.h"
#include "schedule/taskprocessthread.h"
#include "transfer/downloadadmission.h"

using FilePtr = QSharedPointer<CloudFileBase>;
using Files = QVector<FilePtr>;

static unsigned countLimited(const Files& tasks) {
    return unsigned(std::count_if(tasks.begin(), tasks.end(), TaskQueueManager::isLimitedTask));
}

static void recordAll(const Files& tasks, const char* stage) {
    for (const FilePtr& task : tasks) task->recordTimestamp(stage);
}

static void logFailed(const char* member, const CloudFileBase& task) {
    CLOUD_LOG_PLAIN(level::info) << member << "failed |task id = " << task.id << "|task name = " << task.getname()
                                 << "|task status = " << task.status;
}

// To its pool, or back on the queue while the disk is under pressure.
static void scheduleOrDefer(const FilePtr& task, const char* caller) {
    if (!deferDownloadByHddPressure(task, caller)) queues().scheduleDownTask(task, isSmallDownloadTask(task));
}

bool isSmallDownloadTask(const QSharedPointer<CloudFileBase>& task) {
    return task && task->size < limits::SmallestSlicedDownload;
}

namespace {

// Who may begin. Small files needn't wait until there is room for a large one. What the pass has in hand counts as begun.
class DownloadTurn {
public:
    DownloadTurn(const Files& inHand, std::function<bool()> stop) : m_inHand(inHand), m_stop(std::move(stop)) {}

    // Empty when nobody of the queue may.
    QString next() { return mustLargeWait() ? queues().takeSmallDownloadNow() : queues().takeDownloadTaskNow(); }
    void awaitNext() {
        const auto hasChanged = [this] {
            return m_stop() || queues().hasSmallDownload() || queues().isDownloadQueueEmpty() || !mustLargeWait();
        };
        queues().bells.downloads.await(hasChanged, TimeBetweenTests);
    }

    bool isDiskBusy(const FilePtr& task) const {
        return evaluateDownloadHddAdmission(task, countLimited(m_inHand), unsigned(m_inHand.size())).defer;
    }
    // False: it is on the queue again, or unwanted.
    bool awaitRoom(const FilePtr& task) {
        const bool isLarge = TaskQueueManager::isLimitedTask(task);
        const auto isUseless = [&] {
            return m_stop() || task->status != STATUS_DOWN_WAIT || (isLarge && queues().hasSmallDownload());
        };
        if (waitDownloadCapacity(task, countLimited(m_inHand), unsigned(m_inHand.size()), isUseless)) return true;
        if (task->status != STATUS_DOWN_WAIT) return false;
        isLarge ? queues().returnLargeDownload(task->getlsid()) : queues().pushDownloadTask(task->getlsid());
        m_sinceDiskWasBusy.start();
        return false;
    }

private:
    static constexpr std::chrono::milliseconds TimeBetweenTests{500};  // whether the disk has room for a large file

    bool mustLargeWait() const {
        return queues().limitedActiveDownloads() + int(countLimited(m_inHand)) >= queues().downloadGlobalLimit() ||
               (m_sinceDiskWasBusy.isValid() && !m_sinceDiskWasBusy.hasExpired(TimeBetweenTests.count()));
    }

    const Files& m_inHand;
    const std::function<bool()> m_stop;
    QElapsedTimer m_sinceDiskWasBusy;
};

}  // namespace

void TaskProcessThread::downHandle() {
    CLOUD_LOG(level::info) << "downHandle begin";
    // Large files have their addresses right before they begin. Of small ones many come down while one asks.
    constexpr int largestBatch = 100;
    const int batchOfLarge = std::clamp(queues().downloadPoolSize(false), 1, largestBatch);
    Files batch;
    QString key;
    const auto giveBack = qScopeGuard([&] {  // after a throw also what it was looking at
        for (const FilePtr& task : qAsConst(batch)) queues().pushDownloadTask(task->getlsid());
        if (std::uncaught_exceptions() > 0 && !key.isEmpty()) queues().pushDownloadTask(key);
    });
    const auto sendBatch = [&] {
        if (!batch.isEmpty()) downloadBatchFiles(batch);
        batch.clear();
    };
    const auto stop = [this] { return isStopRequested(); };
    DownloadTurn turn(batch, stop);
    while (!stop()) {
        key = turn.next();
        if (key.isEmpty()) {
            sendBatch();  // it may be what the others wait for
            if (queues().isDownloadQueueEmpty()) break;
            turn.awaitNext();
            continue;
        }
        const FilePtr task = CloudDiskCache::instance()->at(key);
        if (!task || queues().isDownloading(key)) continue;  // the end of a scan calls all of its files once more
        if (task->status != STATUS_DOWN_WAIT) {              // a key that came twice or late
            logFailed("TaskProcessThread::downHandle", *task);
            continue;
        }
        // A start may call what was asked for or found just now. Without a row nobody would know its partial file after a
        // kill, so it is called again when it has one.
        if (task->id == -1) continue;
        const auto file = task.dynamicCast<CloudFile>();
        const bool hasAddress = !file || (!file->getDownloadUrl().empty() && !file->downloadUrlIsExpired());
        if (!batch.isEmpty() && turn.isDiskBusy(task)) sendBatch();
        if (!turn.awaitRoom(task)) continue;
        if (hasAddress) {
            task->recordTimestamp("scheduleDownTask");
            queues().scheduleDownTask(task, isSmallDownloadTask(task));
            continue;
        }
        file->setDownloadUrl({});
        task->recordTimestamp("enterBatchTask");
        batch.append(task);
        if (batch.size() >= (countLimited(batch) ? batchOfLarge : largestBatch)) sendBatch();
    }
    if (!stop()) sendBatch();
}

void TaskProcessThread::downloadBatchFiles(QVector<QSharedPointer<CloudFileBase>> tasks) {
    QMap<int, Files> groups;  // by space; only these two have a request for many
    Files single;
    for (const FilePtr& task : qAsConst(tasks)) {
        const int space = task->businessType;
        (space == PersonalSpace || space == SafeBoxSpace ? groups[space] : single).append(task);
    }
    for (Files& group : groups) {
        if (group.size() == 1) {
            single.append(group.first());
            continue;
        }
        Files succeeded, failed;
        recordAll(group, "getBatchDownloadFileUrls<BF>");
        const qint64 result =
            task::codeOf([&] { return PdsDiskManager::current().getBatchDownloadFileUrls(group, succeeded, failed); });
        recordAll(group, "getBatchDownloadFileUrls<AF>");
        handleDownloadBatchFileUrlsResp(result, group, succeeded, failed);
        recordAll(group, "handleDwnBatchFileUrlsRes<AF>");
    }
    for (const FilePtr& task : qAsConst(single)) {
        task->recordTimestamp("scheduleDownTask");
        scheduleOrDefer(task, "TaskProcessThread::downloadBatchFiles");
    }
}

void TaskProcessThread::handleDownloadBatchFileUrlsResp(qint64 result, QVector<QSharedPointer<CloudFileBase>>& group,
                                                        QVector<QSharedPointer<CloudFileBase>>& succeeded,
                                                        QVector<QSharedPointer<CloudFileBase>>& failed) {
    // Whoever got no address, or isn't mentioned in the answer, asks for one of its own.
    Files inOrder = result == 0 ? failed + succeeded : Files();
    if (inOrder.size() != group.size())
        for (const FilePtr& task : qAsConst(group))
            if (!inOrder.contains(task)) inOrder.append(task);
    for (const FilePtr& task : qAsConst(inOrder))
        scheduleOrDefer(task, "TaskProcessThread::handleDownloadBatchFileUrlsResp");
}

void TaskProcessThread::excDownHandle(QSharedPointer<CloudFileBase> task) {
    if (!task) return;
    const QString key = task->getlsid();
    const TaskRunPtr run = TaskRun::take(key);
    if (!run) return logFailed("TaskProcessThread::excDownHandle", *task);  // paused, stopped, done, or in other hands
    DownloadingTaskCache::instance()->add(key);
    const auto leave = qScopeGuard([&key] { DownloadingTaskCache::instance()->remove(key); });
    handleTask(task);
    if (run->isMine()) run->giveBack();
}

void TaskQueueManager::scheduleDownTask(QSharedPointer<CloudFileBase> task, bool fast) {
    if (!task) {
        CLOUD_LOG(level::critical) << "skip null download schedule";
        return;
    }
    if (isClearDown()) return;  // an open gate calls it again
    QMutexLocker lock(&m_downloadScheduleMutex);
    if (isLimitedTask(task) && limitedActiveDownloads() >= downloadGlobalLimit()) {
        const QString key = task->getlsid();
        if (!isDownloading(key)) pushDownloadTask(key);
        bells.downloads.ring();
        CLOUD_LOG_PLAIN(level::info) << "TaskQueueManager::scheduleDownTask defer download task by global limit|lsid="
                                     << key << "|globalLimit=" << downloadGlobalLimit()
                                     << "|limitedRunning=" << limitedRunningDownloads()
                                     << "|limitedWaiting=" << limitedWaitingDownloads()
                                     << "|totalActive=" << totalActiveDownloads();
        return;
    }
    const bool fastIsFull = downloadPool(true).activeCount() >= downloadPoolSize(true);  // maybe of large ones
    if (fast && fastIsFull && downloadPool(false).activeCount() < downloadPoolSize(false)) fast = false;
    downloadPool(fast).enqueue(task);
}

void TaskQueueManager::shareSmallDownloads() {
    if (downloadPool(false).activeCount() >= downloadPoolSize(false)) return;
    if (const FilePtr task = downloadPool(true).takeFirstWaiting()) downloadPool(false).enqueue(task);
}
