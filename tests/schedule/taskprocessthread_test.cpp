/*
 * Checks the transfer loops from the outside: tests put tasks into the book and the queues, let
 * loop threads or a direct call work on them, then read the tasks' status and error and what the
 * fake disk noted. To act in the middle of a transfer, a test blocks the disk, waits until enough
 * transfers are in work, acts and unblocks. What other threads do is awaited with eventually(),
 * while a direct call to a loop's method runs in the test's thread, so its result can be read at
 * once.
 */
#include "schedule/taskprocessthread.h"

#include "base/host/hooks.h"
#include "base/results.h"
#include "cache/sameness.h"
#include "net/businesstype.h"
#include "net/patience.h"
#include "platform/disks.h"
#include "schedule/consumermanager.h"
#include "tests/base/testkit.h"
#include "transferloops.h"

// Pauses, restarts and clears while transfers hang. Then each of the 300 files must end as
// finished or paused, with none stuck in between and none created twice.
TEST_F(TransferLoopsTest, EveryFileOfTwoFoldersEndsWhateverHappensMeanwhile) {
    constexpr int Each = 150;
    const QVector<QString> roots{"a", "b"};
    const QVector<qint64> codes{28, 506, 4010316, 9513};
    // The files are a-0.txt, a-7.txt, a-14.txt and a-21.txt, one for each code. The numbers must
    // stay below 150, or the scan finds no such file.
    for (int i = 0; i < codes.size(); i++) disk.answer(QString("a-%1.txt").arg(i * 7), codes[i]);
    disk.reportEnds();
    disk.block();
    startLoops();
    for (const QString& root : roots) book().add(folder(root, QString::number(Each)));
    book().queueWhenReady(roots);
    ASSERT_TRUE(eventually([this] { return disk.inWork() > 0; }));
    book().pause({"a"});
    book().start({"a"});  // right after the pause: the workers still have their runs
    // Clearing is switched on and off again while the transfers hang. The pause of all uploads
    // still holds when unblock() lets them go, so some can end during it.
    queues().setClearUp(true);
    queues().setClearUp(false);
    queues().setPauseUploadAll(true);
    disk.unblock();
    queues().setPauseUploadAll(false);

    EXPECT_TRUE(eventually([&] { return count(STATUS_UP_FINISH) + count(STATUS_UP_PAUSE) == 2 * Each; }))
        << count(STATUS_UP_WAIT) << " wait, " << count(STATUS_UP_RUN) << " run, " << count(STATUS_UP_COMMIT) << " sent";
    // Only the four files with a code of their own may end paused. One more would be left over
    // from the pause of "a" or of all uploads.
    EXPECT_LE(count(STATUS_UP_PAUSE), codes.size());
    QStringList committed = disk.committed();
    // Compared before removeDuplicates(), which shortens the list itself and returns how many
    // entries it dropped.
    EXPECT_EQ(committed.size(), count(STATUS_UP_FINISH));
    EXPECT_EQ(committed.removeDuplicates(), 0) << "a file is at the service twice";
    EXPECT_TRUE(eventually([] { return UploadingTaskCache::instance()->get().isEmpty(); }));
    book().check();
}

// Each thread that creates files at the service takes up to 30 at once. So some of the second folder's may be early.
TEST_F(TransferLoopsTest, TheOldestFoldersFilesGoBeforeThoseOfTheNext) {
    constexpr int Each = 400, MostInABatch = 30;
    QStringList keys;
    book().add(file("0"));
    for (const char* root : {"a", "b"}) addFolderWithFiles(root, Each, 1'000'000);
    // In each pair the file of "b" comes first. The order of the keys alone would favour "b", so
    // it must be the folders' age that brings "a" to the front.
    for (int i = 0; i < Each; i++) keys << QString("b-%1").arg(i) << QString("a-%1").arg(i);
    queues().pushUploadTasks(keys);
    EXPECT_EQ(queues().oldestQueuedUploadRoot(), "a");
    // Pushed last, yet at once the oldest root: a file without a folder is its own root.
    queues().pushUploadTask("0");
    EXPECT_EQ(queues().oldestQueuedUploadRoot(), "0");
    Turns& line = queues().line(Direction::Up);
    // "0" comes first or second, because single files and files in folders alternate.
    const QStringList taken{line.takeNow(), line.takeNow()};
    EXPECT_TRUE(taken.contains("0")) << "it waits for no folder";
    // Both go back into the line, because the test waits for 801 uploads below: 400 in each folder
    // and the single one.
    queues().pushUploadTasks(taken);
    startLoops();
    ASSERT_TRUE(eventually([] { return count(STATUS_UP_FINISH) == 2 * Each + 1; }));
    int early = 0;  // files of the second folder among the first half of the uploads
    for (const QString& name : disk.done().mid(0, Each)) early += name.startsWith("b");
    // With two gathering places, for instance, up to 60 of the first 400 uploads may belong to
    // "b".
    EXPECT_LE(early, line.places().gathering * MostInABatch);
}

