#pragma once
// What drives of the PDS API have in common: the personal one (net/pds/cloudpdsnet.h) and the mounted one
// (net/mount/cloudmountpdsnet.h). What differs is asked by the virtual functions below.
#include "base/api.h"
#include "net/pds/cloudnetpdsbase.h"

class CLOUD_API PdsDriveNet : public CloudNetPDSBase {
public:
    qint64 remoteCreateFile() { return 0; }  // does nothing: hosts call it

    // ---- uploads (pdsdrivenet_upload.cpp) ----
    qint64 getUploadFilePDSUrl(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&) override;
    qint64 getUploadUrl(CloudNetUploadPDSResponse&, QString& uploadUrl, QString localPath, qint64 size,
                        const QVector<int>& parts, const int& businessType, const Params&) override;
    qint64 getUploadUrl(CloudNetUploadPDSResponse&, QString& uploadUrl, QString localPath, qint64 size,
                        const int& businessType, const Params&) override;
    using CloudNetPDSBase::uploadComplete;
    qint64 uploadComplete(CloudNetUploadPDSResponse&, int businessType) override;
    qint64 getUploadedParts(const CloudNetUploadPDSResponse&, QVector<SliceUploadInfo>& parts) override;

    // ---- files and folders (pdsdrivenet_files.cpp) ----
    qint64 getDownloadFilePDSUrl(const CloudNetDownloadRequestPDSParam&, CloudNetDownloadPDSResponse&) override;
    qint64 batchGetDownloadUrl(const CloudContentReqBase&, FileList& nodes, QString& nextCursor) override;
    // The same, with what is left told apart from the result.
    qint64 batchGetDownloadUrl(const CloudContentReqBase&, FileList& nodes, QString& nextCursor, bool& isLastPage);
    qint64 EnterRecycleBin(QString& unused);  // whether the bin can be listed
    qint64 createCatalog(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&, bool refuseRename) override;
    qint64 createVideoCaptureCatalog(QString& fileId) override;

    // ---- web pages that open signed in (net/signin.h, pdsdrivenet_signin.cpp) ----
    qint64 getTempTicket(QString& passId, QString& ticket);  // works once
    qint64 webLoginUrlEx(QString& link);                     // ends in "&redirectUrl=", for the caller to go on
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

    // ---- requests of the pages (pdsdrivenet_pages.cpp): 0 when the service has answered, whatever it says;
    // the page reads the answer ----
    qint64 getFileVerInfo(const QString& fileId, const QString&, QString& answer) override;
    qint64 createAsyncTaks(const H5TransferContentsPDSParam&, QString& answer) override;
    qint64 getVideoDataInformation(const H5VideoDataParam&, QString& answer) override;
    qint64 getIndividualContent(const IndividualContent&, QString& answer) override;

protected:
    struct HashKind {
        QCryptographicHash::Algorithm algorithm;
        QString name;  // as the service knows it
    };

    explicit PdsDriveNet(const QString& account) : CloudNetPDSBase(account) {}

    // ---- what the drive's spaces do in their own way ----
    virtual bool hasSafeBox() const { return true; }  // else a session that the client has means nothing
    virtual bool maySend(const CloudNetUploadRequestPDSParam&) const { return true; }
    virtual const Request& creation(int businessType) const;
    virtual const Request& partUrls(int businessType) const;
    virtual HashKind hashFor(const CloudNetUploadRequestPDSParam&) { return routeHash(); }
    virtual HashKind hashForParts(int, const Params&) const { return routeHash(); }
    // Where the new file goes, and what becomes of a name that is taken.
    virtual void describePlace(const CloudNetUploadRequestPDSParam&, QJsonObject& body) const = 0;
    virtual void describeParts(int businessType, const Params&, QJsonObject& body) const = 0;
    virtual bool saysParallel(bool) const { return true; }   // of a new file or folder, which has several parts or not
    virtual void describeDownload(QJsonObject& body) const;  // how long its address is to last
    virtual qint64 askForTimeline(const IndividualContent&, QString& answer) = 0;

    // The timeline of accounts whose drive's pictures have a service of their own.
    static QJsonObject timelineBody(const IndividualContent&, const QString& userId);
    qint64 askAlbum(const QString& albumUrl, const IndividualContent&, QString& answer);
    static const RouterAddr* findRoute(const QVector<RouterAddr>&, const QString& module);

    Call inSafeBox(const Call& call, bool applies = true) const {
        return CloudNetPDSBase::inSafeBox(call, applies && hasSafeBox());
    }

    HashKind routeHash() const { return {hashAlgorithm(), m_hashName}; }
    qint64 startTask(const Request&, Call, QString& taskId);
    // Unless the service would refuse the body anyway.
    qint64 sendGood(const Request&, const Call&, Reply&);
    qint64 sendGood(const Request&, const Call&);

    // More readers of whole answers (see CloudNetPDSBase). What they find is added.
    qint64 parserFileList(QString answer, FileList& nodes, QString& nextCursor, bool& isLastPage);
    qint64 parserUploadedParts(QString answer, QString& code, QVector<SliceUploadInfo>& parts);

private:
    qint64 hashForUpload(const CloudNetUploadRequestPDSParam&, const HashKind&, CloudNetUploadPDSResponse&,
                         QString* md5);
    QJsonObject fileBody(const CloudNetUploadRequestPDSParam&, const HashKind&, const CloudNetUploadPDSResponse&,
                         const QString& md5) const;
    qint64 askForPartUrls(CloudNetUploadPDSResponse&, QString& uploadUrl, const QString& localPath, qint64 size,
                          const QVector<int>* parts, int businessType, const Params&);
};
