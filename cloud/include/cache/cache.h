#pragma once
// The short word for the one cache, for sources that speak with it in every other line.
#include "cache/clouddiskcache.h"

inline CloudDiskCache& cache() { return *CloudDiskCache::instance(); }
