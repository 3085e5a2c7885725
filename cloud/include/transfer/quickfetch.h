#pragma once
// quickFetch() downloads a small file into memory, over a connection that an earlier transfer has left open. This is
// the fastest way for the many small files of a folder: it needs no event loop and no further thread.
//
// It returns nothing if there is no open connection, if the answer isn't the whole file with the expected size, or if
// the connection breaks or stays silent. The caller then uses FileDownloader, which can open a connection, try again,
// continue after an interruption and report the exact error.
#include <QByteArray>
#include <QMap>
#include <QString>
#include <QVector>
#include <functional>
#include <optional>

#include "base/api.h"

constexpr qint64 largestQuickFetch = 256 * 1024;

// goesOn() is called several times a second with the number of bytes received so far; false ends the download.
// *isAnswered becomes true as soon as the server answers, whatever the answer is.
CLOUD_API std::optional<QByteArray> quickFetch(const QString& url, const QMap<QString, QString>& headers, qint64 size,
                                               const std::function<bool(qint64 received)>& goesOn,
                                               bool* isAnswered = nullptr);

constexpr qint64 largestFetchedAhead = 32 * 1024;  // the largest file that is worth fetching by quickFetchAhead()

// Fetches several tiny files at the same time on this thread, before their normal downloads run. Otherwise each would
// need a thread that mostly waits for the server.
//
// tellEnd() is called once for each file, as soon as its result is known. It gets the file's content, or nothing.
struct QuickSource {
    QString url;
    qint64 size;
    std::function<bool()> goesOn;
};
CLOUD_API void quickFetchAhead(const QVector<QuickSource>& files,
                               const std::function<void(int index, const std::optional<QByteArray>& content)>& tellEnd);
