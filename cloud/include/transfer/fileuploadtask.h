#pragma once
// FileUploadTask uploads one part of a file.
//
// The part's record belongs to the caller and must outlive the task. The task writes the progress and the result into
// it, and holds the mutex while it does so.
#include <QMutex>
#include <QObject>
#include <QRunnable>
#include <functional>

#include "base/api.h"
#include "base/records/sliceinfo.h"

class CLOUD_API FileUploadTask : public QObject, public QRunnable {
    Q_OBJECT

public:
    // onFinished gets the record's partIndex and a TransferResult::Code. Without this function, the signal terminated()
    // is sent instead.
    FileUploadTask(const QString& filePath, SliceUploadInfo& part, QMutex* mutex, bool usePut,
                   std::function<bool()> stopTest, std::function<void(int partIndex, int error)> onFinished);

    void run() override;  // returns when the service has confirmed the part, or it has failed
    void setBegunAt(qint64 begunAt) { m_begunAt = begunAt; }        // see FileUploader
    bool hasAddressExpired() const { return m_hasAddressExpired; }  // see FileUploader

public Q_SLOTS:
    void onBytesWritten(qlonglong bytes);

Q_SIGNALS:
    void terminated(int error);
    void bytesWritten(qlonglong bytes);  // bytes sent in the current attempt; 0 again after a failed one

private:
    const QString m_filePath;
    SliceUploadInfo& m_part;
    QMutex* const m_mutex;
    const bool m_usePut;
    const std::function<bool()> m_stopTest;
    const std::function<void(int, int)> m_onFinished;
    qint64 m_begunAt = 0;
    bool m_hasAddressExpired = false;
};
