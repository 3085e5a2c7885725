/*
 * Finds the nodes of the cloud tree by id, text, type or place, and answers what a view or a
 * transfer asks about them. A lookup goes first to the records that m_state has in memory, then,
 * under treeStore().hold(), to the record of a transfer or of unwritten changes, and last to the
 * table. What comes from the table passes through complete(), which corrects it by what m_state
 * knows. The folder lookups build on at(), with parentList() for the way up and find() for the way
 * down, and return null if a step finds nothing.
 */
#include "cache/cloudcache.h"

#include <algorithm>

#include "base/async/processend.h"
#include "base/files/cxfileinfo.h"
#include "base/mapped.h"
#include "cache/sameness.h"
#include "cache/taskkeys.h"
#include "cloudcache_state.h"
#include "platform/privacy.h"

template class Singleton<CloudCache>;

namespace {

constexpr int rowsAtOnce = 100;  // how many children childAt() reads together

// Asks for the instance only if there is one, so that the end of the process doesn't create a
// cache just to write nothing.
void writeAtProcessEnd() {
    if (Singleton<CloudCache>::isInstanceExist()) Singleton<CloudCache>::instance()->refreshModifyCache();
}

// Returns the nearest folder of this kind that fits: the node itself or one above it.
template <class Kind>
QSharedPointer<Kind> nearest(const CloudCache& tree, int id, bool (*fits)(const Kind&)) {
    // The list starts with the node itself, so a folder of the right kind is its own answer.
    for (const int each : QList<int>{id} + tree.parentList(id))
        if (const auto node = tree.at(each).dynamicCast<Kind>(); node && fits(*node)) return node;
    return {};
}
template <class Kind>
bool isAny(const Kind&) {
    return true;
}

// Goes up from any node to its account and then looks for the type below that account. A failed
// find() needs no check of its own, because at() returns null for NoNode.
template <class Kind>
QSharedPointer<Kind> childOfAccount(const CloudCache& tree, int id, int type) {
    const auto account = tree.getAccountFolder(id);
    return account ? tree.at(tree.find(account->id, type, false)).dynamicCast<Kind>() : QSharedPointer<Kind>();
}

int idOf(const CloudFileBasePtr& node) { return node ? node->id.loadAcquire() : Tree::NoNode; }

}  // namespace

CloudCache::CloudCache() : Tree(treeRoot), m_state(new State), m_entries(new TreeEntries(*this)) {
    // A static local is initialised once per process, so the handler is registered once even if
    // another CloudCache is created later.
    [[maybe_unused]] static const bool isKnown = [] {
        ProcessEnd::atEnd(ProcessEnd::FinishWrites, writeAtProcessEnd);
        return true;
    }();
}

// Changes that still wait in m_state would be lost with it, so they are written before the members
// are destroyed.
CloudCache::~CloudCache() { refreshModifyCache(); }

// ---- reading nodes ----

CloudCache::NodePtr CloudCache::newerThanRow(int id) const {
    // If the node has a transfer task, return the task's record: both have to share one record.
    const NodePtr task = m_entries->book().at(id);
    // A due node has fields that aren't in its row yet. Reading the row instead would bring the
    // old values back.
    return task ? task : m_state->dueNode(id);
}

// The caller holds treeStore().hold(), so that a folder's lists of children match the table.
CloudCache::NodePtr CloudCache::read(int id) const {
    if (const NodePtr newer = newerThanRow(id)) return newer;
    if (id != treeRoot) {
        const NodePtr node = treeStore().fetch(id);
        if (node) complete(*node);
        return node;
    }
    // The root is built here instead of being fetched as a row. Its children serve as both lists,
    // so each of them counts as a folder.
    const auto root = QSharedPointer<CloudFolder>::create();
    root->id = treeRoot;
    root->setChildren(treeStore().children(treeRoot, 1, "asc"));
    root->setfolderChildren(root->getChildren());
    complete(*root);
    return root;
}

