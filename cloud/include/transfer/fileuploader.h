#pragma once
// Sends one byte range of a local file, or a whole file, to an upload address as one PUT or POST.
//
// finished() means that the server confirmed the request after every byte of the range had been sent, took
// nothing back in its answer's body, and that the file hasn't changed meanwhile. With a CDN address the
// upload begins there and moves to the common one at the first failure of the network.
//
// Belongs to its user, who keeps it on one thread with a running event loop and deletes it after the outcome.
#include <QFile>

#include "base/api.h"
#include "transfer/socketexchange.h"

struct FileStamp;

class CLOUD_API FileUploader : public SocketExchange {
    Q_OBJECT

public:
    enum HTTP_METHOD { POST = 0, PUT = 1 };

    // The range start..end, both included.
    FileUploader(const QString& uploadUrl, const QString& cdnUrl, const QString& filePath, qint64 start, qint64 end,
                 StopTest stopTest, QObject* parent = nullptr);
    FileUploader(const QString& uploadUrl, const QString& filePath, qint64 start, qint64 end, StopTest stopTest,
                 QObject* parent = nullptr);
    // The whole file, which has that size.
    FileUploader(const QString& uploadUrl, const QString& cdnUrl, const QString& filePath, qint64 size,
                 StopTest stopTest, QObject* parent = nullptr);
    FileUploader(const QString& uploadUrl, const QString& filePath, qint64 size, StopTest stopTest,
                 QObject* parent = nullptr);
    ~FileUploader() override;

    void startUpload() { start(); }  // PUT without further headers
    void startUpload(HTTP_METHOD method, const QMap<QString, QString>& headers);
    void stopUpload() { requestStop(); }  // the outcome is StopRequested

    QString setHeaderSocket(const QMap<QString, QString>& headers, quint64 bodySize) const;  // the request's text
    // Hands the connection as much of the file as it takes now; 0 when it takes nothing, or nothing is left.
    qint64 uploadNextChunk();

Q_SIGNALS:
    void bytesWritten(qlonglong bytes);  // of the body sent in the current attempt; 0 again after a failed one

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
    void onTick() override { reportProgress(); }
    int onAttemptEnded(End end) override;
    void onOutcome() override { file.close(); }
    bool moveToOtherAddress() override;
    QString describe() const override;

    void judge(const QByteArray& answerBody);
    void reportProgress();
    void report(qint64 bytes);

    const QString uploadUrl;  // the common one
    bool usesCdn;
    const QString filePath;
    const Part part;
    HTTP_METHOD method = PUT;
    Headers headers;
    QFile file;
    std::unique_ptr<FileStamp> stamp;  // of the file as it was opened
    qint64 sent = 0;                   // body bytes that the connection has taken in this attempt
    qint64 reported = 0;
    QByteArray answerText;  // what has come behind the answer's head
};
