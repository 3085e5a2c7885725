#include "base/async/turns.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <set>
#include <thread>

#include "testkit.h"

using namespace std::chrono_literals;

namespace {

// "L3.7" is a large file of folder 3, and "S0.a" a small one without a folder.
Turns::Kind kindOf(const QString& key) { return {key.startsWith('L'), key.mid(1).section('.', 0, 0).toLongLong()}; }

QStringList begun(Turns& turns) {
    QStringList keys;
    for (QString key = turns.begin(); !key.isEmpty(); key = turns.begin()) keys << key;
    return keys;
}

// Returns the keys in the order in which they begin if only one is in work at a time.
QStringList takenInTurn(Turns& turns) {
    QStringList keys;
    for (QString key = turns.begin(); !key.isEmpty(); key = turns.begin()) {
        keys << key;
        turns.end(key);
    }
    return keys;
}

TEST(TurnsTest, FilesByThemselvesAndThoseOfFoldersTakeTurnsAndTheOldestFolderIsFirst) {
    Turns turns("test", {1, 1}, kindOf);
    turns.put({"S2.a", "S2.b", "L1.a", "S1.b", "S1.c", "S0.a", "L0.b"});
    EXPECT_EQ(takenInTurn(turns), (QStringList{"S0.a", "L1.a", "L0.b", "S1.b", "S1.c", "S2.a", "S2.b"}));
    EXPECT_EQ(turns.size(), 0);
}

TEST(TurnsTest, AFolderThatHasBegunGoesOnBeforeAnOlderOne) {
    Turns turns("test", {1, 1}, kindOf);
    turns.put({"S2.a"});
    EXPECT_EQ(turns.begin(), "S2.a");
    turns.put({"S1.a", "S2.b"});  // folder 1 is older, but its file comes only now, as after a pause
    EXPECT_EQ(turns.begin(), "S2.b");
    turns.end("S2.a");
    turns.end("S2.b");  // folder 2 has no more files in the line, so folder 1 may begin
    EXPECT_EQ(turns.begin(), "S1.a");
    turns.put({"S1.b", "S2.c"});
    EXPECT_EQ(takenInTurn(turns), (QStringList{"S2.c", "S1.b"}));
}

TEST(TurnsTest, AKeyThatMayNotBeginDelaysNoOtherAndKeepsItsTurn) {
    Turns turns("test", {1, 4}, kindOf);
    turns.put({"L1.a", "L1.b", "S2.a"});
    EXPECT_EQ(begun(turns), (QStringList{"L1.a", "S2.a"}));
    turns.put({"L0.a", "S0.b", "S0.c"});
    EXPECT_EQ(begun(turns), (QStringList{"S0.b", "S0.c"}));
    turns.end("L1.a");
    EXPECT_EQ(begun(turns), QStringList("L0.a"));
    turns.end("L0.a");
    EXPECT_EQ(begun(turns), QStringList("L1.b"));
}

TEST(TurnsTest, WhatIsToBeOpenedComesFirstAlsoIfItWaitsAlready) {
    QStringList toOpen;
    Turns turns("test", {1, 1}, [&toOpen](const QString& key) {
        Turns::Kind kind = kindOf(key);
        kind.isToOpen = toOpen.contains(key);
        return kind;
    });
    turns.put({"S0.a", "S0.b", "S1.a", "S1.b"});
    turns.put({"S0.b"}, Turns::Front);  // it waits already, so it keeps its place
    toOpen << "S1.b";
    turns.put(toOpen);
    EXPECT_EQ(takenInTurn(turns), (QStringList{"S1.b", "S0.a", "S1.a", "S0.b"}));
}

// A thread takes small files along with its own (takeSmall()), and may put them back when they already have an address
// at the service. The address expires, so these files can't wait until their folder is next.
TEST(TurnsTest, WhatWasTakenAlongAndPreparedGoesOnBeforeItsFolderIsTheNext) {
    Turns turns("test", {1, 1}, kindOf);
    turns.put({"S1.a", "S2.a", "S3.a"});
    EXPECT_EQ(turns.begin(), "S1.a");
    EXPECT_EQ(turns.takeSmall(1), QStringList("S2.a"));
    turns.put({"S1.b"});
    turns.put({"S2.a"}, Turns::Front);
    turns.end("S1.a");
    EXPECT_EQ(takenInTurn(turns), (QStringList{"S2.a", "S1.b", "S3.a"}));
}

TEST(TurnsTest, FewSeeToTinyFilesSinceEachTakesOthersAlong) {
    Turns turns("test", {1, 4, 2}, [](const QString& key) { return Turns::Kind{false, 0, key < "n"}; });
    turns.put({"a", "b", "c", "x", "d"});
    EXPECT_EQ(begun(turns), (QStringList{"a", "b", "x"}));
    EXPECT_EQ(turns.takeSmall(9), (QStringList{"c", "d"}));
}

TEST(TurnsTest, OneWhoseWorkThrewComesAgainAndAClosedLineStays) {
    LoggedLines quiet(level::critical);
    std::atomic<int> worked{0};
    Turns turns("test", {1, 1}, kindOf, [&](const QString& key) {
        if (++worked == 10) throw key.size();
    });
    QStringList keys;
    for (int i = 0; i < 100; ++i) keys << QString(i % 3 ? "S0.%1" : "L0.%1").arg(i);
    turns.put(keys);
    std::this_thread::sleep_for(20ms);
    EXPECT_EQ(worked, 0);
    turns.open();
    EXPECT_TRUE(eventually([&] { return worked == keys.size() + 1; }));
    EXPECT_TRUE(eventually([&] { return turns.inWork().isEmpty(); }));
    turns.close();
    turns.put({"S0.x"});
    EXPECT_TRUE(turns.waitForIdle(10s));
    EXPECT_EQ(turns.keys(), QStringList("S0.x"));
    EXPECT_TRUE(turns.stop(10s));
    EXPECT_EQ(turns.take(), QString());
}

// Keys come and go at random. Each must be worked on once, and no place may stay free while a waiting key can use it.
TEST(TurnsTest, NoKeyWaitsWhileAPlaceIsFree) {
    constexpr int Keys = 3000;
    std::mutex mutex;
    std::multiset<QString> worked;
    std::atomic<int> large{0}, all{0};
    std::atomic<bool> isHeld{false};
    Turns turns("test", {3, 2}, kindOf, [&](const QString& key) {
        const bool isLarge = kindOf(key).isLarge;
        EXPECT_LE(large += isLarge, 3);
        EXPECT_LE(++all, 5);
        do std::this_thread::yield();
        while (isHeld);
        {
            std::lock_guard lock(mutex);
            worked.insert(key);
        }
        large -= isLarge;
        --all;
    });
    turns.open();
    std::vector<std::thread> callers;
    for (int caller = 0; caller < 3; ++caller)
        callers.emplace_back([&, caller] {
            std::mt19937 random{unsigned(caller)};
            for (int i = caller; i < Keys; i += 3) {
                turns.put({QString(random() % 2 ? "L%1.%2" : "S%1.%2").arg(random() % 4).arg(i)});
                if (random() % 50 == 0) turns.put(turns.takeSmall(5), Turns::Front);
                if (random() % 50 == 0) {
                    turns.close();
                    turns.open();
                }
            }
        });
    for (int round = 0; round < 20; ++round) {
        isHeld = true;
        EXPECT_TRUE(eventually([&] {
            const QStringList waiting = turns.keys();
            return all == 5 || waiting.isEmpty() || (large == 3 && waiting.filter("S").isEmpty());
        }));
        isHeld = false;
        std::this_thread::sleep_for(1ms);
    }
    for (std::thread& caller : callers) caller.join();
    EXPECT_TRUE(eventually([&] {
        std::lock_guard lock(mutex);
        return worked.size() == Keys;
    }));
    EXPECT_EQ(std::set<QString>(worked.begin(), worked.end()).size(), std::size_t(Keys));
}

}  // namespace
