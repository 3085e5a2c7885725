#pragma once
// Exchanges messages between processes of one user, over loopback. A connection carries one request and its answer.
// Each of them is its length in four bytes, the lowest first, and then its bytes.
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

    // Called for each request on the thread "links", one at a time, so it must not block. `connection` is a number that
    // is never used again.
    using Receive = std::function<void(quint64 connection)>;

    explicit MessageServer(Receive receive);
    ~MessageServer();  // calls close()

    // Listens on this port, or on any free one if it is 0. Returns the port, or 0 on failure.
    quint16 listen(quint16 port = 0);
    // Ends all connections and listens no longer. Receive isn't running any more then, unless it has called close().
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

    // Sends a request and waits for the answer, no longer than the limit. Fails at once on the thread "links", because
    // that has to receive the answer.
    transport::Result call(quint16 port, const QByteArray& request, QByteArray& answer,
                           std::chrono::milliseconds limit);
    // Ends running calls at once, with an error. Later calls fail, too.
    void breakOff();
    // Gives running calls a lower limit, counted from their start. Those with a limit above `usual` keep theirs.
    void shorten(std::chrono::milliseconds usual, std::chrono::milliseconds limit);

private:
    class Call;
    class Outgoing;
    static void abandon(const std::shared_ptr<Call>& call);

    std::mutex m_mutex;  // guards the members below
    std::set<std::shared_ptr<Call>> m_calls;
    bool m_isBrokenOff = false;
};
