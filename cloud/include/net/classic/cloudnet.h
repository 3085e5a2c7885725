#pragma once
// The personal disk on the classic API.
#include "base/api.h"
#include "net/classic/cloudnetbase.h"

class CLOUD_API CloudNet : public CloudNetBase {
public:
    explicit CloudNet(const QString& account);

    QString& getUrl() { return m_baseUrl; }
    void getUserData(AccountLogin::AccountData& out) const { out = m_accountData; }

    qint64 getUploadFileUrl(const CloudNetUploadRequestParam&, CloudNetUploadResponse&, const HashProgress&,
                            const QString& businessRootSid) override;
    qint64 getDownloadFileUrl(const CloudNetDownloadRequestParam&, QString& url, QString& cdnUrl,
                              const QString& businessRootSid) override;
    qint64 getSyncUploadTaskInfo(const QSharedPointer<CloudFile>&, QSharedPointer<CloudNetUploadInfo>&) override;
    qint64 createCatalog(const opCloudContentReq&, QSharedPointer<CloudFolder>&) override;
    qint64 getDiskInfo(CloudDiskInfo&) override;
    qint64 getDisk(const CloudContentReqBase&, FileList&, int* total) override;
    // Returns 0 while the task runs and after it has succeeded, else the reason why the task or this request failed.
    qint64 queryAsyncTask(const QString& taskId, AsyncTaskInfo&, QString baseAddress) override;
    qint64 createAsyncTaks(const opCloudContentReq&, QString& taskId) override;
    qint64 getFileVerInfo(const QString& contentId, const QString& path, QVector<CloudFile>& versions) override;

    qint64 qryUploadTaskInfo(QVector<CloudNetUploadInfo>& tasks);
    qint64 delUploadtask(const QString& taskId);

    qint64 createDir(const QString& name, const QString& parentId, QSharedPointer<CloudFolder>&);
    qint64 renameDir(const QString& catalogId, const QString& newName);
    qint64 deleteDir(const QString& catalogId);
    using CloudNetBase::deleteContent;
    qint64 deleteContent(const QStringList& catalogIds, const QStringList& contentIds);
    qint64 renameContent(const QString& contentId, const QString& newName);
    qint64 move(const QStringList& catalogIds, const QStringList& contentIds, const QString& targetCatalogId);
    qint64 getContentInfo(const QString& contentId, QSharedPointer<CloudFile>& file);

    // Videos that the host has captured are uploaded to a folder of their own.
    qint64 createVideoCaptureCatalog(QString& catalogId);
    qint64 uploadCaptureVideo(QString catalogId, const QString& localPath, CloudNetUploadResponse&);

    // Find files of one category, such as pictures, by three interfaces of the service. Each call appends one page to
    // files. If finish is false, request the next page: with startNumber = endNumber + 1, or for
    // getIndividualContentByES() with the new sortValues.
    qint64 getIndividualContent(const CloudFindContentRequest&, QVector<CloudFile2>& files, qint64& endNumber,
                                bool& finish, bool forceRefresh);
    qint64 getIndividualContentFromIngested(const CloudFindContentRequest&, QVector<CloudFile2>& files,
                                            qint64& endNumber, bool& finish);
    qint64 getIndividualContentByES(const CloudFindContentRequest&, QVector<CloudFile2>& files, QString& sortValues,
                                    bool& finish);

    bool isServiceOpen(qint64& userState);

    // ---- opening web pages with the user signed in (net/signin.h, cloudnet_signin.cpp) ----
    qint64 getTempTicket(QString& passId, QString& ticket);  // the ticket works only once
    // Get a token that logs the user in at another service. sourceId names that service.
    qint64 queryTempTicket(const QString& sourceId, QString& token) { return queryTempTicketV2(sourceId, token); }
    qint64 queryTempTicketV2(const QString& sourceId, QString& token);
    qint64 queryTempTicketTest(const QString& sourceId, QString& token);  // the same at the test service
    qint64 rsaPublicKeyBywebLogin(QString nonce, QString& key);
    // Get an address that signs the user in and opens a web page. It ends in "&redirectUrl=": the caller appends the
    // page's address. Only the address from webLoginAIWebchatUrl() is complete.
    qint64 webLoginUrl(QString& address);
    qint64 webLoginUrlEx(QString& address);
    qint64 webLoginAIWebchatUrl(QString& address);
    qint64 webLoginShareUrl(QString& address);

    qint64 docPreviewLoginReport(bool online);  // tells the service whether this client is running
    // Gets a token for this computer from a partner's service (NetConfigValues::partnerUrl).
    static qint64 vorduna_GetToken(QString& token);

    // ---- encrypt or hash a text for the service (net/signature.h); return an empty text if that fails ----
    static QString AesEncrypt(QString text, QByteArray key, QByteArray vector);
    static QString cloudDynamicEncryptPwd(QString text);
    static QString zvbEncryptPwd(QString text);
    static QString cloudDynamicAuthentication(QString text);
};
