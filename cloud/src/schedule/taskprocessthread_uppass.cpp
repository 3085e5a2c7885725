#include <QScopeGuard>
#include <chrono>
#include <numeric>

#include "base/limits.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "net/businesstype.h"
#include "schedule/diskmanager.h"
#include "schedule/queues.h"
#include "schedule/taskprocessthread.h"
#include "transfer/quicksend.h"
#include "uploadends.h"

namespace {

using Files = QVector<FilePtr>;

constexpr auto LongestWait = std::chrono::milliseconds(500);
constexpr auto TimeForMore = std::chrono::milliseconds(10);  // for another file of the batch, when the queue is empty
constexpr int MostInABatch = 30;
constexpr int MostAhead = 4 * MostInABatch;
constexpr qint64 LargestAhead = 256 * 1024;  // on average

QString describe(const CloudFileBase& task) {
    return QString("|task id = %1|task name = ").arg(task.id) + task.getname() +
           QString("|task status = %1").arg(task.status);
}
QString describePool(bool fast) { return "|" + queues().describeUploadPool(fast, 8); }

// To its pool. What can't go there now waits on the queue; a gate that opens calls it again.
void schedule(const FilePtr& task, bool fast) {
    task->recordTimestamp("schudleUpTask");
    if (!queues().scheduleUpTask(task, fast)) queues().pushUploadTask(task->getlsid());
}

bool hasWorkerForLarge() { return queues().uploadPoolActive(false) < std::max(1, queues().uploadPoolSize(false)); }

// Large files that have come before there was a worker for them. Small ones pass them meanwhile.
class LargeOnes {
public:
    ~LargeOnes() { queues().pushUploadTasks(m_keys); }
    bool areWaiting() const { return !m_keys.isEmpty(); }
    bool mayBegin() const { return areWaiting() && hasWorkerForLarge(); }
    void add(const QString& key) { m_keys.append(key); }
    void beginNext() {
        const FilePtr task = cache().at(m_keys.takeFirst());
        if (task && task->status == STATUS_UP_WAIT) schedule(task, false);
    }

private:
    QStringList m_keys;
};

// Whether it is to be created at the service together with others. If not, it has gone to its pool or was settled.
bool isForBatch(TaskProcessThread& tests, const FilePtr& task, bool isSmall) {
    const auto file = task.dynamicCast<CloudFile>();
    if (task->size >= limits::SmallestSlicedUpload || (file && !file->gettransferUrl().isEmpty())) {
        schedule(task, isSmall);
        return false;
    }
    int code = 0;
    const auto can = tests.mayRun(task, code);
    if (can == TaskProcessThread::CanRun::WaitForFolder) queues().enqueueWaitDir(task->getlsid());
    return can == TaskProcessThread::CanRun::Run;
}

// How many files more than there are workers may be created at the service. Tiny ones are sent faster than they
// are created; of larger ones it would only make addresses grow old.
int mostAhead(const Files& batch) {
    const auto add = [](qint64 sum, const FilePtr& task) { return sum + task->size; };
    const qint64 bytes = std::accumulate(batch.begin(), batch.end(), qint64(0), add);
    return bytes <= LargestAhead * batch.size() ? MostAhead : 0;
}

// Keeps the files of one folder upload together: those of other folders stay on the queue while it has files
// that still wait, unless these take too long to come. Files that were queued by themselves are never held
// back.
class FolderOrder {
public:
    FolderOrder() : m_root(queues().firstUploadPoolFolder()) {
        if (m_root.isEmpty()) m_root = queues().oldestQueuedUploadFolder();
    }
    const QString& root() const { return m_root; }

    void accept(const CloudFileBase& task) {
        const QString root = task.getsourceLsid();
        if (root.isEmpty()) return;
        moveTo(root);
        CLOUD_LOG_PLAIN(level::info) << " currentUploadRootLsid waitCount:" << waiting() << describe(task);
    }

    // The queue has only files of other folders.
    void awaitMore(const std::function<bool()>& mustStop) {
        const auto hasChanged = [&] {
            return mustStop() || queues().hasUploadOf(m_root) || queues().firstUploadPoolFolder() != m_root ||
                   waiting() <= 0;
        };
        if (hasChanged()) return letOthersIn();
        const int backoffMs = std::min(100 << m_rounds++, 500);
        logDeferral(backoffMs);
        if (queues().bells.uploads.await(hasChanged, std::chrono::milliseconds(backoffMs)) || m_rounds >= MostRounds)
            letOthersIn();
    }

private:
    static constexpr int MostRounds = 3;
    static constexpr auto TimeBetweenLines = std::chrono::seconds(5);

