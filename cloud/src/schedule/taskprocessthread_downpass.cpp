#include <QScopeGuard>

#include "base/limits.h"
#include "base/log.h"
#include "base/mapped.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "cache/taskkeys.h"
#include "net/businesstype.h"
#include "schedule/diskmanager.h"
#include "schedule/endoftransfers.h"
#include "schedule/queues.h"
#include "schedule/taskprocessthread.h"
#include "transfer/downloadadmission.h"
#include "transfer/quickfetch.h"

using FilePtr = QSharedPointer<CloudFileBase>;
using Files = QVector<FilePtr>;

static void recordAll(const Files& tasks, const char* stage) {
    for (const FilePtr& task : tasks) task->recordTimestamp(stage);
}

// Returns whether one request can get the download addresses of this file and of others. A large file gets its address
// right before its download begins. Otherwise the address could expire while the file waits.
static bool isAskedForWithOthers(const CloudFileBase& task) {
    const auto* const file = dynamic_cast<const CloudFile*>(&task);
    return file && isBatchedSpace(file->businessType) && file->size <= limits::LargestSmallFile &&
           (file->getDownloadUrl().empty() || file->downloadUrlIsExpired());
}

// Returns whether this file is fetched at the same time as others: it is tiny, and such a request has got its address.
// Files that may be here in part are left out, because their downloads don't use the bytes that were fetched before.
static bool isFetchedWithOthers(const CloudFileBase& task) {
    const auto* const file = dynamic_cast<const CloudFile*>(&task);
    return file && isBatchedSpace(file->businessType) && file->id != -1 && file->size <= largestFetchedAhead &&
           !file->getDownloadUrl().empty() && !file->downloadUrlIsExpired() && !file->getcontentHash().isEmpty() &&
           file->currentSize == 0 && file->isAskedAgain == 0;
}

// Begins a waiting download. But if one request can get the download addresses of this file and of small files behind
// it in the queue, only does that, and puts them all back in front of the queue.
void TaskProcessThread::beginDownload(const QString& key) {
    constexpr int MostInABatch = 100, MostFetched = 3;
    const Patience patience = untilTransfersEnd();
    const bool isApart = queues().goesApart(key);
    const FilePtr task = queues().waiting(key);
    // Don't begin a task that has no row yet: after a kill, nothing would tell that its partial file exists. The task
    // is queued again when it has its row.
    if (!task || task->id == -1) return;
    if (!isApart && isAskedForWithOthers(*task)) {
        const Files together = queues().takeAlong(Direction::Down, task, MostInABatch, isAskedForWithOthers);
        if (together.size() > 1) return downloadBatchFiles(together);
    }
    if (!isApart && isFetchedWithOthers(*task)) {
        const Files together = queues().takeAlong(Direction::Down, task, MostFetched, isFetchedWithOthers);
        if (together.size() > 1) return fetchTogether(together);
    }
    if (const auto file = task.dynamicCast<CloudFile>(); file && file->downloadUrlIsExpired()) file->setDownloadUrl({});
    const auto isUseless = [&] { return task->status != STATUS_DOWN_WAIT || patience.isOver(); };
    if (const auto room = waitDownloadCapacity(task, isUseless)) excDownHandle(task);
}

// Begins all waiting downloads one by one on this thread.
void TaskProcessThread::downHandle() {
    CLOUD_LOG(level::info) << "downHandle begin";
    for (QString key; !isStopRequested() && !(key = queues().line(Direction::Down).takeNow()).isEmpty();)
        beginDownload(key);
}

void TaskProcessThread::downloadBatchFiles(QVector<QSharedPointer<CloudFileBase>> tasks) try {
    QMap<int, Files> groups;  // by space
    for (const FilePtr& task : qAsConst(tasks)) groups[task->businessType].append(task);
    Files single;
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
    recordAll(single, "scheduleDownTask");
    queues().goOnApart(Direction::Down, single);
} catch (...) {  // these files were taken from the queue: put them back
    queues().goOnApart(Direction::Down, tasks);
    throw;
}

void TaskProcessThread::handleDownloadBatchFileUrlsResp(qint64 result, QVector<QSharedPointer<CloudFileBase>>& group,
                                                        QVector<QSharedPointer<CloudFileBase>>& succeeded,
                                                        QVector<QSharedPointer<CloudFileBase>>& failed) {
    // Files that got no address go on, too: each then asks for its own.
    Files inOrder = result == 0 ? failed + succeeded : Files();
    if (inOrder.size() != group.size())
        for (const FilePtr& task : qAsConst(group))
            if (!inOrder.contains(task)) inOrder.append(task);
    queues().goOn(Direction::Down, inOrder,
                  filtered(inOrder, [](const FilePtr& task) { return !isFetchedWithOthers(*task); }));
}

// Fetches tiny files at the same time, and then does the rest of each download. Files that can't be fetched like this go
// back to the line, and are downloaded one by one.
void TaskProcessThread::fetchTogether(const QVector<QSharedPointer<CloudFileBase>>& tasks) {
    const QVector<TaskRunPtr> runs = beginAll(Direction::Down, tasks);
    const auto files = mapped<QVector<QuickSource>>(runs, [](const TaskRunPtr& run) {
        const auto file = run->task().staticCast<CloudFile>();
        return QuickSource{QString::fromStdString(file->getDownloadUrl()), file->size,
                           [run] { return !run->isRevoked(); }};
    });
    quickFetchAhead(files, [&](int index, const std::optional<QByteArray>& content) {
        const TaskRunPtr& run = runs[index];
        const auto isUseless = [&run] { return run->isRevoked() || Patience::ofThread()->isOver(); };
        const auto room = content ? waitDownloadCapacity(run->task(), isUseless) : nullptr;
        if (room) {
            run->ahead = {files[index].url, {}, content};
            return excDownHandle(run->task());
        }
        run->giveBack();
        queues().goOnApart(Direction::Down, {run->task()});
    });
}

void TaskProcessThread::excDownHandle(QSharedPointer<CloudFileBase> task) {
    if (!task) return;
    const QString key = task->getlsid();
    const TaskRunPtr run = TaskRun::take(key);
    if (!run) return queues().logFailed(*task);  // paused or stopped, for example
    DownloadingTaskCache::instance()->add(key);
    const auto leave = qScopeGuard([&key] { DownloadingTaskCache::instance()->remove(key); });
    handleTask(run->task());  // not `task`: after a login, this task may have a new record
    if (run->isMine()) run->giveBack();
}
