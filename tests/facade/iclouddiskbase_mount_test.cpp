/*
 * Exercises uploads and downloads of the mounted drive through the disk's public calls, against a
 * test service whose Drive shows what has arrived. A typical test makes files, tells the service
 * to be slow, to fail or to run a hook before a chosen request, asks for a transfer, and polls
 * with eventually() until the tasks in CloudMountCache are as expected. The hooks place a pause, a
 * stop, a save or a logout at a known moment of a scan. A new login is played by accountLoginOut()
 * and then loadListData(), after which the tasks have to come back from the database.
 */
#include <fstream>
#include <future>
#include <optional>

#include "account/accountinterface.h"
#include "base/records/notify.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "cloud/src/facade/iclouddisk/mountedcommands.h"
#include "cloud/src/facade/requests/session.h"
#include "mount/cloudmountcache.h"
#include "service/drive.h"
#include "tests/facade/facadetest.h"
#include "tests/platform/fulldisk.h"

class MountedTransfers : public FacadeTest {
protected:
    // The service belongs to the base class, so it already exists when the drive is taken from it.
    MountedTransfers() : drive(service.mounted()) {}

    static CloudMountCache& tasks() { return *CloudMountCache::instance(); }
    static QVector<CloudFileBasePtr> all(Direction direction) { return tasks().book().listed(direction); }
    // Works on a copy of the book's list. With no tasks at all the result is true, so a test that
    // waits for this must have made its request before, or has to check a count or a tree as well.
    static bool haveAllEnded() {
        const auto known = tasks().book().all();
        return std::all_of(known.begin(), known.end(), [](const auto& task) { return task::isOver(task->status); });
    }

    // Uploads into the drive's root, with the fixture's space and session. A test for the safe box
    // has to set both before it calls this. What the call reports for single paths is dropped;
    // tests judge by the returned code, which is 0 if the request was taken.
    int upload(const QVector<QString>& paths) {
        QVector<QString> results;
        return disk().h5MountUploadEx(Root, user(), paths, results, space, 0, {}, {}, 0, "up", {}, session);
    }
    // Reads the id and the size from the drive at the time of the call, so the entry must exist by
    // then. A test that needs a request for something that has gone builds the request first and
    // removes the entry afterwards. The name is the whole path on the drive; where a plain file
    // name is needed, the test overwrites it.
    CloudH5DownloadRequest request(int type, const QString& name) {
        CloudH5DownloadRequest request;
        request.type = type;
        request.sid = drive.id(name);
        request.name = name;
        request.size = drive.read(name).size();
        request.businessType = space;
        request.sessionId = session;
        return request;
    }
    // Returns one of the transfer lists as a page gets it.
    static QJsonObject list(int number, int start = 1, int count = 100) {
        // As the tests use the numbers, 1 is the list of uploads, 2 that of downloads and 3 that
        // of finished transfers. The start counts from 1, not from 0.
        QJsonValue page;
        disk().h5transferListNew(user(), number, {}, start, count, page, 0, {}, 0);
        return page.toObject();
    }
    static QJsonArray rows(int number, int start = 1, int count = 100) {
        return list(number, start, count)["records"].toArray();
    }
    // Stops what one page of the list shows, as a user does who selects all rows. The page has at
    // most 100 rows, so a longer list would keep the rest. For list 3, this clears finished
    // transfers from the list.
    static void stopListed(int list) {
        QVector<int> ids;
        for (const QJsonValue& row : rows(list)) ids.append(row.toObject()["ID"].toInt());
        disk().stop(ids, list, true);
    }
    int download(int type, const QString& name, const QString& to) {
        return disk().mountDownloadEx({request(type, name)}, user(), path(to), "down");
    }
    // Uploads the folder up/a, and removes it from the local disk before any of its files has begun.
    void uploadWhatGoes() {
        // A shared_ptr, as the service's thread may use the promise after this function.
        const auto haveTasks = std::make_shared<std::promise<void>>();
        // The first request to create something waits until upload() has returned, so the scan has
        // made its tasks from a complete folder. Only then does the folder vanish, and the request
        // goes on. If the folder went earlier, the scan would find nothing and the test would
        // check something else.
        service.before({"/file/create"}, [this, haveTasks] {
            haveTasks->get_future().wait();
            QDir(path("up/a")).removeRecursively();
        });
        EXPECT_EQ(upload({path("up/a")}), 0);
        haveTasks->set_value();
    }
    // Spreads the files over three folders with up to five folders in each: number 7 becomes
    // up/a/1/2/f7. From 15 files on, all 15 combinations occur. The empty folder has no file that
    // would bring it along, and the link to up/a would lead a scan that follows links round in
    // circles. Tests remove this link before they compare trees.
    void makeFolder(int files) {
        for (int i = 0; i < files; i++)
            put(QString("up/a/%1/%2/f%3").arg(i % 3).arg(i % 5).arg(i), QByteArray::number(i));
        QDir().mkpath(path("up/a/empty"));
        QFile::link(path("up/a"), path("up/a/loop"));
    }

    // The first list request is for a and the second for a/in. So the pause and the logout come
    // when a/one is known and a/in/two isn't. The slow service keeps a/one, with its 1 MiB, from
    // arriving before. Callers then log in and check that the pause has outlasted the logout, or
    // that a start of all reaches both files.
    void pauseAndLeaveDuringAListing() {
        drive.put("a/one", QByteArray(1 << 20, '1'));
        drive.put("a/in/two", "2");
        disk().h5SetCurrentUserId(user());
        service.slow(100000);
        std::promise<void> hasLeft;  // download() may return before the logout has ended
        service.before({"/file/list", {}, 2, 1}, [&] {
            disk().pauseAll(2);
            EXPECT_EQ(disk().accountLoginOut(), 0);
            hasLeft.set_value();
        });
        EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
        hasLeft.get_future().wait();
    }

    Drive drive;
    int space = MountedPds;  // the business type in requests
    // Empty for ordinary requests. Tests for the safe box put the session here that openSafeBox()
    // returns.
    QString session;
};

// After a kill, an empty folder may be all that is left to make. The next login has to make it. This runs in a process of
// its own, where the drive's loops don't run yet.
TEST_F(MountedTransfers, AnEmptyFolderThatIsLeftAloneIsMadeAfterALogin) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    // The task is written as a completed scan leaves it: SCAN_COMPLETE says that nothing is left
    // to list, and STATUS_DOWN_WAIT that the folder itself still has to be made. The parent folder
    // down exists, but down/empty doesn't. The logout and the login make the library take the task
    // from what it has stored, and the child exits with 7 only if the folder then appears.
    EXPECT_EXIT(
        {
            const auto folder = QSharedPointer<CloudFolder>::create();
            folder->nodeType = NodeFolder;
            folder->operType = OperDownload;
            folder->status = STATUS_DOWN_WAIT;
            folder->accountId = user();
            folder->scanFinished = SCAN_COMPLETE;
            folder->setname("empty");
            folder->setlocalPath(path("down/empty"));
            QDir().mkpath(path("down"));
            if (tasks().add(folder, false) != 0) std::_Exit(1);
            disk().accountLoginOut();
            disk().loadListData();
            std::_Exit(eventually([&] { return QFileInfo(path("down/empty")).isDir(); }) ? 7 : 2);
        },
        testing::ExitedWithCode(7), "");
}

TEST_F(MountedTransfers, AFolderIsUploadedWholeAndComesBackTheSame) {
    space = SafeBoxSpace;  // in the requests; everything still goes to the mounted drive
    session = service.openSafeBox();
    // With 40 files, each of the 15 inner folders gets at least two.
    makeFolder(40);
    ASSERT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually(haveAllEnded));
    // The link isn't part of what is uploaded, so it has to go before the local tree can equal
    // that of the drive. The later comparison with the downloaded copy needs this, too.
    QFile::remove(path("up/a/loop"));
    EXPECT_EQ(drive.tree(), localTree(path("up")));
    QDir().mkpath(path("down"));
    ASSERT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    EXPECT_TRUE(eventually(haveAllEnded));
    EXPECT_EQ(localTree(path("down")), localTree(path("up")));
    EXPECT_TRUE(service.tree().empty()) << "the personal drive has nothing of it";
    EXPECT_TRUE(service.safeBox().tree().empty());
}

// All requested files and folders get their rows before the scans. If the process is killed during these, only the rows
// tell what was requested.
TEST_F(MountedTransfers, AllOfARequestHasItsRowsBeforeItsFirstFolderIsLookedInto) {
    // Gives the names of the top rows of one kind, which are those without a parent key in plsid.
    // It asks the database and not the book, because only the database outlives the process. The
    // names are sorted, so the result doesn't depend on the order in which the rows were written.
    const auto rowsOf = [](int operType) {
        QStringList names;
        for (const auto& row : CloudDiskDb::instance()->getMountDownUpTaskList(user()))
            if (row->operType == operType && row->getplsid().isEmpty()) names << row->getname();
        names.sort();
        return names.join(' ').toStdString();
    };
    const std::string asked = "first last single";
    for (const char* file : {"first/file", "last/file", "single"}) drive.put(file, file);
    QDir().mkpath(path("down"));
    // The hook runs before the service answers the first list request. What it finds in the
    // database was therefore written before anything was known about the content of a folder.
    service.before({"/file/list"}, [&] {
        EXPECT_EQ(rowsOf(OperDownload), asked);
        EXPECT_TRUE(eventually([&] { return readFile(path("down/single")) == "single"; })) << "it waits for no folder";
    });
    const QVector<CloudH5DownloadRequest> requests{request(CloudH5DownloadRequest::Folder, "first"),
                                                   request(CloudH5DownloadRequest::File, "single"),
                                                   request(CloudH5DownloadRequest::Folder, "last")};
    EXPECT_EQ(disk().mountDownloadEx(requests, user(), path("down"), "down"), 0);
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && localTree(path("down")) == drive.tree(); }));

    for (const char* file : {"up/first/ /file", "up/last/file", "up/single"}) put(file, "text");
    std::atomic<int> notices{0};
    // While "first" is scanned, the host is told that the folder " " in it can't be uploaded.
    whenTold.set([&](int event, void*) {
        if (event != EventTransferNotice) return;
        notices++;
        EXPECT_EQ(rowsOf(OperUpload), asked);
    });
    EXPECT_EQ(upload({path("up/first"), path("up/single"), path("up/last")}), 0);
    // There is no polling here: the notice has to come before upload() returns. A count of 0 would
    // also mean that the check of the rows inside the hook had never run.
    EXPECT_EQ(notices, 1);
    // The hook refers to local variables of this test, so it is taken away before they go.
    whenTold.set({});
}

TEST_F(MountedTransfers, AFileThatIsSavedInAFolderBeforeItIsListedStaysThere) {
    drive.put("a/b/file", "of the service");
    // The second list request is for a/b. At this moment the folder a is already being downloaded,
    // and the user saves a file under the very name that the answer is about to bring. The user's
    // file has to keep its name and content, and the downloaded one gets the name "file (1)".
    service.before({"/file/list", {}, 2}, [&] { put("down/a/b/file", "saved"); });
    QDir().mkpath(path("down"));
    ASSERT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    EXPECT_TRUE(eventually(haveAllEnded));
    EXPECT_EQ(readFile(path("down/a/b/file")), "saved");
    EXPECT_EQ(readFile(path("down/a/b/file (1)")), "of the service");
}

TEST_F(MountedTransfers, AFolderIsUploadedWithItsLinkedFilesAndFolders) {
    put("elsewhere/in", "linked");
    put("up/a/seen", "text");
    put("up/a/.git/config", "text");
    QFile::link(path("elsewhere"), path("up/a/folder"));
    QFile::link(path("elsewhere/in"), path("up/a/file"));
    // Through up/a/folder this link leads back to up/a, so a scan that follows links has to notice
    // that it has been there. The link to /dev/zero is neither a file nor a folder, and reading it
    // would never come to an end.
    QFile::link(path("up/a"), path("elsewhere/back"));
    QFile::link("/dev/zero", path("up/a/device"));
    EXPECT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually(haveAllEnded));
    // The seven are a, a/folder, a/folder/in, a/file, a/seen, a/.git and a/.git/config. Neither
    // the link back nor the device may add to them.
    EXPECT_EQ(drive.tree().size(), 7u);
    for (const char* linked : {"a/folder/in", "a/file"}) EXPECT_EQ(drive.read(linked), "linked") << linked;
    for (const char* file : {"a/seen", "a/.git/config"}) EXPECT_EQ(drive.read(file), "text") << file;
}

