// Transfers, folders, copies and tasks; the listings are in cloudfamilynet_lists.cpp.
#include "net/spaces/cloudfamilynet.h"

#include "account/accountmanager.h"
#include "base/files/cxfileinfo.h"
#include "base/files/exifinfo.h"
#include "base/files/videometadata.h"
#include "base/log.h"
#include "base/text/convert.h"
#include "familykinds.h"
#include "net/businesstype.h"

using spaces::jsonRequest;

namespace {

// A forbidden album name gets the same code as a forbidden folder name.
qint64 translateRefusedAlbum(const Reply& reply, qint64 code) {
    CloudNetBase::translateErrCode(reply.text, code, true);
    return code;
}

// Some answers have their code as a number instead of a text. Others have no code: they report success if they contain
// the family's details.
qint64 acceptDetails(const Reply& reply, qint64 code) {
    if (!reply.codeText.isEmpty()) return code;
    const QString number = net::codeText(reply.json["result"].toObject()["resultCode"]);
    if (!number.isEmpty()) return net::resultOfNumber(number);
    return reply.json["data"].toObject()["groupDetail"].toObject().isEmpty() ? code : net::Success;
}

const Request UploadUrl =
    spaces::uploadUrlRequest("CloudFamilyNet::getUploadFileUrl", "/orvAlbum/openApi/getFileUploadURLV3");
const Request DownloadUrl =
    jsonRequest("CloudFamilyNet::getDownloadFileUrl", "/orvAlbum/openApi/getFileDownLoadURLV2").repeatable();
const Request UploadTask =
    jsonRequest("CloudFamilyNet::getSyncUploadTaskInfo", "/orvAlbum/openApi/getSyncUploadTaskInfo")
        .login(Request::Login::LoggedIn)
        .repeatable();

const Request NewFolder = jsonRequest("CloudFamilyNet::createFamilyCatalog", "/orvAlbum/openApi/createCloudDocV2");
const Request NewAlbum = jsonRequest("CloudFamilyNet::createFamilyPhoto", "/orvAlbum/openApi/createCloudPhoto");
const Request RenameFolder =
    jsonRequest("CloudFamilyNet::modifyFamilyContent(catalog)", "/orvAlbum/openApi/modifyCloudDocV2");
const Request RenameFile = jsonRequest("CloudFamilyNet::modifyFamilyContent", "/orvAlbum/openApi/modifyContentInfo");
const Request RenameAlbum = jsonRequest("CloudFamilyNet::modifyFamilyPhoto", "/orvAlbum/openApi/modifyCloudPhoto")
                                .translate(translateRefusedAlbum);
const Request DeleteFiles = jsonRequest("CloudFamilyNet::deleteFamilyContent", "/orvAlbum/openApi/deleteContents");
const Request DeleteFolders = jsonRequest("CloudFamilyNet::deleteFamilyCatalog", "/orvAlbum/openApi/deleteCloudDocV2");
const Request DeleteAlbum = jsonRequest("CloudFamilyNet::deleteFamilyPhoto", "/orvAlbum/openApi/deleteCloudPhoto");

const Request CopyFromPerson =
    jsonRequest("CloudFamilyNet::getContentFromPerson", "/orvAlbum/openApi/copyContentsMCSV2");
const Request CopyToPerson = jsonRequest("CloudFamilyNet::copyToPerson", "/orvAlbum/openApi/copyContentsToMCS");
const Request CopyBetweenAlbums =
    jsonRequest("CloudFamilyNet::copyContents(albums)", "/orvAlbum/openApi/copyContentsEx");
const Request CopyMusic = jsonRequest("CloudFamilyNet::copyContents(music)", "/orvAlbum/openApi/copyContents");
const Request CopyEntries = jsonRequest("CloudFamilyNet::copyContents", "/orvAlbum/openApi/copyContentCatalog");

const Request BatchTask =
    spaces::batchTaskRequest("CloudFamilyNet::createAsyncTaks", "/orvAlbum/openApi/createBatchOprTaskV2");
const Request TaskState = jsonRequest("CloudFamilyNet::queryAsyncTask", "/orvAlbum/openApi/queryBatchOprTaskDetailV3");
const Request Detail =
    spaces::detailRequest("CloudFamilyNet::queryCloudDetail", "/orvAlbum/openApi/queryFamilyCloudDetail")
        .envelope(Request::Envelope::ClassicJson)
        .translate(acceptDetails);
const Request DiskInfo =
    jsonRequest("CloudFamilyNet::getDiskInfo", "/orvAlbum/openApi/getUserInfo").login(Request::Login::LoggedIn);

const SpaceFacts Family{FamilySpace, "family",  {2242, 2534}, "commonAccountInfo", "account",
                        "cloudID",   "cloudId", &UploadTask,  &TaskState,          &Detail};

bool isPicture(const QString& path) {
    static const QStringList suffixes =
        QStringLiteral(
            "BMP|ILBM|PCX|TIF|TIFF|IFF|GIF|JPG|JPEG|TGA|EXIF|SVG|PDF|PDD|PSD|CDR|PCD|EPS|ANI|DXF|UFO|"
            "LIC|FLI|FLC|PNG|HDRI|RAW|WMF|FLIC|EMF|HEIC|HEIF|LIVP|ICO")
            .split('|');
    const QString suffix = CXFileInfo(path).suffix().toUpper();
    return suffix.isEmpty() || suffixes.contains(suffix);
}

// Adds the time when a picture or video was taken, and a picture's place, if the file contains them.
void addPhotoFacts(const QString& path, QJsonObject& item, bool (*normalise)(QString& time)) {
    constexpr qint64 LargestPicture = 1LL << 31;
    QString taken;
    if (isPicture(path) && spaces::number(item["contentSize"]) <= LargestPicture) {
        EXIFInfo notes;
        if (notes.getEXIFInfo(path) == 0) taken = notes.captureTime;
        if (notes.hasPlace) {
            item["longitude"] = QString::number(notes.longitude, 'f', 4);
            item["latitude"] = QString::number(notes.latitude, 'f', 4);
        }
    } else {
        QMap<QString, QString> notes;
        if (VideoMetaData::getMetaDataInfo(path, notes)) taken = notes["Date"];
    }
    if (normalise(taken)) item["shottime"] = taken;
}

// The number of a source or target space in createAsyncTaks(): "1" is a family, "3" any other space.
QString batchSide(int space) { return isFamilySpace(space) ? QStringLiteral("1") : QStringLiteral("3"); }

// Reads the answer's list of copied files or folders: the originals' ids into done, the copies' ids into made. Stops at
// the first entry that failed and returns its reason.
qint64 readCopies(const QJsonValue& list, QStringList& done, QStringList& made, QStringList& failed) {
    for (const QJsonValue& value : list.toArray()) {
        const QJsonObject entry = value.toObject();
        const QString id = entry["srcId"].toString();
        if (const qint64 reason = spaces::readReason(net::codeText(entry["reason"]))) {
            failed.append(id);
            return reason;
        }
        const QString copy = entry["rstId"].toString();
        if (id.isEmpty() && copy.isEmpty()) continue;
        done.append(id);
        made.append(copy);
    }
    return net::Success;
}

}  // namespace

