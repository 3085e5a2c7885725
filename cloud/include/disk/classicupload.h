#pragma once
// Uploads a file by the classic API, in one request for all bytes. After an interruption, the service tells how many
// have arrived, and the next request sends the rest.
#include <functional>

#include "disk/uploadrun.h"
#include "net/classic/cloudnetbase.h"

class ClassicUpload : public UploadRun {
public:
    struct Target {
        QSharedPointer<CloudNetBase> client;
        CloudNetUploadRequestParam request;  // names the target folder; ClassicUpload adds what concerns the file
        // Tells the service to drop an older upload.
        std::function<void(const QString& taskId)> drop;
        std::function<qint64(QVector<CloudFileBasePtr>& nodes)> list;  // lists the target folder
    };
    ClassicUpload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file, const Target& target);

private:
    qint64 resume() override;
    qint64 create() override;
    qint64 send() override;
    void forget() override;
    bool saysForgotten(qint64 code) const override;

    bool hashAndCompare() override;
    qint64 askForState(QSharedPointer<CloudNetUploadInfo>& state);
    bool isWholeButOpen(const QSharedPointer<CloudNetUploadInfo>& state) const;
    qint64 awaitFile(QSharedPointer<CloudNetUploadInfo>& state);
    qint64 findArrived();
    qint64 findMoved();
    qint64 ask(CloudNetUploadResponse& response);
    void keepOffer(const QString& digest);
    qint64 findCopy(const QString& digest);
    void keepUpload(const CloudNetUploadResponse& response);
    void finishWithoutTransfer(int stage, const QString& sid);

    const Target m_target;
    QString m_copy;             // id of the file that an earlier request has created, though its answer got lost
    bool m_isOffered = false;   // keepOffer() of this run has stored the digest in the row
    bool m_isCut = false;       // the latest transfer has been interrupted after some bytes
    bool m_isCutShort = false;  // the latest transfer has ended early because the file had become shorter
    qint64 m_furthest = 0;      // the most bytes that the service has reported for this upload
};
