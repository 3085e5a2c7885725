#pragma once
// Short names for the classic tree and its manager, for the sources of the classic façade.
#include "account/mailaccount.h"
#include "cache/cloudcache.h"
#include "disk/cloudmanager.h"

namespace classic {

inline CloudCache& tree() { return *CloudCache::instance(); }
inline CloudManager& manager() { return *CloudManager::instance(); }

// Returns whether the node's account is no longer the current one.
inline bool isOfOtherAccount(int node) { return MailAccount::hasLeft(tree().name(tree().accountId(node))); }

}  // namespace classic
