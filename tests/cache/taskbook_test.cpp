/*
 * Drives the book of transfer tasks through the life of uploads and downloads and checks the
 * states that tasks and the folders above them show. A task is added, gets queued when it is
 * ready, is taken as a TaskRun or, for the listing of a folder, as a TaskScan, and the end of that
 * run or scan decides what is queued next. Pauses, stops, failures, closed gates, logins and
 * restarts interfere at chosen points. The book is shared by all tests, so each must leave it
 * empty. Queued collects the keys until take() empties it, so a take() whose result is dropped
 * separates earlier keys from those of the next step.
 */
#include "cache/taskbook.h"

#include <QThread>
#include <atomic>
#include <thread>

#include "base/steadyms.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "cache/taskqueues.h"
#include "cache/taskspeeds.h"
#include "cloud/src/cache/speedmeter.h"
#include "tests/cache/flatstore.h"
#include "tests/db/diskdbtest.h"

namespace {

// Keeps the keys in the order in which they were queued.
struct Queued : TaskQueues {
    Queued() { TaskQueues::setCurrent(this); }
    ~Queued() override { TaskQueues::setCurrent(nullptr); }
    // Within one call the keys are sorted by kind, with scans first and folders to download last.
    // A test that compares a whole list depends on this. It can't tell from a key whether a folder
    // was queued for its scan or to be made.
    void queue(const Ready& r) override {
        keys += r.scans + r.uploads + r.downloads + r.uploadFolders + r.downloadFolders;
    }
    QStringList take() { return std::exchange(keys, {}); }
    QStringList keys;
};

}  // namespace

class TaskBookTest : public DiskDbTest {
protected:
    void TearDown() override {
        // The book outlives the test, so leftover tasks would meet those of the next one, which
        // often have the same keys. It is emptied while the queue and the database of this test
        // still exist.
        book().clear();
        DiskDbTest::TearDown();
    }
    static TaskBook& book() { return CloudDiskCache::instance()->book(); }

    template <class Kind = CloudFile>
    CloudFileBasePtr add(const QString& lsid, const QString& parent = {}, int operType = OperUpload) {
        auto record = task<Kind>(lsid);
        record->operType = operType;
        record->status = operType == OperUpload ? STATUS_UP_WAIT : STATUS_DOWN_WAIT;
        record->setplsid(parent);
        // A task with a parent is given "root" as its top folder, whatever the parent is. So a
        // test that nests tasks should name its top folder "root".
        record->setsourceLsid(parent.isEmpty() ? QString() : QString("root"));
        book().add(record);
        return record;
    }
    static void loadAgain() {  // as after a restart
        const auto tasks = book().all();
        QVector<int> rows;
        // The row's status can differ from the one shown: a paused folder may show "running" until
        // a sent file is reported. The book must be asked before it is cleared, since it knows the
        // pause and the record alone doesn't.
        for (const auto& task : tasks) rows << book().rowStatus(*task);
        book().clear();
        for (int i = 0; i < tasks.size(); i++) tasks[i]->status = rows[i];
        book().load(tasks);
    }
    // Adds a top folder in which a scan has found a file. The service doesn't have the folder yet.
    void addScannedFolder() {
        // Afterwards the folder and its file both wait and the queue is empty. The folder is
        // queued twice on the way, first to be scanned, and after the scan to be made at the
        // service. The file isn't queued, because it needs its folder there first.
        root = add<CloudFolder>("root");
        book().queueWhenReady({"root"});
        EXPECT_EQ(queued.take(), QStringList("root"));
        const TaskScanPtr scan = book().beginScan("root");
        // If this fails, only the helper is left, not the test that called it, and "file" stays
        // null.
        ASSERT_TRUE(scan);
        file = add("file", "root");
        book().endScan(scan, 0);
        EXPECT_EQ(queued.take(), QStringList("root"));
    }

    Queued queued;
    CloudFileBasePtr root, file;
};

TEST_F(TaskBookTest, OneThreadAtATimeMayWorkOnATask) {
    const auto task = add("a");
    book().queueWhenReady({"a"});
    EXPECT_EQ(queued.take(), QStringList("a"));
    TaskRunPtr run = TaskRun::take("a");
    ASSERT_TRUE(run);
    // The thread that holds the run gets the same one again, so nested calls can take it without
    // blocking themselves. Another thread gets nothing.
    EXPECT_EQ(TaskRun::take("a"), run);
    std::thread([] { EXPECT_FALSE(TaskRun::take("a")); }).join();
    EXPECT_TRUE(run->begin());
    EXPECT_EQ(task->status, STATUS_UP_RUN);
    EXPECT_EQ(run->end(0), Ending::Finished);
    EXPECT_EQ(task->status, STATUS_UP_FINISH);
    EXPECT_FALSE(TaskRun::take("a"));
}

// If the task waited again instead of failing, nobody would queue it, and it would wait for ever.
TEST_F(TaskBookTest, ATaskWhoseWorkerThrowsHasFailedAndCanBeStarted) {
    for (const int direction : {OperUpload, OperDownload}) {
        const CloudFileBasePtr task = add(QString("task%1").arg(direction), {}, direction);
        try {
            // The run is a local of this block. When the exception leaves the block, the run is
            // destroyed without end(), and that must count as a failure.
            const TaskRunPtr run = TaskRun::take(task->getlsid());
            ASSERT_TRUE(run && run->begin());
            throw std::bad_alloc();
        } catch (const std::bad_alloc&) {
        }
        EXPECT_EQ(task::state(task->status), task::State::Held);
        EXPECT_EQ(task->error, task::Failed);
        queued.take();
        book().start({task->getlsid()});
        EXPECT_EQ(queued.take(), QStringList(task->getlsid()));
        TaskRun::take(task->getlsid())->handOver();  // no thread adopts the run, so the task is queued again
        EXPECT_EQ(queued.take(), QStringList(task->getlsid()));
    }
}

TEST_F(TaskBookTest, ATaskThatOnlySaysItRunsCanBeTakenAndStarted) {
    file = add("file");
    // The status is written directly, so there is no run behind it, as when a record comes from
    // elsewhere with "running" in it. It must not block the task.
    book().setStatus({"file"}, STATUS_UP_RUN);
    EXPECT_TRUE(TaskRun::take("file"));
    // The run of the line above was dropped at once. The status is set again so that start() meets
    // the same situation as take() did.
    book().setStatus({"file"}, STATUS_UP_RUN);
    book().start({"file"});
    EXPECT_EQ(file->status, STATUS_UP_WAIT);
    EXPECT_EQ(queued.take(), QStringList("file"));
}

TEST_F(TaskBookTest, ATaskThatIsPausedAndStartedWhileItRunsIsQueuedWhenItsRunEnds) {
    const auto task = add("a");
    TaskRunPtr run = TaskRun::take("a");
    EXPECT_TRUE(run->begin());
    book().pause({"a"});
    EXPECT_EQ(task->status, STATUS_UP_PAUSING);
    EXPECT_TRUE(run->isRevoked());
    // The start takes back the pause but can't revive the revoked run. Until that run ends, no
    // other thread may take the task, so whatever is queued before is dropped here. The end of the
    // run then has to queue it, as nothing else would.
    book().start({"a"});
    queued.take();
    std::thread([] { EXPECT_FALSE(TaskRun::take("a")); }).join();
    EXPECT_EQ(run->end(task::StopRequested), Ending::Released);
    EXPECT_EQ(task->status, STATUS_UP_WAIT);
    EXPECT_EQ(queued.take(), QStringList("a"));
}

