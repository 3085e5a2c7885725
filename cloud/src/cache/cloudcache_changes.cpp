// Changes, adds, moves and removes nodes of the classic tree.
#include "base/mapped.h"
#include "cache/taskkeys.h"
#include "cloudcache_state.h"
#include "db/treenodes.h"

namespace {

template <class Record>
Assigned assignTime(Record* record, QDateTime (Record::*get)() const, void (Record::*set)(const QDateTime&),
                    const QVariant& value) {
    if (!record) return Assigned::Unknown;
    if ((record->*get)() == value.toDateTime()) return Assigned::Same;
    (record->*set)(value.toDateTime());
    return Assigned::Changed;
}

Assigned assign(CloudFileBase& node, int field, const QVariant& value) {
    const auto file = dynamic_cast<CloudFile*>(&node);
    switch (field) {
        case CloudDb::downRootDir:
        case CloudDb::flags:
        case CloudDb::isOfficeFile: return Assigned::Unknown;  // modify() doesn't change these
        case CloudDb::size:
        case CloudDb::currentSize:
            if (!file) return Assigned::Unknown;
            break;
        case CloudDb::transferStartTime:
            return assignTime(file, &CloudFile::gettransferStartTime, &CloudFile::settransferStartTime, value);
        case CloudDb::cacheCreateTime:
            return assignTime<CloudFileBase>(file ? nullptr : &node, &CloudFileBase::getcacheCreateTime,
                                             &CloudFileBase::setcacheCreateTime, value);
        default: break;
    }
    return treeNodes().assign(node, field, value);
}

// The task book keeps copies or sums of some fields of a transfer, so these have to be changed through the book.
// Returns the number of such a field in CloudDiskDb, and NoSelector for all other fields.
int taskFieldOf(int field) {
    switch (field) {
        case CloudDb::status: return CloudDiskDb::status;
        case CloudDb::status2: return CloudDiskDb::status2;
        case CloudDb::error: return CloudDiskDb::error;
        case CloudDb::size: return CloudDiskDb::size;
        case CloudDb::currentSize: return CloudDiskDb::currentSize;
        case CloudDb::localPath: return CloudDiskDb::localPath;
        case CloudDb::name: return CloudDiskDb::name;
        case CloudDb::sid: return CloudDiskDb::sid;
        case CloudDb::taskStartTime: return CloudDiskDb::taskStartTime;
        default: return NoSelector;
    }
}

QVector<QPair<int, QVariant>> listedValues(const CloudFileBase& node) {
    QVector<QPair<int, QVariant>> values{
        {CloudDb::sid, node.getsid()},
        {CloudDb::psid, node.getpsid()},
        {CloudDb::name, node.getname()},
        {CloudDb::status, node.status.loadAcquire()},
        {CloudDb::status2, node.status2.loadAcquire()},
        {CloudDb::updateTime, node.getupdateTime()},
        {CloudDb::createTime, node.getcreateTime()},
        {CloudDb::sharer, node.getsharer()},
        {CloudDb::serverFilePath, node.getserverFilePath()},
        {CloudDb::isShared, node.isShared.loadAcquire()},
        {CloudDb::modifier, node.getmodifier()},
        {CloudDb::taskStartTime, node.gettaskStartTime()},
        {CloudDb::type, node.type.loadAcquire()},
    };
    const auto file = dynamic_cast<const CloudFile*>(&node);
    if (!file) return values;
    values << qMakePair(int(CloudDb::size), QVariant(file->size.loadAcquire()))
           << qMakePair(int(CloudDb::thumbnailUrl), QVariant(file->getbigThumbnailUrl()));
    // If the service lists no MD5, the node keeps its own. A new MD5 has to replace the old one, or a download of
    // the new content would fail the check.
    if (const QString md5 = file->getMD5(); !md5.isEmpty()) values << qMakePair(int(CloudDb::MD5), QVariant(md5));
    return values;
}

// Copies the new record's values into the old record, which other threads may use. The old one keeps its id, its
// children and its transfers.
void takeOver(CloudFileBase& old, CloudFileBase& node) {
    node.id = old.id;
    node.setdownloadIds(old.getdownloadIds());
    const auto oldFolder = dynamic_cast<CloudFolder*>(&old), folder = dynamic_cast<CloudFolder*>(&node);
    if (oldFolder && folder) {
        folder->setChildren(oldFolder->getChildren());
        folder->setfolderChildren(oldFolder->getfolderChildren());
        *oldFolder = *folder;
    } else if (const auto oldFile = dynamic_cast<CloudFile*>(&old), file = dynamic_cast<CloudFile*>(&node);
               oldFile && file) {
        *oldFile = *file;
    }
}

}  // namespace

