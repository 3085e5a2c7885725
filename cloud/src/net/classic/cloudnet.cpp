#include "net/classic/cloudnet.h"

#include <QObject>

#include "base/refused.h"
#include "net/classic/answers.h"
#include "net/classic/xmlbody.h"
#include "platform/filetruth.h"
#include "xmlrequests.h"

namespace {

using classic::ContentPath;
using classic::xmlRequest;
using Login = Request::Login;

constexpr int ContentIdLength = 32;
// The service wants this "virCatalogID" in each request for a deletion.
const char* const PersonalRootId = "00019700101000000054";
const char* const OperationDelete = "2";

const char* const UserPath = "/lanterixApp/devapp/IUser";
const char* const CatalogPath = "/lanterixApp/devapp/ICatalog";
const char* const TransferPath = "/lanterixApp/devapp/IUploadAndDownload";

// For requests whose answers may have the <result> element at any depth, not only as the root.
Request plainRequest(const char* name, const char* path, Login login) {
    return xmlRequest(name, path, login).envelope(Request::Envelope::ClassicXmlAnywhere).unusableAnswer(net::Unusable);
}

Request uploadAddress(const char* name, Login login) {
    return classic::retryUploadAddress(xmlRequest(name, TransferPath, login).header("x-zuzedi-uploadSrc", "1"));
}
const Request UploadAddress =
    uploadAddress("CloudNet::getUploadFileUrl", Login::LoggedIn).translate(classic::translateRefusal);
const Request CaptureAddress = uploadAddress("CloudNet::uploadCaptureVideo", Login::Anyone);
const Request DownloadAddress = plainRequest("CloudNet::getDownloadFileUrl", TransferPath, Login::Anyone).repeatable();
const Request SyncUploadTask =
    xmlRequest("CloudNet::getSyncUploadTaskInfo", TransferPath, Login::LoggedIn).repeatable();
const Request UploadTasks = xmlRequest("CloudNet::qryUploadTaskInfo", TransferPath, Login::LoggedIn);
const Request DeleteUploadTask = xmlRequest("CloudNet::delUploadtask", TransferPath, Login::LoggedIn);
const Request DiskInfo = plainRequest("CloudNet::getDiskInfo", UserPath, Login::Anyone);
const Request UserState = plainRequest("CloudNet::isServiceOpen", UserPath, Login::Anyone);
const Request Listing = xmlRequest("CloudNet::getDisk", CatalogPath, Login::LoggedIn).repeatable();
const Request CreateCatalog = xmlRequest("CloudNet::createCatalog", CatalogPath, Login::Anyone);
const Request CreateDirectory = xmlRequest("CloudNet::createDir", CatalogPath, Login::Anyone);
// If the name is taken, the refusal contains the id of the folder that has it. This folder is used then.
qint64 acceptExisting(const Reply& reply, qint64 code) {
    return reply.xml.elementsByTagName("catalogID").isEmpty() ? code : net::Success;
}
const Request CaptureCatalog =
    xmlRequest("CloudNet::createVideoCaptureCatalog", CatalogPath, Login::Anyone).translate(acceptExisting);
const Request RenameDir = plainRequest("CloudNet::renameDir", CatalogPath, Login::HasToken);
const Request DeleteContent = plainRequest("CloudNet::deleteContent", CatalogPath, Login::Anyone);
const Request RenameContent = plainRequest("CloudNet::renameContent", ContentPath, Login::HasToken);
const Request Move = plainRequest("CloudNet::move", CatalogPath, Login::HasToken);
const Request ContentInfo = xmlRequest("CloudNet::getContentInfo", ContentPath, Login::LoggedIn).repeatable();

// Reads the whole number in the first element with this tag, at any depth. Returns false if there is none.
bool readNumber(const Reply& reply, const char* tag, qint64& value) {
    const QDomNodeList found = reply.xml.elementsByTagName(tag);
    if (found.isEmpty()) return false;
    bool isNumber = false;
    const qint64 number = found.at(0).toElement().text().toLongLong(&isNumber);
    if (isNumber) value = number;
    return isNumber;
}

}  // namespace

CloudNet::CloudNet(const QString& account) : CloudNetBase(account) {}

// ---- the account ----

qint64 CloudNet::getDiskInfo(CloudDiskInfo& info) {
    const Call call = Call(XmlBody("getDiskInfo").text("MSISDN", ownerName()).bytes());
    Reply reply;
    if (const qint64 code = send(DiskInfo, call, reply)) return code;
    qint64 size = 0;
    if (readNumber(reply, "diskSize", size)) info.diskSize = size;
    if (readNumber(reply, "freeDiskSize", size)) info.freeDiskSize = size;
    return net::Success;
}

