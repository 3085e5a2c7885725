#pragma once
// The file tree of one space: an account's disk, its safe box, a family or a group. Files are values: what a
// function returns stays as it was when the tree changes. Thread-safe; each function is one step for the
// others.
//
// What can't be done throws a Refusal.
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
    QString binnedFrom;  // the folder it was in; it has no parent while it's in the bin
    bool isFolder = false;
    ContentPtr content;  // of a file
    QDateTime created, updated;
    QVector<Revision> earlier;
    int audit = 1;  // 3: nobody may have it

    qint64 size() const { return content ? content->size() : 0; }
    QString extension() const { return name.contains('.') ? name.section('.', -1) : QString(); }
};

// What happens when the name is taken.
enum class Conflict {
    Refuse,   // the one that is there is returned
    Rename,   // the new one gets a number
    Replace,  // the file gets new bytes, the old ones become a revision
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
    QVector<Node> children(const QString& folderId) const;  // by name
    // By a value, and by name where it makes no difference or is missing.
    struct Order {
        std::function<qint64(const Node&)> value;
        bool isDescending = false;
    };
    // What stood there may have gone when the next part is asked for.
    struct Place {
        qint64 value = 0;
        QString name;
    };
    struct Part {
        QVector<Node> nodes;
        std::optional<Place> end;  // of this part, if others follow
    };
    Part children(const QString& folderId, const Order& order, const std::optional<Place>& after, int size) const;
    QString path(const QString& id) const;  // without a leading slash
    // The name that a new file would get.
    QString freeName(const QString& folderId, const QString& name) const;
    // Every file and folder below the root, by path.
    QMap<QString, Node> all() const;
    Statistics statistics(const QString& folderId) const;
    qint64 used() const;  // with what's in the bin

    Added addFolder(const QString& parentId, const QString& name, Conflict conflict);
    Added addFile(const QString& parentId, const QString& name, const ContentPtr& content, Conflict conflict,
                  const QString& id = {});
    QString addPath(const QString& path);  // the folders that are missing; returns the last one's id

    // New bytes for a file that is there; the old ones become a revision.
    Node replace(const QString& id, const ContentPtr& content);
    void setAudit(const QString& id, int result);
    void makeOlder(const QString& id, qint64 seconds);
    enum class Names { Checked, Any };
    void rename(const QString& id, const QString& name, Names names = Names::Checked);
    void move(const QString& id, const QString& folderId);
    void copy(const QString& id, const QString& folderId);
    void trash(const QString& id);
    void restore(const QString& id);
    void remove(const QString& id);  // wherever it is; for good
    QVector<Node> bin() const;       // the latest first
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
    void touch(const QString& id) { nodes[id].updated = clock.now(); }

    Contents& contents;
    const Clock& clock;
    mutable std::recursive_mutex mutex;  // guards all below
    QHash<QString, Node> nodes;          // those in the bin too
    QHash<QString, Children> folders;    // what lies in each; a folder in the bin keeps what it holds
    qint64 bytes = 0;                    // of all nodes, without revisions
    QStringList inBin;                   // the tops of what was thrown away
};

// The copy's id. The trees may be one.
QString copyBetween(const Space& from, const QString& id, Space& to, const QString& folderId);

}  // namespace cloudservice
