#include "base/mapped.h"
#include "schedule/queues.h"

#include "base/async/processend.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "cache/taskqueues.h"
#include "schedule/endoftransfers.h"
#include "schedule/taskprocessthread.h"
#include "transfer/downloadqueues.h"

template class Singleton<TaskQueueManager>;

using Keys = TaskBook::Keys;

static TaskBook& book() { return cache().book(); }

TaskQueueManager::TaskQueueManager()
    : m_uploads("uploadThread", {10, 10, 4}, kindOf,
                [](const QString& key) { TaskProcessThread(TaskProcessThread::Uploads).beginUpload(key); }),
      m_downloads("downloadThread", {MostLargeDownloads, 5}, kindOf,
                  [](const QString& key) { TaskProcessThread(TaskProcessThread::Downloads).beginDownload(key); }) {
    installRunners();
    // These steps end the pools even if there is no façade. A façade's own step has to run first: it ends other threads
    // that use the pools, such as those of the mounted drive. Steps of one stage run in the order in which they were
    // registered. So the step that waits for the pools is registered last, when the process is already ending.
    ProcessEnd::atEnd(ProcessEnd::StopWork, [] {
        const auto hasEnded = [] { return instance()->stopAllPools(); };
        ProcessEnd::atEnd(ProcessEnd::AwaitWork, [hasEnded] {
            if (!hasEnded()) ProcessEnd::leaveRunning(hasEnded);
        });
    });
}

TaskQueueManager::~TaskQueueManager() = default;

void TaskQueueManager::installRunners() {
    m_collectorCompletePool.setRunner([this](UploadCompletePtr entry) {
        std::vector<UploadCompletePtr> entries{std::move(entry)};
        preBatchUploadComplete(entries);
    });
    m_arrivalPool.setRunner([this](const ArrivalPtr& arrival) { placeWaiting(arrival); });
    m_placedPool.setRunner([this](const std::shared_ptr<Arrivals>& placed) { endPlaced(*placed); });
    m_batchCompletePool.setRunner([this](UploadCompleteBatch batch) {
        const Patience patience = untilTransfersEnd();
        handleBatchUploadComplete(batch);
    });
}

// ---- queues ----

void TaskQueueManager::pushNonUpDownTask(const QString& key) { pushNonUpDownTasks({key}); }
void TaskQueueManager::pushNonUpDownTasks(const QStringList& keys) {
    if (keys.isEmpty()) return;
    book().noteQueued(keys.toVector());
    m_nonUpDownQueue.put(keys);
    bells.otherTasks.ring();
}
void TaskQueueManager::enqueueNonUpDownFront(const QString& key) { enqueueNonUpDownFront(QStringList{key}); }
void TaskQueueManager::enqueueNonUpDownFront(const QStringList& keys) {
    CLOUD_LOG_PLAIN(level::info) << "[PERF] enqueueNonUpDownFront count=" << keys.size()
                                 << " waitingBefore=" << m_nonUpDownQueue.size()
                                 << " first=" << (keys.isEmpty() ? QString() : keys.first());
    book().noteQueued(keys.toVector());
    m_nonUpDownQueue.putFront(keys);
    bells.otherTasks.ring();
}
bool TaskQueueManager::containsNonUpDownTask(const QString& key) const {
    return m_nonUpDownQueue.contains(key) || isWaitingForDir(key);
}
void TaskQueueManager::removeNonUpDown(const QStringList& keys) {
    m_nonUpDownQueue.remove(keys);
    releaseWaitDirs(keys);
}

static QStringList knownKeys(const QVector<int>& ids) {
    return gathered<QStringList>(ids, [](int id) { return cache().lsidById(id); });
}
void TaskQueueManager::removeUploadsByIds(const QVector<int>& ids) { removeUp(knownKeys(ids)); }
void TaskQueueManager::removeDownloadsByIds(const QVector<int>& ids) { removeDown(knownKeys(ids)); }
void TaskQueueManager::removeNonUpDownByIds(const QVector<int>& ids) { removeNonUpDown(knownKeys(ids)); }
void TaskQueueManager::removeScanTasksByIds(const QVector<int>& ids) { removeScanTasks(knownKeys(ids)); }

void TaskQueueManager::removeUp(const QStringList& keys) {
    m_uploads.remove(keys);
    releaseWaitDirs(keys);
    const QSet<QString> wanted(keys.begin(), keys.end());
    for (const QString& key : UploadingTaskCache::instance()->get())  // this list is much shorter than `keys` may be
        if (wanted.contains(key)) UploadingTaskCache::instance()->remove(key);
}
void TaskQueueManager::removeDown(const QStringList& keys) { m_downloads.remove(keys); }

bool TaskQueueManager::isUploading(const QString& key) const {
    return m_uploads.contains(key) || book().hasRun(key) || isWaitingForDir(key);
}
bool TaskQueueManager::isDownloading(const QString& key) const { return m_downloads.contains(key); }

// ---- all tasks at once ----

bool TaskQueueManager::clearUploadPools() {
    UploadingTaskCache::instance()->clear();
    m_uploads.clear();
    m_apart->clear();
    return true;
}
bool TaskQueueManager::clearDownloadPools() {
    m_downloads.clear();
    m_apart->clear();
    return true;
}
void TaskQueueManager::clearFolderQueues() {
    m_nonUpDownQueue.clear();
    m_scanQueue.clear();
}

bool TaskQueueManager::hasOtherUploadActivity(const QString& key) const {
    const auto inWork = book().inWork(Direction::Up);
    return std::any_of(inWork.begin(), inWork.end(),
                       [&key](const FilePtr& task) { return task->nodeType == NodeFile && task->getlsid() != key; });
}