// Keys in the line count for uploadQueueSize(), but not for the figures of the pools until a loop
// has taken them.
TEST_F(TransferLoopsTest, WhatWaitsInTheLineIsNoActivityOfThePools) {
    disk.block();
    queues().pushUploadTasks({"x", "y"});
    queues().pushDownloadTask("z");
    EXPECT_EQ(queues().uploadQueueSize(), 2);
    EXPECT_EQ(queues().waitingUploads() + queues().waitingDownloads(), 0) << "hosts cancel until nothing waits";
    EXPECT_EQ(queues().totalActiveUploads(), 0);
    EXPECT_FALSE(queues().hasDownloadInFlight());
    // These keys have no tasks in the book. They leave the queues before the loops start, so the
    // counts below belong to "up" and "down" alone.
    queues().removeUp({"x", "y"});
    queues().removeDown({"z"});

    startLoops();
    for (const CloudFileBasePtr& task : {file("up"), download("down")}) book().add(task);
    book().queueWhenReady({"up", "down"});
    EXPECT_TRUE(eventually([&] { return disk.inWork() == 2; }));
    EXPECT_EQ(queues().uploadPoolActive(true), 1);
    EXPECT_TRUE(queues().hasDownloadInFlight());
    // An empty key leaves out no upload, so "up" counts as other activity. When "up" itself is
    // left out, nothing remains.
    EXPECT_TRUE(queues().hasOtherUploadActivity({}));
    EXPECT_FALSE(queues().hasOtherUploadActivity("up"));
    disk.unblock();
}

TEST_F(TransferLoopsTest, AUselessLimitStopsNoDownloads) {
    const int limit = queues().downloadPoolSize(false);
    // A limit of 0 or less would leave no place for a download, so such a call must keep the old
    // limit in force.
    for (const int useless : {0, -1}) queues().setDownloadPoolLimit(false, useless);
    EXPECT_EQ(queues().downloadPoolSize(false), limit);
}

// No loops are started. upHandle() and downHandle() run in the test's thread and must have
// finished the transfers when they return, as the status is read without waiting.
TEST_F(TransferLoopsTest, AHostsOwnThreadMayDoTheWork) {
    const CloudFileBasePtr up = file("up"), down = download("down");
    for (const CloudFileBasePtr& task : {up, down}) book().add(task);
    book().queueWhenReady({"up", "down"});
    TaskProcessThread loop(TaskProcessThread::OtherTasks);
    loop.upHandle();
    loop.downHandle();
    EXPECT_EQ(up->status, STATUS_UP_FINISH);
    EXPECT_EQ(down->status, STATUS_DOWN_FINISH);
}

TEST_F(TransferLoopsTest, FewCreateFilesTogetherAndAllSendThem) {
    Turns& line = queues().line(Direction::Up);
    const Turns::Places places = line.places();
    QStringList keys;
    for (int i = 0; i < places.all(); i++) keys << QString("a-%1").arg(i);
    addFolderWithFiles("a", keys.size(), 1'000'000);
    // No loop runs yet, so begin() is called until it hands out nothing more. As many keys wait as
    // there are places in all, so what stops it is the limit for gathering.
    line.put(keys);
    while (!line.begin().isEmpty()) continue;
    const QStringList begun = line.inWork();
    EXPECT_EQ(begun.size(), places.gathering);
    // Gives back the places that were begun, or the second half would find them taken. clear()
    // then drops the keys that never began.
    for (const QString& key : begun) line.end(key);
    line.clear();

    disk.block();
    startLoops();
    for (int i = 0; i < places.all(); i++) {  // one at a time: a single thread would take several that wait together
        const QString key = QString::number(i);
        // A blocked transfer keeps its place, so the number in work must climb by one with each
        // file, up to places.all().
        book().add(file(key));
        book().queueWhenReady({key});
        EXPECT_TRUE(eventually([&] { return disk.inWork() == i + 1; })) << i;
    }
    disk.unblock();
}

