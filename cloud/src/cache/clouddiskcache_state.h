#pragma once
// What CloudDiskCache keeps besides the task book. Only clouddiskcache*.cpp include this file.
#include <QMap>
#include <QSet>
#include <atomic>

#include "cache/clouddiskcache.h"

struct CloudDiskCache::State {
    std::atomic<bool> isLoaded{false};  // the book has the account's tasks
    std::atomic<bool> restoring{false};
    std::atomic<int> restoreProgress{0};
    Guarded<QSet<QString>> uploadBatches, downloadBatches;
    Guarded<QMap<QString, qint64>> statusTimeouts;  // top folder's lsid -> timer for another updateUploadStatus()
};
