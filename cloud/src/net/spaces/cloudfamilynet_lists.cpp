// Lists of families, and of a family's folders, files, albums, members and activity.
#include <QJsonDocument>
#include <QObject>

#include "base/files/cxfileinfo.h"
#include "base/log.h"
#include "base/records/namedmembers.h"
#include "familykinds.h"
#include "jsontexts.h"
#include "net/businesstype.h"
#include "net/spaces/cloudfamilynet.h"

using spaces::jsonRequest;

namespace {

const Request Families = jsonRequest("CloudFamilyNet::queryList", "/orvAlbum/openApi/queryFamilyCloud");
const Request Members = jsonRequest("CloudFamilyNet::queryMember", "/orvAlbum/openApi/queryCloudMemberV3");
const Request FolderContents =
    jsonRequest("CloudFamilyNet::queryFamilyContentList", "/orvAlbum/openApi/queryContentListV3").repeatable();
const Request AlbumContents =
    jsonRequest("CloudFamilyNet::queryPhotoContentList", "/orvAlbum/openApi/queryContentInfoV2").repeatable();
const Request Albums =
    jsonRequest("CloudFamilyNet::quertFamilyPhotoList", "/orvAlbum/openApi/queryCloudPhoto").repeatable();
const Request FixedCatalogs = jsonRequest("CloudFamilyNet::getCatalogInfo", "/orvAlbum/openApi/getCatalogInfos");
const Request Activity = jsonRequest("CloudFamilyNet::queryDynamicInfo", "/orvAlbum/openApi/queryDynamicInfoList");

// The suffixes of the files that albums show, in the form that the service wants.
const char* const PhotoSuffixes =
    "BMP|ILBM|PCX|TIF|TIFF|IFF|GIF|JPG|JPEG|TGA|EXIF|SVG|PDF|PDD|PSD|CDR|PCD|EPS|ANI|PCX|DXF|UFO|LIC|FLI|FLC|"
    "EPS|"
    "PNG|HDRI|RAW|WMF|FLIC|EMF|HEIC|HEIF|LIVP|ICO|"
    "TS|TP|EVO|M2TS|MKV|OGM|MOV|SCM|CSF|PMP|FLASH|AVC|PMPAVC|MOV|AVI|3GP|RM|FLV|WMV|MPEG|MPEG1|MPEG2|MPEG4|"
    "VCD|"
    "DVD|MPG|SVCD|QT|RMVB|ASF|DIVX|DAT|MP4|MNG|PPM|XVID|NAVI|VOB|AVS|NSV|SWF|HEIC|HEIF|TOD";

QJsonObject pageInfo(int page, int size) { return {{"pageNum", page}, {"pageSize", size}}; }

// Some answers write this number as text.
int totalCount(const Reply& reply) { return int(spaces::number(reply.json["totalCount"])); }

// For the host, 4 means files of all types, and 0 that no type was chosen. For the service, 0 means all types.
void addContentType(QJsonObject& body, int type) {
    constexpr int Everything = 4;
    if (type != 0) body["contentType"] = type == Everything ? 0 : type;
}

// ---- functions that read one entry of a list; null for a file or folder without valid ids or size ----

QSharedPointer<CloudFolder> readFolder(const QJsonObject& entry) {
    const auto folder = QSharedPointer<CloudFolder>::create();
    take(entry, *folder, at("catalogID", &CloudFolder::setsid), at("catalogName", &CloudFolder::setname),
         at("creatorNickname", &CloudFolder::setuploader), at("createTime", &CloudFolder::setcreateTime),
         at("lastUpdateTime", &CloudFolder::setupdateTime));
    if (folder->getsid().isEmpty()) {
        CLOUD_LOG(level::critical) << " value of catalogID is empty";
        return {};
    }
    return folder;
}

// The names of three members that differ between files in folders and files in albums.
struct FileKeys {
    const char *parent, *modifier, *updated;
};

QSharedPointer<CloudFile> readFile(const QJsonObject& entry, const FileKeys& keys) {
    const auto file = QSharedPointer<CloudFile>::create();
    take(entry, *file, at("contentID", &CloudFile::setsid), at(keys.parent, &CloudFile::setpsid),
         at(keys.modifier, &CloudFile::setmodifier), at("contentName", &CloudFile::setname),
         at("digest", &CloudFile::setMD5), at("bigthumbnailURL", &CloudFile::setbigThumbnailUrl),
         at("thumbnailURL", &CloudFile::setthumbnailUrl), at("presentURL", &CloudFile::setpresentUrl),
         at("presentLURL", &CloudFile::setpresentLUrl), at("presentHURL", &CloudFile::setpresentHUrl),
         at("uploaderNickName", &CloudFile::setuploader), at("createTime", &CloudFile::setuploadTime));
    const qint64 size = spaces::number(entry["contentSize"]);
    if (file->getsid().isEmpty() || size < 0 || file->getpsid().isEmpty()) {
        CLOUD_LOG(level::critical) << " value of contentID is empty or size of file is less than zero.";
        return {};
    }
    file->size = size;
    file->currentSize = size;
    file->setupdateTime(spaces::time(entry[QLatin1String(keys.updated)]));
    const QJsonObject camera = entry["exif"].toObject(), more = entry["extInfo"].toObject();
    if (!camera.isEmpty()) file->setcreateTime(spaces::time(camera["createTime"]));
    if (!more.isEmpty()) {
        const QString account = more["uploader"].toString();
        file->setuploaderAccount(account.isEmpty() ? entry["uploader"].toString() : account);
        file->setDuration(spaces::number(more["duration"]));
    }
    return file;
}

QSharedPointer<CloudFile> readFolderFile(const QJsonObject& entry) {
    const auto file = readFile(entry, {"parentCatalogID", "uploader", "lastUpdateTime"});
    if (!file || !entry["exif"].toObject().isEmpty()) return file;
    const QJsonValue taken = entry["shottime"];
    file->setcreateTime(spaces::time(taken.toString().isEmpty() ? entry["createTime"] : taken));
    return file;
}

// Reads where a picture was taken. address is a text that contains a JSON object.
void readPlace(const QString& address, CloudFile& file) {
    const QJsonObject place = QJsonDocument::fromJson(address.toUtf8()).object();
    if (place.isEmpty()) return;
    file.setlatitude(place["la"].toVariant().toDouble());  // a number, or a text that holds one
    file.setlongitude(place["lo"].toVariant().toDouble());
    take(place, file, at("shotCountry", &CloudFile::setshotCountry), at("province", &CloudFile::setprovince),
         at("city", &CloudFile::setcity), at("district", &CloudFile::setdistrict),
         at("cityCode", &CloudFile::setcityCode));
    file.setshotArea(file.getshotCountry() + file.getprovince() + file.getcity() + file.getcityCode());
}

QSharedPointer<CloudFile> readAlbumFile(const QJsonObject& entry) {
    const auto file = readFile(entry, {"parentCatalogId", "modifier", "updateTime"});
    if (!file) return file;
    for (const char* key : {"uploader", "sign"}) {  // used if the uploader's nickname is missing
        if (file->getuploader().isEmpty()) file->setuploader(entry[QLatin1String(key)].toString());
    }
    const QJsonObject more = entry["extInfo"].toObject();
    if (more.isEmpty()) return file;
    file->setshotTime(spaces::time(more["shotTime"]));
    readPlace(more["address"].toString(), *file);
    return file;
}

QSharedPointer<CloudPhoto> readAlbum(const QJsonObject& entry) {
    const auto album = QSharedPointer<CloudPhoto>::create();
    take(entry, *album, at("photoID", &CloudPhoto::setsid), at("photoName", &CloudPhoto::setname),
         at("photoCoverID", &CloudPhoto::setphotoCoverID), at("photoCoverURL", &CloudPhoto::setphotoCoverURL),
         at("createTime", &CloudPhoto::setcreateTime), at("lastUpdateTime", &CloudPhoto::setupdateTime),
         at("uploadTime", &CloudPhoto::setuploadTime), at("themeDate", &CloudPhoto::setthemeDate));
    take(entry["commonAccountInfo"].toObject(), *album, at("account", &CloudPhoto::setcommonAccount),
         at("accountType", &CloudPhoto::setcommonAccountType));
    take(entry["accountInfo"].toObject(), *album, at("account", &CloudPhoto::setownerAccount),
         at("accountType", &CloudPhoto::setownerAccountType));
    album->type = family::Album;
    READ_MEMBERS(entry, *album, photoType, theme, contentNum);
    return album;
}

QSharedPointer<CloudFamily> readFamily(const QJsonObject& entry) {
    const auto family = QSharedPointer<CloudFamily>::create();
    take(entry, *family, at("cloudID", &CloudFamily::setsid), at("cloudID", &CloudFamily::setbusinessRootSid),
         at("cloudName", &CloudFamily::setname), at("nickname", &CloudFamily::setcreatorNickName),
         at("cloudNickName", &CloudFamily::setcloudNickName), at("cloudDesc", &CloudFamily::setcloudDesc),
         at("createTime", &CloudFamily::setcreateTime), at("lastUpdateTime", &CloudFamily::setupdateTime),
         at("uploadTime", &CloudFamily::setuploadTime));
    READ_MEMBERS(entry, *family, cloudType, hiddenOnTv);
    const QJsonObject account = entry["commonAccountInfo"].toObject();
    family->setaccountInfo({account["account"].toString(), account["accountType"].toString()});
    family->upgradeResult = entry["extInfo"].toObject()["upgradeResult"].toInt();
    return family;
}

QSharedPointer<FamilyMember> readMember(const QJsonObject& entry) {
    const auto member = QSharedPointer<FamilyMember>::create();
    take(entry, *member, at("nickname", &FamilyMember::setname), at("cloudNickName", &FamilyMember::setcloudNickName),
         at("userImageURL", &FamilyMember::setuserImageURL), at("userImageID", &FamilyMember::setuserImageID),
         at("createTime", &FamilyMember::setcreateTime));
    take(entry["commonAccountInfo"].toObject(), *member, at("account", &FamilyMember::setsid),
         at("account", &FamilyMember::setmemberAccount), at("accountType", &FamilyMember::setmemberAccountType));
    member->isDefaultHeadPicture = entry["isDefaultHeadPicture"].toBool();
    READ_MEMBERS(entry, *member, relation, hiddenOnTv);
    return member;
}

QSharedPointer<UserLatestDynamicInfo> readActivity(const QJsonObject& entry) {
    const auto activity = QSharedPointer<UserLatestDynamicInfo>::create();
    const QJsonObject account = entry["commonAccountInfo"].toObject();
    READ_MEMBERS(entry, *activity, dynamicID, dynamicType);
    activity->dynamicTitle = entry["msgTitle"].toString();
    READ_MEMBERS(account, *activity, accountName, accountType);
    activity->nickName = entry["nickName"].toString();
    activity->spaceID = entry["cloudID"].toString();
    activity->createTime = entry["createTime"].toString();
    return activity;
}

}  // namespace

