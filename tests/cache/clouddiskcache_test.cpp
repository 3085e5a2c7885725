/*
 * Checks the transfer tasks behind CloudDiskCache: the records in the task book, the rows of
 * DownUpTasks, and how far the two agree at any moment. Tests build a folder "root" and files in
 * it, drive them with modify(), the commands of the book or TaskRun, and ask the table with
 * answer(). Rows that are written later wait until rows().flush() or the next refreshAccount(),
 * which also restores the tasks as a login does. Since the process may be killed between two
 * transactions, many tests are about the order in which rows change. Others let a click, a logout
 * and a worker meet in different threads.
 */
#include "cache/clouddiskcache.h"

#include <atomic>
#include <thread>

#include "cache/taskkeys.h"
#include "db/clouddiskpdsdb.h"
#include "tests/base/testkit.h"
#include "tests/db/diskdbtest.h"

// The cache is one object for the whole process. So SetUp() logs an account in and TearDown()
// empties the cache while the test's database is still there; otherwise tasks would pass on to the
// next test.
class CloudDiskCacheTest : public DiskDbTest {
protected:
    void SetUp() override {
        DiskDbTest::SetUp();
        cache().refreshAccount(1, "somebody");
    }
    void TearDown() override {
        cache().clearAll();
        DiskDbTest::TearDown();
    }
    static CloudDiskCache& cache() { return *CloudDiskCache::instance(); }

    // Adds a file of 100 bytes, 40 of them transferred, whose parent and top folder are both
    // "root". Its row is written at once, and the returned record is the one that the cache goes
    // on using.
    CloudFileBasePtr add(const QString& lsid, int status, qint64 error = 0) {
        const auto file = task(lsid);
        file->status = status;
        file->error = error;
        file->size = 100;
        file->currentSize = 40;
        file->setplsid("root");
        file->setsourceLsid("root");
        EXPECT_EQ(cache().add(file, true, true), 0);
        return file;
    }
    QSharedPointer<CloudFolder> addRoot() {
        const auto root = task<CloudFolder>("root");
        root->status = STATUS_UP_WAIT;
        root->setsid("sid");
        EXPECT_EQ(cache().add(root, true, true), 0);
        // Set only in the record, after its row has been written. A test that needs this value
        // after a restore must bring it into the row by itself.
        root->scanFinished = SCAN_COMPLETE;
        return root;
    }
};

TEST_F(CloudDiskCacheTest, ARootCountsItsFilesOnceHoweverOftenItIsAsked) {
    const auto root = addRoot();
    const auto file = add("a", STATUS_UP_WAIT);
    // The file is in the book already, so a second addCache() must not count it again.
    cache().addCache(file);
    // With false twice, only the record changes and no row is due.
    cache().modify("a", CloudDiskDb::status, STATUS_UP_PAUSE, false, false);
    EXPECT_EQ(root->pausedChildCount, 1);
    // A paused file with an error counts as failed and no longer as paused.
    cache().modify("a", CloudDiskDb::error, 7, false, false);
    EXPECT_EQ(root->errorChildCount, 1);
    EXPECT_EQ(root->pausedChildCount, 0);
    file->currentSize = 250;  // a host writes a wrong number: the file has only 100 bytes
    cache().updateUploadStatus(file);
    // The folder adds at most the size of the file, 100, and not the 250 that the record claims.
    EXPECT_EQ(root->currentSize, 100);
    // The only file is paused with error 7, and the folder shows both.
    EXPECT_EQ(root->status, STATUS_UP_PAUSE);
    EXPECT_EQ(root->error, 7);
    cache().deleteCache("a");
    EXPECT_EQ(root->totalChildCount, 0);
    EXPECT_EQ(root->size, 0);
}

TEST_F(CloudDiskCacheTest, ARestoreBringsTheTasksBackAndShowsThemInPages) {
    addRoot();
    const int statuses[] = {STATUS_UP_PAUSE, STATUS_UP_WAIT, STATUS_UP_FINISH, STATUS_UP_RUN, STATUS_UP_WAIT};
    for (int i = 0; i < 5; i++) add(QString::number(i), statuses[i]);
    // The first call changes only the record, the second leaves a row to be written. So the
    // restore must write what is due before it reads the table.
    cache().modify("root", CloudDiskDb::scanFinished, SCAN_DUE, false, false);
    // This write is deferred: the restore must not miss it.
    cache().modify("root", CloudDiskDb::scanFinished, SCAN_COMPLETE, true, false);
    EXPECT_EQ(cache().refreshAccount(1, "somebody"), 0);
    EXPECT_EQ(cache().restoreProgress(), 100);
    const auto root = cache().getCloudFolderByLsid("root");
    ASSERT_TRUE(root);
    EXPECT_EQ(root->scanFinished, SCAN_COMPLETE);
    EXPECT_EQ(root->totalChildCount, 5);
    EXPECT_EQ(root->loadedChildren, 5);
    EXPECT_EQ(cache().at("3")->status, STATUS_UP_WAIT);  // it was running before the restore
    int total = 0;
    // Positions count from 1. Tasks that wait come first, with the latest added in front (4, 3,
    // 1), then the paused 0. The finished 2 is in no page, so the total is 4.
    EXPECT_EQ(cache().uploadListPageNew(1, "root", 1, 2, total), (QVector<QString>{"4", "3"}));
    EXPECT_EQ(cache().uploadListPageNew(1, "root", 3, 5, total), (QVector<QString>{"1", "0"}));
    EXPECT_EQ(total, 4);
    // Position 0 lies before the first one and yields nothing.
    EXPECT_TRUE(cache().uploadListPageNew(1, "root", 0, 5, total).isEmpty());
}

