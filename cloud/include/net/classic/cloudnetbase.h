#pragma once
// A client of the classic API for one account and one space (see net/netclient.h for its rules).
//
// The virtual operations are what a space may offer; one that doesn't answers "Failed" without a request. The
// disk managers hold clients as QSharedPointer<CloudNetBase>, made by CloudNetFactory.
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
    QString getHost() const;  // the address without its scheme
    static void deleteNetLoginAccount(const QString& account);

    static QString getUUID();  // 32 upper-case hexadecimal digits, new each time
    static qint64 changeErrorCode(const qint64& code);
    static void translateErrCode(const QString& text, qint64& code, bool flag);
    void getFillHttpHead(Headers& headers) const { fillHttpHead(headers, true, NoUploadSource, PlainService); }

    // What a space may offer.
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
    // 0: this page ends the folder; MorePages: ask for the next one.
    static constexpr qint64 MorePages = 2;
    virtual qint64 getDisk(const CloudContentReqBase&, FileList&, int*) { return net::Failed; }
    virtual qint64 getCatalogInfo(const CloudContentReqBase&, QVector<QSharedPointer<CloudFolder>>&);
    virtual qint64 createAsyncTaks(const opCloudContentReq&, QString&) { return net::Failed; }
    virtual qint64 queryAsyncTask(const QString&, AsyncTaskInfo&, QString) { return net::Failed; }
    virtual qint64 getFileVerInfo(const QString&, const QString&, QVector<CloudFile>&) { return net::Failed; }
    virtual qint64 queryCloudDetail(const QString&, const QString&, QMap<QString, QString>&) { return net::Failed; }

    // Makes an earlier version of a file the current one.
    qint64 mgtFileVer(const QString& contentId, const QString& path, const QString& version);
    // Makes the account known to the family album; isExist: 1 when it was already, -1 when that isn't told.
    qint64 cloudFamilyRegister(int& isExist);

    // Size of the personal disk, with the page's own request body; stored in AccountManager.
    qint64 getPersonalDisk(const QString& body);

    // Requests that the host's pages write themselves (net/pagerelay.h). What an answer tells of the disk's
    // size or the user's level is kept in AccountManager, unless it was an album page that asked.
    qint64 passthrough(const QString& url, const QString& request, QString& response, bool xmlToJson, bool toBase64);
    qint64 albumpassthrough(const QString& url, const QString& request, QString& response, bool xmlToJson,
                            bool toBase64);
    static qint64 passthroughNotLogin(const QString& url, const QString& request, QString& response, bool xmlToJson,
                                      bool toBase64);

    // The user's level as the log service knows it. False when it answered, whatever it said.
    bool queryCalendarVIP(int& vip);

    // Whole files and ranges over one HTTP exchange (net/filetransfer.h), without the transfer engine. These
    // only read the client, so several threads may run them on one.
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

    // Of a local file, to the second; unchanged on failure.
    static void getFileModifyTime(const wchar_t* path, QDateTime& time);

