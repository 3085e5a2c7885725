#pragma once
// FileDownloader downloads one byte range of a remote file, or everything from an offset to the end, into a local file.
//
// finished() means that every byte of this part is in the local file, at its place. An answer without these bytes is
// refused. Bytes outside the part never change. On a solid-state disk the downloader writes the bytes itself, on its
// own thread. On any other disk the disk writer does it (singlethreadfiletaskprocessor.h).
//
// How to use one:
// - Call addRef() right after the constructor.
// - Move the downloader to its thread, connect the signals, start it, and run an event loop until finished() or
//   errorOccurred().
// - Call waitForComplete(). It releases the reference, and the downloader deletes itself when no write is queued any
//   more.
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
    // The outcome if a download that begins at an offset gets the whole file: the server or a proxy ignores the
    // requested range. The caller has to begin again at offset 0. Without a length test the outcome is Failed, because
    // the answer could be an error page.
    static constexpr int RangeIgnored = -2;

    // Downloads the range start..end, both included. Its first `downloaded` bytes are in the local file already. The
    // local file must exist: if it was deleted, a new one would contain nothing but this range.
    FileDownloader(const QString& url, const QString& filePath, qint64 start, qint64 end, qint64 downloaded,
                   QMutex* mutex, StopTest stopTest, QObject* parent = nullptr);
    // Downloads the remote file from `offset` to its end, to the same place of the local file. Older bytes behind the
    // offset are cut off, but only when the server has sent a suitable answer.
    FileDownloader(const QString& url, const QString& filePath, qint64 offset, QMutex* mutex, StopTest stopTest,
                   QObject* parent = nullptr);
    ~FileDownloader() override;

    // Sets a test for the remote file's length. It is called before any byte of an answer is written; -1 means that the
    // answer doesn't tell the length. If the test returns false, this isn't the expected file, and the outcome is
    // usually SizeMismatch.
    void setLengthTest(std::function<bool(qint64 length)> test) { m_lengthTest = std::move(test); }

    // The reader gets all bytes with their offsets in the file, in order, before they are written. It is called on the
    // downloader's thread.
    void setReader(std::function<void(qint64 offset, const FileBytes& bytes)> reader) {
        m_readBytes = std::move(reader);
    }

    void startDownload();
    void startDownload(const QMap<QString, QString>& headers);  // replaces a Range header by its own
    void stopDownload() { requestStop(); }                      // the outcome is StopRequested

    // Adds the downloader's own headers. One of them requests the range start..end, both included. The largest quint64
    // as `end` stands for the end of the remote file.
    void fillpartDownloadHttpHead(QMap<QString, QString>& headers, quint64 start, quint64 end, bool) const;
    QString setHeaderSocket(const QMap<QString, QString>& headers) const;  // returns the head of the request

    // Stops every running download into this file. Any thread may call it.
    static void cancelByFilePath(const QString& path);

    void addRef();
    void release();
    // Releases the caller's reference and waits until no write is queued. Call it after the outcome, or earlier to give
    // the download up. Returns false if a write failed, or if the time was over and the remaining writes were dropped.
    // A timeout of 0 means no limit. The downloader must not be used after this call.
    bool waitForComplete(qint64 timeoutMs);

    qint64 downloadedBytes() const { return m_received; }
    qint64 effectivePartSize() const { return m_partSize; }   // shorter than requested if the remote file ends earlier
    qint64 responseTotalSize() const { return m_totalSize; }  // length of the whole remote file; -1: unknown
    int fileMediaType() const { return m_mediaType; }
    bool isOnSSD() const { return m_onSSD; }
    QString getFilePath() const { return m_filePath; }

    // Only the disk writer may call the following functions: on its own thread, or on the downloader's thread while
    // this thread queues a buffer.
    enum Written { OnDisk, Dropped, WriteFailed };
    bool prepareWrite(int pressure);  // returns false if the bytes needn't be written any more
    void onWritten(Written result, qint64 endOffset);
    using SocketExchange::shouldStop;

public Q_SLOTS:
    void downloadNextChunk();  // reads the part of the answer's body that has arrived

Q_SIGNALS:
    void bytesRecieved(qlonglong bytes);  // bytes of the part that are in the file, also from earlier attempts

private:
    struct References;

    static const FailureRules rules;

    int openLocalFile() override;
    QByteArray makeRequest() override;
    void onHeader() override;
    void receive() override { downloadNextChunk(); }
    void onTick() override;
    void onNews() override;  // called after a stop, a failed write, or a write for which the download waits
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

    const QString m_filePath;
    const bool m_isRange;
    const qint64 m_begin;  // offset of the part's first byte, in the remote and the local file
    qint64 m_partSize;     // for a whole file only known from the answer
    qint64 m_received;     // bytes of the part that have arrived, also in earlier runs
    qint64 m_totalSize = -1;
    std::function<bool(qint64)> m_lengthTest;
    std::function<void(qint64, const FileBytes&)> m_readBytes;
    Headers m_headers;
    int m_mediaType = 0, m_busType = 0;
    bool m_onSSD = false;

    std::shared_ptr<TargetFile> m_file;
    std::unique_ptr<FileWriteRunnable> m_buffer;  // received bytes that aren't written yet
    std::atomic<qint64> m_written;                // bytes of the part that are in the file
    std::atomic<int> m_queuedWrites{0};
    std::atomic<bool> m_diskFailed{false};
    std::atomic<bool> m_isSettling{false};  // True while the download only waits until its bytes are written
    QElapsedTimer m_sinceWrite;             // time since the disk writer's last write for this download
    QElapsedTimer m_sinceSettling, m_sinceReport;
    qint64 m_reported;
    bool m_hasOutcome = false;

    const std::shared_ptr<References> m_references;
};
