// A server may have addresses that don't answer. Broken IPv6 is a common reason.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include "base/http/chttpbase2.h"
#include "base/http/cproxywrapper.h"
#include "cloud/src/transfer/idleconnections.h"
#include "cloud/src/transfer/transferrequest.h"
#include "exchanges.h"
#include "loopback.h"
#include "proxy.h"
#include "transfer/quickfetch.h"

// Replaces the system's function. The name "2.1.test" has the addresses 127.0.0.2 and 127.0.0.1, in this order.
extern "C" Q_DECL_EXPORT int getaddrinfo(const char* name, const char* port, const addrinfo* hints, addrinfo** found) {
    static const auto lookUp = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (!QByteArray(name).endsWith(".test")) return lookUp(name, port, hints, found);
    for (const QByteArray& last : QByteArray(name).chopped(5).split('.')) {
        if (const int failure = lookUp("127.0.0." + last, port, hints, found)) return failure;
        while (*found) found = &(*found)->ai_next;
    }
    return 0;
}

namespace {
struct SilentAddresses : testing::Test {
    void download(const QString& host) {
        SCOPED_TRACE(host.toStdString());
        idleconnections::closeAll();
        url.setHost(host);
        EXPECT_EQ(0, downloadWhole(url.toString(), kit.path("a")).code);
        EXPECT_TRUE(remote == readFile(kit.path("a")));
    }

    TransferKit kit;
    const QByteArray remote = noise(1000);
    QUrl url = (kit.cloud.put("a.bin", remote), kit.cloud.downloadAddress("a.bin"));
};
}  // namespace

TEST_F(SilentAddresses, HoldUpNoTransfer) {
    const quint16 port = quint16(url.port());
    const SilentAddress second(2, port), third(3, port);
    // Only 127.0.0.1 serves. 127.0.0.2 and 127.0.0.3 are silent, 127.0.0.4 refuses.
    for (const char* const host : {"2.1.test", "1.2.test", "2.1.3.test", "2.3.1.test", "4.2.1.test", "2.4.1.3.test"})
        download(host);

    // The next connection begins with the address that has answered, even if the first one would answer by now.
    EXPECT_TRUE(second.accepts());
    download("2.1.test");
    EXPECT_FALSE(second.accepts());
}

// libcurl alone would spend half a minute on the first address.
TEST_F(SilentAddresses, HoldUpNoRequestForLong) {
    const SilentAddress second(2, quint16(url.port()));
    url.setHost("2.1.test");
    QElapsedTimer timer;
    timer.start();
    CHttpBase2 http(0, 60000);
    http.endWhen([&timer] { return timer.hasExpired(20000); });
    QString head;
    QByteArray body;
    EXPECT_EQ(0, http.get(url.toString(), {}, head, body));
    EXPECT_EQ(remote, body);
}

TEST_F(SilentAddresses, LetAStopEndTheConnecting) {
    const quint16 port = quint16(url.port());
    const SilentAddress second(2, port), third(3, port);
    url.setHost("2.3.test");
    writeFile(kit.path("a"), {});
    int looks = 0;  // the transfer looks several times a second, so both addresses are being tried when it ends
    const Outcome stopped = ::download({url.toString(), kit.path("a"), 0, 99, 0, [&] { return ++looks > 6; }});
    EXPECT_EQ(TransferResult::StopRequested, stopped.code);
}

// Some firewalls allow only a few connections. The second file is given up while the first one still waits for its answer.
TEST_F(SilentAddresses, HoldUpNoFileThatIsFetchedTogetherWithOthers) {
    const SilentAddress second(2, quint16(url.port()));
    url.setHost("127.0.0.2");
    idleconnections::closeAll();
    idleconnections::give(std::make_unique<Connection>(tcpstream::takeOver(second.only), originOf(url)));
    std::vector<int> told;
    QElapsedTimer timer;
    timer.start();
    const auto goesOn = [&] { return told.empty() && !timer.hasExpired(15000); };  // less than the usual patience
    const QuickSource file{url.toString(), remote.size(), goesOn};
    quickFetchAhead({file, file}, [&told](int index, const auto&) { told.push_back(index); });
    EXPECT_EQ(told, (std::vector<int>{1, 0}));
    idleconnections::closeAll();
}

TEST_F(SilentAddresses, OfAProxyHoldUpNoTransfer) {
    TestProxy proxy{quint16(url.port())};
    const SilentAddress second(2, proxy.port());
    auto& wrapper = *Singleton<CProxyWrapper>::instance();
    for (const auto kind : {QNetworkProxy::HttpProxy, QNetworkProxy::Socks5Proxy}) {
        const char* const name = kind == QNetworkProxy::HttpProxy ? "2.1.test" : "2.4.1.test";
        wrapper.setProxy(QNetworkProxy(kind, name, proxy.port()));
        download("cloud.example");  // only the proxy knows this host
    }

    // The refusal of one address is the proxy's answer. So nothing waits for the silent one.
    proxy.refuses = true;
    for (const char* const name : {"2.1.4.test", "1.2.test"}) {
        idleconnections::closeAll();
        wrapper.setProxy(QNetworkProxy(QNetworkProxy::HttpProxy, name, proxy.port()));
        EXPECT_EQ(TransferResult::ProxyFailure, downloadWhole(url.toString(), kit.path("a")).code) << name;
    }
    wrapper.setProxy(QNetworkProxy(QNetworkProxy::DefaultProxy));
}