TEST_F(TaskBookTest, AFoldersFilesAreQueuedWhenTheServiceHasIt) {
    addScannedFolder();
    EXPECT_EQ(file->status, STATUS_UP_WAIT);
    TaskRunPtr run = TaskRun::take("root");
    ASSERT_TRUE(run);
    // The id arrives while the run is still held. Both steps are needed before the queue is looked
    // at: the folder exists, and its own run is over.
    book().folderExists("root", "sid");
    EXPECT_EQ(run->end(0), Ending::Finished);
    EXPECT_EQ(queued.take(), QStringList("file"));
    run = TaskRun::take("file");
    ASSERT_TRUE(run && run->begin());
    // The folder itself was finished with its run, but it shows what happens in it. So it runs
    // while its file does, and ends with the last one.
    EXPECT_EQ(root->status, STATUS_UP_RUN);
    run->end(0);
    EXPECT_EQ(root->status, STATUS_UP_FINISH);
}

TEST_F(TaskBookTest, AnOpenGateQueuesWhatWaits) {
    add("a");
    book().queueWhenReady({"a"});
    const TaskRunPtr run = TaskRun::take("a");
    // Shutting the gate revokes the run but doesn't take it away. Its holder must still give it
    // back, and even then the task can't be taken until the gate is open.
    book().shut(Gate::StopUploads);
    EXPECT_TRUE(run->isRevoked());
    run->giveBack();
    queued.take();
    EXPECT_FALSE(TaskRun::take("a"));
    book().open(Gate::StopUploads);
    EXPECT_EQ(queued.take(), QStringList("a"));
}

TEST_F(TaskBookTest, AnOpenGateDoesntForgetTheScanOfAFolderThatIsJustBeingMade) {
    add<CloudFolder>("root", {}, OperDownload);
    book().queueWhenReady({"root"});
    const TaskRunPtr run = TaskRun::take("root");
    ASSERT_TRUE(run && run->begin());
    book().shut(Gate::StopDownloads);
    EXPECT_FALSE(book().beginScan("root"));
    // The gate opens while the folder's run is still going on, so the scan can't start yet. The
    // wish for it must survive until that run ends, or the folder would be made here and stay
    // empty.
    book().open(Gate::StopDownloads);
    queued.take();
    book().folderExists("root", "s");
    run->end(0);
    EXPECT_TRUE(queued.take().contains("root"));
    const TaskScanPtr scan = book().beginScan("root");
    ASSERT_TRUE(scan);
    book().endScan(scan, 0);
}

TEST_F(TaskBookTest, WhatAnOldRequestAddsIsRefused) {
    const Era old = book().era(Direction::Up);
    // A request remembers the era in which it began. Closing the era, as a logout might, makes its
    // late results worthless, and add() must not let them in.
    book().closeEra(Direction::Up);
    EXPECT_FALSE(book().add(task("late"), old));
}

TEST_F(TaskBookTest, ATaskOfAnOldRowWaitsAsAllOthersDo) {
    const auto up = task<CloudFile>("up"), down = task<CloudFile>("down");
    down->operType = OperDownload;
    // Rows without a status get one by their direction. If they kept STATUS_NONE, no start or
    // queue would have a state to go by.
    up->status = down->status = STATUS_NONE;
    book().load({up, down});
    EXPECT_EQ(up->status, STATUS_UP_WAIT);
    EXPECT_EQ(down->status, STATUS_DOWN_WAIT);
}

TEST_F(TaskBookTest, BelowAFolderWhoseRowSaysStoppedNothingGoesOn) {
    const auto top = task<CloudFolder>("root"), sub = task<CloudFolder>("sub");
    const auto held = task<CloudFile>("held"), waiting = task<CloudFile>("waiting");
    top->status = waiting->status = STATUS_UP_WAIT;
    // The stopped folder lies between a waiting top folder and its files. Its state must reach
    // both files, and "stopped" outweighs the pause that one of them has in its own row.
    sub->status = STATUS_UP_STOP;
    held->status = STATUS_UP_PAUSE;
    sub->setplsid("root");
    for (const auto& file : {held, waiting}) file->setplsid("sub");
    for (const CloudFileBasePtr& below : {CloudFileBasePtr(sub), CloudFileBasePtr(held), CloudFileBasePtr(waiting)})
        below->setsourceLsid("root");
    book().load({top, sub, held, waiting});
    EXPECT_EQ(held->status, STATUS_UP_STOP);
    EXPECT_EQ(waiting->status, STATUS_UP_STOP);
}

TEST_F(TaskBookTest, AFolderWhoseIdWasLostIsMadeAgainForItsFiles) {
    const auto top = task<CloudFolder>("root"), sub = task<CloudFolder>("sub");
    const auto below = task<CloudFile>("file");
    top->setsid("r");
    // The scan counts as complete, so the start doesn't have to list the folder again before it
    // goes on.
    top->scanFinished = SCAN_COMPLETE;
    top->status = below->status = STATUS_UP_WAIT;
    // The row says "finished", but has no id. The file below can't be sent into a folder without
    // one, so the start must queue the folder before the file.
    sub->status = STATUS_UP_FINISH;
    sub->status2 = STAGE_DONE;
    sub->setplsid("root");
    below->setplsid("sub");
    for (const CloudFileBasePtr& record : {CloudFileBasePtr(sub), CloudFileBasePtr(below)})
        record->setsourceLsid("root");
    book().load({top, sub, below});
    book().start({"root"});
    EXPECT_TRUE(queued.take().contains("sub"));
    book().folderExists("sub", "s");
    EXPECT_TRUE(queued.take().contains("file"));
}

TEST_F(TaskBookTest, WhatHadArrivedInAVanishedFolderIsUploadedAgain) {
    addScannedFolder();
    const auto sub = add<CloudFolder>("sub", "root"), below = add("below", "sub"), stopped = add("stopped", "sub");
    book().folderExists("root", "r");
    book().folderExists("sub", "s");
    for (const CloudFileBasePtr& task : {sub, file, below}) {
        task->setpsid("old");
        // The folder has got its id from folderExists(), while the files get theirs here. All
        // three have a parent id "old", so that the checks below can tell whether it was replaced.
        if (task != sub) task->setsid("arrived");
        EXPECT_EQ(TaskRun::take(task->getlsid())->end(0), Ending::Finished);
    }
    add("last", "root");  // without an unfinished file, the top folder would have ended
    book().stop({"stopped"});
    // Everything below the vanished folder is lost with it, also at the second level. So finished
    // tasks wait again and lose their ids. What the user has stopped stays stopped.
    book().folderIsGone("root", "r");
    EXPECT_EQ(stopped->status, STATUS_UP_STOP);
    for (const CloudFileBasePtr& task : {sub, file, below}) {
        EXPECT_EQ(task->status, STATUS_UP_WAIT);
        EXPECT_EQ(task->getsid(), QString());
    }
    queued.take();
    // The new id reaches the direct children only. "below" must wait until "sub" has been made
    // again and has a new id of its own.
    book().folderExists("root", "new");
    EXPECT_EQ(file->getpsid(), "new");
    EXPECT_EQ(sub->getpsid(), "new");
    const QStringList called = queued.take();
    EXPECT_TRUE(called.contains("file") && called.contains("sub"));
    book().folderExists("sub", "newer");
    EXPECT_EQ(below->getpsid(), "newer");
    EXPECT_TRUE(queued.take().contains("below"));
    book().check();
}

