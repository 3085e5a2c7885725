#include <QFileInfo>
#include <algorithm>

#include "account/accountwatch.h"
#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/records/notify.h"
#include "disk/classicmanager.h"
#include "net/businesstype.h"
#include "net/cloudnetfactory.h"

namespace {

constexpr int AlbumKind = 112, AlbumContentKind = 110, MusicKind = 113;
const QString DriveRoot = QStringLiteral("00019700101000000001");

QString firstPath(const QStringList& files, const QStringList& folders) {
    return files.isEmpty() ? folders.value(0) : files.first();
}

// Returns the items' ids. If the page has only sent paths, the last part of each path is the id.
QStringList idsOf(const QStringList& ids, const QStringList& paths) {
    QStringList found = ids;
    if (ids.isEmpty())
        for (const QString& path : paths) found += path.section('/', -1);
    return found;
}

// Returns Failed if the service has left out some items. Otherwise a caller could take them for copied, and delete the
// originals.
qint64 codeOf(qint64 code, const opCloudContentRes& result) {
    if (code != net::Success || (result.failedCatalogList.isEmpty() && result.failedContentList.isEmpty())) return code;
    CLOUD_LOG(level::critical) << " left out: catalogs = " << result.failedCatalogList
                               << ", contents = " << result.failedContentList;
    return net::Failed;
}

// Returns whether the service would put the items on the personal disk instead of in the target space. That depends on
// `client`, the space whose client sends the request:
// - Family or group: only targets in a space of the same kind work. All others end up on the personal disk.
// - Personal disk: the request names only the target folder. The root folder has the same id in most spaces, so the
//   service would take it for that of the personal disk.
bool landsOnOwnDrive(int client, const opCloudContentReq& request) {
    const int to = request.destType;
    const bool isOfItsKind = to == client || (isFamilySpace(to) && isFamilySpace(client));
    if (isOfItsKind || !(isSharedSpace(to) || to == SafeBoxSpace)) return false;
    const QString folder = request.destPath.section('/', -1);
    return client != PersonalSpace || folder.isEmpty() || folder == DriveRoot;
}

}  // namespace

void ClassicManager::tellDone(const AccountWatch& watch, int operation, qint64 code, int requestSeq,
                              const QString& requestTag, const CloudFolder& folder) {
    if (watch.hasLeft()) return;  // the user has logged out, or another one has logged in
    H5ResponseCommon answer;
    answer.requestTag = requestTag;
    answer.requestSeq = requestSeq;
    answer.operateType = operation;
    answer.result = int(code);
    if (operation == H5ResponseCommon::CreateFolder) {
        answer.sid = folder.getsid();
        answer.name = folder.getname();
        answer.serverFilePath = folder.getserverFilePath();
    }
    ExecNotify(NotifyGeneral, EventOperationDone, &answer);
}

// ---- creating, deleting, moving and renaming ----

qint64 ClassicManager::createDir(const H5CreateDirParam& param, QSharedPointer<CloudFolder>& folder) {
    const Net client = clientFor(param.account, param.type);
    if (!client) return net::Failed;
    opCloudContentReq request;
    request.cloudID = param.groupId;
    request.parentCatalogID = param.parentId;
    request.newCatalogName = param.name;
    request.path = param.parentPath;
    request.catalogType = param.type == FamilyAlbumSpace ? AlbumKind : 0;
    return client->createCatalog(request, folder);
}

qint64 ClassicManager::h5CreateDir(const H5CreateDirParam& param) {
    const AccountWatch watch(param.account);
    auto folder = QSharedPointer<CloudFolder>::create();
    const qint64 code = createDir(param, folder);
    tellDone(watch, H5ResponseCommon::CreateFolder, code, param.requestSeq, param.requestTag,
             folder ? *folder : CloudFolder());
    if (code != net::Success)
        CLOUD_LOG(level::critical) << " type = " << param.type << ", parentId = " << param.parentId
                                   << ", name = " << param.name << ", err = " << code;
    return code;
}

