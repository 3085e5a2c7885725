#include <QScopeGuard>
#include <algorithm>

#include "base/limits.h"
#include "base/log.h"
#include "base/mapped.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "net/businesstype.h"
#include "net/patience.h"
#include "net/pds/uploadtasks.h"
#include "schedule/diskmanager.h"
#include "schedule/endoftransfers.h"
#include "schedule/queues.h"
#include "schedule/taskprocessthread.h"
#include "transfer/quicksend.h"
#include "uploadends.h"

using Files = QVector<FilePtr>;

constexpr int MostSentAtOnce = 3;  // by one thread

// Returns whether one request may create this small file at the service together with others.
bool TaskProcessThread::isCreatedWithOthers(const CloudFileBase& task) {
    const auto* const file = dynamic_cast<const CloudFile*>(&task);
    return file && !file->getname().trimmed().isEmpty() && isBatchedSpace(file->businessType) &&
           file->size < limits::SmallestSlicedUpload && file->gettransferUrl().isEmpty();
}

// Returns whether this file is sent at the same time as others: it is tiny, and was created together with others.
static bool isSentWithOthers(const CloudFileBase& task) {
    const auto* const file = dynamic_cast<const CloudFile*>(&task);
    return file && file->size <= largestSentAhead && file->isTransferUrlFromBatchCreateItf() &&
           !file->gettransferUrl().isEmpty();
}

// Begins a waiting upload. A small file can be created at the service together with small files that wait behind it.
void TaskProcessThread::beginUpload(const QString& key) {
    constexpr int MostInABatch = 30;
    const Patience patience = untilTransfersEnd();
    const bool isApart = queues().goesApart(key);
    const FilePtr task = queues().waiting(key);
    if (!task) return;
    task->recordTimestamp("enterBatchTask");
    if (task->getname().trimmed().isEmpty()) {
        if (const TaskRunPtr run = TaskRun::take(key)) run->end(task::ParameterRefused);
        return;
    }
    if (!isApart && isSentWithOthers(*task)) {
        const Files together = queues().takeAlong(Direction::Up, task, MostSentAtOnce, isSentWithOthers);
        if (together.size() > 1) return sendAhead(beginAll(Direction::Up, together));
    }
    if (isApart || !isCreatedWithOthers(*task)) return excUpHandle(task);

    // Only a few threads at a time may create files together (Turns::Places::gathering). Otherwise too many files would
    // get an address, and some addresses would expire before their file is sent. So if no other file was found, this
    // one goes back to the line, to be sent alone: then it no longer takes up one of these places.
    Files together = queues().takeAlong(Direction::Up, task, MostInABatch, isCreatedWithOthers);
    together.size() > 1 ? uploadBatchCreateFiles(together) : queues().goOnApart(Direction::Up, together);
}

// Begins the waiting uploads on this thread.
void TaskProcessThread::upHandle() {
    const auto mustStop = [this] { return isStopRequested() || queues().isClearUp() || queues().isPauseUploadAll(); };
    for (QString key; !mustStop() && !(key = queues().line(Direction::Up).takeNow()).isEmpty();) beginUpload(key);
}

void TaskProcessThread::park(const TaskRunPtr& run) {
    const CloudFileBase& task = *run->task();
    CLOUD_LOG_PLAIN(level::info) << "[PERF] wait-dir enqueue |lsid=" << task.getlsid() << " |name=" << task.getname()
                                 << " |plsid=" << task.getplsid();
    UploadingTaskCache::instance()->remove(task.getlsid());
    run->park();
    queues().bells.repairs.ring();  // the repair loop checks whether the folder has a task
}

void TaskProcessThread::excUpHandle(QSharedPointer<CloudFileBase> task) {
    if (!task) return;
    const QString lsid = task->getlsid();
    const TaskRunPtr run = TaskRun::take(lsid);
    if (!run) return queues().logFailed(*task);  // for example paused, or another thread has the run
    UploadingTaskCache::instance()->add(lsid);
    int code = 0;
    const CanRun can = mayRun(task, code);
    if (can == CanRun::WaitForFolder) return park(run);
    const auto leave = qScopeGuard([&lsid] { UploadingTaskCache::instance()->remove(lsid); });
    if (can == CanRun::Run) handleTask(task);
    if (run->isMine()) run->giveBack();
}

