/*
 * Carries length-prefixed messages over TCP on the loopback address, for both the asking and the
 * listening side. ask() opens a connection, sends one frame and reads one back. A Listener accepts
 * connections on one thread and gives each a further thread, recorded as a Visit in a list under
 * m_mutex. Ended visits are joined when accept4() next returns, the rest in the destructor.
 */
#include "companion/wire.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QtEndian>
#include <cerrno>
#include <stdexcept>

namespace wire {
namespace {
// receive() compares the announced length with this before it reserves memory, which also keeps
// the conversion to int in range.
constexpr quint32 LargestMessage = 64 << 20;

sockaddr_in loopback(quint16 port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

// recv() may deliver only part of the data, hence the loop. The connection's end, an error and a
// timeout all give false; a size of 0 succeeds at once.
bool readAll(int socket, char* to, size_t size) {
    while (size > 0) {
        const ssize_t got = recv(socket, to, size, 0);
        if (got < 0 && errno == EINTR) continue;
        if (got <= 0) return false;
        to += got;
        size -= size_t(got);
    }
    return true;
}

bool writeAll(int socket, const char* from, size_t size) {
    while (size > 0) {
        // Without MSG_NOSIGNAL, a connection closed by the other side would end the whole process
        // with SIGPIPE. The "::" is needed because wire::send() hides the system's function.
        const ssize_t sent = ::send(socket, from, size, MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR) continue;
        if (sent < 0) return false;
        from += sent;
        size -= size_t(sent);
    }
    return true;
}

Socket listening() {
    Socket made(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // Port 0 lets the system choose a free port; portOf() finds out which.
    const sockaddr_in any = loopback(0);
    if (bind(made.get(), reinterpret_cast<const sockaddr*>(&any), sizeof any) != 0 || listen(made.get(), 64) != 0)
        throw std::runtime_error("no port to listen on");
    return made;
}

quint16 portOf(const Socket& socket) {
    sockaddr_in own{};
    socklen_t size = sizeof own;
    getsockname(socket.get(), reinterpret_cast<sockaddr*>(&own), &size);
    return ntohs(own.sin_port);
}
}  // namespace

Socket::~Socket() {
    if (m_handle >= 0) close(m_handle);
}

std::optional<QByteArray> receive(const Socket& socket) {
    char head[sizeof(quint32)];
    if (!readAll(socket.get(), head, sizeof head)) return {};
    const quint32 count = qFromLittleEndian<quint32>(head);
    if (count > LargestMessage) return {};
    QByteArray message(int(count), Qt::Uninitialized);
    if (!readAll(socket.get(), message.data(), count)) return {};
    return message;
}

bool send(const Socket& socket, const QByteArray& message, std::optional<quint32> count) {
    QByteArray frame(sizeof(quint32), Qt::Uninitialized);
    qToLittleEndian(count.value_or(quint32(message.size())), frame.data());
    frame += message;
    return writeAll(socket.get(), frame.constData(), size_t(frame.size()));
}

std::optional<QByteArray> ask(quint16 port, const QByteArray& question, int patienceMs) {
    const Socket made(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // 1500 ms becomes 1 s and 500000 µs. A patience of 0 would mean no time limit at all.
    const timeval patience{patienceMs / 1000, patienceMs % 1000 * 1000};
    for (const int what : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(made.get(), SOL_SOCKET, what, &patience, sizeof patience);
    const sockaddr_in address = loopback(port);
    if (connect(made.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return {};
    // If nobody listens on the port, the system may choose the same port for this end and connect the socket to itself.
    if (portOf(made) == port) return {};
    if (!send(made, question)) return {};
    return receive(made);
}

// The thread is the last member, so run() starts only when the socket, the mutex and the list
// exist.
Listener::Listener(Serve serve)
    : m_serve(std::move(serve)), m_socket(listening()), m_ownPort(portOf(m_socket)), m_thread([this] { run(); }) {}

Listener::~Listener() {
    shutdown(m_socket.get(), SHUT_RDWR);  // ends the accept() in run()
    // Joined before forget(true), so that welcome() can't add another visit after the list has
    // been emptied.
    m_thread.join();
    forget(true);
}

void Listener::run() {
    while (true) {
        const int connection = accept4(m_socket.get(), nullptr, nullptr, SOCK_CLOEXEC);
        if (connection >= 0)
            welcome(connection);
        else if (errno != EINTR && errno != ECONNABORTED)
            return;
        forget(false);
    }
}

void Listener::welcome(int connection) {
    const std::lock_guard lock(m_mutex);
    Visit& visit = m_visits.emplace_back();
    visit.socket = Socket(connection);
    // The thread keeps a reference to its visit, which stays valid because list elements don't
    // move, even when spliced.
    visit.thread = std::thread([this, &visit] {
        m_serve(visit.socket);
        const std::lock_guard lock(m_mutex);
        shutdown(visit.socket.get(), SHUT_RDWR);  // the other side may wait for the connection's end
        visit.isOver = true;
    });
}

void Listener::forget(bool all) {
    std::list<Visit> gone;
    {
        const std::lock_guard lock(m_mutex);
        for (auto visit = m_visits.begin(); visit != m_visits.end();) {
            // Fetched before the splice, after which `visit` belongs to the other list.
            const auto next = std::next(visit);
            if (all) shutdown(visit->socket.get(), SHUT_RDWR);
            if (all || visit->isOver) gone.splice(gone.end(), m_visits, visit);
            visit = next;
        }
    }
    // Joined without the lock, because a visit's thread needs m_mutex to finish; holding it here
    // would be a deadlock.
    for (Visit& visit : gone) visit.thread.join();
}

}  // namespace wire