qint64 ClassicManager::deleteContent(const H5DeleteContentsParam& param) {
    const Net client = clientFor(param.account, param.businessType);
    if (!client) return net::Failed;
    opCloudContentReq request;
    request.cloudID = param.cloudID;
    request.catalogType = getCloudFileBaseType(param.h5CatalogType, param.businessType, false);
    request.catalogList = param.directoryPaths;
    request.contentList = param.filePaths;
    if (isFamilySpace(param.businessType) && !param.filePaths.isEmpty()) {
        request.path = folderOf(param.filePaths.first());
        request.contentList = idsOf(param.fileIds, param.filePaths);
    }
    opCloudContentRes result;
    qint64 code = net::Success;
    if (param.businessType == FamilyAlbumSpace) {
        // Each album needs its own request, which can't contain files.
        opCloudContentReq album = request;
        album.catalogType = AlbumKind;
        album.contentList.clear();
        for (const QString& id :
             param.directoryPaths.isEmpty() ? QStringList() : idsOf(param.directoryIds, param.directoryPaths)) {
            album.catalogList = QStringList{id};
            const qint64 ofAlbum = client->deleteContent(album, result);
            if (code == net::Success) code = ofAlbum;
        }
        request.catalogType = AlbumContentKind;
        request.catalogList.clear();
    }
    const bool hasMore =
        param.businessType != FamilyAlbumSpace || !request.contentList.isEmpty() || param.directoryPaths.isEmpty();
    if (hasMore) {
        const qint64 ofRest = client->deleteContent(request, result);
        if (code == net::Success) code = ofRest;
    }
    return codeOf(code, result);
}

qint64 ClassicManager::h5DeleteContent(const H5DeleteContentsParam& param) {
    const AccountWatch watch(param.account);
    const qint64 code = deleteContent(param);
    tellDone(watch, H5ResponseCommon::Delete, code, param.requestSeq, param.requestTag, CloudFolder());
    if (code != net::Success)
        CLOUD_LOG(level::critical) << " businessType = " << param.businessType << ", fileIds = " << param.fileIds
                                   << ", directoryIds = " << param.directoryIds << ", err = " << code;
    return code;
}

qint64 ClassicManager::moveContent(const H5MoveContentsParam& param) {
    const Net client = clientFor(param.account, param.businessType);
    if (!client) return net::Failed;
    opCloudContentReq request;
    request.cloudID = param.cloudID;
    request.contentList = param.filePaths;
    request.catalogList = param.directoryPaths;
    request.destPath = param.toDirectoryPath;
    opCloudContentRes result;
    const qint64 code = client->moveContent(request, result);
    return codeOf(code, result);
}

qint64 ClassicManager::h5MoveContent(const H5MoveContentsParam& param) {
    const AccountWatch watch(param.account);
    const qint64 code = moveContent(param);
    tellDone(watch, H5ResponseCommon::Move, code, param.requestSeq, param.requestTag, CloudFolder());
    if (code != net::Success)
        CLOUD_LOG(level::critical) << " businessType = " << param.businessType << ", fileIds = " << param.fileIds
                                   << ", directoryIds = " << param.directoryIds << ", dstDirId = " << param.dstDirId
                                   << ", err = " << code;
    return code;
}

qint64 ClassicManager::rename(const H5RenameParam& param, QString& problem, QString* newName) {
    const Net client = clientFor(param.userID, param.businessType);
    if (!client) return net::Failed;
    opCloudContentReq request;
    request.cloudID = param.cloudID;
    request.parentCatalogID = param.contentSid;
    request.newCatalogName = param.newName;
    request.isDir = param.isDir;
    request.path = param.path;
    request.catalogType = param.isDir && param.businessType == FamilyAlbumSpace ? AlbumKind : param.catalogType;
    const qint64 code = client->modifyContent(request, problem, newName);
    if (code != net::Success)
        CLOUD_LOG(level::critical) << " newName = " << param.newName << ", sid = " << param.contentSid
                                   << ", isDir = " << param.isDir << ", businessType = " << param.businessType
                                   << ", err = " << code;
    return code;
}

// ---- disk size and versions of a file ----

qint64 ClassicManager::h5GetDiskInfo(const H5GetDiskInfoParam& param) {
    const auto info = QSharedPointer<CloudDiskInfo>::create();
    const QString account = accountOf(param.userID);
    const AccountWatch watch(account);
    qint64 code = net::Failed;
    // These are always the sizes of the family space, whatever type the page has sent.
    const Net client = account.isEmpty() ? Net() : CloudNetFactory::create(account, FamilySpace, {}, &code);
    if (client) code = client->getDiskInfo(*info);

    if (watch.hasLeft()) return code;  // the user has logged out, or another one has logged in
    H5ResponseGetDiskInfo answer;
    answer.requestTag = param.requestTag;
    answer.requestSeq = param.requestSeq;
    answer.type = param.type;
    answer.diskInfo = info;
    answer.result = int(code);
    ExecNotify(NotifyGeneral, EventDiskSize, &answer);
    if (code != net::Success)
        CLOUD_LOG(level::critical) << " type = " << param.type << ", userID = " << param.userID << ", err = " << code;
    return code;
}

