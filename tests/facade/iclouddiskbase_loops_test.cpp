/*
 * Checks that the threads which carry out transfers end with the process or with
 * ICloudDisk::destroy(), and that destroy(), a stop of all and a logout return even if a worker
 * can't end. Apart from the test of the task limit, the bodies run in the child process of a death
 * test, because they end the process or destroy the disk. They report through the exit code: 7 for
 * success, 2 for a wrong result, 1 if the preparation failed. The fixture's FakeDisk can hold an
 * upload in work, so that the end comes while a worker is busy.
 */
#include "base/async/processend.h"
#include "schedule/consumermanager.h"
#include "schedule/endoftransfers.h"
#include "tests/facade/facadetest.h"
#include "tests/schedule/fakedisk.h"

class WorkerLoops : public FacadeTest {
protected:
    // With this style, the child starts the test program anew instead of going on from a fork, so
    // it inherits no half-finished state of the parent's threads.
    WorkerLoops() { testing::FLAGS_gtest_death_test_style = "threadsafe"; }
    void beginUpload() {
        transfers.block();
        uploadAll({put("a.txt", "text")});
        // std::_Exit() leaves without destructors or exit handlers. A failed preparation therefore
        // ends with 1 and can't be taken for the expected 7.
        if (!eventually([&] { return transfers.inWork() == 1; })) std::_Exit(1);
    }
    static void clickForAllUploads(int operation) {
        disk().h5OperateTransferEx(user(), UploadList, operation, QVector<QString>(), {}, 0, {});
    }

    FakeDisk transfers;
};

TEST_F(WorkerLoops, EndWithTheProcessAndWithTheirOwner) {
    EXPECT_EXIT(
        {
            beginUpload();
            std::exit(7);
        },
        testing::ExitedWithCode(7), "");
    // inWork() is read right after destroy(), without polling. An upload that ended a moment later
    // would give 2.
    EXPECT_EXIT(
        {
            beginUpload();
            ICloudDisk::destroy();
            std::exit(transfers.inWork() == 0 ? 7 : 2);
        },
        testing::ExitedWithCode(7), "");
}

TEST_F(WorkerLoops, EndAfterTheLastClickForAll) {
    // The pause and destroy() follow each other without a wait, so the pause must have taken
    // effect when destroy() returns.
    EXPECT_EXIT(
        {
            beginUpload();
            clickForAllUploads(PauseAll);
            ICloudDisk::destroy();
            std::_Exit(task::state(cache().book().all().first()->status) == task::State::Held ? 7 : 2);
        },
        testing::ExitedWithCode(7), "");
}

TEST_F(WorkerLoops, FailNoFolderThatIsStartedAtTheirEnd) {
    put("folder/a.txt", "text");
    EXPECT_EXIT(
        {
            TaskQueueManager::instance()->setClearUp(true);
            uploadAll({path("folder")});
            clickForAllUploads(StartAll);
            ICloudDisk::destroy();
            std::_Exit(cache().book().rootFolders().first()->error == 0 ? 7 : 2);
        },
        testing::ExitedWithCode(7), "");
}

TEST_F(WorkerLoops, GoOnWhateverNumberIsRequested) {
    disk().setUploadTaskLimit(-1);
    ConsumerManager* const pacing = ConsumerManager::instance();
    emit pacing->sigAddCreateCloudDir();
    // Waits until the signal has been handled.
    QMetaObject::invokeMethod(
        pacing, [] {}, Qt::BlockingQueuedConnection);
    put("folder/a.txt", "text");
    ASSERT_EQ(uploadAll({path("folder")}), 0);
    EXPECT_TRUE(eventually([&] { return transfers.done() == (QStringList{"folder", "a.txt"}); }));
    // Sets the limit back, so that -1 doesn't stay for what runs later in this process.
    disk().setUploadTaskLimit(0);
}

// The service doesn't answer. When destroy() has returned, no worker may still be waiting.
TEST_F(FacadeTest, NoWorkerThatHearsNothingOutlivesTheDisk) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    for (const char* request : {"/user/login", "reate", "omplete"})
        EXPECT_EXIT(
            {
                service.endLogins();
                std::atomic<bool> isAsked{false};
                service.before({request}, [&isAsked] {
                    // The reference to isAsked stays valid although the hook sleeps on, since
                    // std::_Exit() ends the process without unwinding the stack.
                    isAsked = true;
                    std::this_thread::sleep_for(std::chrono::hours(1));
                });
                uploadAll({put("a.txt", "text")});
                if (!eventually([&] { return isAsked.load(); })) std::_Exit(1);
                endOfTransfers().begin(std::chrono::seconds(15));  // less than a request's own limit of 30 seconds
                ICloudDisk::destroy();
                std::_Exit(cache().book().awaitRuns(Direction::Up, {}) ? 7 : 2);
            },
            testing::ExitedWithCode(7), "");
}

// A hook never returns, so the worker that has called it can't end. Even then, destroy() has to return.
TEST_F(WorkerLoops, ThatCannotEndDontBlockTheHost) {
    EXPECT_EXIT(
        {
            endOfTransfers().begin(std::chrono::seconds(3));
            std::atomic<bool> isCaught{false};
            whenAResultComes = [&isCaught] {
                isCaught = true;
                for (;;) std::this_thread::sleep_for(std::chrono::hours(1));
            };
            uploadAll({put("a.txt", "text")});
            if (!eventually([&] { return isCaught.load(); })) std::_Exit(1);
            ICloudDisk::destroy();
            std::_Exit(7);
        },
        testing::ExitedWithCode(7), "");
}

// When the process ends, a worker may leave a run behind that nobody ends any more. "Stop all" and a logout mustn't
// wait for it.
TEST_F(WorkerLoops, DontBlockAStopOfAllOrALogoutWhileTheProcessEnds) {
    constexpr int InVainMs = 9000;
    const auto forsakeDownload = [] {
        const auto download = QSharedPointer<CloudFile>::create();
        download->setlsid(newTaskLsid());
        download->operType = OperDownload;
        download->status = STATUS_DOWN_WAIT;
        download->accountId = user();
        cache().book().add(download);
        // Static, so that the run stays taken after the lambda and the thread that took it have
        // ended.
        static TaskRunPtr run;
        std::thread([download] { run = TaskRun::take(download->getlsid()); }).join();
        return run != nullptr;
    };
    EXPECT_EXIT(
        {
            if (!forsakeDownload()) std::_Exit(1);
            ProcessEnd::begin(std::chrono::milliseconds(100));
            QElapsedTimer clock;
            clock.start();
            disk().stopAll(2, {});
            disk().accountLoginOut();
            std::_Exit(clock.elapsed() < InVainMs ? 7 : 2);
        },
        testing::ExitedWithCode(7), "");
}
