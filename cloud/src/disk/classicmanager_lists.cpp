#include "base/refused.h"
#include "disk/catalogtypes.h"
#include "disk/classicmanager.h"
#include "net/businesstype.h"
#include "net/cloudnetfactory.h"
#include "net/patience.h"
#include "net/resultcodes.h"
#include "sharedlisting.h"

namespace {

using FileVector = QVector<QSharedPointer<CloudFileBase>>;

CloudContentReqBase pageRequest(const H5fileListParam& param) {
    CloudContentReqBase request;
    request.account = param.account;
    request.businessType = param.type;
    request.startNumber = param.begin();
    request.endNumber = param.end();
    request.range = param;
    return request;
}

CloudContentReqBase folderRequest(const H5fileListParam& param) {
    CloudContentReqBase request = pageRequest(param);
    request.catalogID = param.catalogID;
    request.cloudID = param.cloudID;
    request.path = param.path;
    request.filterType = param.filterType;
    request.catalogSortType = param.catalogSortType;
    request.contentSortType = param.contentSortType;
    request.sortDirection = param.sortDirection;
    return request;
}

}  // namespace

ClassicManager::Net ClassicManager::clientFor(const QString& account, int businessType) {
    return CloudNetFactory::create(account, businessType, {});
}

ClassicManager::Net ClassicManager::getCloudNetEx(QSharedPointer<CloudFileBase> node, qint64& code, int businessType) {
    code = net::Failed;
    const QString account = node ? accountOf(node) : QString();
    if (account.isEmpty()) {
        CLOUD_LOG(level::critical) << " name = " << (node ? node->getname() : QString())
                                   << ", nobody's account is known";
        return {};
    }
    const int type = businessType == NodesOwnType ? node->businessType.loadAcquire() : businessType;
    return CloudNetFactory::create(account, type, {}, &code);
}

QSharedPointer<CloudNet> ClassicManager::personalNet(const QString& account, qint64& code) {
    code = net::Failed;
    if (account.isEmpty()) return {};
    return CloudNetFactory::create(account, PersonalSpace, {}, &code).dynamicCast<CloudNet>();
}

qint64 ClassicManager::listPage(const H5fileListParam& param, FileList& nodes, int& total, QString& path) {
    const bool isGroup = param.type == GroupSpace;
    if (!isGroup && !isFamilySpace(param.type) && param.type != PersonalSpace)
        return REFUSED(net::Failed) << " type is error, dirType = " << param.dirType << ", type = " << param.type;
    qint64 code = net::Failed;
    const Net client = CloudNetFactory::create(param.account, param.type, {}, &code);
    // Don't return just Failed: if the code says that a login is missing, a transfer that needs this list goes on after
    // the next login.
    if (!client) return code;

    FileVector page;
    QString folderPath;
    if (param.type == PersonalSpace) {
        CloudContentReqBase request = pageRequest(param);
        request.catalogID = param.catalogID;
        request.filterType = param.filterType;
        code = client->getDisk(request, page, &total);
        if (code == CloudNetBase::MorePages) code = net::Success;
    } else if (param.dirType == (isGroup ? H5fileListParam::GroupList : H5fileListParam::FamilyList)) {
        code = client->queryList(page, total, {}, param.toPage, param.pageSize);
        if (code != net::Success && isGroup && !m_facts.tellsGroupsError) code = net::Failed;
    } else {
        CloudContentReqBase request = folderRequest(param);
        if (!isGroup) {
            const int ofAlbums = H5fileListParam::convType(param.dirType);
            if (ofAlbums) client->setBusinessType(FamilyAlbumSpace);
            request.catalogType = ofAlbums ? ofAlbums : getCloudFileBaseType(param.h5CatalogType, param.type, false);
        }
        code = client->queryContentList(request, page, total, isGroup ? nullptr : &folderPath);
    }
    if (code != net::Success)
        return REFUSED(code) << " request list fail, foldeName = " << param.directoryName
                             << ", begin = " << param.begin() << ", end = " << param.end() << ", err = " << code;
    nodes = page.toList();
    if (isFamilySpace(param.type) && param.dirType != H5fileListParam::FamilyList) path = folderPath;
    return net::Success;
}

