#pragma once
// A small local file as a whole to an upload address, over a connection that an earlier transfer has left open: what
// most files of a folder need, without an event loop.
//
// False for whatever isn't just that: no such connection, any other answer than that the bytes have been taken, a
// connection that breaks or falls silent. FileUploader is the one to try then, which knows what an answer means; the
// same bytes sent twice do no harm. Whether the file is still the one that was announced is for the caller to see,
// afterwards.
#include <QMap>
#include <QString>
#include <QVector>
#include <functional>

#include "base/api.h"

constexpr qint64 largestQuickSend = 256 * 1024;
constexpr qint64 largestSentAhead = 32 * 1024;  // by whoever has asked for their addresses

// Goes on is asked whenever there is something to wait for, and a few times a second.
CLOUD_API bool quickSend(const QString& url, const QString& path, qint64 size, const std::function<bool()>& goesOn);
// By POST, to an address that wants headers of its own.
CLOUD_API bool quickPost(const QString& url, const QString& path, qint64 size, const std::function<bool()>& goesOn,
                         const QMap<QString, QString>& headers);

// Several small files at the same time, ahead of their transfers: one thread does without much waiting what else takes one for
// each. Each is told of once, as soon as it has ended. While that is told of one that has been taken, quickSend() finds it done
// on this thread, unless the local file has changed.
struct QuickFile {
    QString url, path;
    qint64 size;
    std::function<bool()> goesOn;
};
void quickSendAhead(const QVector<QuickFile>& files, int atATime,
                    const std::function<void(int index, bool isTaken)>& tellEnd);
