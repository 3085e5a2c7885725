#pragma once
// The classic API's client for the safe box.
//
// Most requests need a session. A page of the host sends the safe box's password to the service and gets a session,
// which the host passes to setSafeBoxSession(). From then on, all safe box clients of the account send this session,
// also existing ones. If the service refuses the session, the user stays logged in.
//
// This client can't move, rename or delete anything in the safe box.
#include "base/api.h"
#include "net/spaces/spaceframe.h"

class CLOUD_API CloudSafeBoxNet : public SpaceNet {
public:
    explicit CloudSafeBoxNet(const QString& account);

    // Stores the safe box's session and returns 0. Returns 1 if it can't store the session, because the account isn't
    // logged in and the library can't log it in by itself. Also returns 1 if it has stored the session, but no classic
    // client has logged the account in yet. The library doesn't use time and number.
    static int setSafeBoxSession(const QString& account, const QString& sessionId, const QString& time, qint64 number);
    // Encrypts the safe box's password for the service. Returns "PASSWORD::SECRET": the password is encrypted with a
    // secret from the settings, and this secret with publicKey. If publicKey is empty, that of the settings is used.
    // Returns an empty text if the password can't be encrypted. With a bad public key, nothing follows the "::".
    static QString encryptedPassword(const QString& password, int type, QString publicKey);
    // Asks the service whether it supports the account's SIM card. Returns 0 after an answer that reports success,
    // else an error code.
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
