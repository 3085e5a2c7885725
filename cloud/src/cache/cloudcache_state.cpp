/*
 * Keeps one shared record for each node in memory, finds nodes by text, and collects the changes
 * and deletions that the database still lacks. Deleting a node first marks its id, so a thread
 * that read the old row can't bring the record back through keep(). Unwritten work is taken out in
 * portions and can be put back, where it merges with what has come in since. One lock guards all
 * of this and isn't recursive, so a function has to release it before it calls another one that
 * locks.
 */
#include "cloudcache_state.h"

#include <set>

CloudCache::NodePtr CloudCache::State::find(int id) const {
    QReadLocker locked(&m_lock);
    return m_nodes.value(id);
}

// Adding and removing both go through here, so they cover the same texts. Empty texts are left
// out, and only files have an MD5.
void CloudCache::State::eachText(const CloudFileBase& node, Indexes& indexes,
                                 void (*handle)(Index&, const QString&, int)) {
    const auto pass = [&](Index& index, const QString& text) {
        if (!text.isEmpty()) handle(index, text, node.id);
    };
    pass(indexes.bySid, node.getsid());
    pass(indexes.byPath, node.getlocalPath());
    const auto file = dynamic_cast<const CloudFile*>(&node);
    if (!file) return;
    pass(indexes.byMd5, file->getMD5());
}

static void addText(QMultiHash<QString, int>& index, const QString& text, int id) {
    // A QMultiHash would store the same pair twice, and keep() and indexAgain() may pass a text
    // that is indexed already.
    if (!index.contains(text, id)) index.insert(text, id);
}

CloudCache::NodePtr CloudCache::State::keep(const NodePtr& node) {
    QWriteLocker locked(&m_lock);
    if (m_forgotten.contains(node->id)) return {};
    // If two threads have read row 7, the first record stays and the second thread gets that one
    // back. Callers therefore have to go on with the returned record and not with their own.
    NodePtr& kept = m_nodes[node->id];
    if (!kept) kept = node;
    eachText(*kept, m_indexes, addText);
    return kept;
}

void CloudCache::State::indexAgain(const NodePtr& node) {
    QWriteLocker locked(&m_lock);
    // Only the kept record is indexed, not another copy of the node. Its earlier texts stay in the
    // index, which is why candidates() can return ids that no longer match.
    if (m_nodes.value(node->id) == node) eachText(*node, m_indexes, addText);
}

void CloudCache::State::drop(const QVector<int>& ids) {
    QVector<NodePtr> dropped;  // destroyed after the unlock, because that takes long
    QWriteLocker locked(&m_lock);
    for (const int id : ids) {
        const NodePtr node = m_nodes.take(id);
        if (!node) continue;
        eachText(*node, m_indexes, [](Index& index, const QString& text, int id) { index.remove(text, id); });
        dropped << node;
    }
    locked.unlock();
}

void CloudCache::State::clear() {
    QHash<int, NodePtr> dropped;  // destroyed after the unlock, because that takes long
    QWriteLocker locked(&m_lock);
    dropped.swap(m_nodes);
    // Forgotten ids and unwritten changes are left alone, so deletions that are still due aren't
    // lost.
    m_indexes = {};
    locked.unlock();
}

QList<int> CloudCache::State::candidates(const QString& text, int field) const {
    QReadLocker locked(&m_lock);
    const Index& index = field == CloudDb::sid   ? m_indexes.bySid
                         : field == CloudDb::MD5 ? m_indexes.byMd5
                                                 : m_indexes.byPath;
    return index.values(text);
}

void CloudCache::State::forget(const QSet<int>& ids) {
    {
        // The block ends the lock before drop(), which takes it again and would otherwise wait
        // forever. Unwritten changes are discarded because the row will be deleted anyway.
        QWriteLocker locked(&m_lock);
        m_forgotten += ids;
        m_due.deletions += ids;
        for (const int id : ids) m_due.changes.remove(id);
    }
    drop(QVector<int>(ids.begin(), ids.end()));
}

bool CloudCache::State::isForgotten(int id) const {
    QReadLocker locked(&m_lock);
    return m_forgotten.contains(id);
}

QVector<int> CloudCache::State::withoutForgotten(const QVector<int>& ids) const {
    QReadLocker locked(&m_lock);
    if (m_forgotten.isEmpty()) return ids;
    QVector<int> left;
    for (const int id : ids)
        if (!m_forgotten.contains(id)) left << id;
    return left;
}