void CloudCache::complete(CloudFileBase& node) const {
    node.setseqNo(m_state->sequence());
    // Forgotten nodes keep their rows for a while, so lists that come from the table can still
    // name them. They are filtered here and in the two child lists below.
    node.setdownloadIds(m_state->withoutForgotten(node.getdownloadIds()));
    const auto folder = dynamic_cast<CloudFolder*>(&node);
    if (!folder) return;
    QVector<int> children = m_state->withoutGone(folder->id, folder->getChildren());
    QVector<int> folders = m_state->withoutGone(folder->id, folder->getfolderChildren());
    if (folder->type == TransferListNode) children = m_state->withArrived(folder->id, children);
    // Other folders keep the order in which the table lists their children.
    if (folder->type == DriveNode) {
        sortChildren(children);
        sortChildren(folders);
    }
    folder->setChildren(children);
    folder->setfolderChildren(folders);
}

CloudCache::NodePtr CloudCache::at(int id, bool keep) const {
    if (id == NoNode) return {};
    // This first look needs no hold, so a node that is already in memory doesn't wait for threads
    // that use the table.
    if (const NodePtr known = m_state->find(id)) return known;
    const auto step = treeStore().hold();
    if (const NodePtr known = m_state->find(id)) return known;  // another thread was faster
    const NodePtr node = m_state->isForgotten(id) ? NodePtr() : read(id);
    // With keep set to false, a record that was just read isn't registered, and the next at() may
    // build a second one. Use that for looking at a node, not for changing it.
    return node && keep ? m_state->keep(node) : node;
}

// The result has its own order: nodes found in memory come first, then those from the table. For
// the ids 5, 6, 7 with 6 and 7 in memory it is 6, 7, 5. Ids without a node are left out, so
// positions in the result don't match positions in ids.
QList<CloudCache::NodePtr> CloudCache::at(const QVector<int>& ids) const {
    QList<NodePtr> found;
    QVector<int> missing;
    for (const int id : ids) {
        if (const NodePtr known = m_state->find(id))
            found << known;
        else if (id != NoNode)
            missing << id;
    }
    inParts(missing, [&](const QVector<int>& part) {
        const auto step = treeStore().hold();
        for (const NodePtr& node : treeStore().fetch(m_state->withoutForgotten(part))) {
            // The row may be older than the record of a transfer or of unwritten changes, so such
            // a record replaces what was just fetched.
            if (const NodePtr newer = newerThanRow(node->id)) {
                found << m_state->keep(newer);
                continue;
            }
            complete(*node);
            found << m_state->keep(node);
        }
    });
    return found;
}

bool CloudCache::isCache(int id) const { return !m_state->find(id).isNull(); }

// A node needs its id first, since records are found by id. New nodes get theirs when they are
// stored.
bool CloudCache::addCache(NodePtr node) { return node && node->id != NoNode && m_state->keep(node); }

bool CloudCache::addCache(const QList<NodePtr>& nodes) {
    for (const NodePtr& node : nodes) addCache(node);
    return true;
}

// ---- searching ----

bool CloudCache::isBelow(const CloudFileBase& node, int parentId, bool anyDepth) const {
    const int parent = node.pid;
    // NoNode means any parent. But a folder in a transfer list doesn't count, as that isn't its place at the service.
    if (parentId == NoNode) {
        // A file passes without a look at its parent, and so does a folder whose parent can't be
        // found.
        const NodePtr above = node.nodeType == NodeFolder ? at(parent, false) : NodePtr();
        return !above || above->type != TransferListNode;
    }
    return parent == parentId || (anyDepth && parentList(parent).contains(parentId));
}

CloudCache::NodePtr CloudCache::atBySid(const QString& text, int parentId, bool keep, int field, bool anyDepth) const {
    return findText(text, field, parentId, anyDepth, keep, [](const CloudFileBase&) { return true; });
}

