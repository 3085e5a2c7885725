#pragma once
// The file tree of one space, such as an account's disk or a group. Functions return copies, which don't change with
// the tree. They throw a Refusal if something can't be done. Thread-safe.
#include <QDateTime>
#include <QHash>
#include <QMap>
#include <QStringList>
#include <QVector>
#include <functional>
#include <mutex>
#include <optional>

#include "service/files/clock.h"
#include "service/files/contents.h"
#include "service/refusal.h"

namespace cloudservice {

struct Revision {
    QString id;
    ContentPtr content;
    QDateTime time;
};

struct Node {
    QString id, parentId, name;
    QString binnedFrom;  // parentId before the item was put into the recycle bin; parentId itself is empty then
    bool isFolder = false;
    ContentPtr content;  // null for a folder
    QDateTime created, updated;
    QVector<Revision> earlier;
    int audit = 1;  // result of the service's check of the content; 3: nobody may download the file

    qint64 size() const { return content ? content->size() : 0; }
    QString extension() const { return name.contains('.') ? name.section('.', -1) : QString(); }
};

// What happens if the folder already has something with the name of a new file or folder.
enum class Conflict {
    Refuse,  // nothing is added; the caller gets the existing one
    Rename,  // the new one gets a number in its name
    // An existing file gets the new file's content, and its old content becomes a revision. If either is a folder, this
    // does the same as Rename.
    Replace,
};

struct Added {
    Node node;
    bool existed = false;
};

struct Statistics {
    qint64 size = 0;
    int files = 0, folders = 0;
};

class Space {
public:
    static constexpr char Root[] = "/";

    Space(Contents& contents, const Clock& clock);

    std::optional<Node> find(const QString& id) const;
    std::optional<Node> findPath(const QString& path) const;
    Node get(const QString& id) const;
    Node getFolder(const QString& id) const;
    std::optional<Node> child(const QString& folderId, const QString& name) const;
    QVector<Node> children(const QString& folderId) const;  // sorted by name
    // How to sort nodes: by a value, such as their size. Nodes with the same value are sorted by name. Without `value`
    // all nodes are sorted by name.
    struct Order {
        std::function<qint64(const Node&)> value;
        bool isDescending = false;
    };
    // A position in a sorted folder: the Order::value and name of the node there. The node may be deleted meanwhile.
    struct Place {
        qint64 value = 0;
        QString name;
    };
    struct Part {
        QVector<Node> nodes;
        std::optional<Place> end;  // place of the last node in m_nodes; empty if no more follow in the folder
    };
    Part children(const QString& folderId, const Order& order, const std::optional<Place>& after, int size) const;
    QString path(const QString& id) const;  // without a leading slash
    // Returns this name, with a number added if the folder already has it.
    QString freeName(const QString& folderId, const QString& name) const;
    // Every file and folder below the root, by path.
    QMap<QString, Node> all() const;
    Statistics statistics(const QString& folderId) const;
    qint64 used() const;  // size of all files, also of those in the recycle bin

    Added addFolder(const QString& parentId, const QString& name, Conflict conflict);
    Added addFile(const QString& parentId, const QString& name, const ContentPtr& content, Conflict conflict,
                  const QString& id = {});
    QString addPath(const QString& path);  // creates the missing folders; returns the last folder's id

    // Gives an existing file new content. The old content becomes a revision.
    Node replace(const QString& id, const ContentPtr& content);
    void setAudit(const QString& id, int result);
    void makeOlder(const QString& id, qint64 seconds);
    enum class Names { Checked, Any };
    void rename(const QString& id, const QString& name, Names names = Names::Checked);
    void move(const QString& id, const QString& folderId);
    void copy(const QString& id, const QString& folderId);
    void trash(const QString& id);
    void restore(const QString& id);
    void remove(const QString& id);  // deletes for good; also something in the recycle bin
    QVector<Node> bin() const;       // what was deleted last comes first
    void clearBin();

    static void checkName(const QString& name);

private:
    using Children = QMap<QString, QString>;  // name to id

    bool isBelow(QString id, const QString& folderId) const;
    Added insert(Node node, Conflict conflict);
    void unlink(const Node& node);
    void link(Node& node, const QString& folderId);
    void forget(const QString& id);
    void collect(const QString& folderId, const QString& path, QMap<QString, Node>& into) const;
    void count(const QString& folderId, Statistics& into) const;
    void touch(const QString& id) { m_nodes[id].updated = m_clock.now(); }

    Contents& m_contents;
    const Clock& m_clock;
    mutable std::recursive_mutex m_mutex;  // guards all below
    QHash<QString, Node> m_nodes;          // by id; also those in the recycle bin
    QHash<QString, Children> m_folders;    // the children of each folder by its id; also of folders in the recycle bin
    qint64 m_bytes = 0;                    // size of all nodes without their revisions
    QStringList m_inBin;                   // ids of what was put into the recycle bin, without what is inside it
};

// Copies a file or folder into a folder of the same space or of another one. Returns the copy's id.
QString copyBetween(const Space& from, const QString& id, Space& to, const QString& folderId);

}  // namespace cloudservice
