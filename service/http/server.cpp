/*
 * Accepts connections on several ports and gives each a thread that runs an Exchange until serve()
 * returns false. listen() fills m_listeners, start() launches the thread that polls them, and
 * stop() ends that thread before it interrupts and joins the connections. m_listeners has no lock
 * and the threads keep pointers into it, so it must not change while they run. A connection thread
 * only marks itself as ended; reap() joins and removes it later.
 */
#include "service/http/server.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include "service/http/exchange.h"

namespace cloudservice {

quint16 Server::listen(const QString& module, quint16 port, std::shared_ptr<SSL_CTX> tls) {
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    const int on = 1;
    ::setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in place{};
    place.sin_family = AF_INET;
    place.sin_port = htons(port);
    socklen_t size = sizeof place;
    // getsockname() replaces the port in `place` by the real one, which matters if 0 was asked
    // for.
    if (::inet_pton(AF_INET, m_address.constData(), &place.sin_addr) != 1 ||
        ::bind(socket, reinterpret_cast<sockaddr*>(&place), size) != 0 || ::listen(socket, 1024) != 0 ||
        ::getsockname(socket, reinterpret_cast<sockaddr*>(&place), &size) != 0) {
        ::close(socket);
        return 0;
    }
    m_listeners.push_back({socket, module, std::move(tls)});
    return ntohs(place.sin_port);
}

void Server::start() {
    if (::pipe2(m_wake, O_CLOEXEC) == 0) m_acceptor = std::thread([this] { accept(); });
}

void Server::stop() {
    // After an earlier stop() the thread isn't joinable, so the destructor can call stop() again.
    if (m_acceptor.joinable()) {
        ::close(m_wake[1]);
        // The acceptor must be gone before the connections are dropped. Otherwise it could add one
        // afterwards, and reap(true) would wait for a client that nobody interrupts.
        m_acceptor.join();
        ::close(m_wake[0]);
    }
    dropConnections();
    reap(true);
    for (const Listener& listener : m_listeners) ::close(listener.socket);
    m_listeners.clear();
}

void Server::dropConnections() {
    std::lock_guard lock(m_mutex);
    for (Connection& connection : m_connections) connection.stream.interrupt();
}

void Server::reap(bool all) {
    // Ended connections are moved out under the lock but joined without it, so a slow join doesn't
    // block dropConnections(). Splicing keeps their addresses, which the threads still use.
    std::list<Connection> over;
    {
        std::lock_guard lock(m_mutex);
        for (auto at = m_connections.begin(); at != m_connections.end();) {
            const auto next = std::next(at);
            if (all || at->ended) over.splice(over.end(), m_connections, at);
            at = next;
        }
    }
    for (Connection& connection : over) connection.thread.join();
}

void Server::accept() {
    std::vector<pollfd> waiting;
    for (const Listener& listener : m_listeners) waiting.push_back({listener.socket, POLLIN, 0});
    // No events are asked for, since poll() reports a hang-up anyway.
    waiting.push_back({m_wake[0], 0, 0});  // stop() closes the other end of this pipe, which ends the loop

    while (::poll(waiting.data(), waiting.size(), -1) >= 0 || errno == EINTR) {
        if (waiting.back().revents) return;
        reap(false);
        for (size_t i = 0; i < m_listeners.size(); ++i) {
            if (!waiting[i].revents) continue;
            // The listening socket doesn't block, so a client that has vanished since poll() can't
            // hold up the other ports. The accepted socket does block, as its thread expects.
            const int socket = ::accept4(m_listeners[i].socket, nullptr, nullptr, SOCK_CLOEXEC);
            if (socket < 0) {
                // No file descriptor is free. Wait for 10 ms, or the loop would use a whole processor until a
                // connection ends.
                if (errno == EMFILE || errno == ENFILE) ::poll(nullptr, 0, 10);
                continue;
            }
            const int on = 1;
            ::setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);

            std::lock_guard lock(m_mutex);
            // List elements don't move, so this reference stays valid in the thread while other
            // connections come and go.
            Connection& connection = m_connections.emplace_back(socket);
            connection.thread = std::thread([this, &connection, listener = &m_listeners[i]] {
                // Without this, writing to a connection that the client has closed would end the process with SIGPIPE.
                sigset_t pipe;
                sigemptyset(&pipe);
                sigaddset(&pipe, SIGPIPE);
                // Stream::write() suppresses the signal for plain sockets itself, but TLS writes
                // and sendfile() depend on this.
                pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
                // The handshake runs in the connection's thread, so a slow client doesn't delay
                // the acceptor.
                if (!listener->tls || connection.stream.startTls(listener->tls.get())) {
                    Exchange exchange(connection.stream, m_site, listener->module, listener->tls != nullptr);
                    while (exchange.serve()) {
                    }
                }
                connection.stream.finish();
                connection.ended = true;
            });
        }
    }
}

}  // namespace cloudservice
