// Whole folders go up while requests fail or get lost.
#include <QProcess>
#include <thread>

#include "cache/taskkeys.h"
#include "facadetest.h"

namespace {

class UploadTrouble : public FacadeTest {
protected:
    static constexpr int Folders = 6, FilesEach = 15;

    void putFolders() {
        for (int folder = 0; folder < Folders; ++folder) {
            QString place = "up";
            for (int level = 0; level <= folder % 3; ++level) place += QString("/%1-%2").arg(folder).arg(level);
            for (int file = 0; file < FilesEach; ++file)
                put(place + QString("/%1.txt").arg(file), QString("%1/%2").arg(folder).arg(file).toUtf8());
        }
    }
    FileTree wanted() const {
        QDir().mkpath(path("empty"));
        FileTree tree;
        for (const auto& [name, content] : localTree(path("up"))) tree["up/" + name] = content;
        tree["up/"] = "";
        return tree;
    }
    // Until everything has ended, starts again whatever is paused or has failed.
    bool everythingEnds() {
        return eventually([&] {
            TaskBook::Keys failed;
            bool isOver = true;
            for (const CloudFileBasePtr& task : cache().book().all()) {
                isOver &= task::isOver(task->status);
                if (task::state(task->status) == task::State::Held && task->getplsid().isEmpty())
                    failed.append(task->getlsid());
            }
            if (!failed.isEmpty()) cache().book().start(failed);
            return isOver;
        });
    }
};

TEST_F(UploadTrouble, LostLateAndRepeatedRequestsNeitherLoseNorDoubleAnything) {
    putFolders();
    for (const char* path : {"/file/create", "/file/batchCreate", "/file/complete", "/file/batchComplete"})
        for (int nth = 1; nth < 15; nth += 4) {
            service.loseAnswer({path, {}, nth, 1});
            service.repeat({path, {}, nth + 1, 1});
            service.delay(50, {path, {}, nth + 2, 1});
        }
    EXPECT_EQ(uploadAll({path("up")}), 0);
    EXPECT_TRUE(everythingEnds());
    EXPECT_EQ(service.tree(), wanted());
}

// The process is killed while the service completes small files. The next process must not upload them a second time,
// even if it begins before they are complete.
TEST_F(UploadTrouble, SmallFilesThatAreOnlyCompleteAfterAKillComeOnce) {
    for (int i = 0; i < 20; i++) put(QString("up/%1").arg(i), QByteArray::number(i));
    std::atomic<bool> isReported{false}, mayGoOn{false};
    service.before({"/file/batchComplete"}, [&] {
        {
            const auto lock = CloudDiskDb::instance()->hold();
            EXPECT_EQ(QProcess::execute("cp", {"-r", path("data"), path("killed")}), 0);
        }
        isReported = true;
        eventually([&] { return bool(mayGoOn); });
    });
    ASSERT_EQ(uploadAll({path("up")}), 0);
    ASSERT_TRUE(eventually([&] { return bool(isReported); }));
    service.dropConnections();
    ASSERT_EQ(disk().accountLoginOut(), 0);
    CloudDiskDb::destroy();
    // The next process finds the database as it was at the kill.
    ASSERT_TRUE(QDir(path("data")).removeRecursively() && QDir().rename(path("killed"), path("data")));
    service.forgetRequests();
    disk().loadListData();
    const auto isAsked = [&](const char* request) { return service.requests(request) > 0; };
    EXPECT_TRUE(eventually([&] { return isAsked("/file/batchCreate") || isAsked("/file/getUploadUrl"); }));
    mayGoOn = true;
    EXPECT_TRUE(everythingEnds());
    EXPECT_EQ(service.tree(), wanted());
}

// If the service refuses to create many files together, each file must be requested by itself at once. Looking first
// whether it exists would keep a worker busy for seconds.
TEST_F(UploadTrouble, WhatWasRefusedTogetherIsRequestedAtOnce) {
    for (int i = 0; i < 20; i++) put(QString("a/%1").arg(i), "text");
    std::atomic<int> looks{0};
    service.refuse("4000021", {"/file/batchCreate", {}, 1, Requests::Always});
    service.before({"/file/list", {}, 1, Requests::Always}, [&] { ++looks; });
    ASSERT_EQ(uploadAll({path("a")}), 0);
    EXPECT_TRUE(eventually([&] { return service.tree().size() == 21; }));
    EXPECT_EQ(looks, 0);
}

// A new request for the rest of a folder scans the whole folder again. It must not upload "sub" as "sub(1)", although
// the user has cleared "sub" from the list.
TEST_F(UploadTrouble, AFolderThatIsClearedFromTheListIsntMadeAgainWithTheOneAboveIt) {
    const auto click = [&](int list, int operation, const CloudFileBasePtr& task) {
        disk().h5OperateTransferEx(user(), list, operation, QVector<QString>{task->getlsid()}, {}, 0, {});
    };
    put("up/sub/a.txt", "text");
    QDir().mkpath(path("up/sub/inner"));
    put("up/late.bin", QByteArray(400'000, 'x'));
    service.slow(10'000);
    ASSERT_EQ(uploadAll({path("up")}), 0);
    CloudFileBasePtr sub;
    int total = 0;
    ASSERT_TRUE(eventually([&] {
        for (const CloudFileBasePtr& task : cache().book().all())
            if (task->getname() == "sub") sub = task;
        return sub && cache().book().finishedPage(sub->getplsid(), 0, 10, total).size() == 3;
    }));
    click(UploadList, Pause, cache().at(sub->getplsid()));
    disk().loadListData();
    click(FinishedList, Stop, sub);
    EXPECT_TRUE(cache().book().finishedPage(sub->getplsid(), 0, 10, total).isEmpty());
    put("up/sub/a.txt", "changed");
    service.clearFaults();
    ASSERT_EQ(uploadAll({path("up")}), 0);
    EXPECT_TRUE(everythingEnds());
    const FileTree tree = service.tree(), all = wanted();
    EXPECT_EQ(tree.count("up/sub(1)/"), 0u);
    for (const auto& [name, content] : all) EXPECT_TRUE(tree.count(name)) << name;
    EXPECT_EQ(service.drive().read("up/sub/a(1).txt"), "changed");
}

// While the folder is paused, the user saves files in it. The folder must not count as uploaded without them.
TEST_F(UploadTrouble, APausedFolderThatIsRequestedAgainDoesntEndWithItsRest) {
    put("up/changed", "old");
    put("up/rest", QByteArray(400'000, 'x'));
    service.slow(10'000);
    ASSERT_EQ(uploadAll({path("up")}), 0);
    const CloudFileBasePtr root = cache().book().listed(Direction::Up).first();
    const auto isOver = [](const CloudFileBasePtr& task) { return task::isOver(task->status); };
    ASSERT_TRUE(eventually([&] { return filtered(cache().book().all(), isOver).size() == 1; }));
    disk().pause(QVector<QString>{root->getlsid()}, 1, false);
    ASSERT_TRUE(eventually([&] { return root->status == STATUS_UP_PAUSE; }));
    put("up/changed", "new");
    put("up/new", "new");
    service.clearFaults();
    HostHooks hooks;
    // The request calls this hook, which returns when the folder is finished. By then the new files must be uploaded.
    hooks.resetListUI = [&, asker = std::this_thread::get_id()](int, int) {
        EXPECT_TRUE(std::this_thread::get_id() != asker || eventually([&] { return isOver(root); }));
    };
    installHostHooks(hooks);
    EXPECT_EQ(uploadAll({path("up")}), 0);
    installHostHooks({});
    EXPECT_EQ(service.drive().read("up/changed"), "new");
    EXPECT_EQ(service.drive().read("up/new"), "new");
}

TEST_F(UploadTrouble, AFolderRemovedInTheMiddleIsMadeAgain) {
    putFolders();
    service.slow(2000, {"/file/create", {}, 1, Requests::Always});
    EXPECT_EQ(uploadAll({path("up")}), 0);
    ASSERT_TRUE(eventually([&] { return service.drive().has("up/5-0/5-1"); }));
    service.drive().remove("up/5-0");
    service.clearFaults();
    EXPECT_TRUE(everythingEnds());
    const FileTree tree = service.tree(), all = wanted();
    for (const auto& [name, content] : tree) EXPECT_TRUE(all.count(name)) << name;  // no second copy, such as "up(1)"
    for (const auto& [name, content] : all) EXPECT_TRUE(tree.count(name) || name.find("up/5-0") == 0) << name;
    EXPECT_TRUE(tree.count("up/5-0/5-1/5-2/"));
}

// The library can't log in again by itself. After the user's next login, everything goes on that they have requested.
TEST_F(UploadTrouble, APasswordThatWasChangedElsewhereFailsNothingForGood) {
    service.put("old.txt", "old");
    const QString old = service.drive().id("old.txt");
    putFolders();
    service.before({"atchCreate", {}, 2}, [&] {
        service.addAccount(Cloud::Account, "the new one");
        service.endLogins();
    });
    ASSERT_EQ(uploadAll({path("up")}), 0);
    const auto isHeld = [](const CloudFileBasePtr& task) { return task::state(task->status) == task::State::Held; };
    const auto hasFailed = [&] {
        const auto roots = cache().book().listed(Direction::Up);
        return !roots.isEmpty() && isHeld(roots.first());
    };
    ASSERT_TRUE(eventually(hasFailed));
    CloudH5DownloadRequest request;
    request.pdsListing = 1;
    request.sid = old;
    request.name = "old.txt";
    request.type = CloudH5DownloadRequest::File;
    QDir().mkpath(path("down"));
    ASSERT_EQ(disk().downloadEx({request}, user(), path("down"), {}), 0);
    ASSERT_TRUE(eventually([&] { return isHeld(cache().book().listed(Direction::Down).first()); }));

    AccountLogin::AccountData record;
    AccountLogin::LoginResult result;
    record.password = "the new one";
    ASSERT_TRUE(AccountInterface::loginAccount(Cloud::Account, result, record, "test", true));
    disk().loadListData();
    EXPECT_TRUE(eventually([&] {
        const auto tasks = cache().book().all();
        return std::all_of(tasks.begin(), tasks.end(), [](const auto& task) { return task::isOver(task->status); });
    }));
    FileTree all = wanted();
    all["old.txt"] = localTree(path("down"))["old.txt"];
    EXPECT_EQ(service.tree(), all);
}

}  // namespace
