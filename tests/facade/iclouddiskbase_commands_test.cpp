// What the user's clicks do to transfers, whatever a transfer is doing at that moment.
#include "cache/sameness.h"
#include "cache/taskkeys.h"
#include "schedule/retrytaskregistry.h"
#include "schedule/transferopguard.h"
#include "tests/facade/facadetest.h"
#include "tests/schedule/fakedisk.h"

// Gives the façade's transfer commands as a user's clicks would, while a fake disk holds transfers
// at a known point, and then checks task states, database rows and lists. A typical test blocks
// the fake, requests uploads, waits until the expected number is in work, clicks, and unblocks.
// Runs and clicks for all tasks go on in other threads, so most outcomes are polled with
// eventually(); an outcome checked without it has to hold when the command returns. Tests find
// tasks by name in the task book that they share with the façade, so a name must be unique within
// a test.
class Commands : public FacadeTest {
protected:
    // If a stop waited for its own thread, it would give up after ten seconds. So a stop has to be quicker than this.
    static constexpr int InVainMs = 9000;

    static TaskBook& book() { return cache().book(); }
    // Operations such as PauseAll go without lsids, the others name their tasks. The type defaults
    // to uploads, so a click on a download or in the finished list has to pass its own.
    static int click(int operation, const QVector<QString>& lsids = {}, int type = UploadList) {
        return disk().h5OperateTransferEx(user(), type, operation, lsids, {}, 7, "tag");
    }
    // Searches the whole book and returns the first task with this name, or null. The folder isn't
    // compared: "a.txt" and "folder/a.txt" would be the same task here.
    CloudFileBasePtr task(const QString& name) const {
        for (const auto& task : book().all())
            if (task->getname() == name) return task;
        return {};
    }
    // Uses the task without checking for null, so it must exist by then. Use status() where a task
    // may be missing.
    QString lsid(const QString& name) const { return task(name)->getlsid(); }
    // Gives -1 for a missing task, so a test can poll before the task is made, and can check that
    // it has been deleted.
    int status(const QString& name) const {
        const auto found = task(name);
        return found ? int(found->status) : -1;
    }
    QString states() const {  // for failure messages
        QString text;
        for (const auto& task : book().all())
            text += QString("%1:%2/%3/%4 ").arg(task->getname()).arg(task->status).arg(task->status2).arg(task->error);
        return text;
    }
    // Plays a scan that has just found these files or folders in the folder, and hasn't written their rows yet.
    QVector<CloudFileBasePtr> find(const QString& folder, const QStringList& paths) const {
        const CloudFileBasePtr root = task("folder");
        TaskStore::UploadFacts facts;
        facts.plsid = lsid(folder);
        facts.sourceLsid = root->getlsid();
        facts.seqNo = root->getseqNo();
        return cache().makeUploads(paths, facts, {}).made;
    }
    // Measures the call alone. Work that the click leaves to other threads isn't included.
    static qint64 timeToStopAll() {  // in ms
        QElapsedTimer clock;
        clock.start();
        click(StopAll);
        return clock.elapsed();
    }
    // Leaves the one upload held in the fake until unblock(). It waits for a count of exactly 1,
    // so nothing else may be in work when it is called.
    void beginUpload(const QString& name) {
        transfers.block();
        ASSERT_EQ(uploadAll({put(name, "text")}), 0);
        ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    }

    // Uploads ten small files, whose ends are reported together.
    void uploadTogether(FakeDisk& fake) {
        fake.reportEnds();
        QVector<QString> paths;
        for (int i = 0; i < 10; i++) paths.append(put(QString::number(i), "text"));
        // The block has to come before the request. Otherwise the first files could end before
        // several are in work, and their ends wouldn't come close together.
        fake.block();
        ASSERT_EQ(uploadAll(paths), 0);
        ASSERT_TRUE(eventually([&] { return fake.inWork() > 3; }));
        fake.unblock();
    }

    // Between block() and unblock() transfers stay in work. answer() lets the next attempt for a
    // name end with the given code, and a later attempt succeeds. done() lists the names that
    // succeeded, folders included.
    FakeDisk transfers;
};

TEST_F(Commands, APauseStopsATransferAndAStartRightAfterItGoesOn) {
    beginUpload("a.txt");
    click(Pause, {lsid("a.txt")});
    EXPECT_TRUE(eventually([&] { return status("a.txt") == STATUS_UP_PAUSE; }));
    EXPECT_EQ(transfers.inWork(), 0);

    click(Start, {lsid("a.txt")});
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    // There is no wait between these two clicks, so the start may come while the paused run is
    // still on its way out. It mustn't get lost then.
    click(Pause, {lsid("a.txt")});
    click(Start, {lsid("a.txt")});
    transfers.unblock();
    EXPECT_TRUE(eventually([&] { return status("a.txt") == STATUS_UP_FINISH; }));
    // A single entry shows that the runs that were paused didn't complete the file as well.
    EXPECT_EQ(transfers.done(), QStringList{"a.txt"});
}

TEST_F(Commands, WhatIsStoppedStaysSo) {
    beginUpload("a.txt");
    // The key is kept because the same task gets three commands.
    const QString key = lsid("a.txt");
    click(Stop, {key});
    // This is checked without waiting: the stop of a single task has to set the status before the
    // click returns, even while its transfer is still held.
    EXPECT_EQ(status("a.txt"), STATUS_UP_STOP);
    // A stop is final. Neither of these clicks may move the task out of its state, and the held
    // transfer mustn't count as done when it is let go.
    click(Start, {key});
    click(Pause, {key});
    transfers.unblock();
    EXPECT_TRUE(eventually([&] { return transfers.inWork() == 0; }));
    EXPECT_EQ(status("a.txt"), STATUS_UP_STOP);
    EXPECT_EQ(transfers.done(), QStringList());
}

