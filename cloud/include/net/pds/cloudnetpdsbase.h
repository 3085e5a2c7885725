#pragma once
// The base class of the PDS API's clients. Each client works for one account. The rules for all clients stand in
// net/netclient.h.
//
// Each space offers only some of the virtual operations. All others return Failed without asking the service.
// CloudNetFactory makes the right client for a space.
#include <QMutex>
#include <QSharedPointer>
#include <map>

#include "base/api.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/records/requests.h"
#include "net/businesstype.h"
#include "net/filetransfer.h"
#include "net/netclient.h"
#include "net/pds/records.h"

// A text that several threads may read and set.
class CLOUD_API GuardedText {
public:
    GuardedText& operator=(const QString& next) {
        QMutexLocker lock(&m_mutex);
        m_text = next;
        return *this;
    }
    operator QString() const {
        QMutexLocker lock(&m_mutex);
        return m_text;
    }

private:
    mutable QMutex m_mutex;
    QString m_text;
};

enum RequestType { JsonBody = 0, BinaryBody = 1, NoBody = 2 };

class CLOUD_API CloudNetPDSBase : public NetClient {
public:
    using FilePtr = QSharedPointer<CloudFileBase>;
    using FileList = QVector<FilePtr>;
    using Params = QMap<QString, QString>;

    explicit CloudNetPDSBase(const QString& account);

    void setSessionid(const QString& sessionId) { m_sessionId = sessionId; }  // for the safe box
    void setNetworkOptStatus(bool on) { m_networkOptStatus = on; }
    QString getHashName() const { return m_hashName; }
    // The hash algorithm for uploads to the personal disk, the safe box or the mounted drive. For families and groups,
    // the caller sets CloudNetUploadRequestPDSParam::hashAlgorithm.
    QCryptographicHash::Algorithm hashAlgorithm() const;
    static void deleteNetLoginAccount(const QString& account);

    // ---- operations; each space has only some of them ----
    virtual qint64 getBatchDownloadFileUrls(const FileList&, FileList&, FileList&) { return net::Failed; }
    virtual qint64 uploadBatchCreateFiles(FileList&, FileList&, FileList&) { return net::Failed; }
    virtual qint64 batchUploadComplete(FileList&) { return net::Failed; }
    virtual qint64 getUploadFilePDSUrl(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&);
    virtual qint64 getUploadUrl(CloudNetUploadPDSResponse&, QString& uploadUrl, QString localPath, qint64 size,
                                const QVector<int>& parts, const int& businessType, const Params&);
    virtual qint64 getUploadUrl(CloudNetUploadPDSResponse&, QString& uploadUrl, QString localPath, qint64 size,
                                const int& businessType, const Params&);
    virtual qint64 getDownloadFilePDSUrl(const CloudNetDownloadRequestPDSParam&, CloudNetDownloadPDSResponse&);
    // In spite of its name, batchGetDownloadUrl() lists a folder, one page with each call. The root folder is "/". The
    // result is MorePages until the last page, and then 0. For the next page, the caller puts the returned cursor into
    // the request's range.
    static constexpr qint64 MorePages = 2;
    virtual qint64 batchGetDownloadUrl(const CloudContentReqBase&, FileList&, QString&) { return net::Failed; }
    virtual qint64 uploadComplete(int, const Params&, CloudNetUploadPDSResponse&) { return net::Failed; }
    virtual qint64 uploadComplete(CloudNetUploadPDSResponse&, int) { return net::Failed; }
    virtual qint64 getUploadedParts(const CloudNetUploadPDSResponse&, QVector<SliceUploadInfo>&) { return net::Failed; }
    virtual qint64 batchTrash(const batchTrashData&, QString&) { return net::Failed; }
    virtual qint64 mountBatchTrash(const batchTrashData&, QString&) { return net::Failed; }
    virtual qint64 batchRestore(const batchTrashData&, QString&) { return net::Failed; }
    virtual qint64 mountBatchRestore(const batchTrashData&, QString&) { return net::Failed; }
    virtual qint64 batchDelete(const batchTrashData&, QString&) { return net::Failed; }
    virtual qint64 mountBatchDelete(const batchTrashData&, QString&) { return net::Failed; }
    virtual qint64 recyclebinClear(const batchTrashData&, QString&) { return net::Failed; }
    virtual qint64 mountRecyclebinClear(const batchTrashData&, QString&) { return net::Failed; }
    virtual qint64 getFileVerInfo(const QString&, const QString&, QString&) { return net::Failed; }
    virtual qint64 getDownloadUrl(const CloudH5DownloadRequest&, QString& url);
    virtual qint64 getIndividualContent(const IndividualContent&, QString&) { return net::Failed; }
    virtual qint64 createAsyncTaks(const H5TransferContentsPDSParam&, QString&) { return net::Failed; }
    virtual qint64 getVideoDataInformation(const H5VideoDataParam&, QString&) { return net::Failed; }
    virtual qint64 queryAsyncTask(const InAsyncTaskPDSParam&, OutAsyncTaskPDSParam&);
    virtual qint64 mountFileGetTask(const InAsyncTaskPDSParam&, OutAsyncTaskPDSParam&) { return net::Failed; }
    virtual qint64 batchMove(const H5MoveContentsParam&, QString&) { return net::Failed; }
    virtual qint64 mountBatchMove(const batchTrashData&, QString&, OutAsyncTaskPDSParam&) { return net::Failed; }
    virtual qint64 createVideoCaptureCatalog(QString&) { return net::Failed; }
    virtual qint64 createCatalog(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&, bool refuseRename);
    virtual qint64 getContentHashAlgorithm(const QString&, QString&) { return net::Failed; }

