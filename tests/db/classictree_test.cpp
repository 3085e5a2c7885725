#include <thread>

#include "account/mailaccount.h"
#include "base/records/spaces.h"
#include "stores.h"

using ClassicTree = Stores;

TEST_F(ClassicTree, EveryKindOfNodeComesBackAsItWasStored) {
    auto file = node(106, "it's \"50%\".txt");
    file->setsid("sid");
    file->status2 = 5;
    file->size = 5'000'000'000;
    file->error = 200'000'000'650;
    file->setlocalPath("C:\\a\\b.txt");
    file->setbigThumbnailUrl("thumb");
    file->settransferUrl("url");
    file->setuploadPsid("target");
    file->setversion("v");
    file->setcreateTime(at(1'700'000'000));
    auto folder = node<CloudFolder>(0, "folder", 1, 7);
    folder->setlocalPath("/a\\b");
    folder->totalRecord = 3;
    folder->setmodifier("me");
    folder->businessType = 2;
    auto account = node<CloudAccount>(100, "account", -2);
    account->setsharer("not kept");
    const int fileId = tree().add(file, false);
    const int folderId = tree().add(folder, false);
    const int accountId = tree().add(account, false);
    ASSERT_TRUE(fileId > 0 && folderId > fileId && accountId > folderId);
    EXPECT_EQ(file->id, -1);
    close();

    const auto readFile = tree().fetch(fileId).dynamicCast<CloudFile>();
    ASSERT_TRUE(readFile);
    EXPECT_EQ(readFile->id, fileId);
    EXPECT_EQ(readFile->getname(), file->getname());
    EXPECT_EQ(readFile->getsid(), "sid");
    EXPECT_EQ(readFile->status2, 5);
    EXPECT_EQ(readFile->size, 5'000'000'000);
    EXPECT_EQ(readFile->error, 200'000'000'650);
    EXPECT_EQ(readFile->getlocalPath(), "C:/a/b.txt");
    EXPECT_EQ(readFile->getbigThumbnailUrl(), "thumb");
    EXPECT_EQ(readFile->getuploadPsid(), "target");
    EXPECT_EQ(readFile->getversion(), "v");
    EXPECT_EQ(readFile->getcreateTime(), file->getcreateTime());

    const auto readFolder = tree().fetch(folderId).dynamicCast<CloudFolder>();
    ASSERT_TRUE(readFolder);
    EXPECT_EQ(readFolder->getlocalPath(), "/a\\b") << "a name with a backslash";
    EXPECT_EQ(readFolder->totalRecord, 3);
    EXPECT_EQ(readFolder->getmodifier(), "me");
    EXPECT_EQ(readFolder->businessType, 2);
    EXPECT_EQ(readFolder->gettaskStartTime(), at(7));

    const auto readAccount = tree().fetch(accountId).dynamicCast<CloudAccount>();
    ASSERT_TRUE(readAccount);
    EXPECT_EQ(readAccount->getname(), "account");
    EXPECT_EQ(readAccount->getsharer(), "sharer") << "what accounts have had in all versions";
    EXPECT_FALSE(tree().fetch(99));
}

TEST_F(ClassicTree, AFolderKnowsItsChildrenAndANodeItsDownloads) {
    const struct {
        int type;
        const char* name;
        bool newestFirst;
    } folders[] = {{0, "folder", false},
                   {100, "account", false},
                   {103, "download list", false},
                   {0, "finish list", false},
                   {103, "finish list", true}};
    for (const auto& each : folders) {
        const int id = each.type == 100 ? tree().add(node<CloudAccount>(100, each.name, -2), false)
                                        : tree().add(node<CloudFolder>(each.type, each.name, 0), false);
        const int last = tree().add(node(106, "last", id, 30), false);
        const int first = tree().add(node<CloudFolder>(0, "first", id, 10), false);
        const int second = tree().add(node(300, "second", id, 20), false);
        const auto folder = tree().fetch(id).dynamicCast<CloudFolder>();
        ASSERT_TRUE(folder) << each.name;
        EXPECT_EQ(folder->getChildren(),
                  each.newestFirst ? QVector<int>({last, second, first}) : QVector<int>({first, second, last}));
        EXPECT_EQ(folder->getfolderChildren(), QVector<int>{first});
        EXPECT_EQ(tree().children(id, 1, "asc"), QVector<int>({first, second}));
        EXPECT_EQ(tree().children(id, 0, "desc"), QVector<int>({last, second, first}));
    }

    const int target = tree().add(node(106, "target"), false);
    QVector<int> downloads;
    for (int i = 0; i < 2; ++i) {
        auto entry = node(106, "entry", 3);
        entry->realDownloadId = target;
        downloads << tree().add(entry, false);
    }
    EXPECT_EQ(tree().fetch(target)->getdownloadIds(), downloads);
}

TEST_F(ClassicTree, ManyNodesAreReadAndDeletedAtOnce) {
    QVector<int> ids;
    tree().transaction();
    for (int i = 0; i < 1201; ++i) ids.prepend(tree().add(node<CloudFolder>(0, QString::number(i), i), false));
    ASSERT_TRUE(tree().commit());
    ids.insert(3, 99'999);  // has no row
    const auto nodes = tree().fetch(ids);
    ids.remove(3);
    ASSERT_EQ(nodes.size(), ids.size());
    for (int i = 0; i < ids.size(); ++i) {
        ASSERT_EQ(nodes[i]->id, ids[i]);
        ASSERT_EQ(nodes[i].dynamicCast<CloudFolder>()->getChildren(), tree().children(ids[i], 0, "asc"));
    }
    EXPECT_TRUE(tree().del(QSet<int>(ids.begin() + 1, ids.end())));
    EXPECT_EQ(answer("SELECT id FROM CloudFile"), std::to_string(ids[0]));
    EXPECT_TRUE(tree().del(ids[0]));
    EXPECT_TRUE(tree().del(ids[0])) << "gone already";
    EXPECT_TRUE(tree().del(QSet<int>()));
}

TEST_F(ClassicTree, NodesAreFoundAndChangedByField) {
    const int id = tree().add(node(106, "a'b"), false);
    EXPECT_EQ(tree().add(node(106, "a'b"), true), id);
    EXPECT_GT(tree().add(node(106, "a'b"), false), id);
    EXPECT_EQ(tree().add(node(106, "nowhere", -1), false), -1);
    EXPECT_EQ(tree().add(node<CloudFolder>(100, "no account", -2), false), -1);
    EXPECT_EQ(tree().add(nullptr, true), -1);

    EXPECT_TRUE(tree().modify(id, CloudDb::sid, "s"));
    EXPECT_TRUE(tree().modify(id, CloudDb::size, 6'000'000'000LL));
    EXPECT_TRUE(tree().modify(id, CloudDb::updateTime, at(1'700'000'000)));
    EXPECT_TRUE(tree().modify(99, CloudDb::sid, "s")) << "no row, no failure";
    EXPECT_FALSE(tree().modify(id, CloudDb::cacheCreateTime, at(1)));
    EXPECT_FALSE(tree().modify(id, 99, 1));

    EXPECT_EQ(tree().fetchId("s", -1, CloudDb::sid), QVector<int>{id});
    EXPECT_EQ(tree().fetchId("s", 1, CloudDb::sidAgain), QVector<int>{id});
    EXPECT_TRUE(tree().fetchId("s", 2, CloudDb::sid).isEmpty());
    EXPECT_EQ(tree().fetchId("6000000000", -1, CloudDb::size), QVector<int>{id});
    EXPECT_EQ(tree().fetchId(106, 1, CloudDb::type).size(), 2);
    EXPECT_TRUE(tree().fetchId("s", -1, CloudDb::transferStartTime).isEmpty());
    EXPECT_EQ(tree().fetchField(id, CloudDb::updateTime), 1'700'000'000);
    EXPECT_FALSE(tree().fetchField(99, CloudDb::sid).isValid());
    EXPECT_FALSE(tree().fetchField(id, CloudDb::cacheCreateTime).isValid());
}

TEST_F(ClassicTree, AnOlderTableKeepsItsRowsAndShortensItsAccounts) {
    NetConfigValues config;
    config.mailDomain = "mail.test";
    AccountNetConfig::instance()->set(config);
    {
        File file;
        ASSERT_TRUE(
            file.run("CREATE TABLE CloudFile (id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, sid TEXT, "
                     "pid INTEGER, name TEXT, type INTEGER, status INTEGER, taskStartTime INTEGER)"));
        ASSERT_TRUE(
            file.run("INSERT INTO CloudFile (pid, name, type) VALUES (-2,'anna@mail.test',100), "
                     "(-2,'b@mail.test@mail.test',100), (-2,'c@MAIL.TEST',100), (-2,'d@other.test',100), "
                     "(1,'e@mail.test',106), (-2,'@mail.test',100)"));
    }
    for (int start = 0; start < 2; ++start) {
        close();
        EXPECT_EQ(tree().fetch({1, 2, 3, 4, 5, 6}).size(), 6);
        EXPECT_EQ(answer("SELECT name FROM CloudFile ORDER BY id"),
                  "anna;b;c@MAIL.TEST;d@other.test;e@mail.test;@mail.test");
        EXPECT_EQ(answer("SELECT DISTINCT MD5, sharer, serverFilePath, totalRecord, status2, version FROM "
                         "CloudFile"),
                  "MD5,sharer,serverFilePath,-1,1,NULL");
        const std::string columns = answer("PRAGMA table_info(CloudFile)");
        EXPECT_EQ(std::count(columns.begin(), columns.end(), ';'), 38);
    }
    // Another service may call its accounts by their whole address. "f" could be another account there.
    ASSERT_TRUE(tree().run("INSERT INTO CloudFile (pid, name, type) VALUES (-2,'f@mail.test',100)"));
    close();
    EXPECT_EQ(tree().fetch(7)->getname(), "f@mail.test") << "also if the host keeps no settings";
    MailAccount::remember(5, "f@mail.test");
    ASSERT_TRUE(tree().run("DROP TABLE OpenScans"));  // as in a file of an older version
    close();
    EXPECT_EQ(tree().fetch(7)->getname(), "f@mail.test");
    AccountNetConfig::instance()->set({});
}

// Two stores use one database file, and both need an index called "idxSidPid". A file can have only one index of this
// name, so the second store has to call its own differently.
TEST_F(ClassicTree, LookUpsSearchAnIndexWhicheverStoreMadeTheFile) {
    const QString searches[] = {"CloudFile WHERE sid='a'",          "CloudFile WHERE pid=1",
                                "CloudFile WHERE realDownloadId=1", "CloudFile WHERE MD5='a'",
                                "DownUpTasks WHERE localPath='a'",  "DownUpTasks WHERE seqNo='a' AND sid=''"};
    for (const bool treeFirst : {true, false}) {
        QTemporaryDir other;
        DbBase::setDataFolder(other.path());
        for (int start = 0; start < 2; ++start) {
            if (treeFirst) tree();
            db();
            tree();
            for (const QString& search : searches)
                EXPECT_NE(answer("EXPLAIN QUERY PLAN SELECT * FROM " + search).find("USING INDEX"), std::string::npos)
                    << search.toStdString() << (treeFirst ? ", tree first" : ", tasks first");
            EXPECT_EQ(answer("EXPLAIN QUERY PLAN SELECT pid, id, type FROM CloudFile WHERE pid IN (1,2) "
                             "ORDER BY pid, taskStartTime, id")
                          .find("TEMP B-TREE"),
                      std::string::npos)
                << "others wait while long lists are sorted";
            close();
        }
    }
}

TEST_F(ClassicTree, TheStoresOfOneFileKeepOutOfEachOthersTransactions) {
    constexpr int rounds = 100;
    tree();
    db();
    std::atomic<int> wrong{0};
    std::thread undone([&] {
        for (int i = 0; i < rounds; ++i) {
            tree().transaction();
            const int id = tree().add(node(106, "undone"), false);
            wrong += tree().fetchField(id, CloudDb::name) != "undone";
            tree().rollback();
        }
    });
    std::thread kept([&] {
        for (int i = 0; i < rounds; ++i) {
            const QString name = QString::number(i);
            const int id = tree().add(node(106, name), true);
            wrong += tree().fetchField(id, CloudDb::name) != name;
        }
    });
    for (int i = 0; i < rounds; ++i) wrong += db().add(task(QString::number(i))) == -1;
    undone.join();
    kept.join();
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(answer("SELECT COUNT(*), (SELECT COUNT(*) FROM DownUpTasks) FROM CloudFile"), "100,100");
}

TEST_F(ClassicTree, AStoreCanBeMadeWithinTheOthersTransactionWhileAnotherThreadMakesIt) {
    struct : File {
        bool isWaitedFor() const { return connection->isWaitedFor(); }
    } file;
    const auto meet = [&file](auto& existing, const auto& make) {
        DbTransaction transaction(existing);
        std::thread other(make);
        while (!file.isWaitedFor()) std::this_thread::yield();
        make();
        EXPECT_TRUE(transaction.commit());
        other.join();
    };
    meet(db(), [] { tree(); });
    DiskDbTest::close();
    meet(tree(), [] { db(); });
}
