#include "net/spaces/cloudgroupnet.h"

#include <QJsonDocument>
#include <algorithm>

#include "base/records/namedmembers.h"
#include "base/refused.h"
#include "base/text/convert.h"
#include "dynamicapi.h"
#include "jsontexts.h"
#include "net/businesstype.h"

using spaces::batchTaskRequest;
using spaces::detailRequest;
using spaces::jsonRequest;
using spaces::uploadUrlRequest;

namespace {

const Request UploadUrl = uploadUrlRequest("CloudGroupNet::getUploadFileUrl", "/kuvo/openApi/getGroupFileUploadURLV3");
const Request DownloadUrl =
    jsonRequest("CloudGroupNet::getDownloadFileUrl", "/kuvo/openApi/getGroupFileDownLoadURLV2").repeatable();
const Request UploadTask = jsonRequest("CloudGroupNet::getSyncUploadTaskInfo", "/kuvo/openApi/getSyncUploadTaskInfo")
                               .repeatable()
                               .login(Request::Login::LoggedIn);
const Request Groups = jsonRequest("CloudGroupNet::queryList", "/kuvo/openApi/queryGroupV2");
const Request Members = jsonRequest("CloudGroupNet::queryMember", "/kuvo/openApi/queryMembersV2");
const Request Contents =
    jsonRequest("CloudGroupNet::queryContentList", "/kuvo/openApi/queryGroupContentListV2").repeatable();
const Request NewCatalog = dynamicapi::request("CloudGroupNet::createCatalog", "/dynamic/assets/createCatalog")
                               .login(Request::Login::Anyone)
                               .header("api-version", "v2")
                               .header("x-yun-api-version", "v2");
const Request RenameCatalog = jsonRequest("CloudGroupNet::modifyContent(catalog)", "/kuvo/openApi/modifyGroupCatalog");
const Request RenameContent = jsonRequest("CloudGroupNet::modifyContent", "/kuvo/openApi/modifyGroupContent");
const Request Delete = jsonRequest("CloudGroupNet::deleteContent", "/kuvo/openApi/deleteGroupCatalogContent");
const Request Move = jsonRequest("CloudGroupNet::moveContent", "/kuvo/openApi/moveGroupContentCatalog");
const Request CopyFromPerson =
    jsonRequest("CloudGroupNet::getContentFromPerson", "/kuvo/openApi/uploadConsToGroCatalog");
const Request CopyToPerson = jsonRequest("CloudGroupNet::copyToPerson", "/kuvo/openApi/copyConsToProCatalog");
const Request BatchTask = batchTaskRequest("CloudGroupNet::createAsyncTaks", "/kuvo/openApi/createBatchOprTask");
const Request TaskState = jsonRequest("CloudGroupNet::queryAsyncTask", "/kuvo/openApi/queryBatchOprTaskDetailV3");
const Request Detail = detailRequest("CloudGroupNet::queryCloudDetail", "/kuvo/openApi/queryGroupDetail");
const Request Activity = jsonRequest("CloudGroupNet::queryDynamicInfo", "/kuvo/openApi/queryUserDynamicInfo");
const Request NewActivity = jsonRequest("CloudGroupNet::createUserDynamicInfo", "/kuvo/openApi/createUserDynamicInfo");

const SpaceFacts Group{GroupSpace, "shareGroup", {2569, 6164}, "accountInfo", "accountName",
                       "groupID",  "groupId",    &UploadTask,  &TaskState,    &Detail};

// The path of the fixed folder that holds all groups.
const QString AboveGroups = QStringLiteral("00019700101000000001/00019700101000000216");

QJsonObject pageParameter(int page, int size) {
    return {{"pageNum", page}, {"pageSize", size}, {"isReturnTotal", "1"}};
}

// ---- functions that read one entry of an answer ----

QSharedPointer<CloudGroup> readGroup(const QJsonObject& entry) {
    const auto group = QSharedPointer<CloudGroup>::create();
    take(entry, *group, at("groupID", &CloudGroup::setsid), at("groupID", &CloudGroup::setbusinessRootSid),
         at("groupName", &CloudGroup::setname), at("createUserNickName", &CloudGroup::setcreatorNickName),
         at("optNickName", &CloudGroup::setoptNickName), at("headUrl", &CloudGroup::setheadPortraitUrl),
         at("headID", &CloudGroup::setheadPortraitSid), at("createTime", &CloudGroup::setcreateTime),
         at("lastUpdateTime", &CloudGroup::setupdateTime));
    group->setserverFilePath(AboveGroups + "/" + group->getsid());
    group->headType = entry["headType"].toInt();
    const QJsonObject account = entry["accountInfo"].toObject();
    group->setaccountInfo({account["accountName"].toString(), account["accountType"].toString()});
    group->upgradeResult = entry["extInfo"].toObject()["upgradeResult"].toInt();
    return group;
}

QSharedPointer<GroupMember> readMember(const QJsonObject& entry) {
    const auto member = QSharedPointer<GroupMember>::create();
    take(entry, *member, at("nickName", &GroupMember::setname),
         at("inviteUserNickName", &GroupMember::setinviteUserNickName), at("createTime", &GroupMember::setcreateTime),
         at("lastUpdateTime", &GroupMember::setupdateTime));
    take(entry["headPortrait"].toObject(), *member, at("portraitUrl", &GroupMember::setportraitUrl),
         at("portraitId", &GroupMember::setportraitId), at("bigPortraitUrl", &GroupMember::setbigPortraitUrl));
    take(entry["accountInfo"].toObject(), *member, at("accountName", &GroupMember::setsid),
         at("accountName", &GroupMember::setaccountName), at("accountType", &GroupMember::setaccountType));
    READ_MEMBERS(entry, *member, isAdmin, roleID);
    return member;
}

// readCatalog() and readContent() return null if an id is missing or a file's size is negative. If an entry has a
// "proxyID", this becomes the record's id.
QSharedPointer<CloudFolder> readCatalog(const QJsonObject& entry) {
    const auto folder = QSharedPointer<CloudFolder>::create();
    take(entry, *folder, at("catalogID", &CloudFolder::setsid), at("parentCatalogID", &CloudFolder::setpsid),
         at("catalogName", &CloudFolder::setname), at("path", &CloudFolder::setserverFilePath),
         at("modifierNickName", &CloudFolder::setmodifier), at("modifierNickName", &CloudFolder::setuploader),
         at("createTime", &CloudFolder::setcreateTime), at("updateTime", &CloudFolder::setupdateTime));
    if (folder->getsid().isEmpty() || folder->getpsid().isEmpty()) {
        CLOUD_LOG(level::critical) << " value of catalogID is empty";
        return {};
    }
    folder->isFixedDir = entry["isFixedDir"].toBool();
    folder->isShared = entry["isShared"].toBool();
    const QString proxy = entry["proxyID"].toString();
    if (!proxy.isEmpty()) folder->setsid(proxy);
    return folder;
}

QSharedPointer<CloudFile> readContent(const QJsonObject& entry) {
    const auto file = QSharedPointer<CloudFile>::create();
    take(entry, *file, at("contentID", &CloudFile::setsid), at("parentCatalogID", &CloudFile::setpsid),
         at("contentName", &CloudFile::setname), at("uploader", &CloudFile::setmodifier),
         at("uploaderGrpNickname", &CloudFile::setuploader), at("digest", &CloudFile::setMD5),
         at("thumbnailURL", &CloudFile::setthumbnailUrl), at("bigthumbnailURL", &CloudFile::setbigThumbnailUrl),
         at("presentURL", &CloudFile::setpresentUrl), at("presentLURL", &CloudFile::setpresentLUrl),
         at("presentHURL", &CloudFile::setpresentHUrl), at("updateTime", &CloudFile::setupdateTime),
         at("uploadTime", &CloudFile::setuploadTime));
    file->size = spaces::number(entry["contentSize"]);
    if (file->getsid().isEmpty() || file->getpsid().isEmpty() || file->size < 0) {
        CLOUD_LOG(level::critical) << " value of contentID is empty or size of file is less than zero.";
        return {};
    }
    // For a photo, the time when it was taken is more useful than the time when it was uploaded.
    const QJsonValue taken = entry["exif"].toObject()["shottime"];
    file->setcreateTime(spaces::time(taken.toString().isEmpty() ? entry["createTime"] : taken));
    file->isShared = entry["isShared"].toBool();
    const QString proxy = entry["proxyID"].toString();
    if (!proxy.isEmpty()) file->setsid(proxy);
    return file;
}

// Returns the time as text for the user, or an empty text if it can't be read.
QString readableTime(const QJsonValue& fourteenDigits) {
    return spaces::time(fourteenDigits).toString("yyyy-MM-dd hh:mm:ss");
}

dynamicContent readActivityFile(const QJsonObject& entry) {
    dynamicContent file;
    READ_MEMBERS(entry, file, contentID, contentName, contentSize, contentType);
    file.createTime = readableTime(entry["createTime"]);
    READ_MEMBERS(entry, file, dynamicID, isExist, userContentType);
    return file;
}

QSharedPointer<UserLatestDynamicInfo> readActivity(const QJsonObject& entry) {
    const auto activity = QSharedPointer<UserLatestDynamicInfo>::create();
    const QJsonObject account = entry["accountInfo"].toObject();
    READ_MEMBERS(entry, *activity, dynamicID, dynamicType, dynamicTitle);
    READ_MEMBERS(account, *activity, accountName, accountType);
    activity->nickName = entry["nickName"].toString();
    activity->spaceID = entry["groupID"].toString();
    activity->createTime = readableTime(entry["createTime"]);
    const QString amount = entry["contentAmout"].toString();
    activity->contentAmount = amount.isEmpty() || amount == "0" ? QStringLiteral("1") : amount;
    for (const QJsonValue& file : entry["userDynamicContentInfoList"].toArray())
        activity->contentList.append(readActivityFile(file.toObject()));
    return activity;
}

}  // namespace