TEST_F(Commands, WhatIsStoppedByItsIdIsntToBeTriedAgain) {
    for (const int type : {UploadList, DownloadList}) {
        const auto file = QSharedPointer<CloudFile>::create();
        file->setlsid(newTaskLsid());
        file->operType = type;
        file->status = type == UploadList ? STATUS_UP_PAUSE : STATUS_DOWN_PAUSE;
        file->accountId = user();
        // The file needs its row before the stop below, because that call names the task by its
        // row id and not by its lsid.
        ASSERT_EQ(cache().add(file, true, true), 0);
        RetryTaskRegistry::instance().TryAdd(file->getlsid());
        disk().stop(QVector<int>{file->id}, type, false);
        // Consume() tells whether the key was still registered. A true here would mean that a
        // retry could bring the stopped task back.
        EXPECT_FALSE(RetryTaskRegistry::instance().Consume(file->getlsid())) << type;
    }
}

// The command itself has to write the rows: the host may have the deferred writes run much later.
TEST_F(Commands, AKillRightAfterAPauseOrAStopDoesntTakeItBack) {
    // Reads the state from the database and not from the book, because that is what a new process
    // would find. A task without a row gives Waiting, which none of the checks below accepts.
    const auto stored = [this](const char* name) {
        for (const auto& task : CloudDiskDb::instance()->getDownUpTaskList(user(), {}, false))
            if (task->getname() == name) return task::state(task->status);
        return task::State::Waiting;
    };
    transfers.block();
    put("folder/b.txt", "text");
    ASSERT_EQ(uploadAll({put("a.txt", "text"), path("folder")}), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 2; }));
    for (const char* name : {"a.txt", "folder"}) {
        click(Pause, {lsid(name)});
        // Both states keep the pause after a kill. Pausing is possible because the transfer is
        // still held, so its run may not have ended yet.
        EXPECT_TRUE(stored(name) == task::State::Held || stored(name) == task::State::Pausing) << name;
        click(Stop, {lsid(name)});
        EXPECT_EQ(stored(name), task::State::Stopped) << name;
    }
    transfers.unblock();
}

// A scan has just found these files, so they and their folder have no rows yet. After a kill, the next scan would take
// them for new ones, and upload what the user has stopped or paused.
TEST_F(Commands, AKillRightAfterAStopDoesntBringBackWhatAScanHasJustFound) {
    transfers.block();
    put("folder/a.txt", "text");
    ASSERT_EQ(uploadAll({path("folder")}), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    const QStringList files{put("folder/below/stopped", "text"), put("folder/below/paused", "text")};
    // The order matters: this call makes the task "below", whose lsid the next one needs as the
    // parent of the two files.
    ASSERT_EQ(find("folder", {path("folder/below")}).size(), 1);
    ASSERT_EQ(find("below", files).size(), 2);
    click(Stop, {lsid("stopped")});
    click(Pause, {lsid("paused")});
    QMap<QString, task::State> stored;
    for (const auto& row : CloudDiskDb::instance()->getDownUpTaskList(user(), {}, false))
        stored[row->getname()] = task::state(row->status);
    // Nobody clicked on "below" itself. Its row has to be written along with those of its files,
    // as they refer to it as their parent.
    EXPECT_TRUE(stored.contains("below"));
    EXPECT_EQ(stored.value("stopped"), task::State::Stopped);
    EXPECT_EQ(stored.value("paused"), task::State::Held);
    transfers.unblock();
}

// For many such files, the stop writes the rows in parts. So other threads can use the database in between.
TEST_F(Commands, AStopOfManyFilesThatAScanHasJustFoundLetsOthersUseTheDatabase) {
    transfers.block();
    put("folder/a.txt", "text");
    ASSERT_EQ(uploadAll({path("folder")}), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    constexpr int Files = 3000;
    QStringList files;
    for (int i = 0; i < Files; i++) files.append(put(QString("others/%1").arg(i), "text"));
    const QVector<CloudFileBasePtr> found = find("folder", files);
    ASSERT_EQ(found.size(), Files);
    std::atomic<bool> isOver{false};
    QSet<int> numbers;  // of rows, as another thread sees them
    std::thread other([&] {
        while (!isOver) {
            // The query lives for one turn of the loop, so each count is a fresh read.
            SqlQuery rows(CloudDiskDb::instance()->db());
            rows.run("SELECT COUNT(*) FROM DownUpTasks");
            if (rows.next()) numbers.insert(rows.intValue(0));
        }
    });
    click(Stop, lsidsOf(found));
    // The thread ends after this flag is set, and the set of numbers has no lock. So it may be
    // read here only after the join.
    isOver = true;
    other.join();
    // If one transaction wrote all 3000 rows, the other thread would see the count before it and
    // the count after it. More than three different numbers mean that it also got in between the
    // parts.
    EXPECT_GT(numbers.size(), 3);
    transfers.unblock();
}

// A stop by the ids of rows also deletes tasks. But the folder may be scanned again, for example after a kill.
TEST_F(Commands, WhatIsStoppedByItsIdIsntUploadedIfItsFolderIsScannedAgain) {
    const auto isOver = std::make_shared<std::atomic<bool>>(false);
    // The hook holds the flag by shared pointer, because it stays installed when the locals of
    // this test are gone.
    whenTold.hooks.refreshCloudFolderUI = [isOver] { *isOver = true; };  // called when the tasks are deleted
    installHostHooks(whenTold.hooks);
    put("folder/a.txt", "text");
    put("folder/b.txt", "text");
    // The folder's own attempt fails, so it pauses before its files have gone up. Their tasks are
    // still there, and one of them can be stopped below.
    transfers.answer("folder", 9);
    ASSERT_EQ(uploadAll({path("folder")}), 0);
    ASSERT_TRUE(eventually([&] { return status("folder") == STATUS_UP_PAUSE; })) << states().toStdString();
    disk().stop(QVector<int>{task("a.txt")->id}, UploadList, false);
    // The tasks are deleted after stop() has returned. Without this wait, the new scan could still
    // meet the old task of a.txt and would prove nothing.
    ASSERT_TRUE(eventually([&] { return isOver->load(); }));
    // Makes the next start scan the folder again. The file a.txt is still on the local disk, so
    // the scan does come across it.
    book().askScan(lsid("folder"));
    click(Start, {lsid("folder")});
    EXPECT_TRUE(eventually([&] { return status("folder") == STATUS_UP_FINISH; })) << states().toStdString();
    // The folder is listed once because its first attempt failed. The missing a.txt shows that the
    // scan didn't take it for a new file.
    EXPECT_EQ(transfers.done(), QStringList({"folder", "b.txt"}));
}

TEST_F(Commands, OfManyClicksForAllTheLastOneCounts) {
    for (int i = 0; i < 20; i++) put(QString("folder/%1.txt").arg(i), "text");
    transfers.block();
    ASSERT_EQ(uploadAll({path("folder"), put("alone.txt", "text")}), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() > 3 && task("7.txt"); }));

    for (int i = 0; i < 5; i++) {
        disk().startAll(UploadList);  // a direct call begins at once; a click waits 150 ms for the next one
        click(StartAll);
        disk().pauseAll(UploadList);
        click(PauseAll);
        // These 40 ms are shorter than the 150 ms for which a click waits, so commands of one
        // round are still pending when the next round begins.
        std::this_thread::sleep_for(std::chrono::milliseconds(40));
    }
    const auto isHeld = [this](const char* name) { return status(name) == STATUS_UP_PAUSE; };
    EXPECT_TRUE(eventually([&] { return isHeld("folder") && isHeld("alone.txt") && isHeld("7.txt"); }))
        << states().toStdString();
    // The counter is at 0 when no command for all tasks is under way. Without this check, a late
    // one could still interfere with the clicks below.
    EXPECT_TRUE(eventually([&] { return transfers.inWork() == 0 && disk().m_asyncTransferOpInProgress == 0; }));

    transfers.unblock();
    // Now the order is reversed, so the start has to win.
    click(PauseAll);
    click(StartAll);
    EXPECT_TRUE(
        eventually([&] { return status("folder") == STATUS_UP_FINISH && status("alone.txt") == STATUS_UP_FINISH; }));
    // That is 20 files in the folder, the folder itself and alone.txt, each of them once. A
    // transfer that was completed twice would make the number larger.
    EXPECT_EQ(transfers.done().size(), 22);
}