TEST_F(TransferLoopsTest, WhatABatchOfReportsRefusesIsReportedByItself) {
    disk.reportEnds();
    disk.refuseInBatch("c.txt");
    disk.block();
    startLoops();
    QVector<QString> keys{"c", "d", "e"};
    for (const QString& key : qAsConst(keys)) book().add(file(key));
    book().queueWhenReady(keys);
    // Held until all three are in work, so that their ends come close together and can share a
    // report.
    ASSERT_TRUE(eventually([this] { return disk.inWork() == 3; }));
    disk.unblock();
    EXPECT_TRUE(eventually([] { return count(STATUS_UP_FINISH) == 3; }));
    EXPECT_GE(disk.reports(), 1);
}

// The service may forget an upload that it refuses.
TEST_F(TransferLoopsTest, WhatABatchOfReportsRefusesFailsForThatReason) {
    disk.refuseInBatch("1.txt");
    disk.whenReporting = [] { return task::ParentMissing; };
    reportSent(2, PersonalSpace);
    EXPECT_TRUE(eventually([] { return count(STATUS_UP_PAUSE) == 1; }));
    // The batch refused "1.txt" with ParameterRefused, and the report by itself then got
    // ParentMissing. The second answer may only mean that the upload is forgotten already, so it
    // mustn't replace the first.
    EXPECT_EQ(book().at("1")->error, task::ParameterRefused);
}

// Somebody deletes the folder each time. When a file has failed for that, another file in the folder may start it again.
TEST_F(TransferLoopsTest, AFileWhoseFolderIsDeletedEachTimeIsNotSentForEver) {
    // Reports a new record under the same key "0" and tells whether it has an error afterwards. As
    // the record is new each time, the count of failures has to outlast it.
    const auto hasFailed = [this](qint64 code) {
        disk.whenReporting = [code] { return code; };
        reportSent(1, FamilySpace);
        return book().at("0")->error != 0;
    };
    EXPECT_FALSE(hasFailed(task::ParentMissing));
    EXPECT_FALSE(hasFailed(task::ParentMissing));
    // Two missing parents in a row are forgiven, the third fails the file, and so does the fourth.
    // Ok starts the count again: the next ParentMissing is forgiven, though it is the fifth in
    // all.
    EXPECT_TRUE(hasFailed(task::ParentMissing));
    EXPECT_TRUE(hasFailed(task::ParentMissing));
    EXPECT_FALSE(hasFailed(task::Ok));
    EXPECT_FALSE(hasFailed(task::ParentMissing));
    EXPECT_FALSE(hasFailed(task::Ok));
}

// One thread reports the uploads to families, so the tries for one file keep the others waiting. If several tries for a
// file have failed, each later file gets only one.
TEST_F(TransferLoopsTest, OnlyTheFirstReportsOfFamilyFilesAreRepeatedWhileTheServiceIsDown) {
    const QVector<qint64> answers{task::Ok, result::FileTooLarge, result::Failed, result::Failed, task::Ok, task::Ok};
    QVector<int> tries;
    disk.whenReporting = [&] {
        // Notes how many tries the reporting thread may spend at this moment. The hook runs once
        // for each of the six files, so the index stays inside the answers.
        tries.append(Patience::ofThread()->tries());
        return answers[tries.size() - 1];
    };
    reportSent(answers.size(), FamilySpace);
    // FileTooLarge at the second file costs nothing: the third still has 3 tries. When that one
    // gets Failed, the rest are down to 1, and the Ok of the fifth file doesn't raise the number
    // for the sixth.
    EXPECT_EQ(tries, QVector<int>({3, 3, 3, 1, 1, 1}));
    EXPECT_EQ(count(STATUS_UP_FINISH), 3);
}