TEST_F(CloudDiskCacheTest, AFolderInAFolderHasAFirstPage) {
    addRoot();
    const auto inner = task<CloudFolder>("inner");
    inner->status = STATUS_UP_WAIT;
    // plsid is the folder directly above and sourceLsid the top folder. The file below has "inner"
    // for the one and "root" for the other, and a page goes by plsid.
    inner->setplsid("root");
    inner->setsourceLsid("root");
    EXPECT_EQ(cache().add(inner, true, true), 0);
    const auto file = task("a");
    file->status = STATUS_UP_WAIT;
    file->setplsid("inner");
    file->setsourceLsid("root");
    EXPECT_EQ(cache().add(file, true, true), 0);
    int total = 0;
    EXPECT_EQ(cache().uploadListPageNew(1, "inner", 1, 5, total), QVector<QString>{"a"});
    EXPECT_EQ(total, 1);
}

TEST_F(CloudDiskCacheTest, TransfersOfAnOldVersionGoToTheirAccountAndIntoNoFolder) {
    NetConfigValues config;
    config.mailDomain = "mail.test";
    AccountNetConfig::instance()->set(config);
    ASSERT_TRUE(
        db().run("CREATE TABLE CloudFile (id INTEGER PRIMARY KEY, pid INTEGER, name TEXT, type INTEGER, "
                 "status INTEGER, taskStartTime INTEGER)"));
    // The file hangs below the account through two lists: 6 is in 3, 3 in 2, and 2 in 1. This
    // chain tells whose transfer it is.
    ASSERT_TRUE(
        db().run("INSERT INTO CloudFile (id, pid, name, type, status) VALUES (1,-2,'anna@mail.test',100,0), "
                 "(2,1,'list',103,0), (3,2,'upload list',103,0), (4,2,'download list',103,0), "
                 "(5,2,'finish list',103,0), (6,3,'old.txt',106,3)"));
    Singleton<CloudDiskPDSDb>::destroy();  // an earlier test may have opened it in another folder
    EXPECT_EQ(cache().refreshAccount(2, "anna"), 0);
    // The new row has the account that logged in and -1 as its parent, since the old list is no
    // folder of tasks.
    EXPECT_EQ(answer("SELECT name, accountId, pid FROM DownUpTasks"), "old.txt,2,-1");
    EXPECT_TRUE(QFile::exists(dir.filePath("databases/cloudpdsdb.db")));
    // The configuration is shared by the whole process, so it is set back for the tests that
    // follow.
    AccountNetConfig::instance()->set({});
}

TEST_F(CloudDiskCacheTest, WhatATransferKnowsIsStoredThoughItBeganBeforeItsRow) {
    const auto file = task("a");
    EXPECT_EQ(cache().add(file, true, false), 0);  // false: its row is written later
    // These changes ask to be written at once, but there is no row yet to update. They must come
    // into the row when it is inserted.
    for (const auto field : {CloudDiskDb::taskId, CloudDiskDb::HASH}) cache().modify("a", field, "known", true, true);
    cache().modify("a", CloudDiskDb::currentSize, 40, true, true);
    cache().rows().flush();
    EXPECT_EQ(answer("SELECT taskId,HASH,currentSize FROM DownUpTasks"), "known,known,40");
}

// The fifth number of a stamp is the creation time of the file's folder. Without it, nobody can tell whether the path
// leads to another memory card now. So the upload must replace no file in the cloud (askedAt = 0).
TEST_F(CloudDiskCacheTest, AFileThatIsRequestedAgainFromAnUnknownFolderReplacesNothing) {
    addRoot();
    // Keeps the folder unfinished while the files in it are requested again.
    add("still to come", STATUS_UP_WAIT);
    // The stamp is also the task's key. "1 2 3 4" has seven characters and lacks the fifth number,
    // while the longer one has it. The check of the length below tells the two apart.
    for (const char* stamp : {"1 2 3 4", "1 2 3 4 5"}) {
        const auto file = add(stamp, STATUS_UP_FINISH).staticCast<CloudFile>();
        file->askedAt = 7;
        file->setlocalStamp(stamp);
        file->status2 = STAGE_RAPID;
        cache().book().transferAgain({stamp});
        EXPECT_EQ(file->status2, STAGE_DONE) << "else it would end without a look at it";
        EXPECT_EQ(file->askedAt, strlen(stamp) > 7 ? 7 : 0);
    }
}

// If a row had STAGE_RAPID but no id of the file (sid), a restart would finish the task without this id.
TEST_F(CloudDiskCacheTest, ARowThatSaysTheServiceHasAFileAlsoSaysWhichOne) {
    const auto file = add("a", STATUS_UP_RUN);
    // Neither change is to be saved by itself, so no row has the id until the stage is written.
    cache().modify("a", CloudDiskDb::sid, "id", false, false);
    cache().modify("a", CloudDiskDb::status2, STAGE_RAPID, false, false);
    cache().rows().later({{file, {CloudDiskDb::status2}}});  // asks only for the stage, but must also write sid
    cache().rows().flush();
    const std::string expected = QString("%1,id").arg(STAGE_RAPID).toStdString();
    EXPECT_EQ(answer("SELECT status2,sid FROM DownUpTasks"), expected);
    // Empties the row again to check the second way, in which now() writes the rows of several
    // tasks together.
    db().run("UPDATE DownUpTasks SET status2=0,sid=''");
    cache().rows().now({{file, {CloudDiskDb::status2}}, {add("b", STATUS_UP_RUN), {CloudDiskDb::status2}}});
    EXPECT_EQ(answer("SELECT status2,sid FROM DownUpTasks WHERE lsid='a'"), expected);
}

