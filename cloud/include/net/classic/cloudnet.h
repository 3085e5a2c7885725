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
    // 0 while the task runs or when it went well; otherwise why it failed, as a code of this client.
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

    // Captured videos have a folder of their own.
    qint64 createVideoCaptureCatalog(QString& catalogId);
    qint64 uploadCaptureVideo(QString catalogId, const QString& localPath, CloudNetUploadResponse&);

    // Files of one category, a page a call, appended (cloudnet_search.cpp). Until finish the next page
    // follows after endNumber, or from sortValues on.
    qint64 getIndividualContent(const CloudFindContentRequest&, QVector<CloudFile2>& files, qint64& endNumber,
                                bool& finish, bool forceRefresh);
    qint64 getIndividualContentFromIngested(const CloudFindContentRequest&, QVector<CloudFile2>& files,
                                            qint64& endNumber, bool& finish);
    qint64 getIndividualContentByES(const CloudFindContentRequest&, QVector<CloudFile2>& files, QString& sortValues,
                                    bool& finish);

    bool isServiceOpen(qint64& userState);

    // ---- web pages that open signed in (net/signin.h, cloudnet_signin.cpp) ----
    qint64 getTempTicket(QString& passId, QString& ticket);  // works once
    // A token for one other service, named by its source id.
    qint64 queryTempTicket(const QString& sourceId, QString& token) { return queryTempTicketV2(sourceId, token); }
    qint64 queryTempTicketV2(const QString& sourceId, QString& token);
    qint64 queryTempTicketTest(const QString& sourceId, QString& token);  // of the test service
    qint64 rsaPublicKeyBywebLogin(QString nonce, QString& key);
    // Addresses; those of the disk and of shares end in "&redirectUrl=", for the caller to go on.
    qint64 webLoginUrl(QString& address);
    qint64 webLoginUrlEx(QString& address);
    qint64 webLoginAIWebchatUrl(QString& address);
    qint64 webLoginShareUrl(QString& address);

    qint64 docPreviewLoginReport(bool online);       // whether this client is there
    static qint64 vorduna_GetToken(QString& token);  // this computer's, at the partner's service

    // ---- texts for the service (net/signature.h); empty when they can't be encrypted ----
    static QString AesEncrypt(QString text, QByteArray key, QByteArray vector);
    static QString cloudDynamicEncryptPwd(QString text);
    static QString zvbEncryptPwd(QString text);
    static QString cloudDynamicAuthentication(QString text);
};