TEST_F(TransferLoopsTest, WhatABatchThatBreaksOffLeavesBehindIsUploadedByItself) {
    // The exception strikes while files are being created together. It must neither end the loop's
    // thread nor strand the files taken with it: all 20 have to finish.
    disk.whenCreating = [] { throw std::runtime_error("no memory"); };
    addFolderWithFiles("a", 20);
    startLoops();
    for (int i = 0; i < 20; i++) book().queueWhenReady({QString("a-%1").arg(i)});
    EXPECT_TRUE(eventually([] { return count(STATUS_UP_FINISH) == 20; }));
}

TEST_F(TransferLoopsTest, AFileWhoseWorkerThrowsHasFailedAndTheOthersGoOn) {
    for (const char* name : {"a-3.txt", "b-3.txt"}) disk.answer(name, FakeDisk::Throws);
    addFolderWithFiles("a", 20);
    addFolderWithFiles("b", 20, 1'000'000);
    startLoops();
    for (int i = 0; i < 20; i++) book().queueWhenReady({QString("a-%1").arg(i), QString("b-%1").arg(i)});
    EXPECT_TRUE(eventually([] { return count(STATUS_UP_FINISH) == 38 && count(STATUS_UP_PAUSE) == 2; }));
    EXPECT_EQ(book().at("a-3")->error, task::Failed);
    // The throwing answer holds for one transfer only, so the second attempt succeeds and 38
    // finished files become 40.
    book().start({"a-3", "b-3"});
    EXPECT_TRUE(eventually([] { return count(STATUS_UP_FINISH) == 40; }));
}

// If a file has changed during its upload, it isn't reported as complete, but uploaded again. By the classic API its
// task fails: the service has made the file already, and another upload would make a second one.
TEST_F(TransferLoopsTest, AFileThatIsSavedAfterItsLastByteWaitsOrFailsAndARemovedOneArrives) {
    // Makes a task with its own copy of the file, so that one can change without the others. The
    // stamp is noted after the copying and before any change, as the later comparison needs the
    // state at the start.
    const auto sent = [&](const QString& name) {
        const auto record = file(name).dynamicCast<CloudFile>();
        record->setlocalPath(dir.filePath(name));
        QFile::copy(dir.filePath("local"), record->getlocalPath());
        same::noteStamp(*record, fileStamp(record->getlocalPath()));
        book().add(record);
        return record;
    };
    const auto same = sent("same"), saved = sent("saved"), removed = sent("removed"), classic = sent("classic");
    for (const auto& file : {saved, classic}) ASSERT_TRUE(QFile::resize(file->getlocalPath(), 1));
    ASSERT_TRUE(QFile::remove(removed->getlocalPath()));
    for (const auto& file : {same, saved, removed, classic}) {
        const TaskRunPtr run = TaskRun::take(file->getlsid());
        ASSERT_TRUE(run && run->begin());
        CloudNetUploadPDSResponse response;
        if (file != classic)
            queues().scheduleReportPdsUploadComplete(file, {}, response, {});
        else if (run->sent())
            queues().scheduleUploadEnd(run);
    }
    // Finished are "same" and "removed": a file that is gone counts as sent. "classic" is the
    // paused one, and "saved" is in neither count, because it waits again.
    EXPECT_TRUE(eventually([] { return count(STATUS_UP_FINISH) == 2 && count(STATUS_UP_PAUSE) == 1; }));
    EXPECT_EQ(classic->error, result::FileChanged);
    EXPECT_TRUE(eventually([] { return queues().line(Direction::Up).takeNow() == "saved"; }));
    EXPECT_EQ(saved->status, STATUS_UP_WAIT);
    EXPECT_FALSE(disk.committed().contains(saved->getname()));
}