TEST_F(CloudDiskCacheTest, ARowThatSaysAFileHasArrivedAlsoSaysWhere) {
    const auto file = add("a", STATUS_DOWN_RUN);
    file->operType = OperDownload;
    // Changes only the record. The row still has the old path when the status is about to be
    // written.
    cache().modify("a", CloudDiskDb::localPath, "final", false, false);
    cache().modify("a", CloudDiskDb::status, STATUS_DOWN_FINISH, false, false);
    cache().rows().later({{file, {CloudDiskDb::status}}});  // asks only for the status, but must also write localPath
    cache().rows().flush();
    const std::string expected = QString("%1,final").arg(STATUS_DOWN_FINISH).toStdString();
    EXPECT_EQ(answer("SELECT status,localPath FROM DownUpTasks"), expected);
    db().run("UPDATE DownUpTasks SET status=0,localPath=''");
    // Writes the rows of both tasks together, as after a click on their folder.
    cache().rows().now({{file, {CloudDiskDb::status}}, {add("b", STATUS_DOWN_WAIT), {CloudDiskDb::status}}});
    EXPECT_EQ(answer("SELECT status,localPath FROM DownUpTasks WHERE lsid='a'"), expected);
}

TEST_F(CloudDiskCacheTest, WhatFindsNoRoomIsStoredWhenThereIsSome) {
    const auto file = add("a", STATUS_UP_WAIT);
    // The limit is the present number of pages, so the file can't grow by a single one.
    db().run("PRAGMA max_page_count=" + QString::fromStdString(answer("PRAGMA page_count")));
    const QString large(1'000'000, 'x');
    cache().modify("a", CloudDiskDb::transferUrl, large, true, true);
    // The row still has its empty text, and the long one waits.
    EXPECT_EQ(answer("SELECT length(transferUrl) FROM DownUpTasks"), "0");
    db().run("PRAGMA max_page_count=1000000");
    // The flush tries again what has failed before, and its result says that nothing is left.
    EXPECT_TRUE(cache().rows().flush());
    EXPECT_EQ(answer("SELECT length(transferUrl) FROM DownUpTasks"), "1000000");
}

// The local disk has no room for b's long text, so a's new path waits behind it. When a's status is written, this path
// must be written, too. Otherwise a kill could leave a row with the new status and the old path.
TEST_F(CloudDiskCacheTest, WhatIsWrittenAtOnceBringsAlongWhatHasFoundNoRoom) {
    const auto file = add("a", STATUS_DOWN_WAIT);
    add("b", STATUS_DOWN_WAIT);
    db().run("PRAGMA max_page_count=" + QString::fromStdString(answer("PRAGMA page_count")));
    // b's text is due before a's path, so the failure of the first row holds up the second.
    cache().modify("b", CloudDiskDb::transferUrl, QString(1'000'000, 'x'), true, false);
    cache().modify("a", CloudDiskDb::localPath, "final", true, false);
    EXPECT_FALSE(cache().rows().flush());
    // First noted and then written by nowNoted(). Together with the status, this must take a's
    // path out of the queue, although b's text still has no room.
    cache().rows().note({{file, {CloudDiskDb::status}}});
    cache().rows().nowNoted({file});
    EXPECT_EQ(answer("SELECT localPath FROM DownUpTasks WHERE lsid='a'"), "final");
    db().run("PRAGMA max_page_count=1000000");
    EXPECT_TRUE(cache().rows().flush());
}

// If the process is killed right after a click, nothing of the click may be undone.
TEST_F(CloudDiskCacheTest, AClickHasWrittenAllThatItChanged) {
    addRoot();
    const auto sub = task<CloudFolder>("sub");
    sub->status = STATUS_UP_WAIT;
    sub->setplsid("root");
    sub->setsourceLsid("root");
    EXPECT_EQ(cache().add(sub, true, true), 0);
    // The files were added below "root" and move in their records only, so touched() has to tell
    // the book afterwards.
    for (const char* lsid : {"a", "b", "c"}) add(lsid, STATUS_UP_WAIT)->setplsid("sub");
    for (const char* lsid : {"a", "b", "c"}) cache().book().touched(lsid);
    TaskBook& book = cache().book();
    // Joins the states of "sub" and its three files to one text without waiting for a flush, so a
    // change that was only deferred would show up as an old digit.
    const auto rows = [this] { return answer("SELECT group_concat(status,'') FROM DownUpTasks WHERE lsid<>'root'"); };
    book.pause({"sub"});
    EXPECT_EQ(rows(), "2222");
    book.start({"sub"});
    EXPECT_EQ(rows(), "3333");
    book.stop({"sub"});
    EXPECT_EQ(rows(), "5555");
    cache().delTransferList(QVector<QString>{"a", "b", "c"});
    // Only the row of "sub" is left, still stopped.
    EXPECT_EQ(rows(), "5");
}

// A change of 1500 files is written in several transactions, and the process may be killed after each.
class CloudDiskCacheParts : public CloudDiskCacheTest {
protected:
    void SetUp() override {
        CloudDiskCacheTest::SetUp();
        const auto root = addRoot();
        // The folder exists at the service, so it can finish as soon as its files have.
        root->status2 = STAGE_DONE;
        lsids << "root";
        // Puts the 1500 inserts into one commit. Otherwise each add() would commit its own.
        DbTransaction transaction(db());
        for (int i = 1; i <= 1500; i++) lsids << add(QString::number(i), STATUS_UP_WAIT)->getlsid();
        ASSERT_TRUE(transaction.commit());
    }
    // While `change` runs, another thread repeats the statement, which looks for a wrong state. Returns what it finds,
    // or an empty text.
    std::string seenDuring(const std::function<void()>& change, const QString& statement) {
        // Ends the loop of the other thread even if it finds nothing.
        std::atomic<bool> isOver{false};
        std::string found;
        std::thread other([&] {
            // A connection of its own, so this thread sees only what has been committed.
            const File file;
            while (!isOver && found.empty()) found = answer(statement, file);
        });
        change();
        // The order matters: the thread loops until this is set, and `found` belongs to it until
        // join() has returned.
        isOver = true;
        other.join();
        return found;
    }
    // "root" is first and the files "1" to "1500" follow, so mid(1) gives the files without their
    // folder.
    QVector<QString> lsids;
};

