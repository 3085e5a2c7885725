#include "base/http/routedetector.h"

#include <QDateTime>
#include <QMutexLocker>

#include "base/async/asynop.h"
#include "base/http/chttpbase2.h"
#include "base/http/networkmonitor.h"
#include "base/log.h"

namespace base {
constexpr int MinuteMs = 60000;
constexpr int ProbeTimeoutMs = 15000;
constexpr int MaxRememberedHosts = 64;

static void probe(const QString& host, int port, const QString& occasion) {
    QElapsedTimer timer;
    timer.start();
    CHttpBase2 http(0, ProbeTimeoutMs);
    const int result = http.checkNet(host, port);
    const NetworkMonitor& monitor = StdSingleton<NetworkMonitor>::getInstance();
    CLOUD_LOG(level::warning) << " route to " << host << ":" << port << (result == 0 ? " works" : " fails")
                              << ", err = " << result << ", string error: " << http.GetNetWorkErr()
                              << ", ms = " << timer.elapsed() << ", network up = " << isNetworkUp()
                              << ", average latency = " << monitor.averageLatencyMs()
                              << ", socket errors = " << monitor.socketErrors() << ", after: " << occasion;
}

RouteDetector& RouteDetector::GetInstance() {
    static auto* detector = new RouteDetector;
    return *detector;
}

bool RouteDetector::AddDetectTask(const QString& host, const QString& purpose, const QString& details, qint64 seconds,
                                  int port) {
    if (host.isEmpty()) return false;
    {
        QMutexLocker lock(&m_mutex);
        const auto known = m_probed.constFind(host);
        if (known != m_probed.constEnd() && !known->hasExpired(MinuteMs)) return false;
        if (m_probed.size() >= MaxRememberedHosts) m_probed.clear();
        m_probed[host].start();
    }
    const QString time = QDateTime::fromSecsSinceEpoch(seconds).toString(Qt::ISODate);
    AsynOp::run([=] { probe(host, port, purpose + " " + time + " " + details); });
    return true;
}

}  // namespace base
