#pragma once
// What the cache keeps beside the task book. Included by its sources only.
#include <atomic>

#include "cache/clouddiskcache.h"

struct CloudDiskCache::State {
    mutable QReadWriteLock accountLock;               // guards the next
    QHash<int, QVector<CloudFileBasePtr>> unwritten;  // by account: tasks that know more than their rows
    std::atomic<bool> isLoaded{false};                // the book holds this account's tasks
    std::atomic<bool> restoring{false};
    std::atomic<int> restoreProgress{0};
    Guarded<QSet<QString>> uploadBatches, downloadBatches;
    QMutex timeoutMutex;                    // guards the table
    QMap<QString, quint64> statusTimeouts;  // root's lsid to the timer's task
};
