#include "cache/clouddiskcache.h"

int CloudDiskCache::refreshAccount(int, const QString&) { return 1; }
