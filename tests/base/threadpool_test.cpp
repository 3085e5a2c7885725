/*
 * Checks a pool that starts workers on demand, lets idle ones go and can be stopped from outside
 * or from its own jobs. Gates hold jobs in place, so that the tests can count workers and waiting
 * jobs at a known moment instead of guessing with sleeps. Jobs refer to local objects of the
 * tests, so a test has to wait for them before those objects go. Waits that could hang have a time
 * limit, which in several places turns a deadlock into a failed test.
 */
#include "base/async/threadpool.h"

#include <gtest/gtest.h>
#include <pthread.h>

#include <atomic>
#include <boost/thread/thread.hpp>
#include <future>
#include <set>

#include "platform/thread.h"
#include "tests/base/testkit.h"

using namespace std::chrono_literals;

namespace {
// The jobs of a Gate wait until open() is called. holds(n) returns when n jobs are waiting.
class Gate {
public:
    // The job keeps a pointer to its Gate, which therefore has to outlive it. A job that starts
    // after open() passes straight through, because the condition is checked before waiting.
    std::function<void()> job() {
        return [this] {
            std::unique_lock lock(m_mutex);
            ++m_held;
            m_changed.notify_all();
            m_changed.wait(lock, [this] { return m_isOpen; });
            --m_held;
        };
    }
    bool holds(int number) {
        std::unique_lock lock(m_mutex);
        // Asks for exactly this number, so it doesn't return while more or fewer jobs are held.
        // After 20 seconds it gives up and returns false.
        return m_changed.wait_for(lock, 20s, [&] { return m_held == number; });
    }
    void open() {
        std::lock_guard lock(m_mutex);
        m_isOpen = true;
        m_changed.notify_all();
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_changed;
    int m_held = 0;
    bool m_isOpen = false;
};

// A pool for which the system refuses the next `refusals` threads.
class UnluckyPool : public ThreadPool {
public:
    // Replaces the function by which the pool creates threads. The counters are references to
    // objects outside, because the constructor of ThreadPool already creates threads, before
    // members of this class would exist. They have to outlive the pool.
    UnluckyPool(unsigned min, unsigned max, std::atomic<int>& refusals, std::atomic<int>& attempts)
        : ThreadPool(min, max, 0, "unlucky", [&](std::function<void()> work) {
              ++attempts;
              if (refusals > 0) {
                  --refusals;
                  throw boost::thread_resource_error(11, "no thread for you");
              }
              return boost::thread(std::move(work));
          }) {}
};
}  // namespace

TEST(ThreadPool, KeepsItsMinimumEvenAboveTheMaximum) {
    ThreadPool pool(4, 2, 0, nullptr);
    EXPECT_EQ(pool.maxThreads(), 4u);
    Gate gate;
    // The minimum of 4 wins over the maximum of 2. Four jobs find a worker, and the fifth waits
    // without asking for another one.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(pool.enqueue(gate.job()), ThreadPool::NoWorkerNeeded);
    EXPECT_TRUE(gate.holds(4));
    gate.open();
    // The gate is declared after the pool and so destroyed before it. Its jobs must have ended by
    // then.
    pool.waitForIdle();
}

TEST(ThreadPool, NamesItsWorkers) {
    ThreadPool pool(1, 1, 0, "scanDir");
    std::string actual, expected;
    pool.enqueue([&] {
        // Linux keeps 15 characters of a thread name and a closing zero. The expected name is cut
        // to 15 below for the same reason.
        char name[16] = {};
        pthread_getname_np(pthread_self(), name, sizeof name);
        actual = name;
        expected = "scanDir:" + QString::number(currentThreadId(), 16).toStdString();
    });
    pool.waitForIdle();
    EXPECT_EQ(actual, expected.substr(0, 15));
}

TEST(ThreadPool, AddsAWorkerOnlyWhenJobsOutnumberThem) {
    ThreadPool pool(1, 2, 0);
    for (int round = 0; round < 2; ++round) {  // the second worker ends between the rounds
        Gate gate;
        // The first job goes to the worker that exists from the start. The second outnumbers it
        // and brings another, and the third has to wait because the maximum is 2.
        EXPECT_EQ(pool.enqueue(gate.job()), ThreadPool::NoWorkerNeeded);
        EXPECT_EQ(pool.enqueue(gate.job()), ThreadPool::WorkerStarted);
        EXPECT_EQ(pool.enqueue(gate.job()), ThreadPool::NoWorkerNeeded);
        EXPECT_TRUE(gate.holds(2));
        gate.open();
        pool.waitForIdle();
        if (round == 0) {
            // Looks at the threads of the whole process, since the worker's end has to be seen by
            // the system and not just in the pool's count. The name has exactly 15 characters, so
            // whatever follows it is cut off by the system.
            EXPECT_TRUE(eventually([] {
                int threads = 0;
                for (const QString& task : QDir("/proc/self/task").entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
                    QFile comm("/proc/self/task/" + task + "/comm");
                    // A thread may end between the listing and this line. Its file can't be opened
                    // then, and it counts as 0.
                    threads += comm.open(QIODevice::ReadOnly) && comm.readAll().startsWith("boostThreadPool");
                }
                return threads == 1;
            }));
        }
    }
}

// Workers end just when jobs arrive. No job may be left in a pool without workers.
TEST(ThreadPool, NoJobIsForgottenWhileWorkersLeave) {
    ThreadPool pool(0, 2, 1, "leaving");
    for (int round = 0; round < 1000; ++round) {
        std::promise<void> ran;
        pool.enqueue([&] { ran.set_value(); });
        ASSERT_EQ(ran.get_future().wait_for(20s), std::future_status::ready) << round;
        // The pause runs from 900 to 1099 microseconds, so over the rounds a job arrives just
        // before, during and just after the moment when an idle worker leaves.
        const auto next = std::chrono::steady_clock::now() + std::chrono::microseconds(900 + round % 200);
        while (std::chrono::steady_clock::now() < next) std::this_thread::yield();
    }
}

TEST(ThreadPool, RunsEverythingUnderLoadWithinItsMaximum) {
    constexpr int callers = 6, jobsEach = 2000, maximum = 4;
    std::atomic<int> running{0}, most{0}, done{0};
    ThreadPool pool(0, maximum, 1, "load");
    const auto job = [&] {
        const int now = ++running;
        // Raises the maximum to now unless it is already as high. When another thread changes it
        // in between, the exchange fails and loads the new value into seen, and the comparison is
        // made again.
        for (int seen = most; now > seen && !most.compare_exchange_weak(seen, now);) continue;
        --running;
        ++done;
    };
    std::vector<std::thread> threads;
    for (int caller = 0; caller < callers; ++caller)
        threads.emplace_back([&] {
            for (int i = 0; i < jobsEach; ++i)
                pool.enqueue([&] {
                    job();
                    pool.enqueue(job);
                });
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_TRUE(pool.waitForIdle(60s));
    EXPECT_EQ(done, 2 * callers * jobsEach);
    EXPECT_LE(most, maximum);
}

TEST(ThreadPool, StoppingWaitsForRunningJobsAndFreesTheOthersUnrun) {
    // Shows two things about the job that gets a copy: the value would change if it ran, and the
    // use count falls back to 1 only when the pool has freed it.
    auto held = std::make_shared<int>(0);
    std::atomic<bool> finished{false};
    {
        ThreadPool pool(1, 2, 0);
        Gate gate;
        pool.enqueue([&, wait = gate.job()] {
            pool.stop();  // a job may stop its own pool; this call doesn't wait for the job
            wait();
            finished = true;
        });
        ASSERT_TRUE(gate.holds(1));
        // With one busy worker and a maximum of 2, this job would normally start a second worker.
        // It doesn't, because the pool has already been stopped.
        EXPECT_EQ(pool.enqueue([held] { ++*held; }), ThreadPool::NoWorkerNeeded);

        auto stopped = std::async(std::launch::async, [&] { pool.stop(); });
        // Unlike the call inside the job, a stop from outside has to wait until the job has ended.
        EXPECT_EQ(stopped.wait_for(20ms), std::future_status::timeout);
        EXPECT_FALSE(pool.waitForIdle(1ms));
        gate.open();
        stopped.get();
        EXPECT_TRUE(finished);
        pool.waitForIdle();  // returns, because stop() has dropped the waiting job
    }
    EXPECT_EQ(*held, 0);
    EXPECT_EQ(held.use_count(), 1);
}

TEST(ThreadPool, EachStopWaitsForTheRunningJobs) {
    ThreadPool pool(1, 1, 0);
    Gate gate;
    pool.enqueue(gate.job());
    ASSERT_TRUE(gate.holds(1));
    // The time limit ends the waiting, not the stopping. The pool is already being stopped when
    // the next calls arrive, and they have to wait for the job as well.
    EXPECT_FALSE(pool.stop(1ms));
    std::vector<std::future<void>> stops;
    for (int i = 0; i < 3; ++i) stops.push_back(std::async(std::launch::async, [&] { pool.stop(); }));
    for (auto& stop : stops) EXPECT_EQ(stop.wait_for(10ms), std::future_status::timeout);
    gate.open();
    for (auto& stop : stops) EXPECT_EQ(stop.wait_for(20s), std::future_status::ready);
    EXPECT_TRUE(pool.stop(0ms));
    EXPECT_EQ(pool.threadCount(), 0);
}

// The jobs stop each other's pools in a circle, and one job stops its own pool.
TEST(ThreadPool, JobsThatStopEachOthersPoolsDoNotWaitForEver) {
    for (int round = 0; round < 50; ++round) {
        ThreadPool first(2, 2, 0), second(1, 1, 0), third(1, 1, 0);
        std::atomic<int> begun{0}, ended{0};
        const auto stops = [&](ThreadPool& other) {
            return [&] {
                // Waits until the four jobs are running, so that none is dropped unrun by a stop
                // and the circle is really closed: first waits for second, second for third and
                // third for first.
                for (++begun; begun < 4;) std::this_thread::yield();
                other.stop();
                ++ended;
            };
        };
        first.enqueue(stops(second));
        first.enqueue(stops(first));
        second.enqueue(stops(third));
        third.enqueue(stops(first));
        auto all = std::async(std::launch::async, [&] {
            while (begun < 4) std::this_thread::yield();
            // The jobs can't wait for each other, but this thread can. When it is through, the
            // four jobs must have ended, which the count below confirms.
            for (ThreadPool* pool : {&first, &second, &third}) pool->stop();
        });
        ASSERT_EQ(all.wait_for(20s), std::future_status::ready) << round;
        ASSERT_EQ(ended, 4);
    }
}

TEST(ThreadPool, TakesAnotherMaximumWhileItWorks) {
    // The long idle time makes sure that workers who leave in this test do so because of the new
    // maximum.
    ThreadPool pool(1, 1, 60000);
    Gate first;
    for (int i = 0; i < 5; ++i) pool.enqueue(first.job());
    ASSERT_TRUE(first.holds(1));
    EXPECT_EQ(pool.waitingCount(), 4);
    pool.setMaxThreads(4);
    EXPECT_TRUE(first.holds(4)) << "what waits gets its workers at once";
    EXPECT_EQ(pool.threadCount(), 4);
    EXPECT_EQ(pool.waitingCount(), 1);

    // Running jobs are not interrupted. The four workers stay until the gate opens, and then two
    // of them leave.
    pool.setMaxThreads(2);
    pool.setMaxThreads(0);  // below the minimum: nothing changes
    pool.setMaxThreads(-1);
    EXPECT_EQ(pool.maxThreads(), 2u);
    first.open();
    EXPECT_TRUE(eventually([&] { return pool.threadCount() == 2; }));
    pool.waitForIdle();

    Gate second;
    for (int i = 0; i < 3; ++i) pool.enqueue(second.job());
    EXPECT_TRUE(second.holds(2));
    EXPECT_EQ(pool.waitingCount(), 1);
    // Two jobs are running and one waits. One worker has to leave after its job, and the other
    // must still take the waiting one.
    pool.setMaxThreads(1);
    second.open();
    EXPECT_TRUE(eventually([&] { return pool.threadCount() == 1; }));
    EXPECT_TRUE(pool.waitForIdle(20s)) << "no job is forgotten by those who leave";
}

TEST(ThreadPool, AJobThatThrowsIsLoggedAndCountsAsDone) {
    LoggedLines log;
    ThreadPool pool(1, 1, 0, "throwing");
    // An exception with a text, a thrown value that is no exception class, and an empty function.
    // The job after them must still run, and the pool must become idle.
    pool.enqueue([] { throw std::runtime_error("job failed"); });
    pool.enqueue([] { throw 1; });
    pool.enqueue(nullptr);
    std::atomic<bool> next{false};
    pool.enqueue([&] { next = true; });
    EXPECT_TRUE(pool.waitForIdle(20s));
    EXPECT_TRUE(next);
    EXPECT_EQ(log.with("threadName=throwing, err=job failed").size(), 1);
    EXPECT_EQ(log.with("threadName=throwing").size(), 2);
}

TEST(ThreadPool, BacksOffAfterAFailedThreadCreation) {
    // Created before the pool, because the constructor already logs its failed attempt.
    LoggedLines log;
    std::atomic<int> refusals{1000}, attempts{0};
    UnluckyPool pool(1, 2, refusals, attempts);
    // The constructor tries once for its minimum of 1 and must get by without a worker.
    EXPECT_EQ(attempts, 1);
    EXPECT_EQ(log.with("ThreadPool constructor create_thread failed, threadName=unlucky, index=0, minNumThreads=1, "
                       "err=")
                  .size(),
              1);

    std::atomic<int> done{0};
    const auto job = [&] { ++done; };
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(pool.enqueue(job), ThreadPool::CreationBacksOff);
    EXPECT_EQ(pool.enqueue(job), ThreadPool::CreationBacksOff);
    // The first job fails to get a thread and starts a pause of 200 ms. The second may skip its
    // attempt only within that time, so on a slow machine the check on the next line is waived.
    const bool isSoon = std::chrono::steady_clock::now() - start < ThreadPool::creationDelay(1);
    EXPECT_TRUE(attempts == 2 || !isSoon) << "the second job doesn't try";
    EXPECT_EQ(log.with("ThreadPool::enqueue create_thread failed, threadName=unlucky, maxNumThreads=2, "
                       "currentThreads=0, taskSize=1, failStreak=1, err=")
                  .size(),
              1);
    // No further job is enqueued here, so more attempts can only come from the pool itself.
    EXPECT_TRUE(eventually([&] { return attempts > 3; })) << "it asks again by itself";
    refusals = 0;
    EXPECT_TRUE(pool.waitForIdle(20s));
    EXPECT_EQ(done, 2);

    // The delay doubles from 200 ms. A streak of 5 would give 3200 ms and is limited to 2000 ms,
    // and 90 shows that a long streak doesn't overflow.
    const std::vector<std::pair<int, std::chrono::milliseconds>> delays{
        {0, 0ms}, {1, 200ms}, {2, 400ms}, {3, 800ms}, {4, 1600ms}, {5, 2000ms}, {90, 2000ms}};
    for (const auto& [streak, delay] : delays) EXPECT_EQ(ThreadPool::creationDelay(streak), delay) << streak;
}
