#pragma once
// The short word for the mounted drive's cache, for sources that speak with it in every other line.
#include "mount/cloudmountcache.h"

inline CloudMountCache& drive() { return *CloudMountCache::instance(); }