qint64 ClassicManager::h5GetMemberList(const H5fileListParam& param, FileList& members, int& total) {
    const Net client = clientFor(param.account, param.type);
    if (!client) return net::Failed;
    CloudContentReqBase request = pageRequest(param);
    request.cloudID = param.cloudID;
    request.sortDirection = param.sortDirection;
    FileVector page;
    const qint64 code = client->queryMember(request, page, total);
    if (code == net::Success)
        members = page.toList();
    else
        CLOUD_LOG(level::critical) << " foldeName = " << param.directoryName << ", type = " << param.type
                                   << ", err = " << code;
    return code;
}

qint64 ClassicManager::fetchFileList(QSharedPointer<CloudFolder> folder, Files& nodes, CloudContentReqBase& request,
                                     int& total) {
    qint64 code;
    const Net client = getCloudNetEx(folder, code, NodesOwnType);
    if (!client) return code;
    nodes.clear();
    const Patience patience([&] { return mustStopListing(book(), *folder); });
    code = client->getDisk(request, nodes, &total);
    if (code == net::Success || code == CloudNetBase::MorePages) return code;
    CLOUD_LOG(level::warning) << " folder name = " << folder->getname() << ", refresh dir failure. err = " << code;
    nodes.clear();
    return mustStopListing(book(), *folder) ? result::ListingStopped : code;
}

qint64 ClassicManager::listFolder(QSharedPointer<CloudFolder> folder, Files& nodes) {
    constexpr int PageSize = 200;
    return listUnmoved(*folder, nodes, [&](PagedNodes& listed) -> qint64 {
        CloudContentReqBase request;
        request.catalogID = folder->getsid();
        while (!listed.isStuck()) {
            if (mustStopListing(book(), *folder)) return result::ListingStopped;
            Files page;
            int total = -1;
            const qint64 code = fetchFileList(folder, page, request, total);
            if (code != net::Success && code != CloudNetBase::MorePages) return code;
            listed.add(page, total, request.startNumber > 1 ? 1 : 0);
            if (code == net::Success) return code;
            request.startNumber += qMax(page.size() - 1, 0);  // the next page begins with this one's last entry
            request.endNumber = request.startNumber + PageSize;
        }
        CLOUD_LOG(level::critical) << " name = " << folder->getname() << ", its list doesn't end";
        return CloudNetBase::MorePages;
    });
}

int ClassicManager::getContentInfo(const QSharedPointer<CloudFile>& source, QSharedPointer<CloudFile>& file) {
    if (!source || !file || source->getsid().isEmpty())
        return REFUSED(net::Failed) << " parameter is error, srcFile = " << source << ", newFile = " << file;
    qint64 code;
    const QSharedPointer<CloudNet> client = personalNet(accountOf(source), code);
    if (client) code = client->getContentInfo(source->getsid(), file);
    if (code != net::Success)
        CLOUD_LOG(level::critical) << " name = " << source->getname() << ", sid = " << source->getsid()
                                   << ", err = " << code;
    return int(code);
}

qint64 ClassicManager::h5GetDynamicInfo(const H5fileListParam& param,
                                        QVector<QSharedPointer<UserLatestDynamicInfo>>& posts) {
    constexpr int Posts = 5;
    const Net client = clientFor(param.account, param.type);
    if (!client) return net::Failed;
    CloudContentReqBase request;
    request.cloudID = param.cloudID;
    request.range.toPage = 1;
    request.range.pageSize = Posts;
    int total = 0;
    const qint64 code = client->queryDynamicInfo(request, posts, total);
    if (code != net::Success) CLOUD_LOG(level::critical) << " queryDynamicInfo return failure, err = " << code;
    return code;
}

qint64 ClassicManager::h5GetCatalogInfo(const H5fileListParam& param, QVector<QSharedPointer<CloudFolder>>& catalogs) {
    const Net client = clientFor(param.account, param.type);
    if (!client) return net::Failed;
    CloudContentReqBase request;
    request.cloudID = param.cloudID;
    request.catalogType = getCloudFileBaseType(param.h5CatalogType, param.type, false);
    const qint64 code = client->getCatalogInfo(request, catalogs);
    if (code != net::Success) CLOUD_LOG(level::critical) << " getCatalogInfo return failure, err = " << code;
    return code;
}

int ClassicManager::getCloudFileBaseType(int h5CatalogType, int businessType, bool isFile) const {
    constexpr int MusicKind = 113;
    const bool isPlain = h5CatalogType == MusicKind && !m_facts.knowsKind113;
    return ::getCloudFileBaseType(isPlain ? 0 : h5CatalogType, businessType, isFile);
}

int ClassicManager::getH5CatalogType(int baseType) const { return ::getH5CatalogType(baseType); }