// ---- gates ----

static void setGate(Gate gate, bool isShut) {
    isShut ? book().shut(gate) : book().open(gate);
    TaskQueueManager::Bells& bells = TaskQueueManager::instance()->bells;
    (gate == Gate::StopDownloads ? bells.downloads : bells.uploads).ring();
}
void TaskQueueManager::setClearUp(bool on) { setGate(Gate::StopUploads, on); }
bool TaskQueueManager::isClearUp() const { return book().isShut(Gate::StopUploads); }
void TaskQueueManager::setPauseUploadAll(bool on) { setGate(Gate::PauseUploads, on); }
bool TaskQueueManager::isPauseUploadAll() const { return book().isShut(Gate::PauseUploads); }
void TaskQueueManager::setClearDown(bool on) { setGate(Gate::StopDownloads, on); }
bool TaskQueueManager::isClearDown() const { return book().isShut(Gate::StopDownloads); }

// ---- batches of stopped uploads ----

void TaskQueueManager::addStopUploadKey(const QString& seqNo) {
    const auto keys = m_stopUploadKeys.hold();
    if (!seqNo.isEmpty() && !keys->contains(seqNo)) keys->append(seqNo);
}

// ---- upload folders that no task makes ----

void TaskQueueManager::addBlockRepairRequest(const BlockData& request) {
    {
        const auto known = m_blockFolders.hold();
        if (known->contains(request)) return;
        known->append(request);
    }
    bells.repairs.ring();
}

// ---- scans ----

void TaskQueueManager::addScanTask(const QString& key) {
    if (!key.isEmpty()) book().askScan(key);  // askScan() also queues the key
}
bool TaskQueueManager::tryBeginScan(const QString& key) {
    if (book().beginScan(key)) return true;
    if (book().scanOf(key)) book().askScan(key);  // scans again after the scan that is running
    return false;
}
void TaskQueueManager::finishScan(const QString& key) {
    if (const TaskScanPtr scan = book().scanOf(key)) book().endScan(scan, task::Ok);
}

// ---- parked uploads ----

void TaskQueueManager::enqueueWaitDir(const QString& key) {
    book().park(key);
    bells.repairs.ring();  // the repair loop checks whether the folder has a task
}
QStringList TaskQueueManager::waitDirChildren(const QString& parentKey) const {
    return book().parkedBelow(parentKey).toList();
}
void TaskQueueManager::releaseWaitDir(const QString& key) { releaseWaitDirs({key}); }
void TaskQueueManager::releaseWaitDirs(const QStringList& keys) { book().unpark(keys.toVector()); }
bool TaskQueueManager::isWaitingForDir(const QString& key) const { return book().isParked(key); }

// ---- jobs ----

static void schedule(ThreadPool& pool, const char* text, std::function<void()> job, const QString& source) {
    const QString counts = QString("waitingSize=%1 runningThreadSize=%2 source=%3")
                               .arg(pool.waitingCount())
                               .arg(pool.threadCount())
                               .arg(source);
    CLOUD_LOG_PLAIN(level::info) << text << "begin: " << counts;
    auto work = [job = std::move(job)] {
        const Patience patience = untilTransfersEnd();
        job();
    };
    if (pool.enqueue(std::move(work)) == ThreadPool::CreationBacksOff)
        CLOUD_LOG_PLAIN(level::critical) << text << "blocked: " << counts;
    CLOUD_LOG_PLAIN(level::info) << text << "end: " << counts;
}
void TaskQueueManager::scheduleGenericTask(std::function<void()> job, const QString& source) {
    schedule(m_genericTaskPool, "[ThreadPool:genericTaskThread] scheduleGenericTask ", std::move(job), source);
}
void TaskQueueManager::scheduleGenericNonUpDownTask(std::function<void()> job, const QString& source) {
    schedule(m_genericNonUpDownPool, "[ThreadPool:scheduleGenericNonUpDownTask] scheduleGenericNonUpDownTask ",
             std::move(job), source);
}

// ---- the ports of earlier rooms ----

namespace {

class QueuesForCache : public TaskQueues {
public:
    void queue(const Ready& ready) override { queues().queueReady(ready); }
    Pool uploadPool(bool fast) const override {
        return {queues().uploadPoolSize(fast), queues().uploadPoolWaiting(fast)};
    }
    Pool downloadPool(bool fast) const override {
        return {queues().downloadPoolSize(fast), queues().downloadPoolWaiting(fast)};
    }
};

class QueuesForAdmission : public DownloadQueues {
public:
    unsigned globalLimit() const override { return unsigned(queues().downloadGlobalLimit()); }
    Bell& bell() override { return queues().bells.downloads; }
};

}  // namespace

void TaskQueueManager::installPorts() {
    static QueuesForCache forCache;
    static QueuesForAdmission forAdmission;
    TaskQueues::setCurrent(&forCache);
    DownloadQueues::setCurrent(&forAdmission);
}

void TaskQueueManager::queueReady(const TaskQueues::Ready& ready) {
    m_uploads.put(ready.uploads);
    m_downloads.put(ready.downloads);
    m_nonUpDownQueue.putFront(ready.uploadFolders);
    m_nonUpDownQueue.put(ready.downloadFolders);
    m_scanQueue.putNew(ready.scans);
    if (!ready.uploadFolders.isEmpty() || !ready.downloadFolders.isEmpty()) bells.otherTasks.ring();
    if (!ready.scans.isEmpty()) bells.scans.ring();
}