bool CloudNet::isServiceOpen(qint64& userState) {
    Reply reply;
    const Call call = Call(XmlBody("getUserInfoByMsisdn").text("MSISDN", ownerName()).bytes());
    if (send(UserState, call, reply) != net::Success) return false;
    return readNumber(reply, "userState", userState) && userState == 1;
}

// ---- listing ----

qint64 CloudNet::getDisk(const CloudContentReqBase& request, FileList& nodes, int* total) {
    if (request.catalogID.isEmpty()) return REFUSED(net::Failed) << " catalogID of inputted parameter is empty.";
    XmlBody body("getDisk");
    body.text("MSISDN", ownerName()).text("catalogID", request.catalogID).text("entryShareCatalogID");
    describeListing(body, request);
    body.text("channelList")
        .text("catalogType", request.catalogType)
        .text("path", request.path)
        .text("auditFilterFlag", 2)
        .text("contentSuffix");
    return askXmlListing(Listing, body, nodes, total);
}

qint64 CloudNet::getContentInfo(const QString& contentId, QSharedPointer<CloudFile>& file) {
    if (contentId.size() != ContentIdLength || !file)
        return REFUSED(net::Failed) << " parameter is error,  sid = " << contentId << ", outFile = " << bool(file);
    XmlBody body("getContentInfo", XmlBody::WithoutDeclaration);
    body.text("contentID", contentId).text("entryShareCatalogID").text("ownerMSISDN", ownerName()).text("path");
    return send(ContentInfo, Call(body.bytes()).reading([&](const Reply& reply) {
        QSharedPointer<CloudFile> found;
        bool moved = false, tombstoned = false;
        for (QDomElement entry = reply.xml.documentElement().firstChildElement("contentInfo"); !entry.isNull();
             entry = entry.nextSiblingElement("contentInfo")) {
            if (const FilePtr read = parserGetDiskContentInfo(entry, moved, tombstoned))
                found = read.staticCast<CloudFile>();
        }
        if (!found) return net::Failed;
        file = found;
        return net::Success;
    }));
}

// ---- folders and files ----

qint64 CloudNet::createCatalog(const opCloudContentReq& request, QSharedPointer<CloudFolder>& folder) {
    return askXmlFolder(CreateCatalog, "createCatalogExt", request, folder);
}

qint64 CloudNet::createDir(const QString& name, const QString& parentId, QSharedPointer<CloudFolder>& folder) {
    opCloudContentReq request;
    request.newCatalogName = name;
    request.parentCatalogID = parentId;
    return askXmlFolder(CreateDirectory, "createCatalogExt", request, folder);
}

qint64 CloudNet::renameDir(const QString& catalogId, const QString& newName) {
    XmlBody body("updateCatalogInfo");
    body.text("MSISDN", ownerName()).text("catalogID", catalogId).name("catalogName", newName).text("catalogType", 0);
    return send(RenameDir, Call(body.bytes()));
}

qint64 CloudNet::deleteDir(const QString& catalogId) { return deleteContent(QStringList{catalogId}, {}); }

qint64 CloudNet::deleteContent(const QStringList& catalogIds, const QStringList& contentIds) {
    if (catalogIds.isEmpty() && contentIds.isEmpty()) return net::Failed;
    XmlBody body("mgtVirDirInfo");
    body.open("mgtVirDirInfoReq")
        .text("account", ownerName())
        .text("virCatalogID", PersonalRootId)
        .list("catalogIDList", "catalogID", catalogIds)
        .list("contentIDList", "contentID", contentIds)
        .text("opr", OperationDelete);
    return send(DeleteContent, Call(body.bytes()));
}

qint64 CloudNet::renameContent(const QString& contentId, const QString& newName) {
    XmlBody body("updateContentInfo");
    body.text("MSISDN", ownerName()).text("contentID", contentId).name("contentName", newName);
    return send(RenameContent, Call(body.bytes()));
}

qint64 CloudNet::move(const QStringList& catalogIds, const QStringList& contentIds, const QString& targetCatalogId) {
    if (const qint64 refused = checkLogin(Move)) return refused;
    if (catalogIds.isEmpty() && contentIds.isEmpty()) return net::Failed;
    XmlBody body("moveContentCatalog");
    body.text("MSISDN", ownerName())
        .list("contentInfoList", "ID", contentIds)
        .list("catalogInfoList", "ID", catalogIds)
        .text("newCatalogID", targetCatalogId);
    return send(Move, Call(body.bytes()));
}

// ---- transfer addresses ----

