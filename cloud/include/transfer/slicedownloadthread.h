#pragma once
// Workers that download the slices of one file, without a SliceCoordinator. Each worker takes a slice from the queue,
// downloads it with a client of the `net` room, and repeats this until the queue gives out no further slice.
//
// A worker is a job for a thread pool, which deletes it. Several workers share one queue and may share a client. The
// caller must keep the queue until the last worker has ended, and hold the queue's mutex to read its records.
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
    // True once a request has failed before any byte arrived. Until then, the CDN address is tried first.
    bool m_hasFailed = false;
};

class CLOUD_API SliceDownloadThread : public SliceDownloadWorker {
    Q_OBJECT

public:
    SliceDownloadThread(QSharedPointer<CloudNetBase> net, SliceDownloadQueue* queue);

Q_SIGNALS:
    void mySignal();  // never sent; it exists for hosts that connect to it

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