void CloudFamilyNet::place(CloudFileBase& node, const QString& familyId, const QString& path, int businessType) const {
    node.setbusinessRootSid(familyId);
    node.businessType = businessType;
    node.setserverFilePath(path + "/" + node.getsid());
    node.setserverParentPath(path);
}

// ---- files and folders ----

qint64 CloudFamilyNet::queryContentList(const CloudContentReqBase& request, FileList& nodes, int& total,
                                        QString* path) {
    switch (request.catalogType) {
        case family::Albums: return queryAlbums(request, nodes, total);
        case family::Album: return queryAlbum(request, nodes, total);
        default: return queryFolder(request, nodes, total, path);
    }
}

qint64 CloudFamilyNet::queryFolder(const CloudContentReqBase& request, FileList& nodes, int& total, QString* path) {
    const QString& familyId = request.cloudID;
    const QString folderId = request.catalogID.isEmpty() ? familyId : request.catalogID;
    QJsonObject body = bodyFor(familyId, request.path);
    body["cloudType"] = 1;
    addContentType(body, request.contentType);
    body["contentSortType"] = request.contentSortType;
    body["catalogSortType"] = request.catalogSortType > 1 ? 0 : request.catalogSortType;
    body["sortDirection"] = request.sortDirection;
    body["pageInfo"] = pageInfo(request.range.toPage, request.range.pageSize);
    body["catalogType"] = family::catalogKind(request.catalogType).catalogType;

    return send(FolderContents, Call(body).reading([&](const Reply& reply) -> qint64 {
        const QString here = reply.json["path"].toString();
        total = totalCount(reply);
        if (path) *path = here;
        if (request.catalogType == 0 && folderId == familyId && request.range.toPage == 1) {
            // The host shows the family's music as a folder in the family's root. The service's list of the root lacks
            // this folder, so it is added here.
            const auto music = QSharedPointer<CloudFolder>::create();
            music->setname(QObject::tr("FamilyMusic"));
            music->setsid(familyId + "FamilyMusicId");
            music->setpsid(familyId);
            music->setbusinessRootSid(familyId);
            music->setserverParentPath(here);
            music->setcreateTime(QDateTime::currentDateTime());
            music->setupdateTime(music->getcreateTime());
            music->businessType = m_businessType;
            music->type = family::Music;
            music->isFixedDir = 1;
            nodes.append(music);
        }
        const auto placed = [&](const CloudFileBasePtr& node) {
            if (node) place(*node, familyId, here, m_businessType);
            return node;
        };
        const auto takeFolder = [&](const QJsonObject& entry) {
            const auto folder = readFolder(entry);
            if (folder) folder->setpsid(folderId);
            return placed(folder);
        };
        const auto takeFile = [&](const QJsonObject& entry) {
            const auto file = readFolderFile(entry);
            if (file && request.catalogType == family::Music) file->type = family::MusicFile;
            return placed(file);
        };
        const qint64 code = spaces::readEntries(reply.json["cloudCatalogList"], takeFolder, nodes);
        return code == net::Success ? spaces::readEntries(reply.json["cloudContentList"], takeFile, nodes) : code;
    }));
}

