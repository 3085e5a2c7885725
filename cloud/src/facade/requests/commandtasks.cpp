/*
 * Does the groundwork for commands on transfer tasks: finds them in the cache, adds what lies
 * below folders, reserves them, and brings queues and rows up to date. Most steps take a list of
 * tasks and some hand back a shorter or longer one for the next step. The tasks are shared with
 * the cache, so find() and withAllBelow() tell duplicates by the address of the object.
 */
#include "commandtasks.h"

#include <QThread>

#include "base/host/hooks.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "schedule/taskqueuemanager.h"

namespace commands {

// Serves ids and lsids alike, since cache().at() takes both. The tasks keep the order in which
// they were first named.
template <class Names>
static Tasks find(const Names& names) {
    Tasks tasks;
    QSet<const CloudFileBase*> known;
    for (const auto& name : names) {
        const CloudFileBasePtr task = cache().at(name);
        if (!task || known.contains(task.data())) continue;
        known.insert(task.data());
        tasks.append(task);
    }
    return tasks;
}
Tasks tasksOf(const QVector<int>& ids) { return find(ids); }
Tasks tasksOf(const Keys& lsids) { return find(lsids); }

// Drops texts that aren't whole numbers, and repeated values: "7", "x" and "07" give just 7.
QVector<int> numbersIn(const Keys& texts) {
    QVector<int> numbers;
    QSet<int> known;
    for (const QString& text : texts) {
        bool isNumber = false;
        const int number = text.toInt(&isNumber);
        if (!isNumber || known.contains(number)) continue;
        known.insert(number);
        numbers.append(number);
    }
    return numbers;
}

QVector<int> rowsOf(const Tasks& tasks) {
    QVector<int> ids;
    for (const CloudFileBasePtr& task : tasks) {
        const int id = task->id;
        if (id <= 0) continue;
        // After a rollback (local disk full), another task's row may have this id.
        const QString owner = cache().lsidById(id);
        // An id without a known owner is kept. Only an id that the cache assigns to a different
        // lsid is left out.
        if (owner.isEmpty() || owner == task->getlsid()) ids.append(id);
    }
    return ids;
}

Tasks withAllBelow(const Tasks& named) { return withAllBelow(named, cache().book()); }
Tasks withAllBelow(const Tasks& named, const TaskBook& book) {
    Tasks all = named;
    if (named.size() == 1) return all += book.below(named.first()->getlsid(), true);  // one task: nothing comes twice
    QSet<const CloudFileBase*> known;
    // All named tasks are entered before any folder is opened. If folder A and its file F are both
    // named, F isn't appended again with the contents of A.
    for (const CloudFileBasePtr& task : named) known.insert(task.data());
    for (const CloudFileBasePtr& task : named) {
        if (task->nodeType != NodeFolder) continue;
        for (const CloudFileBasePtr& child : book.below(task->getlsid(), true)) {
            if (known.contains(child.data())) continue;
            known.insert(child.data());
            all.append(child);
        }
    }
    return all;
}

int removeUnstored(const Tasks& asked, Era era) {
    qint64 reason = task::Ok;
    for (const CloudFileBasePtr& task : asked) {
        if (task->id != -1) continue;
        const bool isDownload = task->operType == OperDownload;
        // Each direction has an era of its own, so the task's direction decides which one is
        // compared with that of the request.
        const bool isOver = !(cache().book().era(isDownload ? Direction::Down : Direction::Up) == era);
        if (isDownload && !isOver && task->nodeType == NodeFolder) continue;  // its scan reports the full disk
        // The last removed task sets the code for the whole request.
        reason = isOver ? task::StopRequested : task::DiskFull;
        cache().deleteCache(task->getlsid());
        if (task->notifyFlag <= 0) continue;
        if (isDownload)
            NotifyDownloadResult(task->getsid(), task->getlocalPath(), reason, {});
        else
            NotifyUploadResult({}, task->getlocalPath(), reason, {});
    }
    return int(reason);
}

void storeFound(const Tasks& named) {
    bool areStored = true;
    inParts(named, [&](const Tasks& part) {
        if (!areStored) return;  // the scan's deferred writes will add the rest
        // A set, because many files share the folders above them, and each row should be written
        // once.
        QSet<CloudFileBasePtr> found;
        for (CloudFileBasePtr task : part)
            // Leaves out tasks at the top: the user's request writes their rows itself.
            for (; task && task->id == -1 && !task->getplsid().isEmpty(); task = cache().at(task->getplsid()))
                found.insert(task);
        // If fewer rows come back than were asked for, the parts that follow are skipped.
        areStored = cache().rows().addNow(Tasks(found.begin(), found.end())).size() == found.size();
    });
}

// ---- one command at a time ----

static constexpr int LongestWait = 5000, Pause = 50;  // milliseconds

// Sleeps before each try, as enter() has just tried in vain. That makes up to 100 tries, 50 ms
// apart.
static bool tryEnterTransferOpGuardWithWait(TransferOpBatchGuard& guard, const QString& lsid, const char* member) {
    for (int waited = Pause; waited <= LongestWait; waited += Pause) {
        QThread::msleep(Pause);
        if (!guard.tryAdd(lsid)) continue;
        CLOUD_LOG(level::critical) << member << "wait transfer op guard |lsid=" << lsid << " |waitMs=" << waited;
        return true;
    }
    CLOUD_LOG(level::critical) << member << "skip transfer op, guard wait timeout |lsid=" << lsid
                               << " |waitMs=" << LongestWait;
    return false;
}

Tasks enter(TransferOpBatchGuard& guard, const Tasks& tasks, const char* member, const char* whatIsSkipped) {
    QStringList keys = QStringList::fromVector(lsidsOf(tasks)), busy;
    keys.sort();  // all commands use the same order, or two could wait for each other
    // Each key is first tried without waiting. Once one wait has timed out, busy is no longer
    // empty, and the remaining keys get that single try only.
    for (const QString& lsid : qAsConst(keys))
        if (!guard.tryAdd(lsid) && !(busy.isEmpty() && tryEnterTransferOpGuardWithWait(guard, lsid, member)))
            busy.append(lsid);
    if (busy.isEmpty()) return tasks;
    CLOUD_LOG_PLAIN(level::critical).cloud(member)
        << whatIsSkipped << ", op in flight lsid =" << busy.first() << " |count=" << busy.size();
    // The result follows the order of the caller's list, not that of the sorted keys.
    const QSet<QString> skipped(busy.begin(), busy.end());
    return filtered(tasks, [&skipped](const auto& task) { return !skipped.contains(task->getlsid()); });
}

// ---- queues ----

void takeOffQueues(const Tasks& tasks) {
    QStringList uploads, downloads, folders;
    for (const CloudFileBasePtr& task : tasks) {
        // The node type is tested first, so folders of uploads and downloads both end up in the
        // same list.
        if (task->nodeType == NodeFolder)
            folders.append(task->getlsid());
        else
            (task->operType == OperDownload ? downloads : uploads).append(task->getlsid());
    }
    TaskQueueManager& queues = *TaskQueueManager::instance();
    if (!folders.isEmpty()) {
        queues.removeNonUpDown(folders);
        queues.removeScanTasks(folders);
    }
    if (!uploads.isEmpty()) queues.removeUp(uploads);
    if (!downloads.isEmpty()) queues.removeDown(downloads);
}

void takeWaitingOffQueues(const Tasks& tasks) {
    takeOffQueues(filtered(tasks, [](const CloudFileBasePtr& task) {
        // Tasks that are over or have run are filtered out here, so their keys stay untouched.
        return !task::isOver(task->status) && !cache().book().hasRun(task->getlsid());
    }));
}

}  // namespace commands