TEST_F(CloudDiskCacheParts, AFolderLeavesTheTableAfterAllThatWasInIt) {
    // The statement finds a row whenever the folder is missing while others are still there. Such
    // files would have lost their folder after a kill.
    EXPECT_EQ(seenDuring([this] { cache().delTransferList(lsids); },
                         "SELECT lsid FROM DownUpTasks WHERE 'root' NOT IN (SELECT lsid FROM DownUpTasks) LIMIT 1"),
              "");
    EXPECT_EQ(answer("SELECT COUNT(*) FROM DownUpTasks"), "0");
}

TEST_F(CloudDiskCacheParts, AFolderIsFinishedAfterAllThatIsInIt) {
    QVector<TaskRunPtr> runs;
    for (const QString& lsid : lsids.mid(1)) runs << TaskRun::take(lsid);
    ASSERT_FALSE(runs.contains(nullptr));
    // Left without its closing bracket, so that the statements below can add another condition or
    // close it at once.
    const QString count = QString("(SELECT COUNT(*) FROM DownUpTasks WHERE status=%1").arg(STATUS_UP_FINISH);
    // Looks for a finished folder while fewer than 1501 rows are finished, that is the 1500 files
    // and the folder. After a kill in this state, the folder would count as complete though some
    // of its files don't.
    EXPECT_EQ(seenDuring([&] { TaskRun::endAll(runs, 0); },
                         "SELECT 'root' WHERE " + count + " AND lsid='root')=1 AND " + count + ")<1501"),
              "");
    EXPECT_EQ(answer("SELECT " + count + ")"), "1501");
}

// Another process has locked the database. A click on many tasks writes them in parts, but must wait for the lock only
// once.
TEST_F(CloudDiskCacheParts, AClickOnALongListWaitsOnceForAnotherProcess) {
    const auto other = openElsewhere();
    // The other connection doesn't let go during a click, so a long patience would only delay the
    // test.
    DbConnection::setPatience(std::chrono::milliseconds(1));
    const QVector<QString> files = lsids.mid(1);
    // Three kinds of changes that need many rows: a command of the book, one field for all files,
    // and a deletion of 1000 of the 1500 files.
    const std::function<void()> clicks[] = {[&] { cache().book().pause(files); },
                                            [&] { cache().modifyAll(files.toList(), CloudDiskDb::thumbnailUrl, "x"); },
                                            [&] { cache().delTransferList(files.mid(500)); }};
    for (const auto& click : clicks) {
        ASSERT_TRUE(other->transaction());
        // Created anew for each click, so its lines belong to this click alone.
        const LoggedLines log;
        click();
        // The parts that follow the first failure must not try for the lock again, or the user
        // would wait once for each of them.
        EXPECT_EQ(log.with("BEGIN IMMEDIATE failed").size(), 1);
        EXPECT_TRUE(other->rollback());
    }
    DbConnection::setPatience(std::chrono::seconds(10));
    // Without the lock, the rows of all three clicks are written now. 500 files remain, paused and
    // with the new field, and with the folder that makes 501 rows.
    EXPECT_TRUE(cache().rows().flush());
    EXPECT_EQ(
        answer(QString("SELECT COUNT(*) FROM DownUpTasks WHERE status=%1 AND thumbnailUrl='x'").arg(STATUS_UP_PAUSE)),
        "500");
    EXPECT_EQ(answer("SELECT COUNT(*) FROM DownUpTasks"), "501");
}

