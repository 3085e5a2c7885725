#pragma once
// Workers that download the slices of one file without a coordinator: each claims a slice from the queue, has a client
// of the request layer fetch it, and goes on until the queue has none left for it or is over.
//
// A worker is a job for a thread pool, which deletes it. Several share a queue, and may share a client; its owner reads
// the queue, whose mutex guards the records, and keeps it until the last worker has ended. A slice that fails stays with
// its worker and goes on from what has arrived.
#include <QObject>
#include <QRunnable>
#include <QSharedPointer>

#include "base/api.h"
#include "net/filetransfer.h"
#include "transfer/slicequeue.h"

class CloudNetBase;
class CloudNetPDSBase;
class SpeedWatch;

class CLOUD_API SliceDownloadWorker : public QObject, public QRunnable {
public:
    void run() override;

protected:
    explicit SliceDownloadWorker(SliceDownloadQueue* queue) : m_queue(queue) {}

private:
    virtual qint64 request(const QString& url, quint64 begin, quint64 end, QVector<DownloadBufferInfo>& pieces,
                           const net::SliceWriter& writer, const net::TransferProgress& progress) = 0;

    void fetchSlice(int index, SpeedWatch& speeds);
    qint64 fetchRest(int index, const SliceDownloadInfo& slice, SpeedWatch& speeds);
    void noteFailure(int index, qint64 code);
    bool isOver() const;

    SliceDownloadQueue* const m_queue;
    bool m_isFirstAttempt = true;  // which goes to the content-delivery network, where there is one
};

class CLOUD_API SliceDownloadThread : public SliceDownloadWorker {
    Q_OBJECT

public:
    SliceDownloadThread(QSharedPointer<CloudNetBase> net, SliceDownloadQueue* queue);

Q_SIGNALS:
    void mySignal();  // for hosts that connect to it; the queue tells everything

private:
    qint64 request(const QString& url, quint64 begin, quint64 end, QVector<DownloadBufferInfo>& pieces,
                   const net::SliceWriter& writer, const net::TransferProgress& progress) override;
    const QSharedPointer<CloudNetBase> m_net;
};

class CLOUD_API SliceDownloadThreadPDS : public SliceDownloadWorker {
    Q_OBJECT

public:
    SliceDownloadThreadPDS(QSharedPointer<CloudNetPDSBase> net, SliceDownloadQueue* queue);

Q_SIGNALS:
    void mySignal();

private:
    qint64 request(const QString& url, quint64 begin, quint64 end, QVector<DownloadBufferInfo>& pieces,
                   const net::SliceWriter& writer, const net::TransferProgress& progress) override;
    const QSharedPointer<CloudNetPDSBase> m_net;
};
