#pragma once
// Messages between the processes of one user, over loopback. A connection carries one request and its answer;
// each is a count of four bytes, the lowest first, and as many bytes.
//
// All sockets live on one thread, "links". Others talk only to processes of this user or of root: that is looked
// up for each connection, before a request is sent and before one is served. Whoever stops in the middle of a
// message, or doesn't fetch an answer, is dropped after a few seconds.
//
// Any thread may call any member. When the process or its QCoreApplication ends, all that waits here fails at
// once.
#include <QByteArray>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <set>

#include "base/http/transportresult.h"

class MessageServer {
public:
    static constexpr unsigned MostConnections = 100;  // whoever calls then has to wait until another one has gone

    // Called on the thread "links", one request after the other, so it must not block. A connection's number
    // is never given to another one.
    using Receive = std::function<void(quint64 connection)>;

    explicit MessageServer(Receive receive);
    ~MessageServer();  // close()

    quint16 listen(quint16 port = 0);  // 0: any free one; gives the port, 0 on failure
    void close();                      // afterwards nobody is inside Receive, but perhaps the caller

    // What a connection asks. False when it has ended meanwhile; the other calls then do nothing.
    bool read(quint64 connection, QByteArray& request) const;
    bool isOpen(quint64 connection) const;
    void answer(quint64 connection, const QByteArray& message);  // once
    void refuse(quint64 connection);                             // whoever asked learns at once that no answer comes

private:
    class Listener;
    struct Own;
    const std::unique_ptr<Own> m_own;
};

// Requests that can be broken off together.
class MessageCaller {
public:
    MessageCaller();
    ~MessageCaller();

    // Blocks until the answer is there, no longer than the limit. On the thread "links" it fails at once.
    transport::Result call(quint16 port, const QByteArray& request, QByteArray& answer,
                           std::chrono::milliseconds limit);
    void breakOff();  // those that run and all later ones
    // Those that run with no more than the usual limit have only this one, counted from when they began.
    void shorten(std::chrono::milliseconds usual, std::chrono::milliseconds limit);

private:
    class Call;
    class Outgoing;
    static void abandon(const std::shared_ptr<Call>& call);

    std::mutex m_mutex;  // guards both
    std::set<std::shared_ptr<Call>> m_calls;
    bool m_isBrokenOff = false;
};