CloudGroupNet::CloudGroupNet(const QString& account) : SpaceNet(Group, account) {}

// ---- transfer addresses ----

qint64 CloudGroupNet::getUploadFileUrl(const CloudNetUploadRequestParam& param, CloudNetUploadResponse& response,
                                       const HashProgress& progress, const QString& groupId) {
    const auto complete = [&](QJsonObject& body, const QJsonObject& file) {
        body["parentCatalogID"] = param.folderID;
        body["uploadContent"] = file;
    };
    return askUploadUrl(UploadUrl, param, groupId, progress, complete, response);
}

qint64 CloudGroupNet::getDownloadFileUrl(const CloudNetDownloadRequestParam& param, QString& url, QString& cdnUrl,
                                         const QString& groupId) {
    QJsonObject body = bodyFor(groupId, param.path);
    body["contentID"] = param.contentID;
    body["extInfo"] = QJsonObject{{"isReturnCdnDownloadUrl", "1"}};
    return askDownloadUrl(DownloadUrl, body, url, cdnUrl);
}

// ---- lists ----

qint64 CloudGroupNet::queryList(FileList& groups, int& total, const QString& groupId, const int& page,
                                const int& pageSize) {
    QJsonObject body = bodyFor(groupId);
    body["pageParameter"] = pageParameter(page, pageSize);
    return askPage(Groups, body, "totalAmount", total, "groupList", [&](const QJsonObject& entry) {
        groups.append(readGroup(entry));
        groups.last()->businessType = m_businessType;
    });
}