CloudCache::NodePtr CloudCache::findText(const QString& text, int field, int parentId, bool anyDepth, bool keep,
                                         const Test& fits) const {
    // These two fields are the ones that holdsText can compare. An empty text is refused, as it
    // would match each node that has no value yet.
    if (text.isEmpty() || (field != CloudDb::sid && field != CloudDb::MD5)) return {};
    // The index and the table may be older than the record, so the record decides.
    const auto holdsText = [&](const NodePtr& node) {
        if (field == CloudDb::sid) return node->getsid() == text;
        const auto file = node.dynamicCast<CloudFile>();
        return file && file->getMD5() == text;
    };
    // Candidates are read without being kept, so those that fail a test don't fill the memory. The
    // one that passes is read again with at(id) if the caller wants it kept.
    const auto first = [&](const auto& ids) {
        for (const int id : ids)
            if (const NodePtr node = at(id, false);
                node && holdsText(node) && isBelow(*node, parentId, anyDepth) && fits(*node))
                return keep ? at(id) : node;
        return NodePtr();
    };
    // Memory comes first because a changed sid or MD5 may not be in the table yet.
    if (const NodePtr known = first(m_state->candidates(text, field))) return known;
    // With anyDepth the table is asked without a parent, and isBelow() then checks the ancestors.
    // Asking for direct children of parentId would miss a match two levels down.
    return first(treeStore().fetchId(text, anyDepth ? NoNode : parentId, field));
}

// Of the nodes with the same sid directly below parentId, takes the first that is also the same
// revision. A node without a sid finds nothing.
CloudCache::NodePtr CloudCache::childLike(const CloudFileBase& node, int parentId) const {
    const auto isLike = [&node](const CloudFileBase& known) { return same::isSameRevision(known, node); };
    return findText(node.getsid(), CloudDb::sid, parentId, false, true, isLike);
}

int CloudCache::childFolder(int parentId, const QString& name) const {
    // The names come from rows, and a folder may have been renamed in memory since, so the
    // record's name is compared again.
    for (const int id : treeStore().foldersNamed(name, parentId))
        if (const auto folder = getCloudFolderById(id); folder && folder->getname() == name) return id;
    return NoNode;
}

// Takes any field, unlike findText(). The table alone matches the value; the record is checked
// just for its place in the tree.
CloudCache::NodePtr CloudCache::findFB(int parentId, int field, const QVariant& value, bool anyDepth) const {
    for (const int id : treeStore().fetchId(value, anyDepth ? NoNode : parentId, field))
        if (const NodePtr node = at(id, false); node && isBelow(*node, parentId, anyDepth)) return node;
    return {};
}

QSharedPointer<CloudFile> CloudCache::getCloudFileById(int id) const { return at(id).dynamicCast<CloudFile>(); }
QSharedPointer<CloudFolder> CloudCache::getCloudFolderById(int id) const { return at(id).dynamicCast<CloudFolder>(); }
QSharedPointer<CloudFile> CloudCache::getCloudFileBySid(const QString& sid, int parentId) const {
    return atBySid(sid, parentId, true, CloudDb::sid, false).dynamicCast<CloudFile>();
}
// NoNode allows any parent, but isBelow() then leaves out folders that lie directly in a transfer
// list. So the search finds the folder in its real place even if a transfer has the same sid.
QSharedPointer<CloudFolder> CloudCache::getCloudFolderBySid(QString sid) const {
    const Test isFolder = [](const CloudFileBase& node) { return node.nodeType == NodeFolder; };
    return findText(sid, CloudDb::sid, NoNode, false, true, isFolder).dynamicCast<CloudFolder>();
}

// ---- folders of an account ----

