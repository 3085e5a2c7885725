#pragma once
// A small remote file as a whole, into memory, over a connection that an earlier transfer has left open: what most
// files of a folder need, without an event loop or a further thread.
//
// Gives nothing for whatever isn't just that: no such connection, any other answer than the whole file of this
// size, a connection that breaks or falls silent. FileDownloader is the one to try then; it connects, repeats, goes
// on where the bytes stood, and knows what an answer means.
#include <QByteArray>
#include <QMap>
#include <QString>
#include <functional>
#include <optional>

#include "base/api.h"

constexpr qint64 largestQuickFetch = 256 * 1024;

// Goes on is asked with the bytes that have come, whenever there is something to wait for; a few times a second. isAnswered
// becomes true when the server has begun to answer, with whatever.
CLOUD_API std::optional<QByteArray> quickFetch(const QString& url, const QMap<QString, QString>& headers, qint64 size,
                                               const std::function<bool(qint64 received)>& goesOn,
                                               bool* isAnswered = nullptr);
