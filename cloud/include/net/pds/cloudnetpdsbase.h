#pragma once
// A client of the PDS API for one account and one space (see net/netclient.h for its rules).
//
// The virtual operations are what a space may offer; one that doesn't answers "Failed" without a request.
// Callers hold clients as QSharedPointer<CloudNetPDSBase>, made by CloudNetFactory.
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
        QMutexLocker lock(&mutex);
        text = next;
        return *this;
    }
    operator QString() const {
        QMutexLocker lock(&mutex);
        return text;
    }

private:
    mutable QMutex mutex;
    QString text;
};

enum RequestType { JsonBody = 0, BinaryBody = 1, NoBody = 2 };

class CLOUD_API CloudNetPDSBase : public NetClient {
public:
    using FilePtr = QSharedPointer<CloudFileBase>;
    using FileList = QVector<FilePtr>;
    using Params = QMap<QString, QString>;

    explicit CloudNetPDSBase(const QString& account);

    void setSessionid(const QString& sessionId) { m_sessionId = sessionId; }  // of the safe box
    void setNetworkOptStatus(bool on) { m_networkOptStatus = on; }
    QString getHashName() const { return m_hashName; }
    // What a drive wants of the files that go up to it. Families and groups name their own.
    QCryptographicHash::Algorithm hashAlgorithm() const;
    static void deleteNetLoginAccount(const QString& account);

    // ---- what a space may offer ----
    virtual qint64 getBatchDownloadFileUrls(const FileList&, FileList&, FileList&) { return net::Failed; }
    virtual qint64 uploadBatchCreateFiles(FileList&, FileList&, FileList&) { return net::Failed; }
    virtual qint64 batchUploadComplete(FileList&) { return net::Failed; }
    virtual qint64 getUploadFilePDSUrl(const CloudNetUploadRequestPDSParam&, CloudNetUploadPDSResponse&);
    virtual qint64 getUploadUrl(CloudNetUploadPDSResponse&, QString& uploadUrl, QString localPath, qint64 size,
                                const QVector<int>& parts, const int& businessType, const Params&);
    virtual qint64 getUploadUrl(CloudNetUploadPDSResponse&, QString& uploadUrl, QString localPath, qint64 size,
                                const int& businessType, const Params&);
    virtual qint64 getDownloadFilePDSUrl(const CloudNetDownloadRequestPDSParam&, CloudNetDownloadPDSResponse&);
    // Lists a folder, in spite of its name: one page of its files and folders, without download addresses
    // (getDownloadFilePDSUrl gives them). The root folder is "/". 0: the last page; MorePages: ask again with
    // the cursor in the request's range.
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

    // ---- the account; the bool ones are true on failure ----
    // Asks where the account's spaces are: one address for each module, such as "personal" or "group". Every
    // login has asked already, and clients find the routes with the account.
    bool getRoutePolicy(const QString& account, QVector<RouterAddr>& routes, QString& routeListJson);
    bool getUserStatus(const QString& phoneNumber, QString& userDomainId, int& cutoverStatus, int& belongsPlatform,
                       int& userAssetFlag);
    qint64 logout();
    qint64 getPersonalDisk(const QString& account, const QString& userDomainId);  // stored in AccountManager
    int getGetAImouseStatus(const QString& account, const QString& userDomainId, int& status);
    qint64 getStatsDirTotalSize(const QString& fileId, qint64& totalSize, int* fileCount, int* dirCount);

    // ---- requests that the host's pages write themselves (net/pagerelay.h) ----
    // A login to the safe box leaves its session in m_strAppSessionId, and what an answer tells of the user's
    // level is kept in AccountManager; not when an album page asked.
    qint64 passthrough(const QString& url, const QString& request, QString& answer, bool xmlToJson, bool base64Body);
    qint64 albumpassthrough(const QString& url, const QString& request, QString& answer, bool xmlToJson,
                            bool base64Body);
    static qint64 passthroughNotLogin(const QString& url, const QString& request, QString& answer, bool xmlToJson,
                                      bool base64Body);
    static GuardedText m_strAppSessionId;

    // ---- whole files and ranges (net/filetransfer.h) ----
    qint64 uploadEx(const QString& path, CloudNetUploadFilePDSRequest&, const net::TransferProgress&,
                    bool checkLocalFile);
    qint64 multipartUpload(const QString& path, CloudNetUploadFilePDSRequest&, SliceUploadInfo&,
                           const net::TransferProgress&, bool checkLocalFile);
    qint64 downloadEx(const QString& url, quint64 offset, QIODevice& output, const net::TransferProgress&,
                      bool checkLocalFile, const QString& localPath);
    qint64 slicedownload(const QString& url, quint64 begin, quint64 end, QVector<DownloadBufferInfo>& buffers,
                         const net::SliceWriter&, const net::TransferProgress&);

