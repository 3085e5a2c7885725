#pragma once
// A client of the classic API for one account and one space. net/netclient.h tells how clients are used.
// CloudNetFactory creates most of them.
//
// The virtual functions are operations. Each space has only some of them. In this class they send nothing and return
// Failed, except queryContentList, which returns Success.
#include <QSharedPointer>
#include <functional>

#include "base/api.h"
#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "base/records/requests.h"
#include "base/records/spaces.h"
#include "net/classic/records.h"
#include "net/filetransfer.h"
#include "net/netclient.h"

class QJsonDocument;
class XmlBody;

enum CloudUploadHeaderEx { NoUploadSource = 0, UploadSource = 1 };
enum XYunSvcTypeHeaderEx { PlainService = 1, ListedService = 2 };

class CLOUD_API CloudNetBase : public NetClient {
public:
    using FilePtr = QSharedPointer<CloudFileBase>;
    using FileList = QVector<FilePtr>;
    using HashProgress = std::function<void(int percent)>;

    explicit CloudNetBase(const QString& account);

    AccountLogin::AccountData getCurrentUser() const { return m_accountData; }
    QString getHost() const;  // the client's address without "https://"
    static void deleteNetLoginAccount(const QString& account);

    static QString getUUID();  // 32 upper-case hexadecimal digits, new each time
    static qint64 changeErrorCode(const qint64& code);
    static void translateErrCode(const QString& text, qint64& code, bool flag);
    void getFillHttpHead(Headers& headers) const { fillHttpHead(headers, true, NoUploadSource, PlainService); }

    // ---- operations; each space has only some of them ----
    virtual qint64 getUploadFileUrl(const CloudNetUploadRequestParam&, CloudNetUploadResponse&, const HashProgress&,
                                    const QString& businessRootSid);
    virtual qint64 getDownloadFileUrl(const CloudNetDownloadRequestParam&, QString& url, QString& cdnUrl,
                                      const QString& businessRootSid);
    virtual qint64 getSyncUploadTaskInfo(const QSharedPointer<CloudFile>&, QSharedPointer<CloudNetUploadInfo>&);
    virtual qint64 queryList(FileList&, int&, const QString&, const int&, const int&) { return net::Failed; }
    virtual qint64 queryContentList(const CloudContentReqBase&, FileList&, int&, QString*) { return net::Success; }
    virtual qint64 createCatalog(const opCloudContentReq&, QSharedPointer<CloudFolder>&) { return net::Failed; }
    virtual qint64 modifyContent(const opCloudContentReq&, QString&, QString*) { return net::Failed; }
    virtual qint64 deleteContent(const opCloudContentReq&, opCloudContentRes&) { return net::Failed; }
    virtual qint64 moveContent(const opCloudContentReq&, opCloudContentRes&) { return net::Failed; }
    virtual qint64 getContentFromPerson(const opCloudContentReq&, opCloudContentRes&) { return net::Failed; }
    virtual qint64 copyToPerson(const opCloudContentReq&, opCloudContentRes&) { return net::Failed; }
    virtual qint64 copyContents(const opCloudContentReq&, opCloudContentRes&) { return net::Failed; }
    virtual qint64 getDiskInfo(CloudDiskInfo&) { return net::Failed; }
    virtual qint64 queryMember(const CloudContentReqBase&, FileList&, int&) { return net::Failed; }
    virtual qint64 queryDynamicInfo(const CloudContentReqBase&, QVector<QSharedPointer<UserLatestDynamicInfo>>&,
                                    int& total);
    virtual qint64 createUserDynamicInfo(FilePtr) { return net::Failed; }
    // getDisk returns 0 with the last page of a folder, MorePages with each page before it, else an error code.
    static constexpr qint64 MorePages = 2;
    virtual qint64 getDisk(const CloudContentReqBase&, FileList&, int*) { return net::Failed; }
    virtual qint64 getCatalogInfo(const CloudContentReqBase&, QVector<QSharedPointer<CloudFolder>>&);
    virtual qint64 createAsyncTaks(const opCloudContentReq&, QString&) { return net::Failed; }
    virtual qint64 queryAsyncTask(const QString&, AsyncTaskInfo&, QString) { return net::Failed; }
    virtual qint64 getFileVerInfo(const QString&, const QString&, QVector<CloudFile>&) { return net::Failed; }
    virtual qint64 queryCloudDetail(const QString&, const QString&, QMap<QString, QString>&) { return net::Failed; }

    // Makes an earlier version of a file the current one.
    qint64 mgtFileVer(const QString& contentId, const QString& path, const QString& version);
    // Registers the account with the family album. isExist is 1 if it was registered already, and -1 if the answer
    // doesn't tell.
    qint64 cloudFamilyRegister(int& isExist);

    // Asks for the size of the personal disk and stores it in AccountManager if this is the current account. body is
    // the request as a page has written it.
    qint64 getPersonalDisk(const QString& body);

