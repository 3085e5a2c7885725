/*
 * Builds a fresh account with its drive before each test and closes the tree before the stores
 * below it are torn down. Tests hang their files below drive, and read rows through stored() to
 * see what has really reached the disk. Closing the tree also plays a restart, as the next call of
 * cache() creates a new instance that knows just what was stored.
 */
#pragma once
// Base of the tests of the classic tree. The tree has one account and lies in a temporary folder.
#include "account/mailaccount.h"
#include "cache/cloudcache.h"
#include "cache/cloudfoldercache.h"
#include "tests/db/stores.h"

class TreeInMemory : public Stores {
protected:
    using Node = QSharedPointer<CloudFileBase>;
    static constexpr int rootId = -2;

    void SetUp() override {
        Stores::SetUp();
        MailAccount::remember(7, "13800001234");
        QVector<int> added;
        EXPECT_EQ(cache().refreshAccount(added), 0);
        account = cache().find(rootId, "13800001234", false);
        EXPECT_TRUE(added.contains(account));
        drive = cache().find(account, -1, false);
        ASSERT_GT(drive, 0);
    }
    void TearDown() override {
        closeTree();
        Stores::TearDown();
    }
    static CloudCache& cache() { return *Singleton<CloudCache>::instance(); }
    static void closeTree() {
        Singleton<CloudFolderCache>::destroy();
        Singleton<CloudCache>::destroy();
    }

    // Makes a node without adding it. The name stands in for an empty sid.
    template <class Kind = CloudFile>
    QSharedPointer<Kind> listed(const QString& name, int parent, const QString& sid = {}) {
        const auto made = node<Kind>(std::is_same_v<Kind, CloudFile> ? 106 : 0, name, parent);
        made->setsid(sid.isEmpty() ? name : sid);
        return made;
    }
    // The id is valid because add() on the cache has filled it in.
    template <class Kind = CloudFile>
    int add(const QString& name, int parent) {
        const auto made = listed<Kind>(name, parent);
        EXPECT_EQ(cache().add(made, true, false), 0);
        return made->id;
    }
    QStringList names(int folder) {
        QStringList names;
        for (const int id : cache().childrenOf(folder)) names << cache().name(id);
        return names;
    }
    static QVariant stored(int id, CloudDb::Field field) { return tree().fetchField(id, field); }

    // Both are set by SetUp().
    int account = -1, drive = -1;
};
