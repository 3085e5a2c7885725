#pragma once
// Sends one byte range of a local file, or a whole file, to an upload address as one PUT or POST.
//
// finished() means that the server confirmed the request after every byte of the range had been sent. With a CDN
// address the upload begins there and moves to the common one at the first failure of the network.
//
// Belongs to its user, who keeps it on one thread with a running event loop and deletes it after the outcome.
#include "transfer/socketexchange.h"

class FileUploader : public SocketExchange {
    Q_OBJECT

public:
    enum HTTP_METHOD { POST = 0, PUT = 1 };

    // The range start..end, both included.
    FileUploader(const QString& uploadUrl, const QString& cdnUrl, const QString& filePath, qint64 start, qint64 end,
                 StopTest stopTest, QObject* parent = nullptr);
    FileUploader(const QString& uploadUrl, const QString& filePath, qint64 start, qint64 end, StopTest stopTest,
                 QObject* parent = nullptr);
    // The whole file of that size.
    FileUploader(const QString& uploadUrl, const QString& cdnUrl, const QString& filePath, qint64 size,
                 StopTest stopTest, QObject* parent = nullptr);
    FileUploader(const QString& uploadUrl, const QString& filePath, qint64 size, StopTest stopTest,
                 QObject* parent = nullptr);
    ~FileUploader() override;

    void startUpload();  // PUT without further headers
    void startUpload(HTTP_METHOD method, const QMap<QString, QString>& headers);
    void stopUpload();  // the outcome is StopRequested

signals:
    void bytesWritten(qlonglong bytes);  // of the body sent in the current attempt; 0 again after a failed one
};