void TaskProcessThread::uploadBatchCreateFiles(QVector<QSharedPointer<CloudFileBase>>& tasks) try {
    QMap<int, Files> groups;  // by space
    for (const FilePtr& task : qAsConst(tasks)) groups[task->businessType].append(task);
    for (Files& group : groups) {
        Files ready;
        QVector<TaskRunPtr> runs;
        for (const FilePtr& task : qAsConst(group)) {
            int code = 0;
            const CanRun can = mayRun(task, code);
            if (can == CanRun::WaitForFolder) queues().enqueueWaitDir(task->getlsid());
            const TaskRunPtr run = can == CanRun::Run ? TaskRun::take(task->getlsid()) : nullptr;
            if (!run || runs.contains(run) || !run->begin()) continue;  // a key may come twice
            task->recordTimestamp("uploadBatchCreateFiles<bf>");
            ready.append(task);
            runs.append(run);
        }
        if (ready.isEmpty()) continue;
        Files succeeded, failed;
        const auto isRevoked = [](const TaskRunPtr& run) { return run->isRevoked(); };
        const qint64 result = task::codeOf([&] {
            // The search for files of earlier batches may take minutes. It ends if nobody wants these uploads any more.
            const Patience patience([&] { return std::all_of(runs.begin(), runs.end(), isRevoked); });
            const auto create = [&]() -> qint64 {
                return PdsDiskManager::current().uploadBatchCreateFiles(ready, succeeded, failed);
            };
            if (ready.size() < 2) return task::Failed;
            const qint64 code = create();
            // If the answer got lost, the next request first searches each folder once, for all files. One by one, each
            // file would need a search of its own.
            return code == UploadTasks::BatchNotAnswered ? create() : code;
        });
        for (const FilePtr& task : qAsConst(ready)) task->recordTimestamp("uploadBatchCreateFiles<af>");
        handleUploadBatchFileUrlsResp(result, ready, succeeded, failed);
    }
} catch (...) {
    // If an exception destroys a run, its file fails: see ~TaskRun(). Queue the other files again, or nobody would send
    // them.
    queues().goOnApart(Direction::Up, tasks);
    throw;
}

// Sends tiny files at the same time, and then does the rest of each upload. On a fast line, this thread sends a whole
// batch, which is faster than waking other threads. On a slow one, most files soon go back to the line, and each thread
// takes some of them. If even these few can't be sent together, they are uploaded one by one.
void TaskProcessThread::sendAhead(const QVector<TaskRunPtr>& runs) {
    const bool isBatch = runs.size() > MostSentAtOnce;
    const auto files = mapped<QVector<QuickFile>>(runs, [](const TaskRunPtr& run) {
        const auto file = run->task().staticCast<CloudFile>();
        return QuickFile{file->gettransferUrl(), file->getlocalPath(), file->size, [run] { return !run->isRevoked(); }};
    });
    quickSendAhead(files, MostSentAtOnce, [&](int index, const FileStamp& sent) {
        const FilePtr task = runs[index]->task();
        runs[index]->ahead = {files[index].url, sent, {}};
        if (sent.exists() && !runs[index]->isRevoked()) return excUpHandle(task);  // only does the rest
        runs[index]->giveBack();
        queues().goOn(Direction::Up, {task}, isBatch && isSentWithOthers(*task) ? Files() : Files{task});
    });
}

// Handles the result of the request that creates the group's files at the service:
// - Files whose content the service has already are finished.
// - This thread tries to send the tiny files that have got an address.
// - All others go back to the line, and are uploaded one by one.
// This thread already has the files' runs, and take() returns them again.
void TaskProcessThread::handleUploadBatchFileUrlsResp(qint64 result, QVector<QSharedPointer<CloudFileBase>>& group,
                                                      QVector<QSharedPointer<CloudFileBase>>& succeeded,
                                                      QVector<QSharedPointer<CloudFileBase>>& failed) {
    QVector<TaskRunPtr> there, tiny;
    Files others;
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
        others.append(task);
    }
    queues().goOnApart(Direction::Up, others);
    // The destructor of `ends` tells the host. It runs after sendAhead(), because a hook of the host may wait until the
    // tiny files are sent.
    UploadEnds ends;
    if (!there.isEmpty()) ends.endSent(there);
    sendAhead(tiny);
}
