/*
 * Accepts clients on one thread and serves each on a thread of its own: it answers the greeting,
 * connects to the target port and then passes bytes both ways until one side ends. The destructor
 * ends all of these threads, so it may wait for a relay's next look at m_ending.
 */
#pragma once
// A proxy in this process, for HTTP's CONNECT and SOCKS 5. Whatever host is requested, it connects to m_targetPort of
// this machine.
#include <poll.h>

#include <QByteArray>
#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

#include "loopback.h"

class TestProxy {
public:
    explicit TestProxy(quint16 targetPort) : m_targetPort(targetPort), m_thread([this] { acceptAll(); }) {}
    ~TestProxy() {
        // The order matters. The flag must be set before accept() is woken, or the loop would go
        // on. The relays are joined last, because until m_thread has ended it may still add one.
        m_ending = true;
        m_listener.shutdown();
        m_thread.join();
        for (std::thread& relay : m_relays) relay.join();
    }
    quint16 port() const { return m_listener.port; }

    // Read once for each connection, after its first bytes have come, so a change affects only
    // later greetings.
    std::atomic<bool> refuses{false};
    // Counts the connections that were passed on to the target, not the refused ones.
    std::atomic<int> served{0};

private:
    void acceptAll() {
        while (!m_ending) {
            const int client = m_listener.accept();
            if (client >= 0) m_relays.emplace_back([this, client] { serve(client); });
        }
    }

    void serve(int client) {
        const int server = ::socket(AF_INET, SOCK_STREAM, 0);
        const sockaddr_in target = loopback(m_targetPort);
        if (greet(client) && ::connect(server, reinterpret_cast<const sockaddr*>(&target), sizeof target) == 0) {
            ++served;
            relay(client, server);
        }
        ::close(client);
        ::close(server);
    }

    bool greet(int client) {
        char bytes[4096];
        const ssize_t count = ::recv(client, bytes, sizeof bytes, 0);
        const bool isRefused = refuses;
        const auto answer = [&](const QByteArray& text) {
            ::send(client, text.constData(), size_t(text.size()), MSG_NOSIGNAL);
        };
        if (count <= 0) return false;
        // A SOCKS 5 greeting begins with the version byte 5, a CONNECT request with the letter C.
        if (bytes[0] == 5) {
            // The lengths are given because these answers contain zero bytes, at which a plain
            // string would end.
            answer(QByteArray("\x05\x00", 2));
            ::recv(client, bytes, sizeof bytes, 0);
            // Ten bytes: version, result (0 for success, 2 for refused), a reserved byte, type 1
            // for IPv4, then four address bytes and two port bytes, all zero.
            answer(QByteArray(isRefused ? "\x05\x02\x00\x01" : "\x05\x00\x00\x01", 4) + QByteArray(6, 0));
        } else {
            answer(isRefused ? "HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n"
                             : "HTTP/1.1 200 Connected\r\n\r\n");
        }
        return !isRefused;
    }

    void relay(int client, int server) {
        char bytes[65536];
        while (!m_ending) {
            pollfd ends[2] = {{client, POLLIN, 0}, {server, POLLIN, 0}};
            ::poll(ends, 2, 100);
            for (int i = 0; i < 2; ++i) {
                if (!ends[i].revents) continue;
                const ssize_t count = ::recv(ends[i].fd, bytes, sizeof bytes, 0);
                // What comes from one end goes to the other, 1 - i. If either end closes or fails,
                // both directions end.
                if (count <= 0 || ::send(ends[1 - i].fd, bytes, size_t(count), MSG_NOSIGNAL) != count) return;
            }
        }
    }

    const quint16 m_targetPort;
    const LoopbackListener m_listener;
    std::atomic<bool> m_ending{false};
    std::vector<std::thread> m_relays;  // no lock: only m_thread uses them until it has ended
    // Must stay the last member: the thread starts in the constructor and uses the members above
    // at once.
    std::thread m_thread;
};
