#pragma once
// Short names for the mounted drive's tasks, for sources that use them often.
#include "mount/cloudmountcache.h"

using FilePtr = CloudFileBasePtr;

inline CloudMountCache& drive() { return *CloudMountCache::instance(); }
