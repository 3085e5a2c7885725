#pragma once
// The rooms below that the classic façade stands on.
#include "cache/cloudcache.h"
#include "disk/cloudmanager.h"

namespace classic {

inline CloudCache& tree() { return *CloudCache::instance(); }
inline CloudManager& manager() { return *CloudManager::instance(); }

}  // namespace classic