QSharedPointer<CloudAccount> CloudCache::getAccountFolder(int id) const {
    return at(accountId(id)).dynamicCast<CloudAccount>();
}
QSharedPointer<CloudGroup> CloudCache::getRootGroupFolder(int id) const {
    return childOfAccount<CloudGroup>(*this, id, GroupRootNode);
}
QSharedPointer<CloudFamily> CloudCache::getRootFamilyFolder(int id) const {
    return childOfAccount<CloudFamily>(*this, id, FamilyRootNode);
}
// Searches upwards, so the id has to lie in the photo tree or be its root. The group and family
// roots above are found from any node of the account.
QSharedPointer<CloudFolder> CloudCache::getRootPhotoFolder(int id) const {
    return nearest<CloudFolder>(*this, id, [](const CloudFolder& folder) { return folder.type == PhotoRootNode; });
}
// The cast to the kind is the whole test here, so a root of that kind is accepted too.
// getPhotoFolder() below skips its root.
QSharedPointer<CloudGroup> CloudCache::getGroupFolder(int id) const { return nearest<CloudGroup>(*this, id, isAny); }
QSharedPointer<CloudFamily> CloudCache::getFamilyFolder(int id) const { return nearest<CloudFamily>(*this, id, isAny); }
QSharedPointer<CloudPhoto> CloudCache::getPhotoFolder(int id) const {
    return nearest<CloudPhoto>(*this, id, [](const CloudPhoto& folder) { return folder.type != PhotoRootNode; });
}

// The lists are told apart by name below the account's node of type TransferListNode. Without an
// account or that node the result is null.
QSharedPointer<CloudFolder> CloudCache::getTransferListFolder(int id, const QString& name) const {
    const auto lists = childOfAccount<CloudFolder>(*this, id, TransferListNode);
    return lists ? getCloudFolderById(find(lists->id, name, false)) : nullptr;
}
QSharedPointer<CloudFolder> CloudCache::getUploadListFolder(int id) const {
    return getTransferListFolder(id, uploadListName);
}
QSharedPointer<CloudFolder> CloudCache::getDownloadListFolder(int id) const {
    return getTransferListFolder(id, downloadListName);
}
QSharedPointer<CloudFolder> CloudCache::getFinishListFolder(int id) const {
    return getTransferListFolder(id, finishListName);
}
QSharedPointer<CloudFolder> CloudCache::getVirtualListFolder(int id) const {
    return getTransferListFolder(id, virtualListName);
}
// These three return NoNode if the list doesn't exist, which at() and the other lookups accept.
int CloudCache::getUploadList(int id) const { return idOf(getUploadListFolder(id)); }
int CloudCache::getDownloadList(int id) const { return idOf(getDownloadListFolder(id)); }
int CloudCache::getFinishList(int id) const { return idOf(getFinishListFolder(id)); }

// ---- parents and children ----

int CloudCache::childNumber(int id) const {
    const auto folder = getCloudFolderById(id);
    return folder ? folder->childrenSize() : 0;
}

int CloudCache::childAt(int id, int row) const {
    const auto folder = getCloudFolderById(id);
    // If the child at row 250 isn't in memory, rows 250 to 349 are read in one go, and the next 99
    // calls going down find their nodes there. Near the end of the folder mid() simply returns
    // fewer ids.
    const int child = folder ? folder->childrenAt(row) : NoNode;
    // A view asks for one child after the other and needs its node, so the next nodes are read together.
    if (child != NoNode && !isCache(child)) at(folder->getChildren().mid(row, rowsAtOnce));
    return child;
}

int CloudCache::parent(int id) const {
    const NodePtr node = at(id);
    return node ? node->pid.loadAcquire() : NoNode;
}

// The position comes from the parent's current list, so it changes when siblings are added,
// removed or sorted. It is -1 if there is no parent folder.
int CloudCache::index(int id) const {
    const auto folder = getCloudFolderById(parent(id));
    return folder ? folder->indexOfChildren(id) : -1;
}

QString CloudCache::name(int id) const {
    const NodePtr node = at(id);
    return node ? node->getname() : QString();
}

