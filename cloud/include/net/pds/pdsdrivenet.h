#pragma once
// The common part of two clients of the PDS API: for the personal disk and the safe box (net/pds/cloudpdsnet.h), and
// for the mounted drive (net/mount/cloudmountpdsnet.h). The virtual functions below are the points where they differ.
#include "base/api.h"
#include "net/pds/cloudnetpdsbase.h"

class CLOUD_API PdsDriveNet : public CloudNetPDSBase {
public:
    qint64 remoteCreateFile() { return 0; }  // does nothing, but hosts call it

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
    // If other pages follow, the function above returns MorePages. This one returns 0 and sets isLastPage to false.
    qint64 batchGetDownloadUrl(const CloudContentReqBase&, FileList& nodes, QString& nextCursor, bool& isLastPage);
    qint64 EnterRecycleBin(QString& unused);  // returns 0 if the recycle bin can be listed
    qint64 createCatalog(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&, bool refuseRename) override;
    qint64 createVideoCaptureCatalog(QString& fileId) override;

    // ---- opening web pages with the user signed in (net/signin.h, pdsdrivenet_signin.cpp) ----
    qint64 getTempTicket(QString& passId, QString& ticket);  // the ticket is valid for one sign-in
    qint64 webLoginUrlEx(QString& link);  // link ends in "&redirectUrl=": the caller appends the page's address
    // The single steps of webLoginUrlEx().
    qint64 rsaPublicKeyBywebLogin(QString nonce, QString& publicKey);
    QString makeCmsSign(QString nonce);
    qint64 parserRsaPublicKey(const QString& answer, QString& publicKey);
    QString getwebLoginBody(QString passId, QString ticket);
    QString getwebLoginRequestEx(QString message, QString key, QString publicKey);

    // Tells the service whether this client is online. baseUrl is the account's route for such reports. If it is empty,
    // the setting interactionUrl is used.
    qint64 docPreviewLoginReport(bool online, QString baseUrl);
    static QString cloudDynamicAuthentication(const QString& text);
    static QString cloudDynamicEncryptPwd(const QString& text);  // empty on failure

    // ---- requests for the host's pages (pdsdrivenet_pages.cpp) ----
    // A page reads the service's answer itself, so the result is 0 for a refusal, too.
    qint64 getFileVerInfo(const QString& fileId, const QString&, QString& answer) override;
    qint64 createAsyncTaks(const H5TransferContentsPDSParam&, QString& answer) override;
    qint64 getVideoDataInformation(const H5VideoDataParam&, QString& answer) override;
    qint64 getIndividualContent(const IndividualContent&, QString& answer) override;

protected:
    struct HashKind {
        QCryptographicHash::Algorithm algorithm;
        QString name;  // the service's name for it
    };

    explicit PdsDriveNet(const QString& account) : CloudNetPDSBase(account) {}

    // ---- where the personal disk and the mounted drive differ ----
    virtual bool hasSafeBox() const { return true; }  // false: this class's requests don't carry the safe box's session
    virtual bool maySend(const CloudNetUploadRequestPDSParam&) const { return true; }
    virtual const Request& creation(int businessType) const;
    virtual const Request& partUrls(int businessType) const;
    virtual HashKind hashFor(const CloudNetUploadRequestPDSParam&) { return routeHash(); }
    virtual HashKind hashForParts(int, const Params&) const { return routeHash(); }
    // Adds the new file's folder to the body, and what the service does if the file's name is taken.
    virtual void describePlace(const CloudNetUploadRequestPDSParam&, QJsonObject& body) const = 0;
    virtual void describeParts(int businessType, const Params&, QJsonObject& body) const = 0;
    virtual bool saysParallel(bool /*hasParts*/) const { return true; }  // whether the body has "parallelUpload"
    virtual void describeDownload(QJsonObject& body) const;  // adds how long the download address shall be valid
    virtual qint64 askForTimeline(const IndividualContent&, QString& answer) = 0;

    // The album service has the timeline of pictures. The mounted drive asks it only for accounts whose belongsPlatform
    // is pds::SecondPlatform.
    static QJsonObject timelineBody(const IndividualContent&, const QString& userId);
    qint64 askAlbum(const QString& albumUrl, const IndividualContent&, QString& answer);
    static const RouterAddr* findRoute(const QVector<RouterAddr>&, const QString& module);

    Call inSafeBox(const Call& call, bool applies = true) const {
        return CloudNetPDSBase::inSafeBox(call, applies && hasSafeBox());
    }

    HashKind routeHash() const { return {hashAlgorithm(), m_hashName}; }
    qint64 startTask(const Request&, Call, QString& taskId);
    // Like send(), but sends nothing if "name" in the body is blank: the service wouldn't accept that.
    qint64 sendGood(const Request&, const Call&, Reply&);
    qint64 sendGood(const Request&, const Call&);

    // These functions read an answer from its text. They add the files and folders to nodes, or the parts to `parts`.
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
