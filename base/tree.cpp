/*
 * Builds all searches and lists on two walks, one down from a node and one up to the root. Both
 * hand ids to a visitor and stop once it returns true, so the list functions return false for
 * every node and findIf() returns true at its first hit. The walks learn about nodes only through
 * the virtual functions, so what a subclass overrides takes effect in all of them.
 */
#include "base/tree.h"

#include <algorithm>
#include <iterator>

QVariant Tree::data(int id, int role) const { return role == Qt::DisplayRole ? QVariant(name(id)) : QVariant(); }
QString Tree::name(int) const { return {}; }

// Remembers the node visited just before the root. With root 0, account 5, folder 8 and file 9,
// the walk from 9 visits 8, 5 and 0, and `below` is 5 when it reaches 0. The result is NoNode if
// the parents don't lead to the root.
int Tree::accountId(int id) const {
    int below = id;
    int account = NoNode;
    const auto endsAtRoot = [&](int ancestor) {
        if (ancestor == m_root) account = below;
        below = ancestor;
        return account != NoNode;
    };
    foreachParent(id, endsAtRoot);
    return account;
}

int Tree::find(int parentId, const QString& wanted, bool recursive) const {
    return findIf(parentId, recursive, [&](int child) { return name(child) == wanted; });
}

int Tree::find(int parentId, int wanted, bool recursive) const {
    return findIf(parentId, recursive, [&](int child) { return type(child) == wanted; });
}

int Tree::findIf(int parentId, bool recursive, const std::function<bool(int)>& fits) const {
    int found = NoNode;
    foreachChild(parentId, recursive, [&](int child) {
        if (fits(child)) found = child;
        return found != NoNode;
    });
    return found;
}

QVector<int> Tree::childrenOf(int id) const {
    QVector<int> children;
    const int number = childNumber(id);
    for (int row = 0; row < number; ++row) {
        const int child = childAt(id, row);
        if (child != NoNode) children.append(child);
    }
    return children;
}

void Tree::foreachChild(int parentId, bool recursive, const std::function<bool(int)>& visit) const {
    QVector<int> toVisit;  // a stack: the last element is visited next
    // Adds the children in reverse, so that the first one is on top of the stack. If 1 and 2 are
    // children and 3 is below 1, the order of visits is 1, 3, 2.
    const auto addInFront = [&](const QVector<int>& children) {
        std::copy(children.rbegin(), children.rend(), std::back_inserter(toVisit));
    };
    addInFront(childrenOf(parentId));
    // Contains the start, so that a ring doesn't lead to a visit of the start itself.
    QSet<int> seen{parentId};
    while (!toVisit.isEmpty()) {
        const int id = toVisit.takeLast();
        // An id can be on the stack twice, because it only counts as seen once it has been
        // visited.
        if (recursive && seen.contains(id)) continue;
        const QVector<int> children = recursive ? childrenOf(id) : QVector<int>();
        if (visit(id)) return;
        if (!recursive) continue;
        seen.insert(id);
        addInFront(children);
    }
}

void Tree::foreachParent(int id, const std::function<bool(int)>& visit) const {
    QSet<int> seen{id};
    for (int ancestor = parent(id); ancestor != NoNode && !seen.contains(ancestor); ancestor = parent(ancestor)) {
        seen.insert(ancestor);
        if (visit(ancestor)) return;
    }
}

QList<int> Tree::childrenList(int parentId, bool recursive) const {
    QList<int> list;
    foreachChild(parentId, recursive, [&](int child) {
        list.append(child);
        return false;
    });
    return list;
}

QSet<int> Tree::childrenSet(int parentId, bool recursive) const {
    const QList<int> list = childrenList(parentId, recursive);
    return QSet<int>(list.begin(), list.end());
}

QList<int> Tree::parentList(int id) const {
    QList<int> list;
    foreachParent(id, [&](int ancestor) {
        list.append(ancestor);
        return false;
    });
    return list;
}
