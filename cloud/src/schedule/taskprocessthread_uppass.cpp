#include <chrono>

#include "base/host/hooks.h"
#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "net/businesstype.h"
#include "schedule/diskmanager.h"
#include "schedule/taskprocessthread.h"
#include "schedule/taskqueuemanager.h"
#include "schedule/transferfacade.h"

namespace {

using FilePtr = QSharedPointer<CloudFileBase>;
using Files = QVector<FilePtr>;

constexpr auto LongestWait = std::chrono::milliseconds(500);
constexpr auto LongestWaitForLarge = std::chrono::milliseconds(5000);

CloudDiskCache& cache() { return *CloudDiskCache::instance(); }
TaskQueueManager& queues() { return *TaskQueueManager::instance(); }

// To its pool. What can't go there now waits on the queue; a gate that opens calls it again.
bool schedule(const FilePtr& task, bool fast) {
    task->recordTimestamp("schudleUpTask");
    if (queues().scheduleUpTask(task, fast)) return true;
    queues().pushUploadTask(task->getlsid());
    return false;
}

// Once more when the folder exists: it may have been made between the test and the parking.
void park(const FilePtr& task) {
    const QString lsid = task->getlsid();
    queues().enqueueWaitDir(lsid);
    CLOUD_LOG_PLAIN(level::info) << "[PERF] wait-dir enqueue |lsid=" << lsid << " |name=" << task->getname()
                                 << " |plsid=" << task->getplsid();
    const FilePtr parent = cache().at(task->getplsid());
    if (!parent || parent->getsid().isEmpty()) return;
    queues().releaseWaitDir(lsid);
    queues().pushUploadTask(lsid);
}

// Keeps the files of one folder upload together: while it has files that still wait, those of other folders are held
// back, and go to the front of the queue in one go when it has none, or when they take too long to come. Files that
// were queued by themselves are never held back.
class FolderOrder {
public:
    ~FolderOrder() { release(); }

    bool defers(const FilePtr& task, const Files& batch) {
        const QString root = task->getsourceLsid();
        if (root.isEmpty() || root == m_root) return false;
        if (m_root.isEmpty() || !hasMore(batch)) {
            m_root = root;
            m_rounds = 0;
            return false;
        }
        m_deferred.append(task->getlsid());
        return true;
    }

    // The queue is empty. False: there is nothing more to do.
    bool next(const std::function<bool()>& stop) {
        if (m_deferred.isEmpty()) return false;
        const auto hasChanged = [&] {
            return stop() || !queues().isUploadQueueEmpty() || queues().firstUploadPoolTaskKey() != m_root || !hasMore({});
        };
        const int backoffMs = std::min(100 << m_rounds, 500);
        if (!queues().awaitUploads(hasChanged, std::chrono::milliseconds(backoffMs)) && ++m_rounds < MostRounds) return true;
        if (!queues().isUploadQueueEmpty()) return true;
        CLOUD_LOG_PLAIN(level::info) << "defer upload task by folder order|currentRoot=" << m_root
                                     << "|deferTask=" << m_deferred.first() << "|deferRounds=" << m_rounds
                                     << "|backoffMs=" << backoffMs << "|queueSize=" << m_deferred.size();
        m_root.clear();
        m_rounds = 0;
        release();
        return !stop();
    }

private:
    static constexpr int MostRounds = 3;

    // Files of the current folder that wait and are in nobody's hands yet.
    bool hasMore(const Files& batch) const {
        const auto folder = cache().getCloudFolderByLsid(m_root);
        if (!folder) return false;
        const auto isOurs = [this](const FilePtr& task) { return task->getsourceLsid() == m_root; };
        const int waiting = folder->totalChildCount - folder->finishedChildCount - folder->errorChildCount -
                            folder->pausedChildCount - folder->downloadingChildCount - folder->uploadingChildCount;
        return waiting > queues().queuedInUploadPools(isOurs) + std::count_if(batch.begin(), batch.end(), isOurs);
    }
    void release() { queues().putUploadsBack(std::exchange(m_deferred, {})); }

    QString m_root;
    QStringList m_deferred;
    int m_rounds = 0;
};

}  // namespace