QVector<int> CloudCache::State::withoutGone(int folder, const QVector<int>& children) const {
    QReadLocker locked(&m_lock);
    QVector<int> left;
    for (const int id : children) {
        const NodePtr newer = m_due.changes.value(id).node;
        // If the table lists 7 under folder 3 but an unwritten change has the pid 9, then 7 is
        // left out of folder 3.
        const bool hasLeft = newer && newer->id == id && newer->pid != folder;
        if (!hasLeft && !m_forgotten.contains(id)) left << id;
    }
    return left;
}

QVector<int> CloudCache::State::withArrived(int list, const QVector<int>& entries) const {
    QReadLocker locked(&m_lock);
    const QSet<int> known(entries.begin(), entries.end());
    // Sorted by time and then by id, both descending. With 5 at 10:00 and both 4 and 8 at 10:05,
    // the order is 8, 4, 5, followed by the entries from the table.
    std::set<std::pair<QDateTime, int>, std::greater<>> arrived;
    for (const Due& change : m_due.changes)
        if (const int id = change.node->id; id != NoNode && change.node->pid == list && !known.contains(id))
            arrived.insert({change.node->gettaskStartTime(), id});
    QVector<int> all;
    for (const auto& each : arrived) all << each.second;
    return all + entries;
}

void CloudCache::State::addDue(const NodePtr& node, const QVector<int>& fields) {
    QWriteLocker locked(&m_lock);
    if (m_forgotten.contains(node->id)) return;
    // Has to be found out before the next access, which may insert an entry with no fields, and no
    // fields means all of them. Once a node is due as a whole, later single fields don't narrow
    // it.
    const bool isWhole =
        fields.isEmpty() || (m_due.changes.contains(node->id) && m_due.changes[node->id].fields.isEmpty());
    Due& known = m_due.changes[node->id];
    known.node = node;
    if (isWhole) known.fields.clear();
    for (const int field : isWhole ? QVector<int>() : fields)
        if (!known.fields.contains(field)) known.fields << field;
}

CloudCache::NodePtr CloudCache::State::dueNode(int id) const {
    QReadLocker locked(&m_lock);
    const NodePtr node = m_due.changes.value(id).node;
    if (!node || node->id != id) return {};
    // Returns null for a folder that isn't a transfer: its lists of children have to be read from the table.
    const bool hasLists = node->nodeType == NodeFolder && node->operType == OperUnknown;
    return hasLists ? NodePtr() : node;
}

bool CloudCache::State::isAnythingDue() const {
    QReadLocker locked(&m_lock);
    return !m_due.changes.isEmpty() || !m_due.deletions.isEmpty();
}

CloudCache::State::AllDue CloudCache::State::takeDue(int limit, const QSet<int>& except) {
    QWriteLocker locked(&m_lock);
    AllDue taken;
    // The limit counts both kinds together, and changes go first. With a limit of 100, 70 changes
    // and 50 deletions, it takes 70 changes and 30 deletions.
    const auto hasRoom = [&] { return taken.changes.size() + taken.deletions.size() < limit; };
    for (auto change = m_due.changes.begin(); change != m_due.changes.end() && hasRoom();) {
        // Excepted nodes stay queued for a later call. This applies to changes only, not to
        // deletions.
        if (except.contains(change.key())) {
            ++change;
            continue;
        }
        taken.changes.insert(change.key(), change.value());
        change = m_due.changes.erase(change);
    }
    for (auto id = m_due.deletions.begin(); id != m_due.deletions.end() && hasRoom();) {
        taken.deletions.insert(*id);
        id = m_due.deletions.erase(id);
    }
    return taken;
}

void CloudCache::State::returnDue(const AllDue& old) {
    // addDue() locks by itself, so the lock is taken only after this loop. It also skips nodes
    // that were deleted in the meantime.
    for (const Due& change : old.changes) addDue(change.node, change.fields);
    QWriteLocker locked(&m_lock);
    m_due.deletions += old.deletions;
}

QString CloudCache::State::sequence() const {
    QReadLocker locked(&m_lock);
    return m_seqNo;
}

void CloudCache::State::setSequence(const QString& next) {
    QWriteLocker locked(&m_lock);
    m_seqNo = next;
}
