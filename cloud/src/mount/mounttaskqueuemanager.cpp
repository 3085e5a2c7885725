#include "mount/mounttaskqueuemanager.h"

#include <algorithm>

#include "mount/cloudmountcache.h"
#include "schedule/consumermanager.h"

namespace {

QStringList textsOf(const QList<int>& ids) {
    QStringList texts;
    texts.reserve(ids.size());
    for (const int id : ids) texts << QString::number(id);
    return texts;
}

void set(Gate gate, bool isShut) {
    TaskBook& book = CloudMountCache::instance()->book();
    isShut ? book.shut(gate) : book.open(gate);
}

}  // namespace

// ---- files ----

void MountTaskQueueManager::pushUploadTask(int id) { pushUploadTasks({id}); }
void MountTaskQueueManager::pushUploadTasks(QList<int> ids) {
    emit ConsumerManager::instance()->sigAddUpload();
    m_uploads.put(textsOf(ids));
    bells.uploads.ring();
}
void MountTaskQueueManager::removeUploads(const QVector<int>& ids) { m_uploads.remove(textsOf(ids.toList())); }

void MountTaskQueueManager::pushDownloadTask(int id) { pushDownloadTasks({id}); }
void MountTaskQueueManager::pushDownloadTasks(QList<int> ids) {
    emit ConsumerManager::instance()->sigAddDownload();
    m_downloads.put(textsOf(ids));
    bells.downloads.ring();
}
void MountTaskQueueManager::removeDownloads(const QVector<int>& ids) { m_downloads.remove(textsOf(ids.toList())); }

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
    QMutexLocker lock(&m_keyMutex);
    if (!seqNo.isEmpty() && !m_stopKeys.contains(seqNo)) m_stopKeys.append(seqNo);
}
QVector<QString> MountTaskQueueManager::stopUploadKeys() const {
    QMutexLocker lock(&m_keyMutex);
    return m_stopKeys;
}
void MountTaskQueueManager::clearStopUploadKeys() {
    QMutexLocker lock(&m_keyMutex);
    m_stopKeys.clear();
}

// ---- folders without a task ----

void MountTaskQueueManager::addBlockRepairRequest(BlockData request) {
    {
        QMutexLocker lock(&m_requestMutex);
        const auto isSame = [&](const BlockData& known) { return known.folderPath == request.folderPath; };
        if (std::any_of(m_requests.cbegin(), m_requests.cend(), isSame)) return;
        m_requests.append(request);
    }
    bells.repairs.ring();
}
QVector<BlockData> MountTaskQueueManager::blockRepairRequests() const {
    QMutexLocker lock(&m_requestMutex);
    return m_requests;
}
QVector<BlockData> MountTaskQueueManager::takeBlockRepairRequests() {
    QMutexLocker lock(&m_requestMutex);
    return std::exchange(m_requests, {});
}

// ---- for the loops ----