qint64 ClassicManager::h5GetFileVerInfo(const CloudContentReqBase& request, QVector<CloudFile>& versions) {
    const Net client = clientFor(request.account, request.businessType);
    return client ? client->getFileVerInfo(request.contentID, request.path, versions) : net::Failed;
}

qint64 ClassicManager::h5MgtFileVer(const CloudContentReqBase& request, const QString version) {
    const Net client = clientFor(request.account, request.businessType);
    return client ? client->mgtFileVer(request.contentID, request.path, version) : net::Failed;
}

// ---- copies, and jobs that the service does in the background ----

qint64 ClassicManager::startTask(const QString& account, int space, const opCloudContentReq& request, QString& taskId) {
    // Don't send a request that names no item: nobody knows what the service would do.
    const QStringList named = request.catalogList + request.contentList;
    const bool namesNothing = std::all_of(named.begin(), named.end(), [](const QString& id) { return id.isEmpty(); });
    if (namesNothing || landsOnOwnDrive(space, request)) return net::Failed;
    const Net client = clientFor(account, space);
    return client ? client->createAsyncTaks(request, taskId) : net::Failed;
}

qint64 ClassicManager::h5CopyContents(const H5TransferContentsParam& param) {
    const auto either = [](const QStringList& paths, const QStringList& ids) { return paths.isEmpty() ? ids : paths; };
    opCloudContentReq request;
    request.cloudID = param.cloudID;
    request.destCloudID = param.destCloudID;
    request.catalogType = getCloudFileBaseType(param.srcCatalogType, param.srcBusinessType, false);
    request.destCatalogType = getCloudFileBaseType(param.dstCatalogType, param.dstBusinessType, false);
    request.catalogList = either(param.directoryPaths, param.directoryIds);
    request.contentList = either(param.filePaths, param.fileIds);
    request.destPath = param.toDirectoryPath.isEmpty() ? param.dstDirId : param.toDirectoryPath;

    const int from = param.srcBusinessType, to = param.dstBusinessType;
    const Net client = clientFor(param.account, from == PersonalSpace ? to : from);
    if (!client) return net::Failed;
    opCloudContentRes result;
    if (from != to && from == PersonalSpace) {
        if (!request.destCloudID.isEmpty()) request.cloudID = request.destCloudID;
        const qint64 code = client->getContentFromPerson(request, result);
        return codeOf(code, result);
    }
    if (from != to && to == PersonalSpace) {
        const qint64 code = client->copyToPerson(request, result);
        return codeOf(code, result);
    }
    if (from == to && (request.catalogType == MusicKind || request.destCatalogType == MusicKind)) {
        const QString first = request.contentList.value(0);
        request.path = first.contains('/') ? folderOf(first) : first;
        request.contentList = idsOf(param.fileIds, param.filePaths);
    }
    const qint64 code = client->copyContents(request, result);
    return codeOf(code, result);
}

qint64 ClassicManager::h5TransferContentsAsync(const H5TransferContentsParam& param, QString& taskId) {
    const int from = param.srcBusinessType, to = param.dstBusinessType;
    const bool intoFamily =
        from == PersonalSpace && (to == FamilySpace || (m_facts.copiesAnywhere && isFamilySpace(to)));
    const bool intoGroup = from == PersonalSpace && to == GroupSpace && m_facts.copiesAnywhere;
    opCloudContentReq request;
    request.taskType = 1;
    request.cloudID = param.cloudID;
    request.destCloudID = param.destCloudID;
    request.catalogType = param.srcCatalogType;
    request.destCatalogType = param.dstCatalogType;
    request.sourceType = from;
    request.destType = to;
    request.catalogList = isOwnSpace(from) ? param.directoryIds : param.directoryPaths;
    request.contentList = isOwnSpace(from) ? param.fileIds : param.filePaths;
    const bool byId = (isOwnSpace(from) || to == PersonalSpace) && !intoFamily && !intoGroup;
    request.destPath = byId ? param.dstDirId : param.toDirectoryPath;
    if (intoFamily) {
        for (QString& file : request.contentList)
            if (!file.isEmpty()) file.prepend(DriveRoot + "/");  // an empty id would name the whole disk
        if (!m_facts.copiesAnywhere) request.catalogList = param.directoryPaths;
        for (int i = 0; m_facts.copiesAnywhere && i < request.catalogList.size(); ++i) {
            const QString path = param.directoryPaths.value(i, "/");
            if (path != "/" && !request.catalogList[i].isEmpty()) request.catalogList[i].prepend(path + "/");
        }
    }
    if (m_facts.takesRoute) {
        request.routeMode = param.routeMode;
        request.routeUrl = param.routeUrl;
    }
    const int space = intoFamily ? int(FamilySpace) : intoGroup ? int(GroupSpace) : from;
    return startTask(param.account, space, request, taskId);
}

