#pragma once
// One small exchange over a connection that an earlier transfer has left open, on the calling thread: no event loop,
// no retries. Gives the answer's body; nothing when there is no such connection, when the head isn't wanted, or when
// the connection breaks or falls silent.
#include <QByteArray>
#include <functional>
#include <optional>

#include "answer.h"

class QUrl;

struct QuickExchange {
    QByteArray request;
    qint64 mostBody;  // of the answer
    std::function<bool(const AnswerHead&)> isWanted;
    std::function<bool(qint64 received)> goesOn;  // asked whenever there is something to wait for; a few times a second

    std::optional<QByteArray> run(const QUrl& target) const;
};