qint64 CloudNet::getUploadFileUrl(const CloudNetUploadRequestParam& param, CloudNetUploadResponse& response,
                                  const HashProgress& progress, const QString&) {
    return askXmlUploadUrl(UploadAddress, param, progress, response, [&](qint64 size) {
        XmlBody body("pcUploadFileRequest");
        describeFile(body, &XmlBody::name, param.localPath, size, response);
        return body.text("newCatalogName")
            .text("parentCatalogID", param.folderID)
            .text("operation", param.operation)
            .text("path")
            .text("manualRename", param.manualRename)
            .bytes();
    });
}

qint64 CloudNet::createVideoCaptureCatalog(QString& catalogId) {
    XmlBody body("createCatalogExt");
    body.open("createCatalogExtReq")
        .text("parentCatalogID", QStringLiteral("00019700101000000001"))
        .name("newCatalogName", QObject::tr("from video capture"))
        .text("ownerMSISDN", ownerName())
        .text("catalogType", 3)
        .text("manualRename", 2);
    const qint64 code = send(CaptureCatalog, Call(body.bytes()).reading([&](const Reply& reply) {
        const QString id = reply.xml.elementsByTagName("catalogID").at(0).toElement().text();
        if (id.isEmpty()) return net::Failed;
        catalogId = id;
        return net::Success;
    }));
    return code == net::Success ? code : net::Failed;
}

qint64 CloudNet::uploadCaptureVideo(QString catalogId, const QString& localPath, CloudNetUploadResponse& response) {
    CloudNetUploadResponse facts;
    qint64 size = 0;
    CloudNetUploadRequestParam video;
    video.localPath = localPath;
    const qint64 unreadable = readFileFacts(video, {}, facts, size);
    if (unreadable == net::LocalFileMissing) return unreadable;
    if (unreadable != net::Success) {
        // Without a digest the service can't find out whether it has this content already. But it still accepts the
        // video.
        facts.fileDigest.clear();
        size = fileStamp(localPath).size;
    }
    facts.fileModifyTime = {};  // leaves the time out of the request
    XmlBody body("pcUploadFileRequest");
    describeFile(body, &XmlBody::name, localPath, size, facts);
    body.text("newCatalogName")
        .text("parentCatalogID", catalogId)
        .text("operation", 0)
        .text("path")
        .text("manualRename", 2);
    return send(CaptureAddress, Call(body.bytes()).reading([&](const Reply& reply) {
        return parserUploadResult(reply.xml.documentElement(), response);
    }));
}

qint64 CloudNet::getDownloadFileUrl(const CloudNetDownloadRequestParam& param, QString& url, QString& cdnUrl,
                                    const QString&) {
    // An older version of a file is requested by its version number and the id of the current version.
    const bool isCurrent = param.contentID == param.currentSid;
    const QString version = isCurrent || param.version.isEmpty() ? QStringLiteral("-1") : param.version;
    const bool underCurrentId = !param.version.isEmpty() && !param.currentSid.isEmpty();
    XmlBody body("downloadRequestV2");
    body.open("downloadRequestReqV2")
        .empty("appName")
        .text("msisdn", ownerName())
        .text("contentID", underCurrentId ? param.currentSid : param.contentID)
        .empty("ownerMsisdn")
        .empty("entryShareCatalogID")
        .text("operation", 0)
        .text("fileVersion", version)
        .text("inline", 0)
        .open("extInfo", R"(size="1")")
        .open("item")
        .text("key", "isReturnCdnDownloadUrl")
        .text("value", 1);
    return send(DownloadAddress, Call(body.bytes()).reading([&](const Reply& reply) {
        QString found, foundCdn;
        classic::readDownloadUrl(reply.text, found, foundCdn);
        if (found.isEmpty()) return net::Unusable;
        url = found;
        cdnUrl = foundCdn;
        return net::Success;
    }));
}

// ---- upload tasks at the service ----

qint64 CloudNet::getSyncUploadTaskInfo(const QSharedPointer<CloudFile>& file,
                                       QSharedPointer<CloudNetUploadInfo>& info) {
    return askXmlUploadTask(SyncUploadTask, file, info);
}

qint64 CloudNet::qryUploadTaskInfo(QVector<CloudNetUploadInfo>& tasks) {
    Reply reply;
    const Call call = Call(XmlBody("qryUploadTaskInfo").text("msisdn", ownerName()).bytes());
    const qint64 code = send(UploadTasks, call, reply);
    if (code == net::Success) parserQryUploadTaskResult(reply.xml.documentElement(), tasks);
    return code;
}

qint64 CloudNet::delUploadtask(const QString& taskId) {
    if (const qint64 refused = checkLogin(DeleteUploadTask)) return refused;
    if (taskId.isEmpty()) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Delete") << " inputted parameter is empty.";
        return net::Failed;
    }
    return send(DeleteUploadTask,
                Call(XmlBody("delUploadTask").text("account", ownerName()).text("taskID", taskId).bytes()));
}