    // Makes an earlier revision of a file the current one.
    qint64 mgtFileVer(const QString& fileId, const QString& revisionId);

    // ---- the account; functions that return a bool return true on failure ----
    // Asks for the account's routes, one for each module, such as "personal" or "group". The library calls this after
    // each login and keeps the routes with the account, where clients find them.
    bool getRoutePolicy(const QString& account, QVector<RouterAddr>& routes, QString& routeListJson);
    bool getUserStatus(const QString& phoneNumber, QString& userDomainId, int& cutoverStatus, int& belongsPlatform,
                       int& userAssetFlag);
    qint64 logout();
    // Asks for the disk's size and free space, and stores them in AccountManager if this is the current account.
    qint64 getPersonalDisk(const QString& account, const QString& userDomainId);
    int getGetAImouseStatus(const QString& account, const QString& userDomainId, int& status);
    qint64 getStatsDirTotalSize(const QString& fileId, qint64& totalSize, int* fileCount, int* dirCount);

    // ---- requests that the host's pages write themselves (net/pagerelay.h) ----
    // passthrough() also keeps two facts from the answers: the session after a login to the safe box (in
    // m_strAppSessionId), and the current user's VIP level (in AccountManager).
    qint64 passthrough(const QString& url, const QString& request, QString& answer, bool xmlToJson, bool base64Body);
    qint64 albumpassthrough(const QString& url, const QString& request, QString& answer, bool xmlToJson,
                            bool base64Body);
    static qint64 passthroughNotLogin(const QString& url, const QString& request, QString& answer, bool xmlToJson,
                                      bool base64Body);
    static GuardedText m_strAppSessionId;

    // ---- transfer a file or a range of it (net/filetransfer.h) ----
    qint64 uploadEx(const QString& path, CloudNetUploadFilePDSRequest&, const net::TransferProgress&,
                    bool checkLocalFile);
    qint64 multipartUpload(const QString& path, CloudNetUploadFilePDSRequest&, SliceUploadInfo&,
                           const net::TransferProgress&, bool checkLocalFile);
    qint64 downloadEx(const QString& url, quint64 offset, QIODevice& output, const net::TransferProgress&,
                      bool checkLocalFile, const QString& localPath);
    qint64 slicedownload(const QString& url, quint64 begin, quint64 end, QVector<DownloadBufferInfo>& buffers,
                         const net::SliceWriter&, const net::TransferProgress&);

