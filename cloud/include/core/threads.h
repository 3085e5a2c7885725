#pragma once
// Functions for naming threads and creating locks.
#include <QReadWriteLock>

#include "base/api.h"
#include "platform/thread.h"  // setCurrentThreadName

// Create a lock that belongs to the caller, which deletes it. If there is no memory for it, they throw std::bad_alloc.
CLOUD_API QReadWriteLock* newReadWriteLockRetry();  // non-recursive
CLOUD_API QReadWriteLock* newReadWriteLockRetryRecursive(QReadWriteLock::RecursionMode mode);
