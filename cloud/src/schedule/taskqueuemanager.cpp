#include "base/mapped.h"
#include "schedule/queues.h"

#include "base/async/processend.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "cache/taskqueues.h"
#include "schedule/taskprocessthread.h"
#include "schedule/transfersend.h"
#include "transfer/downloadqueues.h"

using Keys = TaskBook::Keys;

static TaskBook& book() { return cache().book(); }

TaskQueueManager::TaskQueueManager()
    : m_normalDownloadPool(std::make_shared<TransferPool>(0, 5, 60000, "normalDownloadThread")),
      m_fastDownloadPool(std::make_shared<TransferPool>(0, 5, 60000, "fastDownloadThread")),
      m_normalUploadPool(std::make_shared<TransferPool>(0, 10, 60000, "normalUploadThread")),
      m_fastUploadPool(std::make_shared<TransferPool>(0, 10, 60000, "fastUploadThread")),
      m_batchCreatePool(std::make_shared<TaskThreadPool<UploadBatch>>(0, 4, 60000, "batchCreateThread")),
      m_collectorCompletePool(std::make_shared<TaskThreadPool<UploadCompletePtr>>(1, 1, 0, "collectorCompleteThread")),
      m_batchCompletePool(std::make_shared<TaskThreadPool<UploadCompleteBatch>>(0, 5, 60000, "batchCompleteThread")),
      m_arrivalPool(std::make_shared<TaskThreadPool<ArrivalPtr>>(0, 2, 60000, "arrivalThread")),
      m_placedPool(std::make_shared<TaskThreadPool<std::shared_ptr<Arrivals>>>(0, 1, 60000, "placedThread")),
      m_genericTaskPool(std::make_shared<ThreadPool>(0, 10, 60000, "genericTaskThread")),
      m_genericNonUpDownPool(std::make_shared<ThreadPool>(0, 10, 60000, "genericNonUpDownThread")) {
    installRunners();
    // Hosts that call the disk managers themselves have no façade that ends the pools. Where there is one, its loops end
    // first: they register earlier than a step that comes into being only now.
    ProcessEnd::atEnd(ProcessEnd::StopWork, [] {
        const auto hasEnded = [] { return instance()->stopAllPools(); };
        ProcessEnd::atEnd(ProcessEnd::AwaitWork, [hasEnded] {
            if (!hasEnded()) ProcessEnd::leaveRunning(hasEnded);
        });
    });
}

TaskQueueManager::~TaskQueueManager() = default;

void TaskQueueManager::installRunners() {
    const auto download = [](QSharedPointer<CloudFileBase> task) {
        const Patience patience = untilTransfersEnd();
        TaskProcessThread(TaskProcessThread::Downloads).excDownHandle(task);
    };
    const auto upload = [](QSharedPointer<CloudFileBase> task) {
        const Patience patience = untilTransfersEnd();
        TaskProcessThread(TaskProcessThread::Uploads).excUpHandle(task);
    };
    const auto labelOf = [](const FilePtr& task) {
        return task ? PoolLabel{task->getlsid(), task->getsourceLsid(), isLimitedTask(task)} : PoolLabel();
    };
    for (const bool fast : {false, true}) {
        downloadPool(fast).setRunner(download);
        downloadPool(fast).setAfterEach([this] {
            shareSmallDownloads();
            bells.downloads.ring();
        });
        uploadPool(fast).setRunner(upload);
        uploadPool(fast).setAfterEach([this, fast] {
            constexpr int SomeEnds = 8;  // as long as files wait for a worker, their loop needn't wake for each
            if (uploadPoolWaiting(fast) % SomeEnds == 0) bells.uploads.ring();
        });
        for (TransferPool* pool : {&downloadPool(fast), &uploadPool(fast)}) pool->setLabels(labelOf);
    }
    m_batchCreatePool->setRunner([](UploadBatch batch) {
        const Patience patience = untilTransfersEnd();
        QVector<FilePtr> tasks = *batch;
        TaskProcessThread(TaskProcessThread::Uploads).uploadBatchCreateFiles(tasks);
    });
    m_batchCreatePool->setAfterEach([this] { bells.uploads.ring(); });
    m_collectorCompletePool->setRunner([this](UploadCompletePtr entry) {
        std::vector<UploadCompletePtr> entries{std::move(entry)};
        preBatchUploadComplete(entries);
    });
    m_arrivalPool->setRunner([this](const ArrivalPtr& arrival) { placeWaiting(arrival); });
    m_placedPool->setRunner([this](const std::shared_ptr<Arrivals>& placed) { endPlaced(*placed); });
    m_batchCompletePool->setRunner([this](UploadCompleteBatch batch) {
        const Patience patience = untilTransfersEnd();
        handleBatchUploadComplete(batch);
    });
}