    // Send requests that pages of the host have written (net/pagerelay.h). For the current account, passthrough also
    // looks for the disk's size and the user's VIP level in the answers, and stores them in AccountManager.
    qint64 passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson, bool toBase64);
    qint64 albumpassthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                            bool toBase64);
    static qint64 passthroughNotLogin(const QString& url, const QString& request, QString& response, bool xmlToJson,
                                      bool toBase64);

    // Asks the log service for the user's VIP level. Returns true if the request failed or the answer has no code.
    bool queryCalendarVIP(int& vip);

    // Transfer a whole file or a range of it by one HTTP request (net/filetransfer.h). These functions change nothing
    // in the client, so several threads may call them at the same time.
    qint64 downloadEx(const QString& url, quint64 begin, quint64 end, QIODevice& device, bool withAuthorization,
                      const net::TransferProgress&, bool checkLocalFile, const QString& localPath);
    qint64 slicedownload(const QString& url, quint64 begin, quint64 end, QVector<DownloadBufferInfo>& pieces,
                         const net::SliceWriter&, const net::TransferProgress&);
    qint64 uploadEx(const QString& localPath, CloudNetUploadFileRequest&, const net::TransferProgress&,
                    bool checkLocalFile);
    void fillpartDownloadHttpHead(Headers&, quint64 begin, quint64 end, bool withAuthorization) const;
    void fillDownloadHttpHeadEx(Headers&, quint64 position, bool withAuthorization) const;
    void fillUploadFileHeadEx(Headers&, const CloudNetUploadFileRequest&, CloudUploadHeaderEx) const;
    qint64 checkFileNet(QString& errorText, QString& host, int& port, int kind);

    // Gets the change time of a local file in whole seconds. If the file doesn't exist, time stays as it was.
    static void getFileModifyTime(const wchar_t* path, QDateTime& time);