TEST_F(Commands, AStartRightAfterAPauseOfAllHasTheLastWord) {
    beginUpload("a.txt");
    // This task needs no file and no transfer. It goes straight into the book as a waiting
    // download, and just shows when the second "pause all" has been carried out.
    const auto download = QSharedPointer<CloudFile>::create();
    download->setlsid(newTaskLsid());
    download->setname("witness");
    download->operType = OperDownload;
    download->accountId = user();
    download->status = STATUS_DOWN_WAIT;
    book().add(download);
    click(PauseAll);
    click(Start, {lsid("a.txt")});
    // Clicks for all tasks are carried out in order. So when this one has paused "witness", the first "pause all" can't
    // pause a.txt any more.
    click(PauseAll, {}, DownloadList);
    EXPECT_TRUE(eventually([&] { return status("witness") == STATUS_DOWN_PAUSE; }));
    // The start of one file also has to withdraw the queue's general pause. Otherwise a.txt would
    // wait in the queue although its own state allows it to run.
    EXPECT_FALSE(TaskQueueManager::instance()->isPauseUploadAll());
    // The transfer is still blocked, so the task can't pass through this state unseen.
    EXPECT_TRUE(eventually([&] { return status("a.txt") == STATUS_UP_RUN; }));
    transfers.unblock();
    EXPECT_TRUE(eventually([&] { return status("a.txt") == STATUS_UP_FINISH; }));
}

TEST_F(Commands, AfterAPauseOfAllACommandForOneLeavesTheOthersPaused) {
    transfers.block();
    ASSERT_EQ(uploadAll({put("a.txt", "text"), put("b.txt", "text")}), 0);
    // Stop has to be the last of the three: a stopped a.txt can't be started again for another
    // round.
    for (const auto& [operation, outcome] :
         {std::pair(Start, STATUS_UP_RUN), std::pair(Pause, STATUS_UP_PAUSE), std::pair(Stop, STATUS_UP_STOP)}) {
        ASSERT_TRUE(eventually([&] { return transfers.inWork() == 2; }));
        click(PauseAll);
        // This comes right after the click for all tasks, which is probably still waiting. It has
        // to take a.txt out of that command without cancelling it for b.txt.
        click(operation, {lsid("a.txt")});
        EXPECT_TRUE(eventually([&] { return status("b.txt") == STATUS_UP_PAUSE; })) << states().toStdString();
        // The capture "outcome = outcome" makes a copy, since not every C++ standard lets a lambda
        // capture a structured binding directly.
        EXPECT_TRUE(eventually([&, outcome = outcome] { return status("a.txt") == outcome; }))
            << states().toStdString();
        // Puts both files back to work, as the next round waits for two transfers.
        click(Start, {lsid("a.txt"), lsid("b.txt")});
    }
    transfers.unblock();
}

