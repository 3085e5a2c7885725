// Download addresses, listings and new folders.
#include <QObject>

#include "base/files/cxfileinfo.h"
#include "base/refused.h"
#include "base/text/errorcodemanagement.h"
#include "base/text/requestparam.h"
#include "net/pds/answers.h"
#include "net/pds/pdsdrivenet.h"
#include "net/pds/pdsrequests.h"

namespace {

using Login = Request::Login;

constexpr int PageSize = 100, MostEmptyPages = 20;
constexpr int AddressSeconds = 86400;

const Request DownloadUrl = Request("CloudPDSNet::getDownloadFilePDSUrl", "/file/getDownloadUrl")
                                .login(Login::Anyone)
                                .emptyAnswer(net::Unusable)
                                .needsData()
                                .repeatable();
const Request RevisionUrl = Request("CloudPDSNet::getDownloadFilePDSUrl(revision)", "/revision/getRevision")
                                .login(Login::Anyone)
                                .emptyAnswer(net::Unusable)
                                .needsData()
                                .repeatable();
const Request Listing =
    Request("CloudPDSNet::batchGetDownloadUrl", "/file/list").login(Login::LoggedIn).needsData().repeatable();
const Request ListBin = Request("CloudPDSNet::EnterRecycleBin", "/recyclebin/list").login(Login::Anyone);
const Request CreateFolder = Request("CloudPDSNet::createCatalog", "/file/create")
                                 .attempts(pds::Tries, pds::PauseMs)
                                 .needsData()
                                 .translate(pds::translateRefusedUpload)
                                 .giveUpOn(result::isLasting);

// The service refuses to create a folder whose name exists, but its answer tells the id of the existing folder. The
// caller uses that one, so this is a success.
qint64 acceptExisting(const Reply& reply, qint64 code) {
    return reply.data["fileId"].toString().isEmpty() ? code : net::Success;
}
const Request CreateCaptureFolder = Request("CloudPDSNet::createVideoCaptureCatalog", "/file/create")
                                        .attempts(pds::Tries, pds::PauseMs)
                                        .needsData()
                                        .translate(acceptExisting);

}  // namespace

const RouterAddr* PdsDriveNet::findRoute(const QVector<RouterAddr>& routes, const QString& module) {
    for (const RouterAddr& route : routes) {
        if (route.modName.compare(module, Qt::CaseInsensitive) == 0) return &route;
    }
    return nullptr;
}

void PdsDriveNet::describeDownload(QJsonObject& body) const { body["expireSec"] = AddressSeconds; }

qint64 PdsDriveNet::getDownloadFilePDSUrl(const CloudNetDownloadRequestPDSParam& request,
                                          CloudNetDownloadPDSResponse& response) {
    const bool ofRevision = !request.revisionId.isEmpty();
    QJsonObject body{{"fileId", request.fileId}};
    describeDownload(body);
    if (ofRevision) body["revisionId"] = request.revisionId;
    const Call call = withUrlType(inSafeBox(Call(body), request.businessType == SafeBoxSpace));
    return send(ofRevision ? RevisionUrl : DownloadUrl, Call(call).reading([&](const Reply& reply) {
        return pds::readDownload(reply.data, ofRevision, response);
    }));
}

qint64 PdsDriveNet::batchGetDownloadUrl(const CloudContentReqBase& request, FileList& nodes, QString& nextCursor) {
    bool isLastPage = false;
    const qint64 code = batchGetDownloadUrl(request, nodes, nextCursor, isLastPage);
    // A failure can have the same number as MorePages. The caller must not take it for "more pages follow".
    if (code != net::Success) return code == MorePages ? net::Failed : code;
    return isLastPage ? net::Success : MorePages;
}