// If the list didn't show these files, the user might delete their folder as uploaded.
TEST_F(MountedTransfers, WhatCantBeUploadedStaysInTheListUntilItIsCleared) {
    put("up/a/seen", "text");
    // A single byte 0xff isn't valid UTF-8, so a QString can't carry this name. That is why the
    // path is put together as a std::string and the file is written with a std::ofstream.
    const std::string odd = path("up/a/").toStdString() + '\xff';
    std::ofstream(odd) << "text";
    put("up/a/ ", "text");
    EXPECT_EQ(upload({path("up/a"), path("up/missing")}), 0);
    // Collects the uploads that are paused and have an error. Three are expected: the file with
    // the odd name, the file named " " and the path up/missing, which doesn't exist. They must be
    // there again after the next login, and go when the user stops them.
    const auto failed = [] {
        QVector<int> ids;
        for (const int id : tasks().uploadList(user(), false, false))
            if (tasks().at(id)->status == STATUS_UP_PAUSE && tasks().at(id)->error) ids << id;
        return ids;
    };
    EXPECT_TRUE(eventually([&] { return drive.has("a/seen") && failed().size() == 3; }));
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    EXPECT_TRUE(eventually([&] { return failed().size() == 3; }));
    disk().stop(failed(), 1, true);
    EXPECT_TRUE(eventually(haveAllEnded));
    std::remove(odd.c_str());  // Qt can't delete a file with this name
}

TEST_F(MountedTransfers, TheFirstTenThatRunStandFirst) {
    QVector<int> running, others;
    for (int i = 0; i < 30; i++) {
        const auto task =
            tasks().makeUploadNode(-1, {}, put(QString("up/%1").arg(i), "text"), Root, space, "up", {}, {}, {}, true);
        // True for 3 and 4 of every five, so 12 of the 30 tasks run: 3, 4, 8, 9 and so on up to 28
        // and 29. The first ten of them, up to 24, stand in front. 28 and 29 keep their places
        // among the others, behind 27.
        const bool runs = i % 5 > 2;
        tasks().modify(task->id, CloudDiskDb::status, runs ? STATUS_UP_RUN : STATUS_UP_PAUSE, true, true);
        (runs && running.size() < 10 ? running : others).append(task->id);
    }
    const QVector<int> expected = running + others;
    EXPECT_EQ(disk().mountUploadList(user(), false), expected);
    // Pages of several sizes are read from each position, also from 31, which is one past the end
    // and has to give an empty page. With 7 rows from position 29 only two are left. The expected
    // rows come from mid(), which counts from 0, hence start - 1.
    for (const int count : {1, 7, 100})
        for (int start = 1; start <= expected.size() + 1; start++)
            EXPECT_EQ(mapped<QVector<int>>(rows(1, start, count), [](const auto& row) { return row["ID"].toInt(); }),
                      expected.mid(start - 1, count))
                << count << " from " << start;
}

// The roots of the personal disk and the mounted drive have the same id. Even so, these are two uploads.
TEST_F(MountedTransfers, AFileMayGoToBothDrivesAtOnce) {
    service.slow(200);
    const QString file = put("up/a", QByteArray(1000, 'a'));
    ASSERT_EQ(upload({file}), 0);
    // The second request must come while the first upload still runs. If the first had ended, the
    // test wouldn't show that the two are told apart.
    ASSERT_TRUE(eventually([] { return all(Direction::Up).first()->status == STATUS_UP_RUN; }));
    EXPECT_EQ(uploadAll({file}), 0);
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return service.tree().count("a") && drive.has("a"); }));
}

TEST_F(MountedTransfers, FoldersOfOneNameThatAreRequestedAtOnceStayApart) {
    constexpr int Folders = 8;
    QDir().mkpath(path("down"));
    std::vector<std::future<int>> requests;
    for (int i = 0; i < Folders; i++) {
        // Even numbers are folders on the personal disk, odd ones on the mounted drive. All of
        // them are to become down/a, so requests of both kinds compete for one local name at the
        // same time.
        const bool isMounted = i % 2;
        const QString folder = QString("%1/a").arg(i);
        (isMounted ? drive : service.drive()).put(folder + "/file", "text");
        CloudH5DownloadRequest asked;
        asked.type = CloudH5DownloadRequest::Folder;
        asked.sid = (isMounted ? drive : service.drive()).id(folder);
        asked.name = "a";
        asked.businessType = isMounted ? MountedPds : PersonalSpace;
        asked.pdsListing = 1;
        requests.push_back(std::async(std::launch::async, [this, isMounted, asked] {
            return isMounted ? disk().mountDownloadEx({asked}, user(), path("down"), asked.sid)
                             : disk().downloadEx({asked}, user(), path("down"), {});
        }));
    }
    for (auto& request : requests) EXPECT_EQ(request.get(), 0);
    // Each of the eight requests has to leave a folder and a file, which makes 16 entries. If two
    // requests shared a folder, there would be fewer. The loop after this checks that no folder
    // got a file without its content.
    EXPECT_TRUE(eventually([this] { return localTree(path("down")).size() == 2 * Folders; }));
    for (const QString& name : QDir(path("down")).entryList(QDir::Dirs | QDir::NoDotAndDotDot))
        EXPECT_TRUE(eventually([&] { return readFile(path("down/" + name + "/file")) == "text"; }))
            << name.toStdString();
}

TEST_F(MountedTransfers, ARequestBringsNothingToTheNextAccount) {
    drive.put("a/in", "text");
    drive.put("b", "text");
    // While the first folder is being listed, another account becomes the current one and logs in.
    // The rest of the request still belongs to the former account.
    service.before({"/file/list"}, [] {
        AccountManager::instance()->setCurrentUserID(user() + 1);
        disk().loadListData();
    });
    const QVector<CloudH5DownloadRequest> requests{request(CloudH5DownloadRequest::Folder, "a"),
                                                   request(CloudH5DownloadRequest::File, "b")};
    // Kept from before the request, since the hook changes the current user id. The test needs the
    // number again to let the first user come back.
    const int owner = user();
    EXPECT_EQ(disk().mountDownloadEx(requests, owner, path("down"), "down"), 0);
    // The next account's book must stay empty, though the request returned 0. What the first user
    // has asked for isn't lost: it comes as soon as this user logs in again.
    EXPECT_TRUE(eventually([&] { return tasks().accountId() == owner + 1 && tasks().book().all().isEmpty(); }));
    AccountManager::instance()->setCurrentUserID(owner);
    disk().loadListData();
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && localTree(path("down")) == drive.tree(); }));
}

TEST_F(MountedTransfers, NothingWaitsForAFolderThatHasGone) {
    makeFolder(30);
    uploadWhatGoes();
    // The tasks may have failed or ended, but none may go on waiting or running for files that
    // can't come back.
    EXPECT_TRUE(eventually([] {
        const auto known = all(Direction::Up);
        return std::none_of(known.begin(), known.end(), [](const auto& task) {
            return task->status == STATUS_UP_WAIT || task->status == STATUS_UP_RUN;
        });
    }));
}

// If no list showed the folders that can't be transferred, the user might delete their only copy.
TEST_F(MountedTransfers, FoldersThatCantBeTransferredStayInTheListUntilTheyAreStopped) {
    put("up/a/b/file", "text");
    QDir().mkpath(path("up/a/empty"));
    uploadWhatGoes();
    EXPECT_TRUE(eventually([] { return rows(1).size() == 3; })) << "two folders and the file";
    stopListed(1);
    EXPECT_TRUE(eventually(haveAllEnded));
    EXPECT_TRUE(rows(1).isEmpty());

    drive.put("gone/file", "text");
    // Built while the folder still exists, because request() needs its id. After the removal, the
    // service knows this id no longer, and the folder can't be listed.
    const CloudH5DownloadRequest gone = request(CloudH5DownloadRequest::Folder, "gone");
    drive.remove("gone");
    EXPECT_EQ(disk().mountDownloadEx({gone}, user(), path("down"), "down"), 0);
    // The row is checked twice: right after the request, and after a login, when it has to come
    // from what was stored. Both times it needs an error text, as the page would otherwise show it
    // like a download that is under way.
    for (const bool isNextLogin : {false, true}) {
        SCOPED_TRACE(isNextLogin);
        if (isNextLogin) {
            EXPECT_EQ(disk().accountLoginOut(), 0);
            disk().loadListData();
        }
        EXPECT_TRUE(eventually([] {
            const QJsonObject row = rows(2)[0].toObject();
            return row["name"] == "gone" && !row["errorStr"].toString().isEmpty();
        }));
    }
    stopListed(2);
    EXPECT_TRUE(eventually([] { return all(Direction::Down).isEmpty(); }));
}

// A page reads its list when it gets a message. So after "pause all", a message has to come when all transfers have
// stopped.
TEST_F(MountedTransfers, ThePageIsToldOfAPauseAndMayPauseWhatComesAfterIt) {
    disk().h5SetCurrentUserId(user());
    service.slow(50'000);
    std::atomic<bool> isShownAsHeld{false};
    // In the second round, the first upload is still paused. A new upload has to run beside it,
    // and has to be paused by a second click just as well.
    for (int number = 1; number <= 2; number++) {
        SCOPED_TRACE(number);
        ASSERT_EQ(upload({put(QString("up/%1").arg(number), QByteArray(1'000'000, 'x'))}), 0);
        ASSERT_TRUE(eventually([] { return all(Direction::Up).last()->currentSize > 0; }));
        EXPECT_TRUE(list(1)["enablePauseAll"].toBool());
        isShownAsHeld = false;
        // Does what a page does: it reads the list when a message comes. Each message overwrites
        // the value, so it becomes true only if a message comes when no upload is in work any more
        // and no speed is shown. A message that came too early, with none after it, would leave it
        // false.
        whenTold.set([&](int event, void*) {
            if (event == EventPageMessage)
                isShownAsHeld = tasks().book().inWork(Direction::Up).isEmpty() && list(1)["speedSum"] == "";
        });
        disk().pauseAll(1);
        EXPECT_TRUE(eventually([&] { return isShownAsHeld.load(); }));
        whenTold.set({});
    }
    service.clearFaults();
    disk().startAll(1);
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && drive.tree() == localTree(path("up")); }));
}

