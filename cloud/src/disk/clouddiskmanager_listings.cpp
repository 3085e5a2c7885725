#include <algorithm>

#include "base/refused.h"
#include "cache/cloudclassifiedquery.h"
#include "cache/clouddiskcache.h"
#include "disk/clouddiskmanager.h"
#include "net/businesstype.h"
#include "sharedlisting.h"

qint64 CloudDiskManager::refreshDirInfo(int id, Files& nodes) {
    const QSharedPointer<CloudFolder> folder = CloudDiskCache::instance()->getCloudFolderById(id);
    if (!folder) return REFUSED(net::Failed) << " cache not found, id = " << id;
    switch (folder->businessType) {
        case GroupSpace:
        case FamilySpace: return refreshDirGroupOrFamily(folder, nodes);
        case PersonalSpace:
        case SafeBoxSpace: return refreshGeneralDir(folder, nodes);
        default: return net::Failed;
    }
}

qint64 CloudDiskManager::refreshGeneralDir(QSharedPointer<CloudFolder> folder, Files& nodes) {
    if (!folder) return net::Failed;
    const qint64 code = listFolder(folder, nodes);
    return code == CloudNetBase::MorePages ? qint64(net::Failed) : code;
}

qint64 CloudDiskManager::refreshDirGroupOrFamily(QSharedPointer<CloudFolder> folder, Files& nodes) {
    if (!folder) return net::Failed;
    return listSharedFolder(
        *folder,
        [this, folder](H5fileListParam request, QList<QSharedPointer<CloudFileBase>>& page, int& total) {
            request.account = accountOf(folder);
            QString path;
            return requestList(request, page, total, path);
        },
        book(), nodes);
}

qint64 CloudDiskManager::findBeside(const CloudFileBase& upload, const std::function<bool(const CloudFileBase&)>& fits,
                                    CloudFileBasePtr& found) {
    const auto parent = QSharedPointer<CloudFolder>::create();
    parent->businessType = upload.businessType.loadAcquire();
    parent->setbusinessRootSid(upload.getbusinessRootSid());
    parent->setsid(upload.getpsid());
    parent->setserverFilePath(upload.getserverParentPath());
    parent->operType = OperUpload;
    Files nodes;
    const qint64 code = refreshDirGroupOrFamily(parent, nodes);
    const auto node = std::find_if(nodes.begin(), nodes.end(), [&](const auto& each) { return fits(*each); });
    if (node != nodes.end()) found = *node;
    return code;
}

qint64 CloudDiskManager::getIndividualContent(const CloudFindContentRequest& request,
                                              std::function<void(QVector<CloudFile2>&, bool)> onPage, QString& cursor,
                                              bool refresh, bool dropStored) {
    return CloudClassifiedQuery::instance()->getIndividualContent(request, onPage, cursor, refresh, dropStored);
}