// A file gives NoType even though its record has a type, because the cast accepts folders alone.
int CloudCache::type(int id) const {
    const auto folder = getCloudFolderById(id);
    return folder ? folder->type.loadAcquire() : NoType;
}

// Also reads the children into memory, all together: a caller that walks through a folder needs them next.
QVector<int> CloudCache::childrenOf(int id) const {
    const auto folder = getCloudFolderById(id);
    if (!folder) return {};
    const QVector<int> children = folder->getChildren();
    at(children);
    return children;
}

// Collects sids on the way up until a node knows its full server path, which already covers
// everything above it. For sid "c" in a folder with sid "b" whose parent has the path "/x/a", the
// result is "/x/a/b/c".
QString CloudCache::getIdPath(int id) const {
    QStringList path;
    for (const int each : QList<int>{id} + parentList(id)) {
        const NodePtr node = at(each);
        if (!node) break;
        const QString known = node->getserverFilePath();
        if (!known.isEmpty() && known != "serverFilePath") {  // default text in rows of older versions
            path.prepend(known);
            break;
        }
        // A node without a sid adds nothing to the path, but the walk goes on above it.
        if (const QString sid = node->getsid(); !sid.isEmpty()) path.prepend(sid);
    }
    return path.join('/');
}

// Reads each node's time only once. Other threads may change the times meanwhile, which would confuse std::sort.
void CloudCache::sortChildren(QVector<int>& ids) const {
    // The order of these values is the order of the groups in the sorted list.
    enum Group { FixedFolder, Folder, File, Missing };
    struct Place {
        int id;
        Group group;
        qint64 updateTime;
    };
    std::vector<Place> places;
    QSet<int> unread;
    for (const int id : qAsConst(ids)) {
        // Looks in memory without reading. complete() calls this function while a folder is being
        // read, so at() would complete each child folder in turn and could read a whole tree.
        const NodePtr node = m_state->find(id);
        if (!node) {
            unread << id;
            continue;
        }
        const auto folder = node.dynamicCast<CloudFolder>();
        const Group group = !folder ? File : folder->isFixedDir == 1 ? FixedFolder : Folder;
        places.push_back({id, group, node->getupdateTime().toMSecsSinceEpoch()});
    }
    // Children that aren't in memory need just their kind and time, so these are fetched together
    // instead of as full records.
    for (const CloudDb::Standing& row : treeStore().standings(QVector<int>(unread.begin(), unread.end()))) {
        places.push_back({row.id, row.isFile ? File : Folder, row.updateTime.toMSecsSinceEpoch()});
        unread.remove(row.id);
    }
    // Ids without a record or a row stay in the list, at its end.
    for (const int id : qAsConst(unread)) places.push_back({id, Missing, 0});
    // Within a group the newest comes first, as the time is negated, and the id settles ties so
    // that the order is stable between calls. Folder 8 with time 500, folder 3 with time 900 and
    // file 2 with time 950 become 3, 8, 2.
    std::sort(places.begin(), places.end(), [](const Place& a, const Place& b) {
        return std::make_tuple(a.group, -a.updateTime, a.id) < std::make_tuple(b.group, -b.updateTime, b.id);
    });
    ids.clear();
    for (const Place& place : places) ids << place.id;
}

// Each direct child of the root counts as an account. Ids whose node can't be found are left out.
QList<int> CloudCache::activeAccountsId() const {
    return mapped<QList<int>>(at(childrenOf(treeRoot)), &CloudFileBase::id);
}

QString CloudCache::accountDataPath(const QString& accountName) const {
    // The account name becomes part of a local path, so it is converted to a usable folder name
    // first.
    const QString folder = StorageDir() + "/cloud/" + safeLocalName(accountName);
    makePrivateFolder(folder);  // private, as hosts can keep thumbnails of the user's files there
    return folder;
}
