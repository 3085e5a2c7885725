#pragma once
// What classes use while they set up their threads and locks.
#include <QReadWriteLock>

#include "base/api.h"
#include "platform/thread.h"  // setCurrentThreadName

// A new lock for the lifetime of the caller, a cache or a store, who deletes it. Without memory for it,
// std::bad_alloc reaches the owner's constructor.
CLOUD_API QReadWriteLock* newReadWriteLockRetry();  // non-recursive
CLOUD_API QReadWriteLock* newReadWriteLockRetryRecursive(QReadWriteLock::RecursionMode mode);