// ---- values ----

// Writes the fields into the node's row. If the database refuses, for example because the local disk is full,
// refreshModifyCache() tries again.
void CloudCache::write(const NodePtr& node, const QVector<int>& fields) {
    if (!treeStore().store(*node, fields)) m_state->addDue(node, fields);
}

int CloudCache::modify(int id, CloudDb::Field field, const QVariant& value, bool save, bool immediate, bool defer) {
    const NodePtr node = at(id);
    if (const int taskField = taskFieldOf(field); taskField != NoSelector && m_entries->book().at(id))
        return m_entries->modify(TreeEntries::key(id), CloudDiskDb::Field(taskField), value, save, true);
    const Assigned assigned = node ? assign(*node, field, value) : Assigned::Unknown;
    if (assigned != Assigned::Changed) return assigned == Assigned::Same ? 0 : 1;
    if (field == CloudDb::sid || field == CloudDb::MD5) m_state->indexAgain(node);
    if (!save || treeNodes().columnOf(field).isEmpty()) return 0;
    if (immediate)
        write(node, {field});
    else if (defer)
        m_state->addDue(node, {field});
    return 0;
}

// Copies the listed values into the known record. Returns the fields that have changed; the caller writes them.
QVector<int> CloudCache::merge(const NodePtr& known, const CloudFileBase& listed) {
    QVector<int> changed;
    for (const auto& [field, value] : listedValues(listed))
        if (assign(*known, field, value) == Assigned::Changed) changed << field;
    if (changed.contains(CloudDb::sid) || changed.contains(CloudDb::MD5)) m_state->indexAgain(known);
    return changed;
}

int CloudCache::modify(int id, NodePtr node, bool) {
    const NodePtr known = at(id);
    if (!known || !node) return 1;
    if (const QVector<int> changed = merge(known, *node); !changed.isEmpty()) write(known, changed);
    return 0;
}

// Writes in parts, so that other threads can use the table in between.
void CloudCache::refreshModifyCache() {
    constexpr int AtOnce = 250;
    QSet<int> refused;  // nodes whose rows can't be written: this call doesn't try them again
    bool hasRoom = true;
    while (hasRoom && m_state->isAnythingDue()) {
        const auto step = treeStore().hold();  // no other thread may read these rows before they are written
        const State::AllDue due = m_state->takeDue(AtOnce, refused);
        if (due.changes.isEmpty() && due.deletions.isEmpty()) return;
        State::AllDue failed;
        DbTransaction transaction(treeStore());
        // Stop if another process has locked the database: otherwise each row would wait for it again.
        if (!transaction.hasBegun()) return m_state->returnDue(due);
        for (const State::Due& change : due.changes)
            if (!treeStore().store(*change.node, change.fields)) failed.changes[change.node->id] = change;
        if (!treeStore().del(due.deletions)) failed.deletions = due.deletions;
        hasRoom = transaction.commit() && failed.deletions.isEmpty();
        m_state->returnDue(hasRoom ? failed : due);
        for (const State::Due& change : qAsConst(failed.changes)) refused << change.node->id;
    }
}

void CloudCache::setStatus(int id, int status) {
    if (const NodePtr node = at(id)) node->status = status;
}

void CloudCache::setSeqNo(const QString& seqNo) { m_state->setSequence(seqNo); }

// ---- new nodes ----

// Stores a new node and gives it its id. For checkName see add().
bool CloudCache::settle(const NodePtr& node, bool checkName) {
    if (const NodePtr old = checkName ? at(treeStore().namesake(*node)) : NodePtr()) {
        takeOver(*old, *node);
        m_state->indexAgain(old);
        return treeStore().store(*old);
    }
    const int id = treeStore().add(node, false);
    if (id == NoNode) return false;
    node->id = id;
    return m_state->keep(node);
}

int CloudCache::add(NodePtr node, bool link, bool checkName) {
    if (!node || node->id != NoNode) return 1;
    const auto step = treeStore().hold();
    const auto parent = link ? getCloudFolderById(node->pid) : nullptr;
    if (link && !parent) return 1;
    if (!settle(node, checkName)) return 1;
    if (link) this->link({node}, node->pid, isNewestFirst(*parent) ? Place::First : Place::Last);
    return 0;
}