// Only the user ends a pause. goOn() is the library's own start, for example after a login.
TEST_F(TaskBookTest, WhatTheUserPausesBelowARunningFolderStaysPaused) {
    addScannedFolder();
    const auto held = add("held", "root"), failed = add("failed", "root"), sub = add<CloudFolder>("sub", "root"),
               below = add("below", "sub");
    book().folderExists("root", "r");
    book().pause({"held", "sub"});
    TaskRun::take("failed")->end(7001);
    // The records are loaded as they are, without asking for the row's status, because the status
    // of one of them is falsified on purpose.
    const auto tasks = book().all();
    book().clear();
    below->status = STATUS_UP_WAIT;  // as after a kill, when the pause hasn't reached this row
    book().load(tasks);
    queued.take();
    // The failed file goes on, because no person held it back. The paused ones don't, including
    // "below", whose row has lost the pause and gets it back from its folder.
    book().goOn({"root"});
    EXPECT_EQ(held->status, STATUS_UP_PAUSE);
    EXPECT_EQ(sub->status, STATUS_UP_PAUSE);
    EXPECT_EQ(below->status, STATUS_UP_PAUSE);
    EXPECT_EQ(file->status, STATUS_UP_WAIT);
    EXPECT_EQ(failed->status, STATUS_UP_WAIT);
    book().start({"root"});
    for (const auto& task : {held, sub, below}) EXPECT_EQ(task->status, STATUS_UP_WAIT);
}

// Two transfers call hooks of the host at the same time, and each hook logs out.
TEST_F(TaskBookTest, ThreadsThatAwaitTheEndOfAllRunsDontWaitForEachOther) {
    add("a");
    add("b");
    std::atomic<int> begun{0}, awaited{0};
    const auto logOut = [&](const QString& key) {
        const TaskRunPtr run = TaskRun::take(key);
        // Neither goes on before both have taken a run. Otherwise one could be done before the
        // other begins, and the test would pass without any conflict.
        for (begun++; begun < 2;) std::this_thread::yield();
        // Both wait while each still holds its own run. If a waiting thread counted as a running
        // one, neither run would end, and both calls would give up after 20 seconds with "false"
        // instead of adding 1.
        awaited += book().awaitRuns(Direction::Up, std::chrono::seconds(20));
    };
    std::thread other(logOut, "a");
    logOut("b");
    other.join();
    EXPECT_EQ(awaited, 2);
}

TEST_F(TaskBookTest, WhatASecondScanFindsIsQueuedIfItsFolderExists) {
    addScannedFolder();
    const auto sub = add<CloudFolder>("sub", "root");
    book().folderExists("root", "r");
    book().folderExists("sub", "s");
    book().askScan("root");
    EXPECT_EQ(root->scanFinished, SCAN_DUE);
    const TaskScanPtr scan = book().beginScan("root");
    ASSERT_TRUE(scan);
    // Its folder has already been made, so no later folderExists() will queue this file. The end
    // of the scan has to do it. Keys queued by the adding itself are dropped before, so that they
    // can't hide a failure.
    add("new", "sub");
    queued.take();
    book().endScan(scan, 0);
    EXPECT_TRUE(queued.take().contains("new"));
}

TEST_F(TaskBookTest, OnlyTheLastScanRequestedIsJudged) {
    addScannedFolder();
    book().askScan("root");
    const TaskScanPtr first = book().beginScan("root");
    // The second request comes while the first scan runs. That scan may have missed what the
    // request is about, so its end decides nothing: its error 7 isn't kept, and the folder remains
    // due for a scan.
    book().askScan("root");
    book().endScan(first, 7);
    EXPECT_EQ(root->scanFinished, SCAN_DUE);
    EXPECT_EQ(root->error, 0);
    const TaskScanPtr last = book().beginScan("root");
    ASSERT_TRUE(last);
    book().endScan(last, 0);
    EXPECT_EQ(root->scanFinished, SCAN_COMPLETE);
}

TEST_F(TaskBookTest, AFolderIsMadeThoughItsFilesArePaused) {
    addScannedFolder();
    book().pause({"file"});
    // The folder shows the pause of its only file, but nobody has paused the folder itself. So it
    // can still be taken, and it will exist when the file is started again.
    EXPECT_EQ(root->status, STATUS_UP_PAUSE);
    const TaskRunPtr run = TaskRun::take("root");
    EXPECT_TRUE(run && run->begin());
}

TEST_F(TaskBookTest, APausedFolderIsStoredAsPausedWhileAFileAwaitsItsReport) {
    addScannedFolder();
    book().folderExists("root", "r");
    const TaskRunPtr run = TaskRun::take("file");
    // From sent() on, all data is at the service and only the report is missing. A pause can't
    // take that back, so the file keeps its state and its folder still shows "running".
    ASSERT_TRUE(run && run->begin() && run->sent());
    book().pause({"root"});
    EXPECT_EQ(file->status, STATUS_UP_COMMIT);  // the service will still be told that the file is complete
    EXPECT_EQ(root->status, STATUS_UP_RUN);
    // The row must already tell of the pause. After a kill at this point, a restart would
    // otherwise go on with a folder that the user has paused.
    EXPECT_EQ(book().rowStatus(*root), STATUS_UP_PAUSE);
    run->giveBack();  // the service couldn't be told: now the pause counts
    EXPECT_EQ(file->status, STATUS_UP_PAUSE);
}

TEST_F(TaskBookTest, NoFolderIsDoneBeforeTheEmptyOnesInItAreThere) {
    addScannedFolder();
    add<CloudFolder>("empty", "root");
    book().folderExists("root", "r");
    TaskRun::take("file")->end(0);
    EXPECT_NE(root->status, STATUS_UP_FINISH);
    // This refers to the live record, so the counts below change with the book. They cover the
    // folders inside, not the top folder: the total is 1. A folder counts as done as soon as it
    // exists, even before its run ends.
    const CloudFolder& shown = *root.staticCast<CloudFolder>();
    EXPECT_EQ(shown.dirCreateTotal, 1);
    EXPECT_EQ(shown.dirCreateDone, 0);
    book().folderExists("empty", "e");
    EXPECT_EQ(shown.dirCreateDone, 1);
    TaskRun::take("empty")->end(0);
    EXPECT_EQ(root->status, STATUS_UP_FINISH);
}

