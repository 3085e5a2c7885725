#pragma once
// What classes use while they set up their threads and locks.
#include <QReadWriteLock>
#include <memory>

#include "base/api.h"
#include "platform/thread.h"  // setCurrentThreadName

// A lock for the lifetime of its owner, a cache or a store. Without memory for it, std::bad_alloc reaches the
// owner's constructor.
CLOUD_API std::unique_ptr<QReadWriteLock> newReadWriteLockRetry();  // non-recursive
CLOUD_API std::unique_ptr<QReadWriteLock> newReadWriteLockRetryRecursive(QReadWriteLock::RecursionMode mode);
