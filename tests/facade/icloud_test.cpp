// The classic façade (ICloud) as a host uses it, together with the façade of the disk.
#include "facade/icloud.h"

#include <sys/resource.h>

#include <QElapsedTimer>
#include <algorithm>
#include <fstream>
#include <future>
#include <optional>
#include <set>
#include <thread>

#include "account/mailaccount.h"
#include "base/limits.h"
#include "cache/cloudcache.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "cloud/src/facade/icloud/openrequest.h"
#include "disk/cloudmanager.h"
#include "facadetest.h"
#include "net/netclient.h"
#include "tests/base/dice.h"
#include "tests/platform/fulldisk.h"
#include "tests/platform/lockedfile.h"
#include "tests/platform/memorycard.h"

namespace {

// Many of these tests request a transfer, disturb it through `service`, and finally compare whole
// trees: service.tree() with the local folder "up", or the local folder "down" with one of these.
// So what is to be uploaded is put under up/, and a file that must not arrive anywhere is put
// outside it, where the comparison would reveal it.
class ClassicFacade : public FacadeTest {
protected:
    ClassicFacade() {
        MailAccount::remember(user(), Cloud::Account);
        ICloud::h5SetCurrentUserId(user());
        account = user();
        EXPECT_EQ(classic().onH5MailAccIdToCloudAccId(account), 0);
    }
    void TearDown() override {
        restart();
        ICloud::destroy();
        CloudDb::destroy();
        FacadeTest::TearDown();
    }

    static ICloud& classic() { return *ICloud::instance(); }
    static CloudCache& tree() { return *CloudCache::instance(); }
    // Only ends the façade, the tree and their caches. The database stays, and the next call of
    // classic() or tree() creates new objects from it. References and entries from before the
    // restart mustn't be used afterwards; ids can be, as they are those of the rows.
    static void restart() { endClassicTree(); }

    // Spreads the files over three subfolders. With 12 files, f0, f3, f6 and f9 go to up/a/0, and
    // f1 goes to up/a/1. Each file contains its own number, so a mix-up shows in the comparison of
    // the trees.
    void makeFolder(int files) {
        for (int i = 0; i < files; i++) put(QString("up/a/%1/f%2").arg(i % 3).arg(i), QByteArray::number(i));
    }
    // The scan of the folders belongs to the call, while the files are transferred by workers
    // afterwards. So 0 means that the request was taken over, not that anything has arrived.
    int upload(const QVector<QString>& paths) {
        return classic().h5UploadEx(Root, account, paths, PersonalSpace, 0, {}, {}, 0, "batch");
    }
    // A name that service.tree() doesn't have as a file is requested as a folder. The local name
    // is the last part of the path: "b/x" is requested as "x".
    CloudH5DownloadRequest request(const QString& there) {
        CloudH5DownloadRequest request;
        request.sid = service.drive().id(there);
        request.name = there.section('/', -1);
        request.size = service.read(there).size();
        const bool isFile = service.tree().count(there.toStdString());  // in tree(), folders end in a slash
        request.type = isFile ? CloudH5DownloadRequest::File : CloudH5DownloadRequest::Folder;
        return request;
    }
    int download(const QStringList& names) {
        QVector<CloudH5DownloadRequest> requests;
        for (const QString& name : names) requests << request(name);
        QDir().mkpath(path("down"));
        return classic().downloadEx(requests, account, path("down"));
    }
    // The folder inside the requested one fails, and is listed as failed.
    void failBelow(const std::function<int()>& request) {
        // The fault begins with the second request to /ICatalog and stays, so the requested folder
        // still gets through. It is cleared again here, so that a later start can succeed.
        service.refuse("9999", {"/ICatalog", {}, 2, Requests::Always});
        EXPECT_NE(request(), 0);
        service.clearFaults();
    }
    QVector<int> uploads() const { return tree().uploadList(account); }
    // Counts stopped uploads that still have to be cancelled at the service.
    int asideCount() const {
        const auto step = CloudDb::instance()->hold();
        return tree().setAsideOf(account).size();
    }
    // True when all transfers have ended and the service has each local file once.
    bool hasArrived() { return isIdle() && service.tree() == localTree(path("up")); }
    // Copies no list: the thread sanitizer would report that as a race.
    bool isIdle() const {
        // Without this lock, an entry that is just moving to another list might be in none.
        const auto step = CloudDb::instance()->hold();
        // An open scan may still add files, so empty lists alone don't prove that everything has
        // ended. An account without a list of uploads doesn't count as idle either.
        const auto uploadList = tree().getUploadListFolder(account);
        return tree().openScanNumber(account) == 0 && uploadList && uploadList->childrenSize() == 0 &&
               tree().downloadNumber(account) == 0;
    }

    int account = -1;
};

}  // namespace

