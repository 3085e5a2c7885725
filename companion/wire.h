#pragma once
// Sends and receives the messages between a host and its companions. Before each message its length is sent, in four
// bytes (little-endian). A connection carries one question and its answer.
#include <QByteArray>
#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <thread>

namespace wire {

class Socket {
public:
    explicit Socket(int handle = -1) : m_handle(handle) {}
    Socket(Socket&& other) noexcept : m_handle(std::exchange(other.m_handle, -1)) {}
    Socket& operator=(Socket&& other) noexcept {
        std::swap(m_handle, other.m_handle);
        return *this;
    }
    ~Socket();
    int get() const { return m_handle; }

private:
    int m_handle;
};

std::optional<QByteArray> receive(const Socket&);  // nothing if the connection ends before the message is complete
// `count` is sent instead of the message's length, so that a test can announce a wrong one.
bool send(const Socket&, const QByteArray& message, std::optional<quint32> count = {});

// Sends a question to a port of this machine and returns the answer. Returns nothing if nobody listens there, or if no
// answer comes within patienceMs.
std::optional<QByteArray> ask(quint16 port, const QByteArray& question, int patienceMs);

// Listens on a port of its own and serves each connection on a thread of its own.
class Listener {
public:
    using Serve = std::function<void(const Socket&)>;
    explicit Listener(Serve serve);
    ~Listener();  // ends all connections and waits for their threads

    quint16 port() const { return m_ownPort; }

private:
    struct Visit {
        Socket socket;
        std::thread thread;
        bool isOver = false;
    };
    void run();
    void welcome(int connection);
    void forget(bool all);  // removes the visits that are over, or all visits

    const Serve m_serve;
    const Socket m_socket;
    quint16 m_ownPort = 0;
    std::mutex m_mutex;  // guards m_visits
    std::list<Visit> m_visits;
    std::thread m_thread;
};

}  // namespace wire
