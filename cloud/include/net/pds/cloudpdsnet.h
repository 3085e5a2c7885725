#pragma once
// The personal drive on the PDS API; the safe box too, once it has a session. Uploads to shared spaces go
// through it as well, by the account's "group" route.
#include "base/api.h"
#include "net/pds/cloudnetpdsbase.h"

class CLOUD_API CloudPDSNet : public CloudNetPDSBase {
public:
    explicit CloudPDSNet(const QString& account);

    // Routes of the account by module name, letter case aside: map entries "https" and "http".
    bool getRountAddr(const QString& module, QMap<QString, QString>& addresses) const;

    qint64 remoteCreateFile() { return 0; }  // does nothing: hosts call it

    // ---- uploads (cloudpdsnet_upload.cpp) ----
    qint64 uploadBatchCreateFiles(FileList& files, FileList& created, FileList& failed) override;
    qint64 batchUploadComplete(FileList& files) override;
    qint64 getUploadFilePDSUrl(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&) override;
    qint64 getUploadUrl(CloudNetUploadPDSResponse&, QString& uploadUrl, QString localPath, qint64 size,
                        const QVector<int>& parts, const int& businessType, const Params&) override;
    qint64 getUploadUrl(CloudNetUploadPDSResponse&, QString& uploadUrl, QString localPath, qint64 size,
                        const int& businessType, const Params&) override;
    qint64 uploadComplete(int businessType, const Params&, CloudNetUploadPDSResponse&) override;
    qint64 uploadComplete(CloudNetUploadPDSResponse&, int businessType) override;
    qint64 getUploadedParts(const CloudNetUploadPDSResponse&, QVector<SliceUploadInfo>& parts) override;

    // ---- files and folders (cloudpdsnet_files.cpp) ----
    qint64 getBatchDownloadFileUrls(const FileList& files, FileList& found, FileList& failed) override;
    qint64 getDownloadFilePDSUrl(const CloudNetDownloadRequestPDSParam&,
                                 CloudNetDownloadPDSResponse&) override;
    qint64 batchGetDownloadUrl(const CloudContentReqBase&, FileList& nodes, QString& nextCursor) override;
    // The same, with what is left told apart from the result.
    qint64 batchGetDownloadUrl(const CloudContentReqBase&, FileList& nodes, QString& nextCursor,
                               bool& isLastPage);
    qint64 batchTrash(const batchTrashData&, QString& taskId) override;
    qint64 batchRestore(const batchTrashData&, QString& taskId) override;
    qint64 batchDelete(const batchTrashData&, QString& taskId) override;
    qint64 recyclebinClear(const batchTrashData&, QString& taskId) override;
    qint64 batchMove(const H5MoveContentsParam&, QString& taskId) override;
    qint64 EnterRecycleBin(QString& unused);  // whether the bin can be listed
    qint64 createCatalog(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&,
                         bool refuseRename) override;
    qint64 createVideoCaptureCatalog(QString& fileId) override;
    qint64 checkExits(QString parentFileId, QString fileName, const QString& host, bool& exist,
                      QString* fileType, QString* fileId);

    // ---- web pages that open signed in (net/signin.h, cloudpdsnet_signin.cpp) ----
    qint64 getTempTicket(QString& passId, QString& ticket);  // works once
    // A token for one other service, named by its source id.
    qint64 queryTempTicket(const QString& sourceId, QString& token);
    qint64 queryTempTicketV2(const QString& sourceId, QString& token);
    qint64 webLoginUrlEx(QString& link);  // ends in "&redirectUrl=", for the caller to go on
    // Its steps.
    qint64 rsaPublicKeyBywebLogin(QString nonce, QString& publicKey);
    QString makeCmsSign(QString nonce);
    qint64 parserRsaPublicKey(const QString& answer, QString& publicKey);
    QString getwebLoginBody(QString passId, QString ticket);
    QString getwebLoginRequestEx(QString message, QString key, QString publicKey);

    // Whether this client is there; to the account's own address for it, where it has one.
    qint64 docPreviewLoginReport(bool online, QString baseUrl);
    static QString cloudDynamicAuthentication(const QString& text);
    static QString cloudDynamicEncryptPwd(const QString& text);  // empty when it can't be encrypted

    // ---- requests of the pages (cloudpdsnet_pages.cpp): 0 when the service has answered, whatever it says;
    // the page reads the answer ----
    qint64 getFileVerInfo(const QString& fileId, const QString&, QString& answer) override;
    qint64 createAsyncTaks(const H5TransferContentsPDSParam&, QString& answer) override;
    qint64 getVideoDataInformation(const H5VideoDataParam&, QString& answer) override;
    qint64 getIndividualContent(const IndividualContent&, QString& answer) override;

protected:
    // More readers of whole answers (see CloudNetPDSBase). What they find is added.
    qint64 parserFileList(QString answer, FileList& nodes, QString& nextCursor, bool& isLastPage);
    qint64 parserUploadedParts(QString answer, QString& code, QVector<SliceUploadInfo>& parts);
    net::Endpoint endpoint(const Request&) const override;

private:
    struct HashKind;
    HashKind routeHash() const;
    static HashKind sharedHash(const QString& name);  // families and groups name their own
    qint64 hashForUpload(const CloudNetUploadRequestPDSParam&, const HashKind&, CloudNetUploadPDSResponse&,
                         QString* md5);
    QJsonObject fileBody(const CloudNetUploadRequestPDSParam&, const HashKind&,
                         const CloudNetUploadPDSResponse&, const QString& md5) const;
    // False when the local file can't be sent.
    bool describeForBatch(CloudFile&, const HashKind&, bool keepsName, QJsonObject& body,
                          struct CreatedUpload&) const;
    qint64 askForPartUrls(CloudNetUploadPDSResponse&, QString& uploadUrl, const QString& localPath,
                          qint64 size, const QVector<int>* parts, int businessType, const Params&);
    net::Endpoint groupRoute() const;
    void addUserRegion(QJsonObject& body) const;
    Call inBatch(Call call) const;
    qint64 startTask(const Request&, Call, QString& taskId);
    qint64 sendGood(const Request&, const Call&);  // unless the service would refuse the body anyway

    QString m_albumUrl;
};
