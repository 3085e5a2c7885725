/*
 * Keeps a tree in two maps that must agree: m_nodes holds the items by id, and m_folders holds the
 * names and ids in each folder. rename(), move() and restore() work on a copy of a node: they take
 * it out of its old place, let link() enter it into a folder, and then store the copy in m_nodes.
 * An item can be found only if its chain of parents reaches the root, so the recycle bin works by
 * cutting that chain. The mutex is recursive because public functions call one another while they
 * hold it.
 */
#include "service/files/space.h"

#include <algorithm>
#include <tuple>

#include "service/secrets.h"

namespace cloudservice {

Space::Space(Contents& contents, const Clock& clock) : m_contents(contents), m_clock(clock) {
    Node root;
    root.id = Root;
    root.isFolder = true;
    root.created = root.updated = clock.now();
    m_nodes[Root] = root;
    m_folders[Root];
}

// --- Reading the tree

std::optional<Node> Space::find(const QString& id) const {
    std::lock_guard lock(m_mutex);
    const auto node = m_nodes.constFind(id);
    // An item in the bin is still in m_nodes but has no parentId, so isBelow() fails for it and
    // for whatever lies inside it.
    return node == m_nodes.constEnd() || !isBelow(id, Root) ? std::nullopt : std::optional(*node);
}

std::optional<Node> Space::findPath(const QString& path) const {
    std::lock_guard lock(m_mutex);
    std::optional<Node> node = m_nodes[Root];
    for (const QString& name : path.split('/', Qt::SkipEmptyParts)) {
        if (node) node = child(node->id, name);
    }
    return node;
}

Node Space::get(const QString& id) const {
    const auto node = find(id);
    if (!node) throw Refusal{Problem::NotFound, "there is no file or folder " + id};
    return *node;
}

Node Space::getFolder(const QString& id) const {
    const Node node = get(id);
    if (!node.isFolder) throw Refusal{Problem::NotFound, id + " is no folder"};
    if (id != Root && m_clock.isUnknown(node.created)) throw Refusal{Problem::NotFound, id + " isn't known here yet"};
    return node;
}

std::optional<Node> Space::child(const QString& folderId, const QString& name) const {
    std::lock_guard lock(m_mutex);
    const QString id = m_folders.value(folderId).value(name);
    return id.isEmpty() ? std::nullopt : std::optional(m_nodes[id]);
}

QVector<Node> Space::children(const QString& folderId) const {
    std::lock_guard lock(m_mutex);
    getFolder(folderId);
    QVector<Node> result;
    for (const QString& id : m_folders[folderId]) result += m_nodes[id];
    return result;
}

// Returns one page of a sorted folder. A page starts after a position, not after a count, so it
// stays right if the node there is gone. With the sizes 5 (a), 5 (b) and 7 (c) and a page size of
// 2, the first page is a, b and ends at {5, b}; the next one holds c.
Space::Part Space::children(const QString& folderId, const Order& order, const std::optional<Place>& after,
                            int size) const {
    std::lock_guard lock(m_mutex);
    getFolder(folderId);
    struct Item {
        qint64 value;
        const QString* name;
        const Node* node;
    };
    const auto isBefore = [&](const Item& a, const Item& b) {
        // Descending order swaps the two items, which reverses the order of the names too.
        const auto& [less, more] = order.isDescending ? std::tie(b, a) : std::tie(a, b);
        return less.value != more.value ? less.value < more.value : *less.name < *more.name;
    };
    const Item last = after ? Item{after->value, &after->name, nullptr} : Item{};
    std::vector<Item> found;
    for (const QString& id : m_folders[folderId]) {
        // constFind() gives a reference into m_nodes. The const operator[] returns a copy, and the
        // pointers in `found` would outlive it.
        const Node& node = m_nodes.constFind(id).value();
        const Item item{order.value ? order.value(node) : 0, &node.name, &node};
        if (!after || isBefore(last, item)) found.push_back(item);
    }
    // Sort only the page that the client has requested. In a large folder, that is faster.
    const auto end = found.begin() + std::min<qint64>(size, qint64(found.size()));
    std::partial_sort(found.begin(), end, found.end(), isBefore);
    Part result;
    for (auto one = found.begin(); one != end; ++one) result.nodes += *one->node;
    if (end != found.end()) result.end = Place{(end - 1)->value, *(end - 1)->name};
    return result;
}

QString Space::path(const QString& id) const {
    std::lock_guard lock(m_mutex);
    QStringList names;
    // The const operator[] gives an empty Node for an unknown id, so the climb from an item in the
    // bin ends at its cleared parentId.
    for (Node node = m_nodes[id]; node.id != Root && !node.id.isEmpty(); node = m_nodes[node.parentId])
        names.prepend(node.name);
    return names.join('/');
}

// The caller holds the lock. `path` is empty or ends with a slash: a folder a with b.txt in it
// gives the keys a and a/b.txt.
void Space::collect(const QString& folderId, const QString& path, QMap<QString, Node>& into) const {
    for (const QString& id : m_folders[folderId]) {
        const Node& node = m_nodes.constFind(id).value();
        into[path + node.name] = node;
        if (node.isFolder) collect(id, path + node.name + '/', into);
    }
}

QMap<QString, Node> Space::all() const {
    std::lock_guard lock(m_mutex);
    QMap<QString, Node> result;
    collect(Root, {}, result);
    return result;
}

Statistics Space::statistics(const QString& folderId) const {
    std::lock_guard lock(m_mutex);
    getFolder(folderId);
    Statistics result;
    count(folderId, result);
    return result;
}

void Space::count(const QString& folderId, Statistics& into) const {
    for (const QString& id : m_folders[folderId]) {
        const Node& node = m_nodes.constFind(id).value();
        into.size += node.size();
        ++(node.isFolder ? into.folders : into.files);
        if (node.isFolder) count(id, into);
    }
}

qint64 Space::used() const {
    std::lock_guard lock(m_mutex);
    return m_bytes;
}

// Climbs from `id` through its parents. An item also counts as below itself, so move() and copy()
// refuse a folder as its own target.
bool Space::isBelow(QString id, const QString& folderId) const {
    while (id != folderId) {
        const auto node = m_nodes.constFind(id);
        if (node == m_nodes.constEnd()) return false;
        id = node->parentId;
    }
    return true;
}

// --- Changing the tree

void Space::checkName(const QString& name) {
    static const QString forbidden = "\\/:*?\"<>|";
    if (name.size() > 255) throw Refusal{Problem::BadName, "its length exceeds the maximum 255"};
    bool fits = !name.trimmed().isEmpty() && name != "." && name != "..";
    for (const QChar letter : name) fits = fits && letter >= ' ' && !forbidden.contains(letter);
    if (!fits) throw Refusal{Problem::BadName, QString::fromUtf8("文件名称不符合标准")};
}

QString Space::freeName(const QString& folderId, const QString& name) const {
    std::lock_guard lock(m_mutex);
    const Children taken = m_folders.value(folderId);
    // A dot at the start begins no extension: .profile becomes .profile(1), but a.tar.gz becomes
    // a.tar(1).gz.
    const int dot = name.lastIndexOf('.');
    const QString stem = dot > 0 ? name.left(dot) : name, extension = dot > 0 ? name.mid(dot) : QString();
    QString free = name;
    for (int number = 1; taken.contains(free); ++number)
        free = QString("%1(%2)%3").arg(stem).arg(number).arg(extension);
    return free;
}

// Needs the node's final id and a name that is free in the folder, because an existing entry would
// be overwritten. It changes only the caller's node, which must still go into m_nodes.
void Space::link(Node& node, const QString& folderId) {
    node.parentId = folderId;
    m_folders[folderId][node.name] = node.id;
    touch(folderId);
}

void Space::unlink(const Node& node) {
    // An item that was put into the bin stands in no folder, so the bin is tried first. Otherwise
    // the node must still have its old name and parentId, which lead to the entry.
    if (m_inBin.removeAll(node.id) == 0) m_folders[node.parentId].remove(node.name);
}

Added Space::insert(Node node, Conflict conflict) {
    checkName(node.name);
    getFolder(node.parentId);
    if (const auto there = child(node.parentId, node.name)) {
        if (conflict == Conflict::Refuse) return {*there, true};
        if (conflict == Conflict::Replace && !there->isFolder && !node.isFolder)
            return {replace(there->id, node.content), false};
        node.name = freeName(node.parentId, node.name);
    }
    // An id that is taken, even by something in the bin, is replaced, because storing under it
    // would overwrite that node.
    if (node.id.isEmpty() || m_nodes.contains(node.id)) node.id = randomHex(32);
    node.created = node.updated = m_clock.now();
    link(node, node.parentId);
    if (node.isFolder) m_folders[node.id];
    if (node.content) m_contents.add(node.content);
    m_bytes += node.size();
    m_nodes[node.id] = node;
    return {node, false};
}

Added Space::addFolder(const QString& parentId, const QString& name, Conflict conflict) {
    std::lock_guard lock(m_mutex);
    Node node;
    node.parentId = parentId;
    node.name = name;
    node.isFolder = true;
    return insert(node, conflict);
}

Added Space::addFile(const QString& parentId, const QString& name, const ContentPtr& content, Conflict conflict,
                     const QString& id) {
    std::lock_guard lock(m_mutex);
    Node node;
    node.id = id;
    node.parentId = parentId;
    node.name = name;
    node.content = content;
    return insert(node, conflict);
}

QString Space::addPath(const QString& path) {
    std::lock_guard lock(m_mutex);
    QString id = Root;
    // With Refuse, addFolder() returns what is already there, so only missing folders are created.
    // If a file has a name before the last one, the next addFolder() throws.
    for (const QString& name : path.split('/', Qt::SkipEmptyParts)) id = addFolder(id, name, Conflict::Refuse).node.id;
    return id;
}

Node Space::replace(const QString& id, const ContentPtr& content) {
    std::lock_guard lock(m_mutex);
    get(id);
    Node& file = m_nodes[id];
    // Must come before the content changes, since file.size() reads the old one: from 10 to 4
    // bytes, m_bytes falls by 6.
    m_bytes += content->size() - file.size();
    // Here file.updated is still the time before this change; touch() overwrites it below.
    file.earlier.prepend({randomHex(32), file.content, file.updated});
    file.content = content;
    m_contents.add(content);
    touch(id);
    return file;
}

void Space::setAudit(const QString& id, int result) {
    std::lock_guard lock(m_mutex);
    get(id);
    m_nodes[id].audit = result;
}

void Space::makeOlder(const QString& id, qint64 seconds) {
    std::lock_guard lock(m_mutex);
    get(id);
    for (QDateTime* time : {&m_nodes[id].created, &m_nodes[id].updated}) *time = time->addSecs(-seconds);
}

void Space::rename(const QString& id, const QString& name, Names names) {
    std::lock_guard lock(m_mutex);
    Node node = get(id);
    if (names == Names::Checked) checkName(name);
    // Must precede the next check, which would otherwise find the node itself and refuse its own
    // name.
    if (name == node.name) return;
    if (child(node.parentId, name)) throw Refusal{Problem::NameTaken, "the folder has a " + name};
    unlink(node);
    node.name = name;
    node.updated = m_clock.now();
    link(node, node.parentId);
    m_nodes[id] = node;
}

void Space::move(const QString& id, const QString& folderId) {
    std::lock_guard lock(m_mutex);
    Node node = get(id);
    getFolder(folderId);
    refuseIf(id == Root || isBelow(folderId, id), "a folder can't go into itself");
    if (node.parentId == folderId) return;
    unlink(node);
    node.name = freeName(folderId, node.name);
    // This sets the time of the target folder only; the item and its old folder keep theirs.
    link(node, folderId);
    m_nodes[id] = node;
}

void Space::copy(const QString& id, const QString& folderId) {
    std::lock_guard lock(m_mutex);
    refuseIf(isBelow(folderId, id), "a folder can't go into itself");
    copyBetween(*this, id, *this, folderId);
}

QString copyBetween(const Space& from, const QString& id, Space& to, const QString& folderId) {
    const Node node = from.get(id);
    // The copy uses the same content object, so no bytes are copied, but the target's m_bytes
    // grows by the full size. Earlier revisions aren't taken along.
    if (!node.isFolder) return to.addFile(folderId, node.name, node.content, Conflict::Rename).node.id;
    // Read the children before the copy is created. A folder can be copied into itself, and then the copy would be one
    // of the children.
    const QVector<Node> inside = from.children(id);
    const QString copy = to.addFolder(folderId, node.name, Conflict::Rename).node.id;
    for (const Node& child : inside) copyBetween(from, child.id, to, copy);
    return copy;
}

void Space::trash(const QString& id) {
    std::lock_guard lock(m_mutex);
    const Node node = get(id);
    refuseIf(id == Root, "the root can't go");
    unlink(node);
    // Without a parent, the item and everything inside it can't be found from the root. The
    // children keep their own parentId and entries, so restore() needs to link only the item.
    m_nodes[id].parentId.clear();
    m_nodes[id].binnedFrom = node.parentId;
    touch(node.parentId);
    touch(id);
    m_inBin.prepend(id);
}

void Space::restore(const QString& id) {
    std::lock_guard lock(m_mutex);
    if (!m_inBin.removeOne(id)) throw Refusal{Problem::NotFound, "the bin doesn't hold " + id};
    Node node = m_nodes[id];
    // find() fails if the old folder has been deleted or is in the bin too; then the item goes to
    // the root.
    const QString folderId = find(node.binnedFrom) ? node.binnedFrom : Root;
    node.name = freeName(folderId, node.name);
    link(node, folderId);
    m_nodes[id] = node;
}

// Deletes a node with everything below it, children first. It leaves the parent's entry and
// m_inBin alone, so callers must clear these: remove() does it through unlink(), clearBin() after
// its loop.
void Space::forget(const QString& id) {
    for (const QString& child : m_folders.take(id)) forget(child);
    m_bytes -= m_nodes.take(id).size();
}

void Space::remove(const QString& id) {
    std::lock_guard lock(m_mutex);
    // get() would refuse items in the bin, so m_nodes is asked directly.
    if (id == Root || !m_nodes.contains(id)) throw Refusal{Problem::NotFound, "there is no file or folder " + id};
    unlink(m_nodes[id]);
    forget(id);
}

QVector<Node> Space::bin() const {
    std::lock_guard lock(m_mutex);
    QVector<Node> result;
    for (const QString& id : m_inBin) result += m_nodes[id];
    return result;
}

void Space::clearBin() {
    std::lock_guard lock(m_mutex);
    for (const QString& id : qAsConst(m_inBin)) forget(id);
    m_inBin.clear();
}

}  // namespace cloudservice
