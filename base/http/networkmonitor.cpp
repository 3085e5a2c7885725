#include "base/http/networkmonitor.h"

#include <QNetworkInterface>
#include <algorithm>

template class StdSingleton<NetworkMonitor>;

void NetworkMonitor::reportRequestFinished(qint64 ms) {
    constexpr qint64 Memory = 16;  // the average covers about this many samples
    const qint64 sample = std::max<qint64>(ms, 0) * 1000;
    // If two threads report at once, one sample may get lost. That hardly changes the average, so no lock is needed.
    const qint64 before = m_averageMicros;
    m_averageMicros = before < 0 ? sample : before + (sample - before) / Memory;
    m_errors = 0;
}

qint64 NetworkMonitor::averageLatencyMs() const {
    const qint64 micros = m_averageMicros;
    return micros < 0 ? -1 : micros / 1000;
}

bool isNetworkUp() {
    const auto interfaces = QNetworkInterface::allInterfaces();
    return std::any_of(interfaces.begin(), interfaces.end(), [](const QNetworkInterface& each) {
        const auto flags = each.flags();
        return flags & QNetworkInterface::IsUp && flags & QNetworkInterface::IsRunning &&
               !(flags & QNetworkInterface::IsLoopBack) && !each.addressEntries().isEmpty();
    });
}
