#pragma once
// How messages cross the connection between a host and its companions: a count in four bytes, the lowest
// first, and so many bytes. A connection carries one question and its answer.
#include <QByteArray>
#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <thread>

namespace wire {

class Socket {
public:
    explicit Socket(int handle = -1) : handle(handle) {}
    Socket(Socket&& other) noexcept : handle(std::exchange(other.handle, -1)) {}
    Socket& operator=(Socket&& other) noexcept {
        std::swap(handle, other.handle);
        return *this;
    }
    ~Socket();
    int get() const { return handle; }

private:
    int handle;
};

std::optional<QByteArray> receive(const Socket&);  // none: the other side is gone, or never said all of it
// A count that isn't the message's own is a lie.
bool send(const Socket&, const QByteArray& message, std::optional<quint32> count = {});

// Asks whoever listens on a port of this machine. None: nobody, or no answer in this time.
std::optional<QByteArray> ask(quint16 port, const QByteArray& question, int patienceMs);

// Takes connections on a port of its own, each on a thread of its own.
class Listener {
public:
    using Serve = std::function<void(const Socket&)>;
    explicit Listener(Serve serve);
    ~Listener();  // ends all connections and waits for their threads

    quint16 port() const { return ownPort; }

private:
    struct Visit {
        Socket socket;
        std::thread thread;
        bool isOver = false;
    };
    void run();
    void welcome(int connection);
    void forget(bool all);  // visits that are over, or all of them

    const Serve serve;
    const Socket socket;
    quint16 ownPort = 0;
    std::mutex mutex;  // guards the visits
    std::list<Visit> visits;
    std::thread thread;
};

}  // namespace wire
