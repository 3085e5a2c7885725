#pragma once
// What CloudCache has in memory. Only cloudcache*.cpp and treeentries.cpp include this file.
#include <QMultiHash>
#include <QReadWriteLock>
#include <QSet>

#include "cache/cloudcache.h"
#include "db/treenodes.h"

// Each public function takes the lock itself. While it has the lock, it calls no database and no task book.
struct CloudCache::State {
    struct Due {
        NodePtr node;
        QVector<int> fields;  // CloudDb::Field; empty: all of them
    };
    struct AllDue {
        QHash<int, Due> changes;
        QSet<int> deletions;
    };

    NodePtr find(int id) const;
    // Keeps the record, unless there is another one for this node already. Returns the one that is kept, or null if the
    // node was deleted.
    NodePtr keep(const NodePtr& node);
    void drop(const QVector<int>& ids);
    void clear();

    // Returns the ids of nodes that had this text as sid, MD5 or local path. The records may have changed since, so the
    // caller has to check them.
    QList<int> candidates(const QString& text, int field) const;
    void indexAgain(const NodePtr& node);

    // Marks nodes as deleted. From now on find() and keep() return null for them. Their rows are deleted later.
    void forget(const QSet<int>& ids);
    bool isForgotten(int id) const;
    QVector<int> withoutForgotten(const QVector<int>& ids) const;
    // If nodes were moved while the database refused writes, their rows still name the old parent. These two correct a
    // list that was read from the table. withoutGone() leaves out nodes that were deleted or moved away. withArrived()
    // adds nodes that were moved into the list: at the front, the newest first.
    QVector<int> withoutGone(int folder, const QVector<int>& children) const;
    QVector<int> withArrived(int list, const QVector<int>& entries) const;

    void addDue(const NodePtr& node, const QVector<int>& fields);
    NodePtr dueNode(int id) const;  // a file or transfer with unwritten changes, or null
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

    mutable QReadWriteLock m_lock;  // guards everything below
    QHash<int, NodePtr> m_nodes;
    Indexes m_indexes;
    QSet<int> m_forgotten;  // deleted nodes; their ids can stay here, as no new row gets an old id
    AllDue m_due;
    QString m_seqNo;
};

inline CloudDb& treeStore() { return *Singleton<CloudDb>::instance(); }
