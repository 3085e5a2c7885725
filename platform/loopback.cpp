#include "platform/loopback.h"

#include <arpa/inet.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>

namespace {
// Socket number 0: nobody holds it. It hasn't been accepted yet, or has been closed; root then counts as its
// user.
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
    id.idiag_cookie[0] = id.idiag_cookie[1] = ~0U;  // any
    return question;
}

// The socket that gets what is sent from one port of 127.0.0.1 to another: of a connection, else the
// listener. The kernel is asked for this one: its lists of all sockets take milliseconds to read.
Socket receiverAt(quint16 localPort, quint16 remotePort) {
    const int kernel = socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG);
    if (kernel < 0) return {};
    const Question question = aboutSocket(localPort, remotePort);
    alignas(nlmsghdr) char answer[4096];
    const bool isAsked = send(kernel, &question, sizeof question, 0) == sizeof question;
    const ssize_t size = isAsked ? recv(kernel, answer, sizeof answer, 0) : -1;
    close(kernel);
    nlmsghdr head{};
    inet_diag_msg found{};
    if (size < ssize_t(NLMSG_LENGTH(sizeof found))) return {};
    memcpy(&head, answer, sizeof head);
    memcpy(&found, answer + NLMSG_HDRLEN, sizeof found);
    if (head.nlmsg_type != SOCK_DIAG_BY_FAMILY) return {};  // there is none
    return {found.idiag_state == TCP_LISTEN, found.idiag_uid, found.idiag_inode};
}
}  // namespace

bool loopback::isTrustedCaller(quint16 ownPort, quint16 callersPort) {
    const Socket caller = receiverAt(callersPort, ownPort);
    return !caller.isListening && caller.isTrusted();
}

bool loopback::isTrustedListener(quint16 ownPort, quint16 listenersPort) {
    // Nobody listened, and the system gave this end the very port that it calls: it's connected to itself.
    if (ownPort == listenersPort) return false;
    const Socket accepted = receiverAt(listenersPort, ownPort);
    return accepted.number ? accepted.isTrusted() : hasTrustedListener(listenersPort);
}

bool loopback::hasTrustedListener(quint16 port) {
    const Socket listener = receiverAt(port, 0);
    return listener.isListening && listener.isTrusted();
}
