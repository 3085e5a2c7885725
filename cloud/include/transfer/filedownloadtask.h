#pragma once
// Downloads one slice: a job for a pool thread.
//
// The slice's record stays its owner's and outlives the task, which keeps in it how far the slice is and how it ended.
// The task reads it before it begins, and changes it only with the mutex held.
#include <QMutex>
#include <QObject>
#include <QRunnable>
#include <functional>

#include "base/api.h"
#include "base/records/sliceinfo.h"

class CLOUD_API FileDownloadTask : public QObject, public QRunnable {
    Q_OBJECT

public:
    // No mutex: nobody looks at the record before the end. onTerminated gets a TransferResult::Code; without it the
    // signal says the same.
    FileDownloadTask(const QString& filePath, SliceDownloadInfo& slice, QMutex* mutex, std::function<bool()> stopTest,
                     std::function<void(int)> onTerminated);

    // See FileDownloader::setLengthTest().
    void setLengthTest(std::function<bool(qint64 length)> test) { lengthTest = std::move(test); }

    void run() override;  // blocks until the slice is on the disk or has failed

    qint64 responseTotalSize() const { return remoteSize; }  // of the whole remote file; -1 while unknown

public Q_SLOTS:
    void onBytesRecieved(qlonglong bytes);

Q_SIGNALS:
    void terminated(int error);

private:
    const QString filePath;
    SliceDownloadInfo& slice;
    QMutex* const mutex;
    const std::function<bool()> stopTest;
    const std::function<void(int)> onTerminated;
    std::function<bool(qint64)> lengthTest;
    qint64 remoteSize = -1;
};
