// The lines of waiting uploads and downloads. A thread can take several small files at once, and get the addresses for
// all of them with one request.
#include <QScopeGuard>

#include "base/log.h"
#include "base/refused.h"
#include "cache/cache.h"
#include "cache/taskkeys.h"
#include "schedule/queues.h"
#include "schedule/taskprocessthread.h"

// Returns what decides when this file's turn comes, such as its size and its top folder. Older top folders come first.
// One without a row has no id yet, so it counts as the newest.
Turns::Kind TaskQueueManager::kindOf(const QString& key) {
    const FilePtr task = cache().at(key);
    const auto file = task.dynamicCast<CloudFile>();
    const FilePtr root = cache().book().rootAbove(key);
    const int folder = root ? int(root->id) : int(Turns::NoFolder);
    const bool isGathering =
        task && TaskProcessThread::isCreatedWithOthers(*task) && !queues().m_apart.hold()->contains(key);
    return {isLimitedTask(task), folder < 0 ? std::numeric_limits<int>::max() : folder, isGathering,
            file && file->openMode != 0};
}

void TaskQueueManager::pushUploadTasks(const QStringList& keys) {
    cache().book().noteQueued(keys.toVector());
    m_uploads.put(keys);
}
void TaskQueueManager::pushDownloadTasks(const QStringList& keys) {
    cache().book().noteQueued(keys.toVector());
    m_downloads.put(keys);
}

QSharedPointer<CloudFileBase> TaskQueueManager::waiting(const QString& key) const {
    const FilePtr task = cache().at(key);
    if (!task || task::state(task->status) == task::State::Waiting) return task;
    if (!task::isOver(task->status)) logFailed(*task);  // stopped tasks aren't logged: there may be 100,000
    return {};
}
void TaskQueueManager::logFailed(const CloudFileBase& task) {
    CLOUD_LOG_PLAIN(level::info) << "failed |task id = " << task.id << "|task name = " << task.getname()
                                 << "|task status = " << task.status;
}

QVector<QSharedPointer<CloudFileBase>> TaskQueueManager::takeAlong(Direction direction, const FilePtr& first, int most,
                                                                   bool (*isMeant)(const CloudFileBase&)) {
    QStringList left = line(direction).takeSmall(most - 1);
    const auto giveBack = qScopeGuard([&] { line(direction).put(left, Turns::Front); });
    QVector<FilePtr> together{first};
    QStringList others;
    for (const QString& key : qAsConst(left)) {
        const FilePtr task = waiting(key);
        const bool isOne = task && isMeant(*task) && !m_apart.hold()->contains(key);
        if (isOne) together.append(task);
        if (task && !isOne) others.append(key);
    }
    left = others;
    return together;
}

void TaskQueueManager::goOn(Direction direction, const QVector<FilePtr>& tasks, const QVector<FilePtr>& apart) {
    {
        const auto keys = m_apart.hold();
        for (const FilePtr& task : apart) keys->insert(task->getlsid());
    }
    line(direction).put(lsidsOf(tasks).toList(), Turns::Front);
}
bool TaskQueueManager::goesApart(const QString& key) { return m_apart.hold()->remove(key); }

bool TaskQueueManager::scheduleUpTask(QSharedPointer<CloudFileBase> task, bool) {
    if (!task) return REFUSED(false) << "skip null upload schedule";
    if (isClearUp() || isPauseUploadAll())
        return REFUSED(false) << "skip upload schedule, lsid =" << task->getlsid() << ", clearUp =" << isClearUp()
                              << ", pauseUpScheduling =" << isPauseUploadAll();
    goOnApart(Direction::Up, {task});
    return true;
}
void TaskQueueManager::scheduleDownTask(QSharedPointer<CloudFileBase> task, bool) {
    if (!task)
        CLOUD_LOG(level::critical) << "skip null download schedule";
    else if (!isClearDown())  // behind a shut gate it would get no run
        goOnApart(Direction::Down, {task});
}
