#pragma once
// An upload by the classic API: the service gives an address and keeps count of what has arrived there; the rest of the
// file follows in one stream.
#include <functional>

#include "disk/uploadrun.h"
#include "net/classic/cloudnetbase.h"

class ClassicUpload : public UploadRun {
public:
    struct Target {
        QSharedPointer<CloudNetBase> client;
        CloudNetUploadRequestParam request;  // where the file goes; what concerns the file itself is filled in here
        // Has the service give up what it keeps for an older upload.
        std::function<void(const QString& taskId)> drop;
        // What the folder has that the file goes to.
        std::function<qint64(QVector<CloudFileBasePtr>& nodes)> list;
    };
    ClassicUpload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file, const Target& target);

private:
    qint64 resume() override;
    qint64 create() override;
    qint64 send() override;
    void forget() override;
    bool saysForgotten(qint64 code) const override;

    bool hasSameContent() override;
    qint64 askForState(QSharedPointer<CloudNetUploadInfo>& state);
    bool isWholeButOpen(const QSharedPointer<CloudNetUploadInfo>& state) const;
    qint64 awaitFile(QSharedPointer<CloudNetUploadInfo>& state);
    qint64 findArrived();
    qint64 ask(CloudNetUploadResponse& response);
    void keepOffer(const QString& digest);
    qint64 findCopy(const QString& digest);
    void keepUpload(const CloudNetUploadResponse& response);
    void finishWithoutTransfer(int stage, const QString& sid);

    const Target m_target;
    QString m_copy;            // at the service, of a request that nobody has heard the answer of
    bool m_isOffered = false;  // by this run, and its row says so
    qint64 m_furthest = 0;     // what the service has ever said to have of the file
};
