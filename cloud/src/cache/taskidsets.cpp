#include "cache/taskidsets.h"

#include "cache/clouddiskcache.h"

#define TASK_ID_SET(Class, wholeSet)                         \
    Class* Class::instance() {                               \
        static Class* const only = new Class; /* for ever */ \
        return only;                                         \
    }                                                        \
    void Class::add(const QString& lsid) {                   \
        QWriteLocker lock(&m_lock);                          \
        m_lsids.insert(lsid);                                \
    }                                                        \
    bool Class::find(const QString& lsid) const {            \
        QReadLocker lock(&m_lock);                           \
        return m_lsids.contains(lsid);                       \
    }                                                        \
    QSet<QString> Class::wholeSet() const {                  \
        QReadLocker lock(&m_lock);                           \
        QSet<QString> own = m_lsids;                         \
        own.detach(); /* else the next add() copies it */    \
        return own;                                          \
    }

TASK_ID_SET(UploadingTaskCache, get)
TASK_ID_SET(DownloadingTaskCache, get)
TASK_ID_SET(UploadLimitFailTaskCache, getData)

static void take(QReadWriteLock& lock, QSet<QString>& lsids, const QString& lsid) {
    QWriteLocker locker(&lock);
    lsids.remove(lsid);
}

void UploadingTaskCache::remove(const QString& lsid) {
    take(m_lock, m_lsids, lsid);
    CloudDiskCache::instance()->book().settle(lsid);
}

void DownloadingTaskCache::remove(const QString& lsid) {
    take(m_lock, m_lsids, lsid);
    CloudDiskCache::instance()->book().settle(lsid);
}

void UploadLimitFailTaskCache::remove(const QString& lsid) { take(m_lock, m_lsids, lsid); }

void UploadingTaskCache::clear() {
    QWriteLocker lock(&m_lock);
    m_lsids.clear();
}

void UploadLimitFailTaskCache::clear() {
    QWriteLocker lock(&m_lock);
    m_lsids.clear();
}