qint64 ClassicManager::h5DeleteContentsAsync(const H5DeleteContentsParam& param, QString& taskId) {
    // In a family, request.path is the first item's path without its last part. But a path with fewer than four parts
    // is sent whole.
    constexpr int ShortestWithFolder = 4;
    const bool byId = isOwnSpace(param.businessType) || isFamilySpace(param.businessType);
    opCloudContentReq request;
    request.taskType = 2;
    request.cloudID = param.cloudID;
    request.catalogType = param.h5CatalogType;
    request.sourceType = request.destType = param.businessType;
    request.actionType = param.actionType;
    request.catalogList = byId ? idsOf(param.directoryIds, param.directoryPaths) : param.directoryPaths;
    request.contentList = byId ? idsOf(param.fileIds, param.filePaths) : param.filePaths;
    if (isFamilySpace(param.businessType)) {
        const QString first = firstPath(param.filePaths, param.directoryPaths);
        request.path = first.count('/') + 1 >= ShortestWithFolder ? folderOf(first) : first;
    }
    return startTask(param.account, param.businessType, request, taskId);
}

qint64 ClassicManager::h5MoveContentsAsync(const H5MoveContentsParam& param, QString& taskId) {
    // CloudDiskManager (copiesAnywhere) lets moves into the safe box fail: the safe box's client refuses all moves.
    const bool intoSafeBox = m_facts.copiesAnywhere && param.dstBusinessType == SafeBoxSpace;
    const bool byId = isOwnSpace(param.businessType);
    opCloudContentReq request;
    request.taskType = 3;
    request.cloudID = request.destCloudID = param.cloudID;
    request.catalogType = param.srcCatalogType;
    request.destCatalogType = param.dstCatalogType;
    request.sourceType = param.businessType;
    request.destType = param.dstBusinessType;
    request.actionType = -1;  // not needed for a move
    request.catalogList = byId ? param.directoryIds : param.directoryPaths;
    request.contentList = byId ? param.fileIds : param.filePaths;
    request.destPath = byId ? param.dstDirId : param.toDirectoryPath;
    if (param.businessType == FamilySpace) {
        const QString first = firstPath(param.filePaths, param.directoryPaths);
        request.path = first.contains('/') ? folderOf(first) : first;
        request.contentList = idsOf(param.fileIds, param.filePaths);
    }
    return startTask(param.account, intoSafeBox ? int(SafeBoxSpace) : param.businessType, request, taskId);
}

qint64 ClassicManager::h5QueryTaskAsync(const H5QueryBatchsDetailParam& param, AsyncTaskInfo& info) {
    const Net client = clientFor(param.account, param.businessType);
    if (!client) return net::Failed;
    return client->queryAsyncTask(param.taskID, info, m_facts.takesRoute ? param.routeUrl : QString());
}

// ---- captured videos ----

qint64 ClassicManager::createVideoCapDir(QString account, QString& catalogId) {
    qint64 code;
    const auto client = personalNet(account, code);
    if (!client) return net::Failed;
    code = client->createVideoCaptureCatalog(catalogId);
    if (code != net::Success) return code;
    m_videoCapDirId.set(catalogId);
    return code;
}

qint64 ClassicManager::uploadCapVideo(QString account, QString filePath) {
    qint64 code;
    const auto client = personalNet(account, code);
    if (!client) return net::Failed;
    QString catalogId;
    code = client->createVideoCaptureCatalog(catalogId);
    if (code != net::Success) return code;
    CloudNetUploadResponse answer;
    code = client->uploadCaptureVideo(catalogId, filePath, answer);
    if (code == net::Success && answer.isNeedUpload) {
        CloudNetUploadFileRequest file;
        file.url = answer.redirectionUrl;
        file.taskID = answer.uploadTaskID;
        file.fileName = QFileInfo(filePath).fileName();
        file.totalSize = getFileSize(filePath);
        code = client->uploadEx(filePath, file, {}, true);
    }
    if (code == net::Success) m_videoCapUpload = 1;
    return code;
}

void ClassicManager::noteUploaded(const CloudFileBase& file) {
    const QString folder = m_videoCapDirId.get();
    if (!folder.isEmpty() && file.getpsid() == folder) m_videoCapUpload = 1;
}