TEST_F(TransferLoopsTest, AScanThatFailsBecauseItWasPausedIsPaused) {
    // The scan now waits until it is revoked and then returns the error 28. That error follows
    // from the pause, so the folder must show none.
    scanner.failsWhenRevoked = true;
    startLoops();
    const auto root = folder("a", "3");
    book().add(root);
    book().queueWhenReady({"a"});
    ASSERT_TRUE(eventually([] { return book().scanOf("a") != nullptr; }));
    book().pause({"a"});
    ASSERT_TRUE(eventually([] { return !book().scanOf("a"); }));
    EXPECT_EQ(root->status, STATUS_UP_PAUSE);
    EXPECT_EQ(root->error, 0);
    // Taken back before the restart, or the new scan would wait for another pause.
    scanner.failsWhenRevoked = false;
    book().start({"a"});
    EXPECT_TRUE(eventually([] { return count(STATUS_UP_FINISH) == 3; }));
}

TEST_F(TransferLoopsTest, AFolderThatIsGoneIsntTakenForThatOfAnOlderUpload) {
    // Both are called "x" and lie in "top", so a search by name and place could find either of
    // them.
    const auto older = folder("older", "x"), made = folder("made", "x");
    for (const auto& record : {older, made}) {
        record->setsid(record->getlsid());
        record->setseqNo(record->getlsid());
        record->status2 = STAGE_DONE;
    }
    ASSERT_NE(db().add(older), -1);
    book().add(made);
    const auto child = file("child", "made");
    book().add(child);
    book().folderIsGone("made", "made");
    int code = 0;
    // The child must wait until its folder is made anew. Had "made" got the id of "older", the
    // child would go into the wrong folder.
    EXPECT_FALSE(TaskProcessThread(TaskProcessThread::Uploads).canRunTask(child, code));
    EXPECT_EQ(made->getsid(), QString());
}

TEST_F(TransferLoopsTest, TheHostIsToldOfNoSuccessOfADeletedUpload) {
    std::atomic<int> told{0};
    HostHooks hooks;
    hooks.notifyUploadResult = [&](const QString&, const QString&, qint64, const QString&) { told++; };
    installHostHooks(hooks);
    disk.answer("a.txt", task::UploadStopped);
    disk.block();
    startLoops();
    const auto upload = file("a");
    upload->id = 7;
    upload->notifyFlag = 1;
    book().add(upload);
    book().queueWhenReady({"a"});
    ASSERT_TRUE(eventually([this] { return disk.inWork() == 1; }));
    CloudDiskCache::instance()->addDelRecord({7});
    disk.unblock();
    EXPECT_TRUE(eventually([] { return !book().at("a") && queues().totalActiveUploads() == 0; }));
    EXPECT_EQ(told, 0);
    // The hooks refer to the local counter, so they must go before it does. The cache outlives the
    // test, and a later task with id 7 would still count as deleted.
    installHostHooks({});
    CloudDiskCache::instance()->forgetDeleted(7);
}

// The upload fails because its file is missing for a moment. But the user has requested it again meanwhile, so the
// upload is repeated. The host must be told only about the success.
TEST_F(TransferLoopsTest, TheHostIsToldOfNoFailureOfAnUploadThatFollowsByItself) {
    std::atomic<int> failures{0}, arrivals{0};
    HostHooks hooks;
    hooks.notifyUploadResult = [&](const QString&, const QString&, qint64 code, const QString&) {
        code ? failures++ : arrivals++;
    };
    installHostHooks(hooks);
    disk.answer("a.txt", task::FileMissing);
    disk.block();
    startLoops();
    const auto upload = file("a");
    upload->notifyFlag = 1;
    book().add(upload);
    book().queueWhenReady({"a"});
    ASSERT_TRUE(eventually([this] { return disk.inWork() == 1; }));
    // Must come while the first attempt hangs. Its failure then finds the new request and leads to
    // a repetition, which succeeds because the answer was for one transfer.
    book().transferAgain({"a"});
    disk.unblock();
    EXPECT_TRUE(eventually([&] { return arrivals == 1; }));
    EXPECT_EQ(failures, 0);
    installHostHooks({});
}