// After a failed logout, the transfers of both drives wait until the user starts or requests them again.
TEST_F(MountedTransfers, AllCanBeStartedAfterALogoutThatHasFailed) {
    disk().h5SetCurrentUserId(user());
    const QByteArray content(300'000, 'x');
    drive.put("mounted", content);
    service.put("own", content);
    // Makes a file whose content the service doesn't know yet. A file filled with x would equal
    // what is already there and might need no bytes, so that it could be finished before the
    // logout.
    const auto unknown = [this](char byte) { return put(QString("up/") + byte, QByteArray(300'000, byte)); };
    CloudH5DownloadRequest own = request(CloudH5DownloadRequest::File, "mounted");
    own.sid = service.drive().id("own");
    own.name = "own";
    own.businessType = PersonalSpace;
    own.pdsListing = 1;
    // The number is the list that shows the transfer, and the function makes the request. So both
    // drives are tried in both directions.
    const std::pair<int, std::function<int()>> requests[]{
        {1, [&] { return upload({unknown('a')}); }},
        {1, [&] { return uploadAll({unknown('b')}); }},
        {2, [&] { return download(CloudH5DownloadRequest::File, "mounted", "down"); }},
        {2, [&] { return disk().downloadEx({own}, user(), path("down"), {}); }},
    };
    QDir().mkpath(path("down"));
    for (const auto& [number, ask] : requests) {
        service.slow(20'000);
        ASSERT_EQ(ask(), 0);
        // The init capture is needed because a lambda in C++17 can't capture a structured binding
        // itself.
        ASSERT_TRUE(eventually([&, number = number] { return list(number)["enablePauseAll"].toBool(); }));
        EXPECT_FALSE(list(number)["enableStartAll"].toBool());
        // The held session keeps the logout waiting. Once isAboutToEnd() is true, the mark of a
        // new login makes the logout give up with -1. If the session were released first, the
        // logout could go through, and there would be no failed logout to test. After it, the
        // transfers stand still, and the list has to offer "start all".
        Sessions::Held busy = diskSessions().hold();
        auto logout = std::async(std::launch::async, [] { return disk().accountLoginOut(); });
        ASSERT_TRUE(eventually([] { return diskSessions().isAboutToEnd(); }));
        ICloudDisk::m_isHaveNewAccountLogin = 1;
        EXPECT_EQ(logout.get(), -1);
        busy.reset();
        EXPECT_TRUE(eventually([&, number = number] { return list(number)["enableStartAll"].toBool(); }));
        service.clearFaults();
        disk().startAll(number);
        EXPECT_TRUE(eventually([&, number = number] { return list(number)["totalRecord"].toInt() == 0; }));
        EXPECT_FALSE(list(number)["enableStartAll"].toBool());
    }
}

// Tiny files are uploaded in groups. If one is paused, changed, stopped or deleted meanwhile, the others still have to
// arrive.
TEST_F(MountedTransfers, WhatBecomesOfATinyFileLeavesTheOthersAlone) {
    ASSERT_EQ(upload({put("up/first", "text")}), 0);  // starts the drive's loops before up/a is requested
    ASSERT_TRUE(eventually(haveAllEnded));
    const QStringList fates{"none", "paused", "edited", "stopped", "removed"};
    // Every third file is larger: number 3 has 40,000 bytes and number 198 has 120,000, while the
    // others have one to three. What is to happen to a file is the name of its folder, so number 6
    // becomes up/a/paused/6.
    for (int i = 0; i < 200; i++)
        put(QString("up/a/%1/%2").arg(fates[i % fates.size()]).arg(i),
            QByteArray::number(i).repeated(i % 3 ? 1 : 40'000));
    // Takes the last but one part of a path, which is "paused" for up/a/paused/6.
    const auto fateOf = [](const QString& path) { return path.section('/', -2, -2); };
    // Before the twentieth upload request some files have arrived, some are on their way and some
    // still wait. The hook changes those that haven't ended, each according to its folder, so the
    // changes hit groups in different stages.
    service.before({"/upload/", {}, 20}, [&] {
        for (const CloudFileBasePtr& task : all(Direction::Up)) {
            const QString local = task->getlocalPath(), fate = fateOf(local);
            if (task->nodeType != NodeFile || task::isOver(task->status)) continue;
            if (fate == "paused") tasks().book().pause({task->getlsid()});
            if (fate == "edited") writeFile(local, "edited");
            if (fate == "stopped") mounted::stop({task->id});
            if (fate == "removed") QFile::remove(local);
        }
    });
    ASSERT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] {
        bool isOver = true;
        for (const CloudFileBasePtr& task : all(Direction::Up)) {
            const bool isFile = task->nodeType == NodeFile;  // folders don't count: some may have failed
            if (!isFile || (fateOf(task->getlocalPath()) == "removed" && task->error)) continue;
            isOver &= task::isOver(task->status);
            // Files that were paused, or held after a failure, are started again. They have made
            // isOver false before this, so the function is true only in a later poll, when nothing
            // had to be started any more.
            if (task::state(task->status) == task::State::Held) tasks().book().start({task->getlsid()});
        }
        return isOver;
    }));
    // Keeps the entries that lie directly in the folders "none" and "paused". The folders
    // themselves drop out, because the last but one part of a/none is "a", and so does the file
    // called first. erase() returns the next entry, which is why the loop has no step of its own.
    const auto untouched = [&](FileTree tree) {  // without edited, stopped and removed files
        for (auto file = tree.begin(); file != tree.end();) {
            const QString fate = fateOf(QString::fromStdString(file->first));
            file = fate == "none" || fate == "paused" ? std::next(file) : tree.erase(file);
        }
        return tree;
    };
    EXPECT_EQ(untouched(drive.tree()), untouched(localTree(path("up"))));
}

TEST_F(MountedTransfers, ASmallFilePassesLargeOnesThatWait) {
    constexpr int Large = 30;
    constexpr qint64 Size = 6_MiB;
    drive.put("large", QByteArray(Size, 'x'));
    drive.put("small", "text");
    service.slow(10'000);
    QVector<QString> paths;
    for (int i = 0; i < Large; i++) {
        paths << put(QString("up/%1").arg(i), {});
        // Gives the file its 6 MiB without writing them. Only the size matters here.
        ASSERT_TRUE(QFile::resize(paths.last(), Size));
        ASSERT_EQ(download(CloudH5DownloadRequest::File, "large", QString("down/%1").arg(i)), 0);
    }
    ASSERT_EQ(upload(paths), 0);
    ASSERT_EQ(download(CloudH5DownloadRequest::File, "small", "down"), 0);
    EXPECT_TRUE(eventually([&] { return readFile(path("down/small")) == "text"; }));
    ASSERT_EQ(upload({put("up/sent", "sent")}), 0);
    EXPECT_TRUE(eventually([&] { return drive.has("sent"); }));
    // The three are large, small and sent, which were put there or have passed the others. If one
    // of the 30 large uploads had arrived already, the small file might just have waited for it,
    // and the test would show nothing.
    EXPECT_EQ(drive.tree().size(), 3u) << "the large ones are still on their way";
}

TEST_F(MountedTransfers, ADocumentWaitsForNoFolder) {
    constexpr int Files = 1000;  // only 80 of them can be under way at a time
    for (int i = 0; i < Files; i++) put(QString("up/a/b/%1").arg(i), QByteArray(20'000, 'x'));
    // Slows down only the requests that carry content, so the folder's many files are held up
    // there while the scan goes on at full speed.
    service.slow(10'000, {"/upload/", {}, 1, Requests::Always});
    ASSERT_EQ(upload({path("up/a")}), 0);
    ASSERT_EQ(upload({put("up/document", "text")}), 0);
    EXPECT_TRUE(eventually([&] { return drive.has("document"); }));
    // Fewer than 500 entries on the drive mean that the document came long before the end of the
    // folder. Without this check, a document that had waited for all 1000 files would pass, too.
    EXPECT_LT(int(drive.tree().size()), Files / 2);
}

// When destroy() returns, all workers must have ended, even if the service doesn't answer.
TEST_F(MountedTransfers, NoWorkerThatHearsNothingOutlivesTheDisk) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    // The worker is caught in a request that gets no answer for an hour. The list of work is read
    // right after destroy(), without polling, so a worker that ended later would give 2.
    EXPECT_EXIT(
        {
            std::atomic<bool> isAsked{false};
            service.before({"/file/create"}, [&isAsked] {
                isAsked = true;
                std::this_thread::sleep_for(std::chrono::hours(1));
            });
            upload({put("a.txt", "text")});
            if (!eventually([&] { return isAsked.load(); })) std::_Exit(1);
            ICloudDisk::destroy();
            std::_Exit(MountTaskQueueManager::instance()->uploads.inWork().isEmpty() ? 7 : 2);
        },
        testing::ExitedWithCode(7), "");
}

// If the service doesn't answer for one folder, the others fail at once. Otherwise the caller would wait for each.
TEST_F(MountedTransfers, ASilentServiceIsNotAskedForEachFolder) {
    for (int i = 0; i < 20; i++) drive.put(QString("a/%1/file").arg(i), QByteArray::number(i));
    QVector<CloudH5DownloadRequest> folders{request(CloudH5DownloadRequest::Folder, "a")};
    for (int i = 0; i < 20; i++) {
        const QString name = QString("b%1").arg(i);
        drive.put(name + "/file", "text");
        folders << request(CloudH5DownloadRequest::Folder, name);
    }
    QDir().mkpath(path("down"));
    disk().h5SetCurrentUserId(user());
    // The first three list requests are answered, and from the fourth on none is. By then the scan
    // knows the folder a and perhaps some of its inner folders, but not the rest of the request.
    service.loseAnswer({"/file/list", {}, 4, Requests::Always});
    EXPECT_EQ(disk().mountDownloadEx(folders, user(), path("down"), "down"), 0);
    // There are 41 folders: a, its 20 inner ones and b0 to b19. If each were asked for, there
    // would be far more than 20 requests, and the caller would wait for every lost answer.
    EXPECT_LT(service.requests("/file/list"), 20);
    const QJsonArray listed = rows(2);
    const auto hasFailed = [](const QJsonValue& row) { return !row.toObject()["errorStr"].toString().isEmpty(); };
    // All 21 requested folders have to appear as failed, also those for which the service was no
    // longer asked. The user can then start them together.
    EXPECT_EQ(std::count_if(listed.begin(), listed.end(), hasFailed), folders.size()) << "those that were asked for";
    service.clearFaults();
    disk().startAll(2);
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && localTree(path("down")) == drive.tree(); }));
}

// The user logs out while the service doesn't answer the request for a folder's list. Even if the logout fails, the
// next login has to continue the download.
TEST_F(MountedTransfers, AFolderGoesOnAfterALogoutThatComesWhileItIsListed) {
    QDir().mkpath(path("down"));
    for (const bool isCalledOff : {false, true}) {
        SCOPED_TRACE(isCalledOff);
        const QString name = QString("folder%1").arg(isCalledOff);
        for (int i = 0; i < 3; i++) drive.put(name + QString("/%1/file").arg(i), QByteArray::number(i));
        std::promise<void> isAsked, hasReturned;
        // The future is shared because a lambda that holds a plain std::future can't be copied,
        // and a std::function needs a callable that can be. The end of the wait is limited, so
        // that a failure doesn't hang the test.
        service.before({"/file/list", {}, 2}, [&isAsked, end = hasReturned.get_future().share()] {
            isAsked.set_value();
            end.wait_for(std::chrono::seconds(25));
        });
        auto logout = std::async(std::launch::async, [&isAsked] {
            isAsked.get_future().wait();
            return disk().accountLoginOut();
        });
        // Only in the second round a session is held, which keeps the logout from finishing. The
        // mark of a new login then makes it give up with -1.
        Sessions::Held busy = isCalledOff ? diskSessions().hold() : nullptr;
        QElapsedTimer timer;
        timer.start();
        EXPECT_EQ(download(CloudH5DownloadRequest::Folder, name, "down"), 0);
        // The hook holds back the answer for up to 25 seconds. As download() has to return before
        // 20, the logout itself must break off the request, and the caller doesn't wait for the
        // service.
        EXPECT_LT(timer.elapsed(), 20000);
        hasReturned.set_value();
        if (isCalledOff) ICloudDisk::m_isHaveNewAccountLogin = 1;
        EXPECT_EQ(logout.get(), isCalledOff ? -1 : 0);
        busy.reset();
        // Whether the logout went through or was given up, the transfers of both drives have to
        // stand still afterwards. It is the login that follows which lets the folder go on.
        EXPECT_TRUE(MountTaskQueueManager::instance()->isDownloadStopped());
        EXPECT_TRUE(TaskQueueManager::instance()->isClearUp());
        disk().loadListData();
        EXPECT_TRUE(eventually([&] { return haveAllEnded() && localTree(path("down")) == drive.tree(); }));
    }
}

// 1005 tells the page that everything has arrived, and 1006 that a part has failed.
TEST_F(MountedTransfers, TheEndOfABatchIsToldOnceAndTruly) {
    drive.put("a/first", "1");
    for (int i = 0; i < 5; i++) drive.put(QString("a/%1/file").arg(i), QByteArray::number(i));
    disk().h5SetCurrentUserId(user());
    std::mutex mutex;
    QVector<int> toasts;
    // The host's hook may be called by several threads, so the list of toasts is guarded by a
    // mutex. The payload is read as a number only for a toast, as other events come with other
    // types.
    whenTold.set([&](int event, void* payload) {
        std::lock_guard<std::mutex> lock(mutex);
        if (event == EventToast) toasts.append(*static_cast<int*>(payload));
    });
    const auto told = [&] {
        std::lock_guard<std::mutex> lock(mutex);
        return toasts;
    };
    // "down" is the batch number that download() passes with its request. It is made known here
    // first, as the end of the batch is what this test is about.
    tasks().addDownLoadSeqNo("down");
    const auto isFirstThere = [this] {
        EXPECT_TRUE(eventually([this] { return QFile::exists(path("down/a/first")); }));
    };
    // Before the second list request is answered, a/first must have arrived. So the batch has
    // already finished a file, and yet the scan still goes on. A message that everything is there
    // would be wrong at this moment. From the fourth list request on the service fails, so inner
    // folders are missing at the end.
    service.before({"/file/list", {}, 2}, isFirstThere);
    service.fail(503, {"/file/list", {}, 4, Requests::Always});
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    EXPECT_TRUE(eventually([&] { return told() == QVector<int>{1006}; }));
    service.clearFaults();
    disk().startAll(2);
    // The whole list is compared, so a repeated 1006 or a 1005 that came too early would be
    // noticed.
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && told() == QVector<int>({1006, 1005}); }));

    // A file is put and removed again to leave an empty folder b on the drive. Its first listing
    // fails. After the start it turns out that nothing is in it, and still the end of the batch
    // has to be told.
    drive.put("b/file", "text");
    drive.remove("b/file");
    service.fail(503, {"/file/list", {}, 1, Requests::Always});
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "b", "down"), 0);
    ASSERT_TRUE(eventually([&] { return told().size() == 3; }));
    service.clearFaults();
    disk().startAll(2);
    EXPECT_TRUE(eventually([&] { return told().size() == 4 && told().last() == 1005; })) << "nothing was in it";
    whenTold.set({});
}