// ---- queues ----

// By key, for the order in which folders go up.
static QStringList rootsOf(const QStringList& keys) {
    return mapped<QStringList>(keys, [](const QString& key) {
        const auto task = cache().at(key);
        return task ? task->getsourceLsid() : QString();
    });
}

// By key, so that small downloads can be taken without the large ones before them.
constexpr char SmallFiles[] = "small", LargeFiles[] = "large";
static QStringList sizesOf(const QStringList& keys) {
    return mapped<QStringList>(keys, [](const QString& key) {
        return TaskQueueManager::isLimitedTask(cache().at(key)) ? LargeFiles : SmallFiles;
    });
}

void TaskQueueManager::pushUploadTask(const QString& key) { pushUploadTasks({key}); }
void TaskQueueManager::pushUploadTasks(const QStringList& keys) {
    if (keys.isEmpty()) return;
    book().called(keys.toVector());
    m_uploadQueue.putNew(keys, rootsOf(keys));
    bells.uploads.ring();
}
QString TaskQueueManager::takeUploadTaskNow(const QString& root) { return m_uploadQueue.takeNowOf(root); }

void TaskQueueManager::pushDownloadTask(const QString& key) { pushDownloadTasks({key}); }
void TaskQueueManager::pushDownloadTasks(const QStringList& keys) {
    if (keys.isEmpty()) return;
    book().called(keys.toVector());
    m_downloadQueue.putNew(keys, sizesOf(keys));
    bells.downloads.ring();
}
QString TaskQueueManager::takeSmallDownloadNow() { return m_downloadQueue.takeNowOf(SmallFiles); }
bool TaskQueueManager::hasSmallDownload() const { return m_downloadQueue.containsOf(SmallFiles); }
void TaskQueueManager::returnLargeDownload(const QString& key) { m_downloadQueue.putFront({key}, LargeFiles); }

