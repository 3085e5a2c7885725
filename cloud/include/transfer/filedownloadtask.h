#pragma once
// FileDownloadTask downloads one slice.
//
// The slice's record belongs to the caller and must outlive the task. The task writes the progress and the result into
// it, and holds the mutex while it does so.
#include <QMutex>
#include <QObject>
#include <QRunnable>
#include <functional>

#include "base/api.h"
#include "base/records/sliceinfo.h"

class CLOUD_API FileDownloadTask : public QObject, public QRunnable {
    Q_OBJECT

public:
    // The mutex may be null if nobody reads the record before the task has ended. onTerminated gets a
    // TransferResult::Code. Without this function, the signal terminated() is sent instead.
    FileDownloadTask(const QString& filePath, SliceDownloadInfo& slice, QMutex* mutex, std::function<bool()> stopTest,
                     std::function<void(int)> onTerminated);

    // Sets a test for the remote file's length (-1: unknown). If it returns false, the task ends with SizeMismatch.
    void setLengthTest(std::function<bool(qint64 length)> test) { m_lengthTest = std::move(test); }

    void run() override;  // returns when the slice is in the file or has failed

    qint64 responseTotalSize() const { return m_remoteSize; }  // length of the whole remote file; -1: unknown

public Q_SLOTS:
    void onBytesRecieved(qlonglong bytes);

Q_SIGNALS:
    void terminated(int error);

private:
    const QString m_filePath;
    SliceDownloadInfo& m_slice;
    QMutex* const m_mutex;
    const std::function<bool()> m_stopTest;
    const std::function<void(int)> m_onTerminated;
    std::function<bool(qint64)> m_lengthTest;
    qint64 m_remoteSize = -1;
};