qint64 CloudGroupNet::queryMember(const CloudContentReqBase& request, FileList& members, int& total) {
    QJsonObject body = bodyFor(request.cloudID);
    body["pageParameter"] = pageParameter(request.range.toPage, request.range.pageSize);
    return askPage(Members, body, "totalMemberCount", total, "memberList", [&](const QJsonObject& entry) {
        members.append(readMember(entry));
        placeMember(*members.last(), request.cloudID);
    });
}

qint64 CloudGroupNet::queryContentList(const CloudContentReqBase& request, FileList& nodes, int& total, QString*) {
    QJsonObject body = bodyFor(request.cloudID, request.path);
    body["catalogID"] = request.catalogID.isEmpty() ? request.cloudID : request.catalogID;
    ADD_MEMBERS(body, request, filterType, catalogSortType, contentType, contentSortType, sortDirection, startNumber,
                endNumber, catalogType, contentSuffix);

    const auto placed = [&](const FilePtr& node) {
        if (!node) return node;
        node->setbusinessRootSid(request.cloudID);
        node->businessType = m_businessType;
        node->setserverParentPath(request.path);
        return node;
    };
    const auto takeFolder = [&](const QJsonObject& entry) { return placed(readCatalog(entry)); };
    const auto takeFile = [&](const QJsonObject& entry) {
        const auto file = readContent(entry);
        if (file) file->setserverFilePath(request.path + "/" + file->getsid());
        return placed(file);
    };
    return send(Contents, Call(body).reading([&](const Reply& reply) -> qint64 {
        const QJsonObject result = reply.json["getGroupContentResult"].toObject();
        if (result.isEmpty()) return REFUSED(net::Failed) << " Node of \"getGroupContentResult\" not found.";
        total = result["nodeCount"].toInt();
        const qint64 code = spaces::readEntries(result["catalogList"], takeFolder, nodes);
        return code == net::Success ? spaces::readEntries(result["contentList"], takeFile, nodes) : code;
    }));
}

// ---- folders and files ----

