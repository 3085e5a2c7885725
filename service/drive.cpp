/*
 * Describes a tree of files as text, read from a local folder or from a space, and lets a caller
 * change the space by path. Both descriptions go through entry(), so equal files get equal values.
 * Most changes look up the node for a path and then act on its id; if there is no such node, they
 * do nothing. The put() variants differ in where the content comes from and end in the one that
 * takes a ContentPtr.
 */
#include "service/drive.h"

#include <QCryptographicHash>
#include <QDirIterator>
#include <QFile>

#include "service/files/space.h"
#include "service/files/store.h"

using namespace cloudservice;

// Content::digest() gives upper-case hex and QByteArray::toHex() lower-case. Without toLower() the
// same file would have different values in localTree() and Drive::tree().
static std::string entry(qint64 size, const QByteArray& sha1) {
    return std::to_string(size) + " bytes, " + sha1.toLower().toStdString();
}

std::string localContent(const QString& path) {
    QFile file(path);
    QCryptographicHash hash(QCryptographicHash::Sha1);
    // addData() reads the file to its end and reports whether that worked. A file that fails still
    // gets a value, one that entry() can't produce, so it shows up as a difference in a
    // comparison.
    return file.open(QIODevice::ReadOnly) && hash.addData(&file) ? entry(file.size(), hash.result().toHex())
                                                                 : "can't be read";
}

FileTree localTree(const QString& folder) {
    FileTree tree;
    const QDir top(folder);
    // Hidden entries are included, so a leftover hidden file makes the trees differ too.
    QDirIterator all(folder, QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot, QDirIterator::Subdirectories);
    while (all.hasNext()) {
        const QString at = all.next();
        const std::string path = top.relativeFilePath(at).toStdString();
        if (all.fileInfo().isDir())
            tree[path + '/'];
        else
            tree[path] = localContent(at);
    }
    return tree;
}

void Drive::put(const QString& path, const ContentPtr& content) {
    // For "a/b/c.txt" the folder is "a/b" and the name "c.txt". For "c.txt" the folder's path is
    // empty. addPath() returns what addFile() needs to find the folder, so it has to run first.
    m_space.addFile(m_space.addPath(path.section('/', 0, -2)), path.section('/', -1), content, Conflict::Replace);
}
void Drive::put(const QString& path, const QByteArray& bytes) { put(path, m_store.keep(bytes)); }
void Drive::put(const QString& path, qint64 size, quint64 seed) { put(path, Content::generated(size, seed)); }
void Drive::makeFolder(const QString& path) { m_space.addPath(path); }
void Drive::remove(const QString& path) {
    if (const auto node = m_space.findPath(path)) m_space.remove(node->id);
}
void Drive::trash(const QString& path) {
    if (const auto node = m_space.findPath(path)) m_space.trash(node->id);
}
void Drive::move(const QString& path, const QString& folder) {
    // addPath() is called only after the node was found, so a wrong path doesn't leave a new
    // folder behind.
    if (const auto node = m_space.findPath(path)) m_space.move(node->id, m_space.addPath(folder));
}
void Drive::misname(const QString& path, const QString& name) {
    if (const auto node = m_space.findPath(path)) m_space.rename(node->id, name, Space::Names::Any);
}
void Drive::makeOlder(const QString& path, qint64 seconds) {
    if (const auto node = m_space.findPath(path)) m_space.makeOlder(node->id, seconds);
}
void Drive::setAudit(const QString& path, int result) {
    if (const auto node = m_space.findPath(path)) m_space.setAudit(node->id, result);
}

bool Drive::has(const QString& path) const { return bool(m_space.findPath(path)); }
QByteArray Drive::read(const QString& path) const {
    const auto node = m_space.findPath(path);
    // A folder has no content to read, so it gives an empty array, as a missing file does. The
    // whole file is loaded into memory.
    return node && node->content ? node->content->read(0, node->size()) : QByteArray();
}
QString Drive::id(const QString& path) const {
    const auto node = m_space.findPath(path);
    return node ? node->id : QString();
}

std::string Drive::former(const QString& path) const {
    const auto node = m_space.findPath(path);
    if (!node || node->earlier.isEmpty()) return {};
    // Relies on the list of earlier revisions starting with the content that was replaced last.
    const ContentPtr content = node->earlier.first().content;
    return entry(content->size(), content->digest(Digest::Sha1));
}

FileTree Drive::tree() const {
    FileTree tree;
    const auto nodes = m_space.all();
    // The path is the key of the entry, which a range-based loop over a Qt map wouldn't give,
    // hence the iterators.
    for (auto node = nodes.begin(); node != nodes.end(); ++node) {
        const std::string path = node.key().toStdString();
        if (node->isFolder)
            tree[path + '/'];
        else
            tree[path] = entry(node->size(), node->content->digest(Digest::Sha1));
    }
    return tree;
}
