#pragma once
// What the cache keeps beside the task book. Included by its sources only.
#include <atomic>

#include "cache/clouddiskcache.h"

template <class T>
class LockedSet {
public:
    void insert(const T& value) {
        QWriteLocker lock(&m_lock);
        m_values.insert(value);
    }
    void remove(const T& value) {
        QWriteLocker lock(&m_lock);
        m_values.remove(value);
    }
    bool contains(const T& value) const {
        QReadLocker lock(&m_lock);
        return m_values.contains(value);
    }
    bool isEmpty() const {
        QReadLocker lock(&m_lock);
        return m_values.isEmpty();
    }
    QSet<T> all() const {
        QReadLocker lock(&m_lock);
        return m_values;
    }

private:
    mutable QReadWriteLock m_lock;
    QSet<T> m_values;
};

struct CloudDiskCache::State {
    mutable QReadWriteLock accountLock;  // guards the next two
    QString seqNo;
    QHash<int, QVector<CloudFileBasePtr>> unwritten;  // by account: tasks that know more than their rows
    std::atomic<bool> isLoaded{false};                // the book holds this account's tasks
    std::atomic<bool> restoring{false};
    std::atomic<int> restoreProgress{0};
    LockedSet<int> deleted;
    LockedSet<QString> uploadBatches, downloadBatches;
    QMutex timeoutMutex;                    // guards the table
    QMap<QString, quint64> statusTimeouts;  // root's lsid to the timer's task
};
