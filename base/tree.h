#pragma once
// A tree of nodes known by integer ids, as a view shows it and the caches keep it.
//
// A subclass answers for single nodes; the walks here are made of those answers. -1 means no node. The class
// holds no data but its root's id and takes no lock: a walk lists a node's children before it visits them, so
// a visitor may change the tree, and walks end even if stored parents form a ring. A subclass that several
// threads change gives that list under its own lock.
#include <QList>
#include <QSet>
#include <QString>
#include <QVariant>
#include <QVector>
#include <functional>

#include "base/api.h"

class CLOUD_API Tree {
public:
    static constexpr int NoNode = -1;
    static constexpr int NoType = -2;

    explicit Tree(int rootId) : root(rootId) {}
    virtual ~Tree() = default;
    virtual int childNumber(int id) const = 0;
    virtual int childAt(int id, int row) const = 0;
    virtual int parent(int id) const = 0;
    virtual int index(int id) const = 0;            // the row among its parent's children
    virtual QVariant data(int id, int role) const;  // the name for the display role, else invalid
    virtual QString name(int id) const;
    virtual int type(int) const { return NoType; }

    // A copy of the list at one moment.
    virtual QVector<int> childrenOf(int id) const;

    int rootId() const { return root; }

    // The child of the root that the node is or lies below.
    int accountId(int id) const;

    // The first child that fits, in the tree's order; recursive: the first descendant, parents before
    // children.
    int find(int parentId, const QString& name, bool recursive) const;
    int find(int parentId, int type, bool recursive) const;
    int findIf(int parentId, bool recursive, const std::function<bool(int)>& fits) const;

    // A visitor ends the walk by returning true. The upward walk begins at the node's parent and reaches the
    // root.
    void foreachChild(int parentId, bool recursive, const std::function<bool(int)>& visit) const;
    void foreachParent(int id, const std::function<bool(int)>& visit) const;

    QList<int> childrenList(int parentId, bool recursive) const;
    QSet<int> childrenSet(int parentId, bool recursive) const;
    QList<int> parentList(int id) const;  // nearest first

private:
    const int root;
};