TEST_F(TransferLoopsTest, ARepeatedScanAddsWhatThePausedOneHadntFound) {
    std::atomic<bool> isFirst{true};
    scanner.whenFound = [&isFirst](int number) {
        // exchange() lets only the first scan pause the folder. The second also reaches number 2
        // and would otherwise stop itself again.
        if (number == 2 && isFirst.exchange(false)) book().pause({"a"});
    };
    startLoops();
    const auto root = folder("a", "5");
    book().add(root);
    book().queueWhenReady({"a"});
    ASSERT_TRUE(eventually([&] { return !isFirst && !book().scanOf("a"); }));
    EXPECT_EQ(root->status, STATUS_UP_PAUSE);
    // The scan looks for its revocation before each file, so it breaks off at number 3 and never
    // offers a-3 or a-4.
    EXPECT_LT(count(STATUS_UP_PAUSE), 5);
    book().start({"a"});
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_UP_FINISH; }));
    EXPECT_EQ(count(STATUS_UP_FINISH), 5);
    EXPECT_EQ(disk.done().removeDuplicates(), 0);
}

TEST_F(TransferLoopsTest, AFolderWithoutADirectionIsScannedAsAnUpload) {
    const auto root = folder("a", "3");
    root->operType = OperUnknown;
    startLoops();
    book().add(root);
    book().queueWhenReady({"a"});
    EXPECT_TRUE(eventually([&] { return root->scanFinished == SCAN_COMPLETE && book().children("a").size() == 3; }));
}

TEST_F(TransferLoopsTest, AScanWhoseFindingsCantBeStoredHasFailed) {
    // SQLite may now use no more pages than it has already, so the database can't grow and the
    // large row below meets a full disk.
    db().run("PRAGMA max_page_count=" + QString::fromStdString(answer("PRAGMA page_count")));
    scanner.whenFound = [this](int) {
        const auto large = task("large");
        large->setSessionId(QString(1'000'000, 'x'));
        CloudDiskCache::instance()->rows().addLater({large});
    };
    startLoops();
    const auto root = folder("a", "1");
    book().add(root);
    book().queueWhenReady({"a"});
    EXPECT_TRUE(eventually([&] { return root->status == STATUS_UP_PAUSE && root->error == task::DiskFull; }));
    EXPECT_EQ(root->scanFinished, SCAN_INCOMPLETE);
    EXPECT_TRUE(disk.done().isEmpty());
    db().run("PRAGMA max_page_count=1000000");
}

// The system counts a "voluntary context switch" whenever a thread goes to sleep. So this number tells how often the
// loops wake up.
TEST_F(TransferLoopsTest, LoopsWithoutWorkSleep) {
    const auto wakeUps = [this] {
        int sum = 0;
        for (const auto& loop : loops) {
            QFile status(QString("/proc/self/task/%1/status").arg(loop->threadId()));
            if (!status.open(QIODevice::ReadOnly)) return -1;
            // The line break at the start matters: without it, the name would also match inside
            // "nonvoluntary_ctxt_switches:". What follows the name is cut at the next line break,
            // which leaves the number alone.
            const QByteArray text = status.readAll(), name = "\nvoluntary_ctxt_switches:";
            sum += text.mid(text.indexOf(name) + name.size()).trimmed().split('\n').first().toInt();
        }
        return sum;
    };
    startLoops();
    ASSERT_TRUE(eventually([this] {
        return std::all_of(loops.begin(), loops.end(), [](const auto& loop) { return loop->threadId() != 0; });
    }));
    const auto areAsleep = [&] {
        const int before = wakeUps();
        QThread::msleep(300);
        // startLoops() runs seven loops, so this allows about one waking for each in 300 ms. A
        // single loop that polled every 10 ms would already make about 30.
        return before >= 0 && wakeUps() - before <= 7;
    };
    EXPECT_TRUE(eventually(areAsleep));  // after their start the loops are busy for a moment
}

TEST_F(TransferLoopsTest, AStoredErrorThatWouldComeAgainEndsAnUploadBeforeItsTransfer) {
    const QVector<qint64> lasting{1000001, 2010105, 1909011500, 202250400};
    for (qint64 code : lasting) {
        const auto upload = file(QString::number(code));
        upload->error = code;
        book().add(upload);
        // The stored error must end the task before any transfer begins, and it stays in the task
        // as the reason.
        TaskProcessThread(TaskProcessThread::Uploads).excUpHandle(upload);
        EXPECT_EQ(upload->status, STATUS_UP_PAUSE) << code;
        EXPECT_EQ(upload->error, code);
    }
    EXPECT_TRUE(disk.done().isEmpty());
}