    void moveTo(const QString& root) {
        if (root != m_root) m_rounds = 0;
        m_root = root;
    }
    void letOthersIn() {
        if (!queues().hasUploadOf(m_root)) moveTo(queues().oldestQueuedUploadFolder());
    }
    // Files of the current folder that wait and are in nobody's hands yet, or are being created: these have to be in
    // the pools before others.
    int waiting() const {
        const auto folder = cache().getCloudFolderByLsid(m_root);
        if (!folder) return 0;
        return queues().uploadsInCreationOf(m_root) + folder->totalChildCount - folder->finishedChildCount -
               folder->errorChildCount - folder->pausedChildCount - folder->downloadingChildCount -
               folder->uploadingChildCount - queues().waitingUploadsOf(m_root);
    }
    void logDeferral(int backoffMs) {
        const auto now = std::chrono::steady_clock::now();
        if (m_hasLogged && now - m_lastLine < TimeBetweenLines) {
            m_suppressed++;
            return;
        }
        CLOUD_LOG_PLAIN(level::info) << "defer upload task by folder order|currentRoot=" << m_root
                                     << "|deferRounds=" << m_rounds << "|backoffMs=" << backoffMs
                                     << "|suppressedRounds=" << std::exchange(m_suppressed, 0)
                                     << "|queueSize=" << queues().uploadQueueSize() << describePool(false)
                                     << describePool(true);
        m_hasLogged = true;
        m_lastLine = now;
    }

    QString m_root;
    int m_rounds = 0, m_suppressed = 0;
    bool m_hasLogged = false;
    std::chrono::steady_clock::time_point m_lastLine;
};

}  // namespace

// One pass: the files of one folder upload go before those of the next, small ones are created at the service
// together. What the pass has in hand at its end goes back to the queue.
void TaskProcessThread::upHandle() {
    const int capacity = std::max(1, queues().uploadPoolSize(false) + queues().uploadPoolSize(true));
    const int batchLimit = std::min(2 * capacity, MostInABatch);
    const std::function<bool()> mustStop = [this] {
        return isStopRequested() || queues().isClearUp() || queues().isPauseUploadAll();
    };
    Files batch;
    QString key;
    const auto giveBack = qScopeGuard([&] {  // after a throw also what it was looking at
        for (const FilePtr& task : qAsConst(batch)) queues().pushUploadTask(task->getlsid());
        if (std::uncaught_exceptions() > 0 && !key.isEmpty()) queues().pushUploadTask(key);
    });
    int ahead = 0;
    const auto sendBatch = [&] {
        if (batch.isEmpty()) return;
        ahead = mostAhead(batch);
        queues().scheduleUploadBatch(batch);
        batch.clear();
    };
    const auto hasRoom = [&] { return queues().totalActiveUploads() < capacity + ahead; };
    FolderOrder order;
    LargeOnes large;
    while ((large.areWaiting() || !queues().isUploadQueueEmpty()) && !mustStop()) {
        if (large.mayBegin()) {
            large.beginNext();
            continue;
        }
        if (!hasRoom() || queues().isUploadQueueEmpty()) {
            sendBatch();
            const auto mayGoOn = [&] {
                return mustStop() || large.mayBegin() || (hasRoom() && !queues().isUploadQueueEmpty());
            };
            queues().bells.uploads.await(mayGoOn, LongestWait);
            continue;
        }
        key = queues().takeUploadTaskNow(order.root());  // a pause may have emptied the queue
        if (key.isEmpty()) {
            sendBatch();
            if (!queues().isUploadQueueEmpty()) order.awaitMore(mustStop);
            continue;
        }
        const FilePtr task = cache().at(key);
        if (!task) continue;
        if (task->status != STATUS_UP_WAIT) {  // a key that came twice or late
            CLOUD_LOG_PLAIN(level::info) << "failed " << describe(*task);
            continue;
        }
        task->recordTimestamp("enterBatchTask");
        order.accept(*task);
        if (task->getname().trimmed().isEmpty()) {
            if (const TaskRunPtr run = TaskRun::take(key)) run->end(task::ParameterRefused);
            continue;
        }
        const bool isSmall = isSmallUploadTask(task);
        if (!isSmall && !hasWorkerForLarge()) {
            large.add(key);
            continue;
        }
        if (!isForBatch(*this, task, isSmall)) continue;
        batch.append(task);
        if (batch.size() >= batchLimit) sendBatch();
        queues().bells.uploads.await([&] { return mustStop() || !queues().isUploadQueueEmpty(); }, TimeForMore);
    }
    if (!mustStop()) sendBatch();
}

void TaskProcessThread::park(const TaskRunPtr& run) {
    const CloudFileBase& task = *run->task();
    CLOUD_LOG_PLAIN(level::info) << "[PERF] wait-dir enqueue |lsid=" << task.getlsid() << " |name=" << task.getname()
                                 << " |plsid=" << task.getplsid();
    UploadingTaskCache::instance()->remove(task.getlsid());
    run->park();
    queues().bells.repairs.ring();  // its folder may have no task
}

