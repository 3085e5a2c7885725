// Downloads of files and folders, from the request to the local disk.
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QScopeGuard>
#include <QThread>

#include "base/db/dbconnection.h"
#include "base/settings.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "cloud/src/facade/requests/folderscan.h"
#include "disk/clouddiskpdsmanager.h"
#include "mount/cloudmountcache.h"
#include "net/patience.h"
#include "schedule/downloadplace.h"
#include "schedule/queues.h"
#include "service/drive.h"
#include "tests/facade/facadetest.h"
#include "tests/platform/fulldisk.h"
#include "tests/schedule/fakedisk.h"
#include "transfer/downloadinprogress.h"
#include "transfer/targetfolder.h"

// Drives downloads through disk() against a test service and checks what ends up in a local
// directory. The common path is to put files at the service, set a fault, a delay or a hook, call
// downloadEx(), and take the root task from cache().book(). The work goes on in other threads, so
// the tests wait with eventually() for a status or an error and then compare localTree() with
// service.tree(). Faults and hooks have to be set before downloadEx(), because a scan may begin at
// once. Queues, settings and the task book are shared objects, so tests that close a line or a
// gate open it again.
class WayDown : public FacadeTest {
protected:
    // Takes the id and the size from the service at the time of the call, so the item must have
    // been put before. A request that is kept while the file changes still has the old size. The
    // name is what follows the last slash; without a slash lastIndexOf() gives -1, and mid(0)
    // takes the whole item.
    CloudH5DownloadRequest ask(const QString& item, int type = CloudH5DownloadRequest::File) {
        CloudH5DownloadRequest request;
        request.sid = service.drive().id(item);
        request.name = item.mid(item.lastIndexOf('/') + 1);
        request.type = type;
        request.pdsListing = 1;
        // A folder is requested with size 0, because its size isn't known from the request;
        // downloadEx() asks the service for it.
        request.size = type == CloudH5DownloadRequest::File ? service.read(item).size() : 0;
        return request;
    }
    // Gives six folders with one file each. Because downloadEx() asks for the size of each folder
    // in turn, a test can interfere in the middle of these requests, for example at the third.
    QVector<CloudH5DownloadRequest> putAndAskForFolders() {
        QVector<CloudH5DownloadRequest> folders;
        for (const QString name : {"0", "1", "2", "3", "4", "5"}) {
            service.put(name + "/a.txt", "text");
            folders << ask(name, CloudH5DownloadRequest::Folder);
        }
        return folders;
    }
    // Downloads a folder "a" whose scan fails while files in "a/b" are still missing. The user stops "a/b" (type 2) or
    // clears it from the finished list (type 3). Then "a" is started again and finishes.
    CloudFileBasePtr stopInHalfListed(int type) {
        service.put("a/b/file", "text");
        service.put("a/b/c/file", "text");
        // Downloads are slowed down, so that "a/b/file" is still missing when the scan fails and
        // stop() is called.
        service.slow(1, {"/download", {}, 1, Requests::Always});
        // The first two listings, of "a" and "a/b", succeed. Those from the third on fail, so
        // "a/b/c" stays unlisted and the root gets an error.
        service.fail(500, {"/file/list", {}, 3, Requests::Always});
        EXPECT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
        const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
        EXPECT_TRUE(eventually([&] { return root->error != 0; }));
        // "a/b" is the only child of "a", so first() is sure to be that folder.
        const CloudFileBasePtr folder = cache().book().children(root->getlsid()).first();
        // The folder's own task is expected to be finished here, although a file below it hasn't
        // arrived. This is the state in which stop() has to treat what is still on its way.
        EXPECT_TRUE(eventually([&] { return folder->status == STATUS_DOWN_FINISH; }));
        disk().stop(QVector<QString>{folder->getlsid()}, type, false);
        // Only after stop() may the service work normally again. Otherwise the files could arrive
        // before they are stopped, and the tests would show nothing.
        service.clearFaults();
        disk().start(QVector<QString>{root->getlsid()}, 2, false);
        EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
        return root;
    }
    // Runs the step after the requested folder has been listed and before the service answers the
    // next listing. That is the first subfolder's, as long as the requested folder fits on one
    // page. The step runs while a scan waits for its answer, so it can change the service, the
    // tasks or the local files at that exact point.
    void beforeTheSecondList(const std::function<void()>& step) { service.before({"/file/list", {}, 2}, step); }
    // Counts over the whole test, so the expected number grows with each opening. Only notices for
    // "down/a.txt" count; a notice with another path would leave the number as it is.
    int opened() const {
        int count = 0;
        for (const Told& told : told()) count += told.event == EventOpenFile && told.text == path("down/a.txt");
        return count;
    }
};

// The name "a" is taken locally by an empty folder, so the download has to go to "a (1)" and must
// leave the existing folder alone.
TEST_F(WayDown, AFolderArrivesWholeUnderAFreeName) {
    // 120 files don't fit on one page of a listing, so the scan has to read a second page.
    for (int i = 0; i < 120; i++) service.put(QString("a/many/f%1").arg(i), QByteArray::number(i));
    service.put("a/b/c/deep.txt", "deep");
    service.drive().makeFolder("a/empty/too");
    const FileTree there = service.tree();
    QDir().mkpath(path("down/a"));
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const auto root = cache().book().listed(Direction::Down).first();
    EXPECT_EQ(root->getlocalPath(), path("down/a (1)"));
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
    // rmdir() removes only an empty folder. If a file had come into the old "a", the folder would
    // stay, the renaming would fail and the trees would differ.
    QDir().rmdir(path("down/a"));
    QDir().rename(path("down/a (1)"), path("down/a"));
    EXPECT_EQ(there, localTree(path("down")));
    // The 120 files of "a/many" and "deep.txt" make 121. Folders aren't counted.
    EXPECT_EQ(root.staticCast<CloudFolder>()->scanFileCount, 121);
}

// The scan ran out of memory: the file got its task, but no row in the database. The next start must still download the
// file.
TEST_F(WayDown, WhatAScanHadFoundWhenItThrewArrivesWithTheNextStart) {
    service.put("a/file", "text");
    // Even the first listing fails, so this scan creates no task for the file. The test then adds
    // one by hand, in exactly the state it needs.
    service.fail(500, {"/file/list", {}, 1, Requests::Always});
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
    ASSERT_TRUE(eventually([&] { return root->error != 0; }));
    const auto found = QSharedPointer<CloudFile>::create();
    found->setlsid("found");
    found->setsid(service.drive().id("a/file"));
    found->setname("file");
    // The file lies directly in the requested folder, so its parent and the task it was requested
    // with are the same root.
    found->setplsid(root->getlsid());
    found->setsourceLsid(root->getlsid());
    found->accountId = root->accountId.loadAcquire();
    found->operType = OperDownload;
    found->status = STATUS_DOWN_WAIT;
    // The path is made from the task itself, so it comes after the fields that identify the file.
    found->setlocalPath(partialDownloadPath(root->getlocalPath(), *found));
    ASSERT_TRUE(cache().addCache(found));
    service.clearFaults();
    // The new scan finds "a/file" under the same service id as the task made by hand. It has to
    // see to it that this task is carried out and not pass over it as already known.
    disk().start(QVector<QString>{root->getlsid()}, 2, false);
    EXPECT_TRUE(eventually([&] { return localTree(path("down")) == service.tree(); }));
}

// A host may use user ids of its own, which the library doesn't know. A download that names such an id must still
// arrive.
TEST_F(WayDown, WhatAPageRequestsUnderAnUnknownNumberArrives) {
    service.put("a.txt", "text");
    // Any number other than that of the current login will do; the next one is certain to differ.
    const int number = user() + 1;
    ASSERT_EQ(disk().downloadEx({ask("a.txt")}, number, path("down"), {}), 0);
    EXPECT_TRUE(eventually([&] { return localTree(path("down")) == service.tree(); }));
    service.mounted().put("a.txt", "text");
    CloudH5DownloadRequest request = ask("a.txt");
    // ask() fills in the id of the normal drive. The file of the same name on the mounted drive
    // has another one, so it is replaced here.
    request.sid = service.mounted().id("a.txt");
    ASSERT_EQ(disk().mountDownloadEx({request}, number, path("mounted"), "batch"), 0);
    // Both drives hold the same "a.txt" with the same text, so the tree of the normal drive also
    // serves as the expectation for the mounted one.
    EXPECT_TRUE(eventually([&] { return localTree(path("mounted")) == service.tree(); }));
}

