#pragma once
// Exchanges messages between processes of one user, over loopback. A connection carries one request and its answer.
// Before each of these two messages stands its length: four bytes, the lowest first.
//
// All sockets live on one thread, "links". Both sides of a connection must belong to this user or to root: this is
// checked each time before a request is sent or served. A caller that stops in the middle of a request, or doesn't
// fetch the answer, is disconnected after some seconds.
//
// Any thread may call any member. When the process or its QCoreApplication ends, all waiting calls fail at once.
#include <QByteArray>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <set>

#include "base/http/transportresult.h"

class MessageServer {
public:
    static constexpr unsigned MostConnections = 100;  // more callers have to wait

    // Called on the thread "links" for each request. It must not block, because this thread serves all sockets.
    // `connection` is a number that is never used again.
    using Receive = std::function<void(quint64 connection)>;

    explicit MessageServer(Receive receive);
    ~MessageServer();  // calls close()

    // Listens on this port, or on any free one if it is 0. Returns the port, or 0 on failure.
    quint16 listen(quint16 port = 0);
    // Ends all connections and stops listening. When close() returns, Receive isn't running any more, unless Receive
    // itself has called close().
    void close();

    // Gets the request of a connection. Returns false if the connection has ended or has its answer already. The
    // functions below then do nothing.
    bool read(quint64 connection, QByteArray& request) const;
    bool isOpen(quint64 connection) const;
    void answer(quint64 connection, const QByteArray& message);  // only the first answer counts
    void refuse(quint64 connection);                             // closes the connection without an answer

private:
    class Listener;
    struct Own;
    const std::unique_ptr<Own> m_own;
};

// Sends requests, and can break off all of them at once.
class MessageCaller {
public:
    MessageCaller();
    ~MessageCaller();

    // Sends a request and waits for the answer, no longer than the limit. If the thread "links" calls this function, it
    // fails at once, because this thread has to receive the answer.
    transport::Result call(quint16 port, const QByteArray& request, QByteArray& answer,
                           std::chrono::milliseconds limit);
    // Ends running calls at once, with an error. Later calls fail, too.
    void breakOff();
    // Lowers the time limit of running calls to `limit`, counted from their start. Calls that were given more time than
    // `usual` keep it.
    void shorten(std::chrono::milliseconds usual, std::chrono::milliseconds limit);

private:
    class Call;
    class Outgoing;
    static void abandon(const std::shared_ptr<Call>& call);

    std::mutex m_mutex;  // guards the members below
    std::set<std::shared_ptr<Call>> m_calls;
    bool m_isBrokenOff = false;
};
