#include "cloud/src/transfer/connection.h"

#include <fcntl.h>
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

std::unique_ptr<Connection> connectionTo(const LoopbackListener& server) {
    const int handle = ::socket(AF_INET, SOCK_STREAM, 0);
    const sockaddr_in address = loopback(server.port);
    EXPECT_EQ(0, ::connect(handle, reinterpret_cast<const sockaddr*>(&address), sizeof address));
    ::fcntl(handle, F_SETFL, O_NONBLOCK);
    return std::make_unique<Connection>(handle, Origin{"127.0.0.1", server.port});
}

// Linux keeps the receive window of a new connection narrow if its reader only wakes for many bytes. Then a large
// download from a distant server takes many times as long.
TEST(Connection, WakesLateOnlyIfItsWindowIsWide) {
    LoopbackListener server;
    const auto connection = connectionTo(server);
    const int buffer = optionOf(connection->socket(), SO_RCVBUF);
    const struct {
        int wanted, expected;
    } cases[] = {{buffer / 2, 1}, {buffer / 16, buffer / 16}, {buffer / 2, buffer / 16}, {1, 1}};
    for (const auto& test : cases) {
        connection->setWakeSize(test.wanted);
        EXPECT_EQ(test.expected, optionOf(connection->socket(), SO_RCVLOWAT)) << test.wanted << " of " << buffer;
    }
}

// After an upload was stopped, its last bytes must not keep a slow line busy.
TEST(Connection, SendsNothingMoreWhenAnUploadIsBrokenOff) {
    LoopbackListener server;
    auto connection = connectionTo(server);
    const int peer = server.accept();
    connection->write(QByteArray(64 << 20, 'x'));
    EXPECT_EQ(0, connection->flush()) << "the peer doesn't read";
    connection.reset();
    char bytes[4096];
    ssize_t count;
    do count = ::recv(peer, bytes, sizeof bytes, 0);
    while (count > 0);
    EXPECT_EQ(-1, count) << "everything has come";
    ::close(peer);
}
}  // namespace