bool CloudFamilyNet::isListedInAlbums(const QString& fileName) {
    return QString(PhotoSuffixes).split('|').contains(CXFileInfo(fileName).suffix().toUpper());
}

qint64 CloudFamilyNet::queryAlbum(const CloudContentReqBase& request, FileList& nodes, int& total) {
    // The host's sort orders 5 and 6 have the numbers 4 and 5 at the service.
    const int sort = request.contentSortType;
    QJsonObject body = accountBlock();
    body["isSumnum"] = 1;
    body["contentSuffix"] = PhotoSuffixes;
    body["contentSortType"] = sort == 5 || sort == 6 ? sort - 1 : sort;
    addContentType(body, request.contentType);
    ADD_MEMBERS(body, request, sortDirection, startNumber, endNumber, catalogID);

    return send(AlbumContents, Call(body).reading([&](const Reply& reply) -> qint64 {
        const QJsonObject result = reply.json["getDiskResult"].toObject();
        const auto take = [&](const QJsonObject& entry) -> CloudFileBasePtr {
            const auto file = readAlbumFile(entry);
            if (!file) return {};
            file->type = family::AlbumFile;
            place(*file, request.cloudID, request.path, FamilyAlbumSpace);
            return file;
        };
        total = result["nodeCount"].toInt();
        return spaces::readEntries(result["contentList"], take, nodes);
    }));
}

