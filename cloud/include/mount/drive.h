#pragma once
// Short names for the mounted drive's tasks.
#include "mount/cloudmountcache.h"

using FilePtr = CloudFileBasePtr;

inline CloudMountCache& drive() { return *CloudMountCache::instance(); }
