// Accounts and their transfer lists.
#include "account/mailaccount.h"
#include "base/files/cxfileinfo.h"
#include "cache/taskstatus.h"
#include "cloudcache_state.h"
#include "db/treenodes.h"

namespace {
const QString driveRootSid = QStringLiteral("00019700101000000001");  // by which the service knows every drive's root
}

// ---- accounts ----

int CloudCache::insedeAdd(int parentId, int type, const QString& name) {
    const NodePtr folder = newTreeNode(type);
    folder->pid = parentId;
    folder->setname(name);
    if (type == DriveNode) folder->setsid(driveRootSid);
    add(folder, true, true);
    return folder->id;
}

// Whatever the account has already stays; older versions gave it less.
void CloudCache::setUpAccount(int account) {
    const NodePtr drive = at(find(account, DriveNode, false));
    if (!drive) insedeAdd(account, DriveNode, QObject::tr("all directories"));
    else if (drive->getsid().isEmpty()) modify(drive->id, CloudDb::sid, driveRootSid, true, true, true);

    int lists = find(account, TransferListNode, false);
    if (lists == NoNode) lists = insedeAdd(account, TransferListNode, "transfer list");
    for (const char* name : {uploadListName, downloadListName, finishListName, virtualListName})
        if (find(lists, name, false) == NoNode) insedeAdd(lists, TransferListNode, name);
}

int CloudCache::refreshAccount(QVector<int>& newAccounts) {
    DbTransaction transaction(treeStore());  // others may be about to make the same folders
    QVector<int> added;
    for (const MailAccount& account : MailAccount::all()) {
        int id = find(treeRoot, account.account, false);
        if (id == NoNode) added << (id = insedeAdd(treeRoot, AccountNode, account.account));
        setUpAccount(id);
    }
    if (!transaction.commit()) {
        clearAll();  // it may hold folders without a row
        return 1;
    }
    newAccounts += added;
    return added.isEmpty() ? 1 : 0;
}

// ---- transfer lists ----

QVector<int> CloudCache::entriesOf(const QSharedPointer<CloudFolder>& list) const {
    return list ? list->getChildren() : QVector<int>();
}
QVector<int> CloudCache::uploadList(int id) const {
    return entriesOf(getUploadListFolder(id));
}
QVector<int> CloudCache::downloadList(int id) const {
    return entriesOf(getDownloadListFolder(id));
}
QVector<int> CloudCache::finishList(int id) const {
    return entriesOf(getFinishListFolder(id));
}
int CloudCache::downloadNumber(int id) const {
    const auto list = getDownloadListFolder(id);
    return list ? list->childrenSize() : -1;
}

int CloudCache::delUploadList(int id) {
    if (!at(id)) return 1;
    deleteNote(id, false);
    return 0;
}
int CloudCache::delUploadList(QVector<int> ids) {
    for (const int id : ids) delUploadList(id);
    return 0;
}
int CloudCache::delFinishList(int id) {
    return delFinishList(QVector<int>{id});
}
int CloudCache::delFinishList(const QVector<int>& ids) {
    forget(ids, false);
    return 0;
}
int CloudCache::delDownloadList(const QVector<int>& ids) {
    for (const int id : ids) delDownloadList(id);
    return 0;
}

int CloudCache::delDownloadList(int id) {
    const NodePtr entry = at(id);
    if (!entry) return 1;
    const auto step = treeStore().hold();
    deleteNote(id, false);
    const NodePtr source = at(entry->realDownloadId);
    if (!source) return 1;
    QVector<int> entries = source->getdownloadIds();
    entries.removeAll(id);
    source->setdownloadIds(entries);
    return 0;
}

QVector<int> CloudCache::getDownloadListIdsCache(int id) const {
    const NodePtr node = at(id);
    return node ? node->getdownloadIds() : QVector<int>();
}

