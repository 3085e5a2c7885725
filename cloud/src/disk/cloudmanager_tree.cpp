// Updates the folders of the classic tree from the service, and creates folders for uploads.
#include <QDateTime>
#include <QHash>
#include <memory>
#include <mutex>

#include "base/async/guarded.h"
#include "base/files/cxfileinfo.h"
#include "base/http/transportresult.h"
#include "base/refused.h"
#include "base/text/convert.h"
#include "base/text/redact.h"
#include "cache/cloudcache.h"
#include "cache/taskcodes.h"
#include "db/treenodes.h"
#include "disk/cloudmanager.h"
#include "net/businesstype.h"
#include "net/netclient.h"
#include "net/patience.h"
#include "platform/lasting.h"
#include "sharedlisting.h"

namespace {

enum FolderStatus { Refreshed = 12, NotRefreshed = 13 };

CloudCache& tree() { return *Singleton<CloudCache>::instance(); }

QString nameForLog(const CloudFolder& folder) {  // an account's folder is named after the account
    return folder.type == AccountNode ? AccountDesensitization(folder.getname()) : folder.getname();
}

// Several threads may list the same folder at the same time. If a listing began before another one but ends after it,
// its result is outdated. This class keeps such results out of the tree.
class Listing {
public:
    explicit Listing(int folder) : m_folder(folder) {
        const auto listings = all().hold();
        static quint64 last = 0;
        m_number = ++last;
        std::weak_ptr<Shared>& known = listings.value[folder];
        m_shared = known.lock();
        if (!m_shared) known = m_shared = std::make_shared<Shared>();
    }
    ~Listing() {
        const auto listings = all().hold();
        m_shared.reset();
        if (listings->value(m_folder).expired()) listings->remove(m_folder);
    }
    Q_DISABLE_COPY(Listing)

    // Calls merge(), unless the result of a complete listing that began later is stored already.
    template <class Merge>
    bool comeIn(bool isWhole, Merge merge) {
        std::lock_guard<std::mutex> lock(m_shared->merging);
        if (m_number < m_shared->newest) return true;
        const bool isStored = merge();
        if (isWhole && isStored) m_shared->newest = m_number;
        return isStored;
    }

private:
    struct Shared {
        std::mutex merging;  // guards newest; only one thread at a time merges this folder
        quint64 newest = 0;
    };
    static Guarded<QHash<int, std::weak_ptr<Shared>>>& all() { return lasting<all>(); }

    const int m_folder;
    quint64 m_number = 0;
    std::shared_ptr<Shared> m_shared;
};

// Returns why the listing of this folder couldn't be stored: the local disk is full, or the folder has left the tree.
qint64 whyNotStored(int folderId) { return tree().at(folderId) ? task::DiskFull : net::Failed; }

void noteRefresh(int id) { tree().modify(id, CloudDb::cacheCreateTime, localTime(), false, true, true); }

}  // namespace

// ---- refreshing ----

qint64 CloudManager::refreshDirInfo(int id) {
    const qint64 code = refreshWhole(id);
    return code == CloudNetBase::MorePages ? net::Success : code;
}

qint64 CloudManager::refreshWhole(int id) {
    const auto folder = tree().getCloudFolderById(id);
    if (!folder) return REFUSED(net::Failed) << "cache not found, id = " << id;
    const int space = folder->businessType;
    if (space == GroupSpace || space == FamilySpace) return refreshDirGroupOrFamily(folder);
    if (!isOwnSpace(space))
        CLOUD_LOG(level::critical) << "type is error, name = " << nameForLog(*folder) << ", businessType = " << space;

    qint64 code = net::Failed;
    switch (folder->type) {
        case AccountNode: break;  // can't be listed: callers list the account's drive
        case TransferListNode:
            noteRefresh(id);
            code = net::Success;
            break;
        default: code = refreshGeneralDir(folder);
    }
    const bool isListed = code == net::Success || code == CloudNetBase::MorePages;
    if (!isListed)
        CLOUD_LOG(level::critical) << "refresh folder failure, name = " << nameForLog(*folder) << ", err = " << code;
    if (folder->type == DriveNode)  // the account's node shows when its drive was refreshed
        tree().modify(folder->pid, CloudDb::cacheCreateTime, isListed ? localTime() : QDateTime(), false, true, true);
    tree().modify(id, CloudDb::status, isListed ? Refreshed : NotRefreshed, true, true, true);
    return code;
}