// Adds in parts, so that other threads can use the table in between.
int CloudCache::add(const QVector<NodePtr>& nodes) {
    bool areStored = true;
    inParts(nodes, [&](const QVector<NodePtr>& part) {
        DbTransaction transaction(treeStore());
        QMap<int, QList<NodePtr>> added;  // by the parent's id
        for (const NodePtr& node : part)
            if (node && node->id == NoNode && getCloudFolderById(node->pid) && settle(node, true))
                added[node->pid] << node;
        for (auto folder = added.cbegin(); folder != added.cend(); ++folder)
            link(*folder, folder.key(), isNewestFirst(*at(folder.key())) ? Place::First : Place::Last);
        if (transaction.commit()) return;
        for (const QList<NodePtr>& lost : qAsConst(added)) undo(lost.toVector());
        areStored = false;
    });
    return areStored ? 0 : 1;
}

int CloudCache::add(int parentId, const QVector<NodePtr>& nodes) {
    for (const NodePtr& node : nodes)
        if (node) node->pid = parentId;
    return add(nodes);
}

// Call this if the transaction that added these nodes has failed: their new rows are gone. Removes the nodes from
// memory and resets their ids.
void CloudCache::undo(const QVector<NodePtr>& added) {
    QSet<int> parents;
    for (const NodePtr& node : added) {
        m_state->drop({node->id});
        node->id = NoNode;
        parents << node->pid;
    }
    for (const int parent : parents) relist(parent);
}

void CloudCache::relink(const QList<NodePtr>& nodes, int newParentId) {
    const auto ids = mapped<QSet<int>>(nodes, [](const NodePtr& node) { return node->id.loadAcquire(); });
    unlink(ids);
    for (const NodePtr& node : nodes) node->pid = newParentId;
    link(nodes, newParentId, Place::First);
}

bool CloudCache::move(const QVector<int>& ids, int newParentId) {
    if (ids.isEmpty()) return true;
    if (!at(ids.first())) return false;
    const auto step = treeStore().hold();
    DbTransaction transaction(treeStore());
    const QList<NodePtr> nodes = at(ids);
    relink(nodes, newParentId);
    if (transaction.hasBegun())  // false if another process has locked the database: each write would wait for it
        for (const NodePtr& node : nodes) write(node, {CloudDb::pid});
    if (!transaction.commit())
        for (const NodePtr& node : nodes) m_state->addDue(node, {CloudDb::pid});
    return true;
}

// ---- removing ----

// Removes nodes from memory. If they are needed again, they are read from their rows, so all changes are written first.
void CloudCache::drop(const QVector<int>& ids) {
    refreshModifyCache();
    m_state->drop(ids);
}

int CloudCache::remove(NodePtr node, bool recursive) {
    if (!node) return 1;
    const auto step = treeStore().hold();
    unlink({node->id});
    const QSet<int> below = recursive ? treeStore().descendants({node->id}) : QSet<int>();
    drop(QVector<int>{node->id} + QVector<int>(below.begin(), below.end()));
    return 0;
}

int CloudCache::remove(const QVector<int>& ids, bool recursive) {
    for (const int id : ids) remove(id, recursive);
    return 0;
}

bool CloudCache::deleteCache(int id) {
    if (id == NoNode) return false;
    drop({id});
    return true;
}

void CloudCache::deleteNote(int id, bool recursive) { forget({id}, recursive); }

void CloudCache::deleteDB(int id, bool descendants, bool, bool self) {
    const auto step = treeStore().hold();
    const auto folder = getCloudFolderById(id);
    if (self)
        forget({id}, descendants);
    else if (folder && descendants)
        forget(folder->getChildren(), true);
    refreshModifyCache();
    drop({id});
}

// The rows are deleted later, but from now on this class no longer shows the nodes.
void CloudCache::forget(const QVector<int>& all, bool withDescendants) {
    inParts(all, [&](const QVector<int>& ids) {
        const auto step = treeStore().hold();
        QSet<int> gone(ids.begin(), ids.end());
        unlink(gone);
        if (withDescendants) gone += treeStore().descendants(ids);
        m_state->forget(gone);
        m_entries->book().remove(TreeEntries::keys(QVector<int>(gone.begin(), gone.end())));
    });
}

void CloudCache::clearAll() {
    refreshModifyCache();
    m_entries->clear();
    m_entries->rows().flush();  // writes what long commands have changed while clear() waited for them
    m_state->clear();
}