    // ---- before an upload ----
    // Hashes the first fileSize bytes of a file, by SHA-256 unless algorithm is Sha1, and divides them into parts.
    // - response.sliceQueue, which must not be null, receives the parts. Each part but the first also has the hash's
    //   state at its start (hashCtx), because the service wants it. An empty file has no parts.
    // - response.m_strContentHash receives the hash of all bytes, in upper case.
    // Returns 0, net::StopRequested, or net::Failed if the file can't be read, is too short or changes meanwhile.
    static qint64 makeUploadSlice(const QString& filePath, qint64 fileSize, CloudNetUploadPDSResponse& response,
                                  QCryptographicHash::Algorithm algorithm, const std::function<bool()>& stop,
                                  const std::function<void(int)>& progress, QString* md5 = nullptr);
    // Waits for a permit to hash a file, as only a few are hashed at a time (net/uploadhashpermits.h). Returns 0, or
    // net::StopRequested if stop() returns true.
    // If bypassed isn't null, a file of up to 600 MiB never waits: if no permit is free, *bypassed becomes true and the
    // result is 0. Then the caller may hash the file without a permit.
    static qint64 acquireUploadHashPermit(const QString& filePath, const std::function<bool()>& stop, bool* bypassed);
    static void releaseUploadHashPermit(const QString& filePath);  // no effect without a permit

    // ---- headers ----
    void fillHttpHeadPDS(Headers&, RequestType, bool withAuthorization);
    void fillDownloadHttpHeadEx(Headers&, quint64 start, RequestType, bool withAuthorization);
    // Adds headers that sign a request with the client's secret. Such a request carries no login. The secret itself
    // isn't sent.
    static void fillConfigCenterNetHttpHead(Headers&);

    // These two functions read a folder or a file from its entry in a listing.
    static FilePtr parserGetDiskFolderInfo(const QJsonObject& item);
    static FilePtr parserGetDiskFileInfo(const QJsonObject& item);

    static QString makeCGUID128();
    static void getFileModifyTime(QString path, QDateTime& time);
    static void getFileCreateTime(QString path, QDateTime& time);
    static void DateTimeConvertsToUTC(QDateTime time, QString& text);

    // Adds the header lines of an HTTP answer to out. Their names become lower case.
    static void HeadStrToMap(const QString& headText, std::map<QString, QString>& out);

protected:
    Headers standardHeaders(const Request&) override;
    net::Endpoint endpoint(const Request&) const override;  // this space's route, else m_baseUrl
    void onRoute(const RouterAddr&) override;
    void fillpartDownloadHttpHead(Headers&, quint64 begin, quint64 end, RequestType, bool withAuthorization);
    void fillHttpHeadMountPDS(Headers&, RequestType, bool withAuthorization) const;

    // Sends a request for a page of the host. The page reads the answer itself, so the result is 0 for a refusal, too.
    qint64 askForPage(const Request&, const Call&, QString& answer);
    static Call copyCall(const H5TransferContentsPDSParam&);  // the request to copy files

    // These functions read a whole answer, for derived classes that don't use send(). They return 0, the service's
    // code, or Failed for an answer that can't be used. They also call checkError(), which ends the login if the
    // service no longer accepts it.
    qint64 parserData(QString answer, QString& code);
    qint64 parserSubResponseList(QString answer, QJsonArray& responses, QString& code);
    qint64 parserUploadFilePDSRequest(QString answer, CloudNetUploadPDSResponse& response);
    qint64 parserUploadUrlResponse(QString answer, CloudNetUploadPDSResponse& response);
    // Returns Unusable if the answer is empty or has no address.
    qint64 parserDownloadbyUrlPDSResponse(QString answer, QString& url, QString& unused, qint64& size,
                                          QString& contentHash, QString& hashAlgorithm, bool ofRevision);
    static QString pickThumbnailUrl(const QJsonArray& styles);

    // Adds the safe box's session to the call's headers, if the client has one.
    Call inSafeBox(Call call, bool applies = true) const;
    // After setNetworkOptStatus(true), adds a header that asks for addresses of the content delivery network, too.
    Call withUrlType(Call call) const;

    QString m_httpUrl, m_httpsUrl;  // the two addresses of this space's route
    QString m_hashName;
    QString m_businessHashName;  // the hash algorithm of the last upload to a family or group
    QString m_sessionId;
    bool m_networkOptStatus = false;

private:
    qint64 relay(const Request&, net::PageRelay&, QString& answer, bool forAlbum);
    void addPageHeaders(net::PageRelay&, bool forAlbum) const;
    QString uploadAddress(const QString& url, const QString& cdnUrl, bool cdnUsable) const;
};

// Asks whether a name exists in a folder. For callers without a client: they give the account's token and the service's
// address.
CLOUD_API qint64 syncCheckExits(const QString& account, const QString& token, QString parentFileId, QString fileName,
                                const QString& baseUrl, bool& exists, QString* fileType, QString* fileId);