int CloudCache::addDownloadList(NodePtr entry) {
    const int sourceId = entry ? entry->realDownloadId.loadAcquire() : NoNode;
    const auto list = sourceId == NoNode ? nullptr : getDownloadListFolder(entry->pid);
    if (!list) return 1;
    const auto step = treeStore().hold();
    const NodePtr source = at(sourceId);
    const QVector<int> entries = source ? source->getdownloadIds() : QVector<int>();
    for (const NodePtr& known : at(entries)) {
        if (known->pid != list->id || !known.dynamicCast<CloudFile>() || known->getlocalPath() != entry->getlocalPath())
            continue;
        entry->id = known->id;
        return 0;
    }
    entry->pid = list->id;
    if (add(entry, true, false) != 0 || !source) return 1;
    source->setdownloadIds(entries + QVector<int>{entry->id});
    return 0;
}

CloudCache::NodePtr CloudCache::makeUploadNode(int folderId, QString localPath, QString localRoot) {
    const auto folder = getCloudFolderById(folderId);
    if (!folder) return {};
    const bool isFamilyRoot = folder->getsid().isEmpty() && folder->type == FamilyFilesNode;
    const QString sid = isFamilyRoot ? folder->getbusinessRootSid() : folder->getsid();
    const CXFileInfo info(localPath);
    if (sid.isEmpty() || info.fileName().trimmed().isEmpty()) return {};

    NodePtr node;
    if (info.isFile()) {
        const auto file = QSharedPointer<CloudFile>::create();
        file->size = getFileSize(localPath);
        file->setuploadPsid(sid);
        node = file;
    } else if (info.isDir()) {
        node = QSharedPointer<CloudFolder>::create();
    } else {
        return {};
    }
    node->setpsid(sid);
    node->setbusinessRootSid(folder->getbusinessRootSid());
    node->businessType = folder->businessType.loadAcquire();
    node->setserverFilePath(folder->getserverFilePath());
    node->setseqNo(folder->getseqNo());
    node->realDownloadId = folderId;
    node->setdownRootDir(localRoot);
    node->setname(info.fileName());
    node->setlocalPath(localPath);
    node->settaskStartTime(QDateTime::currentDateTime());
    node->status = STATUS_UP_WAIT;
    return node;
}

CloudCache::NodePtr CloudCache::uploadLike(const CloudFileBase& node, int list) const {
    for (const int id : m_state->candidates(node.getlocalPath(), CloudDb::localPath)) {
        const NodePtr known = at(id);
        if (known && known->pid == list && known.dynamicCast<CloudFile>() &&
            known->getlocalPath() == node.getlocalPath() && known->getpsid() == node.getpsid())
            return known;
    }
    return {};
}

int CloudCache::addUploadNode(const QVector<NodePtr>& nodes) {
    const auto list = nodes.isEmpty() ? nullptr : getUploadListFolder(nodes.first()->realDownloadId);
    if (!list) return 1;
    at(list->getChildren());  // then each is found by its path
    QVector<NodePtr> added;
    const auto storeAll = [&] {
        DbTransaction transaction(treeStore());
        for (const NodePtr& node : nodes) {
            if (const NodePtr known = uploadLike(*node, list->id)) {
                node->id = known->id;
                continue;
            }
            node->pid = list->id;
            if (!settle(node, false)) return false;
            added << node;
        }
        return transaction.commit();
    };
    const bool areStored = storeAll();
    if (areStored) relist(list->id);
    else undo(added);
    return areStored ? 0 : 1;
}

int CloudCache::addFinishList(int id, int status) {
    const NodePtr node = at(id);
    const auto list = node ? getFinishListFolder(id) : nullptr;
    if (!list || (status != STATUS_DOWN_FINISH && status != STATUS_UP_FINISH)) return 1;
    const auto file = node.dynamicCast<CloudFile>();
    NodePtr entry;
    if (file) {
        entry = QSharedPointer<CloudFile>::create(*file);
    } else {
        const auto folder = QSharedPointer<CloudFolder>::create(*node.staticCast<CloudFolder>());
        folder->clearChildren();
        folder->setfolderChildren({});
        folder->realDownloadId = NoNode;
        entry = folder;
    }
    entry->setdownloadIds({});
    entry->status = status;
    entry->settaskStartTime(QDateTime::currentDateTime());
    entry->pid = list->id;
    entry->id = NoNode;
    return add(entry, true, file != nullptr);
}