TEST_F(Commands, AfterAStartOfAllACommandForOneLeavesTheOthersStarted) {
    transfers.block();
    ASSERT_EQ(uploadAll({put("a.txt", "text"), put("b.txt", "text")}), 0);
    // The lsids are taken once, as the tasks stay the same in each round.
    const QVector<QString> both{lsid("a.txt"), lsid("b.txt")};
    // As above, Stop comes last because nothing can start a.txt after it.
    for (const auto& [operation, outcome] :
         {std::pair(Start, STATUS_UP_RUN), std::pair(Pause, STATUS_UP_PAUSE), std::pair(Stop, STATUS_UP_STOP)}) {
        // Each round begins with both files paused, so a later STATUS_UP_RUN must come from the
        // clicks of this round.
        click(Pause, both);
        ASSERT_TRUE(
            eventually([&] { return status("a.txt") == STATUS_UP_PAUSE && status("b.txt") == STATUS_UP_PAUSE; }));
        click(StartAll);
        click(operation, {both.first()});
        EXPECT_TRUE(eventually([&] { return status("b.txt") == STATUS_UP_RUN; })) << states().toStdString();
        EXPECT_TRUE(eventually([&, outcome = outcome] { return status("a.txt") == outcome; }))
            << states().toStdString();
    }
    transfers.unblock();
}

TEST_F(Commands, AClickForAllMeansWhatIsThereThen) {
    beginUpload("a.txt");
    click(PauseAll);
    // This request comes after the click, but probably before the pause is carried out. The click
    // has to cover the tasks that were there when it was made: a.txt is paused and b.txt isn't.
    ASSERT_EQ(uploadAll({put("b.txt", "text")}), 0);
    transfers.unblock();
    EXPECT_TRUE(eventually([&] { return status("b.txt") == STATUS_UP_FINISH; })) << states().toStdString();
    EXPECT_TRUE(eventually([&] { return status("a.txt") == STATUS_UP_PAUSE; })) << states().toStdString();
}

TEST_F(Commands, AStartDuringAClickForAllHasTheLastWord) {
    transfers.block();
    ASSERT_EQ(uploadAll({put("a.txt", "text"), put("b.txt", "text")}), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 2; }));
    std::atomic<bool> isPausing{false}, isStarted{false};
    HostHooks hooks;
    // Holds up the thread that carries out "pause all" in the middle of its work. Calls in the
    // clicking thread return at once, because that thread has to go on and make the next click.
    // Later calls return too, as one halt is enough.
    hooks.resetListUI = [&, clicker = std::this_thread::get_id()](int, int) {
        if (std::this_thread::get_id() == clicker || isPausing.exchange(true)) return;
        EXPECT_TRUE(eventually([&] { return isStarted.load(); })) << "a click waits for the host";
    };
    installHostHooks(hooks);
    click(PauseAll);
    ASSERT_TRUE(eventually([&] { return isPausing.load(); }));
    click(Start, {lsid("a.txt")});
    // This is reached when the click has returned. If the click waited for the halted command, the
    // hook would wait in vain and report it.
    isStarted = true;
    EXPECT_TRUE(
        eventually([&] { return status("b.txt") == STATUS_UP_PAUSE && disk().m_asyncTransferOpInProgress == 0; }));
    EXPECT_TRUE(eventually([&] { return status("a.txt") == STATUS_UP_RUN; })) << states().toStdString();
    // The hook refers to locals of this test, so it has to be replaced before they go.
    installHostHooks({});
    transfers.unblock();
}

TEST_F(Commands, StoppingAllLeavesWhatIsRequestedAfterwards) {
    for (int i = 0; i < 20; i++) put(QString("folder/%1.txt").arg(i), "text");
    transfers.block();
    ASSERT_EQ(uploadAll({path("folder"), put("old.txt", "text")}), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() > 0; }));
    EXPECT_LT(timeToStopAll(), InVainMs);
    transfers.unblock();
    // Comes right after the stop of all. What the stop still has to do in other threads mustn't
    // reach this new task.
    ASSERT_EQ(uploadAll({put("new.txt", "text")}), 0);
    EXPECT_TRUE(eventually([&] { return status("new.txt") == STATUS_UP_FINISH; }));
    // Every older task has to be stopped, also those of the folder that hadn't begun. None may
    // have been finished by the unblock() above.
    for (const auto& task : book().all())
        EXPECT_EQ(task->status, task->getname() == "new.txt" ? STATUS_UP_FINISH : STATUS_UP_STOP);
}

TEST_F(Commands, AHookMayStopEverything) {
    // The value -1 means that the hook hasn't been called yet, since a measured time can't be
    // negative.
    std::atomic<qint64> elapsed{-1};
    // The hook runs inside the report of a result. So the stop is called from within work that it
    // is itself meant to stop, and mustn't wait for that work to end.
    whenAResultComes = [&] { elapsed = timeToStopAll(); };
    ASSERT_EQ(uploadAll({put("a.txt", "text")}), 0);
    EXPECT_TRUE(eventually([&] { return elapsed >= 0; }));
    EXPECT_LT(elapsed, InVainMs);
}

TEST_F(Commands, AHookMayStopEverythingInTheMiddleOfARequest) {
    qint64 longest = 0;
    // The hook may come more than once, so the longest stop counts.
    whenAResultComes = [&] { longest = qMax(longest, timeToStopAll()); };
    // The path "missing" has no file, so its result is reported while the request is still being
    // handled. The stop from there has to end the whole request, including a.txt, and the caller
    // is told so.
    EXPECT_EQ(uploadAll({path("missing"), put("a.txt", "text")}), task::StopRequested);
    EXPECT_LT(longest, InVainMs);
}

TEST_F(Commands, AHookMayStopTheRequestThatItIsToldOf) {
    std::atomic<bool> isFirst{true};
    std::atomic<qint64> elapsed{-1};
    whenTold.set([&](int event, void*) {
        // The stop may lead to further events. The exchange lets just the first one through, so
        // the hook doesn't call itself again and again.
        if (event == EventPageMessage && isFirst.exchange(false)) elapsed = timeToStopAll();
    });
    ASSERT_EQ(uploadAll({put("a.txt", "text")}), 0);
    EXPECT_TRUE(eventually([&] { return elapsed >= 0; }));
    // The function refers to locals of this test, so it is taken out before they go.
    whenTold.set({});
    EXPECT_LT(elapsed, InVainMs);
}

