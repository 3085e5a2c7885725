#include "mount/mounttaskqueuemanager.h"

#include <algorithm>

#include "cache/taskkeys.h"
#include "mount/cloudmountcache.h"
#include "schedule/consumermanager.h"

namespace {

void set(Gate gate, bool isShut) {
    TaskBook& book = CloudMountCache::instance()->book();
    isShut ? book.shut(gate) : book.open(gate);
}

}  // namespace

// ---- files ----

void MountTaskQueueManager::pushUploadTask(int id) { pushUploadTasks({id}); }
void MountTaskQueueManager::pushUploadTasks(QList<int> ids) {
    emit ConsumerManager::instance()->sigAddUpload();
    m_uploads.putNew(textsOf(ids));
    bells.uploads.ring();
}
void MountTaskQueueManager::removeUploads(const QVector<int>& ids) { m_uploads.remove(textsOf(ids)); }

void MountTaskQueueManager::pushDownloadTask(int id) { pushDownloadTasks({id}); }
void MountTaskQueueManager::pushDownloadTasks(QList<int> ids) {
    emit ConsumerManager::instance()->sigAddDownload();
    m_downloads.putNew(textsOf(ids));
    bells.downloads.ring();
}
void MountTaskQueueManager::removeDownloads(const QVector<int>& ids) { m_downloads.remove(textsOf(ids)); }

// ---- folders ----

void MountTaskQueueManager::pushNonUpDownTask(int id) { pushNonUpDownTasks({id}); }
void MountTaskQueueManager::pushNonUpDownTasks(QList<int> ids) {
    m_folders.put(textsOf(ids));
    bells.folders.ring();
}

// ---- stops ----

void MountTaskQueueManager::setUploadStopped(bool isStopped) { set(Gate::ClearUp, isStopped); }
bool MountTaskQueueManager::isUploadStopped() const {
    return CloudMountCache::instance()->book().isShut(Gate::ClearUp);
}
void MountTaskQueueManager::setDownloadStopped(bool isStopped) { set(Gate::ClearDown, isStopped); }
bool MountTaskQueueManager::isDownloadStopped() const {
    return CloudMountCache::instance()->book().isShut(Gate::ClearDown);
}

void MountTaskQueueManager::addStopUploadKey(QString seqNo) {
    const auto keys = m_stopKeys.hold();
    if (!seqNo.isEmpty() && !keys->contains(seqNo)) keys->append(seqNo);
}

// ---- folders without a task ----

void MountTaskQueueManager::addBlockRepairRequest(BlockData request) {
    {
        const auto requests = m_requests.hold();
        const auto isSame = [&](const BlockData& known) { return known.folderPath == request.folderPath; };
        if (std::any_of(requests->cbegin(), requests->cend(), isSame)) return;
        requests->append(request);
    }
    bells.repairs.ring();
}

// ---- for the loops ----

void MountTaskQueueManager::returnUpload(int id) {
    m_uploads.putFront({QString::number(id)});
    bells.uploads.ring();
}
