#pragma once
// Uploads one part of a file: a job for a pool thread. It treats the part's record as FileDownloadTask does a slice's.
#include <QMutex>
#include <QObject>
#include <QRunnable>
#include <functional>

#include "base/api.h"
#include "base/records/sliceinfo.h"

class CLOUD_API FileUploadTask : public QObject, public QRunnable {
    Q_OBJECT

public:
    // onFinished gets the record's partIndex and a TransferResult::Code; without it the signal gives the code.
    FileUploadTask(const QString& filePath, SliceUploadInfo& part, QMutex* mutex, bool usePut,
                   std::function<bool()> stopTest, std::function<void(int partIndex, int error)> onFinished);

    void run() override;  // blocks until the service has confirmed the part, or it has failed

public Q_SLOTS:
    void onBytesWritten(qlonglong bytes);

Q_SIGNALS:
    void terminated(int error);
    void bytesWritten(qlonglong bytes);  // of the current attempt; falls back to 0 when one fails

private:
    const QString filePath;
    SliceUploadInfo& part;
    QMutex* const mutex;
    const bool usePut;
    const std::function<bool()> stopTest;
    const std::function<void(int, int)> onFinished;
};
