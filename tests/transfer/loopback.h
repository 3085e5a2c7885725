/*
 * Gives tests plain IPv4 loopback sockets: a listener on a port that the system picks, and an
 * address where further connection attempts hang. Both build their address with the same helper
 * and close their own descriptors on destruction. A descriptor that LoopbackListener::accept()
 * returns belongs to the caller.
 */
#pragma once
// A listening socket, for tests with a server of their own.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QtGlobal>

inline sockaddr_in loopback(quint16 port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

struct LoopbackListener {
    LoopbackListener() : socket(::socket(AF_INET, SOCK_STREAM, 0)) {
        // Port 0 lets the system pick a free port. getsockname() then writes the real one into the
        // same struct.
        sockaddr_in address = loopback(0);
        socklen_t length = sizeof address;
        ::bind(socket, reinterpret_cast<sockaddr*>(&address), length);
        ::listen(socket, 16);
        ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &length);
        port = ntohs(address.sin_port);
    }
    ~LoopbackListener() { ::close(socket); }

    int accept() const { return ::accept(socket, nullptr, nullptr); }  // -1 after shutdown()
    // Wakes a thread that blocks in accept(). The descriptor stays open until the destructor, so
    // its number can't be reused meanwhile.
    void shutdown() const { ::shutdown(socket, SHUT_RDWR); }

    const int socket;
    quint16 port;
};

// A listener that has room for one connection, which nobody accepts. So it doesn't answer a second one.
struct SilentAddress {
    SilentAddress(int last, quint16 port) {
        sockaddr_in address = loopback(port);
        // `last` becomes the last byte of the address: 2 gives 127.0.0.2.
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK - 1 + quint32(last));
        const auto* const place = reinterpret_cast<const sockaddr*>(&address);
        EXPECT_EQ(0, ::bind(listener, place, sizeof address));
        EXPECT_EQ(0, ::listen(listener, 0));
        EXPECT_EQ(0, ::connect(only, place, sizeof address));
    }
    ~SilentAddress() {
        ::close(only);
        ::close(listener);
    }
    // The listener doesn't block, so this is false at once if no connection waits.
    bool accepts() const { return ::accept(listener, nullptr, nullptr) >= 0; }

    const int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0), only = ::socket(AF_INET, SOCK_STREAM, 0);
};