CloudFamilyNet::CloudFamilyNet(const QString& account) : SpaceNet(Family, account) {}

void CloudFamilyNet::DateTimeConvertsToUTC(QDateTime time, QString& out) { out = DateTimeToUtcString(time); }

// ---- transfer addresses ----

qint64 CloudFamilyNet::getUploadFileUrl(const CloudNetUploadRequestParam& param, CloudNetUploadResponse& response,
                                        const HashProgress& progress, const QString& familyId) {
    const auto complete = [&](QJsonObject& body, QJsonObject file) {
        file["localSaveTime"] = file["extInfo"].toObject()["modifyTime"];
        if (m_businessType == FamilyAlbumSpace) addPhotoFacts(param.localPath, file, converTime);
        body["cloudType"] = 1;
        body["catalogType"] = family::catalogKind(param.fileType).catalogType;
        body["uploadContentList"] = QJsonArray{file};
    };
    return askUploadUrl(UploadUrl, param, familyId, progress, complete, response);
}

qint64 CloudFamilyNet::getDownloadFileUrl(const CloudNetDownloadRequestParam& param, QString& url, QString& cdnUrl,
                                          const QString& familyId) {
    QJsonObject body = bodyFor(familyId, param.path);
    body["cloudType"] = 1;
    body["catalogType"] = family::catalogKind(param.fileType).catalogType;
    body["contentID"] = param.contentID;
    body["extInfo"] = QJsonObject{{"isReturnCdnDownloadUrl", "1"}};
    return askDownloadUrl(DownloadUrl, body, url, cdnUrl);
}