// The same host's program ends before the downloads have arrived. They must still be in its lists, and go on.
TEST_F(WayDown, WhatAPageRequestsUnderAnUnknownNumberGoesOnLater) {
    const int number = user() + 1;
    // Asks for list 2, where unfinished downloads appear, and takes the total from the answer. The
    // number covers tasks of both drives, so one downloadEx() and one mountDownloadEx() make 2.
    const auto listed = [number] {
        QJsonValue page;
        disk().h5transferListNew(number, 2, {}, 1, 10, page, 0, {}, 0);
        return page["totalRecord"].toInt();
    };
    const QByteArray bytes(1 << 20, 'a');
    service.put("a.bin", bytes);
    service.mounted().put("a.bin", bytes);
    // A mebibyte at this pace is still on its way when the logout comes, so both tasks have to be
    // taken up again later.
    service.slow(1000);
    CloudH5DownloadRequest mounted = ask("a.bin");
    mounted.sid = service.mounted().id("a.bin");
    ASSERT_EQ(disk().downloadEx({ask("a.bin")}, number, path("down"), {}), 0);
    ASSERT_EQ(disk().mountDownloadEx({mounted}, number, path("mounted"), "batch"), 0);
    EXPECT_EQ(listed(), 2);
    ASSERT_EQ(disk().accountLoginOut(), 0);
    // The logout has emptied the lists in memory. So the 2 counted after loadListData() can only
    // come from what was stored.
    EXPECT_EQ(listed(), 0);
    disk().loadListData();
    EXPECT_EQ(listed(), 2);
    service.clearFaults();
    // Ends the answers that are still being sent slowly, so that the downloads go on with new
    // connections.
    service.dropConnections();
    EXPECT_TRUE(eventually([&] { return localTree(path("down")) == service.tree(); }));
    EXPECT_TRUE(eventually([&] { return localTree(path("mounted")) == service.tree(); }));
}

// After some logins the library has no user id. A download that names the id of an earlier login must still arrive.
TEST_F(WayDown, WhatIsRequestedAfterALoginWithoutANumberArrives) {
    service.put("a.txt", "text");
    const int number = user();
    // -1 stands for a login without a user id. The tasks are loaded after it, as they would be
    // after such a login.
    AccountManager::instance()->setCurrentUserID(-1);
    disk().loadListData();
    ASSERT_EQ(disk().downloadEx({ask("a.txt")}, number, path("down"), {}), 0);
    EXPECT_TRUE(eventually([&] { return localTree(path("down")) == service.tree(); }));
    // The account manager is a single shared object, so the id is put back before the test ends.
    AccountManager::instance()->setCurrentUserID(number);
}

// The user logs out while the request asks the service for the sizes of the folders. After the next login, all folders
// must arrive.
TEST_F(WayDown, FoldersArriveThatALogoutFindsBeingRequested) {
    const auto folders = putAndAskForFolders();
    // Starts with 1, so that 0 can only mean that the logout has run and succeeded.
    std::atomic<int> left{1};
    // The third of six size requests: some folders have their size by then, others don't. The
    // logout runs while downloadEx() is still waiting for this answer.
    service.before({"/file/statsDir", {}, 3}, [&] { left = disk().accountLoginOut(); });
    // The request still has to report success. Its folders belong to the stored tasks, which
    // loadListData() brings back below.
    EXPECT_EQ(disk().downloadEx(folders, user(), path("down"), {}), 0);
    EXPECT_TRUE(eventually([&] { return left == 0; }));
    disk().loadListData();
    EXPECT_TRUE(eventually([&] { return localTree(path("down")) == service.tree(); }));
}

// downloadEx() asks the service for the size of each folder. After a request without an answer, it must stop asking.
TEST_F(WayDown, FoldersWaitForNoSizesOnceNobodyAnswers) {
    const auto folders = putAndAskForFolders();
    const Requests sizes{"/file/statsDir", {}, 1, Requests::Always};
    std::atomic<int> inVain{0};
    // Counts only the requests of downloadEx(): the scans ask later, when there are tasks.
    service.before(sizes, [&] { inVain += cache().book().all().isEmpty(); });
    service.loseAnswer(sizes);
    EXPECT_EQ(disk().downloadEx(folders, user(), path("down"), {}), 0);
    // The first of the six requests gets no answer, and the other five aren't made. With one wait
    // per folder, the caller would be held up six times as long.
    EXPECT_EQ(inVain, 1);
    // The answers about sizes are still being lost here, so the folders have to arrive without
    // their sizes being known.
    EXPECT_TRUE(eventually([&] { return localTree(path("down")) == service.tree(); }));
}

// Listings begin with the latest change. So a file that changes during the listing moves to a page that has been read
// already. The scan must find it there.
TEST_F(WayDown, AFileThatChangesWhileItsFolderIsListedArrives) {
    // Putting a file again under the same path counts as a change, even with the same text, and
    // moves it to the front of the listing.
    const auto put = [this](int i) { service.put(QString("a/%1").arg(i), QByteArray::number(i)); };
    for (int i = 0; i < 120; i++) put(i);
    // Wait for the next second, so that changed files come first: listings give times in whole seconds.
    const qint64 second = QDateTime::currentSecsSinceEpoch();
    ASSERT_TRUE(eventually([&] { return QDateTime::currentSecsSinceEpoch() > second; }));
    // The change comes right after the first page has been answered, so "a/0" moves to a place
    // that the scan has passed. When the scan looks at the beginning again, it first meets a page
    // without anything new. If it stopped there, "a/0" would be missing.
    service.after({"/file/list"}, [&] {
        service.put("a/0", "changed");
        for (int i = 20; i < 120; i++) put(i);  // now a whole page of known files comes before "a/0"
    });
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    EXPECT_TRUE(eventually([&] { return service.tree() == localTree(path("down")); }));
}

// Two items change places during the scan. "moves up" goes into a folder that has been listed
// already, and "file" goes into one that is listed next. The first must not be missed, and the
// second must not be downloaded twice.
TEST_F(WayDown, WhatIsMovedWhileItsFolderIsListedArrivesOnce) {
    service.put("a/file", "text");
    service.put("a/folder/moves up", "text");
    beforeTheSecondList([&] {
        H5MoveContentsParam move;
        QString taskId;
        // Both moves are complete before the service answers the listing of "a/folder". That
        // listing therefore shows "file", which the scan already knows from "a", and no longer
        // shows "moves up".
        for (const auto& [from, to] : {std::pair("a/folder/moves up", "a"), std::pair("a/file", "a/folder")}) {
            move.fileIds = QStringList(service.drive().id(from));
            move.dstDirId = service.drive().id(to);
            EXPECT_EQ(pds()->batchMove(move, taskId), 0);
        }
    });
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(QDir(path("down/a")).entryList(QDir::Files, QDir::Name), QStringList({"file", "moves up"}));
    // "file" keeps the local place it was given first, although it now lies in "a/folder" at the
    // service. So the local folder stays empty.
    EXPECT_TRUE(QDir(path("down/a/folder")).isEmpty());
}