TEST_F(TaskBookTest, NoFolderIsDoneWhenAnEmptyOneInItHasFailed) {
    addScannedFolder();
    add<CloudFolder>("empty", "root");
    book().folderExists("root", "r");
    TaskRun::take("file")->end(0);
    TaskRun::take("empty")->end(7);
    EXPECT_EQ(root->status, STATUS_UP_PAUSE);
    // One file has arrived and a folder has failed, so the top folder is partly done. An empty
    // folder has no file whose failure could show this, so its own must count.
    EXPECT_EQ(root->status2, STAGE_PARTLY);
    book().start({"empty"});
    book().folderExists("empty", "e");
    TaskRun::take("empty")->end(0);
    EXPECT_EQ(root->status, STATUS_UP_FINISH);
}

TEST_F(TaskBookTest, APausedFolderShowsThatAFileHasFailedWhenNothingElseIsLeft) {
    addScannedFolder();
    add("done", "root");
    add("other", "root");
    book().folderExists("root", "r");
    TaskRun::take("done")->end(0);
    // While something is paused by the user, the folder simply counts as paused. After the stop
    // below, the failed file is all that is left besides the finished one, and the folder has to
    // say that it is incomplete.
    book().pause({"other"});
    TaskRun::take("file")->end(7);
    EXPECT_EQ(root->status, STATUS_UP_PAUSE);
    book().stop({"other"});
    EXPECT_EQ(root->status2, STAGE_PARTLY);
}

TEST_F(TaskBookTest, AStartHasAFolderScannedThatAScanLeftOut) {
    addScannedFolder();
    const auto unread = add<CloudFolder>("unread", "root");
    // This folder couldn't be read, and the scan has passed over it. Files in it may therefore be
    // unknown to the book.
    unread->scanFinished = SCAN_INCOMPLETE;
    CloudDiskCache::instance()->modify("unread", CloudDiskDb::error, 7, false, false);
    CloudDiskCache::instance()->modify("unread", CloudDiskDb::status, STATUS_UP_PAUSE, false, false);
    book().folderExists("root", "r");
    TaskRun::take("file")->end(0);
    EXPECT_EQ(root->status, STATUS_UP_PAUSE);
    book().start({"unread"});
    // The unread folder itself is now made, but that isn't enough for the top folder to finish.
    // The start has also asked for a new scan, which begins at the top, and only its success
    // completes the whole.
    TaskRun::take("unread")->end(0);
    EXPECT_NE(root->status, STATUS_UP_FINISH);
    const TaskScanPtr scan = book().beginScan("root");
    ASSERT_TRUE(scan);
    book().endScan(scan, 0);
    EXPECT_EQ(root->status, STATUS_UP_FINISH);
}

TEST_F(TaskBookTest, AFolderThatVanishedAtTheServiceIsMadeAgain) {
    addScannedFolder();
    const auto sub = add<CloudFolder>("sub", "root");
    book().folderExists("root", "r");
    book().folderExists("sub", "s");
    TaskRun::take("sub")->end(0);
    // The helper adds the task to the book only. It needs a row in the database, too, for the
    // query below to find.
    db().add(sub);
    // The report names an id that the folder doesn't have, so it concerns an earlier or another
    // folder. Acting on it would make a second folder beside an existing one.
    book().folderIsGone("sub", "another");
    EXPECT_EQ(sub->status, STATUS_UP_FINISH);
    book().folderIsGone("sub", "s");
    EXPECT_EQ(sub->status, STATUS_UP_WAIT);
    // The row is written at once: a kill must not undo this.
    EXPECT_EQ(answer("SELECT status, sid FROM DownUpTasks WHERE lsid='sub'"), "3,");
    add("below", "sub");
    queued.take();
    book().folderExists("sub");  // no effect: the vanished folder has no id any more
    EXPECT_EQ(queued.take(), QStringList());
    EXPECT_TRUE(TaskRun::take("sub"));
}

// A stopped file notices late that its folder was deleted at the service, and the top folder has ended by then.
TEST_F(TaskBookTest, AFolderThatVanishedAtTheServiceIsntMadeAgainForNothing) {
    addScannedFolder();
    const auto sub = add<CloudFolder>("sub", "root");
    book().folderExists("root", "r");
    book().folderExists("sub", "s");
    for (const char* task : {"sub", "file"}) TaskRun::take(task)->end(0);
    ASSERT_EQ(root->status, STATUS_UP_FINISH);
    queued.take();
    book().folderIsGone("sub", "s");
    // Nothing in the folder still has to be sent, so neither the report nor the start may wake it.
    // Otherwise the finished top folder would begin again just to make an empty one.
    book().goOn({"sub"});
    EXPECT_EQ(sub->status, STATUS_UP_FINISH);
    EXPECT_EQ(queued.take(), QStringList());
}

// If a local folder changes during its scan, the scan reads it again. By then the folder may be gone.
TEST_F(TaskBookTest, WhatWasFoundInAFolderThatCantBeReadAnyMoreFailsWithIt) {
    addScannedFolder();
    book().folderExists("root", "r");
    add<CloudFolder>("folder", "root");
    const auto below = add("below", "folder");
    // A parked file must be reached as well. If the failure of its folder passed it by, nothing
    // would wake it later, and it would wait without end.
    book().park("below");
    book().failListing("folder", 7);
    EXPECT_EQ(below->status, STATUS_UP_PAUSE);
    EXPECT_EQ(below->error, 7);
}

TEST_F(TaskBookTest, WhatIsFoundBelowAFolderSharesItsFate) {
    addScannedFolder();
    book().pause({"root"});
    // A new task takes over the state of its folder: the pause, then the failure together with its
    // error 7. Below a stopped folder it isn't kept at all. The helper still returns a record
    // then, so the book is asked for it by its key.
    EXPECT_EQ(add("held", "root")->status, STATUS_UP_PAUSE);
    book().start({"root"});
    TaskRun::take("root")->end(7);
    const auto failed = add("failed", "root");
    EXPECT_EQ(failed->status, STATUS_UP_PAUSE);
    EXPECT_EQ(failed->error, 7);
    book().stop({"root"});
    add("late", "root");
    EXPECT_FALSE(book().at("late"));
}

TEST_F(TaskBookTest, AStartedFileBringsTheFoldersAboveItWithIt) {
    addScannedFolder();
    const auto sub = add<CloudFolder>("sub", "root"), below = add("below", "sub");
    book().pause({"root"});
    queued.take();
    // The file can't be sent before the folders above it exist, so the start must release these,
    // too. The file beside it was held by the same pause and stays held.
    book().start({"below"});
    EXPECT_EQ(sub->status, STATUS_UP_WAIT);
    EXPECT_EQ(file->status, STATUS_UP_PAUSE);
    EXPECT_TRUE(queued.take().contains("root"));
    EXPECT_TRUE(TaskRun::take("root"));
}

