#include "core/threads.h"

std::unique_ptr<QReadWriteLock> newReadWriteLockRetry() {
    return std::make_unique<QReadWriteLock>();
}

std::unique_ptr<QReadWriteLock> newReadWriteLockRetryRecursive(QReadWriteLock::RecursionMode mode) {
    return std::make_unique<QReadWriteLock>(mode);
}
