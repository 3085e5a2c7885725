#include <QDir>
#include <chrono>

#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "schedule/queues.h"
#include "schedule/taskprocessthread.h"

namespace {

using Clock = std::chrono::steady_clock;
using FilePtr = QSharedPointer<CloudFileBase>;

constexpr auto LongestWait = std::chrono::seconds(120);

QString describe(const CloudFileBase& task) {
    return QString("|task id = %1 |task name = ").arg(task.id) + task.getname() +
           QString(" |task status = %1").arg(task.status);
}

bool isWaiting(const CloudFileBase& task) { return task::state(task.status) == task::State::Waiting; }

// Waits for the folder above a parked one. Its key goes back on the queue last, when no mark of the parking is left.
void waitForFolder(const FilePtr& task) {
    const QString lsid = task->getlsid();
    TaskProcessThread tests(TaskProcessThread::OtherTasks);
    const Clock::time_point end = Clock::now() + LongestWait;
    bool hasAskedForRepair = false, mayRun = false;
    for (int polls = 1;; polls++) {
        int code = 0;
        mayRun = tests.mayRun(task, code) != TaskProcessThread::CanRun::WaitForFolder;
        if (mayRun) break;
        if (queues().isClearUp() || !isWaiting(*task) || !queues().isWaitingForDir(lsid)) {
            CLOUD_LOG_PLAIN(level::info) << " upload wait-dir task cancelled " << describe(*task);
            break;
        }
        if (!hasAskedForRepair)
            hasAskedForRepair = tests.requestBlockFolderRepair(task, "early add wait-dir task to m_blockFolders");
        if (polls % 10 == 0)
            CLOUD_LOG_PLAIN(level::warning) << "nonUpDownHandle not can run  count:" << polls << describe(*task);
        queues().awaitFolderOf(lsid, std::chrono::seconds(1));
        if (!QDir(task->getlocalPath()).exists() || Clock::now() > end) break;
    }
    if (!mayRun && !QDir(task->getlocalPath()).exists())  // or it would be parked again and again
        if (const TaskRunPtr run = TaskRun::take(lsid)) run->end(task::LocalFileMissing);
    queues().releaseWaitDir(lsid);
    UploadingTaskCache::instance()->remove(lsid);
    if (isWaiting(*task) && !queues().isClearUp())
        queues().pushNonUpDownTask(lsid);
    else
        cache().updateUploadStatus(task);
}

}  // namespace

void TaskProcessThread::nonUpDownHandle() {
    const QString key = queues().takeNonUpDownTaskNow();  // another loop may have been faster
    if (key.isEmpty()) return;
    const FilePtr task = cache().at(key);
    if (!task) {
        CLOUD_LOG(level::critical) << " lsid = " << key << ", CloudFile struct was got failure";
        return;
    }
    const TaskRunPtr run = TaskRun::take(key);
    if (!run) return;  // paused, stopped, done, or in other hands
    const bool isUpload = task->operType == OperUpload;
    isUpload ? UploadingTaskCache::instance()->add(key) : DownloadingTaskCache::instance()->add(key);
    setCurrentTaskKey(key);

    int code = 0;
    if (isUpload && task->nodeType == NodeFolder && task->getpsid().isEmpty() &&
        mayRun(task, code) == CanRun::WaitForFolder) {
        queues().enqueueWaitDir(key);
        run->giveBack();
        queues().scheduleGenericNonUpDownTask([task] { waitForFolder(task); }, "nonUpDownHandle");
        return;  // the job takes the key out of the set
    }
    CLOUD_LOG_PLAIN(level::info) << "nonUpDownHandle enter enqueueRunning " << describe(*task)
                                 << "|localPath=" << task->getlocalPath();
    if (run->begin()) handleTask(task);
    run->giveBack();  // no effect when it has ended
    isUpload ? UploadingTaskCache::instance()->remove(key) : DownloadingTaskCache::instance()->remove(key);
}