qint64 PdsDriveNet::batchGetDownloadUrl(const CloudContentReqBase& request, FileList& nodes, QString& nextCursor,
                                        bool& isLastPage) {
    if (request.catalogID.isEmpty()) return REFUSED(net::Failed) << " catalogID of inputted parameter is empty.";
    QJsonObject body{{"parentFileId", pds::parentId(request.catalogID)},
                     {"orderBy", "updated_at"},
                     {"orderDirection", "DESC"},
                     {"imageThumbnailStyleList", QJsonArray{"Small", "Middle", "Big", "Large"}}};
    FileList page;
    QString next = request.range.pageCursor();
    bool hasItems = false;  // true also if the page lists only things that are neither files nor folders
    // A page can be empty although others follow, because its files were deleted meanwhile. Then the next page is
    // fetched.
    for (int empty = 0; empty < MostEmptyPages && page.isEmpty(); ++empty) {
        const QString cursor = next;
        if (!cursor.isEmpty()) body["pageInfo"] = QJsonObject{{"pageSize", PageSize}, {"pageCursor", cursor}};
        const qint64 code =
            send(Listing, inSafeBox(Call(body), request.businessType == SafeBoxSpace).reading([&](const Reply& reply) {
                hasItems = !reply.data["items"].toArray().isEmpty();
                return pds::readPage(reply.data, page, next);
            }));
        if (code != net::Success) return code;
        if (next == cursor && !hasItems) next.clear();  // an empty page that repeats the cursor is the last
        if (next.isEmpty()) break;
        if (next == cursor) return net::Failed;  // the service would send the same page for ever
    }
    if (page.isEmpty() && !next.isEmpty()) return net::Failed;  // too many empty pages in a row
    nodes += page;
    nextCursor = next;
    isLastPage = next.isEmpty();
    return net::Success;
}

qint64 PdsDriveNet::sendGood(const Request& type, const Call& call, Reply& reply) {
    const int problem = isRequestParamGood(QString::fromUtf8(call.body));
    return problem != 0 ? problem : send(type, call, reply);
}

qint64 PdsDriveNet::sendGood(const Request& type, const Call& call) {
    Reply reply;
    return sendGood(type, call, reply);
}

qint64 PdsDriveNet::startTask(const Request& type, Call call, QString& taskId) {
    Reply reply;
    const qint64 code = send(type, call, reply);
    if (code == net::Success) taskId = reply.data["taskId"].toString();
    return code;
}

qint64 PdsDriveNet::EnterRecycleBin(QString&) {
    return send(ListBin, Call(QJsonObject{{"pageInfo", QJsonObject{{"pageSize", PageSize}, {"pageCursor", ""}}}}));
}

qint64 PdsDriveNet::createCatalog(const CloudNetUploadRequestPDSParam& request, CloudNetUploadPDSResponse& response,
                                  bool refuseRename) {
    if (const qint64 refused = checkLogin(CreateFolder)) return refused;
    if (request.folderID.isEmpty()) return REFUSED(net::Failed) << " folderID of inputted parameter is empty.";
    QJsonObject body{{"parentFileId", pds::parentId(request.folderID)},
                     {"name", CXFileInfo(request.localPath).fileName()},
                     {"type", request.type},
                     {"contentHashAlgorithm", m_hashName}};
    if (refuseRename) body["fileRenameMode"] = "refuse";
    return sendGood(CreateFolder,
                    inSafeBox(Call(body), request.businessType == SafeBoxSpace).reading([&](const Reply& reply) {
                        noteNewFolder(reply.data["fileId"].toString());
                        return pds::readCreated(pds::NewNode::Folder, reply.data, response);
                    }));
}

qint64 PdsDriveNet::createVideoCaptureCatalog(QString& fileId) {
    const QJsonObject body{{"parentFileId", "/"},
                           {"name", QObject::tr("from video capture")},
                           {"type", "folder"},
                           {"fileRenameMode", "refuse"}};
    return sendGood(CreateCaptureFolder, inSafeBox(Call(body)).reading([&](const Reply& reply) {
        fileId = reply.data["fileId"].toString();
        return fileId.isEmpty() ? net::Failed : net::Success;
    }));
}
