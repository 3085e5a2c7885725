#pragma once
// Downloads one byte range of a remote file, or a whole remote file from an offset on, into a local file.
//
// finished() means that every byte of the part is in the file, at its place: the answer has to be exactly
// what was asked for, and data on its way to the disk is waited for. Bytes outside the part are never
// touched. On a solid-state disk the downloader writes on its own thread; for a hard disk the disk writer
// does.
//
// The user adds a reference right after construction, moves the downloader to its own thread, connects the
// signals, starts it and runs an event loop until the outcome; then waitForComplete() gives the reference
// back and the downloader deletes itself. Writes that are still queued hold references of their own.
#include <QMutex>

#include "base/api.h"
#include "transfer/socketexchange.h"

class FileWriteRunnable;
class TargetFile;
struct ByteRange;
struct FileBytes;

class CLOUD_API FileDownloader : public SocketExchange {
    Q_OBJECT

public:
    // Some proxy sends the whole file instead of the rest: it has to begin anew.
    static constexpr int RangeIgnored = -2;

    // The range start..end, both included, of which the first `downloaded` bytes are in the file already. The
    // file has to exist: one that was deleted would come back with nothing but this range in it.
    FileDownloader(const QString& url, const QString& filePath, qint64 start, qint64 end, qint64 downloaded,
                   QMutex* mutex, StopTest stopTest, QObject* parent = nullptr);
    // The remote file from offset on, to the same place of the local one, which ends there once the server has answered
    // with just that. Until then what was there stays whole.
    FileDownloader(const QString& url, const QString& filePath, qint64 offset, QMutex* mutex, StopTest stopTest,
                   QObject* parent = nullptr);
    ~FileDownloader() override;

    // Asked for the remote file's length, as each answer tells it, before a byte of that answer is written.
    // False: it's another file than the user means, and the outcome is SizeMismatch.
    void setLengthTest(std::function<bool(qint64 length)> test) { lengthTest = std::move(test); }

    // Gets all bytes and their places in the file, one after the other on this thread, before they are written.
    void setReader(std::function<void(qint64 offset, const FileBytes& bytes)> reader) { readBytes = std::move(reader); }

    void startDownload();
    void startDownload(const QMap<QString, QString>& headers);  // its Range is the downloader's own affair
    void stopDownload() { requestStop(); }                      // the outcome is StopRequested

    // Puts the downloader's own fields into the headers: the range to ask for, both ends included. The
    // highest number stands for the end of a remote file of unknown size.
    void fillpartDownloadHttpHead(QMap<QString, QString>& headers, quint64 start, quint64 end, bool) const;
    QString setHeaderSocket(const QMap<QString, QString>& headers) const;  // the request's text

    // Stops every running download into this file. From any thread.
    static void cancelByFilePath(const QString& path);

    void addRef();
    void release();
    // After the outcome, or to give up before it. Gives the user's reference back and waits until no write is
    // queued any more; false when that took longer than the time (0: no limit), with the rest thrown away, or
    // when a write failed. The downloader isn't to be touched afterwards.
    bool waitForComplete(qint64 timeoutMs);

    qint64 downloadedBytes() const { return received; }
    qint64 effectivePartSize() const { return partSize; }   // shorter when the remote file ends inside the range
    qint64 responseTotalSize() const { return totalSize; }  // of the remote file; -1 while unknown
    int fileMediaType() const { return mediaType; }
    bool isOnSSD() const { return onSSD; }
    QString getFilePath() const { return filePath; }

    // For the disk writer, on its thread.
    enum Written { OnDisk, Dropped, WriteFailed };
    bool prepareWrite(int pressure);  // false: the bytes aren't wanted any more
    void onWritten(Written result, qint64 endOffset);
    using SocketExchange::shouldStop;

public Q_SLOTS:
    void downloadNextChunk();  // takes what has come of the body

Q_SIGNALS:
    void bytesRecieved(qlonglong bytes);  // of the part on disk so far, earlier attempts included

private:
    struct References;

    static const FailureRules rules;

    int openLocalFile() override;
    QByteArray makeRequest() override;
    void onHeader() override;
    void receive() override { downloadNextChunk(); }
    void onTick() override;
    void onNews() override;  // from the disk writer
    int onAttemptEnded(End end) override;
    void complete() override;
    void onOutcome() override;
    QString describe() const override;

    ByteRange missingRange() const;
    bool isAtRemoteEnd() const;
    bool startOver();
    bool awaitQueuedWrites();
    void makeRoom();
    qint64 readToBuffer();
    bool writeBufferToFile();
    void settle();
    void reportProgress(bool always);
    void registerActiveDownloader();
    void unregisterActiveDownloader();

    const QString filePath;
    const bool isRange;
    const qint64 begin;  // of the part, in both files
    qint64 partSize;     // known from the start for a range, from the answer for a whole file
    qint64 received;     // bytes of the part taken from the connection
    qint64 totalSize = -1;
    std::function<bool(qint64)> lengthTest;
    std::function<void(qint64, const FileBytes&)> readBytes;
    Headers headers;
    int mediaType = 0, busType = 0;
    bool onSSD = false;

    std::shared_ptr<TargetFile> file;
    std::unique_ptr<FileWriteRunnable> buffer;  // being filled
    std::atomic<qint64> written;                // bytes of the part in the file
    std::atomic<int> queuedWrites{0};
    std::atomic<bool> diskFailed{false};
    std::atomic<bool> isSettling{false};  // all has arrived, and only the disk is waited for
    QElapsedTimer sinceWrite;             // the disk writer's
    QElapsedTimer sinceSettling, sinceReport;
    qint64 reported;
    bool hasOutcome = false;

    const std::shared_ptr<References> references;
};