// The user stops a folder in the requested folder. The requested folder must still be finished, even if it contains
// nothing else.
TEST_F(WayDown, AFolderThatIsStoppedWhileItIsListedBlocksNothing) {
    for (const bool isAlone : {true, false}) {
        const QString top = isAlone ? "alone" : "a";
        service.put(top + "/b/c/file", "text");
        if (!isAlone) service.put(top + "/file", "text");
        service.clearFaults();
        beforeTheSecondList([&] {
            // The second round finds the root of the first round still in the list, so the newest
            // one has to be taken from the end.
            const CloudFileBasePtr root = cache().book().listed(Direction::Down).last();
            // When the second listing is requested, only "b" has been found below the root. So
            // first() is that folder, and its file isn't known yet.
            disk().stop(QVector<QString>{cache().book().foldersBelow(root->getlsid()).first()->getlsid()}, 2, false);
        });
        ASSERT_EQ(disk().downloadEx({ask(top, CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
        const CloudFileBasePtr root = cache().book().listed(Direction::Down).last();
        // Waiting for an error as well ends a failed run at once, and the next line then prints
        // the error. Waiting for the finished status alone would only run out of time.
        EXPECT_TRUE(eventually([&] { return task::isOver(root->status) || root->error; }));
        EXPECT_EQ(root->status, STATUS_DOWN_FINISH) << root->error;
        // The file exists only in the second round. In the first, the requested folder is "alone",
        // and nothing at all was put into "a".
        EXPECT_EQ(QFile::exists(path("down/a/file")), !isAlone);
    }
}

// A folder stopped before any file has arrived has nothing to show for itself. It must appear
// neither among the unfinished downloads (list 2) nor among the finished ones (list 3).
TEST_F(WayDown, AFolderThatIsStoppedBeforeAnythingHasArrivedIsInNoList) {
    for (const char* name : {"a/one", "a/two"}) service.put(name, "text");
    service.slow(1, {"/download", {}, 1, Requests::Always});  // so that no file arrives before the stop
    std::atomic<bool> isStopped{false};
    // The stop happens when the first download reaches the service, so there are tasks at work but
    // no file is complete. The flag tells the test's own thread that stop() has returned.
    service.before({"/download"}, [&] {
        disk().stop(lsidsOf(cache().book().listed(Direction::Down)), 2, false);
        isStopped = true;
    });
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    ASSERT_TRUE(eventually([&] { return isStopped.load(); }));
    for (const int list : {2, 3}) {
        QJsonValue page;
        EXPECT_EQ(disk().h5transferListNew(user(), list, {}, 1, 100, page, 0, {}, 0), 0);
        EXPECT_TRUE(page.toObject()["records"].toArray().isEmpty()) << list;
    }
}

// The user stops a folder whose last file has all its bytes, but not its final name yet. The list of finished
// tasks must show the folder as partly downloaded.
TEST_F(WayDown, AFolderThatIsStoppedBeforeItsLastFileIsThereIsListedAsDoneInPart) {
    FakeDisk transfers;
    // A file named "late" doesn't end, so "empty" and "placed" each keep one file in work until
    // the user stops them.
    transfers.block("late");
    service.put("empty/file", "text");
    // Without any bytes, this file has all of them from the start. It covers the case in which the
    // sizes alone can't tell that it is unfinished.
    service.put("empty/late", "");
    service.put("placed/file", "text");
    service.put("placed/late", "text");
    service.put("failed/bad", "text");
    // Tells when a folder has reached the state to be stopped in. For "empty" and "placed" that is
    // one finished file and one being downloaded; for "failed" it is one failed file and none
    // left. The scan has to be complete, because the counts could still grow before that.
    const auto hasOneLeft = [](const CloudFileBasePtr& task) {
        const auto root = task.staticCast<CloudFolder>();
        const int ended = root->finishedChildCount + root->errorChildCount;
        return root->scanFinished == SCAN_COMPLETE && ended == 1 &&
               (root->errorChildCount || root->downloadingChildCount == 1);
    };
    // stop() can be called with the ids of the tasks or with their lsids. Each way gets its own
    // round and must lead to the same rows.
    for (const bool isById : {false, true}) {
        QVector<CloudH5DownloadRequest> folders;
        for (const char* name : {"empty", "placed", "failed"}) folders << ask(name, CloudH5DownloadRequest::Folder);
        transfers.answer("bad", task::Failed);
        ASSERT_EQ(disk().downloadEx(folders, user(), path("down"), {}), 0);
        const auto roots = cache().book().listed(Direction::Down);
        ASSERT_TRUE(eventually([&] { return std::all_of(roots.begin(), roots.end(), hasOneLeft); }));
        // Makes the blocked files look as if all their bytes had come, while they still lack their
        // final names. For "placed/late" that means 4 of 4 bytes.
        for (const CloudFileBasePtr& file : cache().book().inWork(Direction::Down))
            cache().book().setCurrentSize(file->getlsid(), file->size);
        isById ? disk().stop(idsOf(roots), 2, false) : disk().stop(lsidsOf(roots), 2, false);
        for (const char* when : {"at once", "after a restart"}) {
            QJsonValue page;
            EXPECT_EQ(disk().h5transferListNew(user(), 3, {}, 1, 100, page, 0, {}, 0), 0);
            const QJsonArray rows = page.toObject()["records"].toArray();
            EXPECT_EQ(rows.size(), roots.size()) << when << isById;
            for (const QJsonValue& row : rows)
                EXPECT_EQ(row["errorCode"].toInt(), task::OnlyPartDone) << qPrintable(row["name"].toString()) << when;
            // Logging out and loading again makes the second pass read the rows from the database.
            // So the error must have been stored and not only set in memory.
            EXPECT_EQ(disk().accountLoginOut(), 0);
            disk().loadListData();
        }
        // Clears the finished list. Otherwise the next round would find the old roots beside its
        // own three, and the number of rows wouldn't match.
        disk().stopAll(3, {});
    }
}

// When the last missing file is stopped, no other file will end and so finish the folder. The stop
// itself has to do it, and the folder counts as wholly done, because the user didn't want the
// rest.
TEST_F(WayDown, AFolderIsFinishedWhenTheUserStopsTheLastFileOfIt) {
    service.put("a/small", "text");
    service.put("a/large", QByteArray(1 << 20, 'l'));
    // At this pace the 4 bytes of "small" arrive quickly, while the mebibyte of "large" is still
    // on its way when it is stopped.
    service.slow(2000);
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
    // Looks the file up anew each time, because its task exists only once the scan has found it.
    // Until then the result is an empty lsid and the status 0, and the caller goes on waiting.
    const auto stateOf = [&root](const QString& name) {
        const auto files = cache().book().below(root->getlsid(), false);
        const auto file = std::find_if(files.begin(), files.end(), [&](const auto& f) { return f->getname() == name; });
        return file == files.end() ? QPair<QString, int>() : qMakePair((*file)->getlsid(), int((*file)->status));
    };
    ASSERT_TRUE(eventually(
        [&] { return root->scanFinished == SCAN_COMPLETE && stateOf("small").second == STATUS_DOWN_FINISH; }));
    disk().stop(QVector<QString>{stateOf("large").first}, 2, false);
    // There is no waiting here: the folder must be finished by the time stop() returns.
    EXPECT_EQ(root->status, STATUS_DOWN_FINISH);
    QJsonValue page;
    EXPECT_EQ(disk().h5transferListNew(user(), 3, {}, 1, 100, page, 0, {}, 0), 0);
    const QJsonArray rows = page.toObject()["records"].toArray();
    ASSERT_EQ(rows.size(), 1);
    // One file has arrived and none is missing any more, so the row has no error. A folder that is
    // itself stopped too early gets task::OnlyPartDone instead.
    EXPECT_EQ(rows[0].toObject()["errorCode"].toInt(), 0);
}

// The service still has the stopped file, so the second scan finds it again. It has to remember
// that the user didn't want it.
TEST_F(WayDown, AFileThatIsStoppedDoesntComeBackWithTheNextScan) {
    service.put("a/file", "text");
    service.drive().makeFolder("a/folder");
    service.slow(1, {"/download", {}, 1, Requests::Always});
    // The listing of "a" succeeds and that of "a/folder" fails. So the file has its task, and the
    // root has an error from which it can be started again.
    service.fail(500, {"/file/list", {}, 2, Requests::Always});
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
    ASSERT_TRUE(eventually([&] { return root->error != 0; }));
    disk().stop(QVector<QString>{cache().book().below(root->getlsid(), false).first()->getlsid()}, 2, false);
    service.clearFaults();
    disk().start(QVector<QString>{root->getlsid()}, 2, false);
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
    // All kinds of entries are listed, so a partial file left behind by the stopped download would
    // also make the test fail.
    EXPECT_EQ(QDir(path("down/a")).entryList(QDir::AllEntries | QDir::NoDotAndDotDot), QStringList("folder"));
}

// The user clears a downloaded file from the list. The next scan must not download it again, because the user may have
// edited it.
TEST_F(WayDown, AFileThatIsClearedFromTheListIsntFetchedOverItself) {
    service.put("a/file", "text");
    service.drive().makeFolder("a/folder");
    // Holds back the second listing until the file is complete. The same listing then fails, so
    // the root is left with an error and a finished file.
    beforeTheSecondList([&] {
        const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
        const CloudFileBasePtr file = cache().book().below(root->getlsid(), false).first();
        EXPECT_TRUE(eventually([&] { return file->status == STATUS_DOWN_FINISH; }));
    });
    service.fail(500, {"/file/list", {}, 2, Requests::Always});
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
    ASSERT_TRUE(eventually([&] { return root->error != 0; }));
    const CloudFileBasePtr file = cache().book().below(root->getlsid(), false).first();
    ASSERT_EQ(file->status, STATUS_DOWN_FINISH);
    disk().stop(QVector<QString>{file->getlsid()}, 3, false);
    int total = 0;
    // The row must be gone from the finished list, but the task has to leave enough behind for the
    // next scan to know the file.
    EXPECT_FALSE(cache().book().finishedPage(root->getlsid(), 0, 9, total).contains(file->getlsid()));
    // The edited text shows whether the file was fetched again, since a second download into its
    // place would bring back "text".
    writeFile(path("down/a/file"), "edited");
    service.clearFaults();
    disk().start(QVector<QString>{root->getlsid()}, 2, false);
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(readFile(path("down/a/file")), "edited");
}

// Clearing a folder from the finished list isn't the same as stopping it. Its own task may be
// finished while files below it are still on their way, and these have to arrive.
TEST_F(WayDown, WhatIsOnItsWayToAFolderThatIsClearedFromTheListArrives) {
    stopInHalfListed(3);
    EXPECT_EQ(localTree(path("down")), service.tree());
}

// The same steps with type 2: now the user has stopped the folder, so its files have to go and the
// second scan must not bring them back. The root still has to finish without them.
TEST_F(WayDown, AFolderThatIsStoppedDoesntGoOnWithTheNextScan) {
    const CloudFileBasePtr root = stopInHalfListed(2);
    EXPECT_TRUE(cache().book().below(root->getlsid(), false).isEmpty()) << "no file is left, nor a row of one";
}

// downloadEx() asks for the folder's size while the file still exists, but the listing is empty. A
// folder that waited for the number of files it was told of would never finish.
TEST_F(WayDown, AFolderThatIsEmptiedBeforeItIsListedIsDownloadedEmpty) {
    service.put("a/file", "text");
    service.before({"/file/list"}, [&] { service.drive().remove("a/file"); });
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
}

// The listing of "a" still names "a/folder", and the service then knows nothing of it. A folder
// that has gone in between is no reason for an error, so the rest must finish normally.
TEST_F(WayDown, AFolderThatIsRemovedBeforeItIsListedFailsNothing) {
    service.put("a/file", "text");
    service.put("a/folder/file", "text");
    beforeTheSecondList([&] { service.drive().remove("a/folder"); });
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
    EXPECT_TRUE(eventually([&] { return task::isOver(root->status) || root->error; }));
    EXPECT_EQ(root->status, STATUS_DOWN_FINISH) << root->error;
}

// Some of the service's computers learn of new folders late, and say until then that these don't exist.
TEST_F(WayDown, ANewFolderArrivesWholeOrFails) {
    // Lets the pauses between tries have their full length, because the second download has to
    // hold out until the service has learned of the folder.
    NetClient::setPausePercent(100);
    service.put("a/folder/file", "text");
    // Only what lies in "a" is to count as new, so the requested folder itself is made an hour
    // old.
    service.drive().makeOlder("a", 3600);
    const auto download = [&] {
        EXPECT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
        const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
        EXPECT_TRUE(eventually([&] { return task::isOver(root->status) || root->error; }));
        return root->error.loadAcquire();
    };
    service.agreeLate(600'000);
    // With this delay the service doesn't admit within the test that "a/folder" exists. The
    // download must report an error, since a success would hide that a file is missing.
    EXPECT_NE(download(), 0);
    service.agreeLate(0);
    // The new folder is made while there is no delay, and the short delay is set afterwards. So
    // this time the folder becomes known while the scan is still trying.
    service.put("a/new/file", "text");
    service.agreeLate(1000);
    EXPECT_EQ(download(), 0);
    // The second request has to go on in the same local folder. If it had begun another one, there
    // would be an "a (1)", and the trees would differ.
    EXPECT_EQ(localTree(path("down")), service.tree());
}

// The scan has to recognize files and folders by their ids at the service. If it went by names,
// the renamed ones would be downloaded again, and the new file "folder" would be taken for the old
// folder.
TEST_F(WayDown, WhatGetsAnotherNameBetweenTwoScansIsDownloadedOnce) {
    service.put("a/file", "text");
    service.put("a/folder/file", "text");
    // Taken before the renaming, because what the first scan has found keeps its local names.
    const FileTree there = service.tree();
    service.fail(500, {"/file/list", {}, 2, Requests::Always});
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
    ASSERT_TRUE(eventually([&] { return root->error != 0; }));
    service.drive().misname("a/file", "another");
    service.drive().misname("a/folder", "file");
    service.put("a/folder", "new");
    service.clearFaults();
    disk().start(QVector<QString>{root->getlsid()}, 2, false);
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
    // The new file is called "folder", and the local folder of this name still belongs to the
    // renamed item. So the file gets the next free name.
    EXPECT_EQ(readFile(path("down/a/folder (1)")), "new");
    // Without this one new file, the local tree has to be exactly what the first scan saw.
    QFile::remove(path("down/a/folder (1)"));
    EXPECT_EQ(localTree(path("down")), there);
}

// Between two scans, "file" is renamed at the service, and a new "file" is added. The second scan finds the new one
// first. It must leave the local name to the older one.
TEST_F(WayDown, ANewFileLeavesAlonePlacesOfTheNextPage) {
    service.put("a/file", "old");
    service.drive().makeFolder("a/folder");
    service.fail(500, {"/file/list", {}, 2, Requests::Always});
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
    ASSERT_TRUE(eventually([&] { return root->error != 0; }));
    service.drive().misname("a/file", "another");
    // These files are newer than the old one and fill the first page. So the scan comes upon the
    // new "file" before it has seen again, under the name "another", the file to which the local
    // name belongs.
    for (int i = 0; i < 120; i++) service.put(QString("a/%1").arg(i), "text");
    service.put("a/file", "new");
    service.clearFaults();
    disk().start(QVector<QString>{root->getlsid()}, 2, false);
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(readFile(path("down/a/file")), "old");
    EXPECT_EQ(readFile(path("down/a/file (1)")), "new");
}

// A file is deleted after the service has counted the files. The scan must not go on looking for it.
TEST_F(WayDown, AFolderIsListedTwiceAtMost) {
    for (int i = 0; i < 450; i++) service.put(QString("a/%1").arg(i), "text");
    // The listing now has 449 files where 450 were counted. A scan that repeated itself until the
    // numbers agree would not end.
    service.before({"/file/list"}, [&] { service.drive().remove("a/0"); });
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
    EXPECT_TRUE(eventually([&] { return task::isOver(root->status) || root->error; }));
    // Two passes over five pages make 10 requests, and the limit of 15 leaves room for looking at
    // the first page again. A third full pass would reach it.
    EXPECT_LT(service.requests("/file/list"), 3 * 5) << "of five pages; the first is looked at again each time";
}

// The second scan finds the stopped folder again, but must not download it.
TEST_F(WayDown, AFolderArrivesWithoutWhatWasStoppedInIt) {
    service.put("a/unwanted/file", "text");
    service.put("a/b/file", "text");
    // The listing of "a" succeeds, so both subfolders have tasks, but neither of them has been
    // listed when the root pauses.
    service.fail(404, {"/file/list", {}, 2, Requests::Always});
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const auto root = cache().book().listed(Direction::Down).first();
    ASSERT_TRUE(eventually([&] { return root->status == STATUS_DOWN_PAUSE; }));
    service.clearFaults();
    const auto stopped = cache().getDownTaskInCache(root->getlsid(), "unwanted", service.drive().id("a/unwanted"));
    cache().book().setStatus({stopped->getlsid()}, STATUS_DOWN_STOP);  // as if stopped before the local folder was made
    disk().start(QVector<QString>{root->getlsid()}, 2, false);
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(readFile(path("down/a/b/file")), "text");
    EXPECT_FALSE(QFile::exists(path("down/a/unwanted/file")));
}

// The page asks for the state of its tasks when it gets a message. A message sent before the
// worker has let go of the file would make it show the old state.
TEST_F(WayDown, ThePageIsToldWhenAPauseTakesEffect) {
    disk().h5SetCurrentUserId(user());
    service.put("a", 1'000'000);
    service.slow(50'000);
    ASSERT_EQ(disk().downloadEx({ask("a")}, user(), path("down"), {}), 0);
    const CloudFileBasePtr file = cache().book().listed(Direction::Down).first();
    // Once bytes have arrived, a worker is certainly busy with the file. The pause then takes
    // effect only when that worker has stopped, which is the case to be tested.
    ASSERT_TRUE(eventually([&] { return file->currentSize > 0; }));
    std::atomic<bool> isShownAsHeld{false};
    // Reads the status at the moment of the message. A message that comes too early leaves the
    // flag false, and one sent after the change sets it.
    whenTold.set([&](int event, void*) {
        if (event == EventPageMessage) isShownAsHeld = file->status == STATUS_DOWN_PAUSE;
    });
    disk().pauseAll(2);
    EXPECT_TRUE(eventually([&] { return isShownAsHeld.load(); }));
    // The hook refers to variables of this test, so it has to go before they do.
    whenTold.set({});
}

// An unchanged file is opened from the disk, without a second download and without a second task.
// Once the service has other content, the local copy is brought up to date under the same name.
TEST_F(WayDown, AFileThatIsOpenedAgainIsFetchedOnlyIfItHasChanged) {
    service.put("a.txt", "text");
    // openFile() is given no target folder, so the file goes to the default one.
    disk().setDefaultDownloadDir(path("down"));
    CloudH5DownloadRequest request = ask("a.txt");
    request.openMode = 1;
    EXPECT_EQ(disk().openFile(user(), request, false), 0);
    EXPECT_TRUE(eventually([&] { return opened() == 1; }));
    EXPECT_EQ(readFile(path("down/a.txt")), "text");
    EXPECT_EQ(disk().openFile(user(), request, false), 0);
    // There is no waiting for this notice: the file is there already, so it must come before
    // openFile() returns.
    EXPECT_EQ(opened(), 2) << "at once";
    EXPECT_EQ(cache().book().all().size(), 1);
    service.put("a.txt", "newer text");
    // "newer text" has 10 bytes. The request was made when the file had 4, so its size has to be
    // brought up to date by hand.
    request.size = 10;
    EXPECT_EQ(disk().openFile(user(), request, false), 0);
    EXPECT_TRUE(eventually([&] { return opened() == 3; }));
    EXPECT_EQ(readFile(path("down/a.txt")), "newer text");
}

// Both requests have the same file id and differ only in version and size. They must become two
// tasks, and the version has to be stored, or the older one would come back with the current
// content after the restart.
TEST_F(WayDown, AnOlderVersionComesBesideTheCurrentOneAlsoAfterARestart) {
    service.put("a.txt", "old");
    service.put("a.txt", "newer");
    CloudH5DownloadRequest current = ask("a.txt"), old = current;
    QString versions;
    ASSERT_EQ(pds()->getFileVerInfo(old.sid, {}, versions), 0);
    old.version = QJsonDocument::fromJson(versions.toUtf8())["data"]["items"][0]["revisionId"].toString();
    old.size = 3;
    // Slows everything down, so that both files are still unfinished at the logout and have to be
    // taken up from the database.
    service.slow(1);
    ASSERT_EQ(disk().downloadEx({current, old}, user(), path("down"), {}), 0);
    EXPECT_EQ(disk().accountLoginOut(), 0);
    service.clearFaults();
    disk().loadListData();
    EXPECT_TRUE(eventually([&] { return readFile(path("down/a.txt")) == "newer"; }));
    // For a file, the number goes before the ending: "a (1).txt".
    EXPECT_TRUE(eventually([&] { return readFile(path("down/a (1).txt")) == "old"; }));
}

// The stored tasks have lost the two columns that link them with the requested folder. The link
// has to be found again after the login, or the folder wouldn't notice that its last file has
// arrived.
TEST_F(WayDown, AFolderThatAnOlderVersionHasBegunEndsWhenAllOfItHasArrived) {
    service.put("a/1.txt", "one");
    service.put("a/b/2.txt", "two");
    service.slow(1, {"/download", {}, 1, Requests::Always});
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    // Keeps the lsid and not the task, because the login below loads the tasks anew. at() then
    // finds the one that is current.
    const QString root = cache().book().listed(Direction::Down).first()->getlsid();
    ASSERT_TRUE(eventually([&] { return cache().at(root)->scanFinished == SCAN_COMPLETE; }));
    // Logs in with a task table that lacks these two columns. The scan is complete by now, so no
    // further scan is needed to supply what they held.
    logInWithout({"sourceId", "sourceLsid"}, "DownUpTasks");
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return cache().at(root)->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(localTree(path("down")), service.tree());
}

// The host's hook for "a.txt" starts another download and waits for it. This works only if the
// hook is called without holding what the other download needs.
TEST_F(WayDown, AHookForOneFileMayWaitForAnother) {
    service.put("a.txt", "a");
    service.put("b.txt", "b");
    std::atomic<bool> hasWaited{false};
    whenAResultComes = [&] {
        EXPECT_EQ(disk().downloadEx({ask("b.txt")}, user(), path("down"), {}), 0);
        EXPECT_TRUE(eventually([&] { return QFile::exists(path("down/b.txt")); }));
        // The run of "a.txt" must already count as ended while its hook is still busy. Otherwise a
        // logout from within a hook would wait for itself.
        EXPECT_TRUE(cache().book().awaitRuns(Direction::Down, std::chrono::seconds(10))) << "a logout does that";
        hasWaited = true;
    };
    CloudH5DownloadRequest request = ask("a.txt");
    // Only this request asks for a notice. The one for "b.txt" doesn't, so the hook isn't entered
    // a second time.
    request.notifyFlag = 1;
    EXPECT_EQ(disk().downloadEx({request}, user(), path("down"), {}), 0);
    EXPECT_TRUE(eventually([&] { return hasWaited.load(); }));
}

// After a disk was removed, an empty folder remains at its mount point. Nothing may be downloaded into it.
TEST_F(WayDown, NothingComesBeneathADiskThatHasGone) {
    service.put("a/file", "text");
    service.put("b.txt", "text");
    cache().book().shut(Gate::Loading);  // so that no worker begins
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder), ask("b.txt")}, user(), path("down"), {}), 0);
    // Notes "down" as a folder that belongs to a disk of its own. No disk is mounted there, so it
    // must be taken for the empty mount point of a missing one.
    SettingsSingleton::instance()->setValue("DownloadDisks", QStringList{path("down")});
    cache().book().open(Gate::Loading);
    const auto roots = cache().book().listed(Direction::Down);
    // The size is checked as well, because all_of() is also true for an empty list.
    const auto areAll = [&](const std::function<bool(const CloudFileBase&)>& test) {
        return roots.size() == 2 &&
               std::all_of(roots.begin(), roots.end(), [&](const auto& one) { return test(*one); });
    };
    EXPECT_TRUE(
        eventually([&] { return areAll([](const auto& one) { return one.error == task::LocalParentMissing; }); }));
    // Not even the folder "a" may have been made, so the local tree is completely empty.
    EXPECT_EQ(localTree(path("down")), FileTree());

    // Now "down" is an ordinary folder again. The failed tasks only need a new start and must then
    // arrive in the same place.
    SettingsSingleton::instance()->setValue("DownloadDisks", QStringList());
    disk().start(lsidsOf(roots), 2, false);
    EXPECT_TRUE(eventually([&] { return areAll([](const auto& one) { return one.status == STATUS_DOWN_FINISH; }); }));
    EXPECT_EQ(localTree(path("down")), service.tree());
}

// The root exists, so the only obstacle is the length of the path. The user must be told this and
// not that a folder is missing.
TEST_F(WayDown, AFolderThatLiesTooDeepForTheSystemIsRefusedForThat) {
    CloudFolder folder;
    folder.setdownRootDir(dir.path());
    // "/folder" has 7 characters, so 1000 of them make 7000, more than the 4096 that Linux allows
    // for a path.
    folder.setlocalPath(dir.path() + QString("/folder").repeated(1000));
    EXPECT_EQ(makeFolder(cache(), folder), task::LocalPathTooLong);
}

// The disk is removed during the download, but its mount point still has a folder "a". No more files may come into this
// folder, even if the request gave the target as a relative path.
TEST_F(WayDown, NothingComesIntoAFolderBeneathADiskThatGoesInTheMiddle) {
    for (int i = 0; i < 40; ++i) service.put("a/" + QString::number(i), "text");
    service.slow(1);
    // The setting holds the absolute path. The relative one of the request has to be resolved
    // before both can be compared.
    const QString down = QDir::current().relativeFilePath(path("down"));
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), down, {}), 0);
    // 41 tasks are the folder and its 40 files. By then the scan has found everything, and what
    // remains is the work of the downloads.
    ASSERT_TRUE(eventually([&] { return QFile::exists(path("down/a")) && cache().book().all().size() == 41; }));
    // No file may begin while the setting is being changed. Those already at work may still
    // finish, which is why fewer than 30 files are allowed and not none.
    cache().book().shut(Gate::Loading);
    SettingsSingleton::instance()->setValue("DownloadDisks", QStringList{path("down")});
    service.slow(0);
    cache().book().open(Gate::Loading);
    const auto root = cache().book().listed(Direction::Down).value(0);
    EXPECT_TRUE(eventually([&] { return root->error == task::LocalParentMissing; }));
    EXPECT_LT(localTree(path("down")).size(), 30u) << "only what had begun";
    SettingsSingleton::instance()->setValue("DownloadDisks", QStringList());
}