TEST_F(TaskBookTest, AFileThatIsStartedBeforeItsFolderIsScannedTakesNoOtherAlong) {
    root = add<CloudFolder>("root");
    const auto wanted = add("wanted", "root"), other = add("other", "root");
    book().pause({"root"});
    queued.take();
    book().start({"wanted"});
    // Only the top folder is queued, because it isn't scanned and doesn't exist yet. The pause has
    // to stay with "other" although their common folder goes on.
    EXPECT_EQ(queued.take(), QStringList("root"));
    EXPECT_EQ(wanted->status, STATUS_UP_WAIT);
    EXPECT_EQ(other->status, STATUS_UP_PAUSE);
}

// The service has the folder, so its status stays "finished" although it is paused.
TEST_F(TaskBookTest, WhatIsFoundInAPausedFolderIsPaused) {
    addScannedFolder();
    const auto folder = add<CloudFolder>("folder", "root");
    folder->status = STATUS_UP_FINISH;
    book().folderExists("root", "id");
    book().folderExists("folder", "its id");
    book().pause({"folder"});
    EXPECT_EQ(folder->status, STATUS_UP_FINISH);
    // The shown status says "finished" and would lose the pause in the reload. What the book gives
    // for the row has to keep it, so that a file found after the restart is still held back.
    for (const auto& task : {root, folder}) task->status = book().rowStatus(*task);
    book().clear();
    book().load({root, folder});
    EXPECT_EQ(folder->status, STATUS_UP_FINISH);
    EXPECT_EQ(add("found", "folder")->status, STATUS_UP_PAUSE);
}

TEST_F(TaskBookTest, ARequestDoesNotOpenTheGateOfALogout) {
    add("a");
    book().queueWhenReady({"a"});
    book().shut(Gate::Loading);
    book().shut(Gate::StopUploads);
    // The gates are independent. Work may start only when each gate that concerns it is open, so
    // opening one doesn't undo the other.
    book().open(Gate::StopUploads);
    EXPECT_FALSE(TaskRun::take("a"));
    book().open(Gate::Loading);
    EXPECT_TRUE(TaskRun::take("a"));
}

TEST_F(TaskBookTest, WhatHasBeenLoadedSleepsUntilItIsStarted) {
    const auto file = task<CloudFile>("file"), below = task<CloudFile>("below");
    const auto top = task<CloudFolder>("root");
    top->setsid("r");
    top->scanFinished = SCAN_COMPLETE;
    file->status = top->status = below->status = STATUS_UP_WAIT;
    below->setplsid("root");
    below->setsourceLsid("root");
    const auto reopen = [] {
        book().shut(Gate::Loading);
        book().open(Gate::Loading);
    };
    book().load({file, top, below});
    reopen();
    // Loading alone starts nothing, and neither does a gate that opens. The tasks wait for start()
    // and from then on are queued by each opening.
    EXPECT_EQ(queued.take(), QStringList());
    for (const char* lsid : {"file", "root"}) book().start({lsid});
    queued.take();
    reopen();
    // The folder isn't in the list: it has an id and a complete scan, so there is nothing left to
    // do for itself. The order is the book's own, not that of the starts.
    EXPECT_EQ(queued.take(), QStringList({"below", "file"}));
}

TEST_F(TaskBookTest, WhatFailedForLackOfALoginGoesOnAfterTheNextOne) {
    addScannedFolder();
    const auto done = add("done", "root");
    book().folderExists("root", "sid");
    const auto failForWantOfALogin = [&] {
        // The file must be queued exactly once. If each login queued it twice, two workers would
        // compete for one task.
        EXPECT_EQ(queued.take().count("file"), 1);
        EXPECT_EQ(TaskRun::take("file")->end(task::LoginEnded), Ending::Failed);
        EXPECT_EQ(root->status, STATUS_UP_PAUSE);
    };
    EXPECT_EQ(TaskRun::take("done")->end(0), Ending::Finished);
    failForWantOfALogin();
    for (const bool isAfterARestart : {false, true}) {
        if (isAfterARestart) {
            const auto tasks = book().all();
            book().clear();
            book().load(tasks);
        }
        book().hasLoggedIn();
        EXPECT_EQ(root->status, STATUS_UP_WAIT);
        failForWantOfALogin();
    }
    book().hasLoggedIn();
    // This run began before the login on the next line, so its failure says nothing about the new
    // login. Treating it as an ordinary failure would leave the file waiting for a further login
    // that may not come.
    const TaskRunPtr run = TaskRun::take("file");
    book().hasLoggedIn();
    queued.take();
    EXPECT_EQ(run->end(task::LoginEnded), Ending::Released) << "it has begun with the login before";
    EXPECT_EQ(queued.take(), QStringList("file"));
    book().pause({"root"});
    book().hasLoggedIn();
    EXPECT_EQ(queued.take(), QStringList()) << "a person holds it";
}

TEST_F(TaskBookTest, AFolderThatCouldntBeMadeForLackOfALoginIsMadeAfterTheNextOne) {
    addScannedFolder();
    add("stopped", "root");
    const auto paused = add("paused", "root");
    book().stop({"stopped"});
    book().pause({"paused"});
    queued.take();
    // The second round begins where the first has ended, with the folder waiting again. So it
    // needs no new tasks.
    for (const bool isAfterARestart : {false, true}) {
        EXPECT_EQ(TaskRun::take("root")->end(task::LoginEnded), Ending::Failed);
        EXPECT_EQ(root->status, STATUS_UP_PAUSE);
        if (isAfterARestart) {
            const auto tasks = book().all();
            book().clear();
            book().load(tasks);
        }
        queued.take();
        book().hasLoggedIn();
        // The folder is needed for "file", which still waits in it. The paused and the stopped one
        // give no reason to make it.
        EXPECT_EQ(queued.take().count("root"), 1);
        EXPECT_EQ(root->status, STATUS_UP_WAIT);
        EXPECT_EQ(paused->status, STATUS_UP_PAUSE) << "a person holds it";
    }
}

TEST_F(TaskBookTest, AFileThatFailedForLackOfALoginBesideAPausedOneGoesOnAfterARestart) {
    addScannedFolder();
    const auto paused = add("paused", "root");
    book().folderExists("root", "sid");
    book().pause({"paused"});
    EXPECT_EQ(TaskRun::take("file")->end(task::LoginEnded), Ending::Failed);
    // Two causes lead to this one state: the user's pause of one file and the missing login of the
    // other. After the reload they must still be told apart, or the login would start both or
    // neither.
    EXPECT_EQ(root->status, STATUS_UP_PAUSE);
    const auto tasks = book().all();
    book().clear();
    book().load(tasks);
    book().hasLoggedIn();
    EXPECT_EQ(file->status, STATUS_UP_WAIT);
    EXPECT_EQ(paused->status, STATUS_UP_PAUSE);
}

TEST_F(TaskBookTest, WhatAScanHadFoundWhenItsLoginEndedGoesOnAfterTheNextOne) {
    for (const bool isAfterARestart : {false, true}) {
        root = add<CloudFolder>("root", {}, OperDownload);
        book().queueWhenReady({"root"});
        const TaskScanPtr scan = book().beginScan("root");
        const auto found = add("found", "root", OperDownload), held = add("held", "root", OperDownload);
        book().pause({"held"});
        // The scan fails after it has already found two files. The one that nobody has paused is
        // held with its folder, but just until the next login.
        book().endScan(scan, task::LoginEnded);
        EXPECT_EQ(found->status, STATUS_DOWN_PAUSE);
        if (isAfterARestart) {
            const auto tasks = book().all();
            book().clear();
            book().load(tasks);
        }
        book().hasLoggedIn();
        EXPECT_EQ(found->status, STATUS_DOWN_WAIT);
        EXPECT_EQ(held->status, STATUS_DOWN_PAUSE) << "a person holds it";
        book().clear();
    }
}

