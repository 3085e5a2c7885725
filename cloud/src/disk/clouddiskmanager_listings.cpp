#include <QHash>
#include <algorithm>

#include "base/async/guarded.h"
#include "base/refused.h"
#include "cache/cloudclassifiedquery.h"
#include "cache/clouddiskcache.h"
#include "disk/clouddiskmanager.h"
#include "disk/foldersearch.h"
#include "net/businesstype.h"
#include "net/patience.h"
#include "platform/lasting.h"
#include "sharedlisting.h"

qint64 CloudDiskManager::refreshDirInfo(int id, Files& nodes) {
    const QSharedPointer<CloudFolder> folder = CloudDiskCache::instance()->getCloudFolderById(id);
    if (!folder) return REFUSED(net::Failed) << " cache not found, id = " << id;
    const int space = folder->businessType;
    if (space == GroupSpace || space == FamilySpace) return refreshDirGroupOrFamily(folder, nodes);
    return isOwnSpace(space) ? refreshGeneralDir(folder, nodes) : net::Failed;
}

qint64 CloudDiskManager::refreshGeneralDir(QSharedPointer<CloudFolder> folder, Files& nodes) {
    if (!folder) return net::Failed;
    const qint64 code = listFolder(folder, nodes);
    return code == CloudNetBase::MorePages ? net::Failed : code;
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

// For each file id: its last known place in the folder's list. The file is nearly always found again on the page with
// this place. Without that, thousands of uploads that replace files in one folder would each list the whole folder.
static Guarded<QHash<QString, int>>& lastPlaces() { return lasting<lastPlaces>(); }

static void notePlaces(const QList<CloudFileBasePtr>& nodes, int first) {
    constexpr int MostFiles = 100'000;
    const auto places = lastPlaces().hold();
    if (places->size() > MostFiles) places->clear();
    for (const CloudFileBasePtr& node : nodes) places->insert(node->getsid(), first++);
}

qint64 CloudDiskManager::findBeside(const CloudFileBase& upload, const std::function<bool(const CloudFileBase&)>& fits,
                                    CloudFileBasePtr& found) {
    const auto parent = QSharedPointer<CloudFolder>::create();
    parent->accountId = upload.accountId.loadAcquire();
    parent->businessType = upload.businessType.loadAcquire();
    parent->setbusinessRootSid(upload.getbusinessRootSid());
    parent->setsid(upload.getpsid());
    parent->setserverFilePath(upload.getserverParentPath());
    parent->operType = OperUpload;
    if (upload.nodeType == NodeFile) parent->netCatalogType = upload.netCatalogType.loadAcquire();
    const auto listPage = [this, account = accountOf(parent)](H5fileListParam request, auto& page, int& total) {
        request.account = account;
        QString path;
        const qint64 code = requestList(request, page, total, path);
        notePlaces(page, request.begin());
        return code;
    };
    if (const int place = lastPlaces()->value(upload.getsid())) {
        // One try is enough here. If it fails, the whole folder is listed, with more tries.
        const Patience once([] { return false; }, Patience::Harmless, 1);
        QList<CloudFileBasePtr> page;
        int total = -1;
        const qint64 code = listPage(sharedPage(*parent, place), page, total);
        const auto isIt = [&](const auto& each) { return each->getsid() == upload.getsid() && fits(*each); };
        const auto node = std::find_if(page.cbegin(), page.cend(), isIt);
        if (code == net::Success && node != page.cend()) {
            found = *node;
            return code;
        }
    }
    Files nodes;
    const auto list = [&](Files& all) { return listSharedFolder(*parent, listPage, book(), all); };
    const qint64 code = listTogether(accountOf(parent), upload, list, nodes);
    const auto node = std::find_if(nodes.begin(), nodes.end(), [&](const auto& each) { return fits(*each); });
    if (node == nodes.end()) return code;
    found = *node;
    return code == net::Failed ? net::Success : code;  // it doesn't matter if the list lacks another file
}

qint64 CloudDiskManager::getIndividualContent(const CloudFindContentRequest& request,
                                              std::function<void(QVector<CloudFile2>&, bool)> onPage, QString& cursor,
                                              bool refresh, bool dropStored) {
    return CloudClassifiedQuery::instance()->getIndividualContent(request, onPage, cursor, refresh, dropStored);
}
