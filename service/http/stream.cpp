/*
 * Wraps one connected socket and, after startTls(), the TLS session on it, so that callers read
 * and write in the same way. The connection's own thread transfers and closes; interrupt() is
 * meant for other threads and only wakes up its blocked calls. The mutex orders close() and
 * interrupt(), so that interrupt() can't hit a descriptor number that the system has already given
 * away again.
 */
#include "service/http/stream.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>

namespace cloudservice {

using Clock = std::chrono::steady_clock;

Stream::~Stream() { close(); }

void Stream::close() {
    std::lock_guard lock(m_mutex);
    if (m_socket >= 0) ::close(m_socket);
    // Marks the stream as closed, so the destructor doesn't close the same number twice.
    m_socket = -1;
}

bool Stream::startTls(SSL_CTX* context) {
    m_tls.reset(SSL_new(context));
    return SSL_set_fd(m_tls.get(), m_socket) == 1 && SSL_accept(m_tls.get()) == 1;
}

qint64 Stream::read(char* to, qint64 most) {
    if (m_tls) {
        size_t got = 0;
        // Errors and an orderly end both give 0. Callers take anything below 1 as the end.
        return SSL_read_ex(m_tls.get(), to, size_t(most), &got) == 1 ? qint64(got) : 0;
    }
    ssize_t got;
    do got = ::recv(m_socket, to, size_t(most), 0);
    while (got < 0 && errno == EINTR);
    return got;
}

bool Stream::write(const char* from, qint64 size) {
    while (size > 0) {
        size_t sent = 0;
        if (m_tls) {
            if (SSL_write_ex(m_tls.get(), from, size_t(size), &sent) != 1) return false;
        } else {
            const ssize_t result = ::send(m_socket, from, size_t(size), MSG_NOSIGNAL);
            if (result < 0 && errno == EINTR) continue;
            if (result <= 0) return false;
            sent = size_t(result);
        }
        from += sent;
        size -= qint64(sent);
    }
    return true;
}

bool Stream::sendFile(int file, qint64 offset, qint64 size) {
    // sendfile() advances `at` itself and leaves the file's own position alone, so a partial
    // transfer continues at the right place.
    off_t at = offset;
    while (size > 0) {
        const ssize_t sent = ::sendfile(m_socket, file, &at, size_t(size));
        if (sent < 0 && errno == EINTR) continue;
        // 0 means that the file ended before `size` bytes. Trying again would loop forever.
        if (sent <= 0) return false;
        size -= sent;
    }
    return true;
}

bool Stream::pause(int milliseconds) {
    const auto end = Clock::now() + std::chrono::milliseconds(milliseconds);
    while (true) {
        // Computed anew in each round, so a signal doesn't lengthen the pause.
        const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()).count();
        if (milliseconds >= 0 && left <= 0) return true;
        // Asks only for a hang-up, not for input, so a client that sends more data doesn't cut the
        // pause short.
        pollfd waiting{m_socket, POLLRDHUP, 0};
        const int ready = ::poll(&waiting, 1, milliseconds < 0 ? -1 : int(left));
        if (ready > 0) return false;
        if (ready < 0 && errno != EINTR) return false;
    }
}

void Stream::finish() {
    // Exchange::end() may have closed the stream already.
    if (m_socket < 0) return;
    // The TLS closing message is still data to send, so it must precede the shutdown of the
    // sending side.
    if (m_tls) SSL_shutdown(m_tls.get());
    ::shutdown(m_socket, SHUT_WR);
    // Read what the client is still sending, for two seconds at most. If unread bytes were left at the close, the
    // system would reset the connection, and the client might not get the answer.
    const auto end = Clock::now() + std::chrono::seconds(2);
    char rest[64 * 1024];
    pollfd waiting{m_socket, POLLIN, 0};
    while (Clock::now() < end && ::poll(&waiting, 1, 2000) > 0 && ::recv(m_socket, rest, sizeof rest, 0) > 0) {
    }
    close();
}

void Stream::reset() {
    // Lingering for zero seconds makes close() discard unsent data and reset the connection.
    const linger now{1, 0};
    ::setsockopt(m_socket, SOL_SOCKET, SO_LINGER, &now, sizeof now);
    close();
}

void Stream::interrupt() {
    std::lock_guard lock(m_mutex);
    // Shuts down without closing, because the owning thread may still be using the descriptor. Its
    // blocked calls return, and it closes the socket itself.
    if (m_socket >= 0) ::shutdown(m_socket, SHUT_RDWR);
}

}  // namespace cloudservice
