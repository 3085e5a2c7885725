// Requests whose XML is the same for the personal disk and the safe box.
#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "base/text/convert.h"
#include "net/classic/cloudnetbase.h"
#include "net/classic/xmlbody.h"

QString CloudNetBase::ownerName() {
    if (m_accountData.userName.isEmpty()) refreshAccount();
    return m_accountData.userName;
}

void CloudNetBase::describeFile(XmlBody& body, NameWriter writeName, const QString& path, qint64 size,
                                const CloudNetUploadResponse& response) {
    body.text("ownerMSISDN", ownerName())
        .text("fileCount", 1)
        .text("totalSize", size)
        .open("uploadContentList", R"(length="1")")
        .open("uploadContentInfo");
    (body.*writeName)("contentName", CXFileInfo(path).fileName())
        .text("contentSize", size)
        .text("contentDesc")
        .text("contentTAGList")
        .text("comlexFlag", 0)
        .text("comlexCID")
        .open("resCID", R"(length="0")")
        .close()
        .text("digest", response.fileDigest);
    if (response.fileModifyTime.isValid())
        body.open("extInfo", R"(length="1")")
            .open("entry")
            .text("key", "modifyTime")
            .text("vaule", DateTimeToCompactString(response.fileModifyTime))
            .close()
            .close();
    body.close().close();
}

qint64 CloudNetBase::askXmlUploadUrl(const Request& type, const CloudNetUploadRequestParam& param,
                                     const HashProgress& progress, CloudNetUploadResponse& response,
                                     const std::function<QByteArray(qint64 size)>& write) {
    if (const qint64 refused = checkLogin(type)) return refused;
    if (param.folderID.isEmpty()) {
        CLOUD_LOG_BAR(level::critical, "CLOUD", "Upload") << " folderID of inputted parameter is empty.";
        return net::Failed;
    }
    qint64 size = 0;
    if (const qint64 unreadable = readFileFacts(param, progress, response, size)) return unreadable;
    Reply reply;
    return send(type, Call(write(size)).unless(stopOf(param, response, reply)).reading([&](const Reply& answer) {
        return parserUploadResult(answer.xml.documentElement(), response);
    }),
                reply);
}

void CloudNetBase::describeListing(XmlBody& body, const CloudContentReqBase& request) {
    body.text("filterType", request.filterType)
        .text("catalogSortType", request.catalogSortType)
        .text("contentType", request.contentType)
        .text("contentSortType", request.contentSortType)
        .text("sortDirection", request.sortDirection)
        .text("startNumber", request.startNumber)
        .text("endNumber", request.endNumber);
}

qint64 CloudNetBase::askXmlListing(const Request& type, const XmlBody& body, FileList& nodes, int* total) {
    qint64 nodeCount = -1;  // entries in the whole folder; -1 if the service doesn't tell
    bool isCompleted = false;
    FileList page;
    const qint64 code = send(type, Call(body.bytes()).reading([&](const Reply& reply) {
        page.clear();  // remove what a failed try has read
        nodeCount = -1;
        isCompleted = false;
        return parserGetDiskResult(reply.xml.documentElement(), page, nodeCount, isCompleted);
    }));
    nodes += page;
    // MorePages is 2. If the service's error code is 2, too, return Failed instead, else the caller would ask for
    // another page.
    if (code != net::Success) return code == MorePages ? net::Failed : code;
    if (total) *total = static_cast<int>(nodeCount);
    return isCompleted ? net::Success : MorePages;
}

qint64 CloudNetBase::askXmlFolder(const Request& type, const char* operation, const opCloudContentReq& request,
                                  QSharedPointer<CloudFolder>& folder) {
    XmlBody body(operation);
    body.open((QByteArray(operation) + "Req").constData())
        .text("parentCatalogID", request.parentCatalogID)
        .name("newCatalogName", request.newCatalogName)
        .text("ownerMSISDN", ownerName())
        .text("catalogType", request.catalogType)
        .text("manualRename", request.manualRename);
    return send(type, Call(body.bytes()).reading([&](const Reply& reply) {
        return parserCreateDirResult(reply.xml.documentElement(), folder);
    }));
}

qint64 CloudNetBase::askXmlUploadTask(const Request& type, const QSharedPointer<CloudFile>& file,
                                      QSharedPointer<CloudNetUploadInfo>& info) {
    if (!file) return net::Failed;
    XmlBody body("syncUploadTaskInfo");
    body.text("account", ownerName())
        .open("taskList", R"(length = "1")")
        .open("liteTaskInfo")
        .text("taskID", file->gettaskId())
        .text("contentID", file->getsid());
    Reply reply;
    if (const qint64 code = send(type, Call(body.bytes()), reply)) return code;
    QVector<CloudNetUploadInfo> tasks;
    parserQryUploadTaskResult(reply.xml.documentElement(), tasks);
    for (const CloudNetUploadInfo& task : qAsConst(tasks)) {
        if (!info) info = QSharedPointer<CloudNetUploadInfo>::create();
        info->taskID = task.taskID;
        info->url = task.url;
        info->contentID = task.contentID;
        info->contentName = task.contentName;
        info->recvSize = task.recvSize;
        info->contentSize = -1;
        info->origin = -1;
    }
    return net::Success;
}