// A noted disk protects its folder as long as that folder is empty. Once the user has put
// something there, the folder counts as in use without the disk, and the note is dropped.
TEST_F(WayDown, NothingComesBeneathAMissingDiskUnlessItsFolderIsInUseWithoutIt) {
    service.put("a.txt", "text");
    disk().setDefaultDownloadDir(path("down"));
    const auto disks = [] { return SettingsSingleton::instance()->getValue("DownloadDisks").toStringList(); };
    // "/proc" is a file system of its own, so the link makes "down" look like a folder on another
    // disk. No real disk has to be mounted for this.
    QFile::link("/proc", path("down"));
    chooseForDownloads(path("down"));
    EXPECT_EQ(disks(), QStringList{path("down")});
    // An ordinary empty folder takes the place of the link, as remains when a disk has been
    // removed.
    QFile::remove(path("down"));
    QDir().mkpath(path("down"));
    CloudH5DownloadRequest request = ask("a.txt");
    request.openMode = 1;
    for (const bool isMount : {false, true}) {
        EXPECT_EQ(disk().openFile(user(), request, isMount), 0);
        // The normal and the mounted drive keep their tasks in separate stores of different types.
        // The casts give both branches the common base type that the conditional needs.
        TaskStore& store =
            isMount ? static_cast<TaskStore&>(*CloudMountCache::instance()) : static_cast<TaskStore&>(cache());
        EXPECT_TRUE(eventually([&] {
            const auto tasks = store.book().all();
            return tasks.size() == 1 && tasks[0]->error == task::LocalParentMissing;
        })) << isMount;
    }
    // The target lies one level deeper and doesn't exist yet. The check must also look at the
    // folders above it, or "below" would be created on the wrong disk.
    EXPECT_EQ(disk().downloadEx({ask("a.txt")}, user(), path("down/below"), {}), 0);
    EXPECT_TRUE(eventually([] {
        const auto tasks = cache().book().all();
        return tasks.size() == 2 && tasks[1]->error == task::LocalParentMissing;
    }));
    EXPECT_EQ(localTree(path("down")), FileTree());

    // A single file of the user's makes the folder count as used. The next request then goes
    // through and also removes the entry from the setting.
    put("down/letter", "The user has given the disk up.");
    EXPECT_EQ(disk().downloadEx({ask("a.txt")}, user(), path("down/below"), {}), 0);
    EXPECT_TRUE(eventually([&] { return readFile(path("down/below/a.txt")) == "text"; }));
    EXPECT_EQ(disks(), QStringList());
}