qint64 CloudGroupNet::createCatalog(const opCloudContentReq& request, QSharedPointer<CloudFolder>& folder) {
    if (!folder) return REFUSED(net::Failed) << " QSharedPointer is not initialization.";
    const net::Endpoint route = dynamicapi::route(*this);
    if (route.base.isEmpty()) return net::Failed;
    const bool isInRoot = request.parentCatalogID.isEmpty() || request.parentCatalogID == request.cloudID;
    QJsonObject body{{"parentCatalogId", isInRoot ? QStringLiteral("0") : request.parentCatalogID},
                     {"newCatalogName", request.newCatalogName},
                     {"groupId", request.cloudID},
                     {"account", ownerName()},
                     {"manualRename", 0}};
    if (!request.path.isEmpty()) body["path"] = request.path;

    return send(NewCatalog, Call(body).to(route).reading([&](const Reply& reply) -> qint64 {
        const QJsonObject answer = QJsonDocument::fromJson(reply.bytes).object();
        if (const qint64 result = dynamicapi::result(answer)) return result;
        const QJsonObject made = answer["data"].toObject();
        const QString id = made["catalogId"].toString();
        if (id.isEmpty()) return REFUSED(net::Failed) << " Node of \"catalogId\" is isEmpty.";
        QString path = made["path"].toString();
        if (path.isEmpty() && !request.path.isEmpty()) path = request.path + "/" + id;
        if (path.isEmpty()) {
            CLOUD_LOG(level::warning) << " createCatalog v2 path missing: data.path and request.path both "
                                         "empty, book keeping left blank";
        }
        noteNewFolder(id);
        folder->setsid(id);
        folder->setname(made["catalogName"].toString());
        folder->setpsid(isInRoot ? request.cloudID : request.parentCatalogID);
        folder->setbusinessRootSid(request.cloudID);
        folder->businessType = m_businessType;
        folder->type = 0;
        folder->setserverFilePath(path);
        folder->setserverParentPath(request.path);
        return net::Success;
    }));
}

qint64 CloudGroupNet::modifyContent(const opCloudContentReq& request, QString& problem, QString* newName) {
    QJsonObject body = bodyFor(request.cloudID, request.path);
    body[request.isDir ? "modifyCatalogName" : "contentName"] = request.newCatalogName;
    body[request.isDir ? "modifyCatalogID" : "contentID"] = request.parentCatalogID;
    body["manualRename"] = request.manualRename;
    Reply reply;
    const qint64 code = send(request.isDir ? RenameCatalog : RenameContent, Call(body), reply);
    const QString given = reply.json["catalogName"].toString();
    if (request.isDir && newName && !given.isEmpty()) *newName = given;
    if (code == result::NameRefusedByGroup || code == result::NameTakenInGroup)
        problem = reply.json["result"].toObject()["resultDesc"].toString();
    return code;
}

// The names of the members with which a request's body lists folders, files and the destination.
struct CloudGroupNet::EntryKeys {
    const char *catalogs, *contents, *destination;
};

qint64 CloudGroupNet::changeEntries(const Request& type, const EntryKeys& keys, const opCloudContentReq& request,
                                    opCloudContentRes& result) {
    // A request without any id is never sent: it is unknown what the service would do with it.
    if (spaces::idList(request.catalogList + request.contentList).isEmpty()) return net::Failed;
    QJsonObject body = bodyFor(request.cloudID);
    spaces::addIds(body, keys.catalogs, request.catalogList);
    spaces::addIds(body, keys.contents, request.contentList);
    if (*keys.destination) body[QLatin1String(keys.destination)] = request.destPath;
    Reply reply;
    const qint64 code = send(type, Call(body), reply);
    if (code != net::Success) return code;

    QStringList refusedCatalogs, refusedContents;
    spaces::addTexts(reply.json["failedCatalogIDList"], refusedCatalogs);
    spaces::addTexts(reply.json["failedContentIDList"], refusedContents);
    const qint64 catalogs =
        sortOut(code, request.catalogList, refusedCatalogs, result.doneCatalogList, result.failedCatalogList);
    const qint64 contents =
        sortOut(code, request.contentList, refusedContents, result.doneContentList, result.failedContentList);
    return catalogs == net::Success ? catalogs : contents;
}

qint64 CloudGroupNet::deleteContent(const opCloudContentReq& request, opCloudContentRes& result) {
    return changeEntries(Delete, {"deleteCatalogIDList", "deleteContentIDList", ""}, request, result);
}

qint64 CloudGroupNet::moveContent(const opCloudContentReq& request, opCloudContentRes& result) {
    return changeEntries(Move, {"moveSrcCatalogIDList", "moveSrcContentIDList", "moveDestCatalogID"}, request, result);
}

