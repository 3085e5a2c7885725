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
    void reportSocketError() { ++m_errors; }

    qint64 averageLatencyMs() const;               // of the latest exchanges; -1 before the first
    int socketErrors() const { return m_errors; }  // since the service last answered

private:
    std::atomic<qint64> m_averageMicros{-1};
    std::atomic<int> m_errors{0};
};
extern template class StdSingleton<NetworkMonitor>;

// True if this machine has a network connection other than loopback.
CLOUD_API bool isNetworkUp();