    // ---- before an upload ----
    // Fills response.sliceQueue, which has to be there, with the parts of the file's first fileSize bytes and
    // the hash that each continues, and the upper-case content hash; SHA-256 unless algorithm is Sha1. 0,
    // net::StopRequested, or net::Failed for a file that can't be read, is shorter or changes; then there are
    // no parts and no new hash. Progress in percent, from 0; an empty file has no part and no more progress.
    static qint64 makeUploadSlice(const QString& filePath, qint64 fileSize, CloudNetUploadPDSResponse& response,
                                  QCryptographicHash::Algorithm algorithm, const std::function<bool()>& stop,
                                  const std::function<void(int)>& progress, QString* md5 = nullptr);
    // Leave to do so (net/uploadhashpermits.h): 0, or net::StopRequested. With bypassed given, a small
    // file that would have to wait sets it and goes on; it has nothing to give back.
    static qint64 acquireUploadHashPermit(const QString& filePath, const std::function<bool()>& stop, bool* bypassed);
    static void releaseUploadHashPermit(const QString& filePath);  // nothing to give back: no effect

    // ---- headers ----
    void fillHttpHeadPDS(Headers&, RequestType, bool withAuthorization);
    void fillDownloadHttpHeadEx(Headers&, quint64 start, RequestType, bool withAuthorization);
    // Signed with the client's key, which isn't in there itself; without a login.
    static void fillConfigCenterNetHttpHead(Headers&);

    // A folder or a file as listings describe it.
    static FilePtr parserGetDiskFolderInfo(const QJsonObject& item);
    static FilePtr parserGetDiskFileInfo(const QJsonObject& item);

    static QString makeCGUID128();
    static void getFileModifyTime(QString path, QDateTime& time);
    static void getFileCreateTime(QString path, QDateTime& time);
    static void DateTimeConvertsToUTC(QDateTime time, QString& text);

    // The lines of an answer's head by their names in lower case; added to out.
    static void HeadStrToMap(const QString& headText, std::map<QString, QString>& out);

protected:
    Headers standardHeaders(const Request&) override;
    net::Endpoint endpoint(const Request&) const override;  // the route of this space
    void onRoute(const RouterAddr&) override;
    void fillpartDownloadHttpHead(Headers&, quint64 begin, quint64 end, RequestType, bool withAuthorization);
    void fillHttpHeadMountPDS(Headers&, RequestType, bool withAuthorization) const;

    // For the host's pages, which read the service's answer themselves.
    qint64 askForPage(const Request&, const Call&, QString& answer);
    static Call copyCall(const H5TransferContentsPDSParam&);  // begins a copy of files of the personal drive

    // Readers of whole answers, for a client that fetches them by other means than send(). 0, the service's
    // code, or Failed for an answer that can't be used; a refused login is dealt with.
    qint64 parserData(QString answer, QString& code);
    qint64 parserSubResponseList(QString answer, QJsonArray& responses, QString& code);
    qint64 parserUploadFilePDSRequest(QString answer, CloudNetUploadPDSResponse& response);
    qint64 parserUploadUrlResponse(QString answer, CloudNetUploadPDSResponse& response);
    // Unusable for an empty answer. The second text is left as it is.
    qint64 parserDownloadbyUrlPDSResponse(QString answer, QString& url, QString& unused, qint64& size,
                                          QString& contentHash, QString& hashAlgorithm, bool ofRevision);
    static QString pickThumbnailUrl(const QJsonArray& styles);

    // Variants of a call's headers.
    Call inSafeBox(Call call, bool applies = true) const;  // with the session, when there is one
    Call withUrlType(Call call) const;                     // when the network option is on

    QString m_httpUrl, m_httpsUrl;  // of this space's route
    QString m_hashName;
    QString m_businessHashName;  // of the last upload to a family or group that was created
    QString m_sessionId;
    bool m_networkOptStatus = false;

private:
    qint64 relay(const Request&, net::PageRelay&, QString& answer, bool forAlbum);
    void addPageHeaders(net::PageRelay&, bool forAlbum) const;
    QString uploadAddress(const QString& url, const QString& cdnUrl, bool cdnUsable) const;
};

// Whether a name exists in a folder, for callers that have only an account's token and an address.
CLOUD_API qint64 syncCheckExits(const QString& account, const QString& token, QString parentFileId, QString fileName,
                                const QString& baseUrl, bool& exists, QString* fileType, QString* fileId);
