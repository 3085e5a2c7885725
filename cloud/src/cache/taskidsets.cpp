#include "cache/taskidsets.h"

#include "cache/clouddiskcache.h"

void TaskIdSet::add(const QString& lsid) {
    QWriteLocker lock(&m_lock);
    m_lsids.insert(lsid);
}
void TaskIdSet::remove(const QString& lsid) {
    QWriteLocker lock(&m_lock);
    m_lsids.remove(lsid);
}
bool TaskIdSet::find(const QString& lsid) const {
    QReadLocker lock(&m_lock);
    return m_lsids.contains(lsid);
}
QSet<QString> TaskIdSet::get() const {
    QReadLocker lock(&m_lock);
    QSet<QString> own = m_lsids;
    own.detach();  // else the next add() copies it
    return own;
}
void TaskIdSet::clear() {
    QWriteLocker lock(&m_lock);
    m_lsids.clear();
}

// They live for ever: threads ask until the very end.
UploadingTaskCache* UploadingTaskCache::instance() {
    static auto* const only = new UploadingTaskCache;
    return only;
}
DownloadingTaskCache* DownloadingTaskCache::instance() {
    static auto* const only = new DownloadingTaskCache;
    return only;
}
UploadLimitFailTaskCache* UploadLimitFailTaskCache::instance() {
    static auto* const only = new UploadLimitFailTaskCache;
    return only;
}

void UploadingTaskCache::remove(const QString& lsid) {
    TaskIdSet::remove(lsid);
    CloudDiskCache::instance()->book().settle(lsid);
}
void DownloadingTaskCache::remove(const QString& lsid) {
    TaskIdSet::remove(lsid);
    CloudDiskCache::instance()->book().settle(lsid);
}
