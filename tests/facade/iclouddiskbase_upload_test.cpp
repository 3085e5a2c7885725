// What a request to upload leads to: tasks in the right order, or an error code.
#include "cache/taskkeys.h"
#include "tests/facade/facadetest.h"
#include "tests/platform/fulldisk.h"
#include "tests/schedule/fakedisk.h"

class UploadEntry : public FacadeTest {
protected:
    QStringList names() const {
        QStringList found;
        for (const auto& task : cache().book().all()) found << task->getname();
        found.sort();
        return found;
    }
    FakeDisk transfers;
};

TEST_F(UploadEntry, AFileIsUploaded) {
    ASSERT_EQ(uploadAll({put("a.txt", "text")}), 0);
    EXPECT_TRUE(eventually([&] { return transfers.done() == QStringList{"a.txt"}; }));
    EXPECT_TRUE(eventually([&] { return cache().book().all().first()->status == STATUS_UP_FINISH; }));
}

TEST_F(UploadEntry, ABackslashBelongsToTheName) {
    ASSERT_EQ(uploadAll({put("one\\two", "text")}), 0);
    EXPECT_TRUE(eventually([&] { return transfers.done() == QStringList{"one\\two"}; }));
}

TEST_F(UploadEntry, AFolderIsTakenWhole) {
    put("a/one.txt", "1");
    put("a/b/two.txt", "2");
    put("a/b/.hidden", "3");
    put("a/b/:colon", "4");
    QDir().mkpath(path("a/empty"));
    QFile::link(path("a"), path("a/b/loop"));
    ASSERT_EQ(uploadAll({path("a")}), 0);
    const QStringList all{".hidden", ":colon", "a", "b", "empty", "one.txt", "two.txt"};
    EXPECT_TRUE(eventually([&] { return names() == all; }));
    const auto root = cache().book().listed(Direction::Up).first();
    EXPECT_TRUE(eventually([&] { return root->scanFinished == SCAN_COMPLETE; }));
    for (const auto& task : cache().book().below(root->getlsid(), true)) {
        EXPECT_EQ(task->getsourceLsid(), root->getlsid());
        EXPECT_EQ(task->error, 0) << task->getname().toStdString();
    }
}

TEST_F(UploadEntry, AFolderIsntDoneWithoutWhatItsScanCouldntRead) {
    put("a/one.txt", "1");
    put("a/locked/two.txt", "2");
    QFile::setPermissions(path("a/locked"), {});
    if (QFileInfo(path("a/locked")).isReadable()) GTEST_SKIP() << "this user may read everything";
    ASSERT_EQ(uploadAll({path("a")}), 0);
    const auto root = cache().book().listed(Direction::Up).first();
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_UP_PAUSE && root->status2 == STAGE_PARTLY; }));
    QFile::setPermissions(path("a/locked"), QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
    cache().book().start({root->getlsid()});
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_UP_FINISH; }));
    EXPECT_TRUE(transfers.done().contains("two.txt"));
}

TEST_F(UploadEntry, WhatCantBeReadIsToldAndIsListedAsFailed) {
    transfers.block();  // a.txt must not end before the results are compared
    QVector<QString> paths{path("missing"), put("a.txt", "text")};
    EXPECT_EQ(uploadAll(paths), 0);
    EXPECT_EQ(names(), (QStringList{"a.txt", "missing"}));
    const QVector<QPair<QString, qint64>> missing{{path("missing"), 300000008}};
    EXPECT_EQ(results(), missing);
    transfers.unblock();
    EXPECT_EQ(uploadAll({path("missing")}), 300000008);
    ASSERT_EQ(names().size(), 2) << "one task, however often it is asked for";
    const auto hasFailed = [] {
        const auto tasks =
            filtered(cache().book().all(), [](const auto& task) { return task->getname() == "missing"; });
        return tasks.size() == 1 && tasks.first()->status == STATUS_UP_PAUSE && tasks.first()->error != 0;
    };
    EXPECT_TRUE(eventually(hasFailed));
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    EXPECT_TRUE(eventually(hasFailed));
    put("missing", "found");
    EXPECT_EQ(uploadAll({path("missing")}), 0);
    EXPECT_TRUE(eventually([&] { return transfers.done().contains("missing"); }));
}

