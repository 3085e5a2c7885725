/*
 * Tests the tools for work in the background: jobs, a fair lock, calls served in shared rounds,
 * the task queue, the ordered end of the process, and consumers that take ids from a common queue.
 * The tests hold a job at a known point with a promise or an atomic flag, look at the state, then
 * let the job go. Jobs often refer to local variables, so a test has to see them finished before
 * it returns. The ProcessEnd tests run a lambda in a child process through EXPECT_EXIT, and check
 * its exit code and the order of the words that it writes to stderr.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <future>
#include <numeric>
#include <set>

#include "base/async/asynctaskqueue.h"
#include "base/async/asynop.h"
#include "base/async/consumer.h"
#include "base/async/fairmutex.h"
#include "base/async/processend.h"
#include "base/async/producer.h"
#include "base/async/together.h"
#include "base/text/errorcodemanagement.h"
#include "tests/base/testkit.h"

using namespace std::chrono_literals;

// None of the first 100 jobs ends before `end` is set, so job 101 can run only if it needs no
// thread of theirs. A pool with a fixed, smaller number of threads would fail here.
TEST(AsynOp, EndlessJobsDontDelayOthers) {
    std::atomic<bool> end{false};
    std::atomic<int> endless{0};
    for (int i = 0; i < 100; ++i)
        AsynOp::run([&] {
            ++endless;
            while (!end) std::this_thread::sleep_for(1ms);
            --endless;
        });
    std::promise<void> ran;
    AsynOp::run([&] { ran.set_value(); });
    EXPECT_EQ(ran.get_future().wait_for(20s), std::future_status::ready);
    // Shows that the 100 jobs ran at the same time, not merely that they were accepted.
    EXPECT_TRUE(eventually([&] { return endless == 100; }));
    end = true;
    // The jobs use `end` and `endless` on this stack, so the test may not return before each of
    // them has counted itself down.
    EXPECT_TRUE(eventually([&] { return endless == 0; }));
}

// The main thread gives the mutex back and asks for it again at once. A fair mutex must serve the
// thread that was waiting first, so a single round of the loop is enough.
TEST(FairMutex, AThreadThatLocksItAgainAndAgainLetsOthersIn) {
    FairMutex mutex;
    std::atomic<bool> hasHadTurn{false};
    mutex.lock();
    std::thread other([&] {
        const std::lock_guard lock(mutex);
        EXPECT_TRUE(mutex.isHeldHere());
        hasHadTurn = true;
    });
    // Without this wait, the main thread could go round the loop before the other one has queued
    // up, and `parts` would exceed 1.
    EXPECT_TRUE(eventually([&] { return mutex.isWaitedFor(); }));
    int parts = 0;
    for (; !hasHadTurn && parts < 1000; ++parts) {
        mutex.lock();  // the second lock of this thread: one unlock() won't free the mutex
        std::this_thread::sleep_for(2ms);
        mutex.unlock();
        // The first lock() is still in force after the inner unlock(), so the other thread can't
        // have entered yet.
        EXPECT_FALSE(hasHadTurn);
        mutex.unlock();
        mutex.lock();
    }
    // In round 0 the other thread gets its turn between the last unlock() and lock(). Then `parts`
    // becomes 1 and the condition ends the loop.
    EXPECT_EQ(parts, 1);
    // The loop leaves the mutex locked once. It must be free before join(), or a thread that still
    // waits for it would never end.
    mutex.unlock();
    other.join();
    EXPECT_FALSE(mutex.isHeldHere() || mutex.isWaitedFor());
}

// 100 threads add the numbers 0 to 9, ten times each. A round that contains a 0 throws, and this
// must reach the callers whose numbers were served in it, while other rounds succeed.
TEST(Together, AnExceptionReachesAllCallersOfItsRoundAndBlocksNoOthers) {
    Together<int> together;
    std::atomic<int> served{0}, thrown{0};
    const auto serve = [&served](const std::vector<int>& items) {
        // Throws before it counts, so a failed round adds nothing to `served`, and its callers
        // appear in `thrown` alone.
        if (std::count(items.begin(), items.end(), 0)) throw std::bad_alloc();
        served += int(items.size());
    };
    std::vector<std::future<void>> all;
    for (int i = 0; i < 100; ++i)
        all.push_back(std::async(std::launch::async, [&, i] {
            try {
                together.add(i % 10, serve);
            } catch (const std::bad_alloc&) {
                ++thrown;
            }
        }));
    for (const auto& each : all) ASSERT_EQ(each.wait_for(20s), std::future_status::ready);
    // The ten callers that add a 0 (i = 0, 10, ... 90) fail in any case. Others join them if they
    // share their round, so the exact number depends on timing.
    EXPECT_GE(thrown, 10);
    // Each caller is counted once, as served or as thrown. A lost item or an exception given to
    // too few callers would change the sum.
    EXPECT_EQ(served + thrown, 100);
}

TEST(AsyncTaskQueue, RunsOneJobAtATimeInOrder) {
    auto* queue = AsyncTaskQueue::instance();
    std::vector<int> order;  // needs no lock, because only the queue's thread writes to it
    for (int i = 0; i < 1000; ++i) queue->addTask([&order, i] { order.push_back(i); });
    // This job adds another one from the queue's own thread and then throws. Neither may block the
    // queue or end its thread, because the number 1000 is still expected at the end.
    queue->addTask([&, queue] {
        queue->addTask([&] { order.push_back(1000); });
        throw std::runtime_error("only logged");
    });
    EXPECT_TRUE(queue->waitUntilDone(20s));
    EXPECT_TRUE(queue->waitUntilDone(20s));  // the last job has added another one
    // Numbers 0 to 999 come from the loop, and 1000 from the job that a job has added.
    std::vector<int> expected(1001);
    std::iota(expected.begin(), expected.end(), 0);
    EXPECT_EQ(order, expected);
}

// Each job sleeps, so many still wait when finish() is called. It has to run them before it
// returns, which is why the plain int can be compared right afterwards.
TEST(AsyncTaskQueue, RunsWhatWaitsBeforeItEndsAndTakesNothingAfterwards) {
    int ran = 0;
    for (int i = 0; i < 100; ++i)
        AsyncTaskQueue::instance()->addTask([&] {
            std::this_thread::sleep_for(100us);
            ++ran;
        });
    EXPECT_TRUE(AsyncTaskQueue::instance()->finish());
    EXPECT_EQ(ran, 100);
    // A finished queue refuses the job and says so. The total of 101 at the end proves that this
    // job never ran: 100 from the loop and one from the new queue.
    EXPECT_FALSE(AsyncTaskQueue::instance()->addTask([&] { ++ran; }));

    // After destroy(), instance() provides a queue that takes jobs again. The second destroy() has
    // to run the waiting job before it returns.
    AsyncTaskQueue::destroy();
    EXPECT_TRUE(AsyncTaskQueue::instance()->addTask([&] { ++ran; }));
    AsyncTaskQueue::destroy();
    EXPECT_EQ(ran, 101);
}

TEST(AsyncTaskQueue, GivesUpOnAJobThatNeverEnds) {
    LoggedLines log;
    std::atomic<bool> end{false};
    AsyncTaskQueue::instance()->addTask([&] {
        while (!end) std::this_thread::sleep_for(1ms);
    });
    EXPECT_FALSE(AsyncTaskQueue::instance()->finish(10ms));
    EXPECT_EQ(log.with("gave up").size(), 1);
    // The job reads `end` from this stack, so it has to be released before the test returns.
    end = true;
    AsyncTaskQueue::destroy();
}

// Runs the library in a process of its own, and checks how this ends.
class ProcessEndTest : public testing::Test {
protected:
    // In this style, GoogleTest starts the test program anew for each death test. The child then
    // has no threads or library state left over from earlier tests.
    void SetUp() override { testing::FLAGS_gtest_death_test_style = "threadsafe"; }
};

// The steps are registered in the reverse order of their stages, yet "stop" has to come before
// "finish". The write that the job adds while it ends must not be lost.
TEST_F(ProcessEndTest, EndsInOrderAndLosesNoWrite) {
    const auto work = [] {
        const auto say = [](const char* what) { std::fprintf(stderr, "%s;", what); };
        struct UsedByJobs {
            ~UsedByJobs() { std::fprintf(stderr, "static objects"); }
        };
        std::promise<void> looping;
        AsynOp::run([&, say] {
            looping.set_value();
            while (ProcessEnd::sleep(1h)) continue;
            say("job ended");
            AsyncTaskQueue::instance()->addTask([say] { say("last write"); });
        });
        // The exit has to find the job in its loop. Otherwise the process could end before the job
        // has begun, and "job ended" would be missing.
        looping.get_future().wait();
        ProcessEnd::atEnd(ProcessEnd::FinishWrites, [say] { say("finish"); });
        ProcessEnd::atEnd(ProcessEnd::StopWork, [say] { say("stop"); });
        // std::exit() destroys static objects in the reverse order of their creation, so this one
        // is early in line. Its message is nevertheless expected last, after the jobs and the
        // writes.
        static UsedByJobs madeLast;
        std::exit(0);
    };
    // The job's end and the step "stop" run in parallel, so either may come first, and likewise
    // "finish" and the last write. The job may even be done with both before "stop". The `$` makes
    // sure that nothing is written after the static objects are gone.
    EXPECT_EXIT(
        work(), testing::ExitedWithCode(0),
        "^((stop;job ended|job ended;stop);(finish;last write|last write;finish)|job ended;last write;stop;finish);"
        "static objects$");
}

// Steps of the stage LastCommands call hooks of the host. If the process exits without ProcessEnd::begin(), the host's
// objects may already be gone, so these steps are skipped.
TEST_F(ProcessEndTest, LastCommandsAreCarriedOutFirstAndOnlyWhileTheHostIsThere) {
    // StopWork is registered first, but the expected text has "command" before "stop": the stage
    // decides, not the order of the calls.
    const auto end = [](bool isHostThere) {
        ProcessEnd::atEnd(ProcessEnd::StopWork, [] { std::fputs("stop;", stderr); });
        ProcessEnd::atEnd(ProcessEnd::LastCommands, [] { std::fputs("command;", stderr); });
        if (isHostThere) ProcessEnd::begin();
        std::exit(0);
    };
    EXPECT_EXIT(end(true), testing::ExitedWithCode(0), "^command;stop;$");
    EXPECT_EXIT(end(false), testing::ExitedWithCode(0), "^stop;$");
}

TEST_F(ProcessEndTest, AChildMadeByForkLeavesTheStepsToItsParent) {
    const auto work = [] {
        ProcessEnd::atEnd(ProcessEnd::StopWork, [] { std::fputs("step;", stderr); });
        // The child gets 0 from fork(), skips the wait and calls std::exit() as well, with a copy
        // of the registered step. The parent waits, so a second "step;" from the child would be in
        // the output.
        if (const pid_t child = fork()) waitpid(child, nullptr, 0);
        std::exit(0);
    };
    EXPECT_EXIT(work(), testing::ExitedWithCode(0), "^step;$");
}

// The job never asks whether the process ends. begin() has to give up after its 50 ms, report
// this, and leave the exit code to the host.
TEST_F(ProcessEndTest, AJobThatDoesNotListenCannotKeepTheProcess) {
    const auto work = [] {
        std::promise<void> looping;
        AsynOp::run([&] {
            looping.set_value();
            for (;;) std::this_thread::sleep_for(1ms);
        });
        looping.get_future().wait();
        ProcessEnd::begin(50ms);
        std::exit(3);
    };
    EXPECT_EXIT(work(), testing::ExitedWithCode(3), "background jobs still run");
}

// A job still runs when ProcessEnd's time limit is over. The objects that it uses must exist until the process has
// ended, and the process must end with the host's exit code.
TEST_F(ProcessEndTest, NothingIsDestroyedUnderAJobThatGoesOn) {
    // Says who starts the end: the main thread, another thread that calls std::exit(), or the job
    // itself before the main thread does.
    enum Ender { Main, OtherThread, Job };
    const auto work = [](Ender ender) {
        static std::atomic<const std::vector<int>*> used{nullptr};
        struct Owner {
            std::vector<int> numbers = std::vector<int>(1000, 1);
            ~Owner() {
                used = nullptr;
                std::this_thread::sleep_for(50ms);  // if the job still runs, it crashes at the null pointer now
            }
        };
        std::promise<void> looping;
        ProcessEnd::atEnd(ProcessEnd::StopWork, [] {});
        // Created after the first call of the library, so at the exit its turn comes before that
        // of anything registered earlier. Its destructor would pull the numbers away from the
        // running job.
        static Owner owner;
        used = &owner.numbers;
        AsynOp::run([&, ender] {
            if (ender == Job) ProcessEnd::begin(10ms);  // a hook that the job calls may do this
            looping.set_value();
            // The sum is volatile so that the compiler can't drop the loop and with it the reads
            // that would reveal a destroyed object.
            for (volatile int sum = 0;;) sum = sum + used.load()->at(7);
        });
        looping.get_future().wait();
        std::printf("written");  // so that the exit has something to flush
        ProcessEnd::begin(10ms);
        if (ender != OtherThread) std::exit(7);
        std::thread([] { std::exit(7); }).join();
    };
    EXPECT_EXIT(work(Main), testing::ExitedWithCode(7), "still run while the process ends");
    EXPECT_EXIT(work(OtherThread), testing::ExitedWithCode(7), "still run while the process ends");
    // The empty pattern matches any output. In this case only the exit code counts.
    EXPECT_EXIT(work(Job), testing::ExitedWithCode(7), "");
}

// Qt looks into a table when it converts a value, also when it opens a connection. The library has a table of result
// codes. Jobs must not meet a destroyed table.
TEST_F(ProcessEndTest, JobsCanUseTablesUntilTheyHaveEnded) {
    const auto work = [] {
        std::promise<void> looping;
        AsynOp::run([&] {
            struct OfHost {
                ~OfHost() { std::this_thread::sleep_for(50ms); }  // if a table is destroyed before, the job crashes now
            };
            // Created before the first lookup. A table that this lookup creates would be destroyed
            // earlier than the object, and the pause in the destructor would then give the job
            // time to meet it.
            static OfHost object;
            const auto lookUp = [] {
                result::isUnknown(7);
                const int number = 7;
                QString text;
                QMetaType::convert(&number, QMetaType::Int, &text, QMetaType::QString);
            };
            lookUp();
            looping.set_value();
            while (!ProcessEnd::hasBegun()) lookUp();
        });
        looping.get_future().wait();
        std::thread([] { std::exit(7); }).join();
    };
    EXPECT_EXIT(work(), testing::ExitedWithCode(7), "");
}

// The object exists before the library is first used here, so its destructor runs late in the
// exit. A step registered at that point must neither crash the process nor change its exit code.
TEST_F(ProcessEndTest, AStaticObjectOfTheHostMayStillUseTheLibrary) {
    const auto work = [] {
        struct OfHost {
            ~OfHost() {
                ProcessEnd::atEnd(ProcessEnd::StopWork, [] {});
            }
        };
        static OfHost object;
        ProcessEnd::atEnd(ProcessEnd::StopWork, [] {});
        std::exit(7);
    };
    EXPECT_EXIT(work(), testing::ExitedWithCode(7), "");
}

// A job may call a hook of the host that ends the process. The exit must not wait for this job, and must still destroy
// static objects.
TEST_F(ProcessEndTest, AJobMayEndTheProcess) {
    enum Way { TellsMain, Exits, BeginsAndExits };
    const auto work = [](Way way) {
        static auto* const told = new std::promise<void>;  // never deleted: the exit may come while it is in use
        struct OfHost {
            ~OfHost() { std::fprintf(stderr, "static objects"); }
        };
        static OfHost object;
        AsynOp::run([way] {
            // If begin() waited for the job that calls it, the whole 20 s would pass and no time
            // would be left. The next line would then write a message that the expected text
            // doesn't allow.
            if (way != Exits) ProcessEnd::begin(20s);
            if (way != Exits && ProcessEnd::timeLeft() == 0ms) std::fprintf(stderr, "it has waited for itself;");
            if (way != TellsMain) std::exit(0);
            told->set_value();
            std::this_thread::sleep_for(20ms);  // the main thread exits while the job still runs
        });
        // Returns only for TellsMain. In the other two cases the job calls std::exit() before it
        // sets the promise, and the main thread still waits here when the process ends.
        told->get_future().wait();
        std::exit(0);
    };
    for (const Way way : {TellsMain, Exits, BeginsAndExits})
        EXPECT_EXIT(work(way), testing::ExitedWithCode(0), "^static objects$") << way;
}

class Queue : public testing::Test {
protected:
    // Members are created in the order of their declaration, so the queue has to stand before the
    // producer that is built from it.
    QSharedPointer<ProduceQueue> ids = QSharedPointer<ProduceQueue>::create();
    Producer producer{ids};
};

TEST_F(Queue, GivesEachIdToOneConsumerAndHidesNone) {
    constexpr int number = 2000;
    std::mutex mutex;
    // A multiset keeps duplicates, so an id that two consumers have worked on makes the size too
    // large. The set at the end shows that the ids are also all different.
    std::multiset<int> worked;
    const auto isWorked = [&](int id) {
        std::lock_guard lock(mutex);
        return worked.count(id) > 0;
    };
    std::vector<std::unique_ptr<Consumer>> consumers;
    for (int i = 0; i < 4; ++i)
        consumers.push_back(std::make_unique<Consumer>(producer.queue(), [&](int id) {
            std::lock_guard lock(mutex);
            worked.insert(id);
            if (id % 100 == 0) throw id;  // logged; the consumer goes on
        }));
    for (auto& consumer : consumers) consumer->start();

    LoggedLines quiet(level::critical);
    producer.produce(QList<int>());
    for (int id = 0; id < number; ++id) {
        producer.produce(id);
        // An id is always waiting, in work or done.
        const bool waits = ids->getBufferList().contains(id);
        // The three checks follow the way of an id: waiting, in work, done. In the reverse order,
        // an id could move on between two checks and seem to be nowhere.
        const bool inWork = std::any_of(consumers.begin(), consumers.end(),
                                        [&](const auto& consumer) { return consumer->consuming() == id; });
        ASSERT_TRUE(waits || inWork || isWorked(id)) << id;
    }
    // The last id may be done while other consumers still work on earlier ones, so the queue must
    // be idle, too.
    EXPECT_TRUE(eventually([&] { return isWorked(number - 1) && ids->waitUntilIdle(0ms); }));
    // Ends the consumers, so that `worked` can be read without the lock.
    consumers.clear();
    EXPECT_EQ(worked.size(), std::size_t(number));
    EXPECT_EQ(std::set<int>(worked.begin(), worked.end()).size(), std::size_t(number));
}

TEST_F(Queue, AnEndingConsumerFinishesItsIdAndLeavesTheRest) {
    std::promise<void> started, mayEnd;
    std::vector<int> worked;
    auto consumer = std::make_unique<Consumer>(ids, [&](int id) {
        started.set_value();
        mayEnd.get_future().wait();
        worked.push_back(id);
    });
    EXPECT_EQ(consumer->consuming(), -1);
    producer.produce({7, 8, 9});
    consumer->start();
    started.get_future().wait();
    EXPECT_EQ(consumer->consuming(), 7);
    // The consumer has already taken 7, so of these two only 8 is still in the queue. The work on
    // 7 goes on.
    producer.remove({7, 8});
    EXPECT_EQ(ids->getBufferList(), QList<int>{9});

    std::promise<void> ending;
    // Destroying the consumer blocks until its work is done, and this work waits for `mayEnd`. On
    // the main thread this would be a deadlock.
    auto ended = std::async(std::launch::async, [&] {
        ending.set_value();
        consumer.reset();
    });
    ending.get_future().wait();
    EXPECT_EQ(ended.wait_for(200ms), std::future_status::timeout);
    mayEnd.set_value();
    ended.get();
    // The consumer finished 7 but didn't start on 9, although 9 was waiting all the time.
    EXPECT_EQ(worked, std::vector<int>{7});
    EXPECT_EQ(ids->getBufferList(), QList<int>{9});
    producer.removeAll();
    EXPECT_TRUE(ids->getBufferList().isEmpty());
}

// Only one consumer may work on a large id, so that small ones can pass. A stopped consumer that still works on a large
// id doesn't count.
TEST_F(Queue, ASmallIdPassesLargeOnesAlsoAfterAConsumerWasStopped) {
    constexpr int small = 1, large = 100;
    ids = QSharedPointer<ProduceQueue>::create(Turns::Places{1, 1}, [](int id) { return Turns::Kind{id >= large}; });
    std::promise<void> mayEnd;
    std::atomic<int> smallOnes{0};
    // Large ids block until `mayEnd` is set, and small ones are merely counted. Several consumers
    // may wait at the same time, hence the shared future.
    const auto work = [&, end = mayEnd.get_future().share()](int id) { id < large ? void(++smallOnes) : end.wait(); };
    // Each of the two rounds takes one large id, for example 100 and then 101. Three remain, so
    // the list isn't empty when the small ids pass.
    ids->append({large, large + 1, large + 2, large + 3, large + 4});
    std::vector<std::unique_ptr<Consumer>> consumers;
    for (int round = 1; round <= 2; ++round) {
        // The stopped consumer of the first round remains blocked in its large id. If it still
        // counted, no new consumer could take a large one in the second round.
        for (const auto& consumer : consumers) consumer->stop();
        for (int i = 0; i < ids->places(); ++i) {
            consumers.push_back(std::make_unique<Consumer>(ids, work));
            consumers.back()->start();
        }
        const auto isAtLargeOne = [](const auto& consumer) { return consumer->consuming() >= large; };
        // Looks at the two newest consumers. If both were busy with large ids, none would be free
        // for the small one.
        EXPECT_TRUE(eventually([&] { return std::count_if(consumers.end() - 2, consumers.end(), isAtLargeOne) == 1; }));
        ids->append({small});
        EXPECT_TRUE(eventually([&] { return smallOnes == round; }));
        EXPECT_FALSE(ids->getBufferList().isEmpty());
    }
    EXPECT_FALSE(ids->waitUntilIdle(0ms));
    // Takes the remaining large ids away before the blocked consumers are released, so that these
    // have no more work to pick up.
    ids->removeAll();
    mayEnd.set_value();
    EXPECT_TRUE(ids->waitUntilIdle(20s));
}