// If the listing breaks off, stores what has arrived and deletes nothing: only a complete list shows what is gone.
qint64 CloudManager::refreshGeneralDir(const QSharedPointer<CloudFolder>& folder) {
    Listing listing(folder->id);
    const QSet<int> before = tree().childrenSet(folder->id, false);
    Files nodes;
    const qint64 code = listFolder(folder, nodes);
    const bool isWhole = code == net::Success;
    const bool isStored =
        listing.comeIn(isWhole, [&] { return merge(folder->id, nodes, isWhole ? before : QSet<int>()); });
    if (!isWhole && code != CloudNetBase::MorePages) return code;
    if (!isStored) return whyNotStored(folder->id);
    noteRefresh(folder->id);
    return code;
}

qint64 CloudManager::refreshDirGroupOrFamily(const QSharedPointer<CloudFolder>& folder) {
    Listing listing(folder->id);
    const QSet<int> before = tree().childrenSet(folder->id, false);
    int total = -1;
    const auto listPage = [&](H5fileListParam request, FileList& page, int& told) {
        request.account = accountOf(folder);
        const qint64 code = requestList(request, page, told);
        total = told;
        return code;
    };
    Files nodes;
    const qint64 code = listSharedFolder(*folder, listPage, book(), nodes);
    const bool isWhole = code == net::Success && total >= 0;
    const bool isStored =
        listing.comeIn(isWhole, [&] { return merge(folder->id, nodes, isWhole ? before : QSet<int>()); });
    if (code != net::Success) return code;
    tree().modify(folder->id, CloudDb::totalRecord, total, true, true, false);
    if (!isStored) return whyNotStored(folder->id);
    noteRefresh(folder->id);
    return net::Success;
}

// Removes folders from `gone` that uploads need, so that they stay in the tree. Those that an upload has created are
// created again when it goes on or is requested again. Until then an empty psid tells folderThere() that they are gone
// at the service. While there are uploads, folders without an id stay, too: the service doesn't have them yet.
static void keepTargets(const TaskBook& book, QSet<int>& gone) {
    QSet<int> targets;
    for (const CloudFileBasePtr& entry : book.all())
        if (entry->operType == OperUpload) targets << entry->realDownloadId;
    if (targets.isEmpty()) return;
    for (const CloudFileBasePtr& node : tree().at(QVector<int>(gone.begin(), gone.end())))
        if (node->getsid().isEmpty()) gone.remove(node->id);
    for (const int target : qAsConst(targets))
        for (const int id : QList<int>{target} + tree().parentList(target))
            if (gone.remove(id)) tree().modify(id, CloudDb::psid, QString(), true, true, true);
}

bool CloudManager::merge(int folderId, const Files& nodes, const QSet<int>& before) {
    constexpr int AtOnce = 1000;  // other threads can use the database between the parts
    QSet<int> listed;
    for (int first = 0; first < nodes.size(); first += AtOnce)
        if (!tree().mergeList(folderId, first + 1, nodes.mid(first, AtOnce).toList(), listed)) return false;
    QSet<int> gone = before - listed;
    if (!gone.isEmpty()) keepTargets(book(), gone);
    tree().deleteNote(QVector<int>(gone.begin(), gone.end()), true);
    tree().refreshModifyCache();
    return true;
}

void CloudManager::replaceID(int& id) {
    const auto folder = tree().getCloudFolderById(id);
    if (!folder || (folder->type != AccountNode && folder->type != TransferListNode)) return;
    const int drive = tree().find(tree().accountId(id), DriveNode, false);
    if (drive != Tree::NoNode) id = drive;
}

// ---- folders for uploads ----

// Returns the folder with this name. A folder that keepTargets() has only kept for uploads doesn't count: it was moved
// or deleted at the service.
static int folderThere(int parentId, const QString& name) {
    const int known = tree().childFolder(parentId, name);
    const auto folder = tree().at(known);
    return folder && !folder->getpsid().isEmpty() ? known : int(Tree::NoNode);
}

qint64 CloudManager::UploadcreateDir(const QString name, int parentId, int* id) {
    int found = folderThere(parentId, name);
    const qint64 code = found != Tree::NoNode ? net::Success : createDir(name, parentId, found);
    if (code == net::Success && id) *id = found;
    return code;
}

