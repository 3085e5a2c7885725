#include "platform/tcpstream.h"

#include <fcntl.h>
#include <linux/sockios.h>
#include <linux/tcp.h>  // its tcp_info has more members than that of netinet/tcp.h
#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>

namespace tcpstream {
namespace {
constexpr int mostUnsent = 1 << 20;  // limits how many unsent bytes the system keeps

void setOption(int socket, int level, int name, int value) { ::setsockopt(socket, level, name, &value, sizeof value); }

template <class Value>
Value option(int socket, int level, int name) {
    Value value{};
    socklen_t size = sizeof value;
    return ::getsockopt(socket, level, name, &value, &size) == 0 ? value : Value{};
}

// Converts the result of a system call that doesn't wait: 0 if the socket isn't ready, -1 after an error.
qint64 moved(ssize_t count) {
    if (count >= 0) return count;
    return errno == EAGAIN || errno == EWOULDBLOCK ? 0 : -1;
}

template <class Call>
ssize_t untilUninterrupted(Call&& call) {
    ssize_t count;
    do count = call();
    while (count < 0 && errno == EINTR);
    return count;
}

// Ignores SIGPIPE, which would end the process when a connection breaks during sendfile(). send() has a flag against
// that, but sendfile() has none. If the host handles the signal itself, nothing changes.
void ignoreBrokenPipes() {
    static const bool once = [] {
        struct sigaction now {};
        if (::sigaction(SIGPIPE, nullptr, &now) == 0 && now.sa_handler == SIG_DFL) ::signal(SIGPIPE, SIG_IGN);
        return true;
    }();
    Q_UNUSED(once)
}

void prepare(int socket) {
    setOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
    setOption(socket, IPPROTO_TCP, TCP_NODELAY, 1);
    setOption(socket, IPPROTO_TCP, TCP_NOTSENT_LOWAT, mostUnsent);
}

// Returns the IP address at one end of a connection: with getsockname() its own, with getpeername() the server's.
template <class Call>
std::string addressOf(int socket, Call&& endOf) {
    sockaddr_storage storage;
    socklen_t size = sizeof storage;
    auto* const address = reinterpret_cast<sockaddr*>(&storage);
    char text[NI_MAXHOST] = "";
    if (endOf(socket, address, &size) == 0) ::getnameinfo(address, size, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
    return text;
}

// Calls tryIt(socket, address) for an IP address with a UDP socket, which sends nothing. Returns the system's error, or 0.
template <class Call>
int errorOf(const std::string& ip, Call&& tryIt) {
    addrinfo wanted{}, *found = nullptr;
    wanted.ai_flags = AI_NUMERICHOST;
    wanted.ai_socktype = SOCK_DGRAM;
    if (::getaddrinfo(ip.c_str(), nullptr, &wanted, &found) != 0) return EINVAL;
    const int probe = ::socket(found->ai_family, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    const int error = tryIt(probe, found->ai_addr, found->ai_addrlen) == 0 ? 0 : errno;
    ::close(probe);
    ::freeaddrinfo(found);
    return error;
}
}  // namespace

int takeOver(qintptr original) {
    ignoreBrokenPipes();
    const int socket = ::fcntl(int(original), F_DUPFD_CLOEXEC, 0);
    if (socket < 0) return -1;
    ::fcntl(socket, F_SETFL, ::fcntl(socket, F_GETFL) | O_NONBLOCK);
    prepare(socket);
    return socket;
}

int openAnother(int connected) {
    sockaddr_storage storage;
    socklen_t size = sizeof storage;
    auto* const server = reinterpret_cast<sockaddr*>(&storage);
    if (::getpeername(connected, server, &size) != 0) return -1;
    const int socket = ::socket(server->sa_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    if (socket < 0) return -1;
    prepare(socket);
    if (::connect(socket, server, size) == 0 || errno == EINPROGRESS) return socket;
    ::close(socket);
    return -1;
}

void close(int socket) {
    // A transfer that was broken off has left bytes that are still waiting. Otherwise the system would send them now.
    const linger atOnce{1, 0};
    if (waitingBytes(socket) > 0) ::setsockopt(socket, SOL_SOCKET, SO_LINGER, &atOnce, sizeof atOnce);
    ::close(socket);
}

qint64 receive(int socket, char* data, qint64 size) {
    const ssize_t count = untilUninterrupted([&] { return ::recv(socket, data, size_t(size), 0); });
    return count == 0 ? Ended : moved(count);
}

qint64 send(int socket, const char* data, qint64 size, bool moreFollows) {
    const int flags = MSG_NOSIGNAL | (moreFollows ? MSG_MORE : 0);
    return moved(untilUninterrupted([&] { return ::send(socket, data, size_t(size), flags); }));
}

qint64 sendFile(int socket, int file, qint64 offset, qint64 size) {
    off_t from = offset;
    const ssize_t count = untilUninterrupted([&] { return ::sendfile(socket, file, &from, size_t(size)); });
    return count == 0 ? Ended : moved(count);
}

void awaitNews(const std::vector<Wait>& waits, int ms) {
    std::vector<pollfd> wanted;
    for (const Wait& one : waits) wanted.push_back({one.socket, short(one.wantsRoom ? POLLIN | POLLOUT : POLLIN), 0});
    ::poll(wanted.data(), nfds_t(wanted.size()), ms);
}

bool isIdle(int socket) {
    char byte;
    return ::recv(socket, &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && (errno == EAGAIN || errno == EWOULDBLOCK);
}

void limitConnecting(int socket) { setOption(socket, IPPROTO_TCP, TCP_SYNCNT, 1); }

bool hasNetworkChanged(int socket) {
    return hasNetworkChanged(addressOf(socket, ::getpeername), addressOf(socket, ::getsockname));
}

bool hasNetworkChanged(const std::string& server, const std::string& own) {
    if (errorOf(own, ::bind) != EADDRNOTAVAIL) return false;
    // The new network may have no IPv6. Then the server is probably reached by IPv4.
    return errorOf(server, ::connect) == 0 || !ownAddress().empty();
}

std::string ownAddress() {
    std::string own;
    errorOf("192.0.2.1", [&own](int socket, const sockaddr* anyServer, socklen_t size) {
        const int result = ::connect(socket, anyServer, size);
        if (result == 0) own = addressOf(socket, ::getsockname);
        return result;
    });
    return own;
}

qint64 unsentBytes(int socket) {
    int count = 0;
    return ::ioctl(socket, SIOCOUTQ, &count) == 0 ? count : 0;
}

Flight flight(int socket) {
    const auto info = option<tcp_info>(socket, IPPROTO_TCP, TCP_INFO);
    return {qint64(info.tcpi_unacked) * info.tcpi_snd_mss, info.tcpi_rtt / 1000, info.tcpi_min_rtt / 1000,
            qint64(info.tcpi_bytes_acked)};
}

qint64 waitingBytes(int socket) {
    int count = 0;
    return ::ioctl(socket, SIOCOUTQNSD, &count) == 0 ? count : 0;
}

void limitUnsent(int socket, int bytes) {
    if (bytes > 0)
        setOption(socket, SOL_SOCKET, SO_SNDBUF, bytes / 2);  // the system doubles it
    else
        setOption(socket, SOL_SOCKET, SO_BUF_LOCK, 0);
}

bool mayWakeLate(int socket, int bytes) { return bytes <= option<int>(socket, SOL_SOCKET, SO_RCVBUF) / 8; }

void setWakeSize(int socket, int bytes) { setOption(socket, SOL_SOCKET, SO_RCVLOWAT, std::max(bytes, 1)); }

}  // namespace tcpstream
