#pragma once
// The safe box on the classic API: the part of an account's disk that has a password of its own.
//
// The service opens it for a session, which the host's page gets for the password and hands over with
// setSafeBoxSession(). From then on all clients of the account send the session, also those that exist
// already, until the service refuses it; the login isn't touched by that. In this space nothing can be moved,
// renamed or deleted by the classic API.
#include "base/api.h"
#include "net/spaces/spaceframe.h"

class CLOUD_API CloudSafeBoxNet : public SpaceNet {
public:
    explicit CloudSafeBoxNet(const QString& account);

    // 0: kept. 1: the account has no login, or no classic client of it has logged in so far. The time is
    // "yyyy-MM-dd hh:mm:ss"; it and the number are only kept.
    static int setSafeBoxSession(const QString& account, const QString& sessionId, const QString& time, qint64 number);
    // The password as the service takes it: encrypted, then "::", then the encrypted key. Empty when it can't
    // be encrypted. Without a public key of the caller's the configured one is used.
    static QString encryptedPassword(const QString& password, int type, QString publicKey);
    // What the service says about the account's SIM card.
    int isSupportSim(const QString& account);

    qint64 getUploadFileUrl(const CloudNetUploadRequestParam&, CloudNetUploadResponse&, const HashProgress&,
                            const QString& businessRootSid) override;
    qint64 getDownloadFileUrl(const CloudNetDownloadRequestParam&, QString& url, QString& cdnUrl,
                              const QString& businessRootSid) override;
    qint64 getSyncUploadTaskInfo(const QSharedPointer<CloudFile>&, QSharedPointer<CloudNetUploadInfo>&) override;
    qint64 createCatalog(const opCloudContentReq&, QSharedPointer<CloudFolder>&) override;
    qint64 getDisk(const CloudContentReqBase&, FileList&, int* total) override;
    qint64 queryAsyncTask(const QString& taskId, AsyncTaskInfo&, QString baseAddress) override;
    qint64 getFileVerInfo(const QString& contentId, const QString& path, QVector<CloudFile>& versions) override;

protected:
    Headers standardHeaders(const Request& type) override;
};
