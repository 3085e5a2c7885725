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
    // Looks at the page that had the file last. New files come first in the list, so it may be on a later page by now.
    const auto look = [&](const QString& sid) {
        constexpr int MostPages = 3;
        // One try is enough here. If it fails, the whole folder is listed, with more tries.
        const Patience once([] { return false; }, Patience::Harmless, 1);
        const int place = lastPlaces()->value(sid);
        CloudFileBasePtr now;
        H5fileListParam request = sharedPage(*parent, place);
        for (int pages = 0, total = 0; place > 0 && !now && pages < MostPages; ++pages, ++request.toPage) {
            QList<CloudFileBasePtr> page;
            if (listPage(request, page, total) != net::Success) break;
            const auto node =
                std::find_if(page.cbegin(), page.cend(), [&](const auto& each) { return each->getsid() == sid; });
            if (node != page.cend()) now = *node;
            if (request.end() >= total) break;
        }
        return now;
    };
    found = upload.getsid().isEmpty() ? CloudFileBasePtr() : look(upload.getsid());
    if (found && fits(*found)) return net::Success;
    const auto list = [&](Files& nodes) { return listSharedFolder(*parent, listPage, book(), nodes); };
    const qint64 code = findInFolder({accountOf(parent), book(), list, look}, upload, fits, found);
    // It doesn't matter if the list lacks another file.
    return found && code == net::Failed ? qint64(net::Success) : code;
}

qint64 CloudDiskManager::getIndividualContent(const CloudFindContentRequest& request,
                                              std::function<void(QVector<CloudFile2>&, bool)> onPage, QString& cursor,
                                              bool refresh, bool dropStored) {
    return CloudClassifiedQuery::instance()->getIndividualContent(request, onPage, cursor, refresh, dropStored);
}
