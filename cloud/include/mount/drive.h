#pragma once
// The short words for the mounted drive's cache and its tasks, for sources that speak with it in every other line.
#include "mount/cloudmountcache.h"

using FilePtr = CloudFileBasePtr;

inline CloudMountCache& drive() { return *CloudMountCache::instance(); }
