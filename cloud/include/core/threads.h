#pragma once
// Functions for naming threads and creating locks.
#include <QReadWriteLock>

#include "base/api.h"
#include "platform/thread.h"  // setCurrentThreadName

// These return a new lock, which the caller deletes. They throw std::bad_alloc if there is no memory for it.
CLOUD_API QReadWriteLock* newReadWriteLockRetry();  // non-recursive
CLOUD_API QReadWriteLock* newReadWriteLockRetryRecursive(QReadWriteLock::RecursionMode mode);