TEST_F(Commands, AHookMayGiveTheNextCommandForTheSameTask) {
    beginUpload("a.txt");
    const QString key = lsid("a.txt");
    int commands = 0;
    HostHooks hooks;
    hooks.resetListUI = [&](int, int) {
        // The clicks are nested: the pause calls the hook, which clicks Start; this calls it
        // again, which clicks Pause; the third call does nothing. The guard for this task mustn't
        // be held during the hook, or the inner click would wait for the outer one.
        if (++commands < 3) click(commands == 1 ? Start : Pause, {key});
    };
    installHostHooks(hooks);
    click(Pause, {key});
    // Checked without waiting, because all three calls happen inside the one click above.
    EXPECT_EQ(commands, 3);
    EXPECT_TRUE(eventually([&] { return status("a.txt") == STATUS_UP_PAUSE; }));
    installHostHooks({});
}

TEST_F(Commands, TwoThatMeetDontWaitForEachOther) {
    transfers.block();
    ASSERT_EQ(uploadAll({put("a", "text"), put("b", "text"), put("c", "text")}), 0);
    // The opposite orders matter. If each click took the keys as given, the pause would hold "a"
    // and the start would hold "c" while both wait for "b". Once "b" is free, each would need a
    // key that the other one holds.
    const QVector<QString> keys{lsid("a"), lsid("b"), lsid("c")}, reversed{keys[2], keys[1], keys[0]};
    ASSERT_TRUE(TransferOpGuard::instance().tryEnter(keys[1]));  // holds up both clicks until both have begun
    std::thread pause([&] { click(Pause, keys); }), start([&] { click(Start, reversed); });
    // Gives both threads time to reach the key that is held. The clock starts after this, so the
    // delay doesn't count.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    QElapsedTimer clock;
    clock.start();
    TransferOpGuard::instance().leave(keys[1]);
    pause.join();
    start.join();
    EXPECT_LT(clock.elapsed(), 3000);
}

TEST_F(Commands, AFolderOfWhichNothingRemainsIsStoppedToo) {
    put("folder/big.txt", "0123456789");
    put("folder/small.txt", "0123");
    transfers.block();
    ASSERT_EQ(uploadAll({path("folder")}), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 2; }));
    // The same file is named twice. Of the 14 bytes in the folder it has 10; if they were taken
    // off twice, nothing would seem to remain, and the folder would stop although small.txt is
    // still going up.
    click(Stop, {lsid("big.txt"), lsid("big.txt")});
    EXPECT_EQ(status("folder"), STATUS_UP_RUN);
    click(Stop, {lsid("small.txt")});
    // With the last file gone nothing is left to upload, so the folder has to stop without a click
    // of its own, before this click returns.
    EXPECT_EQ(status("folder"), STATUS_UP_STOP);
}

TEST_F(Commands, ClearingRemovesWhatIsOverWithAllBelow) {
    put("done/a.txt", "text");
    ASSERT_EQ(uploadAll({path("done")}), 0);
    ASSERT_TRUE(eventually([&] { return status("done") == STATUS_UP_FINISH; })) << states().toStdString();
    put("running/b.txt", "text");
    transfers.block();
    ASSERT_EQ(uploadAll({path("running")}), 0);
    // Wait for both: the file may begin a moment before its folder is listed as finished.
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1 && task("running")->showInFinishList == 1; }));

    // In the finished list, Stop means to clear. The folder "done" is over, so it goes with its
    // file. The folder "running" still has a file in work, so it just leaves the list and goes on.
    click(Stop, {lsid("done"), lsid("running")}, FinishedList);
    EXPECT_FALSE(task("done"));
    EXPECT_FALSE(task("a.txt"));
    EXPECT_EQ(task("running")->showInFinishList, 0);
    ASSERT_TRUE(writeRows());
    // The two rows are those of "running" and b.txt.
    EXPECT_EQ(CloudDiskDb::instance()->getDownUpTaskCount(user()), 2);
    transfers.unblock();
    EXPECT_TRUE(eventually([&] { return status("running") == STATUS_UP_FINISH; }));
}

// A folder in another one is finished as soon as it exists. Files in it may still go up.
TEST_F(Commands, ClearingAFolderLeavesWhatIsOnItsWayInIt) {
    put("folder/sub/a.txt", "text");
    transfers.block();
    ASSERT_EQ(uploadAll({path("folder")}), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1 && status("sub") == STATUS_UP_FINISH; }));
    const auto isListed = [&] {
        int total = 0;
        return book().finishedPage(lsid("folder"), 0, 9, total).contains(lsid("sub"));
    };
    EXPECT_TRUE(isListed());
    // The folder "sub" leaves the list, but its task must stay as the parent of a.txt, which is
    // still in work. Naming a.txt here mustn't stop it either.
    click(Stop, {lsid("sub"), lsid("a.txt")}, FinishedList);  // an old page may show a.txt as finished
    EXPECT_FALSE(isListed());
    transfers.unblock();
    EXPECT_TRUE(eventually([&] { return status("folder") == STATUS_UP_FINISH; }));
    EXPECT_TRUE(transfers.done().contains("a.txt"));
}