void TaskProcessThread::excUpHandle(QSharedPointer<CloudFileBase> task) {
    if (!task) return;
    const QString lsid = task->getlsid();
    const TaskRunPtr run = TaskRun::take(lsid);
    if (!run) {  // paused, stopped, done, or in other hands
        CLOUD_LOG_PLAIN(level::info) << "failed " << describe(*task);
        return;
    }
    UploadingTaskCache::instance()->add(lsid);
    int code = 0;
    const CanRun can = mayRun(task, code);
    if (can == CanRun::WaitForFolder) return park(run);
    const auto leave = qScopeGuard([&lsid] { UploadingTaskCache::instance()->remove(lsid); });
    if (can == CanRun::Run) handleTask(task);
    if (run->isMine()) run->giveBack();
}

void TaskProcessThread::uploadBatchCreateFiles(QVector<QSharedPointer<CloudFileBase>>& tasks) try {
    QMap<int, Files> groups;  // by space; only these two have a request for many
    for (const FilePtr& task : qAsConst(tasks)) {
        const int space = task->businessType;
        if (tasks.size() > 1 && (space == PersonalSpace || space == SafeBoxSpace))
            groups[space].append(task);
        else
            schedule(task, isSmallUploadTask(task));
    }
    for (Files& group : groups) {
        Files ready;
        QVector<TaskRunPtr> runs;
        for (const FilePtr& task : qAsConst(group)) {
            const TaskRunPtr run = TaskRun::take(task->getlsid());
            if (!run || runs.contains(run) || !run->begin()) continue;  // a key may come twice
            task->recordTimestamp("uploadBatchCreateFiles<bf>");
            ready.append(task);
            runs.append(run);
        }
        if (ready.isEmpty()) continue;
        Files succeeded, failed;
        const qint64 result = task::codeOf([&] {
            return ready.size() > 1 ? PdsDiskManager::current().uploadBatchCreateFiles(ready, succeeded, failed)
                                    : qint64(task::Failed);
        });
        for (const FilePtr& task : qAsConst(ready)) task->recordTimestamp("uploadBatchCreateFiles<af>");
        handleUploadBatchFileUrlsResp(result, ready, succeeded, failed);
    }
} catch (...) {  // what had a run has failed, and no queue has the keys of the others
    for (const FilePtr& task : qAsConst(tasks)) schedule(task, isSmallUploadTask(task));
    throw;
}

// What is sent faster than another thread wakes for it.
void TaskProcessThread::sendAhead(const QVector<TaskRunPtr>& runs) {
    QVector<QuickFile> files;
    for (const TaskRunPtr& run : runs) {
        const auto file = run->task().staticCast<CloudFile>();
        files.append({file->gettransferUrl(), file->getlocalPath(), file->size, [run] { return !run->isRevoked(); }});
    }
    quickSendAhead(files, queues().uploadsAheadAtATime(), [&](int index, bool isTaken) {
        const FilePtr task = runs[index]->task();
        if (isTaken && !runs[index]->isRevoked()) return excUpHandle(task);  // with the same run
        runs[index]->giveBack();
        schedule(task, isSmallUploadTask(task));
    });
}

// The thread has the run of every file in the group. Files that the service had already are done; all others
// go to their pool, those without an address to ask for one by themselves.
void TaskProcessThread::handleUploadBatchFileUrlsResp(qint64 result, QVector<QSharedPointer<CloudFileBase>>& group,
                                                      QVector<QSharedPointer<CloudFileBase>>& succeeded,
                                                      QVector<QSharedPointer<CloudFileBase>>& failed) {
    QVector<TaskRunPtr> there, tiny;
    for (const FilePtr& task : qAsConst(group)) {
        const TaskRunPtr run = TaskRun::take(task->getlsid());
        if (run && result == 0 && succeeded.contains(task) && task->status2 == STAGE_RAPID) {
            there.append(run);
            continue;
        }
        if (result == 0 && !succeeded.contains(task) && !failed.contains(task))
            CLOUD_LOG_PLAIN(level::warning)
                << " fallback schedule missing batch upload task|task lsid=" << task->getlsid()
                << "|task name=" << task->getname() << "|task size=" << task->size;
        if (run && result == 0 && succeeded.contains(task) && task->size <= largestSentAhead) {
            tiny.append(run);
            continue;
        }
        if (run) run->giveBack();
        schedule(task, isSmallUploadTask(task));
    }
    UploadEnds ends;  // the host hears of them at last: it may wait for the others
    if (!there.isEmpty()) ends.endSent(there);
    sendAhead(tiny);
}
