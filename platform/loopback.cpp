#include "platform/loopback.h"

#include <arpa/inet.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QList>
#include <cstring>

#include "systemfiles.h"

namespace {
// A socket as the kernel describes it. Its number is 0 while no process holds it, because it isn't accepted yet or is
// already closed. The kernel then gives root as its user, so a socket without a number must not be trusted.
struct Socket {
    bool isListening = false;
    uint user = 0;
    uint number = 0;

    bool isTrusted() const { return number != 0 && (user == geteuid() || user == 0); }
};

struct Question {
    nlmsghdr head;
    inet_diag_req_v2 about;
};

Question aboutSocket(quint16 localPort, quint16 remotePort) {
    Question question{};
    question.head.nlmsg_len = sizeof question;
    question.head.nlmsg_type = SOCK_DIAG_BY_FAMILY;
    question.head.nlmsg_flags = NLM_F_REQUEST;
    question.about.sdiag_family = AF_INET;
    question.about.sdiag_protocol = IPPROTO_TCP;
    question.about.idiag_states = ~0U;
    inet_diag_sockid& id = question.about.id;
    id.idiag_sport = htons(localPort);
    id.idiag_dport = htons(remotePort);
    id.idiag_src[0] = id.idiag_dst[0] = htonl(INADDR_LOOPBACK);
    id.idiag_cookie[0] = id.idiag_cookie[1] = ~0U;  // no cookie: find the socket by its addresses and ports
    return question;
}

// Asks the kernel for a single socket. The kernel's lists of all sockets would take milliseconds to read.
Socket askKernel(quint16 localPort, quint16 remotePort) {
    const int kernel = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG);
    if (kernel < 0) return {};
    const Question question = aboutSocket(localPort, remotePort);
    alignas(nlmsghdr) char answer[4096];
    const bool isAsked = send(kernel, &question, sizeof question, 0) == sizeof question;
    // The kernel answers during send(), so there is nothing to wait for.
    const ssize_t size = isAsked ? recv(kernel, answer, sizeof answer, MSG_DONTWAIT) : -1;
    close(kernel);
    nlmsghdr head{};
    inet_diag_msg found{};
    if (size < ssize_t(NLMSG_LENGTH(sizeof found))) return {};
    memcpy(&head, answer, sizeof head);
    memcpy(&found, answer + NLMSG_HDRLEN, sizeof found);
    if (head.nlmsg_type != SOCK_DIAG_BY_FAMILY) return {};  // the kernel knows no such socket
    return {found.idiag_state == TCP_LISTEN, found.idiag_uid, found.idiag_inode};
}

// Returns whether the kernel answers questions about single sockets. Some containers and small kernels can't, and then
// report that the socket doesn't exist. So this asks for a socket that certainly exists: it opens one that listens.
bool doesKernelAnswer() {
    const int own = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const bool isListening = bind(own, any, size) == 0 && listen(own, 1) == 0 && getsockname(own, any, &size) == 0;
    const bool isFound = isListening && askKernel(ntohs(address.sin_port), 0).isListening;
    close(own);
    return isFound;
}

// Does the same as askKernel(), but reads the kernel's lists of all sockets. An IPv6 socket can serve 127.0.0.1, too.
// Its address ends with the IPv4 address, so only the ends are compared.
Socket findInLists(quint16 localPort, quint16 remotePort) {
    const auto listed = [](uint address, quint16 port) {
        return QString::asprintf("%08X:%04X", address, port).toLatin1();
    };
    const QByteArray own = listed(htonl(INADDR_LOOPBACK), localPort), every = listed(INADDR_ANY, localPort);
    const QByteArray other = listed(htonl(INADDR_LOOPBACK), remotePort);
    Socket listener;
    for (const char* const list : {"/proc/net/tcp", "/proc/net/tcp6"}) {
        for (const QByteArray& line : readSystemFile(list).split('\n')) {
            if (!line.contains(own) && !line.contains(every)) continue;
            const QList<QByteArray> fields = line.simplified().split(' ');
            if (fields.size() < 10) continue;
            const Socket found{fields[3] == "0A", fields[7].toUInt(), fields[9].toUInt()};
            const bool isOwn = fields[1].endsWith(own);
            if (found.isListening && (isOwn || fields[1].endsWith(every))) listener = found;
            if (!found.isListening && isOwn && fields[2].endsWith(other)) return found;
        }
        if (listener.isListening) break;
    }
    return listener;
}

// Returns the socket at `localPort` that is connected to `remotePort`, or else the one that listens at `localPort`.
Socket receiverAt(quint16 localPort, quint16 remotePort) {
    static const bool isAnswered = doesKernelAnswer();
    return isAnswered ? askKernel(localPort, remotePort) : findInLists(localPort, remotePort);
}
}  // namespace

bool loopback::isTrustedCaller(quint16 ownPort, quint16 callersPort) {
    const Socket caller = receiverAt(callersPort, ownPort);
    return !caller.isListening && caller.isTrusted();
}

bool loopback::isTrustedListener(quint16 ownPort, quint16 listenersPort) {
    // The system may give the connecting end the very port to which it connects. Then the socket is connected to
    // itself, and no process listens there.
    if (ownPort == listenersPort) return false;
    const Socket accepted = receiverAt(listenersPort, ownPort);
    return accepted.number ? accepted.isTrusted() : hasTrustedListener(listenersPort);
}

bool loopback::hasTrustedListener(quint16 port) {
    const Socket listener = receiverAt(port, 0);
    return listener.isListening && listener.isTrusted();
}
