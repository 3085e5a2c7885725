#include "tests/base/loopbackserver.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>

namespace {
// Reads up to the end of `mark`, and leaves later bytes in the buffer. Empty if the client closes the connection.
QByteArray readUntil(int socket, QByteArray& buffer, const QByteArray& mark) {
    for (;;) {
        const int at = buffer.indexOf(mark);
        if (at >= 0) {
            const QByteArray found = buffer.left(at + mark.size());
            buffer.remove(0, at + mark.size());
            return found;
        }
        char bytes[65536];
        const ssize_t count = ::recv(socket, bytes, sizeof bytes, 0);
        if (count <= 0) return {};
        buffer.append(bytes, static_cast<int>(count));
    }
}

QByteArray readBytes(int socket, QByteArray& buffer, int wanted) {
    char bytes[65536];
    while (buffer.size() < wanted) {
        const ssize_t count = ::recv(socket, bytes, sizeof bytes, 0);
        if (count <= 0) break;
        buffer.append(bytes, static_cast<int>(count));
    }
    const QByteArray found = buffer.left(wanted);
    buffer.remove(0, wanted);
    return found;
}

bool sendAll(int socket, const QByteArray& bytes) {
    for (int sent = 0; sent < bytes.size();) {
        const ssize_t count = ::send(socket, bytes.constData() + sent, bytes.size() - sent, MSG_NOSIGNAL);
        if (count <= 0) return false;
        sent += static_cast<int>(count);
    }
    return true;
}
}  // namespace

LoopbackServer::LoopbackServer(Handler handler, int mostOfABody)
    : m_handler(std::move(handler)), m_mostOfABody(mostOfABody) {
    m_listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    ::bind(m_listener, reinterpret_cast<sockaddr*>(&address), size);
    ::listen(m_listener, 64);
    ::getsockname(m_listener, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
    m_acceptor = std::thread([this] { accept(); });
}

LoopbackServer::~LoopbackServer() {
    ::shutdown(m_listener, SHUT_RDWR);
    m_acceptor.join();
    {
        std::lock_guard lock(m_mutex);
        for (const int socket : m_open) ::shutdown(socket, SHUT_RDWR);
    }
    for (std::thread& worker : m_workers) worker.join();
    ::close(m_listener);
}

void LoopbackServer::waitUntilClosed() {
    std::unique_lock lock(m_mutex);
    m_closed.wait_for(lock, std::chrono::seconds(10), [this] { return m_open.empty(); });
}

void LoopbackServer::accept() {
    for (;;) {
        const int socket = ::accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
        if (socket < 0) return;
        ++m_accepted;
        std::lock_guard lock(m_mutex);
        m_open.insert(socket);
        m_workers.emplace_back([this, socket] { serve(socket); });
    }
}

void LoopbackServer::serve(int socket) {
    QByteArray buffer;
    for (;;) {
        const QByteArray head = readUntil(socket, buffer, "\r\n\r\n");
        if (head.isEmpty()) break;
        Request request;
        QList<QByteArray> lines = head.trimmed().split('\n');
        const QList<QByteArray> first = lines.takeFirst().trimmed().split(' ');
        request.method = first.value(0);
        request.target = first.value(1);
        for (const QByteArray& line : lines) {
            const int colon = line.indexOf(':');
            request.headers.insert(line.left(colon).toLower(), line.mid(colon + 1).trimmed());
        }
        const int length = request.headers.value("content-length").toInt();
        request.body = readBytes(socket, buffer, qMin(length, m_mostOfABody));
        const Answer answer = m_handler(request);
        bool isSent = sendAll(socket, answer.bytes);
        while (answer.more && isSent) {
            const QByteArray bytes = answer.more();
            if (bytes.isEmpty()) break;
            isSent = sendAll(socket, bytes);
        }
        if (length > m_mostOfABody) {  // closing with unread bytes could make the client lose the answer
            ::shutdown(socket, SHUT_WR);
            pollfd peer{socket, POLLRDHUP, 0};
            ::poll(&peer, 1, 20000);
        }
        if (answer.close) break;
    }
    std::lock_guard lock(m_mutex);
    m_open.erase(socket);
    ::close(socket);
    m_closed.notify_all();
}
