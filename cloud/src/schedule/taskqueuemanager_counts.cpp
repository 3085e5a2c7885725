#include <algorithm>

#include "base/limits.h"
#include "cache/clouddiskcache.h"
#include "cache/taskstatus.h"
#include "schedule/taskqueuemanager.h"

namespace {

using Tasks = std::vector<QSharedPointer<CloudFileBase>>;

int speedOf(const Tasks& tasks) {
    qint64 sum = 0;
    for (const auto& task : tasks) sum += task->speed;
    return int(std::min<qint64>(sum, std::numeric_limits<int>::max()));
}
QString rootOf(const CloudFileBase& task) {
    const QString root = task.getsourceLsid();
    return root.isEmpty() ? task.getlsid() : root;
}

}  // namespace

template <class Test>
int TaskQueueManager::countInCreation(const Test& isMeant) const {
    const auto counts = [&isMeant](const FilePtr& task) {  // its batch sends some of its files at once
        const task::State state = task::state(task->status);
        return (state == task::State::Waiting || state == task::State::Running) && isMeant(task);
    };
    int count = 0;
    for (const auto& batches : {m_batchCreatePool->waitingTasks(), m_batchCreatePool->runningTasks()})
        for (const UploadBatch& batch : batches) count += int(std::count_if(batch->begin(), batch->end(), counts));
    return count;
}
int TaskQueueManager::totalActiveUploads() const {
    const int inCreation =
        countInCreation([](const FilePtr&) { return true; });  // first: they go from there to the pools
    return inCreation + uploadPoolActive(false) + uploadPoolActive(true);
}
int TaskQueueManager::uploadsInCreationOf(const QString& root) const {
    return countInCreation([&root](const FilePtr& task) { return task->getsourceLsid() == root; });
}
int TaskQueueManager::uploadsAheadAtATime() const {
    return (uploadPoolSize(false) + uploadPoolSize(true)) / m_batchCreatePool->maxThreads();
}
int TaskQueueManager::waitingUploadsOf(const QString& root) const {
    return uploadPool(false).waitingCountOf(root) + uploadPool(true).waitingCountOf(root);
}

bool TaskQueueManager::isLimitedTask(const QSharedPointer<CloudFileBase>& task) {
    return task && task->size > limits::LargestFreeFile;
}

int TaskQueueManager::totalUploadSpeed() const {
    return speedOf(uploadPool(false).runningTasks()) + speedOf(uploadPool(true).runningTasks());
}
int TaskQueueManager::totalDownloadSpeed() const {
    return speedOf(downloadPool(false).runningTasks()) + speedOf(downloadPool(true).runningTasks());
}

void TaskQueueManager::setUploadPoolLimit(bool fast, int n) {
    uploadPool(fast).setMaxThreads(n);
    bells.uploads.ring();
}
void TaskQueueManager::setDownloadPoolLimit(bool fast, int n) {
    if (n == 0) return;
    downloadPool(fast).setMaxThreads(std::min(n, 5));
    bells.downloads.ring();
}

QString TaskQueueManager::describeUploadPool(bool fast, int maxItems) const {
    const TransferPool& pool = uploadPool(fast);
    const Tasks running = pool.runningTasks(), waiting = pool.waitingTasks();
    QString text = QString("pool=%1 limit=%2 waiting=%3 running=%4")
                       .arg(fast ? "fast" : "normal")
                       .arg(pool.maxThreads())
                       .arg(waiting.size())
                       .arg(running.size());
    const auto append = [&](const char* kind, const Tasks& tasks) {
        for (int i = 0; i < std::min(maxItems, int(tasks.size())); i++) {
            const CloudFileBase& task = *tasks[size_t(i)];
            text += QString("|%1[%2]{lsid=%3,name=").arg(kind).arg(i).arg(task.getlsid()) + task.getname() +
                    QString(",status=%1,status2=%2,size=%3,current=%4,error=%5}")
                        .arg(task.status)
                        .arg(task.status2)
                        .arg(task.size)
                        .arg(task.currentSize)
                        .arg(task.error);
        }
    };
    append("running", running);
    append("waiting", waiting);
    return text;
}

QSharedPointer<CloudFileBase> TaskQueueManager::firstInUploadPools(bool (*isMeant)(const FilePtr&)) const {
    const UploadBatch batch = m_batchCreatePool->first([isMeant](const UploadBatch& files) {
        return std::any_of(files->begin(), files->end(), isMeant);
    });  // asked first: its files go from there to the pools
    for (const bool fast : {false, true})
        if (const FilePtr task = uploadPool(fast).first(isMeant)) return task;
    return batch ? *std::find_if(batch->begin(), batch->end(), isMeant) : FilePtr();
}
QString TaskQueueManager::firstUploadPoolTaskKey() const {
    const FilePtr task = firstInUploadPools([](const FilePtr&) { return true; });
    return task ? rootOf(*task) : QString();
}
QString TaskQueueManager::firstUploadPoolFolder() const {
    const FilePtr task = firstInUploadPools([](const FilePtr& file) { return !file->getsourceLsid().isEmpty(); });
    return task ? task->getsourceLsid() : QString();
}

template <class IsQueued>
static QString oldestUploadRoot(const IsQueued& isQueued) {
    for (const CloudFileBasePtr& root : CloudDiskCache::instance()->book().roots(Direction::Up))  // the oldest first
        if (!task::isOver(root->status) && isQueued(*root)) return root->getlsid();
    return {};
}

QString TaskQueueManager::oldestQueuedUploadRoot() const {
    return oldestUploadRoot([this](const CloudFileBase& root) {
        return hasWaitingBelow(root.getlsid()) ||
               (root.status == STATUS_UP_WAIT && m_uploadQueue.contains(root.getlsid()));
    });
}
QString TaskQueueManager::oldestQueuedUploadFolder() const {
    return oldestUploadRoot([this](const CloudFileBase& root) { return hasWaitingBelow(root.getlsid()); });
}
bool TaskQueueManager::hasWaitingBelow(const QString& root) const {
    return hasUploadOf(root) && CloudDiskCache::instance()->book().sumsBelow(root).waiting > 0;
}