protected:
    Headers standardHeaders(const Request& type) override;
    void fillHttpHead(Headers&, bool json, CloudUploadHeaderEx, XYunSvcTypeHeaderEx) const;
    // The same for the log service, which wants the request's parameters signed.
    void fillLogHttpHead(Headers&, Headers& params, bool json, CloudUploadHeaderEx, XYunSvcTypeHeaderEx);

    static bool hasLoggedIn(const QString& account);  // by a classic client
    static QString makeCGUID128();
    static bool converTime(QString& text);  // any date text to yyyyMMddHHmmss
    static void dealQstringList(QStringList& paths);
    static void removeDuplicate(QStringList& ids, QStringList& failed);

    // The header set of the category search.
    void fillSearchByESHttpHeadEx(Headers&) const;

    // Digests of a whole file in hexadecimal: MD5 in upper case, SHA-1 in lower case. Empty when it can't be
    // read.
    static QString FileMd5(const QString& path, const HashProgress& progress,
                           const std::function<bool()>& isStopped = {});
    static QString FileHash(const QString& path);
    // What an upload offers of its local file: size, time and MD5. 0, LocalFileMissing, LocalFileUnreadable
    // or result::StopRequested.
    static qint64 readFileFacts(const CloudNetUploadRequestParam&, const HashProgress&, CloudNetUploadResponse&,
                                qint64& size);
    // Asks the caller before each try of such a request; all three have to outlive it.
    static std::function<bool()> stopOf(const CloudNetUploadRequestParam&, const CloudNetUploadResponse& offer,
                                        const Reply& last);

    // ---- what the personal disk and the safe box ask in the same XML, each with a request of its own ----

    QString ownerName();  // as bodies name the account, also when it has logged in since this client was made
    // The elements that describe the file which an upload offers. Its name is written by the one of the
    // body's functions that the interface is used to.
    using NameWriter = XmlBody& (XmlBody::*)(const char* tag, const QString& name);
    void describeFile(XmlBody&, NameWriter, const QString& path, qint64 size, const CloudNetUploadResponse&);
    // Reads the file's facts, for which the login and the folder have to be good, and sends what write makes
    // of them.
    qint64 askXmlUploadUrl(const Request&, const CloudNetUploadRequestParam&, const HashProgress&,
                           CloudNetUploadResponse&, const std::function<QByteArray(qint64 size)>& write);
    static void describeListing(XmlBody&, const CloudContentReqBase&);
    qint64 askXmlListing(const Request&, const XmlBody&, FileList&, int* total);
    qint64 askXmlFolder(const Request&, const char* operation, const opCloudContentReq&, QSharedPointer<CloudFolder>&);
    qint64 askXmlUploadTask(const Request&, const QSharedPointer<CloudFile>&, QSharedPointer<CloudNetUploadInfo>&);

    void redirect(net::PageRelay&, const QString& url, bool asksForDiskSize) const;

    // ---- for a client that has requests of its own or fetches answers by other means than send()
    // (cloudnetbase_post.cpp, cloudnetbase_parsers.cpp) ----

    // Posts to a whole address and reads the envelope. caller names the operation in the log. What the answer
    // holds is given back when the service refuses, too.
    qint64 cloudNetPost(const QString& url, const QString& body, const QString& caller, QJsonObject* result);
    qint64 cloudNetPost(const QString& url, const QString& body, const QString& caller, QDomElement& root);
    // 0 whenever an answer came: the caller judges it.
    qint64 cloudNetPost(const QString& url, const QString& body, const int& unused, QJsonObject& result);
    // The envelope of an answer to such a request; the texts are for the log. A refused login is dealt with.
    qint64 parserResponResult(const QString& url, const QString& body, const QString& responseHead,
                              const QString& responseBody, QJsonDocument& document, const QString& caller);
    qint64 parserResponResult(const QString& url, const QString& body, const QString& responseHead,
                              const QString& responseBody, QDomDocument& document, const QString& caller);
    // Whether the code says that the login is no longer valid; deals with it, too.
    bool checkShouldLogin(qint64 code);

    // Whole answers. 0, the service's code, or Failed for an answer that can't be used.
    qint64 parserGetDisk(QString answer, FileList& nodes, qint64& nodeCount, bool& isCompleted) const;
    qint64 parserCreateDirResponse(QString answer, QSharedPointer<CloudFolder>& folder) const;
    static qint64 parserUploadFileRequest(QString answer, CloudNetUploadResponse& response);
    static qint64 parserQryUploadTaskInfo(QString answer, QVector<CloudNetUploadInfo>& tasks, const bool&);
    static qint64 parserDownloadbyUrlResponse(QString answer, QString& url, QString& cdnUrl);
    static qint64 parserUploadFile(QString answer);  // what became of a file's bytes
    // These only tell whether the service agreed; the second one reads JSON.
    static qint64 parserCompleteUploadRequest(QString answer, CloudNetUploadResponse&);
    static qint64 parserUploadFilePDSRequest(QString answer, CloudNetUploadResponse&);

    // Their elements, from the root down. What was read before a failure is kept.
    qint64 parserGetDiskResult(const QDomElement& root, FileList& nodes, qint64& nodeCount, bool& isCompleted) const;
    qint64 parserGetDiskResultSub(const QDomElement& result, FileList& nodes, qint64& nodeCount,
                                  bool& isCompleted) const;
    qint64 parserGetDiskList(const QDomElement& list, FileList& nodes) const;
    // Entries of a listing; null when an id, a parent or a sound size is missing. The flags are only ever
    // set.
    static FilePtr parserGetDiskCataLogInfo(const QDomElement& entry, bool& moved, bool& tombstoned);
    static FilePtr parserGetDiskContentInfo(const QDomElement& entry, bool& moved, bool& tombstoned);
    qint64 parserCreateDirResult(const QDomElement& root, QSharedPointer<CloudFolder>& folder) const;

    static qint64 parserUploadResult(const QDomElement& root, CloudNetUploadResponse& response);
    static qint64 parserUploadResultSub(const QDomElement& result, CloudNetUploadResponse& response);
    static qint64 parserNewContentIDList(const QDomElement& list, CloudNetUploadResponse& response);
    static qint64 parserNewContent(const QDomElement& content, CloudNetUploadResponse& response);

    // Tasks come in two forms that name the same facts apart.
    static qint64 parserQryUploadTaskResult(const QDomElement& root, QVector<CloudNetUploadInfo>& tasks);
    static qint64 parserQryUploadTaskArray(const QDomElement& array, QVector<CloudNetUploadInfo>& tasks);
    static qint64 parserQryUploadTaskUploadInfo(const QDomElement& entry, CloudNetUploadInfo& task);
    static qint64 parserQrySyncUploadTaskUploadInfo(const QDomElement& entry, CloudNetUploadInfo& task);
    static qint64 parserQryUploadTaskCtnInfo(const QDomElement& list, CloudNetUploadInfo& task);
    static qint64 parserQryUploadTaskUploadCtnInfo(const QDomElement& content, CloudNetUploadInfo& task);
    static qint64 parserQrySyncUploadTaskUploadCtnInfo(const QDomElement& content, CloudNetUploadInfo& task);

    QString m_firstAlternative,
        m_secondAlternative;  // addresses for getPersonalDisk, when a deployment has them

private:
    qint64 readRespon(Request::Envelope, const QString& url, const QString& body, const QString& responseHead,
                      const QString& caller, Reply& reply);
};