// Fills in what the service's answer doesn't tell about a new folder.
static void describePlace(const CloudFolder& parent, const opCloudContentReq& request, CloudFolder& folder) {
    folder.setpsid(request.parentCatalogID);
    folder.setbusinessRootSid(parent.getbusinessRootSid());
    folder.businessType = parent.businessType.loadAcquire();
    folder.setseqNo(parent.getseqNo());
    if (folder.getname().isEmpty()) folder.setname(request.newCatalogName);
    if (const QString local = parent.getlocalPath(); !local.isEmpty())
        folder.setlocalPath(local + '/' + safeLocalName(folder.getname()));
    // Old rows have the text "serverFilePath" instead of a path.
    const bool isPathKnown = !request.path.isEmpty() && request.path != "serverFilePath";
    if (folder.getserverFilePath().isEmpty() && isPathKnown)
        folder.setserverFilePath(request.path + '/' + folder.getsid());
}

qint64 CloudManager::createDir(const QString& name, int parentId, int& id) {
    const auto parent = tree().getCloudFolderById(parentId);
    if (!parent) return REFUSED(net::Failed) << " Cache not found, parentId = " << parentId;
    qint64 code;
    const Net client = getCloudNetEx(parent, code, NodesOwnType);
    if (!client) return code;

    const bool isInPhotos = parent->type == PhotoRootNode;
    opCloudContentReq request;
    request.cloudID = parent->getbusinessRootSid();
    const bool isTopOfSpace = isInPhotos || parent->type == FamilyFilesNode;
    request.parentCatalogID = isTopOfSpace ? parent->getbusinessRootSid() : parent->getsid();
    if (request.parentCatalogID.isEmpty()) return task::ParentMissing;  // the parent has to be created first
    request.newCatalogName = name;
    request.path = parent->getserverFilePath();
    request.manualRename = 2;
    if (isInPhotos) request.catalogType = PhotoAlbumNode;

    constexpr int Tries = 3, PauseMs = 1000;
    QSharedPointer<CloudFolder> folder;
    for (int number = 1; number <= Tries; ++number) {
        folder = newTreeNode(isInPhotos ? PhotoAlbumNode : ServerFolderNode).staticCast<CloudFolder>();
        code = client->createCatalog(request, folder);
        if (code == net::Success) break;
        CLOUD_LOG(level::critical) << " createCatalog return failure, parentName = " << nameForLog(*parent)
                                   << ", err = " << code << ", businessType = " << parent->businessType
                                   << ", continue times = " << number;
        if (code == task::ParentMissing || code == task::UnknownToClassic) return code;
        // The folder may exist, and only the answer got lost. In some spaces, a second request would create a second
        // folder, or fail because of the name. So first list the parent.
        const qint64 listed = refreshDirInfo(parentId);
        if (listed == net::Success) id = folderThere(parentId, name);
        if (id != Tree::NoNode) return net::Success;
        const Patience* const patience = Patience::ofThread();
        // After a timeout, each further try would take minutes.
        if (listed == transport::TimedOut || (patience && patience->isOver())) break;
        if (number < Tries) NetClient::pause(PauseMs);
    }
    if (code != net::Success) return code;

    folder->pid = parentId;
    describePlace(*parent, request, *folder);
    id = tree().childFolder(parentId, name);
    // If the tree knows the folder already, its node gets the new id, so that uploads go to the new folder.
    if (id != Tree::NoNode) return tree().modify(id, folder, true);
    if (tree().add(folder, true, true) != 0) return whyNotStored(parentId);
    id = folder->id;
    return net::Success;
}

qint64 CloudManager::UploadcreateDir(const QStringList names, int parentId, QVector<int>* ids) {
    if (!tree().at(parentId))
        return REFUSED(net::Failed) << ", parentIs is invalid. parentId = " << parentId << ", names = " << names;
    for (const QString& name : names) {
        const qint64 code = UploadcreateDir(name, parentId, &parentId);
        if (code != net::Success)
            return REFUSED(code) << ", Directory was created failure. name = " << name << ", names = " << names
                                 << ", err = " << code;
        if (ids) *ids << parentId;
    }
    return net::Success;
}