TEST_F(Commands, WhatFailedAndWasClearedIsUploadedWhenItIsRequestedAgain) {
    put("folder/bad.txt", "text");
    transfers.answer("bad.txt", 1909011543);
    ASSERT_EQ(uploadAll({path("folder")}), 0);
    ASSERT_TRUE(eventually([&] { return status("folder") == STATUS_UP_PAUSE; })) << states().toStdString();
    // While an upload is unfinished, the façade remembers earlier ones, too. The click has to make it forget them.
    beginUpload("other.txt");
    click(Stop, {lsid("folder")}, FinishedList);
    EXPECT_FALSE(task("folder"));
    // This has to make new tasks. If the request were matched with the cleared ones, nothing would
    // be uploaded. The failure of bad.txt was for one attempt, so this time the folder can finish.
    ASSERT_EQ(uploadAll({path("folder")}), 0);
    transfers.unblock();
    EXPECT_TRUE(eventually([&] { return status("folder") == STATUS_UP_FINISH; })) << states().toStdString();
}

TEST_F(Commands, AFileThatChangesAfterItWasSentIsUploadedAgain) {
    beginUpload("a.txt");
    // Plays a file whose data has been sent but whose upload isn't complete: it notes the stamp of
    // what was sent and sets the commit state, while the fake still holds the transfer.
    same::noteStamp(*task("a.txt").staticCast<CloudFile>(), fileStamp(path("a.txt")));
    book().setStatus({lsid("a.txt")}, STATUS_UP_COMMIT);
    // The file is unchanged, so this request asks for nothing new. The next one comes after the
    // change and has to cause a second upload.
    ASSERT_EQ(uploadAll({path("a.txt")}), 0);
    put("a.txt", "changed");
    ASSERT_EQ(uploadAll({path("a.txt")}), 0);
    // The changed file gets no second task. The existing one is to be run again.
    EXPECT_EQ(book().all().size(), 1);
    transfers.unblock();
    // One upload is for the old content and one for the new. The request for the unchanged file
    // adds none.
    EXPECT_TRUE(eventually([&] { return transfers.done().count("a.txt") == 2; }));
}

TEST_F(Commands, WhatIsStoppedOrClearedIsntUploadedWithTheNextScan) {
    for (const char* name : {"done.txt", "bad.txt", "unread/c.txt"}) put(QString("folder/") + name, "text");
    transfers.answer("bad.txt", 1909011543);
    ASSERT_EQ(uploadAll({path("folder")}), 0);
    ASSERT_TRUE(eventually([&] { return status("folder") == STATUS_UP_PAUSE; })) << states().toStdString();
    // Marks the folder "unread" as if its scan had failed.
    const QString unread = lsid("unread");
    // The incomplete scan makes the next start read "unread" again. The error and the pause
    // complete the picture of a folder that has failed.
    cache().modify(unread, CloudDiskDb::scanFinished, SCAN_INCOMPLETE, true, false);
    cache().modify(unread, CloudDiskDb::error, 7, true, false);
    cache().modify(unread, CloudDiskDb::status, STATUS_UP_PAUSE, true, false);
    ASSERT_TRUE(writeRows());  // a task gets its id with its row
    const int id = task("bad.txt")->id;
    // The two files leave in different ways: bad.txt is stopped by its row id after its failure,
    // and done.txt is cleared from the finished list after its success. Neither may be uploaded
    // again.
    disk().stop(QVector<int>{id}, UploadList, false);
    click(Stop, {lsid("done.txt")}, FinishedList);
    // This file is new since the first scan. That it gets uploaded proves that a second scan has
    // taken place.
    put("folder/unread/d.txt", "text");
    click(Start, {lsid("folder")});
    EXPECT_TRUE(eventually([&] { return status("folder") == STATUS_UP_FINISH; })) << states().toStdString();
    QStringList done = transfers.done();
    // Transfers run side by side, so their order isn't fixed.
    done.sort();
    // Here done.txt and c.txt stand once, from the first run, d.txt comes from the second scan,
    // and bad.txt is missing because it was stopped.
    EXPECT_EQ(done, QStringList({"c.txt", "d.txt", "done.txt", "folder", "unread"}));
}

// No list shows a transfer that was stopped before anything had arrived. So the next login has to delete its task.
TEST_F(Commands, WhatIsStoppedBeforeAnythingCameGoesWithTheNextLogin) {
    put("folder/a.txt", "text");
    beginUpload("b.txt");
    ASSERT_EQ(uploadAll({path("folder")}), 0);
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 2; }));
    const auto file = task("b.txt").staticCast<CloudFile>();
    // Gives the upload a task id and a stored slice, as if it had begun. So there is something
    // that the stop has to delete.
    file->settaskId("begun");
    SliceUploadInfo slice;
    slice.lsid = file->getlsid();
    ASSERT_TRUE(CloudDiskDb::instance()->addSliceUploadInfo(slice));
    click(Stop, {lsid("b.txt"), lsid("folder")});
    EXPECT_TRUE(cache().finishListNew(user(), QString()).isEmpty());
    ASSERT_TRUE(writeRows());
    QVector<SliceUploadInfo> slices;
    // The slices have to be gone after the stop itself. Only the task may wait for the next login.
    CloudDiskDb::instance()->fetchSliceUploadInfo(slice.lsid, slices);
    EXPECT_TRUE(slices.isEmpty()) << "they hold signed addresses";
    // The runs have to end before the logout, so that none of them touches its task while the
    // lists are loaded again.
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 0; }));
    EXPECT_EQ(disk().accountLoginOut(), 0);
    // After the logout, this plays the next login. Loading the lists is what deletes the stopped
    // tasks, first from the book and then, with the next write, from the database.
    disk().loadListData();
    EXPECT_TRUE(book().all().isEmpty());
    ASSERT_TRUE(writeRows());
    EXPECT_EQ(CloudDiskDb::instance()->getDownUpTaskCount(user()), 0);
}