// An old page may show an unfinished file as finished. If the user removes it there, its task has to stay.
TEST_F(MountedTransfers, ClearingTheFinishedOnesTouchesNoOthers) {
    drive.put("big", QByteArray(8 << 20, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(download(CloudH5DownloadRequest::File, "big", "down"), 0);
    const auto task = all(Direction::Down).first();
    const QVector<int> ids{task->id};
    ASSERT_TRUE(eventually([&] { return task->currentSize > 0; }));
    disk().pause(ids, 2, true);
    // The task is paused and belongs to list 2, but the page names list 3. The ids alone mustn't
    // decide: with the wrong list, nothing happens. The same ids with list 2 then remove the task
    // and its unfinished local file.
    disk().stop(ids, 3, true);
    EXPECT_EQ(all(Direction::Down).size(), 1);
    disk().stop(ids, 2, true);
    EXPECT_TRUE(eventually([&] {
        return all(Direction::Down).isEmpty() && QDir(path("down")).entryList(QDir::Files | QDir::Hidden).isEmpty();
    }));
}

TEST_F(MountedTransfers, ARefusedFolderTakesNoneBesideItAlong) {
    for (const char* file : {"up/a/1/file", "up/a/2/file", "up/a/3/file"}) put(file, "text");
    // The first request creates a itself, so the second is for one of its three folders. Only this
    // folder and the file in it may stay behind.
    service.refuse("1909011500", {"/file/create", {}, 2, 1});
    EXPECT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return drive.tree().size() == 5 && rows(1).size() == 2; }))
        << "two folders with a file each have gone, one is in the list with its file";
    disk().startAll(1);
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && drive.tree() == localTree(path("up")); }));
}

TEST_F(MountedTransfers, WhatManyAskForAtOnceIsUploadedOnce) {
    makeFolder(60);
    QFile::remove(path("up/a/loop"));
    // In the first round, the four requests find a folder without tasks and have to agree on who
    // makes them. In the second, they meet existing tasks and one new file. In both, a task that
    // was made twice would show as an additional file on the drive.
    for (const bool isKnown : {false, true}) {
        SCOPED_TRACE(isKnown);
        put(QString("up/a/in/%1").arg(isKnown), "text");
        std::vector<std::future<int>> requests;
        for (int i = 0; i < 4; i++)
            requests.push_back(std::async(std::launch::async, [this] { return upload({path("up/a")}); }));
        for (auto& request : requests) EXPECT_EQ(request.get(), 0);
    }
    EXPECT_TRUE(eventually(haveAllEnded));
    EXPECT_EQ(drive.tree(), localTree(path("up")));
}

TEST_F(MountedTransfers, WhatIsRequestedAgainRightAfterAStopComes) {
    drive.put("big", QByteArray(2 << 20, 'x'));
    service.slow(1 << 20);
    // Four downloads are stopped in the middle, and each is requested again as soon as its run has
    // ended. The fifth isn't stopped and has to arrive.
    for (int i = 0; i < 5; i++) {
        ASSERT_EQ(download(CloudH5DownloadRequest::File, "big", "down"), 0);
        const auto task = all(Direction::Down).last();
        ASSERT_TRUE(eventually([&] { return task->currentSize > 0; }));
        if (i == 4) break;
        disk().stop(QVector<int>{task->id}, 2, true);
        ASSERT_TRUE(tasks().book().awaitRun(task->getlsid(), std::chrono::seconds(30)));
    }
    service.clearFaults();
    EXPECT_TRUE(eventually([] { return all(Direction::Down).size() == 1 && haveAllEnded(); }));
    // The file has to get its plain name, and nothing else may be left, not even a hidden file. A
    // remainder of an earlier try would either show here or have forced another name on the last
    // one.
    EXPECT_EQ(QDir(path("down")).entryList(QDir::Files | QDir::Hidden), QStringList{"big"});
    EXPECT_EQ(QFileInfo(path("down/big")).size(), 2 << 20);
}

// Each new request continues the same tasks, and adds what has come into the folder since.
TEST_F(MountedTransfers, WhatIsOnItsWayIsUploadedOnceHoweverOftenItIsRequested) {
    makeFolder(20);
    put("up/a/large", QByteArray(1 << 20, 'l'));  // keeps the folder's upload busy
    const QString file = put("up/single", QByteArray(1 << 20, 's'));
    service.slow(2000);
    for (int i = 0; i < 3; i++) {
        ASSERT_EQ(upload({path("up/a"), file}), 0);
        // The first file comes into a folder that the scan has seen already, the second into a new
        // folder. Both belong to the next round's request, so the scan has to look again into what
        // it knows.
        put(QString("up/a/1/new%1").arg(i), QByteArray::number(i));
        put(QString("up/a/later%1/new").arg(i), QByteArray::number(i));
        // Only the middle round has a logout and a login. So the last two requests meet tasks that
        // were loaded again and not those made by the first request.
        if (i != 1) continue;
        EXPECT_EQ(disk().accountLoginOut(), 0);
        disk().loadListData();
    }
    ASSERT_EQ(upload({path("up/a"), file}), 0);
    service.clearFaults();
    service.dropConnections();  // connections that began slow would stay slow
    EXPECT_TRUE(eventually(haveAllEnded));
    QFile::remove(path("up/a/loop"));
    EXPECT_EQ(drive.tree(), localTree(path("up")));
}

TEST_F(MountedTransfers, AnUploadIsFoundByItsFolderAndName) {
    service.slow(2000);
    ASSERT_EQ(upload({put("a.txt", QByteArray(1 << 20, 'a'))}), 0);
    const CloudFileBasePtr task = all(Direction::Up).first();
    disk().pause(QVector<int>{task->id}, 1, true);
    // The file goes to the mounted drive, so a question about the personal space has to be
    // answered with no. Such a question mustn't start the paused upload either.
    EXPECT_FALSE(disk().hasUploadingTaskByDirectoryAndName(Root, "a.txt", {}, PersonalSpace));
    EXPECT_EQ(task->status, STATUS_UP_PAUSE);
    // A question that matches the upload has a side effect: it starts the paused task, since the
    // caller relies on the upload from then on. The task is therefore paused again before each
    // question.
    for (const int asked : {int(MountedPds), ICloudDisk::AnySpace}) {
        disk().pause(QVector<int>{task->id}, 1, true);
        EXPECT_TRUE(disk().hasUploadingTaskByDirectoryAndName(Root, "a.txt", {}, asked)) << asked;
        EXPECT_NE(task->status, STATUS_UP_PAUSE) << "it goes on";
    }
    service.clearFaults();
    service.dropConnections();
    EXPECT_TRUE(eventually(haveAllEnded));
    EXPECT_EQ(drive.tree().size(), 1u);
    EXPECT_FALSE(disk().hasUploadingTaskByDirectoryAndName(Root, "a.txt"));
}

// The user removes finished files from the list, and requests their folder again while one file in it is paused. Files
// that are still there unchanged mustn't be transferred again.
TEST_F(MountedTransfers, WhatIsClearedDoesntComeTwiceWhenItsFolderIsRequestedAgain) {
    for (const char* file : {"/one", "/in/two", "/in/held"}) {
        put(QString("up/a") + file, file);
        drive.put(QString("b") + file, file);
    }
    QDir().mkpath(path("down"));
    const auto ask = [&] {
        EXPECT_EQ(upload({path("up/a")}), 0);
        EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "b", "down"), 0);
    };
    // Sets the finished file "held" back to paused in both directions. So its folder has an
    // unfinished file again, and the next request meets a folder that isn't done.
    const auto hold = [] {
        for (const CloudFileBasePtr& task : tasks().book().all()) {
            const int held = task->operType == OperUpload ? STATUS_UP_PAUSE : STATUS_DOWN_PAUSE;
            if (task->getname() == "held") tasks().modify(task->getlsid(), CloudDiskDb::status, held, true, true);
        }
    };
    ask();
    ASSERT_TRUE(eventually(haveAllEnded));
    // What is there after the first transfer. The requests that follow, with a cleared list and
    // after a login, have to leave both trees exactly like this. A second transfer would add files
    // under other names.
    const auto there = drive.tree(), here = localTree(path("down"));
    hold();
    stopListed(3);
    EXPECT_TRUE(rows(3).isEmpty());
    ask();
    ASSERT_TRUE(eventually(haveAllEnded));
    hold();
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    ask();
    EXPECT_TRUE(eventually(haveAllEnded));
    EXPECT_EQ(drive.tree(), there);
    EXPECT_EQ(localTree(path("down")), here);
    put("up/a/one", "changed");
    hold();
    ask();
    EXPECT_TRUE(eventually(haveAllEnded));
    // The changed file doesn't replace the one on the drive but comes beside it, hence one entry
    // more than before.
    EXPECT_EQ(drive.tree().size(), there.size() + 1) << "what has changed since is asked for, too";
    hold();
    stopListed(3);
    // Now the local files are unchanged, but their copies are gone from the drive. What was
    // remembered of the former upload mustn't keep them from being sent again.
    drive.remove("a");
    ask();
    EXPECT_TRUE(eventually([&] { return drive.has("a/one") && drive.has("a/in/two") && drive.has("a/in/held"); }))
        << "it has gone at the service with its folder";
}