TEST_F(TaskBookTest, WhatTheUserPausesWaitsForNoLogin) {
    // The order of pause and failure must not matter, nor whether the folder or the file itself is
    // paused. That gives four cases, each with its own tasks.
    for (const bool isBeforeTheFailure : {true, false})
        for (const char* paused : {"root", "busy"}) {
            root = add<CloudFolder>("root", {}, OperDownload);
            book().queueWhenReady({"root"});
            const TaskScanPtr scan = book().beginScan("root");
            const auto busy = add("busy", "root", OperDownload);
            book().queueWhenReady({"busy"});
            TaskRunPtr run = TaskRun::take("busy");
            ASSERT_TRUE(run);
            if (isBeforeTheFailure) book().pause({paused});
            book().endScan(scan, task::LoginEnded);
            if (!isBeforeTheFailure) book().pause({paused});
            book().hasLoggedIn();  // neither this login, during the run, nor the next may start the file
            // The run ends without a result. While it was going on, the first login couldn't
            // change the file. What counts afterwards must be the pause and not the remembered
            // lack of a login.
            run.reset();
            book().hasLoggedIn();
            EXPECT_EQ(busy->status, STATUS_DOWN_PAUSE) << paused << isBeforeTheFailure;
            book().start({"root"});
            EXPECT_EQ(busy->status, STATUS_DOWN_WAIT);
            book().clear();
        }
}

// The folder has vanished at the service, and can't be made again without a login.
TEST_F(TaskBookTest, AFilePausedWhileItsFolderFindsNoLoginStaysPausedAfterTheNextOne) {
    addScannedFolder();
    const auto other = add("other", "root");
    book().folderExists("root", "r");
    TaskRunPtr run = TaskRun::take("file");
    ASSERT_TRUE(run && run->begin());
    book().folderIsGone("root", "r");
    book().pause({"file"});
    EXPECT_EQ(file->status, STATUS_UP_PAUSING);
    // The failure of the folder reaches the files in it, also the one that is just being paused.
    // It must not turn the user's pause into a mere wait for a login, which the next login would
    // end.
    EXPECT_EQ(TaskRun::take("root")->end(task::LoginEnded), Ending::Failed);
    run.reset();
    book().hasLoggedIn();
    EXPECT_EQ(file->status, STATUS_UP_PAUSE);
    EXPECT_EQ(other->status, STATUS_UP_WAIT);
}

TEST_F(TaskBookTest, AFolderPausedWhileTheReportOfAFileFindsNoLoginStaysPausedAfterTheNextOne) {
    for (const bool isAfterARestart : {false, true}) {
        SCOPED_TRACE(isAfterARestart);
        addScannedFolder();
        book().folderExists("root", "r");
        TaskRunPtr run = TaskRun::take("file");
        ASSERT_TRUE(run && run->begin() && run->sent());
        book().askScan("root");
        const TaskScanPtr scan = book().beginScan("root");
        ASSERT_TRUE(scan);
        book().pause({"root"});
        // The pause has broken off the scan, and that is no failure. The file stays in the state
        // of a sent one, since its report is still under way.
        book().endScan(scan, task::ScanBrokenOff);
        EXPECT_EQ(file->status, STATUS_UP_COMMIT);
        run->end(task::LoginEnded);
        run.reset();
        if (isAfterARestart) loadAgain();
        queued.take();
        book().hasLoggedIn();
        EXPECT_EQ(queued.take(), QStringList());
        EXPECT_EQ(file->status, STATUS_UP_PAUSE);
        // The pause must hold for the folder as a whole, not just for the file that was there. A
        // file found later has to be held back as well.
        EXPECT_EQ(add("found", "root")->status, STATUS_UP_PAUSE);
        book().start({"root"});
        EXPECT_EQ(file->status, STATUS_UP_WAIT);
        queued.take();
        book().clear();
    }
}

// Without a valid login, the folder's scan fails, and the sent file can't go on either. The user hasn't paused them. So
// the next login must let the file wait again.
TEST_F(TaskBookTest, ASentFileWhoseFolderFindsNoLoginGoesOnAfterTheNextOne) {
    for (const bool isAfterARestart : {false, true})
        for (const bool isReported : {false, true}) {
            // The number names the round: 3 is the one after a restart in which the run itself
            // reports the missing login.
            SCOPED_TRACE(2 * isAfterARestart + isReported);
            addScannedFolder();
            book().folderExists("root", "r");
            TaskRunPtr run = TaskRun::take("file");
            ASSERT_TRUE(run && run->begin() && run->sent());
            book().askScan("root");
            book().endScan(book().beginScan("root"), task::LoginEnded);
            EXPECT_EQ(file->status, STATUS_UP_COMMIT);
            // The worker can end in two ways, by naming the lack of a login or by giving the run
            // back without a result. Both must lead to the same state. The cast makes both
            // branches void, as the operator requires.
            isReported ? void(run->end(task::LoginEnded)) : run->giveBack();
            run.reset();
            EXPECT_EQ(file->status, STATUS_UP_PAUSE);
            if (isAfterARestart) loadAgain();
            book().hasLoggedIn();
            EXPECT_EQ(file->status, STATUS_UP_WAIT);
            queued.take();
            book().clear();
        }
}

// If each of the two folders lay in the other, a walk from folder to folder would never end.
TEST_F(TaskBookTest, TwoFoldersWhoseRowsNameEachOtherAsParentAreLoadedOneInTheOther) {
    FlatStore mounted(TaskBook::Shape::Files);
    // Both kinds of book must break the circle, the cache's own and the one made with
    // Shape::Files.
    for (TaskBook* const each : {&book(), &mounted.book()}) {
        const auto first = task<CloudFolder>("first"), second = task<CloudFolder>("second");
        first->setplsid("second");
        second->setplsid("first");
        for (const auto& folder : {first, second}) folder->status = STATUS_UP_WAIT;
        each->load({first, second});
        // One of the two links must be cut and the other kept, whichever comes first. So the
        // folders have one child between them, and exactly one of them has lost its parent.
        ASSERT_EQ(each->children("first").size() + each->children("second").size(), 1);
        ASSERT_NE(first->getplsid().isEmpty(), second->getplsid().isEmpty());
        each->start({"first", "second"});
        each->check();
    }
}

// It would lie in itself: a task at the top has no parent's lsid.
TEST_F(TaskBookTest, AFolderWithoutAnLsidIsNotLoaded) {
    book().load({task<CloudFolder>("")});
    EXPECT_FALSE(book().at(""));
}

