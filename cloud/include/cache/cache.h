#pragma once
// The short words for the one cache and its tasks, for sources that speak with it in every other line.
#include "cache/clouddiskcache.h"

using FilePtr = CloudFileBasePtr;

inline CloudDiskCache& cache() { return *CloudDiskCache::instance(); }

inline bool isStoppedTask(const CloudFileBasePtr& task) {  // itself, not what lies above it
    return task && (task->status == STATUS_UP_STOP || cache().isDeleted(task->id));
}
inline bool isStoppedUpload(const CloudFileBasePtr& task) {  // by itself or with its folder
    return isStoppedTask(task) || (task && isStoppedTask(cache().at(task->getsourceLsid())));
}