TEST_F(Commands, FolderTasksGoOnlyWhenTheirHistoryIsWritten) {
    put("folder/a.txt", "text");
    ASSERT_EQ(uploadAll({dir.filePath("folder")}), 0);
    ASSERT_TRUE(eventually([&] { return status("folder") == STATUS_UP_FINISH; }));
    CloudDiskDb& db = *CloudDiskDb::instance();
    // The rows must be there before the update below, which changes the database directly and
    // would otherwise find nothing.
    ASSERT_TRUE(writeRows());
    ASSERT_TRUE(db.run("UPDATE DownUpTasks SET sid='at the service'"));
    // Lets every insert into the history fail, as a full disk might.
    ASSERT_TRUE(
        db.run("CREATE TRIGGER full BEFORE INSERT ON DownUpTasksDelHistory BEGIN SELECT RAISE(ABORT, 'full'); END"));
    // The result is the number of tasks that were removed. Without its history entry the folder
    // has to stay, so that the next call can try again.
    EXPECT_EQ(disk().delCreateDirTaskDBCache(), 0);
    EXPECT_EQ(status("folder"), STATUS_UP_FINISH);
    ASSERT_TRUE(db.run("DROP TRIGGER full"));
    EXPECT_EQ(disk().delCreateDirTaskDBCache(), 1);
    EXPECT_EQ(status("folder"), -1);
}

TEST_F(Commands, AFolderWithAFailedFileGoesOnWithIt) {
    put("folder/good.txt", "text");
    put("folder/bad.txt", "text");
    transfers.answer("bad.txt", 1909011543);
    ASSERT_EQ(uploadAll({path("folder")}), 0);
    ASSERT_TRUE(eventually([&] { return status("folder") == STATUS_UP_PAUSE; })) << states().toStdString();
    // The folder is paused with one file uploaded and one failed. This stage comes a little later
    // than the status, so it is polled separately.
    EXPECT_TRUE(eventually([&] { return task("folder")->status2 == STAGE_PARTLY; }));
    // Wait for the end of the folder's own run. Otherwise it could put the folder back into the finished list after the
    // click below.
    ASSERT_TRUE(book().awaitRuns(Direction::Up, std::chrono::seconds(30)));
    EXPECT_EQ(cache().finishListNew(user(), QString()), QVector<QString>{lsid("folder")});
    // Clearing doesn't delete this folder, since bad.txt can still be uploaded. It moves from the
    // finished list to the list of uploads.
    click(Stop, {lsid("folder")}, FinishedList);
    EXPECT_TRUE(cache().finishListNew(user(), QString()).isEmpty());
    EXPECT_EQ(cache().uploadListNew(user(), QString()), QVector<QString>{lsid("folder")});
    transfers.block();
    click(Start, {lsid("folder")});
    // Exactly one transfer begins, for bad.txt. The file good.txt keeps its finished state and
    // isn't sent again.
    ASSERT_TRUE(eventually([&] { return transfers.inWork() == 1; }));
    EXPECT_TRUE(eventually([&] { return task("folder")->status2 == STAGE_DATA; }));
    EXPECT_EQ(status("good.txt"), STATUS_UP_FINISH);
    transfers.unblock();
    EXPECT_TRUE(eventually([&] { return status("folder") == STATUS_UP_FINISH; })) << states().toStdString();
}

TEST_F(Commands, AStoppedDownloadLeavesOnlyFilesThatAreNotItsOwn) {
    // The partial file belongs to a download if its name is exactly the sid with ".CloudDownload"
    // after it. So "0a1b.CloudDownload" is deleted for the sid "0a1b" but not for "b", although
    // that name also contains "b.CloudDownload". A file inside a folder of that name stays, and so
    // does one with another ending.
    struct {
        QString sid, localPath;
        bool isItsOwn;
    } const cases[] = {
        {"0a1b", "0a1b.CloudDownload", true}, {"0a1b", "0a1b/letter.txt.CloudDownload", false},
        {"0a1b", "0a1b.txt", false},          {"", ".CloudDownload", false},
        {"b", "0a1b.CloudDownload", false},
    };
    for (const auto& c : cases) {
        auto download = QSharedPointer<CloudFile>::create();
        download->setlsid(newTaskLsid());
        download->setsid(c.sid);
        download->setlocalPath(put(c.localPath, "text"));
        download->operType = OperDownload;
        download->status = STATUS_DOWN_PAUSE;
        download->accountId = user();
        book().add(download);
        click(Stop, {download->getlsid()}, DownloadList);
        EXPECT_EQ(QFile::exists(download->getlocalPath()), !c.isItsOwn) << c.localPath.toStdString();
        // The task goes in each case, whether or not its file was deleted.
        EXPECT_FALSE(book().at(download->getlsid()));
    }
}

// When a download is stopped, its worker may just be creating the partial file. After a kill, the next start needs the
// row to find and delete this file.
TEST_F(Commands, AStoppedDownloadHasARowUntilItsRunEnds) {
    const auto download = QSharedPointer<CloudFile>::create();
    download->setlsid(newTaskLsid());
    download->setlocalPath(path("file"));
    download->operType = OperDownload;
    download->status = STATUS_DOWN_PAUSE;
    download->accountId = user();
    download->size = 40_MiB;
    ASSERT_EQ(cache().add(download, true, true), 0);
    QVector<SliceDownloadInfo> slices(1);
    slices[0].lsid = download->getlsid();
    ASSERT_TRUE(CloudDiskDb::instance()->addSliceDownloadInfo(slices));
    // The task was added as paused and becomes waiting here, so that this thread can take the run
    // and play the worker.
    download->status = STATUS_DOWN_WAIT;
    TaskRunPtr run = TaskRun::take(download->getlsid());
    ASSERT_TRUE(run);
    click(Stop, {download->getlsid()}, DownloadList);
    // The stop can't end a run that a worker holds. It revokes the run, and the worker has to call
    // end().
    EXPECT_TRUE(run->isRevoked());
    ASSERT_TRUE(writeRows());
    EXPECT_EQ(CloudDiskDb::instance()->getDownUpTaskCount(user()), 1);
    slices.clear();
    EXPECT_TRUE(CloudDiskDb::instance()->fetchSliceDownloadInfo(download->getlsid(), slices));
    // The slices are deleted at once. Just the task's row has to outlast the run.
    EXPECT_TRUE(slices.isEmpty());
    // The end of the revoked run is what lets the row go with the next write.
    run->end(task::StopRequested);
    ASSERT_TRUE(writeRows());
    EXPECT_EQ(CloudDiskDb::instance()->getDownUpTaskCount(user()), 0);
}