// Tiny files are uploaded in groups, and a file that is sent waits for the rest of its group. If it is saved meanwhile,
// the new content has to follow, or the file must be listed as failed. Files that have ended before are only uploaded
// again if their folder is requested again.
TEST_F(MountedTransfers, NoFileThatIsSavedWhileItEndsCountsAsUploaded) {
    ASSERT_EQ(upload({put("up/first", "text")}), 0);  // starts the drive's loops before the folders are requested
    ASSERT_TRUE(eventually(haveAllEnded));
    constexpr int Files = 100;
    const struct {
        QString folder;
        const char* stuck;     // the request that keeps the last group waiting
        bool isKnown = false;  // the service has this content already, and needs no bytes
        bool isAsked = false;  // the user requests the folder again
    } cases[] = {
        {"up/sent", "/upload/"}, {"up/known", "/file/create", true}, {"up/requested again", "/upload/", false, true}};
    for (const auto& each : cases) {
        const QString folder = each.folder;
        SCOPED_TRACE(folder.toStdString());
        // Gives each file a content of its own, with the folder's name and its number in it. So
        // the cases don't share content, and a file can be recognised on the drive by its content
        // alone.
        const auto write = [&](const QByteArray& text) {
            for (int i = 0; i < Files; i++) put(folder + '/' + QString::number(i), text + QByteArray::number(i));
        };
        write("old in " + folder.toUtf8());
        // Runs only in the case where the content is known. The service then has it under other
        // names before the upload begins.
        for (int i = 0; each.isKnown && i < Files; i++)
            drive.put(QString("elsewhere/%1").arg(i), "old in " + folder.toUtf8() + QByteArray::number(i));
        std::promise<void> isStuck, isSaved;
        // The fiftieth of these requests hangs until the files have been saved again, so the group
        // that it belongs to can't end before the save.
        service.before({each.stuck, {}, Files / 2}, [&] {
            isStuck.set_value();
            isSaved.get_future().wait();
        });
        ASSERT_EQ(upload({path(folder)}), 0);
        isStuck.get_future().wait();
        const Turns& line = MountTaskQueueManager::instance()->uploads;
        // True when nothing waits in the line and a single piece of work is left, which is the one
        // that hangs. All others have ended by then, so it is known which files the save still
        // concerns.
        const auto isOnlyOneAtWork = [&line] { return line.size() == 0 && line.inWork().size() == 1; };
        ASSERT_TRUE(eventually(isOnlyOneAtWork));
        write("changed in " + folder.toUtf8());
        // Without another request, only the files still in work have to follow. Those that ended
        // before were uploaded correctly with their old content. If the folder is requested again,
        // the list is replaced by all 100 files.
        QStringList saved;
        for (const CloudFileBasePtr& task : tasks().book().inWork(Direction::Up)) saved << task->getlocalPath();
        if (each.isAsked) {
            EXPECT_EQ(upload({path(folder)}), 0);
            saved.clear();
            for (int i = 0; i < Files; i++) saved << path(folder + '/' + QString::number(i));
        }
        isSaved.set_value();
        EXPECT_TRUE(eventually([&] {
            disk().h5SetCurrentUserId(user());
            disk().startAll(1);  // starts files that have failed because they changed while they went up
            return haveAllEnded();
        }));
        const FileTree there = drive.tree();
        for (const QString& file : qAsConst(saved)) {
            // Looks for the content and not for the name, since the new version may arrive beside
            // the old one under another name.
            const auto isSame = [text = localContent(file)](const auto& known) { return known.second == text; };
            EXPECT_TRUE(std::any_of(there.begin(), there.end(), isSame)) << file.toStdString();
        }
    }
}

// A file changes at the service, but keeps its size. The next download of its folder has to fetch the new content.
TEST_F(MountedTransfers, WhatHasChangedAtTheServiceComesAlsoAfterALogin) {
    // The contents "old", "new" and "now" have three bytes each, so the size can't give the change
    // away.
    drive.put("a/file", "old");
    drive.put("a/refused", "text");
    drive.setAudit("a/refused", 3);  // can't be downloaded, so the folder's task doesn't end
    QDir().mkpath(path("down"));
    ASSERT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    ASSERT_TRUE(eventually([&] { return readFile(path("down/a/file")) == "old"; }));
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    drive.put("a/file", "new");
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    EXPECT_TRUE(eventually([&] { return readFile(path("down/a/file")) == "new"; }));
    // Only a/file counts as finished. After it has been cleared from the list, its record is gone
    // from the user's view, and the third request still has to replace the old content in the same
    // local file.
    ASSERT_TRUE(eventually([] { return rows(3).size() == 1; }));
    stopListed(3);
    drive.put("a/file", "now");
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    EXPECT_TRUE(eventually([&] { return readFile(path("down/a/file")) == "now"; })) << "cleared from the list";
}

// No list shows finished uploads to the safe box. Even so, the folder's next scan mustn't upload them again.
TEST_F(MountedTransfers, NothingGoesToTheSafeBoxTwiceWhenItsFolderIsLookedIntoAgain) {
    space = SafeBoxSpace;
    session = service.openSafeBox();
    put("up/a/file", "text");
    put("up/a/ ", "text");  // a file named " " can't go up, so the folder's task doesn't end
    EXPECT_EQ(upload({path("up/a")}), 0);
    ASSERT_TRUE(eventually([&] { return drive.has("a/file") && tasks().book().inWork(Direction::Up).isEmpty(); }));
    put("up/a/new", "new");
    EXPECT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return drive.has("a/new") && tasks().book().inWork(Direction::Up).isEmpty(); }));
    // These are a, a/file and a/new. A second upload of a/file would make a fourth entry. The
    // waits above look at the work and not at haveAllEnded(), as the file named " " never ends.
    EXPECT_EQ(drive.tree().size(), 3u);
}

// On the mounted drive, a paused folder is still scanned. The scan mustn't start a file that another request has added
// and that is paused.
TEST_F(MountedTransfers, AFolderStartsNothingThatIsPausedInAnotherRequest) {
    drive.put("a/file", QByteArray(1 << 20, 'x'));
    disk().h5SetCurrentUserId(user());
    service.slow(100000);
    // Before the folder's listing is answered, the same file is requested by itself into the
    // folder's local place, and everything is paused. The listing then brings a file that already
    // has a paused task.
    service.before({"/file/list"}, [this] {
        CloudH5DownloadRequest file = request(CloudH5DownloadRequest::File, "a/file");
        // request() took the path a/file as the name. Here the file has to land in down/a under
        // its own name.
        file.name = "file";
        EXPECT_EQ(disk().mountDownloadEx({file}, user(), path("down/a"), "other"), 0);
        disk().pauseAll(2);
    });
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    for (const int id : tasks().downloadList(user())) EXPECT_EQ(tasks().at(id)->status, STATUS_DOWN_PAUSE);
}

TEST_F(MountedTransfers, TheHostHearsOnceOfAFolderThatCantBeUploaded) {
    put("up/a/ /file", "text");
    std::atomic<int> notices{0};
    // Neither the folder " " nor the file in it can go up, but the host gets one notice for both.
    // The count is compared right after upload(), so the notice has to come before the call
    // returns.
    whenTold.set([&](int event, void*) { notices += event == EventTransferNotice; });
    EXPECT_EQ(upload({path("up/a")}), 0);
    EXPECT_EQ(notices, 1);
    whenTold.set({});
}

TEST_F(MountedTransfers, NothingComesOfAFolderThatIsStoppedWhileItIsListed) {
    drive.put("a/in/one", "1");
    drive.put("a/two", "2");
    service.before({"/file/list"}, [&] {
        // Waits until the local folder has been made, so the stop comes when there is something to
        // clear away. The request then has to report that it wasn't carried out, and no task may
        // be left.
        EXPECT_TRUE(eventually([&] { return QDir(path("down/a")).exists(); }));
        disk().stop(QVector<int>{all(Direction::Down).first()->id}, 2, true);
    });
    EXPECT_NE(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    EXPECT_TRUE(eventually([] { return all(Direction::Down).isEmpty(); }));
}

// A host may call loadListData() again while its user's requests are carried out. This mustn't disturb them.
TEST_F(MountedTransfers, AnotherLoginOfTheSameUserDisturbsNoRequest) {
    makeFolder(60);
    QFile::remove(path("up/a/loop"));
    QDir().mkpath(path("down"));
    std::atomic<bool> isOver{false};
    // Logs in again and again without a pause between, so that logins meet each stage of the scan
    // and of the transfers. The thread goes on during both requests and ends only before the last
    // wait.
    std::thread logins([&] {
        while (!isOver) disk().loadListData();
    });
    EXPECT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && drive.tree() == localTree(path("up")); }));
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    isOver = true;
    logins.join();
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && localTree(path("down")) == drive.tree(); }));
}

// If a request returns 0, everything in it has to be transferred, even if the user logs out meanwhile.
TEST_F(MountedTransfers, WhatWasRequestedRightBeforeALogoutComesAfterTheNextLogin) {
    constexpr int Moments = 10, Files = 80, Folders = 5;
    QDir().mkpath(path("down"));
    // No upload begins, so the logout interrupts none. After an interruption the next try would first wait some
    // seconds, because the file may have arrived all the same.
    tasks().book().shut(Gate::PauseUploads);
    // Makes a request and logs out in the middle of it. The logout waits until the book has a
    // certain number of new tasks: 1 at moment 0, 9 at moment 1 and 73 at moment 9. So it cuts
    // into the request at another point each time. Both calls must return 0, and the login
    // afterwards has to bring what was still missing.
    const auto leaveDuring = [](int moment, Direction direction, const std::function<int()>& ask) {
        const int made = all(direction).size() + 1 + moment * Files / Moments;
        // Captures by value, as the lambda runs in another thread.
        auto logout = std::async(std::launch::async, [=] {
            while (all(direction).size() < made) std::this_thread::yield();
            return disk().accountLoginOut();
        });
        EXPECT_EQ(ask(), 0) << "moment " << moment;
        EXPECT_EQ(logout.get(), 0) << "moment " << moment;
        disk().loadListData();
    };
    for (int moment = 0; moment < Moments; moment++) {
        QVector<QString> paths;
        QVector<CloudH5DownloadRequest> requests;
        const QString folder = QString("folder%1").arg(moment);
        for (int i = 0; i < Folders; i++) {
            const QString file = folder + QString("/%1/in/file").arg(i);
            put("up/" + file, "text");
            drive.put("there/" + file, "text");
        }
        for (int i = 0; i < Files; i++) {
            // In each round, the folder stands at another place in the request.
            const bool isFolder = i == moment * Files / Moments / 2;
            const QString name = isFolder ? folder : QString("%1-%2").arg(moment).arg(i);
            if (!isFolder) put("up/" + name, "text");
            if (!isFolder) drive.put("there/" + name, "text");
            paths << path("up/" + name);
            requests << request(isFolder ? CloudH5DownloadRequest::Folder : CloudH5DownloadRequest::File,
                                "there/" + name);
            // The request was built with the path below "there", but the local file gets the plain
            // name. This makes the two local trees comparable at the end.
            requests.last().name = name;
        }
        leaveDuring(moment, Direction::Up, [&] { return upload(paths); });
        leaveDuring(moment, Direction::Down,
                    [&] { return disk().mountDownloadEx(requests, user(), path("down"), "down"); });
    }
    // Uploads may begin only now, after the last of the logouts. Without this, the wait below
    // would not end.
    tasks().book().open(Gate::PauseUploads);
    EXPECT_TRUE(eventually(haveAllEnded));
    const FileTree there = drive.tree();
    for (const auto& [name, content] : localTree(path("up")))
        EXPECT_TRUE(there.count(name) && there.count("there/" + name)) << name;
    // The drive has everything twice, once at its root from the uploads and once below "there"
    // from the preparation. The folder "there" itself is the one more.
    EXPECT_EQ(there.size(), 2 * localTree(path("up")).size() + 1) << "nothing comes twice";
    EXPECT_EQ(localTree(path("down")), localTree(path("up")));
}

TEST_F(MountedTransfers, ALogoutInAHookOfARequestLeavesTheRestToTheNextLogin) {
    for (const char* name : {"gone/file", "a/file", "b"}) drive.put(name, "text");
    QDir().mkpath(path("down"));
    const QVector<CloudH5DownloadRequest> requests{request(CloudH5DownloadRequest::Folder, "gone"),
                                                   request(CloudH5DownloadRequest::Folder, "a"),
                                                   request(CloudH5DownloadRequest::File, "b")};
    drive.remove("gone");
    // Begins with 1, so that a 0 afterwards proves two things: the hook was called, and the logout
    // in it succeeded.
    std::atomic<int> left{1};
    // The notice about the folder that has gone comes while the request is still being handled. A
    // logout that waited here for this very request would wait for itself.
    whenTold.set([&left](int event, void*) {
        if (event == EventTransferNotice) left = disk().accountLoginOut();
    });
    EXPECT_EQ(disk().mountDownloadEx(requests, user(), path("down"), "down"), 0);
    whenTold.set({});
    EXPECT_EQ(left, 0);
    disk().loadListData();
    EXPECT_TRUE(eventually([&] { return readFile(path("down/a/file")) == "text" && QFile::exists(path("down/b")); }));
}

