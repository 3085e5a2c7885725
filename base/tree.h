#pragma once
// A tree whose nodes are known by integer ids. CloudCache, which holds the classic tree, derives from it.
//
// A subclass provides the children, parent and name of a single node. This class builds searches and walks from them.
// It has no lock. Its childrenOf() reads the children one by one, and may miss some if another thread changes the tree
// meanwhile. A subclass can override childrenOf() to read the whole list at once, as CloudCache does.
//
// The visitor of foreachChild() may change the tree, because the children of a node are listed before the node is
// visited. A walk ends even if wrong parent ids form a ring.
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

    explicit Tree(int rootId) : m_root(rootId) {}
    virtual ~Tree() = default;
    virtual int childNumber(int id) const = 0;
    virtual int childAt(int id, int row) const = 0;
    virtual int parent(int id) const = 0;
    virtual int index(int id) const = 0;            // the node's row among its parent's children
    virtual QVariant data(int id, int role) const;  // the name for Qt::DisplayRole, otherwise an invalid value
    virtual QString name(int id) const;
    virtual int type(int) const { return NoType; }

    // Returns the ids of the node's children, as a copy that later changes of the tree don't touch.
    virtual QVector<int> childrenOf(int id) const;

    int rootId() const { return m_root; }

    // Accounts are the nodes directly below the root. Returns the account that contains the node, or the node itself if
    // it is an account.
    int accountId(int id) const;

    // Return the first child that fits, or NoNode. If `recursive` is true, they search all descendants, each before its
    // own children.
    int find(int parentId, const QString& name, bool recursive) const;
    int find(int parentId, int type, bool recursive) const;
    int findIf(int parentId, bool recursive, const std::function<bool(int)>& fits) const;

    // Call visit() for each node until it returns true. foreachChild() visits the children, or all descendants if
    // `recursive` is true. foreachParent() begins with the node's parent and ends with the root.
    void foreachChild(int parentId, bool recursive, const std::function<bool(int)>& visit) const;
    void foreachParent(int id, const std::function<bool(int)>& visit) const;

    QList<int> childrenList(int parentId, bool recursive) const;
    QSet<int> childrenSet(int parentId, bool recursive) const;
    QList<int> parentList(int id) const;  // nearest first

private:
    const int m_root;
};
