#pragma once
// Short names for the disk's task cache, for sources that use it in many places.
#include "cache/clouddiskcache.h"

using FilePtr = CloudFileBasePtr;

inline CloudDiskCache& cache() { return *CloudDiskCache::instance(); }

inline bool isStoppedTask(const CloudFileBasePtr& task) {  // for uploads; doesn't check the folders above
    return task && (task->status == STATUS_UP_STOP || cache().isDeleted(task->id));
}
inline bool isStoppedUpload(const CloudFileBasePtr& task) {  // also true if its top folder was stopped
    return isStoppedTask(task) || (task && isStoppedTask(cache().at(task->getsourceLsid())));
}
