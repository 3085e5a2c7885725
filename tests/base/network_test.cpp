#include <gtest/gtest.h>

#include <QTcpSocket>

#include "base/http/cproxywrapper.h"
#include "base/http/networkmonitor.h"
#include "base/http/routedetector.h"

TEST(Proxy, TheHostsChoiceComesBeforeTheEnvironmentAndNeverForThisMachine) {
    CProxyWrapper& wrapper = *Singleton<CProxyWrapper>::instance();
    const auto nameFor = [&](const char* host) { return wrapper.proxyFor("https", host, 443).hostName(); };
    const QByteArray before = qgetenv("https_proxy");
    qputenv("https_proxy", "http://from-environment:3128");
    wrapper.ResetProxyCache();
    EXPECT_EQ(nameFor("cloud.example"), "from-environment");
    qputenv("https_proxy", "http://changed:3128");
    EXPECT_EQ(nameFor("cloud.example"), "from-environment");  // remembered
    wrapper.ResetProxyCache();
    EXPECT_EQ(nameFor("cloud.example"), "changed");

    wrapper.setProxy(QNetworkProxy(QNetworkProxy::HttpProxy, "chosen", 8080));
    EXPECT_EQ(nameFor("cloud.example"), "chosen");
    for (const char* own : {"localhost", "127.0.0.1", "[::1]"}) EXPECT_EQ(nameFor(own), "");
    QTcpSocket socket;
    wrapper.SetProxyFromConfig(&socket, 3, "cloud.example");
    EXPECT_EQ(socket.proxy().hostName(), "chosen");

    wrapper.setProxy(QNetworkProxy(QNetworkProxy::DefaultProxy));
    before.isNull() ? qunsetenv("https_proxy") : qputenv("https_proxy", before);
    wrapper.ResetProxyCache();
}

TEST(NetworkMonitor, AveragesAndForgetsErrorsWithTheNextSuccess) {
    NetworkMonitor monitor;
    EXPECT_EQ(monitor.averageLatencyMs(), -1);
    monitor.reportRequestFinished(100);
    monitor.reportSocketError();
    monitor.reportSocketError();
    EXPECT_EQ(monitor.socketErrors(), 2);
    for (int i = 0; i < 200; ++i) monitor.reportRequestFinished(20);
    EXPECT_NEAR(monitor.averageLatencyMs(), 20, 1);
    EXPECT_EQ(monitor.socketErrors(), 0);
}

TEST(RouteDetector, ProbesAHostOnceAMinute) {
    auto& detector = base::RouteDetector::GetInstance();
    EXPECT_TRUE(detector.AddDetectTask("127.0.0.1", "uploadDownload", "fun=test", 1700000000, 1));
    EXPECT_FALSE(detector.AddDetectTask("127.0.0.1", "uploadDownload", "fun=test", 1700000000, 1));
    EXPECT_FALSE(detector.AddDetectTask("", "uploadDownload", "fun=test", 1700000000, 443));
}
