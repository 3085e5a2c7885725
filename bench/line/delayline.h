#pragma once
// A line between a user's computer and a server far away, both played by this machine. Each packet arrives later, and
// only so many pass per second. Each end is a network namespace with a device "wan". A process of its own carries the
// packets from one device to the other.
//
// The constructor moves its thread to the user's end, and so the programs that this thread starts. Nothing remains of a
// line when this process has ended, even if it was killed.
#include <QString>
#include <functional>
#include <stdexcept>

class DelayLine {
public:
    static constexpr char Server[] = "10.9.0.2";  // the address of the server's end

    struct NotPossible : std::runtime_error {
        NotPossible()
            : std::runtime_error(
                  "The benchmark \"line\" needs network namespaces and /dev/net/tun, which often only root may use.") {}
    };
    // megabitsPerSecond: 0 stands for no limit. Throws NotPossible if the system doesn't let this user make a line.
    DelayLine(int roundTripMs, double megabitsPerSecond);
    ~DelayLine();

    // Calls `work` at the server's end. Sockets that listen there stay there.
    void atServer(const std::function<void()>& work) const;

    qint64 bytesSent() const;  // by the user's end, with the headers of all packets

private:
    struct End {  // file descriptors of the namespace and of its device
        int place, device;
    };
    static End makeEnd(const char* address);

    End m_server, m_user;
    int m_carrier;  // the id of the process that carries the packets
};