TEST_F(Commands, AnswersComeWhateverWasAsked) {
    for (int operation : {int(Pause), int(Start), int(Stop), 7}) click(operation, {"unknown"});
    int answers = 0;
    // Four clicks need four answers, even though no task has this lsid. Otherwise the page would
    // wait for an answer that never comes.
    for (const Told& told : told()) answers += told.event == EventAnswer;
    EXPECT_EQ(answers, 4);
    // A direct call for an unknown task returns 1, whether it goes by lsid or by row id. An empty
    // list is no failure and returns 0.
    EXPECT_EQ(disk().start(QVector<QString>{"unknown"}, UploadList, false), 1);
    EXPECT_EQ(disk().stop(QVector<int>{77}, UploadList, false), 1);
    EXPECT_EQ(disk().pause(QVector<int>(), UploadList, false), 0);
}

// When a report of sent files has failed, another user may have logged in. It mustn't be repeated with their login.
TEST_F(Commands, UploadsThatWereTakenAwayAreReportedNoMore) {
    struct Unheard : FakeDisk {
        std::atomic<int> times{0}, repeated{0};
        qint64 batchUploadComplete(Files& files) override {
            ++times;
            TaskBook::Keys keys;
            for (const auto& file : files) {
                // Looks for the mark before setting it. So a file counts as repeated from its
                // second report on.
                repeated += file->getsid() == "reported";
                file->setsid("reported");
                keys << file->getlsid();
            }
            // Takes the tasks away while their report is still under way, and then lets the report
            // fail. The caller must notice the pause and not try again.
            cache().book().pause(keys);
            return task::Failed;
        }
    } unheard;
    uploadTogether(unheard);
    ASSERT_TRUE(eventually([&] { return unheard.times > 0; }));
    // A repeated report could come as long as runs go on. So the count is final only after the
    // last of them has ended.
    EXPECT_TRUE(cache().book().awaitRuns(Direction::Up, std::chrono::seconds(60)));
    EXPECT_EQ(unheard.repeated, 0);
}

// The service may complete the files even if the process is killed during the report. So their ids must be in the rows
// before the first report. Otherwise the files would be uploaded again after the kill.
TEST_F(Commands, UploadsAreInTheirRowsBeforeTheyAreReported) {
    struct Slow : FakeDisk {
        std::atomic<int> kept{0}, lacking{0};
        qint64 uploadEx(QString lsid, const Params& params) override {
            const CloudFileBasePtr file = cache().at(lsid);
            file->setsid("known");
            // Leaves the new id to the next deferred write. So it isn't yet certain to be in the
            // database when the upload ends, and the code that reports has to see to that.
            cache().rows().withNextWrite({file, {CloudDiskDb::sid}});
            return FakeDisk::uploadEx(lsid, params);
        }
        qint64 batchUploadComplete(Files& files) override {
            QMap<QString, QString> sids;
            // Reads the rows at the moment of the report. The function notes each sid as a side
            // effect and returns false for every row.
            CloudDiskDb::instance()->getDownUpTaskList(
                user(), [&](const CloudFileBasePtr& row) { return sids[row->getlsid()] = row->getsid(), false; },
                false);
            // A file without a row gives an empty sid here, so it counts as lacking too.
            for (const auto& file : files) ++(sids[file->getlsid()] == "known" ? kept : lacking);
            return FakeDisk::batchUploadComplete(files);
        }
    } slow;
    uploadTogether(slow);
    EXPECT_TRUE(eventually([&] { return slow.committed().size() == 10; }));
    // Shows that at least one report was really checked. Otherwise a count of 0 below would prove
    // nothing.
    EXPECT_GT(slow.kept, 0);
    EXPECT_EQ(slow.lacking, 0);
}

// The office program tells the folder's id and the file's name, but not the space. Several spaces have the same id for
// their root: then the personal disk is meant.
TEST_F(Commands, AnOfficeDocumentThatIsSavedAgainIsUploadedOnceInEachSpace) {
    transfers.block();
    disk().h5SetCurrentUserId(user());
    const struct {
        int space;
        const char* folder;
        bool isMeant;
    } cases[] = {{PersonalSpace, Root, true},    {FamilySpace, Root, false},
                 {SafeBoxSpace, Root, false},    {PersonalSpace, "folder", true},
                 {FamilySpace, "folder", true},  {GroupSpace, "folder", true},
                 {SafeBoxSpace, "folder", true}, {FamilySpace, "00019700101000000212", false},
                 {FamilySpace, "/", false}};
    for (const auto& test : cases) {
        const auto task = cache().makeUploadNode({}, put("a.doc", "text"), test.folder, test.space, "batch", {}, {}, {},
                                                 {}, true, 0, {});
        ASSERT_TRUE(writeRows());  // a task gets its id with its row
        // The call succeeds even if it finds no upload to stop, so the result alone doesn't show
        // which task was meant. The status does.
        EXPECT_TRUE(disk().delOfficeSameUploadTask(test.folder, "a.doc"));
        EXPECT_EQ(task->status == STATUS_UP_STOP, test.isMeant) << test.space << test.folder;
        // Stops the uploads that weren't meant, too. Otherwise one of them could still be there in
        // the next case, which uses the same file name.
        click(Stop, {task->getlsid()});
    }
}
