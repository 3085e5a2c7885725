/*
 * Holds one process-wide atomic pointer to the queues in use; while it is null, callers get a
 * default-constructed static instance.
 */
#include "transfer/downloadqueues.h"

#include <atomic>

namespace {
std::atomic<DownloadQueues*> connected{nullptr};
}

DownloadQueues& DownloadQueues::current() {
    static DownloadQueues none;
    DownloadQueues* const queues = connected;
    return queues ? *queues : none;
}

void DownloadQueues::setCurrent(DownloadQueues* queues) { connected = queues; }
