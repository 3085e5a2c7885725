#pragma once
// An HTTP/1.1 server with a thread for each connection. It reads the requests, gets the answers from a Site
// and sends them. It also produces the faults that a test has asked for, such as a connection that ends too early.
#include <list>
#include <mutex>
#include <thread>

#include "service/faults.h"
#include "service/http/stream.h"

namespace cloudservice {

class Site {
public:
    virtual ~Site() = default;
    virtual Trouble trouble(Request& request) = 0;
    // Returns whether the handler reads the request's body in pieces, with Request::stream, instead of as a whole.
    virtual bool streams(const Request& request) = 0;
    virtual Response answer(Request& request) = 0;
    // Called before the answer is sent. So the request is already counted when the client gets the answer. `status` is
    // 0 if no answer will be sent.
    virtual void answering(const Request& request, int status) = 0;
};

class Server {
public:
    explicit Server(Site& site, const QByteArray& address = "127.0.0.1") : m_site(site), m_address(address) {}
    ~Server() { stop(); }

    // Listens on a port of `address`; 0 stands for any free port. Returns the port, or 0 if that fails. Must be called
    // before start().
    quint16 listen(const QString& module, quint16 port, std::shared_ptr<SSL_CTX> tls = nullptr);
    void start();
    void stop();  // closes all connections and waits until their threads have ended
    // Closes all open connections, busy or idle. New ones are still accepted.
    void dropConnections();

private:
    struct Listener {
        int socket;
        QString module;
        std::shared_ptr<SSL_CTX> tls;
    };
    struct Connection {
        explicit Connection(int socket) : stream(socket) {}
        Stream stream;
        std::thread thread;
        std::atomic<bool> ended{false};
    };

    void accept();
    void reap(bool all);

    Site& m_site;
    const QByteArray m_address;  // an IPv4 address
    std::vector<Listener> m_listeners;
    std::thread m_acceptor;
    int m_wake[2] = {-1, -1};  // a pipe; closing it ends the thread m_acceptor
    std::mutex m_mutex;        // guards m_connections
    std::list<Connection> m_connections;
};

}  // namespace cloudservice
