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

// Several at the same time. Each is made when its turn comes, or left out, and its end is told at once: with the answer's
// body or, in vain, without. Gives how many have had their turn: all, unless there was no connection for the next one.
int exchangeTogether(int count, int atATime, const std::function<std::optional<QuickExchange>(int index)>& make,
                     const std::function<void(int index, const std::optional<QByteArray>& body)>& tellEnd);
