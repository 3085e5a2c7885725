#pragma once
// What the classic tree's cache holds in memory. Included by its sources only.
#include <QMultiHash>
#include <QReadWriteLock>
#include <QSet>

#include "cache/cloudcache.h"
#include "db/treenodes.h"

// Each member takes the lock by itself and calls nothing meanwhile.
struct CloudCache::State {
    struct Due {
        NodePtr node;
        QVector<int> fields;  // none: all that the record has
    };
    struct AllDue {
        QHash<int, Due> changes;
        QSet<int> deletions;
    };

    NodePtr find(int id) const;
    // Gives the record that is kept: the one that was there first. Null for a node that has been deleted.
    NodePtr keep(const NodePtr& node);
    void drop(const QVector<int>& ids);
    void clear();

    // Ids under which the text was kept. What they say by now has to be looked up.
    QList<int> candidates(const QString& text, int field) const;
    void indexAgain(const NodePtr& node);

    // Deleted nodes are never shown again, whatever the table still says. Their rows are due to go.
    void forget(const QSet<int>& ids);
    bool isForgotten(int id) const;
    QVector<int> withoutForgotten(const QVector<int>& ids) const;
    // Nor those that have left the folder, which their rows may still name: a full disk keeps the change. Transfers that
    // have come into a list stand before the others, the newest first.
    QVector<int> withoutGone(int folder, const QVector<int>& children) const;
    QVector<int> withArrived(int list, const QVector<int>& entries) const;

    void addDue(const NodePtr& node, const QVector<int>& fields);
    NodePtr dueNode(int id) const;  // a file or transfer that knows better than its row, or null
    bool isAnythingDue() const;
    AllDue takeDue(int limit, const QSet<int>& except);
    void returnDue(const AllDue& due);

    QString sequence() const;
    void setSequence(const QString& seqNo);

private:
    using Index = QMultiHash<QString, int>;
    struct Indexes {
        Index bySid, byMd5, byPath;
    };
    static void eachText(const CloudFileBase& node, Indexes& indexes, void (*handle)(Index&, const QString&, int));

    mutable QReadWriteLock lock;  // guards everything below
    QHash<int, NodePtr> nodes;
    Indexes indexes;
    QSet<int> forgotten;  // for good: no row ever gets the id of a deleted one
    AllDue due;
    QString seqNo;
};

inline CloudDb& treeStore() { return *Singleton<CloudDb>::instance(); }