// A host has written the error into the record, but not the status.
TEST_F(TaskBookTest, AWaitingFileWithAnErrorHasFailed) {
    addScannedFolder();
    book().folderExists("root", "r");
    book().setError("file", 7);
    EXPECT_EQ(file->status, STATUS_UP_WAIT);
    // setError() alone leaves the status as it was. This call brings the two in line. The folder
    // then shows STAGE_FAILED and not STAGE_PARTLY, because nothing in it has arrived.
    CloudDiskCache::instance()->updateUploadStatus(file);
    EXPECT_EQ(file->status, STATUS_UP_PAUSE);
    EXPECT_EQ(file->error, 7);
    EXPECT_EQ(root->status2, STAGE_FAILED);
}

TEST_F(TaskBookTest, AFileThatAHostSetsToWaitingInAFolderThatIsBeingPausedIsPaused) {
    addScannedFolder();
    book().askScan("root");
    const TaskScanPtr scan = book().beginScan("root");
    book().pause({"root"});
    // The scan still runs, so the pause isn't complete yet. It must already count for a file that
    // is set to waiting now, or that file would go on in a paused folder.
    EXPECT_EQ(root->status, STATUS_UP_PAUSING);
    book().setStatus({"file"}, STATUS_UP_WAIT);
    CloudDiskCache::instance()->updateUploadStatus(file);
    EXPECT_EQ(file->status, STATUS_UP_PAUSE);
    book().endScan(scan, task::ScanBrokenOff);
    EXPECT_EQ(root->status, STATUS_UP_PAUSE);
}

TEST_F(TaskBookTest, WhatLiesBelowALoadedFolderTakesItsState) {
    // "Pausing" in a row means that the program ended before the pause was complete. After
    // loading, it must have the same effect as "paused".
    for (const int status : {STATUS_UP_PAUSE, STATUS_UP_PAUSING, STATUS_UP_STOP}) {
        const auto top = task<CloudFolder>("root");
        const auto below = task<CloudFile>("file");
        top->status = status;
        below->status = STATUS_UP_WAIT;  // as after a kill, when the folder's state hasn't reached this row
        below->setplsid("root");
        below->setsourceLsid("root");
        book().load({top, below});
        EXPECT_EQ(below->status, status == STATUS_UP_STOP ? STATUS_UP_STOP : STATUS_UP_PAUSE);
        top->status = STATUS_UP_RUN;  // a paused folder shows this until its sent files are reported
        EXPECT_EQ(book().rowStatus(*top) == STATUS_UP_PAUSE, status != STATUS_UP_STOP);
        book().clear();
    }
}

// The folder "made" is paused and exists at the service. But the file in it hasn't arrived, so it must be paused, too.
TEST_F(TaskBookTest, NothingHasArrivedBecauseItsLoadedFolderIsThere) {
    const auto top = task<CloudFolder>("root"), made = task<CloudFolder>("made");
    const auto below = task<CloudFile>("file");
    top->status = STATUS_UP_RUN;
    made->status = STATUS_UP_PAUSE;
    made->setsid("sid");
    below->status = STATUS_UP_WAIT;  // as after a kill, when the pause hasn't reached this row
    made->setplsid("root");
    below->setplsid("made");
    for (const CloudFileBasePtr& task : QVector<CloudFileBasePtr>{made, below}) task->setsourceLsid("root");
    book().load({top, made, below});
    EXPECT_EQ(below->status, STATUS_UP_PAUSE);
}

TEST_F(TaskBookTest, TasksThatAreLoadedComeBesideThoseOfNow) {
    root = add<CloudFolder>("root");
    file = add("file", "root");
    const auto loaded = book().all();
    book().clear();
    // Now the book has a newer "root" and no "file". Loading must keep the newer record, replace
    // nothing, and put the missing file beside it. The pause of "fresh" must survive the loading,
    // which the last check proves.
    const auto again = add<CloudFolder>("root"), fresh = add<CloudFolder>("fresh"), below = add("below", "fresh");
    book().pause({"fresh"});
    book().load(loaded);
    book().check();
    EXPECT_EQ(book().at("root"), again);
    EXPECT_EQ(book().at("file"), file);
    book().goOn({"fresh"});
    EXPECT_EQ(below->status, STATUS_UP_PAUSE);
}

// The rows are written in several transactions. After a kill in between, the folder's row must already say "paused" or
// "stopped", because a restart applies that to the files in it.
TEST_F(TaskBookTest, TheRowOfAFolderIsWrittenBeforeThoseOfAllInIt) {
    CloudDiskDb& db = *CloudDiskDb::instance();
    root = add<CloudFolder>("root");
    QVector<CloudFileBasePtr> tasks{root};
    for (int i = 0; i < 500; i++) tasks << add("file" + QString::number(i), "root");
    ASSERT_EQ(CloudDiskCache::instance()->rows().addNow(tasks).size(), tasks.size());
    ASSERT_TRUE(db.run("CREATE TABLE Written (lsid TEXT)"));
    // The trigger notes each row in the order of writing, whichever transaction it belongs to. The
    // smallest rowid is therefore the first row written.
    ASSERT_TRUE(
        db.run("CREATE TRIGGER noteWritten AFTER UPDATE OF status ON DownUpTasks "
               "BEGIN INSERT INTO Written VALUES (new.lsid); END"));
    for (void (TaskBook::*command)(const TaskBook::Keys&) : {&TaskBook::pause, &TaskBook::stop}) {
        (book().*command)({"root"});
        // That is the folder and its 500 files. Keys are counted once each, because a row may be
        // written more than once.
        EXPECT_EQ(answer("SELECT COUNT(DISTINCT lsid) FROM Written"), "501");
        EXPECT_EQ(answer("SELECT lsid FROM Written ORDER BY rowid LIMIT 1"), "root");
        EXPECT_TRUE(db.run("DELETE FROM Written"));
    }
}

// The user pauses the folder after its row was read. The older copy from the row must not undo that.
TEST_F(TaskBookTest, AnOlderCopyThatIsLoadedLeavesTheRowOfATaskAlone) {
    root = add<CloudFolder>("root");
    TaskRows& rows = CloudDiskCache::instance()->rows();
    ASSERT_TRUE(rows.addNow(root));
    const auto older = task<CloudFolder>("root");
    // With the same id, both records belong to one row. Otherwise a stray write from the older
    // copy would miss the row that is checked.
    older->id = root->id;
    older->status = STATUS_UP_RUN;
    book().pause({"root"});
    book().load({older});
    // Pending writes must reach the database before the query. A wrong one could otherwise arrive
    // after the check.
    EXPECT_TRUE(rows.flush());
    EXPECT_EQ(answer("SELECT status FROM DownUpTasks"), std::to_string(STATUS_UP_PAUSE));
}

TEST_F(TaskBookTest, AFolderThatIsStoppedOnItsWayTakesItsFilesAlongWithoutAnError) {
    addScannedFolder();
    // A requested stop isn't a failure. It holds the files as a failure would, but leaves no error
    // code that would make them look broken.
    TaskRun::take("root")->end(task::StopRequested);
    EXPECT_EQ(file->status, STATUS_UP_PAUSE);
    EXPECT_EQ(file->error, 0);
}