protected:
    Headers standardHeaders(const Request& type) override;
    void fillHttpHead(Headers&, bool json, CloudUploadHeaderEx, XYunSvcTypeHeaderEx) const;
    // Sets the headers for the log service, which requires a signature of the request's parameters.
    void fillLogHttpHead(Headers&, Headers& params, bool json, CloudUploadHeaderEx, XYunSvcTypeHeaderEx);

    static bool hasLoggedIn(const QString& account);  // whether a classic client has logged the account in
    static QString makeCGUID128();
    static bool converTime(QString& text);  // converts a date to yyyyMMddHHmmss; false: unknown form
    static void dealQstringList(QStringList& paths);
    static void removeDuplicate(QStringList& ids, QStringList& failed);

    // Sets the headers for CloudNet::getIndividualContentByES().
    void fillSearchByESHttpHeadEx(Headers&) const;

    // Return the digest of a whole file in hexadecimal: MD5 in upper case, SHA-1 in lower case. If the file can't be
    // read, the digest is empty.
    static QString FileMd5(const QString& path, const HashProgress& progress,
                           const std::function<bool()>& isStopped = {});
    static QString FileHash(const QString& path);
    // Reads what the service is told about a local file before its upload: size, change time and MD5. Returns 0,
    // LocalFileMissing, LocalFileUnreadable or result::StopRequested.
    static qint64 readFileFacts(const CloudNetUploadRequestParam&, const HashProgress&, CloudNetUploadResponse&,
                                qint64& size);
    // Returns a function for Call::unless() that calls param.mayAsk() before each try, and ends the request if this
    // returns false. The three arguments must live until the request has ended.
    static std::function<bool()> stopOf(const CloudNetUploadRequestParam&, const CloudNetUploadResponse& offer,
                                        const Reply& last);

    // ---- requests that the personal disk and the safe box send in the same XML ----

    // The account's name for request bodies. If the account wasn't logged in when this client was created, its name is
    // looked up now.
    QString ownerName();
    // Writes the elements that describe the local file of an upload. NameWriter writes the file's name: it is
    // XmlBody::name (a CDATA section) for the personal disk, and XmlBody::text for the safe box.
    using NameWriter = XmlBody& (XmlBody::*)(const char* tag, const QString& name);
    void describeFile(XmlBody&, NameWriter, const QString& path, qint64 size, const CloudNetUploadResponse&);
    // Asks for the address of an upload. Checks the login and the folder's id before it hashes the file, which takes
    // long. write() returns the request's body.
    qint64 askXmlUploadUrl(const Request&, const CloudNetUploadRequestParam&, const HashProgress&,
                           CloudNetUploadResponse&, const std::function<QByteArray(qint64 size)>& write);
    static void describeListing(XmlBody&, const CloudContentReqBase&);
    qint64 askXmlListing(const Request&, const XmlBody&, FileList&, int* total);
    qint64 askXmlFolder(const Request&, const char* operation, const opCloudContentReq&, QSharedPointer<CloudFolder>&);
    qint64 askXmlUploadTask(const Request&, const QSharedPointer<CloudFile>&, QSharedPointer<CloudNetUploadInfo>&);

    void redirect(net::PageRelay&, const QString& url, bool asksForDiskSize) const;

    // ---- for hosts that derive a client of their own (cloudnetbase_post.cpp, cloudnetbase_parsers.cpp) ----

    // Post to a complete address. Return 0 if the answer reports success. caller is the operation's name for the log.
    // The last argument receives the answer even if the service refuses the request.
    qint64 cloudNetPost(const QString& url, const QString& body, const QString& caller, QJsonObject* result);
    qint64 cloudNetPost(const QString& url, const QString& body, const QString& caller, QDomElement& root);
    // Returns 0 even if the service refuses the request, so the caller has to look into result.
    qint64 cloudNetPost(const QString& url, const QString& body, const int& unused, QJsonObject& result);
    // Read an answer that the caller has fetched itself. Return 0 if it reports success. If the service has refused the
    // token, the login is ended. body, responseHead and caller are only for the log.
    qint64 parserResponResult(const QString& url, const QString& body, const QString& responseHead,
                              const QString& responseBody, QJsonDocument& document, const QString& caller);
    qint64 parserResponResult(const QString& url, const QString& body, const QString& responseHead,
                              const QString& responseBody, QDomDocument& document, const QString& caller);
    // Returns true if the code means that the login is no longer valid, and then also ends the login.
    bool checkShouldLogin(qint64 code);

    // These functions read a whole answer. They return 0, the service's error code, or Failed if the answer can't be
    // used. parserDownloadbyUrlResponse returns Unusable instead of Failed, but 0 if only the address is missing.
    qint64 parserGetDisk(QString answer, FileList& nodes, qint64& nodeCount, bool& isCompleted) const;
    qint64 parserCreateDirResponse(QString answer, QSharedPointer<CloudFolder>& folder) const;
    static qint64 parserUploadFileRequest(QString answer, CloudNetUploadResponse& response);
    static qint64 parserQryUploadTaskInfo(QString answer, QVector<CloudNetUploadInfo>& tasks, const bool&);
    static qint64 parserDownloadbyUrlResponse(QString answer, QString& url, QString& cdnUrl);
    static qint64 parserUploadFile(QString answer);  // the answer to an upload of a file's bytes
    // These two only return the answer's code, and leave the response unchanged. The second one reads JSON.
    static qint64 parserCompleteUploadRequest(QString answer, CloudNetUploadResponse&);
    static qint64 parserUploadFilePDSRequest(QString answer, CloudNetUploadResponse&);

    // Each of these functions reads one XML element of an answer, such as its root. If a function fails, its output
    // keeps what was already read.
    qint64 parserGetDiskResult(const QDomElement& root, FileList& nodes, qint64& nodeCount, bool& isCompleted) const;
    qint64 parserGetDiskResultSub(const QDomElement& result, FileList& nodes, qint64& nodeCount,
                                  bool& isCompleted) const;
    qint64 parserGetDiskList(const QDomElement& list, FileList& nodes) const;
    // Read a folder or a file in a listing. Return null if its id or its parent's id is missing, or if a file's size is
    // below 0. moved and tombstoned become true if the entry has this mark, else they stay unchanged.
    static FilePtr parserGetDiskCataLogInfo(const QDomElement& entry, bool& moved, bool& tombstoned);
    static FilePtr parserGetDiskContentInfo(const QDomElement& entry, bool& moved, bool& tombstoned);
    qint64 parserCreateDirResult(const QDomElement& root, QSharedPointer<CloudFolder>& folder) const;

    static qint64 parserUploadResult(const QDomElement& root, CloudNetUploadResponse& response);
    static qint64 parserUploadResultSub(const QDomElement& result, CloudNetUploadResponse& response);
    static qint64 parserNewContentIDList(const QDomElement& list, CloudNetUploadResponse& response);
    static qint64 parserNewContent(const QDomElement& content, CloudNetUploadResponse& response);

    // Read upload tasks. The service describes them in two forms, which have different names for the same data. The
    // functions named parserQrySync... read the second form.
    static qint64 parserQryUploadTaskResult(const QDomElement& root, QVector<CloudNetUploadInfo>& tasks);
    static qint64 parserQryUploadTaskArray(const QDomElement& array, QVector<CloudNetUploadInfo>& tasks);
    static qint64 parserQryUploadTaskUploadInfo(const QDomElement& entry, CloudNetUploadInfo& task);
    static qint64 parserQrySyncUploadTaskUploadInfo(const QDomElement& entry, CloudNetUploadInfo& task);
    static qint64 parserQryUploadTaskCtnInfo(const QDomElement& list, CloudNetUploadInfo& task);
    static qint64 parserQryUploadTaskUploadCtnInfo(const QDomElement& content, CloudNetUploadInfo& task);
    static qint64 parserQrySyncUploadTaskUploadCtnInfo(const QDomElement& content, CloudNetUploadInfo& task);

    // A client that a host derives may set these, to send getPersonalDisk() to another address. If both are set, the
    // second one is used.
    QString m_firstAlternative, m_secondAlternative;

private:
    qint64 readRespon(Request::Envelope, const QString& url, const QString& body, const QString& responseHead,
                      const QString& caller, Reply& reply);
};
