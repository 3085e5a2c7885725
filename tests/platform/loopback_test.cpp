#include "platform/loopback.h"

#include <arpa/inet.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <iostream>
#include <string>

#include "peer.h"

namespace {
// One end of a TCP connection, or a listener.
class Socket {
public:
    explicit Socket(int handle) : m_handle(handle) {}
    // The source is left with -1, so its destructor doesn't close the handle that has moved here.
    Socket(Socket&& other) : m_handle(std::exchange(other.m_handle, -1)) {}
    ~Socket() { close(); }

    static Socket listening() {
        Socket server(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        // With port 0 the kernel picks a free port, which port() reads back.
        const sockaddr_in address = loopbackAt(0);
        EXPECT_EQ(bind(server.m_handle, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        EXPECT_EQ(listen(server.m_handle, 5), 0);
        return server;
    }
    static Socket connectedTo(quint16 port, quint16 ownPort = 0) {
        Socket client(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        const sockaddr_in own = loopbackAt(ownPort);
        EXPECT_EQ(bind(client.m_handle, reinterpret_cast<const sockaddr*>(&own), sizeof own), 0);
        const sockaddr_in address = loopbackAt(port);
        EXPECT_EQ(connect(client.m_handle, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        return client;
    }
    // Blocks until a client has connected.
    Socket accepted() const { return Socket(accept(m_handle, nullptr, nullptr)); }
    quint16 port() const {
        sockaddr_in address{};
        socklen_t length = sizeof address;
        getsockname(m_handle, reinterpret_cast<sockaddr*>(&address), &length);
        return ntohs(address.sin_port);
    }
    void close() {
        if (m_handle >= 0) ::close(std::exchange(m_handle, -1));
    }

private:
    static sockaddr_in loopbackAt(quint16 port) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        address.sin_port = htons(port);
        return address;
    }
    int m_handle;
};
}  // namespace

TEST(Loopback, OwnProcessesAreTrustedAsLongAsTheyAreThere) {
    Socket server = Socket::listening();
    Socket client = Socket::connectedTo(server.port());
    // The kernel completes the connection while it still waits in the queue of the listener, so a
    // client can ask before accept().
    EXPECT_TRUE(loopback::isTrustedListener(client.port(), server.port())) << "not accepted yet";
    const Socket accepted = server.accepted();
    EXPECT_TRUE(loopback::isTrustedListener(client.port(), server.port()));
    // Read now, because a closed socket can no longer tell its port.
    const quint16 callersPort = client.port(), port = server.port();
    EXPECT_TRUE(loopback::isTrustedCaller(port, callersPort));
    client.close();
    EXPECT_FALSE(loopback::isTrustedCaller(port, callersPort)) << "nobody can say any more whose it was";
    EXPECT_TRUE(loopback::hasTrustedListener(port));
    server.close();
    // `accepted` is still open and has the same local port, but it is a connection and not a
    // listener.
    EXPECT_FALSE(loopback::hasTrustedListener(port));
    EXPECT_FALSE(loopback::hasTrustedListener(0)) << "no port";
}

// A socket may connect to itself if nobody listens at the port. It then receives what it sends. This must not be taken
// for the answer of a companion.
TEST(Loopback, AConnectionToItselfHasNoListener) {
    Socket server = Socket::listening();
    const quint16 port = server.port();
    // The port must be free again, or the client couldn't bind to it and reach itself.
    server.close();
    const Socket self = Socket::connectedTo(port, port);
    ASSERT_EQ(self.port(), port);
    EXPECT_FALSE(loopback::isTrustedListener(self.port(), port));
}

// Plays a process of another user, which listens and connects to the given port.
PEER(Stranger) {
    const Socket server = Socket::listening();
    // Sockets belong to the user who creates them, so the two below must come after this call.
    ASSERT_EQ(setuid(65534), 0);
    const Socket own = Socket::listening(), client = Socket::connectedTo(peerArgument().toUShort());
    std::cout << "ports " << own.port() << ' ' << client.port() << " end" << std::endl;
    // Waiting here and in pause() keeps the sockets open until the test kills this process.
    const Socket first = own.accepted(), second = own.accepted();
    pause();
}

TEST(Loopback, ProcessesOfOtherUsersAreNotTrusted) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can play another user";
    const Socket server = Socket::listening();
    Peer peer("Stranger", QString::number(server.port()));
    // The test framework writes lines of its own first, so the ports are counted from the end: in
    // "ports 4001 4002 end" the third last word is 4001, the listener, and the second last is
    // 4002, the client. If nothing came, both are 0.
    const QList<QByteArray> words = peer.outputUpTo(" end").split(' ');
    const quint16 strangersPort = words.value(words.size() - 3).toUShort();
    const quint16 callersPort = words.value(words.size() - 2).toUShort();
    ASSERT_NE(strangersPort, 0);
    const Socket accepted = server.accepted();
    EXPECT_FALSE(loopback::hasTrustedListener(strangersPort));
    EXPECT_FALSE(loopback::isTrustedCaller(server.port(), callersPort));
    const Socket client = Socket::connectedTo(strangersPort);
    EXPECT_FALSE(loopback::isTrustedListener(client.port(), strangersPort));
}

// Runs the tests above in a process that can't ask the kernel about sockets, as in many containers.
PEER(LoopbackOfASandbox) {
    // A jump counts from the instruction after it. If the call isn't socket(), 3 are skipped and
    // the last rule allows it. If the family isn't AF_NETLINK, 1 is skipped, with the same end.
    // Only a netlink socket reaches the error.
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, __NR_socket, 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_NETLINK, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPROTONOSUPPORT),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    const sock_fprog filter{std::size(rules), rules};
    // Without this, a process without privileges may not install a filter.
    ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
    ASSERT_LT(socket(AF_NETLINK, SOCK_RAW, 0), 0);
    // The filter survives the exec. The pattern leaves out the sandbox test, which would otherwise
    // start itself again without end.
    execl("/proc/self/exe", "sandboxed", "--gtest_brief=0", "--gtest_filter=Loopback.*-*Sandbox*", nullptr);
}

TEST(Loopback, ASandboxChangesNothing) {
    Peer sandbox("LoopbackOfASandbox", {});
    EXPECT_TRUE(sandbox.waitForOutput("OK ] Loopback.")) << "it has run none of them";
    EXPECT_TRUE(sandbox.succeeds());
}
