#pragma once
// The rooms below that the classic façade stands on.
#include "account/mailaccount.h"
#include "cache/cloudcache.h"
#include "disk/cloudmanager.h"

namespace classic {

inline CloudCache& tree() { return *CloudCache::instance(); }
inline CloudManager& manager() { return *CloudManager::instance(); }

// Whether somebody else is here than whom a node belongs to.
inline bool hasOwnerLeft(int node) { return MailAccount::hasLeft(tree().name(tree().accountId(node))); }

}  // namespace classic
