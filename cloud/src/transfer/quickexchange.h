#pragma once
// Small exchanges with a server over connections that earlier transfers have left open. They run on the calling thread,
// without an event loop and without retries. An exchange fails if there is no open connection, if isWanted() refuses
// the head of the answer, or if the connection breaks or stays silent.
#include <QByteArray>
#include <QUrl>
#include <functional>
#include <optional>

#include "answer.h"

struct QuickExchange {
    QUrl target;
    QByteArray request;
    qint64 mostBody;  // maximum size of the answer's body
    std::function<bool(const AnswerHead&)> isWanted;
    // Called several times a second with the size of the body so far. If it returns false, the exchange ends. isSent:
    // the whole request has left this computer. Before that, the end of the exchange keeps the rest of it back.
    std::function<bool(qint64 received, bool isSent)> goesOn;
    int patienceMs;  // longest time without a byte sent or received

    std::optional<QByteArray> run() const;  // returns the answer's body, or nothing after a failure
};

// Runs `count` exchanges, at most atATime at the same time. make() creates the exchange with this index, or returns
// nothing to leave it out. tellEnd() is called once for each exchange, as soon as its result is known. It gets the
// answer's body, or nothing if the exchange has failed or was left out.
//
// Only the first exchange needs a connection that is open already. If there are none for the others, further connections
// are opened to the same server.
//
// After a tenth of a second, or after the first failure, all exchanges that haven't begun are left out, because the
// server may be slow. The last of them is told first: if the caller puts each in front of a queue, they keep their order.
void exchangeTogether(int count, int atATime, const std::function<std::optional<QuickExchange>(int index)>& make,
                      const std::function<void(int index, const std::optional<QByteArray>& body)>& tellEnd);
