#include "bench/line/delayline.h"

#include <fcntl.h>
#include <linux/if.h>
#include <linux/if_tun.h>
#include <poll.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <deque>
#include <thread>

#include "bench/measure.h"

namespace {
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr int MostBytes = 1500;  // of a packet
// How long packets may wait until the line is free. A packet that would have to wait longer is dropped.
constexpr auto LongestQueue = 100ms;

struct Packet {
    Clock::time_point arrival;
    QByteArray bytes;
};

// Carries packets from one device to the other, until the process ends.
[[noreturn]] void carry(int from, int to, Clock::duration delay, double secondsPerByte) {
    prctl(PR_SET_TIMERSLACK, 1000);  // nanoseconds. With the usual value the system may wake this thread later
    std::deque<Packet> packets;
    Clock::time_point freeAt;  // when the line will have sent all packets that wait for it
    char bytes[MostBytes];
    while (true) {
        // Take only some packets at a time. Otherwise those that have arrived would wait as long as new ones come.
        for (int taken = 0; taken < 64; ++taken) {
            const ssize_t size = read(from, bytes, sizeof bytes);
            if (size <= 0) break;
            const auto now = Clock::now();
            freeAt = std::max(freeAt, now);
            if (freeAt - now > LongestQueue) continue;
            freeAt += std::chrono::nanoseconds(qint64(double(size) * secondsPerByte * 1e9));
            packets.push_back({freeAt + delay, QByteArray(bytes, int(size))});
        }
        while (!packets.empty() && packets.front().arrival <= Clock::now()) {
            const QByteArray& packet = packets.front().bytes;
            if (write(to, packet.constData(), size_t(packet.size())) < 0) {
                // The packet is lost. As on any line, TCP sends it again.
            }
            packets.pop_front();
        }
        const auto pause = packets.empty() ? 1s : std::max(packets.front().arrival - Clock::now(), Clock::duration(0));
        const timespec time{pause / 1s, pause % 1s / 1ns};
        pollfd next{from, POLLIN, 0};
        ppoll(&next, 1, &time, nullptr);
    }
}

// Moves this thread to a new network namespace. Users who aren't root can only make one together with a user namespace,
// in which they count as root.
void enterNewNamespace() {
    if (unshare(CLONE_NEWNET) == 0) return;
    const QByteArray user = QByteArray::number(geteuid()), group = QByteArray::number(getegid());
    const auto tell = [](const char* path, const QByteArray& text) {
        QFile file(path);
        return file.open(QIODevice::WriteOnly | QIODevice::Unbuffered) && file.write(text) == text.size();
    };
    if (unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0 || !tell("/proc/self/setgroups", "deny") ||
        !tell("/proc/self/uid_map", "0 " + user + " 1") || !tell("/proc/self/gid_map", "0 " + group + " 1"))
        throw DelayLine::NotPossible();
}

// Makes the device "wan". Without IFF_VNET_HDR the system gives it no packets larger than the device's limit.
int openDevice() {
    const int device = open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC);
    ifreq request{};
    std::strcpy(request.ifr_name, "wan");
    request.ifr_flags = IFF_TUN | IFF_NO_PI;
    if (device < 0 || ioctl(device, TUNSETIFF, &request) != 0) throw DelayLine::NotPossible();
    return device;
}
}  // namespace

// The thread stays at the end that is made last.
DelayLine::DelayLine(int roundTripMs, double megabitsPerSecond)
    : m_server(makeEnd(Server)), m_user(makeEnd("10.9.0.1")) {
    const auto delay = std::chrono::microseconds(roundTripMs * 1000 / 2);
    const double secondsPerByte = megabitsPerSecond > 0 ? 8e-6 / megabitsPerSecond : 0;
    m_carrier = fork();
    if (m_carrier == 0) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        std::thread back([&] { carry(m_server.device, m_user.device, delay, secondsPerByte); });
        carry(m_user.device, m_server.device, delay, secondsPerByte);
    }
    for (const End& end : {m_server, m_user}) close(end.device);
}

DelayLine::~DelayLine() {
    kill(m_carrier, SIGKILL);
    waitpid(m_carrier, nullptr, 0);
    for (const End& end : {m_server, m_user}) close(end.place);
}

DelayLine::End DelayLine::makeEnd(const char* address) {
    enterNewNamespace();
    const End end{open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC), openDevice()};
    measure(commandOf("ip link set lo up", {}));
    measure(commandOf("ip link set wan mtu % txqueuelen 20000 up", {QString::number(MostBytes)}));
    measure(commandOf("ip address add % dev wan", {QString(address) + "/24"}));
    return end;
}

void DelayLine::atServer(const std::function<void()>& work) const {
    setns(m_server.place, CLONE_NEWNET);
    work();
    setns(m_user.place, CLONE_NEWNET);
}

qint64 DelayLine::bytesSent() const {
    QFile devices("/proc/thread-self/net/dev");
    devices.open(QIODevice::ReadOnly);
    const QByteArray text = devices.readAll();
    // Behind the name come eight numbers about what was received, and then the bytes that were sent.
    return text.mid(text.indexOf("wan:")).simplified().split(' ').value(9).toLongLong();
}
