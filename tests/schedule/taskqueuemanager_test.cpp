/*
 * Tests the containers for waiting work by themselves, a queue of keys and a pool of threads, and
 * then how all pools end. The bodies of the tests about the end run in a child process, which
 * reports the result by its exit code.
 */
#include "schedule/taskqueuemanager.h"

#include <future>

#include "base/async/processend.h"
#include "transferloops.h"

TEST(BlockingTaskQueueTest, KeysGoByTheirPlacesAndAllOfOneNameAtOnce) {
    BlockingTaskQueue queue;
    queue.put({"b1", "b2"});
    queue.putNew({"b1", "b3"});
    EXPECT_EQ(queue.items(), (QStringList{"b1", "b2", "b3"}));
    // putNew() has skipped the "b1" that was there, but putFront() is given it again. However many
    // the queue holds now, one remove() must leave none.
    queue.putFront({"x", "b1", "y"});
    queue.remove({"b1"});
    EXPECT_EQ(queue.items(), (QStringList{"x", "y", "b2", "b3"}));
    EXPECT_EQ(queue.takeNow(), "x");
    EXPECT_FALSE(queue.contains("b1"));
    queue.stop();
    // "y", "b2" and "b3" still wait, yet after stop() the queue gives out an empty key instead of
    // one of them.
    EXPECT_EQ(queue.take(), QString());
}

TEST(TaskThreadPoolTest, WhatIsTakenOutNeverRunsAndWhatRunsIsOnlyAsked) {
    TaskThreadPool<std::shared_ptr<int>> pool(0, 1, 100, "test");
    std::mutex gate;
    std::atomic<int> ran{0};
    std::unique_lock<std::mutex> shut(gate);
    pool.setRunner([&](std::shared_ptr<int>) {
        ran++;
        std::lock_guard<std::mutex> wait(gate);
    });
    for (int i = 0; i < 3; i++) pool.enqueue(std::make_shared<int>(i));
    ASSERT_TRUE(eventually([&] { return pool.runningCount() == 1; }));
    // Item 0 runs and stands at the gate while 1 and 2 wait. The condition picks 0 and 2, but only
    // 2 is really taken out, and it comes first in the result. So 0 and 1 stay active, and two
    // items have run in the end.
    const auto removed = pool.removeIf([](const std::shared_ptr<int>& item) { return *item != 1; });
    ASSERT_EQ(removed.size(), 2u);
    EXPECT_EQ(*removed[0], 2);
    EXPECT_EQ(*removed[1], 0);
    EXPECT_EQ(pool.activeCount(), 2);
    shut.unlock();
    EXPECT_TRUE(eventually([&] { return pool.activeCount() == 0; }));
    EXPECT_EQ(ran, 2);
}

using StopAllPoolsTest = TransferLoopsTest;

// Stopped pools can't be started again, so the test runs in a process of its own.
TEST_F(StopAllPoolsTest, TransfersLetGoAndTheirTasksWait) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    // Returns 0 if all goes well, or else a number for the step that failed: too few transfers
    // began, the loops didn't end, transfers were still in work, or tasks didn't go back to
    // waiting.
    const auto stopInTheMiddle = [this] {
        disk.block();
        startLoops();
        QVector<QString> keys;
        for (int i = 0; i < 40; i++) keys.append(QString("up%1").arg(i));
        for (const QString& key : qAsConst(keys)) book().add(file(key));
        book().add(download("down"));
        book().queueWhenReady(keys + QVector<QString>{"down"});
        if (!eventually([this] { return disk.inWork() > 10; })) return 1;
        queues().setClearUp(true);
        queues().setClearDown(true);
        for (auto& loop : loops) loop->setStopRequested(true);
        queues().stopAllPools();
        if (!threads.waitForDone(10'000)) return 2;
        if (disk.inWork() != 0) return 3;
        return eventually([this] { return count(STATUS_UP_WAIT) == 40 && count(STATUS_DOWN_WAIT) == 1; }) ? 0 : 4;
    };
    EXPECT_EXIT(std::_Exit(stopInTheMiddle()), testing::ExitedWithCode(0), "");
}

// Usually the façade stops the pools. If a host uses the disk managers without a façade, the end of the process must
// stop them, and wait for their work.
TEST_F(StopAllPoolsTest, TheEndOfTheProcessAwaitsWhatRuns) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    const auto endInTheMiddle = [] {
        std::promise<void> begun;
        std::atomic<bool> isDone{false};
        // The sleep returns false once the process begins to end, and the job then still needs 200
        // ms. begin() must wait for that, or isDone is still false.
        const auto job = [&] {
            begun.set_value();
            while (ProcessEnd::sleep(std::chrono::hours(1))) continue;
            QThread::msleep(200);
            isDone = true;
        };
        queues().scheduleGenericTask(job, "test");
        begun.get_future().wait();
        ProcessEnd::begin(std::chrono::minutes(1));
        return isDone ? 0 : 1;
    };
    EXPECT_EXIT(std::_Exit(endInTheMiddle()), testing::ExitedWithCode(0), "");
}
