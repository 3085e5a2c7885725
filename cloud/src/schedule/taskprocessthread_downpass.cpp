#include <QScopeGuard>

#include "base/limits.h"
#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "cache/taskidsets.h"
#include "net/businesstype.h"
#include "net/patience.h"
#include "schedule/diskmanager.h"
#include "schedule/queues.h"
#include "schedule/taskprocessthread.h"
#include "transfer/downloadadmission.h"

using FilePtr = QSharedPointer<CloudFileBase>;
using Files = QVector<FilePtr>;

static void recordAll(const Files& tasks, const char* stage) {
    for (const FilePtr& task : tasks) task->recordTimestamp(stage);
}

// Only these two spaces have a request for many. Large files have their addresses right before they begin.
static bool isAskedForWithOthers(const CloudFileBase& task) {
    const auto* const file = dynamic_cast<const CloudFile*>(&task);
    return file && (file->businessType == PersonalSpace || file->businessType == SafeBoxSpace) &&
           file->size <= limits::LargestFreeFile && (file->getDownloadUrl().empty() || file->downloadUrlIsExpired());
}

// On a thread of the line. Of small files many come down while one asks.
void TaskProcessThread::beginDownload(const QString& key) {
    constexpr int MostInABatch = 100;
    const FilePtr task = queues().waiting(key);
    // A start may call what was asked for or found just now. Without a row nobody would know its partial file after a
    // kill, so it is called again when it has one.
    if (!task || task->id == -1) return;
    if (!queues().goesApart(key) && isAskedForWithOthers(*task)) {
        const Files together = queues().takeAlong(Direction::Down, task, MostInABatch, isAskedForWithOthers);
        if (together.size() > 1) return downloadBatchFiles(together);
    }
    if (const auto file = task.dynamicCast<CloudFile>(); file && file->downloadUrlIsExpired()) file->setDownloadUrl({});
    const auto isUseless = [&task, patience = Patience::ofThread()] {
        return task->status != STATUS_DOWN_WAIT || (patience && patience->isOver());
    };
    if (const auto room = waitDownloadCapacity(task, isUseless)) excDownHandle(task);
}

// The same on this thread, one after the other.
void TaskProcessThread::downHandle() {
    CLOUD_LOG(level::info) << "downHandle begin";
    for (QString key; !isStopRequested() && !(key = queues().line(Direction::Down).takeNow()).isEmpty();)
        beginDownload(key);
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
    recordAll(single, "scheduleDownTask");
    queues().goOnApart(Direction::Down, single);
}

void TaskProcessThread::handleDownloadBatchFileUrlsResp(qint64 result, QVector<QSharedPointer<CloudFileBase>>& group,
                                                        QVector<QSharedPointer<CloudFileBase>>& succeeded,
                                                        QVector<QSharedPointer<CloudFileBase>>& failed) {
    // Whoever got no address, or isn't mentioned in the answer, asks for one of its own.
    Files inOrder = result == 0 ? failed + succeeded : Files();
    if (inOrder.size() != group.size())
        for (const FilePtr& task : qAsConst(group))
            if (!inOrder.contains(task)) inOrder.append(task);
    queues().goOnApart(Direction::Down, inOrder);
}

void TaskProcessThread::excDownHandle(QSharedPointer<CloudFileBase> task) {
    if (!task) return;
    const QString key = task->getlsid();
    const TaskRunPtr run = TaskRun::take(key);
    if (!run) return queues().logFailed(*task);  // paused, stopped, done, or in other hands
    DownloadingTaskCache::instance()->add(key);
    const auto leave = qScopeGuard([&key] { DownloadingTaskCache::instance()->remove(key); });
    handleTask(run->task());  // after a login in between it has another record
    if (run->isMine()) run->giveBack();
}
