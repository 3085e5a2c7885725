#include "account/accountmanager.h"
#include "diskdbtest.h"
#include "tests/base/testkit.h"

using Tasks = DiskDbTest;

TEST_F(Tasks, AFileComesBackAsItWasStored) {
    auto file = task("f1");
    file->setname("it's \"50%\".txt");
    file->size = 5'000'000'000;
    file->error = 200'000'000'650;
    file->settransferUrl("http://x/?t=1");
    file->setDynamicId("dyn");
    file->scanFinished = 1;
    const int id = db().add(file);
    ASSERT_GT(id, 0);
    const QDateTime changed = QDateTime::fromSecsSinceEpoch(1'600'000'000);
    EXPECT_TRUE(db().modify("f1", {{CloudDiskDb::HASH, "h"},
                                   {CloudDiskDb::currentSize, 4'000'000'000LL},
                                   {CloudDiskDb::localUpdateTime, changed}}));

    close();
    const auto list = db().getDownUpTaskList(1, nullptr, false);
    ASSERT_EQ(list.size(), 1);
    const auto read = list[0].dynamicCast<CloudFile>();
    ASSERT_TRUE(read);
    EXPECT_EQ(read->id, id);
    EXPECT_EQ(read->getlsid(), "f1");
    EXPECT_EQ(read->getname(), file->getname());
    EXPECT_EQ(read->size, 5'000'000'000);
    EXPECT_EQ(read->currentSize, 4'000'000'000);
    EXPECT_EQ(read->error, 200'000'000'650);
    EXPECT_EQ(read->gettransferUrl(), "http://x/?t=1");
    EXPECT_EQ(read->getHASH(), "h");
    EXPECT_EQ(read->getDynamicId(), "dyn");
    EXPECT_EQ(read->gettaskStartTime(), file->gettaskStartTime());
    EXPECT_EQ(read->getlocalupdateTime(), changed);
    EXPECT_EQ(read->scanFinished, 0) << "a folder's column";
}

TEST_F(Tasks, TheRecordDecidesHowItIsKeptAndTheRowWhatComesBack) {
    auto folder = task<CloudFolder>("folder");
    folder->operType = OperDownload;
    folder->size = 1000;
    folder->scanFinished = 1;
    auto child = task<CloudFolder>("child folder");
    child->operType = OperDownload;
    child->size = 1000;
    child->setsourceLsid("folder");
    auto file = task("file as folder");
    file->nodeType = NodeFolder;
    for (const CloudFileBasePtr& each : QVector<CloudFileBasePtr>{folder, child, file}) EXPECT_GT(db().add(each), 0);
    EXPECT_EQ(db().add(nullptr), -1);
    EXPECT_EQ(db().add(QSharedPointer<CloudFileBase>::create()), -1);
    auto noFolder = task<CloudFolder>("no folder");
    noFolder->nodeType = NodeFile;
    EXPECT_EQ(db().add(noFolder), -1);

    QMap<QString, QSharedPointer<CloudFolder>> read;
    for (const auto& each : db().getDownUpTaskList(1, nullptr, false))
        read[each->getlsid()] = each.dynamicCast<CloudFolder>();
    ASSERT_EQ(read.size(), 3);
    for (const auto& each : read) ASSERT_TRUE(each);
    EXPECT_EQ(read["folder"]->scanFinished, 1);
    EXPECT_EQ(read["folder"]->fixedTotalSize, 1000);
    EXPECT_EQ(read["child folder"]->fixedTotalSize, 0);
}

TEST_F(Tasks, AddingTwiceGivesTheRowOfThatTaskAndNeverAnothers) {
    db().deDuplicateSubTask();
    auto first = task("a"), second = task("b");
    const int id = db().add(first);
    EXPECT_GT(db().add(second), id);
    EXPECT_EQ(db().add(first), id);

    // The second child is refused, because its folder already has a child of this name.
    first->setlsid("c");
    second->setlsid("d");
    for (const auto& child : {first, second}) {
        child->setplsid("folder");
        child->setname("same");
    }
    EXPECT_GT(db().add(first), 0);
    EXPECT_EQ(db().add(second), -1);

    // Two tasks without an lsid are never the same task.
    const int nameless = db().add(task(""));
    EXPECT_GT(db().add(task("")), nameless);
    EXPECT_EQ(db().getDownUpTaskCount(1), 5);
    File().run("INSERT INTO DownUpTasks (lsid) VALUES ('')");  // as older versions did
    second->setlsid("");
    EXPECT_EQ(db().add(second), -1);
}

TEST_F(Tasks, ChangesReachTheNamedColumnsOnly) {
    const int id = db().add(task("a"));
    db().add(task("b"));
    const QDateTime time = QDateTime::fromSecsSinceEpoch(1'600'000'000);
    EXPECT_TRUE(db().modifyStatus(id, 3));
    EXPECT_TRUE(db().modify(id, CloudDiskDb::taskStartTime, time));
    EXPECT_TRUE(db().modify("a", CloudDiskDb::sid, "it's"));
    EXPECT_TRUE(db().modify("a", {{CloudDiskDb::pid, 5}, {CloudDiskDb::pid, 6}}));
    // If a column is named twice, the last value counts. The second round succeeds although it changes nothing.
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(db().modify("a", {{CloudDiskDb::seqNo, "earlier"}, {CloudDiskDb::seqNo, "later"}}));
    EXPECT_TRUE(db().modify("nobody", CloudDiskDb::pid, 7));
    for (const int wrong : {0, 34, -1}) {
        EXPECT_FALSE(db().modify(id, wrong, 1));
        EXPECT_FALSE(db().modify("a", wrong, 1));
        EXPECT_FALSE(db().modify("a", {{CloudDiskDb::pid, 8}, {wrong, 1}}));
        EXPECT_FALSE(db().modifyAll({"a"}, wrong, 1));
        EXPECT_TRUE(db().modifyAll({}, wrong, 1));
    }
    EXPECT_FALSE(db().modify("", {{CloudDiskDb::pid, 8}}));
    EXPECT_FALSE(db().modify("a", {}));
    EXPECT_EQ(answer("SELECT status, taskStartTime, sid, pid, seqNo FROM DownUpTasks ORDER BY lsid"),
              "3,1600000000,it's,6,later;0,1700000000,,-1,");

    auto held = task("b");
    held->status = 16;
    held->status2 = 9;
    EXPECT_TRUE(db().store(*held, {CloudDiskDb::status}));
    EXPECT_EQ(answer("SELECT status, status2 FROM DownUpTasks WHERE lsid='b'"), "16,0");
}

TEST_F(Tasks, ManyTasksChangeAtOnce) {
    QVector<QString> lsids;
    QVector<int> ids;
    db().transaction();
    for (int i = 0; i < 1001; ++i) {
        lsids << QString::number(i);
        ids << db().add(task(lsids.last()));
    }
    ASSERT_TRUE(db().commit());
    lsids.removeFirst();
    ids.removeFirst();
    EXPECT_TRUE(db().modifyAll(lsids, CloudDiskDb::status, 5));
    EXPECT_TRUE(db().modifyPidByPlsid(ids, 77));
    EXPECT_EQ(answer("SELECT status, pid, COUNT(*) FROM DownUpTasks GROUP BY status ORDER BY status"),
              "0,-1,1;5,77,1000");
    EXPECT_TRUE(db().del(ids.first()));
    EXPECT_TRUE(db().del(lsids.last()));
    EXPECT_TRUE(db().del(ids.first())) << "gone already";
    EXPECT_EQ(db().getDownUpTaskCount(1), 999);
}

TEST_F(Tasks, AFilterMayWriteAndDropsWhatItRefuses) {
    for (const char* lsid : {"a", "b", "c"}) db().add(task(lsid));
    db().add(task("other account", 2));
    db().modify("b", CloudDiskDb::taskStartTime, 1'800'000'000);
    const auto list = db().getDownUpTaskList(
        1,
        [](CloudFileBasePtr each) {
            return db().modify(each->getlsid(), CloudDiskDb::status, 4) && each->getlsid() != "a";
        },
        true);
    ASSERT_EQ(list.size(), 2);
    EXPECT_EQ(list[0]->getlsid(), "b");
    EXPECT_EQ(answer("SELECT COUNT(*) FROM DownUpTasks WHERE status=4"), "3");
    EXPECT_TRUE(db().getDownUpTaskList(3, nullptr, true).isEmpty());

    QString inOrder;
    for (const auto& each : db().getDownUpTaskList(1, nullptr, false)) inOrder += each->getlsid();
    EXPECT_EQ(inOrder, "abc") << "as they were added, whenever they began";
}

TEST_F(Tasks, NoFailureLooksLikeASuccessAndNoSecretIsLogged) {
    const LoggedLines log;
    db();
    File().run("DROP TABLE DownUpTasks");
    QVector<int> ids{1};
    EXPECT_EQ(db().add(task("a")), -1);
    EXPECT_FALSE(db().del(1));
    EXPECT_FALSE(db().del("a"));
    EXPECT_FALSE(db().modify(1, CloudDiskDb::transferUrl, "http://signed"));
    EXPECT_FALSE(db().modify("a", CloudDiskDb::sessionId, "http://signed"));
    EXPECT_FALSE(db().modifyMount(1, CloudDiskDb::sessionId, "http://signed"));
    EXPECT_FALSE(db().modify("a", CloudDiskDb::name, "shown"));
    EXPECT_FALSE(db().store(*task<CloudFolder>("no file"), {CloudDiskDb::status, CloudDiskDb::HASH}));
    EXPECT_FALSE(db().modifyAll({"a"}, CloudDiskDb::status, 1));
    EXPECT_FALSE(db().modifyPidByPlsid(ids, 1));
    EXPECT_EQ(db().getChildFileUnFinishTaskNum("1"), -1);
    EXPECT_EQ(db().getDownUpTaskCount(1), 0);

    const QString lines = log.text();
    EXPECT_FALSE(lines.contains("signed"));
    EXPECT_TRUE(lines.contains("| field = 5| newValue = shown"));
    EXPECT_TRUE(lines.contains("lsid = no file")) << "a deferred write has nobody else to tell";
}

TEST_F(Tasks, AFoldersFirstPageShowsWhatIsUnderWayFirst) {
    const struct {
        bool isUpload;
        QVector<QPair<int, int>> statuses;  // status and status2, in the order of the page
    } directions[] = {{true, {{1, 0}, {3, 0}, {15, 0}, {2, 0}}}, {false, {{6, 3}, {6, 0}, {8, 0}, {16, 0}, {7, 0}}}};
    for (const auto& direction : directions) {
        const QString root = direction.isUpload ? "up" : "down";
        QStringList expected;
        for (const auto& [status, status2] : direction.statuses) {
            for (int i = 0; i < 3; ++i) {  // an older task, and two that began at the same time
                auto child = task(QString("%1 %2 %3 %4").arg(root).arg(status).arg(status2).arg(i));
                child->operType = direction.isUpload ? OperUpload : OperDownload;
                child->setsourceLsid(root);
                child->status = status;
                child->status2 = status2;
                child->settaskStartTime(QDateTime::fromSecsSinceEpoch(i == 0 ? 1 : 2));
                db().add(child);
            }
            for (const int i : {2, 1, 0}) expected << QString("%1 %2 %3 %4").arg(root).arg(status).arg(status2).arg(i);
        }
        auto finished = task(root + " finished"), stranger = task(root + " stranger", 2);
        auto folder = task<CloudFolder>(root + " folder");
        for (const CloudFileBasePtr& other : QVector<CloudFileBasePtr>{finished, stranger, folder}) {
            other->setsourceLsid(root);
            other->operType = direction.isUpload ? OperUpload : OperDownload;
            other->status = other == finished ? 5 : direction.statuses[0].first;
            db().add(other);
        }

        int total = 0;
        const int limit = expected.size() - 2;
        QStringList page;
        for (const auto& each : db().getTransferChildrenPageBySourceLsid(1, root, direction.isUpload, limit, total))
            page << each->getlsid();
        EXPECT_EQ(total, expected.size());
        EXPECT_EQ(page, expected.mid(0, limit));
        EXPECT_TRUE(db().getTransferChildrenPageBySourceLsid(1, root, direction.isUpload, 0, total).isEmpty());
        EXPECT_EQ(total, 0);
    }
}

TEST_F(Tasks, AFolderIsFoundByItsPathOwnRowsFirst) {
    const QString path = "/home/o'neill/docs";
    const auto store = [&](const QString& lsid, const QString& batch, const QString& sid, int status2, int account) {
        auto folder = task<CloudFolder>(lsid, account);
        folder->setlocalPath(path);
        folder->setseqNo(batch);
        folder->setsid(sid);
        folder->status2 = status2;
        db().add(folder);
    };
    AccountManager::instance()->setCurrentUserID(1);
    EXPECT_EQ(db().getFolderByLocalePath(path, "1")->id, -1);
    store("mine", "1", "", 9, 1);
    store("mine, later", "1", "sid", 2, 1);
    store("mine, best", "2", "sid", 5, 1);
    store("a stranger's", "1", "sid", 9, 2);

    EXPECT_EQ(db().getFolderByLocalePath(path, "1")->getlsid(), "mine, later");
    EXPECT_EQ(db().getFolderByLocalePath(path, "unknown")->getlsid(), "mine, best");
    EXPECT_EQ(db().getFolderByLocalePathWithSid(path)->getlsid(), "mine, best");
    AccountManager::instance()->setCurrentUserID(2);
    EXPECT_EQ(db().getFolderByLocalePathWithSid(path)->getlsid(), "a stranger's");
    EXPECT_EQ(db().getFolderByLocalePathWithSid("/home")->id, -1);
    const auto file = task("a file");
    file->setlocalPath("/home");
    db().add(file);
    EXPECT_EQ(db().getFolderByLocalePath("/home", "1")->getlsid(), "a file");
    AccountManager::instance()->setCurrentUserID(-1);
}

TEST_F(Tasks, DuplicateChildrenGoAndNothingElse) {
    File().run("CREATE INDEX idx_unique_task ON DownUpTasks (name)");
    db();
    File().run(
        "INSERT INTO DownUpTasks (lsid, plsid, netCatalogType, name, nodeType) VALUES ('1','p',1,'a',3), "
        "('2','p',1,'a',3), ('3','p',1,'a',3), ('4','p',1,'a',2), ('5','',1,'a',3), ('6','',1,'a',3), "
        "('7',NULL,1,'a',3), ('8','p',1,NULL,3), ('9','p',1,NULL,3)");
    db().deDuplicateSubTask();
    db().deDuplicateSubTask();
    EXPECT_EQ(answer("SELECT group_concat(lsid, '') FROM DownUpTasks"), "1456789");
    EXPECT_EQ(answer("SELECT name FROM sqlite_master WHERE name LIKE 'idx_unique%task'"), "idx_unique_subtask");
}

// While a folder is being uploaded, a program deletes it and creates it again.
TEST_F(Tasks, AnotherFolderOfTheSameNameHasARowOfItsOwn) {
    const auto child = [](const char* lsid, const char* made) {
        const auto folder = task<CloudFolder>(lsid);
        folder->setname("build");
        folder->setplsid("folder");
        folder->setlocalStamp(made);
        return folder;
    };
    db();
    File().run(  // the index of an older version
        "CREATE UNIQUE INDEX idx_unique_subtask ON DownUpTasks (plsid, netCatalogType, name, nodeType) WHERE plsid <> "
        "''");
    db().deDuplicateSubTask();
    EXPECT_NE(db().add(child("first", "1")), -1);
    EXPECT_NE(db().add(child("next", "2")), -1);
    EXPECT_EQ(db().add(child("next again", "2")), -1);
    EXPECT_NE(db().add(child("nobody knows", "")), -1);
    EXPECT_EQ(db().add(child("nobody knows, again", "")), -1);
}

TEST_F(Tasks, ANewTaskReplacesAStoppedOneOfItsName) {
    const auto child = [](const char* lsid, int status) {
        const auto made = task(lsid);
        made->setname("of one name");
        made->setplsid("folder");
        made->status = status;
        return made;
    };
    db().deDuplicateSubTask();
    EXPECT_NE(db().add(child("stopped", 5)), -1);
    EXPECT_NE(db().add(child("new", 3)), -1);
    EXPECT_EQ(db().add(child("one too many", 3)), -1);
    EXPECT_EQ(answer("SELECT lsid FROM DownUpTasks"), "new");
}

TEST_F(Tasks, UnfinishedTasksAndUnknownSizesAreTold) {
    db();
    File().run(
        "INSERT INTO DownUpTasks (lsid, seqNo, sid, nodeType, sourceId, size) VALUES ('1','n',NULL,2,-1,0), "
        "('2','n','',2,5,0), ('3','n','sid',3,-1,0), ('4','other','',2,-1,7)");
    EXPECT_NE(db().add(task<CloudFolder>("a new folder")), -1);
    EXPECT_EQ(db().getChildFileUnFinishTaskNum("n"), 2);
    EXPECT_EQ(db().getChildFileUnFinishTaskNum("none"), 0);
    EXPECT_TRUE(db().updateDownUpTaskListFolderSize());
    EXPECT_EQ(answer("SELECT group_concat(size) FROM DownUpTasks"), "-1,0,0,7,-1");
}
