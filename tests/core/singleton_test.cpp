#include "core/singleton.h"

#include <gtest/gtest.h>

#include <atomic>
#include <set>
#include <stdexcept>
#include <thread>
#include <utility>
#include <vector>

namespace {
std::atomic<int> constructed{0}, destroyed{0};

class Counted : public Singleton<Counted> {
    friend class Singleton<Counted>;

public:
    const int number;

protected:
    Counted() : number(++constructed) { std::this_thread::yield(); }
    virtual ~Counted() { ++destroyed; }
};

class FailsOnce : public Singleton<FailsOnce> {
    friend class Singleton<FailsOnce>;

public:
    static inline bool failNext = true;

protected:
    FailsOnce() {
        if (std::exchange(failNext, false)) throw std::runtime_error("not yet");
    }
    virtual ~FailsOnce() = default;
};
}  // namespace

TEST(Singleton, ThreadsThatRaceForItShareOneObject) {
    constructed = destroyed = 0;
    for (int round = 1; round <= 50; ++round) {
        EXPECT_FALSE(Counted::isInstanceExist());
        std::vector<Counted*> seen(4);
        std::atomic<bool> go{false};
        std::vector<std::thread> threads;
        for (Counted*& mine : seen)
            threads.emplace_back([&] {
                while (!go) std::this_thread::yield();
                mine = Counted::instance();
                EXPECT_EQ(mine->number, round);  // written by the constructor, perhaps on another thread
            });
        go = true;
        for (std::thread& thread : threads) thread.join();

        EXPECT_EQ(std::set<Counted*>(seen.begin(), seen.end()).size(), 1u);
        EXPECT_TRUE(Counted::isInstanceExist());
        Counted::destroy();
        Counted::destroy();
        EXPECT_EQ(destroyed, round);
    }
}

TEST(Singleton, AConstructorThatThrowsLeavesNothingBehind) {
    FailsOnce::failNext = true;
    EXPECT_THROW(FailsOnce::instance(), std::runtime_error);
    EXPECT_FALSE(FailsOnce::isInstanceExist());
    EXPECT_NE(FailsOnce::instance(), nullptr);
    FailsOnce::destroy();
}