// ---- folders, files and albums ----

qint64 CloudFamilyNet::createCatalog(const opCloudContentReq& request, QSharedPointer<CloudFolder>& folder) {
    if (folder) {
        return request.catalogType == family::Album ? createAlbum(request, *folder) : createFolder(request, *folder);
    }
    CLOUD_LOG_BAR(level::critical, "FAMILY", "CreateCatalog") << " QSharedPointer is not initialization.";
    return net::Failed;
}

qint64 CloudFamilyNet::createFolder(const opCloudContentReq& request, CloudFolder& folder) {
    QJsonObject body = bodyFor(request.cloudID, request.path);
    body["catalogType"] = family::catalogKind(0).catalogType;
    body["docLibName"] = request.newCatalogName;
    body["manualRename"] = request.manualRename;
    return send(NewFolder, Call(body).reading([&](const Reply& reply) -> qint64 {
        const QJsonObject made = reply.json["catalogInfo"].toObject();
        const QString id = made["catalogID"].toString();
        if (id.isEmpty()) {
            CLOUD_LOG_BAR(level::critical, "FAMILY", "CreateCatalog") << " Node of \"catalogID\" is isEmpty.";
            return net::Failed;
        }
        noteNewFolder(id);
        folder.setsid(id);
        folder.setname(made["catalogName"].toString());
        folder.setcreateTime(spaces::time(made["createTime"]));
        folder.setupdateTime(spaces::time(made["lastUpdateTime"]));
        folder.type = 0;
        folder.setpsid(request.parentCatalogID);
        // If the request has no path, the folder was created in the family's root. The record needs the root's path.
        const QString top = family::catalogKind(0).rootPath;
        place(folder, request.cloudID, request.path.isEmpty() ? top : request.path, FamilySpace);
        return net::Success;
    }));
}

qint64 CloudFamilyNet::createAlbum(const opCloudContentReq& request, CloudFolder& folder) {
    QJsonObject body = bodyFor(request.cloudID);
    body["photoName"] = request.newCatalogName;
    body["theme"] = 0;
    return send(NewAlbum, Call(body).reading([&](const Reply& reply) -> qint64 {
        const QString id = reply.json["photoID"].toString();
        if (id.isEmpty()) {
            CLOUD_LOG_BAR(level::critical, "FAMILY", "CreateCatalog") << " Node of \"photoID\" is isEmpty.";
            return net::Failed;
        }
        noteNewFolder(id);
        folder.setsid(id);
        folder.setname(request.newCatalogName);
        folder.type = family::Album;
        folder.setpsid(request.cloudID);
        place(folder, request.cloudID, family::AlbumRoot, FamilyAlbumSpace);
        return net::Success;
    }));
}

qint64 CloudFamilyNet::modifyContent(const opCloudContentReq& request, QString&, QString* newName) {
    if (request.catalogType == family::Album) {
        QJsonObject body = bodyFor(request.cloudID);
        body["photoName"] = request.newCatalogName;
        body["photoID"] = request.parentCatalogID;
        return send(RenameAlbum, Call(body));
    }
    QJsonObject body = bodyFor(request.cloudID, request.path);
    if (request.isDir) {
        body["docLibName"] = request.newCatalogName;
        body["docLibraryID"] = request.parentCatalogID;
        body["catalogType"] = family::catalogKind(0).catalogType;
        body["manualRename"] = request.manualRename;
        return send(RenameFolder, Call(body));
    }
    body["contentName"] = request.newCatalogName;
    body["contentID"] = request.parentCatalogID;
    Reply reply;
    const qint64 code = send(RenameFile, Call(body), reply);
    const QString given = reply.json["updateContentInfoRes"].toObject()["contentName"].toString();
    if (code == net::Success && newName && !given.isEmpty()) *newName = given;
    return code;
}

