#pragma once
// Small exchanges over connections that earlier transfers have left open, on the calling thread: no event loop, no
// retries. One ends in vain when there is no such connection, when the head isn't wanted, or when the connection breaks
// or falls silent.
#include <QByteArray>
#include <QUrl>
#include <functional>
#include <optional>

#include "answer.h"

struct QuickExchange {
    QUrl target;
    QByteArray request;
    qint64 mostBody;  // of the answer
    std::function<bool(const AnswerHead&)> isWanted;
    std::function<bool(qint64 received)> goesOn;  // asked whenever there is something to wait for; a few times a second
    int patienceMs;                               // without a byte in either direction

    std::optional<QByteArray> run() const;  // gives the answer's body
};

// Several at the same time. Each is made when its turn comes, or not, and its end is told once, as soon as it is known: with
// the answer's body or, in vain, without. In vain are also those that haven't begun after the given time, or when another one
// was in vain: nobody waits behind a slow server.
void exchangeTogether(int count, int atATime, int msToBegin,
                      const std::function<std::optional<QuickExchange>(int index)>& make,
                      const std::function<void(int index, const std::optional<QByteArray>& body)>& tellEnd);