void TaskQueueManager::pushNonUpDownTask(const QString& key) { pushNonUpDownTasks({key}); }
void TaskQueueManager::pushNonUpDownTasks(const QStringList& keys) {
    if (keys.isEmpty()) return;
    book().called(keys.toVector());
    m_nonUpDownQueue.put(keys);
    bells.otherTasks.ring();
}
void TaskQueueManager::enqueueNonUpDownFront(const QString& key) { enqueueNonUpDownFront(QStringList{key}); }
void TaskQueueManager::enqueueNonUpDownFront(const QStringList& keys) {
    CLOUD_LOG_PLAIN(level::info) << "[PERF] enqueueNonUpDownFront count=" << keys.size()
                                 << " waitingBefore=" << m_nonUpDownQueue.size()
                                 << " first=" << (keys.isEmpty() ? QString() : keys.first());
    book().called(keys.toVector());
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

static void cancelWaiting(TaskThreadPool<QSharedPointer<CloudFileBase>>& pool, const QSet<QString>& keys) {
    const auto removed = pool.remove(keys);
    if (!removed.empty()) CLOUD_LOG(level::critical) << " cancelled size=" << removed.size();
}
void TaskQueueManager::removeUp(const QStringList& keys) {
    m_uploadQueue.remove(keys);
    releaseWaitDirs(keys);
    const QSet<QString> wanted(keys.begin(), keys.end());
    for (const QString& key : UploadingTaskCache::instance()->get())  // far fewer than may be asked for
        if (wanted.contains(key)) UploadingTaskCache::instance()->remove(key);
    for (const bool fast : {false, true}) cancelWaiting(uploadPool(fast), wanted);
    bells.uploads.ring();
}
void TaskQueueManager::removeDown(const QStringList& keys) {
    const QSet<QString> wanted(keys.begin(), keys.end());
    for (const bool fast : {false, true}) cancelWaiting(downloadPool(fast), wanted);
    m_downloadQueue.remove(keys);
    bells.downloads.ring();
}

bool TaskQueueManager::isUploading(const QString& key) const {
    const auto isIn = [&key](const TransferPool& pool) { return pool.isWaiting(key) || pool.isRunning(key); };
    return m_uploadQueue.contains(key) || isIn(uploadPool(false)) || isIn(uploadPool(true)) || isWaitingForDir(key);
}
bool TaskQueueManager::isDownloading(const QString& key) const {
    return m_downloadQueue.contains(key) || downloadPool(false).isWaiting(key) || downloadPool(true).isWaiting(key);
}

// ---- everything at once ----

bool TaskQueueManager::clearUploadPools() {
    m_batchCreatePool->cancelAll();
    for (const bool fast : {false, true}) uploadPool(fast).cancelAll();
    UploadingTaskCache::instance()->clear();
    m_uploadQueue.clear();
    bells.uploads.ring();
    return true;
}
bool TaskQueueManager::clearDownloadPools() {
    for (const bool fast : {false, true}) downloadPool(fast).cancelAll();
    m_downloadQueue.clear();
    bells.downloads.ring();
    return true;
}
void TaskQueueManager::clearFolderQueues() {
    m_nonUpDownQueue.clear();
    m_scanQueue.clear();
}

// What was in a pool may still run: another request may have put it there a moment ago.
template <class Tasks>
static QStringList keysOf(const Tasks& tasks) {
    return mapped<QStringList>(tasks, &CloudFileBase::getlsid);
}
int TaskQueueManager::cancelAllUpWaitingTasks() {
    QStringList keys;
    for (const UploadBatch& batch : m_batchCreatePool->takeWaiting()) keys += keysOf(*batch);
    for (const bool fast : {false, true}) keys += keysOf(uploadPool(fast).takeWaiting());
    pushUploadTasks(keys);
    if (!keys.isEmpty()) CLOUD_LOG(level::critical) << " cancelled waiting upload tasks size=" << keys.size();
    return keys.size();
}
int TaskQueueManager::cancelAllDownWaitingTasks() {
    QStringList keys;
    for (const bool fast : {false, true}) keys += keysOf(downloadPool(fast).takeWaiting());
    pushDownloadTasks(keys);
    if (!keys.isEmpty()) CLOUD_LOG(level::critical) << " cancelled waiting download tasks size=" << keys.size();
    return keys.size();
}

bool TaskQueueManager::hasOtherUploadActivity(const QString& key) const {
    if (waitingUploads() != 0) return true;
    for (const bool fast : {false, true})
        for (const auto& task : uploadPool(fast).runningTasks())
            if (key.isEmpty() || task->getlsid() != key) return true;
    return false;
}

// ---- flags ----

static void setGate(Gate gate, bool isShut) {
    isShut ? book().shut(gate) : book().open(gate);
    TaskQueueManager::Bells& bells = TaskQueueManager::instance()->bells;
    (gate == Gate::ClearDown ? bells.downloads : bells.uploads).ring();
}
void TaskQueueManager::setClearUp(bool on) { setGate(Gate::ClearUp, on); }
bool TaskQueueManager::isClearUp() const { return book().isShut(Gate::ClearUp); }
void TaskQueueManager::setPauseUploadAll(bool on) { setGate(Gate::PauseUploads, on); }
bool TaskQueueManager::isPauseUploadAll() const { return book().isShut(Gate::PauseUploads); }
void TaskQueueManager::setClearDown(bool on) { setGate(Gate::ClearDown, on); }
bool TaskQueueManager::isClearDown() const { return book().isShut(Gate::ClearDown); }

// ---- batches that are being stopped ----

void TaskQueueManager::addStopUploadKey(const QString& seqNo) {
    const auto keys = m_stopUploadKeys.hold();
    if (!seqNo.isEmpty() && !keys->contains(seqNo)) keys->append(seqNo);
}

// ---- folders whose record is missing ----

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
    if (!key.isEmpty()) book().askScan(key);  // which puts it on the queue
}
bool TaskQueueManager::tryBeginScan(const QString& key) {
    if (book().beginScan(key)) return true;
    if (book().scanOf(key)) book().askScan(key);  // once more, when that has ended
    return false;
}
void TaskQueueManager::finishScan(const QString& key) {
    if (const TaskScanPtr scan = book().scanOf(key)) book().endScan(scan, task::Ok);
}

