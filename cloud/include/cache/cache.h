#pragma once
// The short word for the one cache, for sources that speak with it in every other line.
#include "cache/clouddiskcache.h"

inline CloudDiskCache& cache() { return *CloudDiskCache::instance(); }

inline bool isStoppedTask(const CloudFileBasePtr& task) {  // itself, not what lies above it
    return task && (task->status == STATUS_UP_STOP || cache().isDeleted(task->id));
}
inline bool isStoppedUpload(const CloudFileBasePtr& task) {  // by itself or with its folder
    return isStoppedTask(task) || (task && isStoppedTask(cache().at(task->getsourceLsid())));
}
