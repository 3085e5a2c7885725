// A laptop changes from Wi-Fi to a hotspot. Its old connections stay open but silent.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "base/http/chttpbase2.h"
#include "base/http/transportresult.h"
#include "cloud/src/transfer/idleconnections.h"
#include "cloud/src/transfer/transferrequest.h"
#include "exchanges.h"
#include "loopback.h"
#include "transfer/quickfetch.h"

// All tests of this process share this switch, so a test that sets it has to clear it before its
// end.
static std::atomic<bool> hasChanged{false};
static std::atomic<int> opened{0};  // how many TCP connections were begun

static bool isTcp(int socket) {
    int type = 0;
    socklen_t size = sizeof type;
    ::getsockopt(socket, SOL_SOCKET, SO_TYPE, &type, &size);
    return type == SOCK_STREAM;
}

// These two functions replace the system's. When hasChanged is true, this computer seems to have lost its addresses, and
// reaches the internet from another one.
extern "C" Q_DECL_EXPORT int bind(int socket, const sockaddr* own, socklen_t size) noexcept {
    // RTLD_NEXT finds the system's function behind this one. A plain call of bind() would come
    // back here without end.
    static const auto ask = reinterpret_cast<decltype(&bind)>(dlsym(RTLD_NEXT, "bind"));
    // TCP sockets are still bound as usual. After the change only the other kinds fail, as if the
    // address they ask for had left this computer.
    if (!hasChanged || isTcp(socket)) return ask(socket, own, size);
    errno = EADDRNOTAVAIL;
    return -1;
}

extern "C" Q_DECL_EXPORT int connect(int socket, const sockaddr* server, socklen_t size) {
    static const auto ask = reinterpret_cast<decltype(&connect)>(dlsym(RTLD_NEXT, "connect"));
    if (isTcp(socket)) ++opened;
    const auto& wanted = *reinterpret_cast<const sockaddr_in*>(server);
    if (wanted.sin_family != AF_INET || wanted.sin_addr.s_addr != inet_addr("192.0.2.1"))
        return ask(socket, server, size);
    // This must be the system's bind(). The replacement above would refuse a datagram socket as
    // soon as hasChanged is true.
    static const auto bindTo = reinterpret_cast<decltype(&bind)>(dlsym(RTLD_NEXT, "bind"));
    sockaddr_in own = loopback(0);
    if (hasChanged) own.sin_addr.s_addr = inet_addr("127.0.0.2");
    return bindTo(socket, reinterpret_cast<const sockaddr*>(&own), sizeof own);
}

TEST(ChangedNetwork, HoldsUpTransfersAndRequestsOnlyForSeconds) {
    TransferKit kit;
    const QByteArray remote = noise(1000);
    kit.cloud.put("a.bin", remote);
    const QString url = kit.cloud.downloadAddress("a.bin");
    const auto download = [&] { return downloadWhole(url, kit.path("a")).code; };
    EXPECT_EQ(0, download());  // leaves its connection open
    kit.cloud.stallAfter(0, {{}, {}, 1, 3});
    QElapsedTimer timer;
    timer.start();
    std::thread quick([&] {
        // The network changes at the first progress of quickFetch(), thus in the middle of its
        // transfer. The other two start after that, and all three run side by side.
        const auto goesOn = [](qint64) { return hasChanged = true; };
        EXPECT_FALSE(quickFetch(url, {}, remote.size(), goesOn));
    });
    while (!hasChanged) std::this_thread::yield();
    std::thread request([&] {
        QString head;
        QByteArray body;
        EXPECT_EQ(transport::AnswerEmpty, CHttpBase2(6, 30000).get(url, {}, head, body));
    });
    EXPECT_EQ(0, download());
    quick.join();
    request.join();
    // This is half of the 30000 ms that the request above is allowed. If it merely ran into its
    // own limit, the test would fail.
    EXPECT_LT(timer.elapsed(), 15000);

    hasChanged = false;
    EXPECT_EQ(0, download());
    hasChanged = true;
    EXPECT_EQ(nullptr, idleconnections::take(originOf(url))) << "it may be dead";
    hasChanged = false;

    // Returns how many TCP connections one request has begun. The counter covers the whole
    // process, so nothing else may connect meanwhile.
    const auto connectionsForRequest = [&url] {
        const int before = opened;
        QString head;
        QByteArray body;
        EXPECT_EQ(0, CHttpBase2(6, 30000).get(url, {}, head, body));
        return opened - before;
    };
    // The count of this call doesn't matter. It only makes sure that there is an open connection
    // for the next one.
    connectionsForRequest();
    EXPECT_EQ(0, connectionsForRequest()) << "the first request has left its connection open";
    hasChanged = true;
    EXPECT_EQ(1, connectionsForRequest());
    hasChanged = false;
}

TEST(ChangedNetwork, HoldsUpNoConnecting) {
    const TransferKit kit;
    const LoopbackListener free;
    const SilentAddress server(2, free.port);
    writeFile(kit.path("a"), {});
    // isOver() compares with 0 and 1, so connections of earlier tests must not be counted.
    opened = 0;
    QElapsedTimer timer;
    timer.start();
    // The download asks this again and again. The network changes once the first connection is
    // begun, and the download is stopped once a second one is, or after 20 seconds if none comes.
    const auto isOver = [&timer] {
        hasChanged = opened > 0;
        return opened > 1 || timer.hasExpired(20000);
    };
    const QString url = "http://127.0.0.2:" + QString::number(free.port) + "/a";
    EXPECT_EQ(TransferResult::StopRequested, ::download({url, kit.path("a"), 0, 99, 0, isOver}).code);
    // The silent first attempt was given up for a second one. With only one, the download would
    // have sat out the 20 seconds.
    EXPECT_EQ(2, opened);
    hasChanged = false;
}

// On a busy line or through a proxy, connecting takes long. Then beginning anew would only cost time.
TEST(ChangedNetwork, IsNotWhatASlowServerIsTakenFor) {
    const LoopbackListener slow;  // never answers the TLS handshake
    opened = 0;
    QString head;
    QByteArray body;
    const QString url = "https://127.0.0.1:" + QString::number(slow.port);
    EXPECT_EQ(transport::TimedOut, CHttpBase2(0, 8000).get(url, {}, head, body));
    // The request used up its 8 seconds on one connection. The network didn't change, so silence
    // alone must not lead to a second attempt.
    EXPECT_EQ(1, opened);
}