TEST_F(TaskBookTest, APausedFolderTakesTheRightToItsFilesAway) {
    addScannedFolder();
    book().folderExists("root", "r");
    const auto second = add("second", "root");
    const TaskRunPtr done = TaskRun::take("file"), broken = TaskRun::take("second");
    ASSERT_TRUE(done && done->begin() && broken && broken->begin());
    book().pause({"root"});
    EXPECT_TRUE(done->isRevoked() && broken->isRevoked());
    EXPECT_EQ(done->end(0), Ending::Finished);  // the service has the file: the pause came too late
    EXPECT_EQ(file->status, STATUS_UP_FINISH);
    EXPECT_EQ(broken->end(task::StopRequested), Ending::Released);
    EXPECT_EQ(second->status, STATUS_UP_PAUSE);
}

// The only file has failed, or the scan has found none, though the folder isn't empty at the service.
TEST_F(TaskBookTest, ADownloadThatBroughtNothingSaysWhy) {
    for (const bool hasFile : {true, false}) {
        root = add<CloudFolder>("root", {}, OperDownload);
        // The service says that the folder holds 10 bytes. Without this, a scan that finds nothing
        // could simply mean an empty folder, which is complete.
        root->fixedTotalSize = 10;
        book().queueWhenReady({"root"});
        const TaskScanPtr scan = book().beginScan("root");
        ASSERT_TRUE(scan);
        if (hasFile) add("file", "root", OperDownload);
        // The folder itself is made here without trouble, so its own run can't explain the
        // failure. The reason must come from the file, or from the empty scan if there is no file.
        TaskRun::take("root")->end(0);
        book().endScan(scan, 0);
        if (hasFile) TaskRun::take("file")->end(7);
        EXPECT_EQ(root->status, STATUS_DOWN_PAUSE);
        EXPECT_EQ(root->error, hasFile ? 7 : int(task::FolderNotDownloaded));
        book().start({"root"});
        EXPECT_EQ(root->status, STATUS_DOWN_WAIT);
        EXPECT_EQ(root->error, 0);
        book().check();
        book().clear();
    }
}

// While a file is downloaded, its folder counts as running. But once the folder exists here, it no longer counts for
// the limit of downloads.
TEST_F(TaskBookTest, AFolderThatExistsIsNoOpenDownload) {
    add<CloudFolder>("root", {}, OperDownload);
    add("file", "root", OperDownload);
    book().queueWhenReady({"root"});
    const TaskRunPtr making = TaskRun::take("root"), loading = TaskRun::take("file");
    ASSERT_TRUE(making && loading && loading->begin());
    book().endScan(book().beginScan("root"), 0);
    // The folder being made and the file being loaded count as one each. After the folder's run
    // ends, only the file is left, though the folder goes on showing "running". Counting it
    // further would take a place from another download.
    EXPECT_EQ(book().openDownloads(), 2);
    making->end(0);
    EXPECT_EQ(book().openDownloads(), 1);
    loading->end(0);
    EXPECT_EQ(book().openDownloads(), 0);
}

TEST_F(TaskBookTest, AScanThatFailedIsRepeatedByAStart) {
    addScannedFolder();
    book().askScan("root");
    book().endScan(book().beginScan("root"), 7);
    EXPECT_EQ(root->scanFinished, SCAN_INCOMPLETE);
    book().start({"root"});
    EXPECT_EQ(root->scanFinished, SCAN_DUE);  // after a kill, the scan must not look complete
    const TaskScanPtr old = book().beginScan("root");
    ASSERT_TRUE(old);
    // The scan belongs to the closed era, so even its success must not mark the folder as
    // complete. It remains due, and a later scan can fill the gaps.
    book().closeEra(Direction::Up);
    book().endScan(old, 0);
    EXPECT_EQ(root->scanFinished, SCAN_DUE);
}

TEST(SpeedMeter, ShowsTheLastSecondsAndForgetsThemAfterASilence) {
    SpeedMeter meter;
    qint64 now = 0;
    const auto transfer = [&](qint64 bytesPerSecond, int seconds) {
        // Each second has ten equal portions, so 1000 bytes per second are added as 100 bytes
        // every 100 ms. The time is counted by hand, which makes the result independent of the
        // machine.
        for (int tenth = 0; tenth < 10 * seconds; ++tenth) meter.add(bytesPerSecond / 10, now += 100);
        return double(meter.value());
    };
    EXPECT_TRUE(meter.isSilent(now));
    EXPECT_NEAR(transfer(1000, 10), 1000, 10);
    // After 15 seconds at the new rate, the earlier 1000 may hardly weigh any more: the value has
    // to lie between 2800 and 3200.
    EXPECT_NEAR(transfer(3000, 15), 3000, 200);
    EXPECT_FALSE(meter.isSilent(now += 4000));
    // Four seconds without data are still a pause in the transfer, eight are silence. The two
    // seconds at 1000 that follow must show no trace of the 3000 before.
    EXPECT_TRUE(meter.isSilent(now += 4000));
    EXPECT_NEAR(transfer(1000, 2), 1000, 10) << "as if it were the first";
}

TEST_F(TaskBookTest, SmallFilesHaveASpeedTogether) {
    addScannedFolder();
    add("at the top");
    const TaskRunPtr run = TaskRun::take("at the top");
    int number = 0;
    const auto finish = [&](int stage, qint64 size, qint64 alreadyThere) {
        const auto task = add(QString::number(++number), "root").staticCast<CloudFile>();
        task->size = size;
        task->status2 = stage;
        // Only what exceeds this start size was sent now. A file of 1 << 30 bytes that starts 1000
        // bytes before its end adds 1000 to the speed.
        task->transferStartSize = alreadyThere;
        book().setCurrentSize(task->getlsid(), size);
    };
    finish(STAGE_DATA, 1000, 0);
    // The time starts after the first file, whose bytes aren't in "sent" either.
    const qint64 begin = steadyMs();
    double sent = 0;
    while (steadyMs() - begin < 1200) {
        QThread::msleep(10);
        // If the size of these files counted, the speed would be about a million times too high,
        // and no tolerance could hide it.
        finish(STAGE_RAPID, 1 << 30, 0);  // the service had this content
        finish(STAGE_DATA, 1 << 30, (1 << 30) - 1000);
        sent += 1000;
    }
    // The expected speed comes from the time that has really passed, so a slow machine lowers both
    // sides. With at least 10 ms per round it is at most about 100,000 bytes per second. A third
    // of it is allowed as deviation.
    const double speed = sent * 1000 / double(steadyMs() - begin);
    EXPECT_NEAR(double(TaskSpeeds::below(book(), "root", 0)), speed, speed / 3);
    EXPECT_NEAR(double(TaskSpeeds::ofAll(book(), Direction::Up, 0)), speed, speed / 3);
    EXPECT_NEAR(double(TaskSpeeds::ofAll(book(), Direction::Up, 0, run->task()->accountId)), speed, speed / 3);
    const int other = 2;  // this account transfers nothing
    EXPECT_EQ(TaskSpeeds::ofAll(book(), Direction::Up, 0, other), 0);
}
