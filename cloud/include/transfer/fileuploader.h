#pragma once
// FileUploader sends one byte range of a local file, or the whole file, to an upload address with one PUT or POST.
//
// finished() means three things: the server has confirmed the request after it got every byte, its answer can be read
// and contains no error, and the local file hasn't changed meanwhile. If there is a CDN address, it is tried first.
// After a lost or refused connection there the upload changes to the common address, but not after a time-out.
//
// The caller keeps the object on one thread with a running event loop, and deletes it after the outcome.
#include <QFile>

#include "base/api.h"
#include "transfer/socketexchange.h"

struct FileStamp;

class CLOUD_API FileUploader : public SocketExchange {
    Q_OBJECT

public:
    enum HTTP_METHOD { POST = 0, PUT = 1 };

    // The next two constructors are for a range of the file: start..end, both included.
    FileUploader(const QString& uploadUrl, const QString& cdnUrl, const QString& filePath, qint64 start, qint64 end,
                 StopTest stopTest, QObject* parent = nullptr);
    FileUploader(const QString& uploadUrl, const QString& filePath, qint64 start, qint64 end, StopTest stopTest,
                 QObject* parent = nullptr);
    // The next two constructors are for the whole file. If it doesn't have this size, the outcome is LocalFileChanged.
    FileUploader(const QString& uploadUrl, const QString& cdnUrl, const QString& filePath, qint64 size,
                 StopTest stopTest, QObject* parent = nullptr);
    FileUploader(const QString& uploadUrl, const QString& filePath, qint64 size, StopTest stopTest,
                 QObject* parent = nullptr);
    ~FileUploader() override;

    void startUpload() { startUpload(PUT, {}); }  // sends the usual headers
    void startUpload(HTTP_METHOD method, const QMap<QString, QString>& headers);
    // Tells when the upload of this file began, by steadyMs(). On a slow line, uploads take turns in this order. Call
    // this before the start if an earlier uploader has already tried to send the file. Otherwise the file loses its
    // place.
    void setBegunAt(qint64 begunAt) { m_begunAt = begunAt; }
    void stopUpload() { requestStop(); }  // the outcome is StopRequested
    // True when the last byte has left this computer, so that a stop can't keep it back. Call this on the uploader's
    // thread, for example in the stop test.
    bool awaitsAnswer() const;
    // True if the server has refused the address, but only after an earlier attempt had failed. Then the address was
    // probably good at first, and has expired.
    bool hasAddressExpired() const { return m_hasAddressExpired; }

    // returns the head of the request
    QString setHeaderSocket(const QMap<QString, QString>& headers, quint64 bodySize) const;
    // Gives the connection the next bytes of the file, and returns how many it has taken. Returns 0 if it takes none
    // now, if none are left, or if the attempt has ended.
    qint64 uploadNextChunk();

Q_SIGNALS:
    // Tells how many bytes of the body have been sent. For a range, the number goes back to 0 when an attempt fails.
    // For a whole file it never falls.
    void bytesWritten(qlonglong bytes);

private:
    struct Part {
        qint64 begin, size;
        bool isRange;
    };
    FileUploader(const QString& uploadUrl, const QString& cdnUrl, const QString& filePath, Part part, StopTest stopTest,
                 QObject* parent);

    static const FailureRules rules;

    int openLocalFile() override;
    QByteArray makeRequest() override;
    void send() override;
    void onHeader() override;
    void receive() override;
    void onTick() override;
    int onAttemptEnded(End end) override;
    void onOutcome() override;
    bool moveToOtherAddress() override;
    QString describe() const override;

    void judge(const QByteArray& answerBody);
    void takeTurn();
    bool mayWrite() const;   // true during its turn, and now and then while it waits
    qint64 arrived() const;  // how many bytes of the body the server has received
    void reportProgress();
    void report(qint64 bytes);

    const QString m_uploadUrl;  // the common address, not the CDN's
    bool m_usesCdn;
    const QString m_filePath;
    const Part m_part;
    HTTP_METHOD m_method = PUT;
    Headers m_headers;
    QFile m_file;
    std::unique_ptr<FileStamp> m_stamp;  // of the file when it was opened
    qint64 m_sent = 0;                   // body bytes given to the connection in this attempt
    qint64 m_reported = 0;
    qint64 m_begunAt = 0;      // see setBegunAt(); 0: neither set nor started
    bool m_isItsTurn = false;  // false: it waits, and only keeps its connection alive
    bool m_wasEnded = false;   // true if an earlier attempt has failed
    bool m_hasAddressExpired = false;
    QElapsedTimer m_sinceTurn, m_sinceWrite;  // since it last had its turn; since the latest bytes were written
    QByteArray m_answerText;                  // the answer's body, as far as it has arrived
    QElapsedTimer m_sinceAnswer;              // since the answer's latest bytes
};