TEST_F(TransferLoopsTest, AFolderOfASharedSpaceHasTimeToGetItsPath) {
    const auto parent = madeFolder("parent");
    book().add(parent);
    const auto upload = file("file", "parent");
    upload->businessType = GroupSpace;
    book().add(upload);
    TaskProcessThread loop(TaskProcessThread::Uploads);
    int code = 0;
    // The folder has its id but no path yet. Fifty refusals in a row must count as waiting, not as
    // a failure of the file.
    for (int i = 0; i < 50; i++) EXPECT_FALSE(loop.canRunTask(upload, code));
    loop.excUpHandle(upload);
    EXPECT_TRUE(queues().isWaitingForDir("file"));
    EXPECT_TRUE(queues().isUploadQueueEmpty()) << "it would come back at once";
    EXPECT_EQ(upload->status, STATUS_UP_WAIT);

    parent->setserverFilePath("/group/parent");
    loop.wakeUpWaitForCloudDirChildren("parent", false);
    EXPECT_EQ(queues().line(Direction::Up).takeNow(), "file");
    EXPECT_EQ(upload->getserverParentPath(), "/group/parent");
}

TEST_F(TransferLoopsTest, AParkedFileWhoseFoldersAreGoneFails) {
    const auto upload = file("file", "folder");
    book().add(folder("folder", "0"));
    book().add(upload);
    TaskProcessThread loop(TaskProcessThread::FolderRepairs);
    loop.excUpHandle(upload);
    ASSERT_TRUE(queues().isWaitingForDir("file"));
    book().remove({"folder"});
    // The file was parked for a folder that now can't be made any more, so the pass must end it.
    // Otherwise it would wait for ever.
    loop.runBlockRepairPass();
    EXPECT_EQ(upload->status, STATUS_UP_PAUSE);
    EXPECT_EQ(upload->error, task::ParentNotRepaired);
    EXPECT_FALSE(queues().isWaitingForDir("file"));
    EXPECT_FALSE(queues().hasBlockRepairRequests());
}

TEST_F(TransferLoopsTest, WhatABatchOfAddressesLeavesOutIsDownloadedAllTheSame) {
    disk.refuseInBatch("b.txt");
    QVector<QString> keys{"a", "b", "c"};
    for (const QString& key : qAsConst(keys)) book().add(download(key));
    // Queued before the loops start, so that all three wait together and can share a batch.
    book().queueWhenReady(keys);
    startLoops();
    EXPECT_TRUE(eventually([] { return count(STATUS_DOWN_FINISH) == 3; }));
}

// Only some of the 30 large files are transferred at a time. The small file must overtake those that wait.
TEST_F(TransferLoopsTest, ASmallFilePassesLargeOnesThatWait) {
    startLoops();
    int round = 0;
    const auto passes = [&](bool isUp, qint64 large) {
        disk.block("large");
        const int done = disk.done().size();
        QVector<QString> keys;
        // The round number keeps the keys of the six rounds apart, since the disk's list of
        // finished names goes on growing.
        for (int i = 0; i < 30; i++) keys << QString("large%1-%2").arg(round).arg(i);
        keys << QString("small%1").arg(round++);
        for (const QString& key : qAsConst(keys)) {
            const auto task = isUp ? file(key) : download(key);
            task->size = key == keys.last() ? 4 : large;
            book().add(task);
        }
        book().queueWhenReady(keys);
        // Only names with "large" are blocked. If the small file had to wait for one of those,
        // nothing would finish and this check would time out.
        EXPECT_TRUE(eventually([&] { return disk.done().mid(done) == QStringList(keys.last() + ".txt"); }));
        disk.unblock();
        EXPECT_TRUE(eventually([&] { return disk.done().size() == done + keys.size(); }));
    };
    for (const qint64 large : {50'000'000, 10'000'000}) {
        SCOPED_TRACE(large);
        passes(true, large);
        for (const DiskKind kind : {DiskKind::SolidState, DiskKind::Rotating}) {
            assumeDiskKind(dir.path(), kind);
            passes(false, large);
        }
        // Takes the assumption back, so that the next round's uploads don't run under it.
        assumeDiskKind(dir.path(), DiskKind::Unknown);
    }
}