// A hook tells the host that the login has expired. In this hook, the host logs out and in. The download has to go on.
TEST_F(MountedTransfers, AFolderArrivesThoughTheUserLogsInAgainWhileItIsListed) {
    for (int i = 0; i < 3; i++) drive.put(QString("a/%1/file").arg(i), QByteArray::number(i));
    QDir().mkpath(path("down"));
    AccountManager& accounts = *AccountManager::instance();
    AccountLogin::AccountData login;
    // The account's record is kept, because it is deleted below and then stored again. The user id
    // is kept for the same reason.
    ASSERT_TRUE(accounts.getAccountInfo(Cloud::Account, login));
    const int owner = user();
    accounts.deleteLoginAccount(Cloud::Account, true);  // deletes the password, too: now only the user can log in again
    accounts.storeAccount(login);
    accounts.setCurrentAccount(Cloud::Account);
    accounts.setCurrentUserID(owner);
    service.before({"/file/list"}, [this] { service.endLogins(); });
    // The hook runs inside the request whose listing has failed, and logs out and in there. The
    // second login makes the listing possible again, and the download that was cut off has to be
    // continued by it.
    whenTold.set([this](int event, void*) {
        if (event != EventLoginExpired) return;
        EXPECT_EQ(disk().accountLoginOut(), 0);
        logIn();
        disk().loadListData();
    });
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && localTree(path("down")) == drive.tree(); }));
    whenTold.set({});
}

TEST_F(MountedTransfers, NothingIsLeftOfAFolderThatIsStoppedBetweenItsTasks) {
    for (int i = 0; i < 3000; i++) put(QString("up/a/%1").arg(i), {});
    // A shared_ptr, as the service's thread may use the promise after this test.
    const auto haveTasks = std::make_shared<std::promise<void>>();
    service.before({"/file/create"}, [haveTasks] { haveTasks->get_future().wait(); });
    // Stops the folder as soon as a second task exists, while upload() is still making the other
    // tasks out of the 3000. The tasks that come after the stop have no folder any more and
    // mustn't stay.
    std::thread stopping([&] {
        while (all(Direction::Up).size() < 2) std::this_thread::yield();
        for (const CloudFileBasePtr& task : all(Direction::Up))
            if (task->getname() == "a") mounted::stop({task->id});
    });
    // The caller learns that the request was stopped. The held request is released only
    // afterwards, so no upload can interfere with the making of the tasks.
    EXPECT_EQ(upload({path("up/a")}), task::StopRequested);
    haveTasks->set_value();
    stopping.join();
    EXPECT_TRUE(eventually([] { return all(Direction::Up).isEmpty(); }));
}

// Turns a finished upload and a finished download of the same folder into what a kill in the
// middle of a scan leaves, and checks what a login or a new request makes of it. A test calls
// prepare() first, and stopOne() only after it, since this needs the tasks that prepare() has
// made.
class HalfAddedFolder : public MountedTransfers {
protected:
    // Leaves an upload and a download as after a kill: the scan is still due, and some files have no tasks yet.
    void prepare() {
        for (int i = 0; i < 6; i++) put(QString("up/a/%1").arg(i), QByteArray::number(i));
        put("up/a/in/deep", "text");
        ASSERT_EQ(upload({path("up/a")}), 0);
        ASSERT_TRUE(eventually(haveAllEnded));
        QDir().mkpath(path("down"));
        ASSERT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
        ASSERT_TRUE(eventually(haveAllEnded));
        // These two files lose their tasks, their downloaded copies and their copies on the drive,
        // as if the scan hadn't reached them. The local originals in up/a stay, so the upload can
        // bring them again.
        const QSet<QString> missing{"1", "4"};
        for (const QString& name : missing) QFile::remove(path("down/a/" + name));
        for (const CloudFileBasePtr& task : tasks().book().all()) {
            if (missing.contains(task->getname())) tasks().deleteDB(task->id);
            if (task->getname() != "a") continue;
            const int waiting = task->operType == OperUpload ? STATUS_UP_WAIT : STATUS_DOWN_WAIT;
            // The folder's own task is set back to waiting with its scan due. Without this, the
            // next login would take the folder for finished and wouldn't look for the missing
            // files.
            tasks().modify(task->getlsid(), CloudDiskDb::status, waiting, true, true);
            tasks().modify(task->getlsid(), CloudDiskDb::scanFinished, SCAN_DUE, true, true);
        }
        for (const QString& name : missing) drive.remove("a/" + name);
    }
    void stopOne() {  // stops the file "2" as if it hadn't been transferred yet
        drive.remove("a/2");
        QFile::remove(path("down/a/2"));
        for (const CloudFileBasePtr& task : tasks().book().all()) {
            if (task->getname() != "2") continue;
            const int held = task->operType == OperUpload ? STATUS_UP_PAUSE : STATUS_DOWN_PAUSE;
            // The file had been finished, so its stage is taken back as well as its status. It
            // then counts as a paused transfer that hasn't sent anything, and the stop means a
            // file that the user doesn't want.
            tasks().modify(task->getlsid(), CloudDiskDb::status2, STAGE_NONE, true, true);
            tasks().modify(task->getlsid(), CloudDiskDb::status, held, true, true);
            EXPECT_TRUE(mounted::stop({task->id}));
        }
    }
    void expectAllOnce() {
        EXPECT_TRUE(eventually(haveAllEnded));
        EXPECT_EQ(drive.tree(), localTree(path("up")));
        // Checked in one direction only. The download may list the folder before the upload has
        // brought "1" and "4" back, so the local copy may lack files, but it may not have
        // additional ones under other names.
        for (const auto& [name, content] : localTree(path("down"))) EXPECT_TRUE(drive.has(name.c_str())) << name;
    }
};

TEST_F(HalfAddedFolder, BringsNothingTwiceAfterTheNextLogin) {
    prepare();
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    expectAllOnce();
    // The folder a, the files 0 to 5, the folder in and the file deep. The two missing tasks have
    // to be made again, and none of the seven others twice.
    EXPECT_EQ(all(Direction::Up).size(), 9);
}

TEST_F(HalfAddedFolder, BringsNothingTwiceThatTheUserHasClearedFromTheList) {
    prepare();
    // The finished files are cleared while their folder still has to be scanned. The scan finds
    // them again and has to know that they were transferred, though no list shows them.
    stopListed(3);
    EXPECT_TRUE(rows(3).isEmpty());
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    expectAllOnce();
    // The first login completes the scan. After a second one, no row with an unfinished state may
    // remain, as it would be carried out again at each login.
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    for (const auto& row : CloudDiskDb::instance()->getMountDownUpTaskList(user()))
        EXPECT_TRUE(row->status == STATUS_UP_FINISH || row->status == STATUS_DOWN_FINISH) << "nobody needs it any more";
}

TEST_F(HalfAddedFolder, BringsNothingAfterALoginThatTheUserHasStopped) {
    prepare();
    stopOne();
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    EXPECT_TRUE(eventually(haveAllEnded));
    // A login only continues what was asked for before, and the user has stopped this file. Its
    // folder's scan sees it in up/a but must leave it out, in both directions.
    EXPECT_FALSE(drive.has("a/2"));
    EXPECT_FALSE(QFile::exists(path("down/a/2")));
}

TEST_F(HalfAddedFolder, BringsStoppedFilesWhenItIsRequestedAgain) {
    prepare();
    stopOne();
    // Unlike a login, a new request for the folder means everything in it, also what the user had
    // stopped earlier.
    EXPECT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return drive.tree() == localTree(path("up")); }));
}

// A folder that an older version has transferred isn't scanned again after the update. Another scan would also transfer
// what the user has cleared, deleted or added since.
TEST_F(MountedTransfers, AFolderThatAnOlderVersionHasTransferredIsLeftAlone) {
    for (const char* name : {"up/a/1", "up/a/in/2"}) put(name, name);
    ASSERT_EQ(upload({path("up/a")}), 0);
    ASSERT_TRUE(eventually(haveAllEnded));
    QDir().mkpath(path("down"));
    ASSERT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    ASSERT_TRUE(eventually(haveAllEnded));
    for (const CloudFileBasePtr& task : tasks().book().all())
        if (task->nodeType == NodeFile) tasks().deleteDB(task->id);
    QFile::remove(path("down/a/1"));
    // Comes into the folder after its transfer. It would be uploaded if the login scanned the
    // folder again, just as the deleted down/a/1 would come back.
    put("up/a/later", "not asked for");
    const FileTree before = drive.tree();

    // Logs in with a table that lacks the column for the state of the scan, so the library has to
    // decide without it. The folder's finished status has to be enough.
    logInWithout({"scanFinished"}, "MountDownUpTasks");
    EXPECT_TRUE(haveAllEnded());
    // Another upload makes the loops work after the login. If they had found something to do in
    // the old folder, it would have been done by the time this file has arrived. The file is
    // removed again so that the trees can be compared.
    ASSERT_EQ(upload({put("up/next", "text")}), 0);
    ASSERT_TRUE(eventually([&] { return drive.has("next"); }));
    ASSERT_TRUE(eventually(haveAllEnded));
    drive.remove("next");
    EXPECT_EQ(drive.tree(), before);
    EXPECT_FALSE(QFile::exists(path("down/a/1")));
}

TEST_F(MountedTransfers, ALoginGoesOnWithWhatWasUnderWay) {
    makeFolder(60);
    service.slow(300);
    ASSERT_EQ(upload({path("up/a"), put("up/held", QByteArray(1 << 20, 'h'))}), 0);
    const CloudFileBasePtr held = tasks().book().uploadsOf(path("up/held")).first();
    // The id is kept apart from the task, because the logout empties the book. After the login,
    // the task is looked up by this number.
    const int heldId = held->id;
    disk().pause(QVector<int>{heldId}, 1, true);
    EXPECT_EQ(held->status, STATUS_UP_PAUSE);
    EXPECT_EQ(disk().accountLoginOut(), 0);
    EXPECT_TRUE(tasks().book().all().isEmpty());
    service.clearFaults();

    disk().loadListData();
    EXPECT_TRUE(eventually([&] {
        const auto known = all(Direction::Up);
        // The paused file is left out, as it isn't supposed to end. All others have to be finished
        // by the login alone, without a click.
        return std::all_of(known.begin(), known.end(),
                           [&](const auto& task) { return task->id == heldId || task::isOver(task->status); });
    }));
    EXPECT_EQ(tasks().at(heldId)->status, STATUS_UP_PAUSE);
    EXPECT_FALSE(drive.has("held"));
    disk().start(QVector<int>{heldId}, 1, true);
    EXPECT_TRUE(eventually(haveAllEnded));
    QFile::remove(path("up/a/loop"));
    EXPECT_EQ(drive.tree(), localTree(path("up")));
}

// The user clicks "pause all" while a request still lists its folders. What it adds later has to be paused, too.
TEST_F(MountedTransfers, AClickForAllAlsoMeansWhatARequestIsStillMaking) {
    drive.put("a/one", "1");
    drive.put("a/in/two", "2");
    drive.put("b/three", "3");
    disk().h5SetCurrentUserId(user());
    QDir().mkpath(path("down"));
    // The second list request is for a/in. At this moment a/one has its task, while two and three
    // are still unknown, and b hasn't even been looked into.
    service.before({"/file/list", {}, 2, 1}, [] { disk().pauseAll(2); });
    const QVector<CloudH5DownloadRequest> requests{request(CloudH5DownloadRequest::Folder, "a"),
                                                   request(CloudH5DownloadRequest::Folder, "b")};
    EXPECT_EQ(disk().mountDownloadEx(requests, user(), path("down"), "down"), 0);
    for (const auto& task : all(Direction::Down)) {
        // Only the later files are checked. The file one may have arrived before the click, and
        // then it isn't paused.
        const bool isLater = task->getname() == "two" || task->getname() == "three";
        EXPECT_TRUE(!isLater || task->status == STATUS_DOWN_PAUSE) << task->getname().toStdString();
    }
    disk().startAll(2);
    EXPECT_TRUE(eventually(haveAllEnded));
    EXPECT_EQ(localTree(path("down")), drive.tree());
}

