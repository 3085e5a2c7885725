#pragma once
// The same for an upload's parts as SliceDownloadThread is for a download's slices. A part that fails is sent again from
// its start.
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
    // The client is logged in.
    SliceUploadThread(const QString& localPath, const CloudNetUploadFilePDSRequest& request,
                      QSharedPointer<CloudNetPDSBase> net, SliceUploadQueue* queue);

    void run() override;

Q_SIGNALS:
    void mySignal();  // for hosts that connect to it; the queue tells everything

private:
    void sendPart(int index);
    void noteFailure(SliceUploadInfo& part, qint64 code);

    const QString m_localPath;
    CloudNetUploadFilePDSRequest m_request;
    const QSharedPointer<CloudNetPDSBase> m_net;
    SliceUploadQueue* const m_queue;
};
