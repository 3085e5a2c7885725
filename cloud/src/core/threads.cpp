#include "core/threads.h"

QReadWriteLock* newReadWriteLockRetry() { return new QReadWriteLock; }

QReadWriteLock* newReadWriteLockRetryRecursive(QReadWriteLock::RecursionMode mode) { return new QReadWriteLock(mode); }