qint64 CloudFamilyNet::queryAlbums(const CloudContentReqBase& request, FileList& nodes, int& total) {
    QJsonObject body = bodyFor(request.cloudID);
    body["pageInfo"] = pageInfo(request.range.toPage, request.range.pageSize);
    return askPage(Albums, body, "totalCount", total, "cloudPhotoList", [&](const QJsonObject& entry) {
        nodes.append(readAlbum(entry));
        nodes.last()->setpsid(request.cloudID);
        place(*nodes.last(), request.cloudID, family::AlbumRoot, FamilyAlbumSpace);
    });
}

qint64 CloudFamilyNet::getCatalogInfo(const CloudContentReqBase& request,
                                      QVector<QSharedPointer<CloudFolder>>& folders) {
    const family::CatalogKind& kind = family::catalogKind(request.catalogType);
    QJsonObject body = bodyFor(request.cloudID);
    body["catalogType"] = kind.catalogType;
    return send(FixedCatalogs, Call(body).reading([&](const Reply& reply) -> qint64 {
        for (const QJsonValue& entry : reply.json["catalogInfoList"].toArray()) {
            const auto folder = readFolder(entry.toObject());
            if (!folder) return net::Failed;
            if (request.catalogType == family::Music) folder->setname(QObject::tr("FamilyMusic"));
            folder->type = request.catalogType;
            folder->isFixedDir = 1;
            folder->setpsid(request.catalogID.isEmpty() ? request.cloudID : request.catalogID);
            place(*folder, request.cloudID, kind.rootPath, m_businessType);
            folders.append(folder);
        }
        return net::Success;
    }));
}

// ---- families, members, activity ----

qint64 CloudFamilyNet::queryList(FileList& families, int& total, const QString& familyId, const int& page,
                                 const int& pageSize) {
    QJsonObject body = bodyFor(familyId);
    body["pageInfo"] = pageInfo(page, pageSize);
    return askPage(Families, body, "totalCount", total, "familyCloudList", [&](const QJsonObject& entry) {
        families.append(readFamily(entry));
        families.last()->businessType = m_businessType;
    });
}

qint64 CloudFamilyNet::queryMember(const CloudContentReqBase& request, FileList& members, int& total) {
    QJsonObject body = bodyFor(request.cloudID);
    body["pageInfo"] = pageInfo(request.range.toPage, request.range.pageSize);
    body["filter"] = request.filterType;
    body["sortDirection"] = request.sortDirection;
    body["returnType"] = 2;
    const int before = members.size();
    const qint64 code = askPage(Members, body, "totalCount", total, "cloudMemberList", [&](const QJsonObject& entry) {
        members.append(readMember(entry));
        placeMember(*members.last(), request.cloudID);
    });
    if (code == net::Success)
        CLOUD_LOG_BAR(level::warning, "FAMILY", "Classify")
            << " family get mem list frome server susscess ,mem list size " << members.size() - before;
    return code;
}

qint64 CloudFamilyNet::queryDynamicInfo(const CloudContentReqBase& request,
                                        QVector<QSharedPointer<UserLatestDynamicInfo>>& activities, int& total) {
    QJsonObject body = accountBlock();  // without a family's id: asks for the activity in all the account's families
    body["pageInfo"] = pageInfo(request.range.toPage, request.range.pageSize);
    return askPage(Activity, body, "totalCount", total, "DynamicInfo",
                   [&](const QJsonObject& entry) { activities.append(readActivity(entry)); });
}