// Lists of the mounted drive show paused files, but not their folder. So if the user starts one file, the others stay
// paused.
TEST_F(MountedTransfers, AStartOfOneFileInAPausedFolderStartsNoOther) {
    constexpr int Files = 250;  // more than one page of a listing
    for (int i = 0; i < Files; i++) drive.put(QString("a/%1").arg(i), QByteArray::number(i));
    disk().h5SetCurrentUserId(user());
    service.slow(100);
    // Before the second page of the listing comes, everything is paused and one file started
    // again. The files of the second page have to follow the pause of their folder, and not the
    // start of that single file.
    service.before({"/file/list", {}, 2, 1}, [] {
        EXPECT_TRUE(eventually([] { return !tasks().downloadList(user()).isEmpty(); }));
        disk().pauseAll(2);
        disk().start(QVector<int>{tasks().downloadList(user()).first()}, 2, true);
    });
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    service.clearFaults();
    const auto countHeld = [] {
        const QVector<CloudFileBasePtr> known = all(Direction::Down);
        return std::count_if(known.begin(), known.end(), [](const auto& task) {
            return task->nodeType == NodeFile && task->status == STATUS_DOWN_PAUSE;
        });
    };
    // Every file that is still in the list is paused, so nothing runs any more. A number that was
    // too small on either side would make the two differ.
    const auto hasOnlyHeldOnes = [&] { return tasks().downloadList(user()).size() == countHeld(); };
    EXPECT_TRUE(eventually(hasOnlyHeldOnes));
    const auto held = countHeld();
    // More than 130 of the 250 have to be held. Some files of the first page may have arrived
    // before the pause, and the started one arrives, too.
    EXPECT_GT(held, Files - 120) << "but for what had come before";
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    EXPECT_TRUE(eventually(hasOnlyHeldOnes));
    // The login mustn't start a single paused file, so the number stays the same as before.
    EXPECT_EQ(countHeld(), held);
    disk().startAll(2);
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && localTree(path("down")) == drive.tree(); }));
}

TEST_F(MountedTransfers, AFolderThatIsPausedBeforeALogoutIsStillPausedAfterwards) {
    pauseAndLeaveDuringAListing();
    disk().loadListData();
    // The second file wasn't known at the logout. It appears when the login continues the scan,
    // and has to take over the pause of its folder.
    EXPECT_TRUE(eventually([] { return tasks().downloadList(user()).size() == 2; }));
    for (const int id : tasks().downloadList(user()))
        EXPECT_TRUE(eventually([id] { return tasks().at(id)->status == STATUS_DOWN_PAUSE; }));
    service.clearFaults();
    disk().h5SetCurrentUserId(user());
    disk().startAll(2);
    EXPECT_TRUE(eventually(haveAllEnded));
    EXPECT_EQ(localTree(path("down")), drive.tree());
}

// The user pauses a download whose folder can't be scanned without a new login. After this login, the scan has to pause
// the files that it finds.
TEST_F(MountedTransfers, APausedFolderMayWaitForALogin) {
    disk().h5SetCurrentUserId(user());
    for (const bool isPausedBefore : {false, true}) {
        // The first round uses b and pauses after the scan has failed; the second uses a and
        // pauses also before.
        const QString name = isPausedBefore ? "a" : "b", password = "the new one of " + name;
        drive.put(name + "/file", "text");
        service.before({"/file/list"}, [&] {
            if (isPausedBefore) disk().pauseAll(2);
            // The account gets a new password at the service and its logins end. The library's
            // stored password is then of no use, so the scan can't go on until the test logs in
            // with the new one.
            service.addAccount(Cloud::Account, password);
            service.mounted();
            service.endLogins();
        });
        EXPECT_EQ(download(CloudH5DownloadRequest::Folder, name, "down"), 0);
        // The request has returned 0, but the scan is unfinished and no thread works on it. The
        // pause that follows therefore has to be remembered with the folder.
        EXPECT_EQ(tasks().book().tops(Direction::Down).last()->scanFinished, SCAN_INCOMPLETE) << "nobody is at it";
        disk().pauseAll(2);
        AccountLogin::AccountData record;
        AccountLogin::LoginResult result;
        record.password = password;
        ASSERT_TRUE(AccountInterface::loginAccount(Cloud::Account, result, record, "test", true));
        disk().loadListData();
        // One file in the first round and two in the second, as the paused file of the first is
        // still there.
        EXPECT_TRUE(eventually([&] { return tasks().downloadList(user()).size() == 1 + isPausedBefore; }));
        for (const int id : tasks().downloadList(user())) EXPECT_EQ(tasks().at(id)->status, STATUS_DOWN_PAUSE);
    }
    disk().startAll(2);
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && localTree(path("down")) == drive.tree(); }));
}

TEST_F(MountedTransfers, FilesThatArePausedJustAsTheyGetTheirRowsStaySoAfterALogin) {
    for (int i = 0; i < 150; i++) drive.put(QString("a/%1").arg(i), "text");  // more than one page of a listing
    service.slow(1);
    TaskBook::Keys held;
    service.before({"/file/list", {}, 2, 1}, [&held] {
        const auto isFile = [](const auto& task) { return task->nodeType == NodeFile; };
        // A task gets its number with its row in the database; until then its id is -1. The hook
        // waits for the first file with a row, so that the pause hits some files right at this
        // point.
        const auto hasRow = [&](const auto& task) { return isFile(task) && task->id != -1; };
        EXPECT_TRUE(eventually([&] {
            const auto known = tasks().book().all();
            return std::any_of(known.begin(), known.end(), hasRow);
        }));
        // The keys are taken before the pause, and only these files are checked later. A file that
        // is added after this moment isn't meant by it.
        held = lsidsOf(filtered(tasks().book().all(), isFile));
        tasks().book().pause(held);
    });
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    // Without this check, an empty set would let the loop pass without testing anything.
    EXPECT_FALSE(held.isEmpty());
    for (const QString& lsid : held) EXPECT_EQ(tasks().at(lsid)->status, STATUS_DOWN_PAUSE);
}

TEST_F(MountedTransfers, AStartOfAllAlsoStartsWhatIsStillListedInAPausedFolder) {
    pauseAndLeaveDuringAListing();
    service.clearFaults();
    // The click comes after the login, while the paused folder is being listed again. It has to
    // start a/one, which is known, and also a/in/two, which the listing still has to bring.
    service.before({"/file/list"}, [] {
        disk().h5SetCurrentUserId(user());
        disk().startAll(2);
    });
    disk().loadListData();
    EXPECT_TRUE(eventually([&] { return haveAllEnded() && localTree(path("down")) == drive.tree(); }));
}

TEST_F(MountedTransfers, AFolderThatCouldntBeListedGoesOnWithTheNextStart) {
    for (int i = 0; i < 120; i++) drive.put(QString("a/%1").arg(i), QByteArray::number(i));
    disk().h5SetCurrentUserId(user());
    // 120 files need a second page of the listing, and that page fails. So the scan ends with a
    // part of the folder.
    service.fail(503, {"/file/list", {}, 2, Requests::Always});
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    EXPECT_NE(all(Direction::Down).first()->error, 0) << "half a folder would look like a whole one";
    service.clearFaults();
    disk().startAll(2);
    // The folder and its 120 files. The files of the first page mustn't get a second task when the
    // listing begins again.
    EXPECT_TRUE(eventually([] { return all(Direction::Down).size() == 121 && haveAllEnded(); }));
    EXPECT_EQ(localTree(path("down")), drive.tree());
}

TEST_F(MountedTransfers, AFolderThatFindsNoRoomForItsTasksGoesOnWithTheNextStart) {
    const QString name(100, 'n');
    for (int i = 0; i < 90; i++) drive.put("a/b/" + name + QString::number(i), QByteArray::number(i));
    disk().h5SetCurrentUserId(user());
    std::atomic<int> notices{0};
    whenTold.set([&](int event, void*) { notices += event == EventTransferNotice; });
    // An optional, so that the shortage can begin inside the hook and end with reset() in the
    // test. The long names make the rows large, so 90 of them don't fit.
    std::optional<FullDisk> full;
    service.before({"/file/list", {}, 2}, [&] { full.emplace(); });
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), task::DiskFull);
    EXPECT_EQ(all(Direction::Down).first()->error, task::DiskFull);
    // The 90 files fail for one reason, and the host gets one notice and not one for each.
    EXPECT_EQ(notices, 1);
    full.reset();
    disk().startAll(2);
    // The 92 are the folders a and b and the 90 files.
    EXPECT_TRUE(eventually([] { return all(Direction::Down).size() == 92 && haveAllEnded(); }));
    EXPECT_EQ(localTree(path("down")), drive.tree());
    whenTold.set({});
}

// No list shows a file without a task. If the request reported success, the user might delete the file as uploaded.
TEST_F(MountedTransfers, FilesWithoutRoomForTheirTasksAreTold) {
    QVector<QString> files;
    for (int i = 0; i < 50; i++) files.append(put(QString("up/f%1").arg(i), "text"));
    {
        // New rows first go into the database's write-ahead log. The limit is its present size and
        // 50,000 bytes more, so some tasks still fit and others don't. The shortage ends with this
        // block.
        const FullDisk full(rlim_t(QFileInfo(path("data/clouddb.db-wal")).size()) + 50'000);
        EXPECT_EQ(upload(files), task::DiskFull);
    }
    const int admitted = all(Direction::Up).size();
    // Both bounds are needed. With no task at all the test would only show a full disk, and with
    // all of them there would have been no shortage. In between, the caller has to be told with
    // DiskFull that a part is missing.
    EXPECT_GT(admitted, 0);
    EXPECT_LT(admitted, files.size());
}

TEST_F(MountedTransfers, AFileMayVanishWhileItIsRequested) {
    put("up/a", "text");
    // The names are converted once before the thread starts, as rename() takes plain C strings.
    const QByteArray name = path("up/a").toLocal8Bit(), other = path("up/b").toLocal8Bit();
    std::atomic<bool> isOver{false};
    std::thread comesAndGoes([&] {
        while (!isOver) rename(name, other), rename(other, name);
    });
    // The results don't matter, since the file may be there or not when it is looked at. What
    // counts is that no call crashes or leaves a task that keeps a later request from working.
    for (int i = 0; i < 1000; i++) upload({path("up/a")});
    isOver = true;
    comesAndGoes.join();
    EXPECT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] {
        disk().startAll(1);  // a task may have failed because the file was away
        return drive.read("a") == "text";
    }));
}