// ---- tasks that wait for the folder above them ----

void TaskQueueManager::enqueueWaitDir(const QString& key) {
    book().park(key);
    bells.repairs.ring();  // its folder may have no task
}
QStringList TaskQueueManager::waitDirChildren(const QString& parentKey) const {
    return book().parkedBelow(parentKey).toList();
}
void TaskQueueManager::releaseWaitDir(const QString& key) { releaseWaitDirs({key}); }
void TaskQueueManager::releaseWaitDirs(const QStringList& keys) { book().unpark(keys.toVector()); }
bool TaskQueueManager::isWaitingForDir(const QString& key) const { return book().isParked(key); }

// ---- jobs ----

void TaskQueueManager::scheduleNamed(ThreadPool& pool, const char* name, std::function<void()> job,
                                     const QString& source) {
    const QString text =
        QString("[ThreadPool:%1] %2 ")
            .arg(name, &pool == m_genericTaskPool.get() ? "scheduleGenericTask" : "scheduleGenericNonUpDownTask");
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
    scheduleNamed(*m_genericTaskPool, "genericTaskThread", std::move(job), source);
}
void TaskQueueManager::scheduleGenericNonUpDownTask(std::function<void()> job, const QString& source) {
    scheduleNamed(*m_genericNonUpDownPool, "scheduleGenericNonUpDownTask", std::move(job), source);
}

// ---- what earlier rooms ask ----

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
    Load total() const override {
        return {unsigned(queues().runningDownloads()), unsigned(queues().waitingDownloads())};
    }
    Load limited() const override {
        return {unsigned(queues().limitedRunningDownloads()), unsigned(queues().limitedWaitingDownloads())};
    }
    unsigned globalLimit() const override { return unsigned(queues().downloadGlobalLimit()); }
    bool isDownloading(const QString& key) const override { return queues().isDownloading(key); }
    void pushDownloadTask(const QString& key) override { queues().pushDownloadTask(key); }
    bool await(const Bell::Test& test, std::chrono::milliseconds limit) override {
        return queues().bells.downloads.await(test, limit);
    }
};

}  // namespace

void TaskQueueManager::installPorts() {
    static QueuesForCache forCache;
    static QueuesForAdmission forAdmission;
    TaskQueues::setCurrent(&forCache);
    DownloadQueues::setCurrent(&forAdmission);
}

void TaskQueueManager::queueReady(const TaskQueues::Ready& ready) {
    m_uploadQueue.putNew(ready.uploads, rootsOf(ready.uploads));
    m_downloadQueue.putNew(ready.downloads, sizesOf(ready.downloads));
    m_nonUpDownQueue.putFront(ready.uploadFolders);
    m_nonUpDownQueue.put(ready.downloadFolders);
    m_scanQueue.putNew(ready.scans);
    if (!ready.uploads.isEmpty()) bells.uploads.ring();
    if (!ready.downloads.isEmpty()) bells.downloads.ring();
    if (!ready.uploadFolders.isEmpty() || !ready.downloadFolders.isEmpty()) bells.otherTasks.ring();
    if (!ready.scans.isEmpty()) bells.scans.ring();
}
