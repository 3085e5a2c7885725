/*
 * Puts tasks into the upload and download queues and answers whether a task is in work there.
 * Lsids and row ids are first turned into tasks by known(); then all overloads end in
 * queueWaiting(), which hands the lsids of waiting tasks to the cache's book. Only the overloads
 * for lists of tasks log each one on the way. scheduleToUploadQueue() also remembers uploads that
 * don't belong to a larger one.
 */
#include "base/log.h"
#include "base/mapped.h"
#include "cache/cache.h"
#include "facade/iclouddiskbase.h"
#include "schedule/queues.h"

bool ICloudDiskBase::isUploading(const QString& lsid) { return queues().isUploading(lsid); }
bool ICloudDiskBase::isDownloading(const QString& lsid) { return queues().isDownloading(lsid); }
bool ICloudDiskBase::isNonUpDownRuning(const QString& lsid) { return queues().containsNonUpDownTask(lsid); }

// Leaves out tasks that don't wait. The book queues the others, each when it is ready: an upload may have to wait until
// its folder exists.
static void queueWaiting(const QVector<FilePtr>& tasks, OperType direction) {
    const QString stage = direction == OperUpload ? "addToUploadQueue" : "addToDownQueue";
    QVector<QString> keys;
    for (const FilePtr& task : tasks) {
        // Null tasks, tasks of the other direction and those that are, for example, Stopped or
        // Held drop out here without a message, so callers can pass mixed lists.
        if (!task || task->operType != direction || task::state(task->status) != task::State::Waiting) continue;
        task->recordTimestamp(stage + "<bf>");
        keys.append(task->getlsid());
    }
    if (!keys.isEmpty()) cache().book().queueWhenReady(keys);
}

// Does the same as queueWaiting(), and logs each task. Not for what scans find: that is too much to log.
static void queueAndLog(const QVector<FilePtr>& tasks, OperType direction) {
    // Asked once for the whole list. If info lines aren't written, the loop below doesn't build
    // them, while failures are logged anyway.
    const bool isUpload = direction == OperUpload, isWritten = SpdlogBridge::getInstance().isWritten(level::info);
    const auto line = [isUpload](level::Level importance) {
        return CLOUD_LOG_LINE(importance)
            .bar(isUpload ? "ICloudDiskBase::addToUploadQueue" : "ICloudDiskBase::addToDownQueue", "CLOUD",
                 isUpload ? "Upload" : "Down");
    };
    for (const FilePtr& task : tasks) {
        if (!task) continue;
        if (task->getlsid().isEmpty())
            line(level::critical) << " failed, id = -1, file = " << task->getname()
                                  << "| path = " << task->getlocalPath();
        else if (isWritten)
            line(level::info) << "| id = " << task->id << "| lsid = " << task->getlsid()
                              << "| name = " << task->getname() << "| path = " << task->getlocalPath();
    }
    // The log above names what was asked for, not what gets queued: a task that isn't waiting is
    // logged too and left out only here.
    queueWaiting(tasks, direction);
}

// Serves lsids and row ids alike, because cache().at() takes both. A null among the results does
// no harm, as queueWaiting() skips it.
template <class Key>
static QVector<FilePtr> known(const QVector<Key>& keys) {
    return gathered<QVector<FilePtr>>(keys, [](const Key& key) { return cache().at(key); });
}

void ICloudDiskBase::addToUploadQueue(FilePtr task) { queueWaiting({task}, OperUpload); }
void ICloudDiskBase::addToUploadQueue(const QVector<QString>& lsids) { queueWaiting(known(lsids), OperUpload); }
void ICloudDiskBase::addToUploadQueue(const QVector<int>& ids) { queueWaiting(known(ids), OperUpload); }
void ICloudDiskBase::addToUploadQueue(const QVector<FilePtr>& tasks) { queueAndLog(tasks, OperUpload); }
void ICloudDiskBase::addToDownQueue(const QVector<QString>& lsids) { queueWaiting(known(lsids), OperDownload); }
void ICloudDiskBase::addToDownQueue(const QVector<int>& ids) { queueWaiting(known(ids), OperDownload); }
void ICloudDiskBase::addToDownQueue(const QVector<FilePtr>& tasks) { queueAndLog(tasks, OperDownload); }

void ICloudDiskBase::scheduleToUploadQueue(FilePtr task) {
    if (!task) return;
    // Without this check, a stopped top-level upload would be remembered below even if
    // queueWaiting() left it out.
    if (isStoppedUpload(task)) {
        CLOUD_LOG(level::critical) << "skip deleted upload schedule |lsid=" << task->getlsid();
        return;
    }
    addToUploadQueue(task);
    // Tasks that came with an uploaded folder have a sourceLsid and aren't remembered one by one.
    // The call above reports nothing, so a top-level task is remembered even if it wasn't waiting.
    if (task->getsourceLsid().isEmpty()) rememberUploads({task});
}