TEST_F(UploadEntry, ARequestsNumberIsKnownUntilItHasMadeItsTasks) {
    transfers.block();
    bool isKnown = false;
    whenAResultComes = [&] { isKnown = cache().hasUploadTaskSeqNo(); };
    for (const QVector<QString>& paths : {QVector<QString>{path("missing")}, {path("missing"), put("a.txt", "text")}}) {
        uploadAll(paths);
        EXPECT_TRUE(isKnown);
        EXPECT_FALSE(cache().hasUploadTaskSeqNo());
        isKnown = false;
    }
    whenAResultComes = {};
}

TEST_F(UploadEntry, SameFileOnItsWayIsntTakenTwice) {
    transfers.block();
    const QString file = put("a.txt", "text"), other = put("elsewhere/a.txt", "other");
    ASSERT_EQ(uploadAll({file}), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    EXPECT_EQ(uploadAll({file}), 0);
    EXPECT_EQ(names().size(), 1);
    EXPECT_EQ(uploadAll({other}), 0);  // another file of the same name
    EXPECT_EQ(names().size(), 2);
    transfers.unblock();
    EXPECT_TRUE(eventually([&] {
        return filtered(cache().book().all(), [](const auto& task) { return task->status != STATUS_UP_FINISH; })
            .isEmpty();
    }));
    EXPECT_EQ(uploadAll({file}), 0);  // a finished file may go up again
    EXPECT_TRUE(eventually([&] { return transfers.done().size() == 3; }));
}

// The second request also uploads files that have come into the folder since, and a file that was stopped.
TEST_F(UploadEntry, AFolderThatIsRequestedAgainIsLookedThroughOnceMore) {
    transfers.block();
    const auto isScanned = [&](int tasks) {
        const auto roots = cache().book().listed(Direction::Up);
        return roots.size() == 1 && roots.first()->scanFinished == SCAN_COMPLETE &&
               cache().book().all().size() == tasks;
    };
    for (const char* file : {"a/b/1", "a/b/2", "a/c"}) put(file, "text");
    ASSERT_EQ(uploadAll({path("a")}), 0);
    ASSERT_TRUE(eventually([&] { return isScanned(5) && transfers.inWork() > 0; }));
    for (const auto& task : cache().book().all())
        if (task->getname() == "1") disk().stop(QVector<QString>{task->getlsid()}, 1, false);
    put("a/b/3", "text");
    QFile::remove(path("a/c"));
    put("a/c/4", "a folder now");
    EXPECT_EQ(uploadAll({path("a")}), 0);
    transfers.unblock();
    EXPECT_TRUE(eventually([&] {
        const QStringList done = transfers.done();
        return done.contains("1") && done.contains("2") && done.contains("3") && done.contains("4");
    }));
    EXPECT_EQ(cache().book().listed(Direction::Up).size(), 1);
    EXPECT_TRUE(eventually([&] { return cache().book().listed(Direction::Up).first()->status == STATUS_UP_FINISH; }));
}

TEST_F(UploadEntry, ASecondRequestForAFileIsToldOfItsEnd) {
    transfers.block();
    const QString file = put("a.txt", "text");
    ASSERT_EQ(uploadAll({file}, 0), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    EXPECT_EQ(uploadAll({file}, 1), 0);
    transfers.unblock();
    EXPECT_TRUE(eventually([&] { return results() == QVector<QPair<QString, qint64>>{{file, 0}}; }));
}

TEST_F(UploadEntry, WhatFindsNoRoomForItsRowIsNoTask) {
    QVector<QString> paths{put("a.txt", "text"), put("b/c.txt", "text")};
    paths[1] = path("b");
    {
        const FullDisk full;
        EXPECT_EQ(uploadAll(paths), 9513);
        EXPECT_NE(uploadAll({path("missing")}), 0);
        EXPECT_TRUE(names().isEmpty());
        EXPECT_EQ(results().size(), 3);
    }
    EXPECT_TRUE(writeRows());
    EXPECT_EQ(CloudDiskDb::instance()->getDownUpTaskCount(user()), 0) << "it would come back with the next login";
    EXPECT_EQ(uploadAll(paths), 0);
    EXPECT_TRUE(eventually([&] { return transfers.done().size() == 3; }));
}

// The root folders of the personal disk, the safe box and a family have the same id. The file must still get a task for
// each of them.
TEST_F(UploadEntry, AFileMayGoIntoSeveralSpacesAtOnce) {
    transfers.block();
    QVector<QString> file{put("a.txt", "text")}, results;
    ASSERT_EQ(uploadAll(file), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    int tasks = 1;
    for (const int space : {SafeBoxSpace, FamilySpace}) {
        const QString id = space == FamilySpace ? "family" : "";
        EXPECT_EQ(
            disk().h5UploadEx(Root, user(), file, results, space, 0, {}, id, 0, "batch", {}, {}, 1, {}, {}, 0, "/"), 0);
        EXPECT_EQ(cache().book().all().size(), ++tasks) << space;
    }
}

TEST_F(UploadEntry, TooManyFilesAreRefusedBeforeAnyTaskIsMade) {
    for (int i = 0; i <= 50000; i++) {
        if (i % 1000 == 0) QDir().mkpath(path(QString("a/%1").arg(i / 1000)));
        QFile(path(QString("a/%1/%2").arg(i / 1000).arg(i))).open(QIODevice::WriteOnly);
    }
    EXPECT_EQ(uploadAll({path("a")}), 507);
    EXPECT_TRUE(names().isEmpty());
    AccountManager::instance()->setUserVipLevel(3);
    int count = 0;
    EXPECT_FALSE(disk().checkLimitNt(path("a").toStdWString(), count, 50001));
    EXPECT_EQ(count, 50001);
    EXPECT_TRUE(disk().checkLimit(put("one", "1"), count, 50001));  // `count` goes on from 50001
}

TEST_F(UploadEntry, AGroupIsToldOfARequestByOnePost) {
    const QString group = (service.group("Hikers"), service.groupId("Hikers"));
    const auto uploadToGroup = [&](QVector<QString> paths, int notifyFlag = 0) {
        QVector<QString> results;
        return disk().h5UploadEx("0", user(), paths, results, GroupSpace, 0, {}, group, 0, "batch", {}, {}, notifyFlag,
                                 {}, "look", 0, {});
    };
    transfers.block();
    ASSERT_EQ(uploadToGroup({put("a.txt", "1"), put("b.txt", "2")}), 0);
    const auto tasks = cache().book().all();
    ASSERT_EQ(tasks.size(), 2);
    EXPECT_FALSE(tasks[0]->getDynamicId().isEmpty());
    EXPECT_EQ(tasks[0]->getDynamicId(), tasks[1]->getDynamicId());
    EXPECT_EQ(tasks[0]->getpsid(), group);
    EXPECT_EQ(service.requests("publishLocalDynamic"), 1);

    service.fail(500, {"publishLocalDynamic"});
    EXPECT_NE(uploadToGroup({put("c.txt", "3")}), 0);
    EXPECT_EQ(cache().book().all().size(), 2);  // no new task, because the group couldn't be told of it

    service.forgetRequests();
    whenAResultComes = [] { disk().stopAll(1, {}); };
    EXPECT_EQ(uploadToGroup({path("missing"), path("c.txt")}, 1), task::StopRequested);
    EXPECT_EQ(service.requests("publishLocalDynamic"), 0) << "nothing of it will come";
    transfers.unblock();
}

// While a request posts its message to the group, another request adds one of the same files. The first request then
// removes this file from the host's list of paths.
TEST_F(UploadEntry, AFileThatAnotherRequestHasAddedLeavesThePaths) {
    const QString group = (service.group("Hikers"), service.groupId("Hikers"));
    const auto uploadToGroup = [&](QVector<QString> paths) {
        QVector<QString> results;
        EXPECT_EQ(disk().h5UploadEx("0", user(), paths, results, GroupSpace, 0, {}, group, 0, "batch", {}, {}, 0, {},
                                    {}, 0, {}),
                  0);
        return paths;
    };
    const QString a = put("a.txt", "1"), b = put("b.txt", "2");
    transfers.block();
    service.before({"publishLocalDynamic"}, [&] { EXPECT_EQ(uploadToGroup({a}), QVector<QString>{a}); });
    EXPECT_EQ(uploadToGroup({a, b}), QVector<QString>{b});
    EXPECT_EQ(names(), (QStringList{"a.txt", "b.txt"}));
    transfers.unblock();
}

TEST_F(UploadEntry, RequestThatCanNotGoWellIsRefused) {
    QVector<QString> paths{put("a.txt", "text")}, results;
    const auto upload = [&](const QString& folder, int account, int space = PersonalSpace) {
        return disk().h5UploadEx(folder, account, paths, results, space, 0, {}, {}, 0, "batch", {}, {}, 0, {}, {}, 0,
                                 {});
    };
    EXPECT_EQ(upload(Root, -1), 1);
    EXPECT_EQ(upload(Root, user(), PersonalPds), 1) << "that is a client's";
    paths.clear();
    EXPECT_EQ(upload(Root, user()), 1);
    EXPECT_TRUE(names().isEmpty());
}
