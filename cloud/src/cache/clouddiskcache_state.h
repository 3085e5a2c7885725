#pragma once
// What the cache keeps beside the task book. Included by its sources only.
#include <QMap>
#include <QSet>
#include <atomic>

#include "cache/clouddiskcache.h"

struct CloudDiskCache::State {
    std::atomic<bool> isLoaded{false};  // the book holds this account's tasks
    std::atomic<bool> restoring{false};
    std::atomic<int> restoreProgress{0};
    Guarded<QSet<QString>> uploadBatches, downloadBatches;
    Guarded<QMap<QString, qint64>> statusTimeouts;  // root's lsid to the timer's task
};
