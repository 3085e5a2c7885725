#pragma once
// A worker that uploads the parts of one file without a coordinator. It takes a part from the queue, sends it, and
// repeats this until the queue gives out no further part. If a part fails, it is sent again from its start.
//
// A worker is a job for a thread pool, which deletes it. Several workers may share one queue. The caller must keep the
// queue until the last worker has ended.
#include <QObject>
#include <QRunnable>
#include <QSharedPointer>

#include "base/api.h"
#include "net/pds/records.h"
#include "transfer/slicequeue.h"

class CloudNetPDSBase;

class CLOUD_API SliceUploadThread : public QObject, public QRunnable {
    Q_OBJECT

public:
    // `net` must be logged in already.
    SliceUploadThread(const QString& localPath, const CloudNetUploadFilePDSRequest& request,
                      QSharedPointer<CloudNetPDSBase> net, SliceUploadQueue* queue);

    void run() override;

Q_SIGNALS:
    void mySignal();  // never sent; it exists for hosts that connect to it

private:
    void sendPart(int index);
    void noteFailure(SliceUploadInfo& part, qint64 code);

    const QString m_localPath;
    CloudNetUploadFilePDSRequest m_request;
    const QSharedPointer<CloudNetPDSBase> m_net;
    SliceUploadQueue* const m_queue;
};