// ---- deleting ----

qint64 CloudFamilyNet::deleteContent(const opCloudContentReq& request, opCloudContentRes& result) {
    if (request.catalogType == family::Album) return deleteAlbum(request, result);
    // A request to delete without any id is never sent: it is unknown what the service would delete.
    const auto namesNothing = [](const QStringList& ids) { return spaces::idList(ids).isEmpty(); };
    const qint64 files = namesNothing(request.contentList) ? net::Failed : deleteFiles(request, result);
    const qint64 folders = namesNothing(request.catalogList) ? net::Failed : deleteFolders(request, result);
    if (files == net::Success || folders == net::Success) return net::Success;
    return folders == net::Failed ? files : folders;
}

qint64 CloudFamilyNet::deleteFiles(const opCloudContentReq& request, opCloudContentRes& result) {
    QJsonObject body = bodyFor(request.cloudID, request.path);
    body["cloudType"] = 1;
    body["catalogType"] = family::catalogKind(request.catalogType).catalogType;
    spaces::addIds(body, "contentIDList", request.contentList);
    Reply reply;
    const qint64 code = send(DeleteFiles, Call(body), reply);
    QStringList refused;
    spaces::addTexts(reply.json["failureContIDList"], refused);
    return sortOut(code, request.contentList, refused, result.doneContentList, result.failedContentList);
}

qint64 CloudFamilyNet::deleteFolders(const opCloudContentReq& request, opCloudContentRes& result) {
    QJsonObject body = bodyFor(request.cloudID);
    body["catalogType"] = family::catalogKind(0).catalogType;
    spaces::addIds(body, "catalogIDs", request.catalogList);
    Reply reply;
    const qint64 code = send(DeleteFolders, Call(body), reply);
    QStringList refused;
    for (const QJsonValue& value : reply.json["catalogRst"].toArray()) {
        const QJsonObject entry = value.toObject();
        if (net::resultOfNumber(net::codeText(entry["result"])) != net::Success) refused += entry["iD"].toString();
    }
    // If a refusal has no id, it may be about any folder. So all count as refused.
    if (refused.contains(QString())) refused += request.catalogList;
    return sortOut(code, request.catalogList, refused, result.doneCatalogList, result.failedCatalogList);
}

qint64 CloudFamilyNet::deleteAlbum(const opCloudContentReq& request, opCloudContentRes& result) {
    const QString id = request.catalogList.value(0);
    if (id.isEmpty()) return net::Failed;
    QJsonObject body = bodyFor(request.cloudID);
    body["photoID"] = id;
    QStringList done;
    const qint64 code = sortOut(send(DeleteAlbum, Call(body)), {id}, {}, done, result.failedCatalogList);
    result.doneCatalogList += done;  // the caller deletes one album after the other and collects the results
    return code;
}

// ---- copies ----

qint64 CloudFamilyNet::copy(const Request& type, const QJsonObject& body, opCloudContentRes& result) {
    Reply reply;
    if (const qint64 code = send(type, Call(body), reply)) return code;
    const qint64 folders =
        readCopies(reply.json["catalogList"], result.doneCatalogList, result.newCatalogList, result.failedCatalogList);
    if (folders != net::Success) return folders;
    const qint64 files =
        readCopies(reply.json["contentList"], result.doneContentList, result.newContentList, result.failedContentList);
    if (files != net::Success) return files;
    return result.doneCatalogList.isEmpty() && result.doneContentList.isEmpty() ? net::Failed : net::Success;
}

