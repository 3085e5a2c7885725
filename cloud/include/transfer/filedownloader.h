#pragma once
// Downloads one byte range of a remote file, or a whole remote file from an offset on, into a local file.
//
// finished() means that every byte of the part is in the file, at its place: the number of bytes is checked
// against the range, and data on its way to the disk is waited for. Bytes outside the part are never touched.
//
// The user adds a reference right after construction, moves the downloader to its own thread, connects the
// signals, starts it and runs an event loop until the outcome; then waitForComplete() gives the reference back
// and the downloader deletes itself. Writes that are still queued hold references of their own.
#include <QMutex>

#include "transfer/socketexchange.h"

class FileDownloader : public SocketExchange {
    Q_OBJECT

public:
    // The range start..end, both included, of which the first `downloaded` bytes are in the file already.
    FileDownloader(const QString& url, const QString& filePath, qint64 start, qint64 end, qint64 downloaded,
                   QMutex* mutex, StopTest stopTest, QObject* parent = nullptr);
    // The whole answer, written from offset on. Who resumes puts a Range field into the headers.
    FileDownloader(const QString& url, const QString& filePath, qint64 offset, QMutex* mutex, StopTest stopTest,
                   QObject* parent = nullptr);
    ~FileDownloader() override;

    void startDownload();
    void startDownload(const QMap<QString, QString>& headers);
    void stopDownload();  // the outcome is StopRequested; on the downloader's thread

    // Stops every running download into this file. From any thread.
    static void cancelByFilePath(const QString& path);

    void addRef();
    void release();
    // After the outcome, or to give up before it. Gives the user's reference back and waits until no write is
    // queued any more; false when that took longer than the time (0: no limit), with the rest thrown away, or
    // when a write failed. The downloader isn't to be touched afterwards.
    bool waitForComplete(qint64 timeoutMs);

    qint64 downloadedBytes() const;
    qint64 effectivePartSize() const;  // shorter than asked for when the remote file ends inside the range
    qint64 responseTotalSize() const;  // of the remote file; -1 while unknown
    int fileMediaType() const;
    bool isOnSSD() const;
    QString getFilePath() const;

signals:
    void bytesRecieved(qlonglong bytes);  // of the part on disk so far, earlier attempts included
};
