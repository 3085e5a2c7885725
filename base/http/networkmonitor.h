#pragma once
// Tells how well the network works, from what the transfers report. Any thread may report at any time, without a lock.
// The only object is StdSingleton<NetworkMonitor>::getInstance().
#include <QtGlobal>
#include <atomic>

#include "base/api.h"
#include "base/stdsingleton.h"

class CLOUD_API NetworkMonitor {
public:
    void reportRequestFinished(qint64 ms);  // how long one exchange with the service took
    void reportSocketError() { ++errors; }

    qint64 averageLatencyMs() const;             // of the latest exchanges; -1 before the first
    int socketErrors() const { return errors; }  // since the service last answered

private:
    std::atomic<qint64> averageMicros{-1};
    std::atomic<int> errors{0};
};
extern template class StdSingleton<NetworkMonitor>;

// True if this machine has a network connection other than loopback.
CLOUD_API bool isNetworkUp();
