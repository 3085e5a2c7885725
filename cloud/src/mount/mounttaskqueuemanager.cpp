/*
 * Holds the mounted drive's queues of task ids, kept as text: uploads, downloads and folders, plus
 * requests for folder repairs. The upload and download queues call back into
 * TaskMountProcessThread for each id, while folders and repairs are fetched by loops that wait on
 * a bell. Each push also notes the tasks in the cache's book. The book holds the stop gates too,
 * so this class has no stop flags of its own.
 */
#include "mount/mounttaskqueuemanager.h"

#include <algorithm>

#include "base/limits.h"
#include "cache/taskkeys.h"
#include "mount/cloudmountcache.h"
#include "mount/taskmountprocessthread.h"
#include "schedule/consumermanager.h"
#include "schedule/endoftransfers.h"

template class Singleton<MountTaskQueueManager>;

namespace {

void set(Gate gate, bool isShut) {
    TaskBook& book = CloudMountCache::instance()->book();
    isShut ? book.shut(gate) : book.open(gate);
}

// Describes a task to the queues, which get only its id: whether it is large, which folder
// rootAbove() finds for it, and whether its openMode is set. A file of exactly LargestSmallFile
// bytes still counts as small. An id without a task gets the default kind.
Turns::Kind kindOf(const QString& id) {
    CloudMountCache& drive = *CloudMountCache::instance();
    const auto file = drive.getCloudFileById(id.toInt());
    if (!file) return {};
    const CloudFileBasePtr folder = drive.book().rootAbove(file->getlsid());
    return {file->size > limits::LargestSmallFile, folder ? int(folder->id) : Turns::NoFolder, false,
            file->openMode != 0};
}

// Tells the book which tasks are queued. If a logout empties the queues and then fails, the book queues them again when
// its gates open.
void noteQueued(const QList<int>& ids) {
    CloudMountCache& drive = *CloudMountCache::instance();
    drive.book().noteQueued(drive.keysOf(ids.toVector()));
}

}  // namespace

MountTaskQueueManager::MountTaskQueueManager()
    : uploads("mountedUpload", {4, 6}, kindOf,
              [](const QString& id) {
                  // Not read below, but it has to stay a named variable: it lasts until the work
                  // on this id has returned.
                  const Patience patience = untilTransfersEnd();
                  // Each id gets an object of its own, so parallel work doesn't share
                  // m_currentTaskId.
                  TaskMountProcessThread(TaskMountProcessThread::Uploads).workTogether(id.toInt());
              }),
      downloads("mountedDownload", {10, 4}, kindOf, [](const QString& id) {
          const Patience patience = untilTransfersEnd();
          TaskMountProcessThread(TaskMountProcessThread::Downloads).work(id.toInt());
      }) {}

// ---- files ----

void MountTaskQueueManager::pushUploadTask(int id) { pushUploadTasks({id}); }
void MountTaskQueueManager::pushUploadTasks(QList<int> ids) {
    emit ConsumerManager::instance()->sigAddUpload();
    // Comes before put(), because an id may be taken as soon as it is in the queue.
    noteQueued(ids);
    uploads.put(textsOf(ids));
}
void MountTaskQueueManager::removeUploads(const QVector<int>& ids) { uploads.remove(textsOf(ids)); }

void MountTaskQueueManager::pushDownloadTask(int id) { pushDownloadTasks({id}); }
void MountTaskQueueManager::pushDownloadTasks(QList<int> ids) {
    emit ConsumerManager::instance()->sigAddDownload();
    noteQueued(ids);
    downloads.put(textsOf(ids));
}
void MountTaskQueueManager::removeDownloads(const QVector<int>& ids) { downloads.remove(textsOf(ids)); }

// ---- folders ----

void MountTaskQueueManager::pushNonUpDownTask(int id) { pushNonUpDownTasks({id}); }
void MountTaskQueueManager::pushNonUpDownTasks(QList<int> ids) {
    noteQueued(ids);
    m_folders.putNew(textsOf(ids));  // skips folders that an earlier start or login has queued
    // Rung after the ids are added: the folder loop, once awake, checks whether the queue is
    // empty.
    bells.folders.ring();
}

// ---- stops ----

void MountTaskQueueManager::setUploadStopped(bool isStopped) { set(Gate::StopUploads, isStopped); }
bool MountTaskQueueManager::isUploadStopped() const {
    return CloudMountCache::instance()->book().isShut(Gate::StopUploads);
}
void MountTaskQueueManager::setDownloadStopped(bool isStopped) { set(Gate::StopDownloads, isStopped); }
bool MountTaskQueueManager::isDownloadStopped() const {
    return CloudMountCache::instance()->book().isShut(Gate::StopDownloads);
}

void MountTaskQueueManager::addStopUploadKey(QString seqNo) {
    // Held for both the search and the append. Otherwise two threads could add the same key.
    const auto keys = m_stopKeys.hold();
    if (!seqNo.isEmpty() && !keys->contains(seqNo)) keys->append(seqNo);
}

// ---- missing tasks of folders ----

void MountTaskQueueManager::addBlockRepairRequest(BlockData request) {
    {
        const auto requests = m_requests.hold();
        // Only the path is compared. A second request for the same folder is dropped while the
        // first is listed, even if its other fields differ.
        const auto isSame = [&](const BlockData& known) { return known.folderPath == request.folderPath; };
        if (std::any_of(requests->cbegin(), requests->cend(), isSame)) return;
        requests->append(request);
    }
    // Rung after the inner block has released the list, since the woken loop reads that same list.
    // A dropped request doesn't ring.
    bells.repairs.ring();
}
