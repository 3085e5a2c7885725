/*
 * Checks the walks and searches that Tree builds on a few virtual methods for children, parents,
 * names and types. Sample answers these from a map of child lists that the tests can change, even
 * during a walk. The last test uses this for visitors that delete nodes and for parents that form
 * a ring.
 */
#include "base/tree.h"

#include <gtest/gtest.h>

#include <map>

namespace {
// -2 ─┬─ 1 ─┬─ 11 ── 111
//     │     ├─ 12
//     │     └─ 13 ── 131
//     └─ 2 ─── 21
class Sample : public Tree {
public:
    Sample() : Tree(-2) {}
    std::map<int, QList<int>> children{{-2, {1, 2}}, {1, {11, 12, 13}}, {11, {111}}, {13, {131}}, {2, {21}}};

    int childNumber(int id) const override { return children.count(id) ? children.at(id).size() : 0; }
    // A row outside the list gives -1, as does an id without children.
    int childAt(int id, int row) const override { return children.count(id) ? children.at(id).value(row, -1) : -1; }
    int parent(int id) const override {
        for (const auto& [parent, list] : children)
            if (list.contains(id)) return parent;
        return -1;
    }
    // Only for ids that have a parent in the map: for others, at() throws because there is no list
    // under -1.
    int index(int id) const override { return children.at(parent(id)).indexOf(id); }
    // Name and type come from the last digit, so 13 has the name 3 and the type 300. Several nodes
    // share them, and a search has to return the first one in walking order.
    QString name(int id) const override { return QString::number(id % 10); }
    int type(int id) const override { return id % 10 * 100; }
};
}  // namespace

TEST(Tree, WalksInOrder) {
    const Sample tree;
    EXPECT_EQ(tree.childrenList(1, false), QList<int>({11, 12, 13}));
    // A node comes before its children, and its whole branch before its next sibling.
    EXPECT_EQ(tree.childrenList(-2, true), QList<int>({1, 11, 111, 12, 13, 131, 2, 21}));
    EXPECT_EQ(tree.childrenSet(2, false), QSet<int>{21});
    EXPECT_EQ(tree.childrenList(99, true), QList<int>());
    EXPECT_EQ(tree.parentList(111), QList<int>({11, 1, -2}));
    EXPECT_EQ(tree.parentList(-2), QList<int>());

    QList<int> seen;
    // A visitor ends the walk by returning true. The first walk therefore stops at 12 before it
    // reaches 13, the second at 1 before it reaches the root.
    tree.foreachChild(1, false, [&](int id) { return seen << id, id == 12; });
    tree.foreachParent(111, [&](int id) { return seen << id, id == 1; });
    EXPECT_EQ(seen, QList<int>({11, 12, 11, 1}));
}

TEST(Tree, Finds) {
    const Sample tree;
    EXPECT_EQ(tree.find(1, "3", false), 13);
    EXPECT_EQ(tree.find(1, 200, false), 12);
    // The root's direct children are named 1 and 2. The name 3 exists only further down.
    EXPECT_EQ(tree.find(-2, QString("3"), false), -1);
    EXPECT_EQ(tree.find(-2, QString("3"), true), 13);
    EXPECT_EQ(tree.findIf(-2, true, [](int id) { return id > 100; }), 111);

    // The account is the ancestor directly below the root, or the node itself if it stands there:
    // 111 and 1 both give 1. The root and unknown ids have none.
    const std::map<int, int> accounts{{111, 1}, {1, 1}, {21, 2}, {-2, -1}, {-1, -1}, {99, -1}};
    for (const auto& [id, account] : accounts) EXPECT_EQ(tree.accountId(id), account) << id;
}

TEST(Tree, SurvivesVisitorsThatDeleteAndParentsInARing) {
    Sample tree;
    QList<int> seen;
    tree.foreachChild(-2, true, [&](int id) {
        // Removes the visited node's child list before the walk gets to the children. They must be
        // visited all the same, so the walk can't depend on reading the list after the visitor
        // returns.
        tree.children.erase(id);
        seen << id;
        return false;
    });
    EXPECT_EQ(seen, QList<int>({1, 11, 111, 12, 13, 131, 2, 21}));

    // 1 leads to 2, 2 to 3 and 3 back to 1. The walks must end before they reach their start
    // again, and no account is found because the root is not in the ring.
    tree.children = {{1, {2}}, {2, {3}}, {3, {1}}};
    EXPECT_EQ(tree.childrenList(1, true), QList<int>({2, 3}));
    EXPECT_EQ(tree.parentList(1), QList<int>({3, 2}));
    EXPECT_EQ(tree.accountId(1), -1);
}