TEST_F(MountedTransfers, AFoldersNewFilesAreUploadedWhenThereIsRoomForTheirTasks) {
    put("up/a/ ", "text");  // a file named " " can't go up, so the folder's task doesn't end
    // True when a single unfinished file is left, which is the one named " ". So this replaces
    // haveAllEnded(), which would never become true here.
    const auto hasTheRestEnded = [] {
        const auto isUnfinished = [](const auto& task) {
            return task->nodeType == NodeFile && !task::isOver(task->status);
        };
        const auto known = all(Direction::Up);
        return std::count_if(known.begin(), known.end(), isUnfinished) == 1;
    };
    EXPECT_EQ(upload({path("up/a")}), 0);
    ASSERT_TRUE(eventually(hasTheRestEnded));
    for (int i = 0; i < 1000; i++) put("up/a/" + QString(100, 'n') + QString::number(i), {});
    {
        // There is room for a part of the 1000 rows. The folder has been scanned successfully
        // before, so this is about a later scan that can't record all that is new.
        const FullDisk full(rlim_t(QFileInfo(path("data/clouddb.db-wal")).size()) + 300'000);
        EXPECT_EQ(upload({path("up/a")}), task::DiskFull);
    }
    disk().startAll(1);
    // The folder and its 1000 new files. The start alone has to scan the folder again, as the
    // files without tasks are known nowhere else.
    EXPECT_TRUE(eventually([&] { return hasTheRestEnded() && drive.tree().size() == 1001; }));
}

TEST_F(MountedTransfers, AFolderForAFullListComesWhenThereIsRoom) {
    QVector<CloudFileBasePtr> held;
    // Makes 50,001 paused downloads. They are written to the database in one go, so that the list
    // is full when the requests come.
    for (int i = 0; i <= 50000; i++) {
        const auto task = QSharedPointer<CloudFile>::create();
        task->accountId = user();
        task->operType = OperDownload;
        task->status = STATUS_DOWN_PAUSE;
        held.append(task);
        task->setlsid(QString::number(i));
        task->setsid(QString::number(i));
    }
    tasks().addNodetoDB(held);
    drive.put("a/b", "text");
    std::atomic<int> refusals{0};
    whenTold.set([&](int event, void*) { refusals += event == EventTransferListError; });
    // The folder is accepted although the list is full, but the file in it can't get a task yet.
    // The same file, requested by itself, is refused, and the host is told so once.
    EXPECT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    EXPECT_EQ(refusals, 0) << "it stands in the list";
    EXPECT_EQ(download(CloudH5DownloadRequest::File, "a/b", "down"), 0);
    EXPECT_EQ(refusals, 1);
    whenTold.set({});
    // Leaves 50,000 downloads. After the next login there is room, and the folder's scan can add
    // the file that it had to leave out.
    tasks().deleteDB(held.first()->id);
    disk().loadListData();
    EXPECT_TRUE(eventually([&] { return QFile::exists(path("down/a/b")); }));
}

TEST_F(MountedTransfers, APageReloadsItsFolderWhenTheServiceListsTheNewFiles) {
    disk().h5SetCurrentUserId(user());
    std::mutex mutex;
    QStringList changed;  // may contain the drive's root because of an earlier test
    whenTold.set([&](int event, void* payload) {
        std::lock_guard<std::mutex> lock(mutex);
        if (event == EventListingsChanged) changed += static_cast<H5PushUpdataList*>(payload)->items;
    });
    put("up/a", "text");
    QElapsedTimer timer;
    timer.start();
    ASSERT_EQ(upload({path("up")}), 0);
    EXPECT_TRUE(eventually([&] {
        std::lock_guard<std::mutex> lock(mutex);
        return changed.contains(drive.id("up"));
    }));
    // The message has to come with a delay. A page that reloaded at once would read a listing in
    // which the new file may not appear yet, and wouldn't be told again.
    EXPECT_GT(timer.elapsed(), 1000);
    whenTold.set({});
}

TEST_F(MountedTransfers, TheNoticeOfALargeFileNamesItsFolder) {
    QFile large(put("up/large", {}));
    // The file gets 501 MiB without their being written.
    ASSERT_TRUE(large.resize(501 << 20));
    service.refuse("1909011500", {"/file/create"});
    std::mutex mutex;
    QStringList notice;
    whenTold.set([&](int event, void* payload) {
        std::lock_guard<std::mutex> lock(mutex);
        // The payload is a NotifyRecord only for this event, so the event is checked before the
        // cast.
        if (event != EventTransferNotice) return;
        const auto& record = *static_cast<NotifyRecord*>(payload);
        notice = QStringList{record.operation, record.path, record.head, record.body};
    });
    ASSERT_EQ(upload({large.fileName()}), 0);
    EXPECT_TRUE(eventually([&] {
        std::lock_guard<std::mutex> lock(mutex);
        return notice == QStringList{"OP_UPLOAD", path("up"), "large", "1909011500"};
    }));
    whenTold.set({});
}

// A command for many tasks releases the book's mutex in between. So a start can come in the middle of a pause.
TEST_F(MountedTransfers, AStartDuringThePauseOfALongListStartsAllOfIt) {
    // With this gate shut, no worker takes the tasks. They exist only in memory and have no local
    // files, so none of them may begin.
    tasks().book().shut(Gate::Loading);
    TaskBook::Tasks files;
    QVector<int> ids;
    for (int i = 1; i <= 12'000; i++) {
        const auto file = QSharedPointer<CloudFile>::create();
        file->setlsid(newTaskLsid());
        file->id = i;
        file->status = STATUS_UP_WAIT;
        files.append(file);
        ids.append(i);
    }
    tasks().book().load(files);
    const auto isHeld = [](const CloudFileBasePtr& file) { return file->status == STATUS_UP_PAUSE; };
    for (int i = 0; i < 3; i++) {
        // The pause runs in another thread. The test waits until the first file is held, or until
        // the pause has ended, and then gives the start. So the start usually comes when the pause
        // has reached a part of the list.
        const auto pause = std::async(std::launch::async, [&ids] { disk().pause(ids, 1, true); });
        while (!isHeld(files.first()) && pause.wait_for(std::chrono::seconds(0)) != std::future_status::ready) continue;
        disk().start(ids, 1, true);
        pause.wait();
        // The start was given later, so it decides for all files, also for those that the pause
        // reaches only afterwards.
        EXPECT_EQ(std::count_if(files.begin(), files.end(), isHeld), 0);
    }
    // The tasks leave the book before the gate opens. In the other order, workers could take them.
    tasks().book().remove(lsidsOf(files));
    tasks().book().open(Gate::Loading);
}

TEST_F(MountedTransfers, APauseAndAStartInOneBreathLeaveItRunning) {
    drive.put("big", QByteArray(8 << 20, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(download(CloudH5DownloadRequest::File, "big", "down"), 0);
    const auto task = all(Direction::Down).first();
    ASSERT_TRUE(eventually([&] { return task->currentSize > 0; }));
    const QVector<int> ids{task->id};
    // The commands come faster than a running download can react to them. The last one is a start,
    // so the download has to go on, and no earlier pause may take effect after it.
    for (int i = 0; i < 20; i++) {
        disk().pause(ids, 2, true);
        disk().start(ids, 2, true);
    }
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return task->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(QFileInfo(path("down/big")).size(), 8 << 20);
}

TEST_F(MountedTransfers, StoppingAllLeavesNothingBehind) {
    makeFolder(60);
    drive.put("big", QByteArray(8 << 20, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(download(CloudH5DownloadRequest::File, "big", "down"), 0);
    const auto task = all(Direction::Down).first();
    ASSERT_TRUE(eventually([&] { return task->currentSize > 0; }));
    ASSERT_EQ(upload({path("up/a")}), 0);
    disk().stopAll(1, {});
    disk().stopAll(2, {});
    service.clearFaults();
    EXPECT_TRUE(eventually([&] {
        // Both directions have to settle. Uploads that had finished before the stop may stay in
        // the book, which is why only their end is asked for, but the download has to go with its
        // partial file.
        return all(Direction::Down).isEmpty() && haveAllEnded() &&
               QDir(path("down")).entryList(QDir::Files | QDir::Hidden).isEmpty();
    }));
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().loadListData();
    for (const auto& row : CloudDiskDb::instance()->getMountDownUpTaskList(user()))
        EXPECT_EQ(row->status, STATUS_UP_FINISH) << row->getname().toStdString();  // it had finished before the stop
}

// After a logout, refreshAccountId() alone doesn't let transfers begin again. The request to open a document does.
TEST_F(MountedTransfers, ADocumentOpensAfterALoginThatOnlyTakesTheAccountOver) {
    drive.put("a.txt", "text");
    disk().setDefaultDownloadDir(path("down"));
    const QString account = disk().getCurrentAccount();
    EXPECT_EQ(disk().accountLoginOut(), 0);
    disk().refreshAccountId(account);
    CloudH5DownloadRequest asked = request(CloudH5DownloadRequest::File, "a.txt");
    // Marks the request as one to open the file and not just to download it. The test then waits
    // for the event that tells the host to open it.
    asked.openMode = 1;
    EXPECT_EQ(disk().openFile(user(), asked, true), 0);
    const auto isOpened = [this] {
        const auto events = told();
        return std::any_of(events.begin(), events.end(), [](const Told& one) { return one.event == EventOpenFile; });
    };
    EXPECT_TRUE(eventually(isOpened));
}

TEST_F(MountedTransfers, ARequestIsTakenAsAWholeWhenALogoutIsGivenUpInItsMiddle) {
    constexpr int Files = 1000;
    QVector<QString> paths;
    for (int i = 0; i < Files; i++) paths << put(QString("up/%1").arg(i), "text");
    const Sessions::Held busy = diskSessions().hold();  // the logout waits for this until a login makes it give up
    // Three threads take part: this one makes the request, the second logs out when more than ten
    // tasks exist, and the third waits until the logout has shut the gate and then reports a
    // login. So the logout begins and is given up while the request is still adding tasks.
    auto logout = std::async(std::launch::async, [] {
        eventually([] { return tasks().book().all().size() > 10; });
        return disk().accountLoginOut();
    });
    const auto host = std::async(std::launch::async, [] {
        eventually([] { return tasks().book().isShut(Gate::Loading); });
        disk().haveAccountLogin();
    });
    EXPECT_EQ(upload(paths), 0);
    EXPECT_EQ(logout.get(), -1);
    // All 1000 tasks have to be there, including those that were due while the gate was shut. The
    // return value 0 has promised this to the caller.
    EXPECT_EQ(tasks().book().all().size(), Files);
}

// After a failed logout, all transfers stand still. An upload has to go on if its file is requested again, or if the
// library tells a caller that the file is being uploaded.
TEST_F(MountedTransfers, WhatIsRequestedAgainGoesOnAfterALogoutThatWasGivenUp) {
    service.slow(2000);
    const QString mounted = put("mounted.txt", QByteArray(1 << 20, 'm')),
                  own = put("own.txt", QByteArray(1 << 20, 'o'));
    ASSERT_EQ(upload({mounted}), 0);
    ASSERT_EQ(uploadAll({own}), 0);
    const auto giveUpALogout = [] {
        // Declared before the logout and released after get(). So the logout can't succeed because
        // the session has ended, and the login is what makes it fail.
        const Sessions::Held busy = diskSessions().hold();
        auto logout = std::async(std::launch::async, [] { return disk().accountLoginOut(); });
        eventually([] { return tasks().book().isShut(Gate::Loading); });
        disk().haveAccountLogin();
        EXPECT_EQ(logout.get(), -1);
    };
    giveUpALogout();
    // The answer yes would be wrong if the upload stood still. So the question itself starts the
    // transfers of the drive concerned, which the check of the stop mark shows.
    EXPECT_TRUE(disk().hasUploadingTaskByDirectoryAndName(Root, "own.txt"));
    EXPECT_FALSE(TaskQueueManager::instance()->isClearUp());
    EXPECT_TRUE(disk().hasUploadingTaskByDirectoryAndName(Root, "mounted.txt"));
    EXPECT_FALSE(MountTaskQueueManager::instance()->isUploadStopped());
    // After a second failed logout, new requests for the same files take the place of the
    // questions. They have to continue the existing uploads, so each drive ends with exactly one
    // file.
    giveUpALogout();
    EXPECT_EQ(upload({mounted}), 0);
    EXPECT_EQ(uploadAll({own}), 0);
    service.clearFaults();
    service.dropConnections();
    EXPECT_TRUE(eventually([&] { return drive.tree().size() == 1 && service.tree().size() == 1; }));
}

// An office program saves a file again while it is being uploaded. The host only asks whether there is an upload. So
// the new content has to follow by itself.
TEST_F(MountedTransfers, WhatIsSavedAndRequestedWhileItIsUploadedFollows) {
    // Each case names the request before which the file is saved, the file, and the name under
    // which the saved content arrives. If the save comes only before the completion, the older
    // content is still completed as c.doc, and the new one follows as c(1).doc.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"/file/create", "a.doc", "a.doc"}, {"", "b.doc", "b.doc"}, {"/file/complete", "c.doc", "c(1).doc"}};
    for (const auto& [request, name, arrived] : cases) {
        SCOPED_TRACE(name);
        const QByteArray saved = QByteArray("saved ") + name;
        service.before({request}, [&, name = name] {
            // Saves the new content first and asks afterwards, as the host does. The answer has to
            // be yes, and from then on the library is responsible for the new content: no further
            // request comes from the test.
            put(name, saved);
            EXPECT_TRUE(disk().hasUploadingTaskByDirectoryAndName(Root, name, {}, MountedPds));
        });
        EXPECT_EQ(upload({put(name, QByteArray("older ") + name)}), 0);
        EXPECT_TRUE(eventually([&, arrived = arrived] { return drive.read(arrived) == saved; }));
        EXPECT_TRUE(eventually([] { return haveAllEnded(); }));
    }
}
