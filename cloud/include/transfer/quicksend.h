#pragma once
// quickSend() uploads a small file over a connection that an earlier transfer has left open. This is the fastest way
// for the many small files of a folder: it needs no event loop.
//
// It returns false if there is no open connection, if the server doesn't accept the bytes, or if the connection breaks
// or stays silent. The caller then uses FileUploader, which can open a connection and report the exact error. Sending
// the same bytes twice does no harm. After a success the caller has to check that the local file hasn't changed
// meanwhile.
#include <QMap>
#include <QString>
#include <QVector>
#include <functional>

#include "base/api.h"
#include "platform/filetruth.h"

constexpr qint64 largestQuickSend = 256 * 1024;
constexpr qint64 largestSentAhead = 32 * 1024;  // the largest file that is worth sending by quickSendAhead()
// How long a stopped POST waits at least for its answer when all bytes have been sent (see also ClassicUpload::send()).
constexpr int msForLastAnswer = 3000;

// Sends the file with PUT. goesOn() is called several times a second; false ends the upload.
CLOUD_API bool quickSend(const QString& url, const QString& path, qint64 size, const std::function<bool()>& goesOn);
// The same with POST, for addresses that need additional headers. If all bytes have left this computer when goesOn()
// returns false, the server stores the file all the same. So the upload then waits for the answer, up to msForLastAnswer.
CLOUD_API bool quickPost(const QString& url, const QString& path, qint64 size, const std::function<bool()>& goesOn,
                         const QMap<QString, QString>& headers);

// Sends several small files at the same time on this thread, before their normal uploads run. Otherwise each would need
// a thread that mostly waits.
//
// tellEnd() is called once for each file, as soon as its result is known. `sent` is the local file's stamp from before it
// was read. It is empty if the server doesn't have the bytes, or if the file has changed since.
struct QuickFile {
    QString url, path;
    qint64 size;
    std::function<bool()> goesOn;
};
void quickSendAhead(const QVector<QuickFile>& files, int atATime,
                    const std::function<void(int index, const FileStamp& sent)>& tellEnd);
