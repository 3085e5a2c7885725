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

static std::atomic<bool> hasChanged{false};

// Replaces the system's function. When hasChanged is true, this computer seems to have lost its addresses.
extern "C" Q_DECL_EXPORT int bind(int socket, const sockaddr* own, socklen_t size) noexcept {
    static const auto ask = reinterpret_cast<decltype(&bind)>(dlsym(RTLD_NEXT, "bind"));
    int type = 0;
    socklen_t typeSize = sizeof type;
    ::getsockopt(socket, SOL_SOCKET, SO_TYPE, &type, &typeSize);
    if (!hasChanged || type != SOCK_DGRAM) return ask(socket, own, size);
    errno = EADDRNOTAVAIL;
    return -1;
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
    EXPECT_LT(timer.elapsed(), 15000);

    hasChanged = false;
    EXPECT_EQ(0, download());
    hasChanged = true;
    EXPECT_EQ(nullptr, idleconnections::take(originOf(url))) << "it may be dead";
    hasChanged = false;
}