// One pass: the files of one folder upload go before those of the next, small ones are created at the service
// together. What the pass has in hand at its end goes back to the queue.
void TaskProcessThread::upHandle() {
    if (queues().isUploadQueueEmpty()) return;
    const int capacity = std::max(1, queues().uploadPoolSize(false) + queues().uploadPoolSize(true));
    const int batchLimit = std::min(2 * capacity, 30);
    const auto mustStop = [this] { return isStopRequested() || queues().isClearUp() || queues().isPauseUploadAll(); };
    if (mustStop()) {
        queues().awaitUploads([&] { return isStopRequested() || !mustStop(); }, LongestWait);
        return;
    }
    Files batch;
    const auto sendBatch = [&] {
        Files files = std::exchange(batch, {});
        if (!files.isEmpty()) uploadBatchCreateFiles(files);
    };
    FolderOrder order;
    while (!mustStop()) {
        if (queues().totalActiveUploads() >= capacity) {
            sendBatch();
            queues().awaitUploads([&] { return mustStop() || queues().totalActiveUploads() < capacity; }, LongestWait);
            continue;
        }
        const QString key = queues().takeUploadTaskNow();  // a pause may have emptied the queue
        if (key.isEmpty()) {
            sendBatch();
            if (!order.next(mustStop)) break;
            continue;
        }
        const FilePtr task = cache().at(key);
        if (!task || task->status != STATUS_UP_WAIT) continue;  // a key that came twice or late
        if (order.defers(task, batch)) continue;
        task->recordTimestamp("enterBatchTask");
        if (task->getname().trimmed().isEmpty()) {
            if (const TaskRunPtr run = TaskRun::take(key)) run->end(task::NameEmpty);
            continue;
        }
        const auto file = task.dynamicCast<CloudFile>();
        const bool isSmall = isSmallUploadTask(task);
        if (!isSmall) {
            const auto hasRoom = [] { return queues().uploadPoolRunning(false) < std::max(1, queues().uploadPoolSize(false)); };
            if (!hasRoom()) sendBatch();
            if (!queues().awaitUploads([&] { return mustStop() || hasRoom(); }, LongestWaitForLarge)) {
                CLOUD_LOG_PLAIN(level::warning) << "defer normal upload task, capacity still full|lsid=" << key
                                                << "|running=" << queues().uploadPoolRunning(false)
                                                << "|limit=" << queues().uploadPoolSize(false);
                queues().pushUploadTask(key);
                break;
            }
        }
        if (!isSmall || (file && !file->gettransferUrl().isEmpty())) {
            schedule(task, isSmall);
            continue;
        }
        int code = 0;
        const CanRun can = mayRun(task, code);
        if (can == CanRun::Settled) continue;
        if (can == CanRun::WaitForFolder) {
            schedule(task, true);
            continue;
        }
        batch.append(task);
        if (batch.size() >= batchLimit) sendBatch();
    }
    if (!mustStop()) return sendBatch();
    for (const FilePtr& task : qAsConst(batch)) queues().pushUploadTask(task->getlsid());
}

void TaskProcessThread::excUpHandle(QSharedPointer<CloudFileBase> task) {
    if (!task) return;
    const QString lsid = task->getlsid();
    const TaskRunPtr run = TaskRun::take(lsid);
    if (!run) return;
    UploadingTaskCache::instance()->add(lsid);
    int code = 0;
    const CanRun can = mayRun(task, code);
    if (can == CanRun::WaitForFolder) {
        run->giveBack();
        return park(task);  // its key stays in the set
    }
    if (can == CanRun::Run) handleTask(task);
    if (run->isMine()) run->giveBack();
    UploadingTaskCache::instance()->remove(lsid);
}

void TaskProcessThread::uploadBatchCreateFiles(QVector<QSharedPointer<CloudFileBase>>& tasks) {
    QMap<int, Files> groups;  // by space; only these two have a request for many
    for (const FilePtr& task : qAsConst(tasks)) {
        const int space = task->businessType;
        if (tasks.size() > 1 && (space == PersonalSpace || space == SafeBoxSpace)) groups[space].append(task);
        else schedule(task, isSmallUploadTask(task));
    }
    for (Files& group : groups) {
        Files ready;
        QVector<TaskRunPtr> runs;
        for (const FilePtr& task : qAsConst(group)) {
            const TaskRunPtr run = TaskRun::take(task->getlsid());
            if (!run || !run->begin()) continue;
            task->recordTimestamp("uploadBatchCreateFiles<bf>");
            ready.append(task);
            runs.append(run);
        }
        if (ready.isEmpty()) continue;
        Files succeeded, failed;
        const qint64 result =
            ready.size() > 1 ? PdsDiskManager::current().uploadBatchCreateFiles(ready, succeeded, failed) : task::Failed;
        for (const FilePtr& task : qAsConst(ready)) task->recordTimestamp("uploadBatchCreateFiles<af>");
        handleUploadBatchFileUrlsResp(result, ready, succeeded, failed);
    }
}

// The thread has the run of every file in the group. Files that the service had already are done; all others go to
// their pool, those without an address to ask for one by themselves.
void TaskProcessThread::handleUploadBatchFileUrlsResp(qint64 result, QVector<QSharedPointer<CloudFileBase>>& group,
                                                      QVector<QSharedPointer<CloudFileBase>>& succeeded,
                                                      QVector<QSharedPointer<CloudFileBase>>&) {
    QStringList folders;
    int accountId = -1;
    for (const FilePtr& task : qAsConst(group)) {
        const bool isThere = result == 0 && succeeded.contains(task) && task->status2 == STAGE_RAPID;
        if (!isThere) {
            if (const TaskRunPtr run = TaskRun::take(task->getlsid())) run->giveBack();
            schedule(task, isSmallUploadTask(task));
            continue;
        }
        if (accountId == -1) accountId = task->accountId;
        if (const QString psid = task->getpsid(); !psid.isEmpty() && !folders.contains(psid)) folders.append(psid);
        afterUploadComplete(task, 0, true, {});
        CLOUD_LOG_PLAIN(level::info) << task->stageTimeToString();
        task->clearStageTimestamp();
        if (task->notifyFlag > 0) NotifyUploadResult(task->getsid(), task->getlocalPath(), 0, {});
    }
    if (folders.isEmpty()) return;
    TransferFacade::current().noticeH5PushListModify(accountId, -1, folders);
    TransferFacade::current().h5PushTransferCount();
}