// The same file for the same target becomes one task, whether it is requested twice in one call or
// again later.
TEST_F(WayDown, TwoRequestsForOneFileAreOneTask) {
    service.put("a.txt", "text");
    service.slow(1);
    EXPECT_EQ(disk().downloadEx({ask("a.txt"), ask("a.txt")}, user(), path("down"), {}), 0);
    CloudH5DownloadRequest curious = ask("a.txt");
    // Only the last request asks for a notice. The task that exists already has to take over this
    // wish, or the host would never hear of the result.
    curious.notifyFlag = 1;
    EXPECT_EQ(disk().downloadEx({curious}, user(), path("down"), {}), 0);
    EXPECT_EQ(cache().book().all().size(), 1);
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return !results().isEmpty(); }));
    EXPECT_EQ(results().value(0).second, 0);
}

// Three files and a folder have the same name and are downloaded to the same place. One of the files is on its way
// already.
TEST_F(WayDown, WhatHasOneNameAndIsRequestedTogetherAllArrives) {
    for (const char* folder : {"a", "b", "c", "d/photo.jpg"}) service.put(QString(folder) + "/photo.jpg", folder);
    service.slow(1, {"/download", {}, 1, Requests::Always});
    ASSERT_EQ(disk().downloadEx({ask("b/photo.jpg")}, user(), path("down"), {}), 0);
    // "b/photo.jpg" is requested again and must join its running task. The others get free names
    // in the order of the request: "photo (1).jpg" for "a" and "photo (2).jpg" for "c". A folder
    // has no ending, so its number comes last: "photo.jpg (1)".
    EXPECT_EQ(disk().downloadEx({ask("a/photo.jpg"), ask("d/photo.jpg", CloudH5DownloadRequest::Folder),
                                 ask("c/photo.jpg"), ask("b/photo.jpg")},
                                user(), path("down"), {}),
              0);
    service.clearFaults();
    const std::pair<QString, QByteArray> all[]{
        {"photo.jpg", "b"}, {"photo (1).jpg", "a"}, {"photo (2).jpg", "c"}, {"photo.jpg (1)/photo.jpg", "d/photo.jpg"}};
    // The lambda captures copies under the same names, because C++17 doesn't let it capture
    // structured bindings directly.
    for (const auto& [name, text] : all)
        EXPECT_TRUE(eventually([&, name = name, text = text] { return readFile(path("down/" + name)) == text; }))
            << qPrintable(name);
}

