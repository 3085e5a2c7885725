#include "core/timermanager.h"

#include <dlfcn.h>
#include <pthread.h>

#include <gtest/gtest.h>

#include <QThread>
#include <atomic>
#include <future>
#include <set>
#include <vector>

#include "base/async/threadretries.h"
#include "tests/base/testkit.h"

using namespace std::chrono_literals;

TEST(TimerManager, RunsTasksWhenTheyAreDueAndNotBefore) {
    std::mutex mutex;
    std::set<int> ran;
    TimerManager timer;
    const auto start = std::chrono::steady_clock::now();
    const auto note = [&](int which) {
        std::lock_guard lock(mutex);
        EXPECT_TRUE(ran.insert(which).second) << which;
        EXPECT_GE(std::chrono::steady_clock::now() - start, which * 1ms);
    };
    EXPECT_EQ(timer.addTask(std::chrono::milliseconds::max(), [&] { note(-1); }), 1);
    EXPECT_EQ(timer.addTask(1h, [&] { note(-1); }), 2);
    for (const int delay : {90, 30, 60, 0}) timer.addTask(delay * 1ms, [&note, delay] { note(delay); });
    EXPECT_TRUE(eventually([&] {
        std::lock_guard lock(mutex);
        return ran.size() >= 4;
    }));
    std::lock_guard lock(mutex);
    EXPECT_EQ(ran, (std::set<int>{0, 30, 60, 90}));
}

TEST(TimerManager, CancellingFreesTheTask) {
    TimerManager timer;
    auto held = std::make_shared<int>();
    const qint64 id = timer.addTask(1h, [held] {});
    timer.cancelTask(id + 1);
    EXPECT_EQ(held.use_count(), 2);
    timer.cancelTask(id);
    EXPECT_EQ(held.use_count(), 1);
    timer.cancelTask(id);
}

// If a task is cancelled just when it is due, it runs once or not at all. Other tasks must still run.
TEST(TimerManager, TasksMayBeCancelledWhileTheyComeDue) {
    constexpr int rounds = 300;
    std::vector<std::atomic<int>> runs(rounds);
    std::atomic<int> others{0};
    {
        TimerManager timer;
        for (int round = 0; round < rounds; ++round) {
            const qint64 id = timer.addTask(1ms, [&, round] { ++runs[round]; });
            timer.addTask(1ms, [&] { ++others; });
            const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(800 + round);
            while (std::chrono::steady_clock::now() < end) std::this_thread::yield();
            timer.cancelTask(id);
        }
        EXPECT_TRUE(eventually([&] { return others == rounds; }));
    }
    for (const auto& times : runs) EXPECT_LE(times, 1);
}

TEST(TimerManager, EndsWithTasksArmedAndJobsRunning) {
    std::atomic<bool> armedRan{false}, ended{false};
    std::promise<void> running;
    {
        TimerManager timer;
        timer.addTask(0ms, [&] {
            timer.addTask(1h, [&] { armedRan = true; });
            running.set_value();
            std::this_thread::sleep_for(20ms);
            timer.cancelTask(timer.addTask(1h, [&] { armedRan = true; }));  // allowed while the manager is destroyed
            ended = true;
        });
        timer.addTask(1h, [&] { armedRan = true; });
        running.get_future().wait();
    }
    EXPECT_TRUE(ended);
    EXPECT_FALSE(armedRan);
}

TEST(TimerManager, ManyThreadsShareTheOneOfTheProcess) {
    std::atomic<int> ran{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int task = 0; task < 500; ++task)
                TimerManager::instance()->addTask(std::chrono::milliseconds(task % 5), [&] { ++ran; });
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_TRUE(eventually([&] { return ran == 2000; }));
    EXPECT_EQ(TimerManager::instance(), TimerManager::instance());
}

// Replaces the system's pthread_create(), so that a test can refuse threads.
static std::atomic<int> refusedThreads{0};
extern "C" __attribute__((visibility("default"))) int pthread_create(pthread_t* thread,
                                                                     const pthread_attr_t* attributes,
                                                                     void* (*work)(void*), void* argument) {
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    return refusedThreads > 0 && refusedThreads-- > 0 ? EAGAIN : create(thread, attributes, work, argument);
}

TEST(TimerManager, BeginsWhenTheSystemHasAThreadAgain) {
    ThreadRetries::instance().prepare();  // else its own thread would be one of those that are refused
    refusedThreads = 3;
    TimerManager timers;
    std::promise<void> done;
    timers.addTask({}, [&done] { done.set_value(); });
    EXPECT_EQ(done.get_future().wait_for(std::chrono::seconds(30)), std::future_status::ready);
    EXPECT_LE(refusedThreads, 0) << "none was refused";
}

TEST(ThreadRetries, StartThreadsThatBelongToNoPool) {
    refusedThreads = 3;
    std::atomic<bool> hasRun{false};
    startThread([&hasRun] { hasRun = true; }).join();
    EXPECT_TRUE(hasRun);
    refusedThreads = 3;
    QThread thread;
    startThread(thread);
    EXPECT_TRUE(thread.isRunning());
    EXPECT_LE(refusedThreads, 0) << "none was refused";
    thread.quit();
    thread.wait();
}