// The user stops the download while a thread makes its folder. This thread must not list the folder as finished.
TEST_F(TransferLoopsTest, AFolderThatIsStoppedWhileItIsMadeOnTheDiskStaysSo) {
    const auto root = folder("root", "root");
    root->operType = OperDownload;
    root->status = STATUS_DOWN_WAIT;
    book().add(root);
    book().queueWhenReady({"root"});
    // The test holds the run in place of the thread that makes the folder, so stop() meets work
    // that is already taken.
    const TaskRunPtr run = TaskRun::take("root");
    ASSERT_TRUE(run);
    book().stop({"root"});
    root->status2 = STAGE_FAILED;
    TaskProcessThread(TaskProcessThread::OtherTasks).createLocalDir(root);
    EXPECT_EQ(root->status2, STAGE_FAILED);
    EXPECT_EQ(root->showInFinishList, 0);
}

TEST_F(TransferLoopsTest, ALocalFolderThatCantBeMadeFailsUntilItCan) {
    const auto target = folder("folder", "folder");
    target->operType = OperDownload;
    target->setplsid("root");
    target->setsourceLsid("root");
    target->setlocalPath(dir.filePath("local/folder"));  // "local" is a file, so it can't have a folder in it
    target->status = STATUS_DOWN_WAIT;
    const auto root = folder("root", "root");
    root->operType = OperDownload;
    root->status = STATUS_DOWN_WAIT;
    book().add(root);
    book().add(target);
    TaskProcessThread loop(TaskProcessThread::OtherTasks);
    EXPECT_EQ(loop.createLocalDir(target), task::Failed);
    EXPECT_EQ(target->status, STATUS_DOWN_PAUSE);
    EXPECT_EQ(target->status2, STAGE_FAILED);
    EXPECT_EQ(target->error, task::Failed);

    // With the file gone, "local" can become a folder, and createLocalDir() must make it along
    // with "folder" inside it.
    ASSERT_TRUE(QFile::remove(dir.filePath("local")));
    book().start({"folder"});
    EXPECT_EQ(loop.createLocalDir(target), 0);
    EXPECT_TRUE(QFileInfo(dir.filePath("local/folder")).isDir());
    EXPECT_EQ(target->status, STATUS_DOWN_FINISH);
    EXPECT_EQ(target->error, 0);
}

TEST_F(TransferLoopsTest, OnlyACompleteSetOfFolderLoopsIsPaced) {
    struct Loops : TransferFacade {
        std::vector<TaskProcessThread*> otherTaskLoops() const override { return all; }
        int uploadTaskLimit() const override { return 3; }
        std::vector<TaskProcessThread*> all;
    } facade;
    TransferFacade::setCurrent(&facade);
    // As many loops as the thread pool has threads, so all of them run. Unlike startLoops(),
    // nothing here calls setPaused(false), so it is the signal that must set them going.
    for (int i = 0; i < 10; i++) {
        loops.push_back(std::make_unique<TaskProcessThread>(TaskProcessThread::OtherTasks));
        threads.start(loops.back().get());
    }
    // One loop of ten isn't the complete set, so the signal must leave it paused.
    facade.all = {loops.front().get()};
    emit ConsumerManager::instance()->sigAddCreateCloudDir();
    EXPECT_TRUE(loops.front()->isPaused());
    book().add(folder("a", "0"));
    queues().pushNonUpDownTask("a");

    facade.all.clear();
    for (const auto& loop : loops) facade.all.push_back(loop.get());
    emit ConsumerManager::instance()->sigAddCreateCloudDir();
    EXPECT_TRUE(eventually([] { return queues().isNonUpDownQueueEmpty(); }));
    // The loops run on until TearDown(), but the local façade ends with this function, so it
    // mustn't stay the current one.
    TransferFacade::setCurrent(&scanner);
}