// A long command releases the book's mutex in between, so the next click may come before its end.
TEST_F(CloudDiskCacheParts, ANewerClickCountsThoughTheOneBeforeIsStillWorkedOn) {
    TaskBook& book = cache().book();
    // Adds a file to the book only. Rows for 20'000 files would take long and aren't needed here.
    const auto addFile = [](const QString& lsid) {
        const auto file = task(lsid);
        file->status = STATUS_UP_WAIT;
        file->setplsid("root");
        file->setsourceLsid("root");
        return cache().addCache(file);
    };
    for (int i = 0; i < 20'000; i++) ASSERT_TRUE(addFile("more" + QString::number(i)));
    const auto root = cache().at("root");
    using Command = void (TaskBook::*)(const TaskBook::Keys&);
    // Starts `command` on the folder in another thread and waits until the book shows `status` for
    // it, which means that the command has begun. Then it adds a file and gives the command
    // `next`. Returns whether the book has taken the file.
    const auto clickDuring = [&](Command command, int status, Command next) {
        std::thread first([&] { (book.*command)({"root"}); });
        while (book.rowStatus(*root) != status) std::this_thread::yield();
        const bool isTaken = addFile(newTaskLsid());
        (book.*next)({"root"});
        first.join();
        // Must come after join(), when both commands have done their work and the sums have to
        // agree with the tasks again.
        book.check();
        return isTaken;
    };
    EXPECT_TRUE(clickDuring(&TaskBook::pause, STATUS_UP_PAUSE, &TaskBook::start));
    // These are the 1500 files of the fixture, the 20'000 from above and the one added meanwhile.
    EXPECT_EQ(book.sumsBelow("root").waiting, 21'501);
    // goOn() isn't a click of the user, so the pause stays and nothing waits, not even the file
    // that came during the command.
    EXPECT_TRUE(clickDuring(&TaskBook::pause, STATUS_UP_PAUSE, &TaskBook::goOn));
    EXPECT_EQ(book.sumsBelow("root").waiting, 0) << "nobody has clicked since";
    // The folder is being stopped, so it takes no more files, and a later start changes nothing.
    EXPECT_FALSE(clickDuring(&TaskBook::stop, STATUS_UP_STOP, &TaskBook::start)) << "a stop is final";
    EXPECT_EQ(book.sumsBelow("root").unfinished, 0);
}

TEST_F(CloudDiskCacheTest, AClickMeansAllOfALongListAlsoWhenTheAccountLeavesMeanwhile) {
    constexpr int Count = 12'000;
    // The same click runs once against a logout and a new login, and once against a refresh of the
    // account alone.
    for (const bool isLogout : {true, false}) {
        SCOPED_TRACE(isLogout);
        QVector<CloudFileBasePtr> files;
        for (int i = 0; i < Count; i++) {
            files << task(newTaskLsid());
            files.last()->status = STATUS_UP_WAIT;
        }
        cache().book().add(files, {});
        cache().keepRequested(files);
        ASSERT_EQ(cache().book().listed(Direction::Up).size(), Count);
        std::thread click([&files] { cache().book().stop(lsidsOf(files)); });
        while (files.first()->status != STATUS_UP_STOP) std::this_thread::yield();
        if (isLogout) cache().clearAll();
        // Restores from the table while the click may still be writing. A file whose row doesn't
        // say "stopped" yet must not come back as one that waits.
        cache().refreshAccount(1, "somebody");
        click.join();
        EXPECT_FALSE(cache().book().hasUnfinished(Direction::Up));
        // Leaves an empty table and book for the second turn.
        db().run("DELETE FROM DownUpTasks");
        cache().refreshAccount(1, "somebody");
    }
}

// The logout empties the task book before the paused folder's row is written. The folder's record says "finished",
// because the service has the folder. But the row must say "paused".
TEST_F(CloudDiskCacheTest, AFolderThatIsPausedDuringALogoutStaysPaused) {
    const auto root = addRoot();
    root->status2 = STAGE_DONE;
    add("file", STATUS_UP_WAIT);
    const auto made = task<CloudFolder>("made");
    made->status = STATUS_UP_FINISH;
    made->setsid("sid");
    made->setplsid("root");
    made->setsourceLsid("root");
    ASSERT_EQ(cache().add(made, true, true), 0);
    // Holds the database so that the click can change the book but can't write its rows. The
    // logout comes exactly in between.
    auto lock = db().hold();
    std::thread click([] { cache().book().pause({"made"}); });
    while (cache().book().rowStatus(*made) != STATUS_UP_PAUSE) std::this_thread::yield();
    cache().clearAll();
    // Only now can the click write. The folder is no longer in the book, so its record alone would
    // give the wrong state.
    lock.unlock();
    click.join();
    EXPECT_EQ(answer("SELECT status FROM DownUpTasks WHERE lsid='made'"), std::to_string(STATUS_UP_PAUSE));
}

// A folder has vanished at the service, with its uploaded files. The files' rows must say "waiting" before the folder's
// row loses its id. Otherwise a kill in between would leave these files out of the new folder.
TEST_F(CloudDiskCacheParts, AFolderIsGoneAfterAllThatHadArrivedInIt) {
    // Leaves out the folder and the first file. One file remains unfinished, and so does the
    // folder.
    QVector<TaskRunPtr> runs;
    for (const QString& lsid : lsids.mid(2)) runs << TaskRun::take(lsid);
    TaskRun::endAll(runs, 0);
    const QString finished = QString("SELECT lsid FROM DownUpTasks WHERE status=%1").arg(STATUS_UP_FINISH);
    // Without any finished row, the search below could find nothing and would prove nothing.
    EXPECT_NE(answer(finished + " LIMIT 1"), "");
    // Looks for a finished file while the folder's row has lost its id already.
    EXPECT_EQ(seenDuring([] { cache().book().folderIsGone("root", "sid"); },
                         finished + " AND (SELECT sid FROM DownUpTasks WHERE lsid='root')='' LIMIT 1"),
              "");
    EXPECT_EQ(answer(finished), "");
}

// The top folder has vanished at the service, and with it the folder `made`. If the row of `made` kept its ids, files
// would be uploaded into the vanished folder after a restart.
TEST_F(CloudDiskCacheTest, AFolderThatGoesWithTheOneAboveItLosesItsPlaceInItsRow) {
    addRoot();
    add("still to come", STATUS_UP_WAIT);
    const auto made = task<CloudFolder>("made");
    made->status = STATUS_UP_FINISH;
    made->setsid("its own");
    // "sid" is the id of the top folder, so both ids of this row lead to a place that is about to
    // vanish.
    made->setpsid("sid");
    made->setplsid("root");
    made->setsourceLsid("root");
    ASSERT_EQ(cache().add(made, true, true), 0);
    cache().book().folderIsGone("root", "sid");
    // Joins the three columns. The text equals the bare state only if both ids are empty.
    EXPECT_EQ(answer("SELECT status || sid || psid FROM DownUpTasks WHERE lsid='made'"),
              std::to_string(STATUS_UP_WAIT));
}

TEST_F(CloudDiskCacheTest, ARequestThatALogoutHasPassedLeavesNothing) {
    // Taken before the account changes, as by a request that is still reading its files at that
    // time.
    const Era era = cache().book().era(Direction::Up);
    const auto before = task("before"), after = task("after");
    EXPECT_TRUE(cache().addCache(before, era));
    cache().refreshAccount(2, "another");
    // The era of the first account has passed, so its late task is refused.
    EXPECT_FALSE(cache().addCache(after, era));
    // `before` was accepted in time, but its row would be written only now and must not appear for
    // the new account.
    cache().keepRequested({before});
    EXPECT_EQ(cache().book().all().size(), 0);
    EXPECT_EQ(answer("SELECT count(*) FROM DownUpTasks"), "0");
    // -1 shows that the record got no row.
    EXPECT_EQ(before->id, -1);
}

TEST_F(CloudDiskCacheTest, AFileThatIsStoppedByItselfNoLongerCountsForItsFolder) {
    const auto root = addRoot();
    add("a", STATUS_UP_WAIT);
    add("b", STATUS_UP_WAIT);
    // Takes a's 100 bytes out of the folder's size of 200, and its progress as well.
    cache().book().stop({"a"});
    cache().modify("b", CloudDiskDb::currentSize, 60, false, false);
    EXPECT_EQ(root->size, 100);
    EXPECT_EQ(root->currentSize, 60);
    // Brings the size into the row with the next write, so the restore has to agree with it and
    // must not add the stopped file again.
    cache().modify("root", CloudDiskDb::size, 100, true, false);
    cache().refreshAccount(1, "somebody");
    EXPECT_EQ(cache().at("root")->size, 100);

    cache().book().stop({"root"});  // a stopped folder keeps its size
    EXPECT_EQ(cache().at("root")->size, 100);
    // The last file that counted has gone, and still the stopped folder shows 100.
    cache().deleteCache("b");
    EXPECT_EQ(cache().at("root")->size, 100);
}

TEST_F(CloudDiskCacheTest, ARestoreFinishesNoFolderWhoseEmptyFoldersAreMissing) {
    const auto root = addRoot();
    root->status2 = STAGE_DONE;
    root->showInFinishList = 1;
    // The restore sees only the table, so the stage and the finished scan of the folder must be in
    // its row.
    cache().rows().now({{root, {CloudDiskDb::status2, CloudDiskDb::showInFinishList, CloudDiskDb::scanFinished}}});
    const auto empty = task<CloudFolder>("empty");
    empty->status = STATUS_UP_WAIT;
    empty->setplsid("root");
    empty->setsourceLsid("root");
    cache().add(empty, true, true);
    add("a", STATUS_UP_FINISH);
    cache().refreshAccount(1, "somebody");
    // All files have arrived, but the empty folder hasn't been made at the service yet.
    EXPECT_EQ(cache().at("root")->status, STATUS_UP_WAIT);
    cache().book().start({"root"});
    // Tells the book that the folder exists now, with the id "e". Its run can then end, and as the
    // last open part it finishes "root".
    cache().book().folderExists("empty", "e");
    TaskRun::take("empty")->end(0);
    EXPECT_EQ(cache().at("root")->status, STATUS_UP_FINISH);
}

// There may be thousands of finished folders. Writing them all at each login would take long.
TEST_F(CloudDiskCacheTest, ARestoreWritesNothingOfFoldersThatAreFinished) {
    addRoot();
    add("a", STATUS_UP_WAIT);
    cache().book().folderExists("root", "sid");
    // Ends the only file without an error, which also finishes the folder.
    TaskRun::take("a")->end(0);
    cache().rows().flush();
    // The file began with 40 of its 100 bytes. Once it is finished, it counts in full.
    EXPECT_EQ(answer("SELECT status,size,currentSize FROM DownUpTasks WHERE lsid='root'"), "4,100,100");
    // SQLite's counter of changed rows rises even if an update writes the same values, so equal
    // numbers mean that no row was written.
    const int changes = db().totalChanges();
    cache().refreshAccount(1, "somebody");
    EXPECT_EQ(db().totalChanges(), changes);
    EXPECT_EQ(cache().at("root")->currentSize, 100);
}

// A worker may take thousands of small files and give them back. Writing their rows each time would take long.
TEST_F(CloudDiskCacheTest, ARunThatChangesNothingWritesNoRow) {
    const auto file = task("a");
    file->status = STATUS_UP_WAIT;
    ASSERT_EQ(cache().add(file, true, true), 0);
    cache().rows().flush();
    const int changes = db().totalChanges();
    // Takes the task as a worker does. The caller must end the run or give it back.
    const auto work = [] {
        const TaskRunPtr run = TaskRun::take("a");
        EXPECT_TRUE(run && run->begin());
        return run;
    };
    // The task waits again as before, so the flush has nothing to write.
    work()->giveBack();
    cache().rows().flush();
    EXPECT_EQ(db().totalChanges(), changes);
    work()->end(7);
    // A failure pauses the task and keeps its error. Both are in the row without a flush, and a
    // new start clears the error.
    EXPECT_EQ(answer("SELECT status,error FROM DownUpTasks"), "2,7");
    cache().book().start({"a"});
    EXPECT_EQ(answer("SELECT status,error FROM DownUpTasks"), "3,0");
}

// The user has cleared the finished file from the list. After a restart, the folder must still show its old size.
TEST_F(CloudDiskCacheTest, ARestoreListsAFolderAsItShowsItAlsoWhenItsFilesHaveBeenCleared) {
    addRoot();
    add("a", STATUS_UP_WAIT);
    cache().book().folderExists("root", "sid");
    TaskRun::take("a")->end(0);
    cache().rows().flush();
    // Removes the file's row, so after the restore the folder's size can come only from its own
    // row.
    cache().delTransferList("a");
    cache().refreshAccount(1, "somebody");
    ASSERT_FALSE(cache().at("a"));
    EXPECT_EQ(cache().at("root")->size, 100);
    cache().book().check();
}

TEST_F(CloudDiskCacheTest, LimitsCountFilesThatAreOnTheirWay) {
    addRoot();
    const int statuses[] = {STATUS_UP_WAIT, STATUS_UP_RUN, STATUS_UP_PAUSE, STATUS_UP_PAUSING, STATUS_UP_FINISH};
    for (int i = 0; i < 5; i++) add(QString::number(i), statuses[i]);
    add("failed", STATUS_UP_PAUSE, 7);
    // Six files are in the folder, but only three of them take up room in the limit.
    EXPECT_EQ(cache().activeUploadFileCountForLimit(1), 3);
    EXPECT_EQ(cache().activeUploadFileCountForLimit(2), 0);
    // Stops only the folder. The records of its files keep their states, yet none of them counts
    // any more.
    cache().modify("root", CloudDiskDb::status, STATUS_UP_STOP, false, false);
    EXPECT_EQ(cache().activeUploadFileCountForLimit(1), 0);
}

TEST_F(CloudDiskCacheTest, TasksWithoutAFolderAreListedAsTheyStand) {
    const int statuses[] = {STATUS_UP_PAUSE, STATUS_UP_WAIT, STATUS_UP_FINISH, STATUS_UP_RUN, STATUS_UP_WAIT};
    for (int i = 0; i < 5; i++) {
        const auto file = task<CloudFile>(QString::number(i));
        file->nodeType = NodeFile;
        file->status = statuses[i];
        file->size = 100;
        cache().add(file, true, true);
    }
    int total = 0;
    // Without a folder, the tasks stay in the order in which they were added: 0, 1, 3, 4. The page
    // starts at the second and has two of them.
    EXPECT_EQ(cache().uploadListPageNew(1, "", 2, 2, total), (QVector<QString>{"1", "3"}));
    EXPECT_EQ(total, 4);
    // Only the paused task can be started; the others wait, run or have finished.
    EXPECT_EQ(cache().book().topSums(1, Direction::Up).startable, 1);
    // Four unfinished files of 100 bytes each; the finished one is left out.
    EXPECT_EQ(cache().book().topSums(1, Direction::Up).total, 400);
    EXPECT_EQ(cache().finishListNew(1, ""), QVector<QString>{"2"});
    // A time far ahead makes this task the newest for sure, whatever the clock says for the task
    // "2".
    cache().modify("1", CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc().addDays(1), false, false);
    cache().modify("1", CloudDiskDb::status, STATUS_UP_FINISH, false, false);
    // Sent, but the service hasn't been told that the file is complete: it is still listed as an upload.
    cache().modify("3", CloudDiskDb::status, STATUS_UP_COMMIT, false, false);
    EXPECT_EQ(cache().uploadListNew(1, ""), (QVector<QString>{"0", "3", "4"}));
    EXPECT_EQ(cache().book().endedPage(1, 0, 1, total), (TaskBook::Tasks{cache().at("1")}));  // the newest comes first
    cache().deleteCache("1");
    EXPECT_EQ(cache().finishListNew(1, ""), QVector<QString>{"2"});
    EXPECT_TRUE(cache().uploadListNew(2, "").isEmpty());
    cache().book().check();
}

TEST_F(CloudDiskCacheTest, ADownloadIsFoundByItsFileAtTheService) {
    const auto known = task<CloudFile>("a"), asked = task<CloudFile>("new");
    for (const auto& file : {known, asked}) {
        file->operType = OperDownload;
        file->setname("photo.jpg");
        file->setsid("s");
    }
    known->setplsid("folder");
    known->status = STATUS_DOWN_WAIT;
    cache().add(known, true, true);
    // Folder, name and service id must all match, as the next check with another folder shows.
    EXPECT_EQ(cache().getDownTaskInCache("folder", "photo.jpg", "s"), known);
    EXPECT_FALSE(cache().getDownTaskInCache("another", "photo.jpg", "s"));
    // A download that only waits isn't running yet.
    EXPECT_FALSE(cache().isInDowning(asked));
    cache().modify("a", CloudDiskDb::status, STATUS_DOWN_RUN, false, false);
    EXPECT_TRUE(cache().isInDowning(asked));
    // The search has also written the key of the running task into the record that was asked
    // about.
    EXPECT_EQ(asked->getlsid(), "a");
    cache().modify("a", CloudDiskDb::name, "picture.jpg", false, false);
    // The book must follow the new name, or the file would be downloaded a second time.
    EXPECT_TRUE(cache().getDownTaskInCache("folder", "picture.jpg", "s"));
    EXPECT_EQ(cache().downloadNumber(), 1);
}

// The user may request a folder and also, by itself, a file in it. Then the file gets two tasks.
TEST_F(CloudDiskCacheTest, WhatLiesInAFolderGetsATaskOfItsOwnThere) {
    const QString folder = dir.path(), file = dir.filePath("a.txt");
    // The parent is passed as the top folder as well, so an empty one makes a task that stands by
    // itself.
    const auto make = [&](const QString& parent, const QString& path) {
        return cache().makeUploadNode(parent, path, "sid", 0, "batch", {}, {}, {}, parent, true, 0, {});
    };
    const auto root = make({}, folder), alone = make({}, file);
    // The path is the same as that of `alone`, but the folder is another, so a new task is made.
    const auto child = make(root->getlsid(), file);
    EXPECT_NE(child, alone);
    // The same path in the same folder gives the task that exists.
    EXPECT_EQ(make(root->getlsid(), file), child);
    cache().deleteCacheByPath(child);  // hides the task from searches by path, but makeUploadNode() must still find it
    EXPECT_EQ(make(root->getlsid(), file), child);
    EXPECT_EQ(cache().book().children(root->getlsid()), TaskBook::Tasks{child});
}

// If the waiting download isn't found, another one may begin. Both would write into one partial file.
TEST_F(CloudDiskCacheTest, OfTasksWithOnePathTheNewestIsFoundAlsoAfterARestart) {
    // The stopped task comes first and the waiting one second, so the newer is the one that may
    // still write into the file.
    for (const char* lsid : {"stopped", "open"}) {
        const auto file = task<CloudFile>(lsid);
        file->operType = OperDownload;
        file->status = lsid == QString("open") ? STATUS_DOWN_WAIT : STATUS_DOWN_STOP;
        file->setlocalPath("/d/s.CloudDownload");
        cache().add(file, true, true);
    }
    EXPECT_EQ(cache().findCacheByPath(1, "/d/s.CloudDownload", {})->getlsid(), "open");
    // The search by path is built again from the rows and must come to the same choice.
    cache().refreshAccount(1, "somebody");
    EXPECT_EQ(cache().findCacheByPath(1, "/d/s.CloudDownload", {})->getlsid(), "open");
    // Hiding the older task must not hide the newer one, which has the same path.
    cache().deleteCacheByPath(cache().at("stopped"));
    EXPECT_EQ(cache().findCacheByPath(1, "/d/s.CloudDownload", {})->getlsid(), "open");
    cache().deleteCacheByPath(cache().at("open"));
    EXPECT_FALSE(cache().findCacheByPath(1, "/d/s.CloudDownload", {}));
    // Makes the task known by its path again after it has been hidden.
    cache().updateCacheByPath(cache().at("open"));
    EXPECT_EQ(cache().findCacheByPath(1, "/d/s.CloudDownload", {})->getlsid(), "open");
}

TEST_F(CloudDiskCacheTest, TasksMayGoWhileAllOfThemAreChanged) {
    const auto file = task("a");
    std::atomic<bool> isOver{false};
    // Adds and removes the task without a pause, so modifyAll() finds it at one time and misses it
    // at another.
    std::thread person([&] {
        while (!isOver) {
            cache().addCache(file);
            cache().deleteCache("a");
        }
    });
    for (int i = 0; i < 20000; i++) cache().modifyAll(QList<QString>{"a"}, CloudDiskDb::status2, i);
    isOver = true;
    person.join();
    // No change may be left that can't be written because its task has gone.
    EXPECT_TRUE(cache().rows().flush());
}

// The book keeps a folder's list in parts, and 2000 files need several.
TEST_F(CloudDiskCacheTest, PagesShowEachTaskOnceInTheOrderOfItsState) {
    addRoot();
    for (const char* name : {"good", "bad"}) {
        const auto folder = task<CloudFolder>(name);
        folder->status = name == QString("bad") ? STATUS_UP_PAUSE : STATUS_UP_FINISH;
        folder->error = name == QString("bad") ? 7 : 0;
        folder->setplsid("root");
        folder->setsourceLsid("root");
        cache().addCache(folder);
    }
    const int statuses[] = {STATUS_UP_PAUSE, STATUS_UP_WAIT,   STATUS_UP_FINISH,
                            STATUS_UP_RUN,   STATUS_UP_COMMIT, STATUS_UP_PAUSING};
    for (int i = 0; i < 2000; i++) {
        const auto file = task<CloudFile>(QString::number(i));
        file->nodeType = NodeFile;
        // Spreads the six states unevenly. For example, i = 4 gives 28 / 3 = 9 and 9 % 6 = 3, so
        // this file runs.
        file->status = statuses[i * 7 / 3 % 6];
        // Two of three files lie in "root" itself. The multiples of 3 go to "good" if they are odd
        // and to "bad" if they are even.
        file->setplsid(i % 3 ? "root" : i % 2 ? "good" : "bad");
        file->setsourceLsid("root");
        cache().addCache(file);
    }
    // Makes gaps all over the lists, and the next loop moves the file after each gap to another
    // state.
    for (int i = 0; i < 2000; i += 11) cache().deleteCache(QString::number(i));
    for (int i = 1; i < 2000; i += 11)
        cache().modify(QString::number(i), CloudDiskDb::status, STATUS_UP_WAIT, false, false);

    // Builds the order the slow way, one state after the other, each in the order of the book.
    // Finished tasks are in none of these rounds.
    QVector<QString> expected;
    for (const int status : {STATUS_UP_RUN, STATUS_UP_WAIT, STATUS_UP_PAUSING, STATUS_UP_PAUSE})
        for (const auto& task : cache().book().below("root", true))
            if (task->status == status ||
                (status == STATUS_UP_RUN && task->status == STATUS_UP_COMMIT))  // a sent file is still shown as running
                expected.append(task->getlsid());
    int total = 0;
    QVector<QString> shown;
    // Reads pages of 70 that follow each other, so a task that is missing or shown twice at a seam
    // between pages changes the result.
    for (int start = 1; start <= expected.size(); start += 70)
        shown += cache().uploadListPageNew(1, "root", start, 70, total);
    EXPECT_EQ(total, expected.size());
    EXPECT_EQ(shown, expected);
    cache().book().check();
}

TEST_F(CloudDiskCacheTest, PassesOverRecordsThatArentThere) {
    CloudFileBasePtr nothing;
    EXPECT_FALSE(cache().isDownInCache(nothing));
    EXPECT_FALSE(cache().isInDowning(nothing));
    cache().updateCacheByPath(nothing);
    // The list has one entry, but it is null and must add nothing to the book.
    cache().addNodetoDB({nothing});
    EXPECT_TRUE(cache().book().all().isEmpty());
}
