// Carries out the clicks on the buttons in the lists of transfers.
#include <QElapsedTimer>

#include "../pages/listrows.h"
#include "../pages/messages.h"
#include "../requests/commandtasks.h"
#include "../requests/session.h"
#include "base/refused.h"
#include "bulkcommands.h"
#include "cache/cache.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"

// ---- commands for single tasks ----

static CloudFileBasePtr find(int id, bool isMount) {
    return isMount ? CloudMountCache::instance()->at(id) : cache().at(id);
}
static CloudFileBasePtr find(const QString& key, bool isMount) {
    if (!isMount) return cache().at(key);
    bool isNumber = false;
    const int id = key.toInt(&isNumber);
    return isNumber ? CloudMountCache::instance()->at(id) : CloudFileBasePtr();
}

// Returns whether any of the named tasks has one of these states, or the last name at least belongs to a task. If not,
// the command is refused.
template <class Names>
static bool concernsSomething(const Names& names, bool isMount, std::initializer_list<int> states) {
    CloudFileBasePtr last;
    for (const auto& name : names) {
        last = find(name, isMount);
        if (last && std::find(states.begin(), states.end(), last->status.loadAcquire()) != states.end()) return true;
    }
    return !last.isNull();
}

static QString joined(const QVector<QString>& lsids) { return QStringList::fromVector(lsids).join(", "); }
static QString joined(const QVector<int>& ids) { return textsOf(ids).join(", "); }
static const char* kindOf(const QVector<int>&) { return "id"; }
static const char* kindOf(const QVector<QString>&) { return "lsid"; }

template <class Names, class Uploads, class Downloads>
static int startSelection(const Names& names, int type, bool isMount, Uploads uploads, Downloads downloads) {
    if (names.isEmpty()) return 0;
    if (!concernsSomething(names, isMount, {STATUS_DOWN_PAUSE, STATUS_UP_PAUSE}))
        return REFUSED(1) << " All " << kindOf(names) << "s no use.";
    if (type == UploadList) uploads();
    if (type == DownloadList) downloads();
    return 0;
}
int ICloudDiskBase::start(const QVector<int>& ids, int type, bool isMount) {
    return startSelection(
        ids, type, isMount, [&] { startUpload(ids, isMount); }, [&] { startDown(ids, isMount); });
}
int ICloudDiskBase::start(const QVector<QString>& lsids, int type, bool isMount) {
    return startSelection(
        lsids, type, isMount, [&] { startUpload(lsids, isMount); }, [&] { startDown(lsids, isMount); });
}

template <class Names>
static int refuse(const Names& names) {
    CLOUD_LOG(level::critical) << " all " << kindOf(names) << " is invalid. " << joined(names);
    return 1;
}

template <class Names, class Uploads, class Downloads>
static int pauseSelection(const Names& names, int type, bool isMount, Uploads uploads, Downloads downloads) {
    if (names.isEmpty()) return 0;
    if (!concernsSomething(names, isMount, {STATUS_DOWN_RUN, STATUS_DOWN_WAIT, STATUS_UP_RUN, STATUS_UP_WAIT}))
        return refuse(names);
    if (type == UploadList) uploads();
    if (type == DownloadList) downloads();
    return 0;
}
int ICloudDiskBase::pause(QVector<int> ids, int type, bool isMount) {
    return pauseSelection(
        ids, type, isMount, [&] { pauseUpload(ids, isMount); }, [&] { pauseDown(ids, isMount); });
}
int ICloudDiskBase::pause(QVector<QString> lsids, int type, bool isMount) {
    return pauseSelection(
        lsids, type, isMount, [&] { pauseUpload(lsids, isMount); }, [&] { pauseDown(lsids, isMount); });
}

template <class Names>
static bool isAnyKnown(const Names& names, bool isMount) {
    return std::any_of(names.rbegin(), names.rend(), [isMount](const auto& name) { return find(name, isMount); });
}
int ICloudDiskBase::stop(const QVector<int>& ids, int type, bool isMount) {
    if (ids.isEmpty()) return 0;
    if (!isAnyKnown(ids, isMount)) return refuse(ids);
    if (type == UploadList) stopUpload(ids, isMount);
    if (type == DownloadList) stopDown(ids, isMount);
    if (type == FinishedList) stopFinish(ids, isMount);
    h5PushTransferCount();
    return 0;
}
int ICloudDiskBase::stop(const QVector<QString>& lsids, int type, bool isMount) {
    if (lsids.isEmpty()) return 0;
    if (!isAnyKnown(lsids, isMount)) return refuse(lsids);
    if (type == UploadList) stopUpload(lsids, isMount);
    if (type == DownloadList) stopDown(lsids, isMount);
    if (type == FinishedList) stopFinish(lsids, isMount);
    h5PushTransferCount();
    return 0;
}

