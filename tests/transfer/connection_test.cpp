#include "cloud/src/transfer/connection.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include "loopback.h"

namespace {
int optionOf(int socket, int name) {
    int value = -1;
    socklen_t size = sizeof value;
    ::getsockopt(socket, SOL_SOCKET, name, &value, &size);
    return value;
}

// Linux keeps the receive window of a new connection narrow if its reader only wakes for many bytes. Then a large
// download from a distant server takes many times as long.
TEST(Connection, WakesLateOnlyIfItsWindowIsWide) {
    LoopbackListener server;
    const int handle = ::socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in address = loopback(server.port);
    ASSERT_EQ(0, ::connect(handle, reinterpret_cast<const sockaddr*>(&address), sizeof address));
    Connection connection(handle, {"127.0.0.1", server.port});
    const int buffer = optionOf(handle, SO_RCVBUF);
    const struct {
        int wanted, expected;
    } cases[] = {{buffer / 2, 1}, {buffer / 16, buffer / 16}, {buffer / 2, buffer / 16}, {1, 1}};
    for (const auto& test : cases) {
        connection.setWakeSize(test.wanted);
        EXPECT_EQ(test.expected, optionOf(handle, SO_RCVLOWAT)) << test.wanted << " of " << buffer;
    }
}
}  // namespace