// When the bytes arrive, another download has locked the partial file. So this download must begin again.
TEST_F(WayDown, ASmallFileWaitsWhileItsPartialFileIsLocked) {
    service.put("a.txt", "text");
    QDir().mkpath(path("down"));
    QFile taken;
    // Takes the lock while the download is still waiting for its address. So the bytes arrive at a
    // partial file that belongs to somebody else.
    service.before({"/file/getDownloadUrl"}, [&] {
        const auto file = cache().book().listed(Direction::Down).first();
        taken.setFileName(partialDownloadPath(path("down"), *file));
        EXPECT_TRUE(taken.open(QIODevice::ReadWrite) && takeForMyself(taken));
    });
    // A second request for an address shows that the download has begun again. Only then is the
    // lock released, so a download that didn't try again would never finish.
    service.before({"/file/getDownloadUrl", {}, 2}, [&] { taken.close(); });
    ASSERT_EQ(disk().downloadEx({ask("a.txt")}, user(), path("down"), {}), 0);
    const auto file = cache().book().listed(Direction::Down).first();
    EXPECT_TRUE(eventually([&] { return file->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(localTree(path("down")), service.tree());
}

// The paused task still has a download address, but that leads to the old content. So the next request must get a new
// address.
TEST_F(WayDown, AFileThatIsRequestedOnceMoreComesAsItIsNow) {
    service.put("a.txt", "text");
    service.put("b.txt", "text");
    service.slow(1, {"/download", {}, 1, Requests::Always});
    Turns& line = queues().line(Direction::Down);
    const Turns::Places places = line.places();
    disk().setDownloadTaskLimit(1);
    line.setPlaces({1, 0});  // a single worker, which gets the addresses of both files by one request
    // The line stays closed until both files are in it. Otherwise the worker could take "a.txt"
    // alone and ask for one address only.
    line.close();
    ASSERT_EQ(disk().downloadEx({ask("a.txt"), ask("b.txt")}, user(), path("down"), {}), 0);
    EXPECT_TRUE(eventually([&] { return line.size() == 2; }));
    line.open();
    const auto file = cache().book().listed(Direction::Down).first().staticCast<CloudFile>();
    // The task must already have its address when it is paused, because this is the address that
    // must not be used again.
    ASSERT_TRUE(eventually([&] { return file->status == STATUS_DOWN_RUN && !file->getDownloadUrl().empty(); }));
    disk().pause(QVector<QString>{file->getlsid()}, 2, false);
    ASSERT_TRUE(eventually([&] { return file->status == STATUS_DOWN_PAUSE; }));
    service.put("a.txt", "news");
    service.clearFaults();
    ASSERT_EQ(disk().downloadEx({ask("a.txt")}, user(), path("down"), {}), 0);
    // The second request goes on with the same task, so the earlier pointer shows its end.
    EXPECT_TRUE(eventually([&] { return file->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(readFile(path("down/a.txt")), "news");
    // The limit and the places belong to the shared queue, so they are set back for the tests that
    // follow.
    disk().setDownloadTaskLimit(0);
    line.setPlaces(places);
}

// While the download waits, the user saves the local file of this name. The download must not replace it.
TEST_F(WayDown, AFileThatIsSavedWhileADownloadWaitsStaysBesideIt) {
    service.put("a.txt", "of the service");
    put("down/a.txt", "older");
    cache().book().shut(Gate::Loading);  // so that no worker begins
    ASSERT_EQ(disk().downloadEx({ask("a.txt")}, user(), path("down"), {}), 0);
    const auto task = cache().book().listed(Direction::Down).first();
    put("down/a.txt", "saved since");
    cache().book().open(Gate::Loading);
    EXPECT_TRUE(eventually([&] { return task->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(readFile(path("down/a.txt")), "saved since");
    EXPECT_EQ(readFile(path("down/a (1).txt")), "of the service");
    // The task has to name the place that the file really got, because the name was still open
    // while the download waited.
    EXPECT_EQ(task->getlocalPath(), path("down/a (1).txt"));
}

// While the folder is still being downloaded, the user saves a file in it. The download must not replace this file.
TEST_F(WayDown, AFileThatIsSavedInAFolderBeforeItIsListedStaysThere) {
    service.put("a/b/file", "of the service");
    // Puts the user's file in place before the scan knows that the service has one of the same
    // name there.
    beforeTheSecondList([&] { put("down/a/b/file", "saved"); });
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const auto root = cache().book().listed(Direction::Down).first();
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(readFile(path("down/a/b/file")), "saved");
    EXPECT_EQ(readFile(path("down/a/b/file (1)")), "of the service");
}

// A faulty service says that the folder "a" lies in itself. The scan must still end.
TEST_F(WayDown, AFolderThatIsSaidToLieWithinItselfHasAnEnd) {
    service.put("a/b/file", "text");
    const auto itemOf = [&](const QString& path, const char* type) {
        return QJsonObject{{"fileId", service.drive().id(path)}, {"name", path.section('/', -1)}, {"type", type}};
    };
    // Every listing after the first gives these three items. So "a/b" seems to contain its own
    // parent, itself and the file, and a scan that followed each folder again would never end.
    const QJsonArray items{itemOf("a", "folder"), itemOf("a/b", "folder"), itemOf("a/b/file", "file")};
    const QJsonObject answer{{"code", "0000"}, {"success", true}, {"data", QJsonObject{{"items", items}}}};
    service.replaceAnswer(200, QJsonDocument(answer).toJson(), {"/file/list", {}, 2, Requests::Always});
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const auto root = cache().book().listed(Direction::Down).first();
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
    // Each id may be used only once. The local tree therefore shows the real structure, without a
    // second "a" inside "b".
    EXPECT_EQ(localTree(path("down")), service.tree());
}

// With ScanRules::failsApart, as on the mounted drive, the scan goes on if it can't list one of the folders.
TEST_F(WayDown, AFolderThatCantBeListedMayFailAloneUntilItIsListedAgain) {
    for (const char* file : {"a/b/file", "a/c/file", "a/d/file"}) service.put(file, "text");
    // Refuses the third listing and its repetitions, as many as one request is tried. So exactly
    // one of the three subfolders can't be listed, and later listings work again.
    service.refuse("7007", {"/file/list", {}, 3, Patience::Tries});
    // The root is made by hand, because the test calls scanDownload() itself to pass its own
    // rules. So it also has to make the local folder and add the task to the cache.
    const auto root = QSharedPointer<CloudFolder>::create();
    root->setlsid(newTaskLsid());
    root->setsid(service.drive().id("a"));
    root->setname("a");
    root->setlocalPath(path("down/a"));
    root->operType = OperDownload;
    root->status = STATUS_DOWN_WAIT;
    root->accountId = user();
    root->pdsListing = 1;
    QDir().mkpath(path("down/a"));
    ASSERT_EQ(cache().add(root, true, true), 0);
    std::atomic<int> found{0};
    // The callback counts only tasks that have a row, since the id is -1 without one. The scan may
    // hand over its finds in several groups, so the number is added up.
    const ScanRules rules{cache(), *CloudDiskPDSManager::instance(), Links::LeftOut, true, [&](const auto& tasks) {
                              for (const CloudFileBasePtr& task : tasks) found += task->id != -1;
                          }};
    const auto failed = [&] {
        return filtered(cache().book().children(root->getlsid()), [](const auto& task) { return task->error != 0; });
    };
    EXPECT_EQ(scanDownload(rules, root, {}), task::Ok);
    // The three subfolders and the two files of those that could be listed make 5.
    EXPECT_EQ(found, 5);
    ASSERT_EQ(failed().size(), 1);
    const CloudFileBasePtr left = failed().first();
    EXPECT_EQ(left->scanFinished, SCAN_INCOMPLETE);
    EXPECT_EQ(left->error, 7007);
    EXPECT_TRUE(eventually([&] {
        const auto files = cache().book().below(root->getlsid(), false);
        return std::all_of(files.begin(), files.end(),
                           [](const auto& file) { return file->status == STATUS_DOWN_FINISH; });
    }));
    // The folder must still be paused after all the other files have arrived. Their end must not
    // make it look finished.
    EXPECT_EQ(left->status, STATUS_DOWN_PAUSE);

    EXPECT_EQ(scanDownload(rules, root, {}), task::Ok);
    EXPECT_EQ(left->scanFinished, SCAN_DUE);
    EXPECT_TRUE(eventually([&] { return localTree(path("down")) == service.tree(); }));
    EXPECT_TRUE(failed().isEmpty());

    // Now the service doesn't answer at all from the second listing on. This isn't the fault of a
    // single folder, so the whole scan has to end with the error and no folder may be marked as
    // failed.
    service.loseAnswer({"/file/list", {}, 2, Requests::Always});
    EXPECT_TRUE(task::isUnreachable(scanDownload(rules, root, {}))) << "the others would fail, too";
    EXPECT_TRUE(failed().isEmpty());
}

// The new file has the same name but another id. The old one has arrived and may be all that is
// left of it, so it keeps its name and the new one gets "file (1)".
TEST_F(WayDown, AFileThatIsReplacedAtTheServiceBetweenTwoListsComesBesideTheOld) {
    service.put("a/file", "old");
    service.put("a/b/file", "text");
    service.fail(500, {"/file/list", {}, 2, Requests::Always});
    // The step waits for the old file before the listing fails, so the root gets its error only
    // when the file is complete.
    beforeTheSecondList([&] { EXPECT_TRUE(eventually([&] { return readFile(path("down/a/file")) == "old"; })); });
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const auto root = cache().book().listed(Direction::Down).first();
    EXPECT_TRUE(eventually([&] { return root->error != 0; }));
    service.drive().remove("a/file");
    service.put("a/file", "new");
    service.clearFaults();
    disk().start(QVector<QString>{root->getlsid()}, 2, false);
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(readFile(path("down/a/file")), "old");
    EXPECT_EQ(readFile(path("down/a/file (1)")), "new");
}

// Here the old file hasn't arrived and no longer exists at the service. Nothing would be saved by
// keeping its name, so the new file has to get it without a number.
TEST_F(WayDown, AFileThatIsReplacedBeforeItHasComeLeavesItsNameToTheNew) {
    service.put("a/report.docx", "old");
    service.put("a/b/file", "text");
    service.fail(500, {"/file/list", {}, 2, Requests::Always});
    service.slow(1, {"/download", {}, 1, Requests::Always});
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    const auto root = cache().book().listed(Direction::Down).first();
    EXPECT_TRUE(eventually([&] { return root->error != 0; }));
    disk().pause(QVector<QString>{root->getlsid()}, 2, false);
    // Waits until no worker is busy, so that the slow transfer of the old content has ended before
    // the file is replaced.
    EXPECT_TRUE(cache().book().awaitRuns(Direction::Down, std::chrono::seconds(20)));
    service.drive().remove("a/report.docx");
    service.put("a/report.docx", "new");
    service.clearFaults();
    // A worker still works on the old file when the scan finds the new one.
    std::atomic<bool> isAtWork{false};
    service.before({"/file/list"}, [&] { EXPECT_TRUE(eventually([&] { return isAtWork.load(); })); });
    // Holds the worker of the old file until the new one has its place or the root fails. So the
    // scan has to free the name while it is still in use.
    service.before({"/file/getDownloadUrl"}, [&] {
        isAtWork = true;
        eventually([&] { return root->error != 0 || readFile(path("down/a/report.docx")) == "new"; });
    });
    disk().start(QVector<QString>{root->getlsid()}, 2, false);
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(localTree(path("down")), service.tree());
}

// The record has neither an lsid nor a local path, only the target folder. doAddDownloadBase()
// must supply what is missing, and answers 1 if it gets no record at all.
TEST_F(WayDown, ARecordOfAHostNeedsNoIdOfItsOwn) {
    service.put("a.txt", "text");
    const auto file = QSharedPointer<CloudFile>::create();
    file->setsid(service.drive().id("a.txt"));
    file->setname("a.txt");
    file->size = 4;
    file->accountId = user();
    file->setdownRootDir(path("down"));
    EXPECT_EQ(disk().doAddDownloadBase(file, true, 0), 0);
    EXPECT_TRUE(eventually([&] { return readFile(path("down/a.txt")) == "text"; }));
    EXPECT_EQ(disk().doAddDownloadBase({}, true, 0), 1);
}

// The second argument decides whether the new task also goes into the queue. Without it, the host
// has to queue the task itself.
TEST_F(WayDown, AHostQueuesItselfWhatItDoesntWantQueued) {
    Turns& line = queues().line(Direction::Down);
    line.close();
    // Opens the shared line again even if an ASSERT leaves the test early.
    const auto open = qScopeGuard([&line] { line.open(); });
    const auto folder = QSharedPointer<CloudFolder>::create();
    folder->setlsid("folder");
    folder->setlocalPath(path("down"));
    folder->operType = OperDownload;
    folder->status = STATUS_DOWN_WAIT;
    folder->accountId = user();
    ASSERT_TRUE(cache().addCache(folder));
    for (const bool isQueued : {false, true}) {
        const auto file = QSharedPointer<CloudFile>::create();
        file->setlsid(isQueued ? "queued" : "not queued");
        // These ids are made up and unknown to the service, so the files must never be fetched.
        // The closed line sees to that.
        file->setsid(file->getlsid());
        file->setplsid("folder");
        file->accountId = user();
        EXPECT_EQ(disk().doAddDownloadBase(file, isQueued, 0), 0);
        EXPECT_EQ(line.contains(file->getlsid()), isQueued);
    }
    // Removes the tasks before the guard opens the line, or a worker would begin with them.
    disk().stopAll(2, {});
}

// The download must wait for its row. Without it, nobody would know after a kill which task has the partial file.
TEST_F(WayDown, AFileThatIsStartedBeforeItHasItsRowWaitsForIt) {
    service.put("a.txt", "text");
    std::thread request;
    {
        // While the database is held, the row can't be written. downloadEx() waits for it, which
        // is why it runs in a thread of its own.
        const auto held = DbBase::holdFile("clouddb", "../");
        request = std::thread([&] { disk().downloadEx({ask("a.txt")}, user(), path("down"), {}); });
        EXPECT_TRUE(eventually([&] { return cache().book().listed(Direction::Down).size() == 1; }));
        cache().book().start({cache().book().listed(Direction::Down).first()->getlsid()});
        TaskQueueManager& queues = *TaskQueueManager::instance();
        // A worker has taken the task from the queue, and by the next line it has left it again
        // without a row. So a locked database doesn't use up the workers.
        EXPECT_TRUE(eventually([&] { return queues.isDownloadQueueEmpty(); }));
        EXPECT_TRUE(queues.awaitPools(std::chrono::seconds(5))) << "nobody waits for the database to tell its end";
    }
    // The thread can end only after the block above has released the database, so the join has to
    // come after it.
    request.join();
    EXPECT_TRUE(eventually([&] { return QFile::exists(path("down/a.txt")); }));
}

// A host that makes its tasks itself may queue one before the row is written. The download must wait for the row.
TEST_F(WayDown, AFileThatIsQueuedBeforeItsDeferredRowIsDownloadedAfterIt) {
    service.put("a.txt", "text");
    const auto file = QSharedPointer<CloudFile>::create();
    file->setlsid("task");
    file->setsid(service.drive().id("a.txt"));
    file->setname("a.txt");
    file->setlocalPath(path("down/a.txt.CloudDownload"));
    file->size = 4;
    file->accountId = user();
    file->operType = OperDownload;
    file->status = STATUS_DOWN_WAIT;
    // The last argument leaves the row for later. With true, as for a root that is scanned
    // directly, the task would have its row at once.
    ASSERT_EQ(cache().add(file, true, false), 0);
    TaskQueueManager::instance()->pushDownloadTask("task");
    // An empty queue shows that a worker has already looked at the task and found no row. Nobody
    // queues it again here, so writing the row has to start the download.
    ASSERT_TRUE(eventually([] { return TaskQueueManager::instance()->isDownloadQueueEmpty(); }));
    EXPECT_TRUE(writeRows());
    EXPECT_TRUE(eventually([&] { return QFile::exists(path("down/a.txt")); }));
}

// A file whose row can't be written must not stay behind as a task that would be lost with the
// next restart. The request reports the full disk, and so does the notice that the host has asked
// for.
TEST_F(WayDown, WhatFindsNoRoomForItsRowIsNoTask) {
    service.put("file", "text");
    service.put("folder/file", "text");
    const auto folder = ask("folder", CloudH5DownloadRequest::Folder);
    CloudFileBasePtr root;
    {
        const FullDisk full;
        CloudH5DownloadRequest file = ask("file");
        file.notifyFlag = 1;
        EXPECT_EQ(disk().downloadEx({file, folder}, user(), path("down"), {}), task::DiskFull);
        EXPECT_EQ(results().value(0).second, task::DiskFull);
        root = cache().book().listed(Direction::Down).first();
        EXPECT_TRUE(eventually([&] { return root->error == task::DiskFull; }));
        // Only the requested folder remains, with the error, so that it can be started again.
        // Neither "file" nor the file in the folder has a task.
        EXPECT_EQ(cache().book().all(), QVector<CloudFileBasePtr>{root});
    }
    // The folder goes on with its old task, while the refused file has to be requested again.
    cache().book().start({root->getlsid()});
    EXPECT_EQ(disk().downloadEx({ask("file")}, user(), path("down"), {}), 0);
    EXPECT_TRUE(eventually([&] { return service.tree() == localTree(path("down")); }));
}

// The database doesn't exist yet and can't be created on the full disk. This failure must not be
// remembered, so that the same request works as soon as there is room.
TEST_F(WayDown, AFirstStartOnAFullDiskBlocksNothingOnceThereIsRoom) {
    service.put("file", "text");
    CloudDiskDb::destroy();
    // SQLite keeps recent changes in "-wal" and their index in "-shm". If these stayed, the new
    // database wouldn't begin empty.
    for (const char* end : {"", "-wal", "-shm"}) QFile::remove(path("data/clouddb.db") + end);
    {
        const FullDisk full;
        EXPECT_EQ(disk().downloadEx({ask("file")}, user(), path("down"), {}), task::DiskFull);
    }
    EXPECT_EQ(disk().downloadEx({ask("file")}, user(), path("down"), {}), 0);
    EXPECT_TRUE(eventually([&] { return service.tree() == localTree(path("down")); }));
    EXPECT_TRUE(writeRows());
    // The refused request must not have left a row, so the second one has the only row.
    EXPECT_EQ(CloudDiskDb::instance()->getDownUpTaskCount(user()), 1);
}

// The service refuses a request of the scan, because the login is no longer valid. The host is told, and logs out at
// once. This logout must not wait for the scan.
TEST_F(WayDown, AScanDoesntBlockALogoutThatItsOwnListingCauses) {
    // 250 files take several pages, so the refused second listing comes in the middle of the
    // folder.
    for (int i = 0; i < 250; i++) service.put(QString("a/%1").arg(i), "text");
    std::atomic<int> result{1};
    HostHooks hooks;
    // The hook is called by the scan whose listing was refused. If the logout waited for that
    // scan, it would wait for its own caller. The check for 1 keeps a second notice from logging
    // out again.
    hooks.execNotify = [&](NotifyType, int event, void*) {
        if (event == EventTokenInvalid && result == 1) result = disk().accountLoginOut();
    };
    installHostHooks(hooks);
    service.refuse("4006", {"/file/list", {}, 2});
    ASSERT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
    EXPECT_TRUE(eventually([&] { return result != 1; }));
    EXPECT_EQ(result, 0) << "it waited for the scan";
    // The hooks refer to variables of this test, so they are removed before it ends.
    installHostHooks({});
}

// The test locks the database until the scan has found the whole folder. So all tasks exist before their rows.
class ScanThatOvertakesItsRows : public WayDown {
protected:
    static constexpr int Files = 99;  // the whole folder fits on one page of a listing

    // Brings the scan to the point where all its tasks exist and the first rows are waiting for
    // the database, and then calls the step with the root. The database is held until scan()
    // returns, so what the step sets up is in place before the rows are written.
    template <class Step>
    CloudFileBasePtr scan(Step step) {
        service.drive().makeFolder("a/b/c");
        for (int i = 1; i < Files; i++) service.put("a/" + QString::number(i), "text");
        // Holds back the first listing until the test holds the database. downloadEx() can then
        // return with the root's row written, and only the rows of the scan are affected.
        service.before({"/file/list"}, [this] {
            isAsked = true;
            while (!mayAnswer) QThread::msleep(1);
        });
        EXPECT_EQ(disk().downloadEx({ask("a", CloudH5DownloadRequest::Folder)}, user(), path("down"), {}), 0);
        EXPECT_TRUE(eventually([&] { return isAsked.load(); }));
        const CloudFileBasePtr root = cache().book().listed(Direction::Down).first();
        const auto held = DbBase::holdFile("clouddb", "../");
        mayAnswer = true;
        // The root, "b" and "c" are three tasks, and the loop makes 98 files, which gives 101 or
        // Files + 2.
        EXPECT_TRUE(eventually([&] { return cache().book().all().size() == Files + 2; }));
        // Shows that somebody is really waiting to write. Without this, the step could run before
        // the scan has come to its rows.
        EXPECT_TRUE(eventually([&] { return held.connection->isWaitedFor(); }));
        step(root);
        return root;
    }
    // The service's hook and the test run in different threads and wait for each other through
    // these two flags.
    std::atomic<bool> isAsked{false}, mayAnswer{false};
};

// The disk gets full while the rows are being written, so some have a place and others don't.
// Tasks without a row must disappear again, and the root has to tell the reason.
TEST_F(ScanThatOvertakesItsRows, LeavesNothingBehindWhenTheyFindNoRoom) {
    // Lives outside the step, because the limit must still hold when the database is released and
    // the rows are written.
    std::optional<FullDisk> full;
    const auto root = scan([&](const CloudFileBasePtr&) {  // leaves room for a few rows
        full.emplace(rlim_t(QFileInfo(path("data/clouddb.db-wal")).size()) + 20'000);
    });
    EXPECT_TRUE(eventually([&] { return root->error == task::DiskFull; }));
    for (const CloudFileBasePtr& task : cache().book().all())  // only tasks with a row may remain
        EXPECT_NE(task->id, -1) << task->getname().toStdString();
}

// The user stops the folder while the rows of its files are still waiting. These rows must not be
// written afterwards, or the stopped files would come back with the next login.
TEST_F(ScanThatOvertakesItsRows, LeavesNoneOfAFileThatIsStoppedBefore) {
    scan([&](const CloudFileBasePtr& root) {
        disk().stop(QVector<QString>{root->getlsid()}, 2, false);
        EXPECT_TRUE(cache().rows().flush());
    });
    // First the scan has to end, and then the rows that it has still handed over are written. In
    // the other order, late rows would escape the count.
    EXPECT_TRUE(cache().book().awaitRuns(Direction::Down, std::chrono::seconds(20)));
    EXPECT_TRUE(cache().rows().flush());
    int files = 0;
    // The comma makes the function return true after counting, so that the list goes on to the
    // next row.
    const auto count = [&files](const CloudFileBasePtr& task) { return files += task->nodeType == NodeFile, true; };
    CloudDiskDb::instance()->getDownUpTaskList(user(), count, false);
    EXPECT_EQ(files, 0);
    // The rows that remain must match the tasks in memory, so neither side has something that the
    // other lacks.
    EXPECT_EQ(CloudDiskDb::instance()->getDownUpTaskCount(user()), cache().book().all().size()) << "its folders";
}