qint64 CloudGroupNet::copyToPerson(const opCloudContentReq& request, opCloudContentRes& result) {
    return changeEntries(CopyToPerson, {"catalogIDList", "contentIDList", "destProfileCatalogID"}, request, result);
}

qint64 CloudGroupNet::getContentFromPerson(const opCloudContentReq& request, opCloudContentRes& result) {
    QJsonObject body = bodyFor(request.cloudID);
    spaces::addIds(body, "uploadCatalogList", request.catalogList);
    spaces::addIds(body, "uploadContentList", request.contentList);
    body["destCatalogID"] = request.destPath;
    Reply reply;
    if (const qint64 code = send(CopyFromPerson, Call(body), reply)) return code;

    const auto takeCopies = [&](const char* key, QStringList& originals, QStringList& copies) {
        for (const QJsonValue& entry : reply.json[QLatin1String(key)].toArray()) {
            const QString original = entry.toObject()["srcId"].toString();
            const QString copy = entry.toObject()["rstId"].toString();
            if (original.isEmpty() && copy.isEmpty()) continue;
            originals.append(original);
            copies.append(copy);
        }
    };
    takeCopies("successCatalogList", result.doneCatalogList, result.newCatalogList);
    takeCopies("successContentIDList", result.doneContentList, result.newContentList);
    spaces::addTexts(reply.json["failedCatalogList"], result.failedCatalogList);
    spaces::addTexts(reply.json["failedContentIDList"], result.failedContentList);
    for (QStringList* ids : {&result.doneCatalogList, &result.doneContentList, &result.newCatalogList,
                             &result.newContentList, &result.failedCatalogList, &result.failedContentList})
        dealQstringList(*ids);
    return result.doneCatalogList.isEmpty() && result.doneContentList.isEmpty() ? net::Failed : net::Success;
}

// ---- background tasks of the service ----

qint64 CloudGroupNet::createAsyncTaks(const opCloudContentReq& request, QString& taskId) {
    QStringList catalogs = request.catalogList, contents = request.contentList;
    catalogs.removeDuplicates();
    contents.removeDuplicates();
    QJsonObject body = accountBlock();
    body["taskType"] = request.taskType;
    body["srcType"] = request.sourceType != 0 ? 2 : 3;
    if (!request.cloudID.isEmpty()) body["srcGroupID"] = request.cloudID;
    spaces::addIds(body, "contentList", contents);
    spaces::addIds(body, "catalogList", catalogs);
    body["destType"] = request.destType == 1 ? "2" : "3";
    if (!request.destCloudID.isEmpty()) body["destGroupID"] = request.destCloudID;
    if (!request.destPath.isEmpty()) body["destCatalogID"] = request.destPath.section('/', -1);
    body["destPath"] = request.destPath;
    return startBatchTask(BatchTask, request, body, taskId);
}

// ---- activity ----

qint64 CloudGroupNet::queryDynamicInfo(const CloudContentReqBase& request,
                                       QVector<QSharedPointer<UserLatestDynamicInfo>>& activities, int& total) {
    constexpr int Months = 6;
    const QDateTime now = QDateTime::currentDateTime();
    const QJsonObject body{{"operateAccount", accountBlock()["accountInfo"]},
                           {"beginTime", DateTimeToCompactString(now.addMonths(-Months))},
                           {"endTime", DateTimeToCompactString(now)},
                           {"groupID", request.cloudID},
                           {"pageParameter", pageParameter(request.range.toPage, request.range.pageSize)}};
    const qint64 code = askPage(Activity, body, "totalCount", total, "userDynamicInfoList",
                                [&](const QJsonObject& entry) { activities.append(readActivity(entry)); });
    if (code != net::Success) return code;
    // All times are texts like "2024-05-01 14:30:00", so they can be compared as texts. Entries without a time come
    // last.
    std::stable_sort(activities.begin(), activities.end(),
                     [](const auto& a, const auto& b) { return a->createTime > b->createTime; });
    return code;
}

qint64 CloudGroupNet::createUserDynamicInfo(FilePtr node) {
    if (!node) return REFUSED(net::Failed) << " QSharedPointer is not initialization.";
    QJsonObject file{{"contentType", 0}, {"contentID", node->getsid()}, {"contentName", node->getname()}};
    if (node.dynamicCast<CloudFile>()) file["contentSize"] = QString::number(node->size.loadAcquire());
    QJsonObject activity = bodyFor(node->getbusinessRootSid());
    activity["dynamicType"] = 1;
    activity["userDynamicContentInfoList"] = QJsonArray{file};
    return send(NewActivity, Call(QJsonObject{{"userDynamicInfo", activity}}));
}
