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
    EXPECT_EQ(nameFor("cloud.example"), "from-environment");  // the first answer is remembered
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

TEST(Proxy, VariablesAreReadAsOtherProgramsDo) {
    CProxyWrapper& wrapper = *Singleton<CProxyWrapper>::instance();
    const char* const names[] = {"http_proxy", "https_proxy", "all_proxy", "no_proxy",
                                 "HTTP_PROXY", "HTTPS_PROXY", "ALL_PROXY", "NO_PROXY"};
    QMap<QByteArray, QByteArray> before;
    for (const char* name : names)
        if (qEnvironmentVariableIsSet(name)) before[name] = qgetenv(name);
    const struct {
        const char *variable, *value, *exempt, *found;
    } cases[] = {
        {"https_proxy", "proxy:3128", "", "proxy:3128"},
        {"HTTPS_PROXY", "http://me:p%40ss@proxy:3128/", "", "me:p@ss@proxy:3128"},
        {"ALL_PROXY", "socks5h://proxy", "other.example", "socks proxy:1080"},
        {"all_proxy", "10.0.0.1:80", "", "10.0.0.1:80"},
        {"http_proxy", "proxy:3128", "", ""},
        {"https_proxy", "proxy:3128", "a.example, .Example", ""},
        {"https_proxy", "proxy:3128", "loud.example", "proxy:3128"},
        {"https_proxy", "proxy:3128", "*", ""},
    };
    for (const auto& test : cases) {
        for (const char* name : names) qunsetenv(name);
        qputenv(test.variable, test.value);
        qputenv("NO_PROXY", test.exempt);
        wrapper.ResetProxyCache();
        const QNetworkProxy proxy = wrapper.proxyFor("https", "cloud.example", 443);
        QString found =
            proxy.type() == QNetworkProxy::NoProxy ? QString() : proxy.hostName() + ":" + QString::number(proxy.port());
        if (!proxy.user().isEmpty()) found.prepend(proxy.user() + ":" + proxy.password() + "@");
        if (proxy.type() == QNetworkProxy::Socks5Proxy) found.prepend("socks ");
        EXPECT_EQ(found, test.found) << test.variable << "=" << test.value;
    }
    qputenv("NO_PROXY", "10.0.0.0/8");
    wrapper.ResetProxyCache();
    EXPECT_EQ(wrapper.proxyFor("https", "10.1.2.3", 443).type(), QNetworkProxy::NoProxy);
    EXPECT_EQ(wrapper.proxyFor("https", "11.1.2.3", 443).hostName(), "proxy");
    for (const char* name : names) before.contains(name) ? qputenv(name, before[name]) : qunsetenv(name);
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