TEST_F(ClassicFacade, AFolderIsUploadedAndComesBackThroughCutConnections) {
    makeFolder(12);
    put("up/a/large", QByteArray(3'000'000, 'x'));
    QDir().mkpath(path("up/a/empty"));
    // The large file has three times as many bytes as pass before a cut, so it can't arrive
    // without going on after one.
    service.cutAfter(1'000'000);
    ASSERT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(service.tree(), localTree(path("up")));
    // These are the 12 small files and the large one. The empty folder has no entry here, though
    // the comparison of the trees above requires it at the service.
    EXPECT_EQ(tree().finishList(account).size(), 13);

    service.cutAfter(1'000'000);
    ASSERT_EQ(download({"a"}), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(localTree(path("down")), localTree(path("up")));
}

// Some of the service's computers learn of new folders late, and refuse requests that name them.
TEST_F(ClassicFacade, NewFoldersAreCreatedOnceAndNeverComeBackEmpty) {
    makeFolder(6);
    // With a tenth of the usual pauses, the tries are spread over some time. Without any pause
    // they might be used up before the service agrees about its new folders.
    NetClient::setPausePercent(10);
    service.agreeLate(300);
    ASSERT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(service.tree(), localTree(path("up")));

    // Makes only "a" older, so the folders in it still count as new. The service now takes far
    // longer to agree than the test waits. The download has to report a failure then, as a folder
    // that seems empty may just not be known yet.
    service.drive().makeOlder("a", 3600);
    service.agreeLate(600'000);
    EXPECT_NE(download({"a"}), 0);
    service.clearFaults();
    // In startAll(), pauseAll() and stopAll(), the number 1 stands for the uploads and 2 for the
    // downloads.
    classic().startAll(2);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(localTree(path("down")), service.tree());
}

TEST_F(ClassicFacade, AFolderThatArrivesOnlyInPartIsReportedAsFailed) {
    for (const char* name : {"a/there", "a/b/missing"}) service.put(name, "text");
    service.fail(503, {"ICatalog", {}, 2, Requests::Always});
    EXPECT_NE(download({"a"}), 0);
    // The list must hold exactly one entry: the folder "b", paused and with an error. For an empty
    // list, value(0, -1) gives -1, and the check of the size comes before `left` is used.
    const auto standsAsFailed = [&] {
        const QVector<int> ids = tree().downloadList(account);
        const auto left = tree().at(ids.value(0, -1));
        return ids.size() == 1 && left->getname() == "b" && left->error != 0 && left->status == STATUS_DOWN_PAUSE;
    };
    EXPECT_TRUE(eventually(standsAsFailed));
    // Ends the façade while the service still fails, so the failed folder has to come back from
    // the database.
    restart();
    service.forgetRequests();
    // The start is repeated until the service is asked. Right after a restart the lists may not be
    // loaded yet, and a single early start might find nothing.
    const auto isAskedAgain = [&] { return classic().startAll(2), service.requests("/ICatalog") > 0; };
    EXPECT_TRUE(eventually(isAskedAgain));
    EXPECT_TRUE(eventually(standsAsFailed));
    service.clearFaults();
    classic().startAll(2);
    EXPECT_TRUE(eventually([&] { return isIdle() && localTree(path("down")) == service.tree(); }));

    // Begins anew with an empty target. The second of the two requests meets what the first has
    // left: the file "there", which has come or is on its way, and the failed "b". It must succeed
    // and mustn't create second copies, which the comparison of the trees would show.
    QDir(path("down")).removeRecursively();
    service.fail(503, {"ICatalog", {}, 2, Requests::Always});
    EXPECT_NE(download({"a"}), 0);
    service.clearFaults();
    EXPECT_EQ(download({"a"}), 0) << "what has come or is on its way is no failure";
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(localTree(path("down")), service.tree());
}

// If a disk isn't mounted, thousands of files can be missing. After other failures, a worker waits before the next file.
TEST_F(ClassicFacade, AFileDoesntWaitBecauseAnotherOneIsMissing) {
    constexpr int Files = 50;
    makeFolder(Files);
    // First lets all files fail for a reason other than a missing file. haveFailed() can then tell
    // this first failure from the second one, which has result::FileMissing.
    service.refuse("01000001", {"IUploadAndDownload", {}, 1, Requests::Always});
    ASSERT_EQ(upload({path("up/a")}), 0);
    // Also requires the number of entries to be right, as all_of() is true for an empty list. With
    // areMissing false, each error must be something other than FileMissing.
    const auto haveFailed = [&](bool areMissing) {
        const auto entries = tree().at(uploads());
        return entries.size() == Files && std::all_of(entries.begin(), entries.end(), [&](const auto& entry) {
                   return entry->error != 0 && (entry->error == result::FileMissing) == areMissing;
               });
    };
    ASSERT_TRUE(eventually([&] { return haveFailed(false); }));
    // A worker works out its pause after its file is shown as failed. With the percentage below it would be minutes.
    ASSERT_TRUE(TreeEntries::queueOf(Direction::Up)->waitUntilIdle(std::chrono::seconds(30)));
    QDir(path("up/a")).removeRecursively();
    // Makes pauses a hundred times as long as usual. If a worker paused after each of the 50
    // missing files, they wouldn't all have failed before eventually() gives up.
    NetClient::setPausePercent(10'000);
    classic().startAll(1);
    EXPECT_TRUE(eventually([&] { return haveFailed(true); }));
    NetClient::setPausePercent(0);
}

// Another client deletes a folder that is still to be downloaded, and the classic tree forgets it at the next listing.
// Then only the list of downloads can show that something is missing.
TEST_F(ClassicFacade, AFolderThatHasGoneBeforeItWasListedIsListedAsFailed) {
    // Deletes the folder at the service and then its node in the classic tree. The result is false
    // if the tree didn't know the folder or still has it, as the test would prove nothing then.
    const auto remove = [&](const QString& folder) {
        const int asked = tree().getVirtualListFolder(account)->id;
        const auto node = tree().atBySid(service.drive().id(folder), asked, true, CloudDb::sid, true);
        service.drive().remove(folder);
        if (node) tree().deleteDB(node->id, true, true, true);
        return node && !tree().at(node->id);
    };
    // at() is asked with -1 while the list is empty, so `left` has to be checked before it is
    // used.
    const auto standsAsFailed = [&] {
        const auto left = tree().at(tree().downloadList(account).value(0, -1));
        return left && left->getname() == "b" && left->error == task::UnknownToClassic &&
               left->status == STATUS_DOWN_PAUSE;
    };
    service.put("a/b/f", "text");
    service.fail(503, {"ICatalog", {}, 2, Requests::Always});
    EXPECT_NE(download({"a"}), 0);
    service.clearFaults();
    ASSERT_TRUE(remove("a/b"));
    classic().startAll(2);
    EXPECT_TRUE(eventually(standsAsFailed));
    EXPECT_FALSE(QFileInfo::exists(path("down/a/b")));
    // Removes the failed entry, so that the second part begins with an empty list.
    classic().stopAll(2, {});

    service.put("a/b/f", "text");
    std::atomic<int> left{-1};
    // The second listing is that of "b". The account logs out during it, so the folder has been
    // found but its content hasn't. `left` stays -1 until the logout has returned.
    service.before({"/ICatalog", {}, 2}, [&] { left = classic().accountLoginOut(); });
    EXPECT_NE(download({"a"}), 0);
    ASSERT_TRUE(eventually([&] { return left == 0; }));
    service.clearFaults();
    ASSERT_TRUE(remove("a/b"));
    // The first login finds the interrupted request. The second one comes after a restart, so the
    // failure must have been stored, too.
    for (int start = 0; start < 2; ++start) {
        classic().refreshAccount(Cloud::Account);
        EXPECT_TRUE(eventually(standsAsFailed)) << start;
        restart();
    }
}

TEST_F(ClassicFacade, AFolderThatContainsItselfEnds) {
    service.put("a/f", "text");
    const QByteArray content =
        "<result resultCode=\"0\"><getDiskResult><nodeCount>1</nodeCount><isCompleted>1"
        "</isCompleted><catalogList><catalogInfo><catalogID>" +
        service.drive().id("a").toUtf8() +
        "</catalogID><catalogName>a</catalogName><parentCatalogId>1</parentCatalogId>"
        "</catalogInfo></catalogList></getDiskResult></result>";
    // From now on each listing says that "a" contains a folder with the id of "a" itself. The scan
    // must notice this after a few requests and list the folder with task::TooDeep, instead of
    // going down without end.
    service.replaceAnswer(200, content, {"/ICatalog", {}, 1, Requests::Always});
    EXPECT_NE(download({"a"}), 0);
    EXPECT_LT(service.requests("/ICatalog"), 5);
    EXPECT_EQ(tree().at(tree().downloadList(account).value(0, -1))->error, task::TooDeep);
}

// If the service doesn't answer for one folder, the others fail at once. Otherwise the caller would wait for each.
TEST_F(ClassicFacade, AScanStopsAskingAServiceThatDoesntAnswer) {
    for (int i = 0; i < 20; ++i) service.put(QString("a/%1/f").arg(i), "text");
    // The first two listings are answered: that of "a" and that of one folder in it. About 19
    // folders are left. With fewer than 15 requests altogether, the scan can't have asked for each
    // of them.
    service.loseAnswer({"/ICatalog", {}, 3, Requests::Always});
    EXPECT_NE(download({"a"}), 0);
    EXPECT_LT(service.requests("/ICatalog"), 15);
    EXPECT_GE(tree().downloadNumber(account), 18) << "they stand as failed";
    service.clearFaults();
    classic().startAll(2);
    EXPECT_TRUE(eventually([&] { return isIdle() && localTree(path("down")) == service.tree(); }));
}

TEST_F(ClassicFacade, AnUploadStopsAskingAServiceThatDoesntAnswer) {
    constexpr int Folders = 20;
    QVector<QString> folders;
    for (int i = 0; i < Folders; ++i) {
        put(QString("up/%1/in/f").arg(i), "text");
        folders << path(QString("up/%1").arg(i));
    }
    // Here not even the first request is answered. There must be fewer requests than folders, yet
    // each of the 20 folders has to be in the list, so that the user can start it later.
    service.loseAnswer({"/ICatalog", {}, 1, Requests::Always});
    EXPECT_NE(upload(folders), 0);
    EXPECT_LT(service.requests("/ICatalog"), Folders);
    EXPECT_EQ(uploads().size(), Folders) << "they stand as failed";
    service.clearFaults();
    // A new request for one folder replaces its failed entry, which leaves 19 of the 20. The
    // others wait for startAll().
    EXPECT_EQ(upload({folders.first()}), 0);
    EXPECT_TRUE(eventually([&] { return uploads().size() == Folders - 1; })) << "what is asked for anew doesn't";
    classic().startAll(1);
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

// After a login, an interrupted request goes on by itself. If the service doesn't answer for one folder, the request
// still tries the others. Otherwise the user would have to start each of them.
TEST_F(ClassicFacade, WhatGoesOnByItselfGivesUpNoFolderForAnother) {
    constexpr int Folders = 20, Lost = 12;  // this many lost answers make only some folders fail
    for (int i = 0; i < Folders; ++i) {
        put(QString("up/a/%1/f").arg(i), "text");
        service.put(QString("there/%1/f").arg(i), "text");
    }
    for (const int list : {1, 2}) {
        SCOPED_TRACE(list);
        std::atomic<int> left{-1};
        // Interrupts the request at its third call of /ICatalog, so that most folders are still to
        // be scanned when the next login continues it.
        service.before({"/ICatalog", {}, 3}, [&] { left = classic().accountLoginOut(); });
        EXPECT_NE(list == 1 ? upload({path("up/a")}) : download({"there"}), 0);
        ASSERT_TRUE(eventually([&] { return left == 0; }));
        service.loseAnswer({"/ICatalog", {}, 1, Lost});
        classic().refreshAccount(Cloud::Account);
        // Waits until the continued search is over. Before that, the number of failed folders
        // could still grow.
        ASSERT_TRUE(eventually([&] { return ICloud::searchOf(account) == ICloud::Search::Over; }));
        int failed = 0;
        for (const auto& entry : tree().at(list == 1 ? uploads() : tree().downloadList(account)))
            failed += entry->error != 0;
        // Some folders must have failed, else the lost answers had no effect. A scan that gave up
        // at the first silence, as in the two tests above, would fail nearly all 20 instead of
        // fewer than 10.
        EXPECT_GT(failed, 0);
        EXPECT_LT(failed, Folders / 2);
        service.clearFaults();
        classic().startAll(list);
        EXPECT_TRUE(eventually([&] { return isIdle(); }));
    }
    EXPECT_EQ(localTree(path("down/there")), localTree(path("up/a")));
}

// The service doesn't answer when a folder is created or listed. Without the stop, the request would wait for minutes.
TEST_F(ClassicFacade, AStopEndsWhatNobodyAnswers) {
    service.put("there/f", "text");
    put("up/a/f", "text");
    for (const int list : {1, 2}) {
        SCOPED_TRACE(list);
        const auto ask = [&] { return list == 1 ? upload({path("up/a")}) : download({"there"}); };
        std::promise<void> hasReturned;
        // The hook stops the transfers and then holds back the answer for up to 25 seconds. The
        // request has to return within 20, so its end can't have come from the answer. The future
        // is shared because the hook is copied, which a plain future doesn't allow.
        service.before({"/ICatalog"}, [list, end = hasReturned.get_future().share()] {
            classic().stopAll(list, {});
            end.wait_for(std::chrono::seconds(25));
        });
        QElapsedTimer timer;
        timer.start();
        EXPECT_NE(ask(), 0);
        EXPECT_LT(timer.elapsed(), 20000);
        // Releases the hook, which may still be holding the service's thread.
        hasReturned.set_value();
        EXPECT_TRUE(eventually([&] { return isIdle(); }));
        // The stop applies to the former request only. A new one for the same folder must neither
        // fail nor be ended by it.
        EXPECT_EQ(ask(), 0) << "it is asked for anew";
        EXPECT_TRUE(eventually([&] { return isIdle(); }));
    }
    EXPECT_EQ(service.tree().count("a/f"), 1u);
    EXPECT_EQ(readFile(path("down/there/f")), "text");
}

TEST_F(ClassicFacade, AFullDiskIsSaidAndEverythingWorksWhenThereIsRoom) {
    makeFolder(30);
    for (int i = 0; i < 30; i++) service.put(QString("there/b/%1").arg(i), "text");
    MailAccount::remember(user() + 1, "13800005678");
    int other = user() + 1;
    {
        // The disk is full as long as this object lives. The requests can't store their entries
        // then, and have to say so with task::DiskFull rather than return 0.
        const FullDisk full;
        EXPECT_EQ(upload({path("up/a")}), task::DiskFull);
        EXPECT_EQ(download({"there"}), task::DiskFull);
        classic().refreshAccount("13800005678");
        EXPECT_NE(classic().onH5MailAccIdToCloudAccId(other), 0);
    }
    // The same call has failed above. Now that there is room, it must succeed, so the failure
    // mustn't have been kept for this account.
    EXPECT_EQ(classic().onH5MailAccIdToCloudAccId(other), 0) << "its lists had found no room";
    classic().refreshAccount(Cloud::Account);
    EXPECT_EQ(download({"there"}), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(localTree(path("down")), service.tree());
    // The trees are compared as a whole below, so what was only there for the download has to go.
    service.drive().remove("there");
    EXPECT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

TEST_F(ClassicFacade, WhatADiskThatFillsUpLeavesOutComesAfterTheNextLogin) {
    makeFolder(30);
    const auto hasFoundAll = [&] { return ICloud::searchOf(account) == ICloud::Search::Over; };
    ASSERT_TRUE(eventually(hasFoundAll)) << "this login would go on with the rest";
    // The object is created in the hook, in the middle of the scan, and ended by the test. An
    // optional allows both.
    std::optional<FullDisk> full;
    service.before({"/ICatalog", {}, 3}, [&] { full.emplace(); });
    EXPECT_NE(upload({path("up/a")}), 0);
    full.reset();
    // What the scan had found before the disk was full is uploaded as usual. Then the list is
    // empty although folders are left, and only searchOf() still tells that something is to come.
    EXPECT_TRUE(eventually([&] { return uploads().isEmpty(); }));
    EXPECT_EQ(ICloud::searchOf(account), ICloud::Search::WaitsForLogin);
    EXPECT_EQ(classic().accountLoginOut(), 0);
    classic().refreshAccount(Cloud::Account);
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
    EXPECT_TRUE(eventually(hasFoundAll));
}

// The user stops one file and pauses another while the scan of a long folder still adds files. Then they log out. The
// next login repeats the scan.
TEST_F(ClassicFacade, WhatIsStoppedOrPausedBeforeItsScanIsInterruptedStaysSo) {
    constexpr int Others = 1010;  // more than a scan adds at once
    for (int i = 0; i < Others; ++i) put(QString("up/a/f%1").arg(i), QByteArray::number(i));
    // film[2] is 'p' for one file and 's' for the other, so their contents differ. With equal
    // contents, the service might already have the second file as soon as it has the first.
    for (const char* film : {"a paused", "a stopped"}) put(QString("up/a/") + film, QByteArray(8'000'000, film[2]));
    // Searches the whole book and gives a null pointer while the file isn't in it yet.
    const auto named = [](const QString& name) {
        const auto all = tree().entries().book().all();
        return filtered(all, [&](const CloudFileBasePtr& task) { return task->getname() == name; }).value(0);
    };
    service.slow(1 << 20);
    NetClient::setPausePercent(3000);  // three seconds until the scan adds the rest
    // The request runs in another thread, as it returns only after its scan, and the user's
    // commands have to come before that.
    auto request = std::async(std::launch::async, [&] { return upload({path("up/a")}); });
    ASSERT_TRUE(eventually([&] { return named("a stopped") && named("a paused"); }));
    EXPECT_EQ(classic().stop(named("a stopped")->id), 0);
    EXPECT_EQ(classic().pause(named("a paused")->id), 0);
    // The logout interrupts the scan in its long pause, after it has added a first part of the
    // files. The pauses are switched off again only when the request has returned.
    EXPECT_EQ(classic().accountLoginOut(), 0);
    request.wait();
    NetClient::setPausePercent(0);
    service.clearFaults();
    classic().refreshAccount(Cloud::Account);
    EXPECT_TRUE(eventually([&] {
        const auto all = tree().entries().book().all();
        // At the end, only the paused film may be left. If the repeated scan had added the stopped
        // one again, or had started the paused one, an entry would be running, or the number of
        // files below would be wrong.
        const auto isHeld = [](const auto& task) { return task::state(task->status) == task::State::Held; };
        return ICloud::searchOf(account) == ICloud::Search::Over && std::all_of(all.begin(), all.end(), isHeld);
    }));
    EXPECT_EQ(service.tree().size(), Others + 1) << "the files and their folder";
    classic().startAll(1);
    // The stopped file is never uploaded, so it has to go locally before the trees can be equal.
    // The paused one arrives through startAll().
    EXPECT_TRUE(QFile::remove(path("up/a/a stopped")));
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

TEST_F(ClassicFacade, AnExchangedMemoryCardIsNotTakenForTheFirstOne) {
    const MemoryCard reader("7F36-734E");
    makeFolder(30);
    const FileTree first = localTree(path("up"));
    // Puts another card into the same reader: the folder "up" gets out of the way, the card's id
    // changes, and the other content takes the place of "up". The path stays the same, so only the
    // id can tell the cards apart.
    const auto exchange = [&](const QString& card, const QString& former, const QString& now) {
        ASSERT_TRUE(QDir().rename(path("up"), path(former)));
        reader.exchange(card);
        ASSERT_TRUE(QDir().rename(path(now), path("up")));
    };
    for (int i = 0; i < 30; i++) put(QString("second/a/%1/f%2").arg(i % 3).arg(i), "of the second card");
    // The exchange comes in the middle of the scan. The rest of the request must then wait instead
    // of reading from the second card.
    service.before({"/ICatalog", {}, 3}, [&] { exchange("0A11-22BB", "first", "second"); });
    EXPECT_NE(upload({path("up/a")}), 0);
    EXPECT_EQ(ICloud::searchOf(account), ICloud::Search::WaitsForLogin);
    // The first login finds the second card still in the reader, so the search has to go on
    // waiting. The second login comes after the first card is back, and finishes the search.
    for (const bool isFirstBack : {false, true}) {
        EXPECT_EQ(classic().accountLoginOut(), 0);
        if (isFirstBack) exchange("7F36-734E", "second", "first");
        classic().refreshAccount(Cloud::Account);
        const auto search = isFirstBack ? ICloud::Search::Over : ICloud::Search::WaitsForLogin;
        EXPECT_TRUE(eventually([&] { return ICloud::searchOf(account) == search; }));
    }
    classic().startAll(1);  // the files that the second card lacked
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    // The service must have exactly the first card's files. Those "of the second card" have the
    // same names, so only their content would reveal them.
    EXPECT_EQ(service.tree(), first);
}

TEST_F(ClassicFacade, ALinkOnAMemoryCardMayLeadToAnotherDisk) {
    const MemoryCard reader("7F36-734E");
    put("up/a/f", "text");
    put("elsewhere/in/g", "text");
    // The folder behind the link isn't below "up". It must be uploaded all the same, under the
    // name of the link.
    ASSERT_TRUE(QFile::link(path("elsewhere"), path("up/a/other disk")));
    EXPECT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(service.tree().count("a/other disk/in/g"), 1u);
}

TEST_F(ClassicFacade, AFolderThatHadFailedStaysInItsListUntilThereIsRoomForItsSearch) {
    put("up/a/b/f", "text");
    service.put("there/b/f", "text");
    failBelow([&] { return upload({path("up/a")}); });
    failBelow([&] { return download({"there"}); });
    // Both folders named "b" have to stay in their lists, and their error has to change to
    // task::DiskFull. Until the search finds room, their entries are the only trace of them.
    const auto standAsFailed = [&] {
        const auto entries = tree().at(uploads() + tree().downloadList(account));
        return entries.size() == 2 && std::all_of(entries.begin(), entries.end(),
                                                  [](const auto& entry) { return entry->error == task::DiskFull; });
    };
    {
        const FullDisk full;
        classic().startAll(1);
        classic().startAll(2);
        EXPECT_TRUE(eventually(standAsFailed));
    }
    classic().startAll(1);
    classic().startAll(2);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(service.read("a/b/f"), "text");
    EXPECT_TRUE(QFileInfo::exists(path("down/there/b/f")));
}

// The test locks the database, so that the folder's worker has to wait while the façade ends.
TEST_F(ClassicFacade, AFolderThatHadFailedAndIsStartedRightBeforeTheEndGoesOnAfterIt) {
    put("up/a/b/f", "text");
    failBelow([&] { return upload({path("up/a")}); });
    // The reference stays valid while ICloud::destroy() runs, as the book belongs to the tree,
    // which ends only in restart().
    TaskBook& book = tree().entries().book();
    std::thread end;
    {
        // While this lock is held, the order is certain: the worker has the folder but can't go
        // on, and destroy() has begun, as the shut gate shows. Only then may the worker continue.
        // The thread is needed because destroy() waits for workers, which wait for this lock.
        const auto step = CloudDb::instance()->hold();
        classic().startAll(1);
        ASSERT_TRUE(eventually([&] { return !book.inWork(Direction::Up).isEmpty(); }));
        end = std::thread([] { ICloud::destroy(); });
        EXPECT_TRUE(eventually([&] { return book.isShut(Gate::StopUploads); }));
    }
    end.join();
    restart();
    // Creates the next façade. Nothing else is called for the folder, so it has to go on by
    // itself.
    classic();
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

// The test locks the database, so that the folder's worker has to wait while the user pauses the folder.
TEST_F(ClassicFacade, AFolderThatHadFailedAndIsPausedRightAfterItsStartStaysInItsList) {
    put("up/a/b/f", "text");
    service.put("there/b/f", "text");
    failBelow([&] { return upload({path("up/a")}); });
    failBelow([&] { return download({"there"}); });
    const TaskBook& book = tree().entries().book();
    const QVector<int> all = uploads() + tree().downloadList(account);
    // A status of Running alone could mean that the folder still waits for a worker. hasRun()
    // shows that a worker already has it.
    const auto haveBegun = [&] {
        const auto entries = tree().at(all);
        return std::all_of(entries.begin(), entries.end(), [&](const auto& entry) {
            return task::state(entry->status) == task::State::Running && book.hasRun(entry->getlsid());
        });
    };
    {
        // The test's own calls can use the database under its lock, while the workers have to
        // wait. So the pause surely comes after the workers have begun and before they have
        // achieved anything.
        const auto step = CloudDb::instance()->hold();
        EXPECT_EQ(classic().start(all), 0);
        EXPECT_TRUE(eventually(haveBegun));
        EXPECT_EQ(classic().pause(all), 0);
    }
    for (const int id : all) EXPECT_TRUE(book.awaitRun(TreeEntries::key(id), std::chrono::minutes(1)));
    // The lists must have the same ids as before, so the folders were neither lost nor replaced by
    // new entries.
    EXPECT_EQ(uploads() + tree().downloadList(account), all);
    // The pause must not leave a scan open, else isIdle() could never become true.
    EXPECT_TRUE(eventually([&] { return tree().openScanNumber(account) == 0; }));
    EXPECT_EQ(classic().start(all), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(service.read("a/b/f"), "text");
    EXPECT_TRUE(QFileInfo::exists(path("down/there/b/f")));
}

// A request stores a row for each folder that it still has to scan. If a full disk rolls this back, the next request's
// row gets the same id. The first request mustn't delete that row.
TEST_F(ClassicFacade, ARequestTakesAwayNoNoteOfAnotherOne) {
    const int node = tree().getVirtualListFolder(account)->id;
    OpenRequest one(Direction::Up), other(Direction::Up);
    OpenRequest::Scans lost{{node, path("lost"), {}, {}}}, noted{{node, path("noted"), {}, {}}}, nothing;
    {
        // The transaction is never committed, so the end of this block rolls it back. The row of
        // `lost` is gone then, but `one` still knows its id.
        DbTransaction undone(*CloudDb::instance());
        one.goOn({}, lost);
    }
    other.goOn({}, noted);
    // This is the condition of the test: the second row has got the id of the first. If the ids
    // differed, the check below would pass without proving anything.
    ASSERT_EQ(lost[0].id, noted[0].id);
    // Tells the first request that its scan has ended and has found nothing more. The row with
    // this id now belongs to the other request, which must still have its one scan.
    one.goOn(lost[0], nothing);
    EXPECT_EQ(other.left().size(), 1);
}

TEST_F(ClassicFacade, WhatFoundNoRoomIsWrittenWithoutTheHostsDoing) {
    const auto node = tree().makeUploadNode(tree().find(account, -1, false), put("up/a", "text"), {});
    ASSERT_EQ(tree().addUploadNode({node}), 0);
    {
        const FullDisk full;
        // The pause counts in memory, but there is no room to write its row.
        classic().pause(QVector<int>{node->id});
    }
    // The test only reads the row from here on. No further command is given, so the library has to
    // repeat the write by itself.
    EXPECT_TRUE(
        eventually([&] { return CloudDb::instance()->fetchField(node->id, CloudDb::status) == STATUS_UP_PAUSE; }));
}

TEST_F(ClassicFacade, APauseWorksAtOnceAndAStartRightAfterItGoesOn) {
    makeFolder(30);
    const QString large = put("up/large", QByteArray(8'000'000, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(upload({path("up/a"), large}), 0);
    // The large file was requested last, so it is at the end of the list. It is the one that is
    // surely still running when the pause comes.
    const auto task = tree().at(uploads().last());
    ASSERT_TRUE(eventually([&] { return task->currentSize > 0; }));
    EXPECT_EQ(classic().pauseAll(1), 0);
    const auto ids = uploads();
    // There is no eventually() here: when pauseAll() returns, each entry must already show the
    // pause.
    for (const int id : ids) EXPECT_EQ(tree().at(id)->status, STATUS_UP_PAUSE);
    // The last command for the large file is always a pause, while that for the others is a start
    // followed by none, except that `ids` contains the large one as well. So only the large file
    // may stay. The workers of earlier rounds may still be ending, and must not undo a later
    // command.
    for (int i = 0; i < 20; ++i) {
        classic().startAll(1);
        classic().pause(ids);
        classic().start(ids);
        classic().pause(task->id);
    }
    EXPECT_TRUE(eventually([&] { return uploads() == QVector<int>{task->id}; })) << "the others go on";
    EXPECT_EQ(task->status, STATUS_UP_PAUSE);
    service.clearFaults();
    EXPECT_EQ(classic().start(task->id), 0);
    // start() returns 0 when it has started a held transfer. The second call finds nothing held,
    // and says so with 1.
    EXPECT_EQ(classic().start(task->id), 1) << "it isn't held any more";
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

TEST_F(ClassicFacade, AStartDuringThePauseOfALongListStartsAllOfIt) {
    TaskBook& book = tree().entries().book();
    QVector<CloudFileBasePtr> files;
    for (int i = 0; i < 2000; i++)
        files << tree().makeUploadNode(tree().getCloudFolderBySid(Root)->id, put(QString("up/%1").arg(i), "x"), {});
    ASSERT_EQ(tree().addUploadNode(files), 0);
    // With this gate shut, no worker begins a file. So only pauseAll() and startAll() change the
    // states that the test counts.
    book.shut(Gate::StopUploads);
    const auto isHeld = [](const CloudFileBasePtr& file) { return file->status == STATUS_UP_PAUSE; };
    for (int i = 0; i < 5; i++) {
        const auto pause = std::async(std::launch::async, [] { classic().pauseAll(1); });
        // Waits until the pause has reached at least one file. The start then comes in the middle
        // of the list, or shortly after its end.
        ASSERT_TRUE(eventually([&] { return std::any_of(files.begin(), files.end(), isHeld); }));
        classic().startAll(1);
        pause.wait();
        // The start was the later command, so it has to win for each file, even for those that the
        // pause hadn't reached yet.
        EXPECT_EQ(std::count_if(files.begin(), files.end(), isHeld), 0);
    }
    // Empties the list before the gate opens, else the 2000 files would now be uploaded.
    classic().stopAll(1, {});
    book.open(Gate::StopUploads);
}

TEST_F(ClassicFacade, AHookThatIsToldOfAFolderMayWaitForTheEndOfItsTask) {
    const auto root = tree().getCloudFolderBySid(Root);
    ASSERT_TRUE(root);
    QDir().mkpath(path("up/empty"));
    const auto folder = tree().makeUploadNode(root->id, path("up/empty"), {});
    ASSERT_TRUE(folder);
    std::atomic<int> heard{0}, inVain{0};
    HostHooks hooks;
    hooks.resetListUI = [&](int, int) {
        const TaskBook& book = tree().entries().book();
        const auto hasRun = [&] { return book.hasRun(folder->getlsid()); };
        heard++;
        // Counts calls on the thread that has the folder's run. There, a host would wait in vain for the run's end.
        // awaitRuns() ignores its own thread's runs, so only there it returns true before the run has ended.
        inVain += hasRun() && book.awaitRuns(Direction::Up, {}) && hasRun();
    };
    installHostHooks(hooks);
    ASSERT_EQ(tree().addUploadNode({folder}), 0);
    // addUploadNode() has only put the folder in the list. This call lets a worker take it.
    tree().entries().book().queueWhenReady({folder->getlsid()});
    EXPECT_TRUE(eventually([&] { return isIdle() && heard > 0; }));
    EXPECT_TRUE(service.tree().count("empty/"));
    EXPECT_EQ(inVain, 0);
    // The hook uses variables of this test. This call waits until no thread is in it any more.
    installHostHooks({});
}

TEST_F(ClassicFacade, TransfersGoOnWhileTheHostTakesItsTime) {
    QVector<QString> paths;
    for (int i = 0; i < 1000; i++) paths << put(QString("up/f%1").arg(i), QByteArray::number(i));
    std::promise<void> hostGoesOn;
    HostHooks hooks;
    // Each thread that calls the hook gets stuck in it, except the test's own. If that one waited
    // too, it could never reach the line that releases the others.
    hooks.resetListUI = [goesOn = hostGoesOn.get_future().share(), self = std::this_thread::get_id()](int, int) {
        if (std::this_thread::get_id() != self) goesOn.wait();
    };
    installHostHooks(hooks);
    EXPECT_EQ(upload(paths), 0);
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
    EXPECT_EQ(download({"f1"}), 0);
    EXPECT_TRUE(eventually([&] { return QFile::exists(path("down/f1")); }));
    // Has to come before the hooks are exchanged, as installHostHooks() waits until no thread is
    // in the old hook.
    hostGoesOn.set_value();
    installHostHooks({});
}

TEST_F(ClassicFacade, AStopOfEverythingAlsoEndsAScan) {
    for (int i = 0; i < 40; i++) put(QString("up/a/%1/f").arg(i), "x");
    std::atomic<int> begun{0};
    // stopAll() returns 0 on success, so `begun` becomes 1. The added one tells this from the 0 at
    // the start, which means that the hook hasn't run.
    service.before({"/ICatalog", {}, 10}, [&] { begun = classic().stopAll(1, {}) + 1; });
    EXPECT_NE(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return begun == 1; }));
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    // A whole upload would give 81 entries: "a", 40 folders and 40 files. Fewer than 40 show that
    // the scan itself has ended, not just the transfers known at the time of the stop.
    EXPECT_LT(service.tree().size(), 40u);
    EXPECT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

// The local disk is full when the user stops a download. The next login mustn't continue it.
TEST_F(ClassicFacade, WhatIsStoppedDuringAScanOnAFullDiskStaysSo) {
    for (int i = 0; i < 40; i++) service.put(QString("there/%1/f").arg(i), "x");
    service.before({"/ICatalog", {}, 10}, [&] {
        // The disk is full only during the stop. So the stop can't be stored as usual, although
        // the rows of the request are already in the database. Even so, the login below may not
        // take them up again.
        const FullDisk full;
        classic().stopAll(2, {});
    });
    EXPECT_NE(download({"there"}), 0);
    EXPECT_EQ(classic().accountLoginOut(), 0);
    classic().refreshAccount(Cloud::Account);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_LT(localTree(path("down")).size(), 40u) << "of 81";
}

TEST_F(ClassicFacade, NoTransferOfAnAccountThatLeavesDuringAScanComesBack) {
    makeFolder(30);
    service.put("there/f", QByteArray(100, 'x'));
    service.put("there/b/f", QByteArray(100, 'x'));
    const struct {
        const char* request;
        std::function<int()> scan;
    } cases[] = {{"/ICatalog", [&] { return upload({path("up/a")}); }},
                 {"/ICatalog", [&] { return download({"there"}); }}};
    for (const auto& test : cases) {
        service.slow(1);  // so that some files still wait at the logout
        std::atomic<int> left{-1};
        // The account leaves during the second listing. What the scan finds after that belongs to
        // nobody who is logged in, and must not be added to the book.
        service.before({test.request, {}, 2}, [&] { left = classic().accountLoginOut(); });
        EXPECT_NE(test.scan(), 0);
        EXPECT_TRUE(eventually([&] { return left == 0; })) << "a scan doesn't wait for it";
        EXPECT_TRUE(tree().entries().book().all().isEmpty());
        service.clearFaults();
        classic().refreshAccount(Cloud::Account);
        // Both lists are started in each try, as the scan that continues after the login may add
        // entries at any time.
        EXPECT_TRUE(eventually([&] { return classic().startAll(1), classic().startAll(2), isIdle(); }));
    }
}

TEST_F(ClassicFacade, TransfersGoOnAfterALogoutAndARestart) {
    ICloud::m_h5currentUserId = -1;  // the host has no pages
    makeFolder(60);
    put("up/a/large", QByteArray(6'000'000, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(upload({path("up/a")}), 0);
    ASSERT_TRUE(eventually([&] { return service.tree().size() > 10; }));
    // Keeps the ids, as the logout takes the entries out of the book. Their rows can then still be
    // asked for the state in which they were left.
    const QVector<int> before = uploads();
    EXPECT_EQ(classic().accountLoginOut(), 0);
    EXPECT_TRUE(tree().entries().book().all().isEmpty());
    QVector<int> held;
    for (const int id : before)
        if (CloudDb::instance()->fetchField(id, CloudDb::status) == STATUS_UP_PAUSE) held << id;
    EXPECT_FALSE(held.isEmpty()) << "what was running waits for a person";
    classic().refreshAccount(Cloud::Account);
    // What had only been waiting at the logout is uploaded after the login, and just the paused
    // ones stay until startAll().
    EXPECT_TRUE(eventually([&] { return uploads() == held; })) << "all else goes on by itself";
    classic().startAll(1);
    // Makes sure that the restart interrupts an upload that a worker really has.
    ASSERT_TRUE(eventually([&] { return !tree().entries().book().inWork(Direction::Up).isEmpty(); }));
    restart();
    service.clearFaults();
    EXPECT_EQ(classic().getCurrentAccount(), Cloud::Account);
    // Unlike after the logout, nobody starts anything here. After a mere restart, even what was
    // running goes on by itself.
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));

    service.slow(1 << 20);
    ASSERT_EQ(download({"a"}), 0);
    ASSERT_TRUE(eventually([&] { return localTree(path("down")).size() > 10; }));
    restart();
    service.clearFaults();
    classic().startAll(2);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(localTree(path("down")), localTree(path("up")));
}

// The library can't log in again by itself. The user's next login starts what has failed for this reason, but neither
// paused files nor those that have failed because they changed.
TEST_F(ClassicFacade, APasswordThatWasChangedElsewhereFailsNothingForGood) {
    // Tells the two kinds of held entries apart: with hasFailed true there must be an error, with
    // false there must be none.
    const auto isHeld = [](int id, bool hasFailed) {
        const auto entry = tree().at(id);
        return entry && task::state(entry->status) == task::State::Held && (entry->error != 0) == hasFailed;
    };
    // The same account, but typed with a country code and a space. The login has to find the
    // transfers of the account under this spelling, too.
    const QString typed = QString("+86 ") + Cloud::Account;
    // `before` is how the user leaves, if at all, and `after` is the call by which the host brings
    // the login to the classic façade.
    const struct {
        QString login;
        std::function<void()> before, after;
    } cases[] = {{"of whoever is here", [] {}, [&] { classic().refreshAccount(typed); }},
                 {"after a logout", [] { EXPECT_EQ(classic().accountLoginOut(), 0); }, [] { disk().loadListData(); }},
                 {"after a restart", [] { restart(); }, [] { classic().refreshAccount(Cloud::Account); }}};
    for (const auto& [login, before, after] : cases) {
        SCOPED_TRACE(qPrintable(login));
        for (const char* name : {"/folder/f", "/f"}) {
            put("up/" + login + name, "text");
            service.put("there/" + login + name, "text");
        }
        // The pause comes just before the first request for the upload, so the file stays in the
        // list without an error.
        service.before({"/IUploadAndDownload"}, [&] { classic().pause(uploads()); });
        // New content in each round, else the service would have it already.
        ASSERT_EQ(upload({put("paused", login.toUtf8())}), 0);
        const int paused = uploads().value(0);
        ASSERT_TRUE(eventually([&] { return isHeld(paused, false); }));
        const int drive = tree().find(account, -1, false);
        const auto changed = tree().makeUploadNode(drive, put("changed", "text"), {}, task::FileChanged);
        ASSERT_EQ(tree().addUploadNode({changed}), 0);
        const int failed = changed->id;

        const QStringList asked{"there/" + login + "/folder", "there/" + login + "/f"};
        // The service now has another password, and the present login ends. So the requests below
        // fail, and the library can't log in with the old password.
        service.addAccount(Cloud::Account, "another password");
        service.endLogins();
        upload({path("up/" + login + "/folder"), path("up/" + login + "/f")});
        download(asked);
        ASSERT_TRUE(eventually([&] {
            const QVector<int> ids = uploads() + tree().downloadList(account);
            const auto isAsItShould = [&](int id) { return isHeld(id, id != paused); };
            // Six entries are left: the paused file, the changed one, two uploads and two
            // downloads. Only the paused one may be without an error.
            return ids.size() == 6 && std::all_of(ids.begin(), ids.end(), isAsItShould);
        }));

        before();
        service.addAccount(Cloud::Account, Cloud::Password);
        logIn(typed);
        after();
        // The uploads and downloads that failed for want of a login have gone through. The two
        // others are still there in their old order.
        EXPECT_TRUE(eventually([&] {
            return !tree().openScanNumber(account) && uploads() == QVector<int>{paused, failed} &&
                   !tree().downloadNumber(account);
        }));
        EXPECT_TRUE(isHeld(paused, false));
        EXPECT_TRUE(isHeld(failed, true));
        for (const char* name : {"/folder/f", "/f"}) {
            EXPECT_EQ(service.read(name + 1), "text");
            EXPECT_EQ(readFile(path("down") + name), "text");
        }
        // Clears both lists and both drives for the next round, which uses the names "folder" and
        // "f" again.
        EXPECT_EQ(classic().stop(QVector<int>{paused, failed}), 0);
        EXPECT_TRUE(eventually([&] { return asideCount() == 0; }));
        for (const char* name : {"folder", "f"}) service.drive().remove(name);
        QDir(path("down")).removeRecursively();
    }
}

TEST_F(ClassicFacade, ALogoutPausesNoTransferOfAnotherAccount) {
    constexpr char Other[] = "13900005678";
    service.addAccount(Other, Cloud::Password);
    service.slow(1000);
    ASSERT_EQ(upload({put("up/a", QByteArray(100'000, 'x'))}), 0);
    const auto inWork = [] { return tree().entries().book().inWork(Direction::Up).size(); };
    ASSERT_TRUE(eventually([&] { return inWork() == 1; }));
    // The other account logs in without a logout of the first one. So both are known, and the
    // upload that is running belongs to the one that isn't current.
    logIn(Other);
    classic().refreshAccount(Other);
    ASSERT_EQ(inWork(), 1) << "the first account's upload goes on";
    // This logout is for the other account. A pause of the first account's upload would keep it in
    // the list, and hasArrived() would never become true.
    EXPECT_EQ(classic().accountLoginOut(), 0);
    service.clearFaults();
    logIn();
    classic().refreshAccount(Cloud::Account);
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

// A login comes while the logout still waits for a transfer. Then the logout gives up.
TEST_F(ClassicFacade, ALogoutThatALoginHasPassedLosesNothing) {
    // Both ways in which a host announces a login are tried, in turns.
    const std::function<void()> logins[] = {[] { classic().refreshAccount(Cloud::Account); },
                                            [] { classic().haveAccountLogin(); }};
    for (int i = 0; i < 6; ++i) {
        SCOPED_TRACE(i);
        for (int file = 0; file < 10; ++file)
            put(QString("up/%1/%2/f").arg(i).arg(file), QByteArray(40000, char('a' + i)));
        service.slow(20'000);
        auto request = std::async(std::launch::async, [&] { return upload({path("up/" + QString::number(i))}); });
        ASSERT_TRUE(eventually([&] { return uploads().size() > i; }));
        // This file is outside "up" and is never to arrive. It only serves as an entry whose run
        // the test can hold.
        const auto stuck = tree().makeUploadNode(tree().at(uploads().last())->realDownloadId, put("stuck", "text"), {});
        ASSERT_EQ(tree().addUploadNode({stuck}), 0);
        // The test takes the run as a worker would. A logout waits for the runs of its account, so
        // it can't end before run.reset().
        TaskRunPtr run = TaskRun::take(tree().entries(), TreeEntries::key(stuck->id));
        ASSERT_TRUE(run);
        auto logout = std::async(std::launch::async, [] { return classic().accountLoginOut(); });
        // The logout revokes the runs before it waits for them, so from here on it is surely under
        // way. The login follows after 0 to 100 milliseconds, in steps of 20.
        ASSERT_TRUE(eventually([&] { return run->isRevoked(); }));
        logout.wait_for(std::chrono::milliseconds(20 * i));
        logins[i % 2]();
        // With -1 the logout says that it has given up, because a newer login has come.
        EXPECT_EQ(logout.get(), -1);
        // The entry is removed before its run is released, so that nothing uploads it.
        tree().delUploadList(stuck->id);
        run.reset();
        service.clearFaults();
        EXPECT_EQ(request.get(), 0);
        ASSERT_TRUE(eventually([&] { return classic().startAll(1), hasArrived(); }));
    }
}

TEST_F(ClassicFacade, ALoginFindsItsTransfersHoweverFarTheLogoutBeforeItHasCome) {
    // Pauses the only upload before its first request. It stays in the list through all rounds,
    // and a wrong number of entries can only come from the logins and logouts.
    service.before({"/IUploadAndDownload"}, [&] { classic().pause(uploads()); });
    ASSERT_EQ(upload({put("up/f", "text")}), 0);
    ASSERT_TRUE(eventually([&] { return tree().at(uploads().value(0))->status == STATUS_UP_PAUSE; }));
    for (int i = 0; i < 40; ++i) {
        classic().haveAccountLogin();
        const auto logout = std::async(std::launch::async, [] { classic().accountLoginOut(); });
        while (ICloud::m_isHaveNewAccountLogin) std::this_thread::yield();  // until the logout has begun
        // The login comes between 0 and 1950 microseconds after the logout has begun, each round
        // 50 later than the one before. So it meets the logout at many different points.
        std::this_thread::sleep_for(std::chrono::microseconds(50 * i));
        classic().refreshAccount(Cloud::Account);
        logout.wait();
        // With 0 entries the login would have lost the transfer, and with 2 it would have loaded
        // it twice.
        ASSERT_EQ(tree().entries().book().all().size(), 1) << i;
    }
    classic().startAll(1);
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

// A new façade loads the lists in a thread of its own. To a logout, this must not look like a newer login.
TEST_F(ClassicFacade, ALogoutSucceedsHoweverSoonAfterTheStart) {
    // The login is called right after a new façade is created, and the logout right after this,
    // while the thread that loads the lists may be at any point. The many rounds make it likely
    // that several such points are met.
    for (int i = 0; i < 200; ++i) {
        ICloud::destroy();
        classic().refreshAccount(Cloud::Account);
        ASSERT_EQ(classic().accountLoginOut(), 0) << i;
        ASSERT_TRUE(tree().entries().book().all().isEmpty()) << i;
    }
}

// After destroy(), the host may destroy objects that the workers use. So all workers must have ended by then, even if
// the service doesn't answer.
TEST_F(ClassicFacade, NoWorkerThatHearsNothingOutlivesTheFacade) {
    std::atomic<bool> isAsked{false};
    std::promise<void> hasEnded;
    // Keeps the worker's request unanswered until the façade has ended, or for a minute at most.
    // So destroy() can't rely on the answer.
    service.before({"/IUploadAndDownload"}, [&isAsked, end = hasEnded.get_future().share()] {
        isAsked = true;
        end.wait_for(std::chrono::seconds(60));
    });
    ASSERT_EQ(upload({put("up/a", "text")}), 0);
    ASSERT_TRUE(eventually([&] { return isAsked.load(); }));
    ICloud::destroy();
    // With no time to wait, awaitRuns() only tells whether uploads are still running. None may be,
    // although the service still holds the request.
    EXPECT_TRUE(tree().entries().book().awaitRuns(Direction::Up, {}));
    hasEnded.set_value();
    EXPECT_EQ(classic().getCurrentAccount(), Cloud::Account);  // creates the next façade, which goes on with the upload
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

// Without a free file descriptor, the façade's workers can't begin. destroy() mustn't wait for them.
TEST_F(ClassicFacade, EndsAtOnceWhileTheProcessHasNoFreeFile) {
    ICloud::destroy();
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    // Sets the limit for new descriptors to 0. Those that are already open stay usable.
    const rlimit none{0, limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    classic();
    QElapsedTimer timer;
    timer.start();
    ICloud::destroy();
    // The time is taken before the limit is restored, and the check comes after that, as its
    // message and all later work may need to open files.
    const qint64 elapsed = timer.elapsed();
    setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_LT(elapsed, 10'000);
}

// While the façade ends, a hook of the host may already ask for a new one.
TEST_F(ClassicFacade, AFacadeThatIsRequestedWhileTheOldOneEndsWorks) {
    // The delayed answer keeps a worker busy, so that the façade takes some time to end.
    service.delay(2000, {"/IUploadAndDownload"});
    ASSERT_EQ(upload({put("up/a", "text")}), 0);
    ASSERT_TRUE(eventually([&] { return tree().entries().book().inWork(Direction::Up).size() == 1; }));
    std::thread asks([] {
        // Creates the new façade at the first moment at which the old one is no longer announced,
        // even if its end is still in progress in the other thread.
        EXPECT_TRUE(eventually([] { return !ICloud::isInstanceExist(); }));
        classic();
    });
    ICloud::destroy();
    asks.join();
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

// The process was killed when the row had the file's final path, but didn't say yet that the file has arrived.
TEST_F(ClassicFacade, AStopLeavesNothingOfAFileThatHadJustArrivedWhenTheProcessWasKilled) {
    service.put("a", QByteArray(8'000'000, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(download({"a"}), 0);
    const int id = tree().downloadList(account).value(0);
    const auto task = tree().at(id);
    ASSERT_TRUE(task);
    // While the download runs, the entry has the path of its partial file. The test changes the
    // path below, so it is kept here.
    const QString partial = task->getlocalPath();
    const auto pauseInTheMiddle = [&] {
        EXPECT_TRUE(eventually([&] { return QFile::exists(partial); }));
        EXPECT_EQ(classic().pause(id), 0);
        // Waits until the worker has let go of the file. Before that, it could still write what
        // the test is about to change.
        EXPECT_TRUE(eventually([&] { return !tree().entries().book().hasRun(TreeEntries::key(id)); }));
    };
    pauseInTheMiddle();
    ASSERT_TRUE(QFile::remove(partial));
    // Makes by hand what the kill would have left: the partial file is gone, and the row already
    // has the final path, but the status says that the download isn't finished.
    ASSERT_EQ(tree().modify(id, CloudDb::localPath, path("down/a"), true, true, true), 0);
    EXPECT_EQ(classic().start(id), 0);
    pauseInTheMiddle();
    // The second run has begun a new partial file at the same path. The stop must remove it and
    // leave the folder empty.
    EXPECT_EQ(classic().stop(id), 0);
    EXPECT_TRUE(localTree(path("down")).empty());
}

// The first user leaves unfinished uploads, and a file from the command line that has no target folder yet. The next
// user's drive must get neither.
TEST_F(ClassicFacade, TheNextAccountGetsNothingOfTheFormer) {
    constexpr char Other[] = "13900005678";
    const int first = user(), second = first + 1;
    service.addAccount(Other, Cloud::Password);
    // Logs out one account and logs in the other, and tells the classic façade which account the
    // page's user id means. `account` changes as well, since isIdle() and other helpers use it.
    const auto change = [&](const char* name, int id) {
        EXPECT_EQ(classic().accountLoginOut(), 0);
        AccountLogin::AccountData record;
        AccountLogin::LoginResult result;
        record.password = Cloud::Password;
        EXPECT_TRUE(AccountInterface::loginAccount(name, result, record, "ServiceTest", true));
        MailAccount::remember(id, name);
        ICloud::h5SetCurrentUserId(id);
        classic().refreshAccount(name);
        account = id;
        EXPECT_EQ(classic().onH5MailAccIdToCloudAccId(account), 0);
    };
    const auto finish = [&] { return eventually([&] { return classic().startAll(1), isIdle(); }); };
    makeFolder(30);
    service.slow(1);
    ASSERT_EQ(upload({path("up/a")}), 0);
    ICloud::m_h5currentDirId.clear();
    // This file is outside both "up" and "other". If it reached either drive, one of the
    // comparisons below would fail. Even the first user's drive doesn't get it after their return.
    EXPECT_EQ(classic().commandLineUpload({put("waiting", "of the first")}, 0), 0);

    change(Other, second);
    service.clearFaults();
    service.drive(Other).put("shown/f", "text");
    EXPECT_EQ(classic().setH5currentDirId(second, service.drive(Other).id("shown"), 0), 0);
    put("other/shown/f", "text");
    put("other/shown/g", "text");
    EXPECT_EQ(classic().commandLineUpload({path("other/shown/g")}, 0), 0);
    EXPECT_TRUE(finish());
    EXPECT_EQ(service.drive(Other).tree(), localTree(path("other")));

    change(Cloud::Account, first);
    // No page has shown a folder to this account since its return, so the file waits until the
    // next line names the target.
    EXPECT_EQ(classic().commandLineUpload({put("up/late", "text")}, 0), 0);
    EXPECT_EQ(classic().setH5currentDirId(first, Root, 0), 0);
    EXPECT_TRUE(finish());
    EXPECT_EQ(service.tree(), localTree(path("up")));
    EXPECT_EQ(service.drive(Other).tree(), localTree(path("other")));
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

TEST_F(ClassicFacade, AFileThatIsSavedBeforeADownloadGoesOnStaysThere) {
    service.put("there/b/f", "of the service");
    put("down/there/b/f", "older");
    std::atomic<int> left{-1};
    service.before({"/ICatalog", {}, 2}, [&] { left = classic().accountLoginOut(); });
    EXPECT_NE(download({"there"}), 0);
    EXPECT_TRUE(eventually([&] { return left == 0; }));
    // The file is saved anew between the request and its continuation, while nobody is logged in.
    // The download can't take it for the file that it was asked to replace, so its own comes as "f
    // (1)".
    put("down/there/b/f", "saved since");
    classic().refreshAccount(Cloud::Account);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(readFile(path("down/there/b/f")), "saved since");
    EXPECT_EQ(readFile(path("down/there/b/f (1)")), "of the service");
}

TEST_F(ClassicFacade, NothingGoesIntoALocalFolderOfAnotherUser) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can give files away";
    service.put("there/b/f", "text");
    ASSERT_TRUE(QDir().mkpath(path("down/there")));
    // A group of -1 leaves the group unchanged. The user id just has to differ from that of the
    // test, which runs as root here.
    ASSERT_EQ(chown(path("down/there").toLocal8Bit(), 12345, gid_t(-1)), 0);
    EXPECT_EQ(download({"there"}), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(readFile(path("down/there (1)/b/f")), "text");
    EXPECT_TRUE(QDir(path("down/there")).isEmpty());
}

// After a login, two interrupted requests go on one after the other. During the first, another user logs in. Then both
// requests have to wait until the first user is back.
TEST_F(ClassicFacade, WhatIsLeftToLookIntoWaitsForItsOwnAccount) {
    constexpr char Other[] = "13900005678";
    const int first = account;
    service.addAccount(Other, Cloud::Password);
    put("up/a/f", "text");
    put("up/b/f", "text");
    put("other/f", "text");
    // Makes the second request inside the first one. The call of /ICatalog after that logs the
    // account out, so both requests are interrupted and noted for later.
    service.before({"/ICatalog", {}, 1}, [&] { EXPECT_NE(upload({path("up/b")}), 0); });
    std::atomic<int> left{-1};
    service.before({"/ICatalog", {}, 2}, [&] { left = classic().accountLoginOut(); });
    EXPECT_NE(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return left == 0; }));
    service.clearFaults();

    std::atomic<bool> hasLeft{false};
    // During the continuation of the first noted request, the user changes once more. Neither the
    // rest of it nor the second one may go to the other drive.
    service.before({"/ICatalog", {}, 1}, [&] {
        EXPECT_EQ(classic().accountLoginOut(), 0);
        logIn(Other);
        hasLeft = true;
    });
    classic().refreshAccount(Cloud::Account);
    ASSERT_TRUE(eventually([&] { return hasLeft.load(); }));
    service.clearFaults();
    classic().refreshAccount(Other);
    account = user();
    ICloud::h5SetCurrentUserId(account);
    EXPECT_EQ(classic().onH5MailAccIdToCloudAccId(account), 0);
    EXPECT_EQ(upload({path("other/f")}), 0);
    EXPECT_TRUE(eventually([&] { return service.drive(Other).tree() == localTree(path("other")); }));
    // Both requests are still open for the first account, although the other one has worked in the
    // meantime.
    EXPECT_EQ(tree().openScanNumber(first), 2) << "somebody else is here";

    EXPECT_EQ(classic().accountLoginOut(), 0);
    logIn();
    classic().refreshAccount(Cloud::Account);
    account = first;
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

// The former user's page still shows a folder, and a late click comes from it. Neither may affect the next user's
// uploads.
TEST_F(ClassicFacade, TheFormersPageHasNoSayInTheNextAccountsDrive) {
    constexpr char Other[] = "13900005678";
    const int first = user();
    service.put("shown/f", "text");
    // The folder that is shown belongs to the first user's page. It must not become the target for
    // a file of the next user.
    EXPECT_EQ(classic().setH5currentDirId(first, service.drive().id("shown"), 0), 0);
    service.addAccount(Other, Cloud::Password);
    EXPECT_EQ(classic().accountLoginOut(), 0);
    logIn(Other);
    classic().refreshAccount(Other);
    EXPECT_EQ(classic().commandLineUpload({put("other/g", QByteArray(100, 'x'))}, 0), 0);
    account = user();
    EXPECT_EQ(classic().onH5MailAccIdToCloudAccId(account), 0);
    EXPECT_TRUE(uploads().isEmpty()) << "it waits for this account's page";

    // The upload has to be still under way when the late click arrives. Otherwise the click would
    // have nothing to stop.
    service.slow(1);
    ICloud::h5SetCurrentUserId(user());
    EXPECT_EQ(classic().setH5currentDirId(user(), Root, 0), 0);
    // The user id is that of the former page. The command to stop all has to leave the current
    // account's upload alone.
    classic().h5OperateTransferEx(first, UploadList, StopAll, {}, 0, {});
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return service.drive(Other).tree() == localTree(path("other")); }));
    EXPECT_EQ(service.tree().size(), 2u) << "shown/ and shown/f";
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

TEST_F(ClassicFacade, WorksBesideTheDisksAndEachFileArrivesOnce) {
    makeFolder(40);
    for (int i = 0; i < 40; i++) put(QString("up/b/%1/f%1").arg(i), "of the other");
    service.slow(1 << 20);
    ASSERT_EQ(upload({path("up/a")}), 0);
    ASSERT_EQ(uploadAll({path("up/b")}), 0);
    // Each round logs out and in at both façades and restarts the classic one, while transfers of
    // both are under way. A transfer that one façade took over from the other would arrive twice
    // or be lost.
    for (int times = 0; times < 3; ++times) {
        disk().loadListData();  // takes over transfers of older versions from the classic tree, but no others
        EXPECT_EQ(classic().accountLoginOut(), 0);
        EXPECT_EQ(disk().accountLoginOut(), 0);
        disk().loadListData();
        classic().refreshAccount(Cloud::Account);
        restart();
        classic().startAll(1);
    }
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return classic().startAll(1), hasArrived(); }));
    // The classic list tells of the 40 files of up/a. Those of up/b were requested through the
    // disk's façade and aren't in it.
    EXPECT_EQ(tree().finishList(account).size(), 40);
}

TEST_F(ClassicFacade, ACommandForAMixedListGivesEachItsOwn) {
    service.put("a/far", QByteArray(4'000'000, 'x'));
    const QString near = put("up/near", QByteArray(4'000'000, 'y')), done = put("up/done", "x");
    ASSERT_EQ(upload({done}), 0);
    ASSERT_TRUE(eventually([&] { return isIdle(); }));
    service.slow(1 << 19);
    ASSERT_EQ(upload({near}), 0);
    ASSERT_EQ(download({"a"}), 0);
    const int up = uploads().value(0), down = tree().downloadList(account).value(0),
              finished = tree().finishList(account).value(0);
    const QString partial = tree().at(down)->getlocalPath();
    ASSERT_TRUE(eventually([&] { return QFile::exists(partial) && tree().at(up)->currentSize > 0; }));
    const QVector<int> all{finished, up, down};
    // The page still shows the entry among the uploads or downloads, but it has finished. A stop
    // that is meant for one of these lists must not remove it from the finished ones.
    for (const int list : {1, 2}) classic().h5OperateTransfer(user(), list, 3, {finished});
    EXPECT_EQ(tree().finishList(account), QVector<int>{finished}) << "it had finished since the page was shown";
    // The reverse: list 3 is that of the finished transfers, so none of these commands may touch
    // two transfers that are still running.
    for (const int click : {1, 2, 3}) classic().h5OperateTransfer(user(), 3, click, {up, down});
    EXPECT_EQ(tree().at(up)->status, STATUS_UP_RUN) << "a click on the finished ones is for them";
    EXPECT_TRUE(QFile::exists(partial));
    // Of the three ids, the pause applies to the two that are running. The finished one keeps its
    // status.
    EXPECT_EQ(classic().pause(all), 0);
    EXPECT_EQ(tree().at(up)->status, STATUS_UP_PAUSE);
    EXPECT_EQ(tree().at(down)->status, STATUS_DOWN_PAUSE);
    EXPECT_EQ(tree().at(finished)->status, STATUS_UP_FINISH);
    // With list 0, the command applies to each id wherever it is: the upload and the download are
    // cancelled, and the finished entry is removed.
    EXPECT_EQ(classic().h5OperateTransfer(user(), 0, 3, all), 0);
    EXPECT_FALSE(CloudDb::instance()->fetch(finished)) << "a kill would bring it back";
    EXPECT_EQ(classic().h5OperateTransfer(user(), 0, 7, all), -1);
    EXPECT_TRUE(eventually([&] { return isIdle() && !QFile::exists(partial); }));
    EXPECT_TRUE(tree().finishList(account).isEmpty());
    EXPECT_FALSE(service.drive().has("near"));
    // The stop ends the upload and keeps the user's own file.
    EXPECT_TRUE(QFile::exists(near));
}

TEST_F(ClassicFacade, FilesOfOneNameAllArrive) {
    service.put("a/f.txt", "first");
    service.put("b/f.txt", "second");
    ASSERT_EQ(download({"a/f.txt", "b/f.txt"}), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(readFile(path("down/f.txt")), "first");
    EXPECT_EQ(readFile(path("down/f (1).txt")), "second");
}

TEST_F(ClassicFacade, NamesThatAreOneOnThisDiskTakeNothingFromEachOther) {
    service.put("a/n", "first");
    // This name contains a slash, which no local file name can. Its replacement is the wide slash
    // that the next file really has in its name, so both files want the same local name.
    service.drive().misname("a/n", "n/1");
    service.put("a/n／1", "second");
    service.put("a/x/f", "in x");
    service.put("b/x/f", "in another x");
    for (int times = 0; times < 2; ++times) {
        ASSERT_EQ(download({"a", "a/x", "b/x"}), 0);
        EXPECT_TRUE(eventually([&] { return isIdle(); }));
        // The set leaves open which of the two files gets the plain name. Both contents must be
        // there.
        const QSet<QByteArray> found{readFile(path("down/a/n／1")), readFile(path("down/a/n／1 (1)"))};
        EXPECT_EQ(found, (QSet<QByteArray>{"first", "second"}));
        EXPECT_EQ(readFile(path("down/x/f")), "in x");
        EXPECT_EQ(readFile(path("down/x (1)/f")), "in another x");
        // These are "a" with its two files, "x" and "f", and then "x" and "x (1)" with one file
        // each. The second round must come to the same nine, so it makes no further copies.
        EXPECT_EQ(localTree(path("down")).size(), 9u);
    }
}

TEST_F(ClassicFacade, AFolderComesBesideAFileOfItsName) {
    for (const char* folder : {"a", "b/x"}) {
        service.put(QString(folder) + "/f", "theirs");
        put(QString("down/") + folder, "mine");
    }
    // The opposite of the loop above: here the service has a file, and a local folder already has
    // its name.
    service.put("b/y", "theirs");
    put("down/b/y/f", "mine");
    ASSERT_EQ(download({"a", "b"}), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    for (const char* place : {"down/a", "down/b/x", "down/b/y/f"}) EXPECT_EQ(readFile(path(place)), "mine");
    for (const char* place : {"down/a (1)/f", "down/b/x (1)/f", "down/b/y (1)"})
        EXPECT_EQ(readFile(path(place)), "theirs");
}

TEST_F(ClassicFacade, WhatCantBeUploadedStaysInTheListUntilItIsCleared) {
    put("up/a/.git/config", "text");
    QFile::link("/dev/zero", path("up/a/device"));
    QFile::link(path("up/a"), path("up/a/.git/loop"));
    put("up/a/ ", "text");
    // The byte 0xff is never valid in UTF-8, so a QString can't name this file exactly. That is
    // why it is written and removed with functions of the standard library.
    const std::string odd = path("up/a/z").toStdString() + '\xff';
    std::ofstream(odd) << "text";
    service.refuse("9999", {"/ICatalog", {}, 2, Requests::Always});  // so the folder .git can't be created
    EXPECT_NE(upload({path("up/a"), path("up/missing")}), 0);
    // Gives 0 as long as any entry has no error. So a result of 4 means that the list has exactly
    // four entries and that all have failed.
    const auto failed = [&] {
        const auto entries = tree().at(uploads());
        return std::all_of(entries.begin(), entries.end(), [](const auto& entry) { return entry->error != 0; })
                   ? entries.size()
                   : 0;
    };
    EXPECT_TRUE(eventually([&] { return failed() == 4; }));
    EXPECT_FALSE(service.drive().has("a/.git"));
    restart();
    EXPECT_TRUE(eventually([&] { return failed() == 4; }));

    service.clearFaults();
    classic().startAll(1);
    // The folder .git has gone through with its file. The three others can't be uploaded even by a
    // service that works, so they stay.
    EXPECT_TRUE(eventually([&] { return service.drive().has("a/.git/config") && failed() == 3; }));
    classic().stop(uploads());
    std::remove(odd.c_str());
    // Removes what can't be uploaded, as the local tree must equal the service's in the end.
    for (const char* left : {"up/a/ ", "up/a/device", "up/a/.git/loop"}) QFile::remove(path(left));
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

TEST_F(ClassicFacade, AFileToBeOpenedIsDownloadedOnce) {
    service.put("a/f.txt", "text");
    CloudH5DownloadRequest asked = request("a/f.txt");
    // openFile() puts its downloads into this folder, so the file is expected directly in the
    // test's own one.
    SettingsSingleton::instance()->setValue("cloudDir", dir.path());
    const auto opened = [&] {
        QStringList paths;
        for (const Told& each : told())
            if (each.event == EventOpenFile) paths << each.text;
        return paths;
    };
    ASSERT_EQ(classic().openFile(account, asked), 0);
    ASSERT_TRUE(eventually([&] { return opened().size() == 1; }));
    EXPECT_EQ(opened().first(), path("f.txt"));
    EXPECT_EQ(readFile(path("f.txt")), "text");
    service.forgetRequests();
    EXPECT_EQ(classic().openFile(account, asked), 0);
    // The second call finds the downloaded file. It tells the host before it returns, and makes no
    // request to the service.
    EXPECT_EQ(opened().size(), 2);
    EXPECT_EQ(service.requests(), 0);
    EXPECT_EQ(classic().openFile(-1, asked), 1);
}

TEST_F(ClassicFacade, NobodyElseIsToldOfWhatTheFormerHasRequested) {
    service.put("f.txt", "text");
    put("up/a/f", "text");
    SettingsSingleton::instance()->setValue("cloudDir", dir.path());
    // Changes the current account without a logout, so transfers of the former one go on.
    const auto leave = [] { AccountManager::instance()->setCurrentAccount("13900005678"); };
    const auto hears = [&](HostEvent event) {
        const auto all = told();
        return std::any_of(all.begin(), all.end(), [&](const Told& each) { return each.event == event; });
    };
    CloudH5DownloadRequest asked = request("f.txt");
    // The change comes before the next request, whatever it is. The file still arrives, but the
    // new user mustn't see it opened.
    service.before({}, leave);
    EXPECT_EQ(classic().openFile(account, asked), 0);
    EXPECT_TRUE(eventually([&] { return isIdle() && readFile(path("f.txt")) == "text"; }));
    EXPECT_FALSE(hears(EventOpenFile));

    AccountManager::instance()->setCurrentAccount(Cloud::Account);
    service.before({"/ICatalog"}, leave);
    service.fail(503, {"/ICatalog", {}, 1, Requests::Always});
    QVector<QString> failedFolders;
    EXPECT_NE(classic().h5UploadEx(Root, account, {path("up/a")}, failedFolders, PersonalSpace, 0, {}, {}, 0, "batch"),
              0);
    // The caller still gets the failed folder as a result. Only the notice is left out, as it
    // would be shown to the other user.
    EXPECT_EQ(failedFolders.size(), 1);
    EXPECT_FALSE(hears(EventTransferNotice));
    AccountManager::instance()->setCurrentAccount(Cloud::Account);
}

TEST_F(ClassicFacade, UploadsOfACommandLineWaitForTheFolderThatThePageShows) {
    ICloud::m_h5currentDirId.clear();
    service.put("shown/before", "x");
    const QString file = put("up/file", "text");
    const auto hasBeenTold = [&](const char* text) {
        const auto all = told();
        return std::any_of(all.begin(), all.end(), [&](const Told& each) { return each.text.contains(text); });
    };
    EXPECT_EQ(classic().commandLineUpload({file}, 0), 0);
    EXPECT_TRUE(hasBeenTold("\"messageType\":2"));
    // No user is logged in under -1, so the folder isn't taken as the target and the file goes on
    // waiting.
    EXPECT_EQ(classic().setH5currentDirId(-1, service.drive().id("shown"), 0), 1);
    EXPECT_EQ(classic().setH5currentDirId(user(), service.drive().id("shown"), 0), 0);
    EXPECT_TRUE(eventually([&] { return service.drive().has("shown/file"); }));

    put("up/a/f", "text");
    // Lets the upload into the folder "shown" fail. When the page changes to the root, this upload
    // mustn't be sent there: that would be another target than the user saw.
    service.refuse("9999", {"/ICatalog", {}, 1, Requests::Always});
    EXPECT_EQ(classic().commandLineUpload({path("up/a")}, 0), 0);
    service.clearFaults();
    service.forgetRequests();
    EXPECT_EQ(classic().setH5currentDirId(user(), Root, 0), 0);
    EXPECT_EQ(service.requests("/ICatalog"), 0) << "that was meant for the other folder";

    EXPECT_EQ(classic().setH5currentDirId(user(), {}, 4), 0);
    // The call returns 0, although the file isn't taken. The message is what tells the user.
    EXPECT_EQ(classic().commandLineUpload({file}, 0), 0);
    EXPECT_TRUE(hasBeenTold("S_NO_DRAGGING_AND_UPLOADING"));
    ICloud::m_h5currentDirId.clear();
}

// Names change during the upload, as when a browser has completed "film.part" and renames it.
TEST_F(ClassicFacade, WhatGetsAnotherNameWhileFoldersAreMadeIsUploadedByThat) {
    for (int i = 0; i < 10; i++) put(QString("up/a/%1.part").arg(i), QByteArray::number(i));
    for (const QString folder : {"b", "c", "d"}) put("up/a/" + folder + "/f", folder.toUtf8());
    const auto rename = [&](const QString& from, const QString& to) {
        EXPECT_TRUE(QFile::rename(path("up/a/" + from), path("up/a/" + to)));
    };
    // Renames the ten files while their folder is being made. The upload has to find them under
    // their new names.
    service.before({"/ICatalog", {}, 1}, [&] {
        for (int i = 0; i < 10; i++) rename(QString("%1.part").arg(i), QString::number(i));
    });
    service.before({"/ICatalog", {}, 3}, [&] {
        // Waits for the ten files and the one in "b". So "b" has gone up when it is renamed, while
        // "d" gets its new name before it is made.
        EXPECT_TRUE(eventually([&] { return tree().finishList(account).size() == 11; }));
        rename("b", "gone up");
        rename("d", "to come");
    });
    ASSERT_EQ(upload({path("up/a")}), 0);
    // The service knows this folder as "b", so the local one gets the name back before the
    // comparison. The folder "d" keeps its new name, by which it has to arrive.
    rename("gone up", "b");
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

TEST_F(ClassicFacade, AFolderInWhichNamesChangeAllTheTimeIsUploadedWhole) {
    constexpr int Files = 1000;
    const QString name = path("up/a/%1"), restless = path("up/a/restless");
    for (int i = 0; i < Files; i++) put(QString("up/a/%1.part").arg(i), QByteArray::number(i));
    put("up/a/restless", "text");
    NetClient::setPausePercent(100);
    std::atomic<bool> hasReturned{false};
    std::thread renames;
    // The renames begin within the first request and go on until the upload call has returned.
    // Thus names change during each reading of the folder.
    service.before({"/ICatalog"}, [&] {
        renames = std::thread([&] {
            for (int i = Files; i-- > 0;) QFile::rename(name.arg(i) + ".part", name.arg(i));
            while (!hasReturned) QFile::rename(restless, restless + '1') && QFile::rename(restless + '1', restless);
        });
    });
    upload({path("up/a")});
    hasReturned = true;
    renames.join();
    const auto isThere = [&](int i) { return service.drive().has(QString("a/%1").arg(i)); };
    const auto areAllThere = [&] {
        for (int i = 0; i < Files; i++)
            if (!isThere(i)) return false;
        return true;
    };
    EXPECT_TRUE(eventually(areAllThere));
    // The limit is 1002: the 1000 files, "a", and the restless file. More would mean that a file
    // has arrived under both its old and its new name.
    EXPECT_LE(service.tree().size(), Files + 2u);
}

// A folder is uploaded a second time. Another client may have renamed, moved or deleted the first copy at the service,
// but the classic tree still shows it at its old place.
TEST_F(ClassicFacade, AFolderGoesByItsNameWhateverOthersHaveDoneWithTheFormerOne) {
    constexpr int Folders = 20;
    const auto other = ServiceTest::classic();
    service.put("elsewhere/f", "theirs");
    // Each change gets the id and the name of the folder that was uploaded first. "unheard" also
    // takes away the answers to the next requests, so the library can't learn of the new name.
    const std::pair<QString, std::function<void(const QString& id, const QString& name)>> cases[] = {
        {"same", [](const QString&, const QString&) {}},
        {"renamed", [&](const QString& id, const QString&) { other->renameDir(id, id); }},
        {"unheard",
         [&](const QString& id, const QString&) {
             other->renameDir(id, id);
             service.loseAnswer({"/ICatalog", {}, 1, Requests::Always});
         }},
        {"moved", [&](const QString& id, const QString&) { other->move({id}, {}, service.drive().id("elsewhere")); }},
        {"deleted", [&](const QString& id, const QString&) { other->deleteDir(id); }},
        {"replaced",
         [&](const QString& id, const QString& name) {
             other->move({id}, {}, service.drive().id("elsewhere"));
             service.put(name + "/theirs", "theirs");
         }},
    };
    // Compares this folder only, and leaves out the file that can't be uploaded. The service may
    // have more than the local folder, as in the case "replaced".
    const auto isThere = [&](const QString& folder) {
        const FileTree there = service.tree(), here = localTree(path(folder));
        return std::all_of(here.begin(), here.end(), [&](const auto& file) {
            const auto found = there.find(folder.toStdString() + '/' + file.first);
            return file.first == "0/ " || (found != there.end() && found->second == file.second);
        });
    };
    const int drive = tree().find(account, -1, false);
    int failed = 0;
    for (const bool isKept : {false, true}) {
        for (const auto& [what, change] : cases) {
            const QString name = what + (isKept ? ", with a file that can't go up" : "");
            SCOPED_TRACE(name.toStdString());
            const auto send = [&, folder = path(name)] {
                const int code = classic().upload(drive, {folder}, PersonalSpace, 0);
                service.clearFaults();
                EXPECT_TRUE(
                    eventually([&] { return classic().startAll(1), isThere(name) && uploads().size() == failed; }));
                return code;
            };
            for (int i = 0; i < Folders; i++) put(QString("%1/%2/f").arg(name).arg(i), name.toUtf8());
            // This file fails and its entry stays in the list, which the second round of cases
            // wants. `failed` counts such entries, and send() expects just these to be left.
            if (isKept) put(name + "/0/ ", "text");
            failed += isKept;
            EXPECT_EQ(send() != 0, isKept);
            QFile::remove(path(name + "/0/ "));

            change(service.drive().id(name), name);
            // Puts one new file into a folder that was uploaded before, and one into a folder that
            // is new. Both have to appear below the name that was requested.
            put(name + "/0/new", name.toUtf8());
            put(name + "/new/f", name.toUtf8());
            service.forgetRequests();
            EXPECT_EQ(send() != 0, what == "unheard");
            // For a folder that nobody has changed, three requests have to do. Asking for each of
            // its 20 subfolders would take many more.
            EXPECT_TRUE(what != "same" || service.requests("/ICatalog") <= 3) << "one for each folder would be many";
        }
    }
    const FileTree there = service.tree();
    const auto isNew = [](const auto& file) { return file.first.find("/0/new") != std::string::npos; };
    // There are six cases in two rounds, so exactly 12 files are called new in a folder 0. A
    // thirteenth would have gone into a renamed or moved copy.
    EXPECT_EQ(std::count_if(there.begin(), there.end(), isNew), 2 * std::size(cases)) << "only where it belongs";
}

// Another client has deleted folders, and an earlier upload is making them again. The tree has no ids for them yet, but
// new files in them have to be uploaded, too.
TEST_F(ClassicFacade, AFolderThatIsJustBeingMadeAgainGetsItsNewFiles) {
    constexpr int Folders = 10;
    const int drive = tree().find(account, -1, false);
    const auto send = [&] { return classic().upload(drive, {path("up/a")}, PersonalSpace, 0); };
    for (int i = 0; i < Folders; i += 2) put(QString("up/a/%1/f").arg(i), "text");
    ASSERT_EQ(send(), 0);
    ASSERT_TRUE(eventually([&] { return hasArrived(); }));
    // The folders 0, 2, 4, 6 and 8 were uploaded above, the odd ones are new. Both kinds get a
    // file.
    for (int i = 0; i < Folders; i++) put(QString("up/a/%1/new").arg(i), "text");
    service.before({"/ICatalog", {}, 3}, [&] {  // "a" is listed by now; its folders lose their ids
        for (const int folder : tree().childrenOf(tree().childFolder(drive, "a")))
            tree().modify(folder, CloudDb::sid, QString(), true, true, true);
    });
    EXPECT_EQ(send(), 0);
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

// Another client has deleted the folder "a". The process was killed while it made "a" again, so the tree has no id for
// it. At the next request, the service can't make the folder either.
TEST_F(ClassicFacade, WhatIsNewInAFolderWithoutAPlaceIsUploadedOnceTheServiceIsBack) {
    const int drive = tree().find(account, -1, false);
    const auto send = [&] { return classic().upload(drive, {path("up/a")}, PersonalSpace, 0); };
    put("up/a/large", QByteArray(3'000'000, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(send(), 0);
    classic().pauseAll(1);
    // Waits until the worker has ended, so that it can't write anything into the state that is
    // made next.
    ASSERT_TRUE(tree().entries().book().awaitRuns(Direction::Up, std::chrono::seconds(30)));
    service.drive().remove("a");
    // This is what the kill would have left: the service has no "a", and the tree's node for it
    // has no id.
    tree().modify(tree().childFolder(drive, "a"), CloudDb::sid, QString(), true, true, true);
    put("up/a/new", "text");
    service.fail(503, {"/ICatalog", {}, 2, Requests::Always});
    EXPECT_NE(send(), 0);
    service.clearFaults();
    classic().startAll(1);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(service.tree(), localTree(path("up")));
}

// Another client has moved the folder. If the half-sent upload went on, the file would end up there.
TEST_F(ClassicFacade, AFileThatWasBegunInAFolderWhichOthersHaveMovedGoesWhereItIsRequestedNow) {
    const auto send = [&] {
        return classic().upload(tree().find(account, -1, false), {path("up/a")}, PersonalSpace, 0);
    };
    service.put("elsewhere/f", "theirs");
    put("up/a/large", QByteArray(3'000'000, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(send(), 0);
    const auto entry = tree().at(uploads().value(0, -1));
    // Some bytes have been sent, so the service has a half-finished upload that is bound to the
    // folder's old place.
    ASSERT_TRUE(entry && eventually([&] { return entry->currentSize > 0; }));
    classic().pause(entry->id);
    ASSERT_TRUE(tree().entries().book().awaitRuns(Direction::Up, std::chrono::seconds(30)));
    EXPECT_EQ(ServiceTest::classic()->move({service.drive().id("a")}, {}, service.drive().id("elsewhere")), 0);
    EXPECT_EQ(send(), 0);
    // The second request takes over the paused entry instead of adding one. It must not keep that
    // entry's target, though, as the folder is elsewhere now.
    EXPECT_EQ(uploads(), QVector<int>{entry->id}) << "it is one request";
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_TRUE(service.drive().has("a/large"));
    EXPECT_FALSE(service.drive().has("elsewhere/a/large"));
}

// Another client has deleted the folder, or a part of it. The classic tree still shows everything.
TEST_F(ClassicFacade, AFolderThatWasDeletedAtTheServiceGoesThereAgain) {
    makeFolder(2);
    // The first round is the plain upload. The second one begins without the whole folder, the
    // third without one subfolder and one file of the other.
    for (const QStringList& gone : {QStringList(), QStringList("a"), QStringList{"a/1", "a/0/f0"}}) {
        SCOPED_TRACE(gone.join(' ').toStdString());
        for (const QString& name : gone) service.drive().remove(name);
        ASSERT_EQ(upload({path("up/a")}), 0);
        EXPECT_TRUE(eventually([&] { return hasArrived(); }));
    }
}

// The folder contains no files whose upload would make it again. So the request has to do it.
TEST_F(ClassicFacade, ARequestThatGoesOnLaterMakesADeletedFolderAgain) {
    for (int i = 0; i < 5; i++) QDir().mkpath(path(QString("up/a/%1/empty").arg(i)));
    std::atomic<int> left{-1};
    // The logout comes at the fourth request, when "a" and some folders in it have been made and
    // others haven't.
    service.before({"/ICatalog", {}, 4}, [&] { left = classic().accountLoginOut(); });
    EXPECT_NE(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return left == 0; }));
    service.clearFaults();
    service.drive().remove("a");
    classic().refreshAccount(Cloud::Account);
    EXPECT_TRUE(eventually([&] { return classic().startAll(1), hasArrived(); }));
}

// The library doesn't make a target folder again that the user has chosen and then deleted.
TEST_F(ClassicFacade, AFileWhoseTargetIsRemovedIsListedAsFailed) {
    service.put("chosen/before", "text");
    service.slow(1 << 20);
    const QString target = service.drive().id("chosen");
    ASSERT_EQ(classic().h5UploadEx(target, account, {put("up/file", QByteArray(3'000'000, 'x'))}, PersonalSpace, 0, {},
                                   {}, 0, "batch"),
              0);
    const auto entry = tree().at(uploads().value(0, -1));
    ASSERT_TRUE(entry && eventually([&] { return entry->currentSize > 0; }));
    classic().pause(entry->id);
    service.drive().remove("chosen");
    service.clearFaults();
    // The failure has to come out the same when the user tries again: the entry can be started and
    // ends with the same error.
    for (int i = 0; i < 2; ++i) {
        ASSERT_TRUE(eventually([&] { return classic().start(entry->id) == 0; }));
        EXPECT_TRUE(eventually([&] { return entry->status == STATUS_UP_PAUSE && entry->error != 0; }));
        EXPECT_EQ(entry->error, task::ParentNotRepaired);
    }
    // If the upload had made the chosen folder again, it would be here, even without the file.
    EXPECT_TRUE(service.tree().empty());
}

TEST_F(ClassicFacade, AFileThatIsSavedRightAfterItsLastByteIsUploadedAgain) {
    // In most tests, the library makes no pauses between its tries. Here they have half their usual length.
    NetClient::setPausePercent(50);
    ASSERT_EQ(upload({put("up/file", "old")}), 0);
    // True when all three bytes of "old" have been sent, or when the upload has already left the
    // list. The new content is just as long, so the size alone doesn't show the change.
    const auto isSent = [&] {
        const auto entry = tree().at(uploads().value(0, -1));
        return !entry || entry->currentSize == 3;
    };
    ASSERT_TRUE(eventually(isSent));
    ASSERT_EQ(upload({put("up/file", "new")}), 0);
    // The second version is a file of its own at the service. The first one keeps its name and its
    // content.
    EXPECT_TRUE(eventually([&] { return isIdle() && service.drive().has("file(1)"); }));
    EXPECT_EQ(service.drive().read("file"), "old");
    EXPECT_EQ(service.drive().read("file(1)"), "new");
}

TEST_F(ClassicFacade, AFolderGoesIntoEverySpaceAndComesBack) {
    makeFolder(5);
    classic().h5SetSafeBoxSession(Cloud::Account, service.openSafeBox(), {}, 0);
    const struct {
        int type;
        Drive there;
        QString top, id;
    } spaces[] = {{FamilySpace, service.family("Home"), Root, service.familyId("Home")},
                  {GroupSpace, service.group("Friends"), "/", service.groupId("Friends")},
                  {SafeBoxSpace, service.safeBox(), Root, {}}};
    for (const auto& space : spaces) {
        EXPECT_EQ(classic().h5UploadEx(space.top, account, {path("up/a")}, space.type, 0, {}, space.id, 0, "batch"), 0);
        EXPECT_TRUE(eventually([&] { return isIdle(); }));
        EXPECT_EQ(space.there.tree(), localTree(path("up"))) << space.type;

        CloudH5DownloadRequest request;
        request.sid = space.there.id("a");
        request.name = "a";
        request.type = CloudH5DownloadRequest::Folder;
        request.businessType = space.type;
        request.businessRootSid = space.id;
        // Besides the id, the request names the folder's path at the service, which the tree knows
        // since the upload.
        request.serverFilePath = tree().getCloudFolderBySid(request.sid)->getserverFilePath();
        const QString target = path(QString("down%1").arg(space.type));
        QDir().mkpath(target);
        EXPECT_EQ(classic().downloadEx({request}, account, target), 0);
        EXPECT_TRUE(eventually([&] { return isIdle(); }));
        EXPECT_EQ(localTree(target), localTree(path("up"))) << space.type;
    }
    // Five files, each uploaded and downloaded, in the family's and the group's space: 5 × 2 × 2 =
    // 20. With the safe box it would be 30.
    EXPECT_EQ(tree().finishList(account).size(), 20) << "no list tells of the safe box";
}

// The roots of the personal disk and of all families have the same id, and so have all versions of a file. Even so,
// all these transfers have to arrive.
TEST_F(ClassicFacade, WhatHasOneIdButIsntTheSameAllArrives) {
    Drive home = service.family("Home"), away = service.family("Away");
    const QString file = put("up/f", "text");
    const auto send = [&](int type, const QString& space) {
        return classic().h5UploadEx(Root, account, {file}, type, 0, {}, space, 0, "batch");
    };
    service.slow(20);  // so that all three are under way at once
    for (const char* family : {"Home", "Away"}) EXPECT_EQ(send(FamilySpace, service.familyId(family)), 0);
    EXPECT_EQ(send(PersonalSpace, {}), 0);
    // The file, the local path and the id of the target folder are the same for all three. They
    // must still be three entries, as they differ in their space.
    EXPECT_EQ(uploads().size(), 3);
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    for (const Drive& drive : {home, away, service.drive()}) EXPECT_EQ(drive.tree(), localTree(path("up")));

    home.put("g", "of Home");
    away.put("g", "of Away");
    service.put("a.txt", "old");
    service.put("a.txt", "newer");
    // Both requests have the same id. The second one is turned into that for the older version
    // below, whose content "old" has 3 bytes.
    QVector<CloudH5DownloadRequest> requests(2, request("a.txt"));
    CloudContentReqBase ofVersions;
    ofVersions.account = Cloud::Account;
    ofVersions.contentID = requests[0].sid;
    QVector<CloudFile> versions;
    ASSERT_EQ(CloudManager::instance()->h5GetFileVerInfo(ofVersions, versions), 0);
    ASSERT_EQ(versions.size(), 2);
    requests[1].version = versions[1].getversion();
    requests[1].size = 3;
    for (const char* family : {"Home", "Away"}) {
        CloudH5DownloadRequest top;
        top.sid = Root;
        top.name = "family";
        top.type = CloudH5DownloadRequest::Folder;
        top.businessType = FamilySpace;
        top.businessRootSid = service.familyId(family);
        requests << top;
    }
    QDir().mkpath(path("down"));
    EXPECT_EQ(classic().downloadEx(requests, account, path("down")), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(readFile(path("down/a.txt")), "newer");
    EXPECT_EQ(readFile(path("down/a (1).txt")), "old");
    // Both families are requested with the same id and the same name, so the second folder has to
    // get a number.
    EXPECT_EQ(readFile(path("down/family/g")), "of Home");
    EXPECT_EQ(readFile(path("down/family (1)/g")), "of Away");
}

// The stopped uploads are still being cancelled at the service when the same files are requested again.
TEST_F(ClassicFacade, WhatIsStoppedAndAtOnceRequestedAgainArrives) {
    for (int i = 0; i < 10; ++i) put(QString("up/a/%1").arg(i), QByteArray(200'000, char('a' + i)));
    service.slow(1 << 18);
    ASSERT_EQ(upload({path("up/a")}), 0);
    // Waits until some upload is under way at the service. An id may have finished since the list
    // was read, so at() is checked first.
    ASSERT_TRUE(eventually([&] {
        const auto ids = uploads();
        return std::any_of(ids.begin(), ids.end(),
                           [&](int id) { return tree().at(id) && tree().at(id)->currentSize > 0; });
    }));
    EXPECT_EQ(classic().stopAll(1, {}), 0);
    ASSERT_EQ(upload({path("up/a")}), 0);
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));
}

TEST_F(ClassicFacade, APauseOfEverythingAlsoPausesWhatAScanStillFinds) {
    for (int i = 0; i < 20; ++i) put(QString("up/a/%1/f").arg(i), "x");
    const auto pauseInScan = [&](int list) {
        // `list` is captured by value, as the hook runs long after pauseInScan() has returned.
        service.before({"/ICatalog", {}, 10}, [this, list] { classic().pauseAll(list); });
    };
    pauseInScan(UploadList);
    // A pause isn't a failure: the scan goes on to its end, and the request returns 0. What it
    // still finds is added as paused.
    EXPECT_EQ(upload({path("up/a")}), 0);
    restart();
    // After the restart the lists come from the database, so the pause must have been stored for
    // the files that were found after it as well.
    ASSERT_TRUE(eventually([&] { return uploads().size() > 5 && tree().openScanNumber(account) == 0; }));
    const auto areHeld = [](const QVector<int>& ids, int status) {
        return std::all_of(ids.begin(), ids.end(), [&](int id) { return tree().at(id)->status == status; });
    };
    EXPECT_TRUE(areHeld(uploads(), STATUS_UP_PAUSE));
    classic().startAll(UploadList);
    EXPECT_TRUE(eventually([&] { return hasArrived(); }));

    pauseInScan(DownloadList);
    EXPECT_EQ(download({"a"}), 0);
    EXPECT_GT(tree().downloadNumber(account), 5);
    EXPECT_TRUE(areHeld(tree().downloadList(account), STATUS_DOWN_PAUSE));
    classic().startAll(DownloadList);
    EXPECT_TRUE(eventually([&] { return isIdle() && localTree(path("down")) == localTree(path("up")); }));
}

TEST_F(ClassicFacade, AStopCountsAlsoWhileTheServiceCantBeTold) {
    const QString file = put("up/large", QByteArray(8'000'000, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(upload({file}), 0);
    const auto task = tree().at(uploads().value(0));
    ASSERT_TRUE(task);
    ASSERT_TRUE(eventually([&] { return task->currentSize > 0; }));
    service.fail(500, {"/IUploadAndDownload", {}, 1, Requests::Always});
    EXPECT_EQ(classic().stop(task->id), 0);
    // The list is empty at once, although the service hasn't confirmed anything. The upload is
    // kept aside until it is cancelled there.
    EXPECT_TRUE(uploads().isEmpty());
    service.forgetRequests();
    // The earlier requests have been forgotten, so this one must be an attempt to cancel the
    // upload. It fails, like all the others for now.
    ASSERT_TRUE(eventually([&] { return service.requests("/IUploadAndDownload") > 0; }));
    restart();
    classic().startAll(1);
    // The stopped upload is still known after the restart, but startAll() must not bring it back.
    EXPECT_EQ(asideCount(), 1);
    EXPECT_TRUE(uploads().isEmpty());
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return asideCount() == 0; }));
    EXPECT_TRUE(service.tree().empty());
}

// The user stops an upload whose last bytes have arrived but aren't stored yet, and requests the file again.
TEST_F(ClassicFacade, WhatIsStoppedAndRequestedAgainComesOnce) {
    const auto askAgain = [&](const QString& file) {  // returns when the new upload has a worker, or has ended
        ASSERT_EQ(upload({file}), 0);
        EXPECT_TRUE(eventually([&] {
            const QVector<int> ids = uploads();
            return ids.isEmpty() || tree().entries().book().hasRun(TreeEntries::key(ids[0]));
        }));
    };
    // Between the second request and its end comes either nothing, a pause with a start, or
    // another stop with a third request.
    const std::function<void(const QString& file)> steps[] = {
        [](const QString&) {},
        [](const QString&) { classic().pauseAll(1), classic().startAll(1); },
        [&](const QString& file) { classic().stop(uploads()), askAgain(file); },
    };
    for (const auto& step : steps) {
        const QString name = QString("up/%1").arg(&step - steps);
        // The position of the step in the array is the file's name, which is also added to the
        // content. So the service can't have the file from an earlier step.
        const QString file = put(name, QByteArray(700'000, 'x') + name.toUtf8());
        std::atomic<bool> hasCome{false};
        service.before({"/upload/"}, [&] {
            service.forgetRequests();
            hasCome = true;
            // Holds back the upload's data until another request for an upload arrives. This keeps
            // the first upload unfinished while the test stops it and requests the file again.
            eventually([&] { return service.requests("/IUploadAndDownload") > 0; });
        });
        ASSERT_EQ(upload({file}), 0);
        ASSERT_TRUE(eventually([&] { return bool(hasCome); }));
        EXPECT_EQ(classic().stop(uploads()), 0);
        askAgain(file);
        step(file);
        EXPECT_TRUE(eventually([&] { return isIdle() && asideCount() == 0; }));
        // A file that came twice would be here under a second name, too.
        EXPECT_EQ(service.tree(), localTree(path("up")));
    }
}

// The service has just stored some files when the user stops all. These must be listed as uploaded, and no others.
TEST_F(ClassicFacade, WhatIsStoppedTooLateIsListedAsUploaded) {
    std::atomic<int> stored;
    std::atomic<bool> mayGoOn;
    for (int round = 0; round < 5; ++round) {
        QVector<QString> files;
        for (int i = 0; i < 20; ++i) {
            const QString name = QString("%1-%2").arg(round).arg(i);
            files << put("up/" + name, name.toUtf8());
        }
        stored = 0;
        mayGoOn = false;
        // The service stores each file but holds its answer back. So the library can't know yet
        // which files have arrived when the user stops them.
        service.after({"/upload/", {}, 1, Requests::Always}, [&] {
            ++stored;
            eventually([&] { return bool(mayGoOn); });
        });
        ASSERT_EQ(upload(files), 0);
        // Two files have been stored at least, while most of the 20 haven't been sent yet. So the
        // stop meets both kinds.
        ASSERT_TRUE(eventually([&] { return stored > 1; }));
        EXPECT_EQ(classic().stop(uploads()), 0);
        mayGoOn = true;
        EXPECT_TRUE(eventually([&] { return isIdle() && asideCount() == 0; }));
        service.clearFaults();
    }
    std::set<std::string> listed, there;
    for (const auto& entry : tree().at(tree().finishList(account))) listed.insert(entry->getname().toStdString());
    for (const auto& [name, content] : service.tree()) there.insert(name);
    // Compares the names from all five rounds. A stored file that isn't listed would be as wrong
    // as a listed one that was cancelled.
    EXPECT_EQ(listed, there);
}

// The stop comes at different moments: while a partial file is created, written or renamed.
TEST_F(ClassicFacade, AStopLeavesNoPartialFile) {
    for (int i = 0; i < 20; ++i) service.put(QString("a/%1").arg(i), QByteArray(i % 2 ? 300'000 : 3'000'000, 'x'));
    service.slow(4 << 20);
    for (int round = 0; round < 6; ++round) {
        ASSERT_EQ(download({"a"}), 0);
        service.forgetRequests();
        // Each round lets three more downloads begin before the stop: none in the first, 15 in the
        // last. So the stop meets the transfers in different states.
        ASSERT_TRUE(eventually([&] { return isIdle() || service.requests("/download") >= 3 * round; }));
        classic().stopAll(2, {});
        ASSERT_TRUE(tree().entries().book().awaitRuns(Direction::Down, std::chrono::seconds(30)));
        // The filter includes hidden files, else a partial file that is hidden would go unnoticed.
        EXPECT_TRUE(QDir(path("down/a")).entryList({"*.CloudDownload"}, QDir::Files | QDir::Hidden).isEmpty()) << round;
    }
}

TEST_F(ClassicFacade, ASmallFilePassesLargeOnesThatWait) {
    constexpr int large = 30;
    // The number of workers for each direction, on which the limits below rest.
    EXPECT_EQ(ICloud::m_uploadConsumers.size(), 10);
    EXPECT_EQ(ICloud::m_downConsumers.size(), 5);
    const TaskBook& book = tree().entries().book();
    QVector<QString> here;
    QStringList there;
    for (int i = 0; i <= large; ++i) {
        const QString name = QString("f%1").arg(i);
        // The 30 large files are just one byte above the limit for small ones. The last file, f30,
        // is small and comes after them in the list.
        here << put("up/" + name, i < large ? QByteArray(limits::LargestSmallFile + 1, char('0' + i)) : "text");
        there << "there/" + name;
        i < large ? service.put(there[i], limits::LargestSmallFile + 1) : service.put(there[i], "text");
    }
    service.slow(50'000);
    ASSERT_EQ(upload(here), 0);
    // With 10 workers and a slow service, 30 large files keep all workers busy for long. The small
    // file must arrive while none of the large ones has, as the next check shows.
    EXPECT_TRUE(eventually([&] { return service.tree().count("f30"); }));
    EXPECT_TRUE(eventually([&] { return uploads().size() == large; }));
    // The small file may pass the others, but not by means of more transfers at a time than there
    // are workers.
    EXPECT_LE(book.inWork(Direction::Up).size(), 10);
    classic().stopAll(1, {});
    ASSERT_EQ(download(there), 0);
    EXPECT_TRUE(eventually([&] { return tree().downloadNumber(account) == large; }));
    EXPECT_LE(book.inWork(Direction::Down).size(), 5);
    EXPECT_EQ(readFile(path("down/f30")), "text");
    classic().stopAll(2, {});
}

TEST_F(ClassicFacade, ADocumentWaitsForNoFolder) {
    constexpr int Files = 300;
    for (int i = 0; i < Files; ++i) put(QString("up/a/b/%1").arg(i), QByteArray(20'000, 'x'));
    service.slow(10'000, {"/upload/", {}, 1, Requests::Always});
    ASSERT_EQ(upload({path("up/a")}), 0);
    ASSERT_EQ(upload({put("up/document", "text")}), 0);
    EXPECT_TRUE(eventually([&] { return service.tree().count("document"); }));
    // The document was requested after the 300 files. It has to arrive while fewer than half of
    // them are there.
    EXPECT_LT(int(service.tree().size()), Files / 2);
    classic().stopAll(1, {});
}

// The file has arrived, but can't get its name yet: the target file is locked.
TEST_F(ClassicFacade, ACommandCountsForASmallFileThatHasNoNameYet) {
    service.put("f", "text");
    service.put("before", "x");  // leaves a connection open, which quickFetch() needs for "f"
    ASSERT_EQ(download({"before"}), 0);
    ASSERT_TRUE(eventually([&] { return isIdle(); }));
    QFile::remove(path("down/before"));
    const std::function<void(int id)> steps[] = {
        [&](int id) { EXPECT_EQ(classic().stop(id), 0); },
        [&](int id) { EXPECT_EQ(classic().pause(id), 0); },
        [&](int) { restart(); },
        [&](int) {
            EXPECT_EQ(classic().accountLoginOut(), 0);
            classic().refreshAccount(Cloud::Account);
        },
    };
    for (const auto& step : steps) {
        const bool isStop = &step == &steps[0];
        writeFile(path("down/f"), "old");
        auto locked = std::make_unique<LockedFile>(path("down/f"));
        ASSERT_EQ(download({"f"}), 0);
        const int id = tree().downloadList(account).value(0);
        // Two files are in the folder: the old "f" and the new one, which has arrived under a
        // temporary name. Only now does the step come.
        ASSERT_TRUE(eventually([&] { return QDir(path("down")).entryList(QDir::Files | QDir::Hidden).size() == 2; }));
        step(id);
        locked.reset();
        EXPECT_TRUE(eventually([&] { return !isLockKnown(path("down/f")); }));
        ASSERT_TRUE(tree().entries().book().awaitRuns(Direction::Down, std::chrono::seconds(30)));
        classic().startAll(2);
        EXPECT_TRUE(eventually([&] { return isIdle(); }));
        EXPECT_EQ(localTree(path("down")).size(), 1u);
        // After a stop, the user's old file must be untouched. After the other steps, the download
        // gets its name in the end and replaces the old file. In neither case may the temporary
        // file stay.
        EXPECT_EQ(readFile(path("down/f")), isStop ? "old" : "text");
        QDir(path("down")).removeRecursively();
    }
}

TEST_F(ClassicFacade, SecondThoughtsAndTroubleLoseNothing) {
    Dice dice;
    makeFolder(60);
    for (int i = 0; i < 4; i++) put(QString("up/a/large%1").arg(i), QByteArray(700'000, char('a' + i)));
    service.slow(3 << 20);
    for (const int list : {1, 2}) {
        const auto ask = [&] { return list == 1 ? upload({path("up/a")}) : download({"a"}); };
        const auto ids = [&] { return list == 1 ? uploads() : tree().downloadList(account); };
        // The ranges overlap: the pause takes the entries 0 to 19 and the start 10 to 29. So some
        // entries get both commands shortly after one another.
        const std::function<void()> steps[] = {
            [&] { classic().pauseAll(list); },
            [&] { classic().startAll(list); },
            [&] { classic().pause(ids().mid(0, 20)); },
            [&] { classic().start(ids().mid(10, 20)); },
            [&] { classic().stop(ids().mid(0, 5)); },
            [&] { ask(); },
            [&] { service.cutAfter(300'000); },
            [&] { service.loseAnswer({"/IUploadAndDownload"}); },
            [&] {
                EXPECT_EQ(classic().accountLoginOut(), 0);
                classic().refreshAccount(Cloud::Account);
            },
            [&] { restart(), classic(); },
        };
        // The start is repeated, as one of the last steps may have paused entries or ended the
        // façade.
        const auto finish = [&] { return eventually([&] { return classic().startAll(list), isIdle(); }); };
        ASSERT_EQ(ask(), 0);
        for (int i = 0; i < 40; ++i) {
            // Forty random steps follow each other within 0 to 19 milliseconds, so that many of
            // them meet an earlier one that is still in progress.
            steps[dice() % std::size(steps)]();
            std::this_thread::sleep_for(std::chrono::milliseconds(dice() % 20));
        }
        service.clearFaults();
        EXPECT_TRUE(finish());
        // Some steps stop transfers, and these are rightly left out. After the second request,
        // everything has to be there exactly once.
        EXPECT_EQ(ask(), 0) << "what was stopped";
        EXPECT_TRUE(finish());
        const FileTree wanted = localTree(path("up")), found = list == 1 ? service.tree() : localTree(path("down"));
        FileTree wrong;  // shows only the differences: whole trees would be too long
        std::set_symmetric_difference(wanted.begin(), wanted.end(), found.begin(), found.end(),
                                      std::inserter(wrong, wrong.end()));
        EXPECT_EQ(wrong, FileTree()) << list;
    }
}