// ---- commands from the host's pages ----

template <class Names>
static void operate(ICloudDiskBase& disk, BulkCommands& bulk, int userId, int type, int operation, const Names& names,
                    const QVector<int>& mountIds) {
    const bool isForAll = operation >= PauseAll && operation <= StopAll;
    // A click on another user's page doesn't mean the tasks of the user who is logged in.
    if (isForAll && pages::isOfAnother(userId, disk.getH5CurrentUserId())) return;
    // If the user pauses or starts single tasks right after a click for all, that click still counts for the other tasks.
    // So it is carried out now, and overrule() below has the single tasks paused or started after it. Before a stop this
    // isn't needed, because clicks for all leave stopped tasks alone.
    if (operation == Pause || operation == Start) bulk.carryOutWaiting(std::chrono::milliseconds(0));
    if (operation == StopAll) bulk.cancel(type);
    const auto forTheseTasks = [=, &disk, era = cache().book().era(pages::directionOfList(type))] {
        // Does nothing if the era has ended: these ids may belong to other tasks then.
        if (!(cache().book().era(pages::directionOfList(type)) == era)) return;
        if (operation == Pause) {
            disk.pause(names, type, false);
            disk.pause(mountIds, type, true);
        } else {
            disk.start(names, type, false);
            disk.start(mountIds, type, true);
        }
    };
    switch (operation) {
        case Pause:
        case Start: bulk.overrule(forTheseTasks); break;
        case Stop:
            disk.stop(names, type, false);
            disk.stop(mountIds, type, true);
            break;
        case PauseAll:
        case StartAll: bulk.request(type, operation); break;
        case StopAll: disk.stopAll(type, {}); break;
        default: CLOUD_LOG(level::critical) << " userId = " << userId << ", ope = " << operation << ", ope is error.";
    }
}

// If the click comes from a user who is just logging in, waits until their tasks are loaded.
static Sessions::Held sessionForClick(int userId) {
    Sessions::Held session = diskSessions().holdForClick();
    if (!session || !pages::isOfAnother(userId, session->userId)) return session;
    session.reset();
    return diskSessions().hold();
}

static int operateAndAnswer(int userId, int tag, const QString& text, const std::function<void()>& operation) {
    QElapsedTimer clock;
    clock.start();
    const Sessions::Held session = sessionForClick(userId);
    operation();
    pages::answer(text, tag, {});
    CLOUD_LOG(level::critical) << "Compare elapsed:" << clock.elapsed() << "ms";
    return 0;
}

int ICloudDiskBase::h5OperateTransferEx(int userId, int type, int ope, const QVector<int>& ids,
                                        const QVector<int>& mountIds, int tag, QString text) {
    return operateAndAnswer(userId, tag, text, [&] { operate(*this, *m_bulk, userId, type, ope, ids, mountIds); });
}
int ICloudDiskBase::h5OperateTransferEx(int userId, int type, int ope, const QVector<QString>& lsids,
                                        const QVector<int>& mountIds, int tag, QString text) {
    return operateAndAnswer(userId, tag, text, [&] { operate(*this, *m_bulk, userId, type, ope, lsids, mountIds); });
}

// ---- folder tasks that are done ----

int ICloudDiskBase::delCreateDirTaskDBCache() {
    CloudDiskDb& db = *CloudDiskDb::instance();
    const auto isFolder = [](const CloudFileBasePtr& task) { return task->nodeType == NodeFolder; };
    QSet<QString> finishedBatches;  // so that the database is asked only once for each batch
    const auto isBatchFinished = [&](const QString& batch) {
        if (finishedBatches.contains(batch)) return true;
        if (db.getChildFileUnFinishTaskNum(batch) != 0) return false;
        finishedBatches.insert(batch);
        return true;
    };
    const auto isDone = [&](const CloudFileBasePtr& task) {
        return task->status == STATUS_UP_FINISH && task::hasArrived(task->status2) && isBatchFinished(task->getseqNo());
    };
    const QVector<CloudFileBasePtr> folders = db.getDownUpTaskList(m_userId, isFolder, true);
    if (folders.isEmpty() || !std::all_of(folders.begin(), folders.end(), isDone)) return 0;
    DbTransaction transaction(db);
    if (!db.addDelHistory(folders)) return 0;
    cache().deleteDB(commands::rowsOf(folders));
    return transaction.commit() ? 1 : 0;
}
