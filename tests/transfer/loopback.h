#pragma once
// A listening socket, for tests with a server of their own.
#include <arpa/inet.h>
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
        sockaddr_in address = loopback(0);
        socklen_t length = sizeof address;
        ::bind(socket, reinterpret_cast<sockaddr*>(&address), length);
        ::listen(socket, 16);
        ::getsockname(socket, reinterpret_cast<sockaddr*>(&address), &length);
        port = ntohs(address.sin_port);
    }
    ~LoopbackListener() { ::close(socket); }

    int accept() const { return ::accept(socket, nullptr, nullptr); }  // -1 after shutdown()
    void shutdown() const { ::shutdown(socket, SHUT_RDWR); }

    const int socket;
    quint16 port;
};
