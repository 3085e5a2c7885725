/*
 * Checks how transfers share a limited number of slices. A file registers, takes slots until it is
 * refused, reports the end of its dispatch and gives back a slot for each slice that ends; the
 * scheduler calls files back when they may try again. The first test follows two files step by
 * step on one thread, the second lets many files compete on several threads and then looks for
 * lost slots.
 */
#include "base/slices/slicescheduler.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <thread>

namespace {

// A file with `left` slices to start. dispatch() starts as many as the scheduler allows.
class File : public ISliceTask {
public:
    File(SliceScheduler& scheduler, int slices) : scheduler(scheduler), left(slices) {}

    // Counts the calls and starts nothing, so the tests decide when a file dispatches. The counter
    // is atomic because another file's thread may cause the call.
    void updateConcurrency(int) override { ++calls; }
    void dispatch() {
        bool refused = false;
        while (left > 0 && !refused) {
            refused = !scheduler.tryAcquireSlice(this);
            if (!refused) --left, ++running;
        }
        // Tells the scheduler whether the file still wanted a slot. The first test relies on this:
        // the refused file is called again when slices end.
        scheduler.finishSliceDispatch(this, refused);
    }
    void end(int slices = 1) {
        for (; slices > 0; --slices) {
            --running;
            scheduler.releaseSlice(this);
        }
    }

    SliceScheduler& scheduler;
    int left, running = 0;
    std::atomic<int> calls{0};
};

TEST(SliceScheduler, sharesSlotsAsSlicesEnd) {
    SliceScheduler scheduler(4);
    File big(scheduler, 100), second(scheduler, 100);
    scheduler.registerTask(&big);
    EXPECT_EQ(big.calls, 1);
    big.dispatch();
    EXPECT_EQ(big.running, 4) << "alone, it has all";

    scheduler.registerTask(&second);
    second.dispatch();
    // Five slices run now although the capacity is 4, because a file without a slice gets one even
    // when nothing is free.
    EXPECT_EQ(second.running, 1) << "one is always possible";

    big.end(2);
    EXPECT_EQ(second.calls, 2) << "called again, since it was refused";
    big.dispatch();
    // With 2 and 1 slices running, one of the 4 slots is free, but it is kept for the second file,
    // which has fewer.
    EXPECT_EQ(big.running, 2) << "another one that has fewer waits";
    second.dispatch();
    EXPECT_EQ(second.running, 2);

    const int calls = big.calls;
    // The second file leaves with 2 slices still running. Its slots must return to the scheduler,
    // so that the first file can get back to 4.
    scheduler.unregisterTask(&second);
    EXPECT_GT(big.calls, calls) << "what the other held is free";
    big.dispatch();
    EXPECT_EQ(big.running, 4);
    scheduler.unregisterTask(&big);
    EXPECT_FALSE(scheduler.tryAcquireSlice(&big));
}

// Files of all sizes come and go on several threads. All their slices must run, within the limits.
TEST(SliceScheduler, servesEveryFileUnderLoad) {
    constexpr int capacity = 3, threads = 6;
    SliceScheduler scheduler(capacity);
    std::atomic<int> running{0}, most{0};
    const auto transfers = [&](unsigned seed) {
        std::mt19937 random(seed);
        for (int round = 0; round < 200; ++round) {
            // Between 1 and 8 slices, the same sizes in each run because the seeds are fixed.
            File file(scheduler, 1 + int(random() % 8));
            scheduler.registerTask(&file);
            while (file.left > 0 || file.running > 0) {
                const int before = file.running;
                file.dispatch();
                most = std::max<int>(most, running += file.running - before);
                if (file.running == 0) continue;  // tries again; the test would never end if a file got no slot at all
                // Counted down before the slot is given back. In the other order, another thread
                // could take the slot while this slice still counts, and the maximum would seem
                // too high.
                --running;
                file.end();
            }
            scheduler.unregisterTask(&file);
        }
    };
    std::vector<std::thread> all;
    for (unsigned seed = 0; seed < threads; ++seed) all.emplace_back(transfers, seed);
    for (std::thread& thread : all) thread.join();
    // Each of the 6 files may hold one slice beyond the shared 3, which gives at most 9.
    EXPECT_LE(most, capacity + threads);
    // Alone, a file can have the full capacity. If a slot had leaked in the rounds before, it
    // would get fewer than 3.
    File last(scheduler, capacity);
    scheduler.registerTask(&last);
    last.dispatch();
    EXPECT_EQ(last.running, capacity) << "no slot was lost";
    scheduler.unregisterTask(&last);
}

}  // namespace