qint64 CloudFamilyNet::getContentFromPerson(const opCloudContentReq& request, opCloudContentRes& result) {
    constexpr int PersonalDisk = 3000;
    QJsonObject body = accountBlock();
    spaces::addIds(body, "catalogList", request.catalogList);
    spaces::addIds(body, "contentList", request.contentList);
    body["destPath"] = request.destPath;
    body["destCloudID"] = request.cloudID;
    body["sourceType"] = PersonalDisk;
    body["destType"] = family::catalogKind(request.destCatalogType).operationType;
    return copy(CopyFromPerson, body, result);
}

qint64 CloudFamilyNet::copyToPerson(const opCloudContentReq& request, opCloudContentRes& result) {
    QJsonObject body = bodyFor(request.cloudID);
    spaces::addIds(body, "catalogList", request.catalogList);
    spaces::addIds(body, "contentList", request.contentList);
    body["destPath"] = request.destPath;
    body["sourceType"] = family::catalogKind(request.catalogType).operationType;
    return copy(CopyToPerson, body, result);
}

qint64 CloudFamilyNet::copyContents(const opCloudContentReq& request, opCloudContentRes& result) {
    const int from = request.catalogType, to = request.destCatalogType;
    const bool betweenAlbums = from == family::Album && to == family::Album;
    const bool withMusic = from == family::Music || to == family::Music;
    QJsonObject body = accountBlock();
    body["sourceCloudID"] = request.cloudID;
    body["destCloudID"] = request.destCloudID;
    body["destCatalogID"] = request.destPath;
    if (!betweenAlbums && !withMusic) {
        spaces::addIds(body, "sourceCatalogIDs", request.catalogList);
        spaces::addIds(body, "sourceContentIDs", request.contentList);
        return copy(CopyEntries, body, result);
    }
    for (const QString& folder : request.catalogList)  // folders fail: these requests copy only files
        if (!folder.isEmpty()) result.failedCatalogList += folder;
    spaces::addIds(body, "contentList", request.contentList);
    if (betweenAlbums) return copy(CopyBetweenAlbums, body, result);
    body["sourceType"] = family::catalogKind(from).operationType;
    body["destType"] = family::catalogKind(to).operationType;
    body["sourceCatalogID"] = request.path;
    return copy(CopyMusic, body, result);
}

// ---- background tasks of the service, storage ----

qint64 CloudFamilyNet::createAsyncTaks(const opCloudContentReq& request, QString& taskId) {
    QJsonObject body = accountBlock();
    body["taskType"] = request.taskType;
    body["sourceType"] = batchSide(request.sourceType);
    body["sourceCloudID"] = request.cloudID;
    body["sourceCatalogType"] = family::catalogKind(request.catalogType).operationType;
    body["path"] = request.path;
    body["destType"] = batchSide(request.destType);
    body["destCloudID"] = request.destCloudID;
    body["destCatalogType"] = family::catalogKind(request.destCatalogType).operationType;
    body["destPath"] = request.destPath;
    body["contentList"] = spaces::idList(request.contentList);
    body["catalogList"] = spaces::idList(request.catalogList);
    return startBatchTask(BatchTask, request, body, taskId);
}

qint64 CloudFamilyNet::getDiskInfo(CloudDiskInfo& info) {
    const QJsonObject account{{"account", ownerName()}, {"accountType", 1}};
    return send(
        DiskInfo,
        Call(QJsonObject{{"commonAccountInfoList", QJsonArray{account}}}).reading([&](const Reply& reply) -> qint64 {
            const QJsonObject sizes = reply.json["serviceDiskInfo"].toObject();
            if (!sizes.contains("totalSize")) return net::Failed;
            const qint64 total = spaces::number(sizes["totalSize"]);
            const qint64 free = total - spaces::number(sizes["usedSize"]);
            info.diskSize = total;
            info.freeDiskSize = free;
            if (!isCurrentAccount()) return net::Success;
            AccountManager::instance()->setFamilyDiskTotalSize(total);
            AccountManager::instance()->setFamilyDiskFreeSize(free);
            return net::Success;
        }));
}
