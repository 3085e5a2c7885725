#pragma once
// An HTTP/1.1 server on loopback with a thread for each connection. It knows nothing of what it serves: it
// frames requests and answers, and carries out the trouble that a test asked for, down to the socket.
//
// The acceptor thread owns the list of connections; each connection's thread owns its stream. stop() wakes
// them all and returns when they have ended.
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
    // Whether the handler takes the body as it arrives, not as a whole.
    virtual bool streams(const Request& request) = 0;
    virtual Response answer(Request& request) = 0;
    // Told before the answer's first byte leaves, so that a client which has it also finds it counted; with
    // status 0 when there won't be one.
    virtual void answering(const Request& request, int status) = 0;
};

class Server {
public:
    explicit Server(Site& site) : site(site) {}
    ~Server() { stop(); }

    // Binds to 127.0.0.1; port 0 takes any free one. Returns the port, 0 on failure. Before start() only.
    quint16 listen(const QString& module, quint16 port, std::shared_ptr<SSL_CTX> tls = nullptr);
    void start();
    void stop();
    // Ends every open connection, busy or idle; new ones are taken as before.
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

    Site& site;
    std::vector<Listener> listeners;
    std::thread acceptor;
    int wake[2] = {-1, -1};  // a pipe; its closing ends the acceptor
    std::mutex mutex;        // guards connections
    std::list<Connection> connections;
};

}  // namespace cloudservice
