/*
 * Checks how CloudDiskDb treats writes that are queued instead of being carried out at once.
 * addTask() puts a function into the queue, excTask() starts a flush that runs the queue in the
 * background, and waitForWrites() waits for its end, while writeQueued() flushes and waits in one
 * call. So a test waits by one of these two before it compares final results. What a queued
 * function captures by reference has to outlive the flush.
 */
#include <future>
#include <thread>

#include "diskdbtest.h"

using Deferred = DiskDbTest;

namespace {
int countTasks(CloudDiskDb& db) { return db.getDownUpTaskCount(1); }
}  // namespace

TEST_F(Deferred, WritesWaitForTheFlushAndRunInOrder) {
    std::vector<int> order;
    // A flush of an empty queue must not disturb the writes that are queued after it.
    db().excTask();
    for (int i = 0; i < 450; ++i) {
        db().addTask([&order, i] {
            order.push_back(i);
            if (i == 10) db().addTask([&order] { order.push_back(1000); });
        });
    }
    EXPECT_TRUE(order.empty());
    db().excTask();
    ASSERT_TRUE(waitForWrites());
    // The 450 include write 10, but not the 1000 that it queues while the flush runs. Had that run
    // in the same flush, the size would be 451.
    ASSERT_EQ(order.size(), 450u) << "what a write queues waits for the next flush";
    EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
    db().excTask();
    ASSERT_TRUE(waitForWrites());
    EXPECT_EQ(order.back(), 1000);
}

TEST_F(Deferred, WritingNowWaitsForWhatIsQueuedOrUnderWay) {
    std::promise<void> begun, mayGoOn;
    db().addTask([&] {
        begun.set_value();
        mayGoOn.get_future().wait();
        db().add(task("under way"));
    });
    db().excTask();
    // Without this wait the second function could join the same flush, and there would not be one
    // write under way and another one queued.
    begun.get_future().wait();
    db().addTask([&] {
        db().add(task("queued"));
        EXPECT_FALSE(db().writeQueued()) << "a write can't wait for itself";
    });
    // writeQueued() needs a thread of its own: it has to wait for the first write, which is held
    // until this thread sets mayGoOn.
    auto written = std::async(std::launch::async, [&] { return db().writeQueued(); });
    EXPECT_EQ(written.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
    mayGoOn.set_value();
    EXPECT_TRUE(written.get());
    EXPECT_EQ(countTasks(db()), 2);
    EXPECT_TRUE(db().writeQueued()) << "nothing waits";
}

TEST_F(Deferred, AWriteThatThrowsIsUndoneAlone) {
    for (int i = 0; i < 250; ++i) {
        db().addTask([i] {
            db().add(task(QString::number(i)));
            if (i == 100) throw std::runtime_error("broken");
            // An int is no std::exception, so a handler for that type alone would miss it.
            if (i == 150) throw 1;
            if (i == 200) db().transaction();  // this transaction is never ended
        });
    }
    db().addTask([] { throw std::runtime_error("before it wrote anything"); });
    db().addTask(nullptr);
    db().excTask();
    ASSERT_TRUE(waitForWrites());
    // These are the 250 writes without 100 and 150, which throw. Write 200 counts although it
    // leaves a transaction open, so the query below finds 99, 101, 200 and 249.
    EXPECT_EQ(countTasks(db()), 248);
    EXPECT_EQ(answer("SELECT COUNT(*) FROM DownUpTasks WHERE lsid IN ('99','100','101','150','200','249')"), "4");
    EXPECT_FALSE(db().commit()) << "no transaction is left open";
}

TEST_F(Deferred, ADueFieldIsWrittenAsItIsThen) {
    auto file = task("a");
    db().add(file);
    file->status = 1;
    db().addTask([file] { db().store(*file, {CloudDiskDb::status, CloudDiskDb::MD5}); });
    // The queued function holds the pointer, not a copy of the fields, so it reads 5 when it runs.
    // A 1 remembered from the time of queueing would overwrite the newer 5 that modify() stores.
    file->status = 5;
    db().modify("a", CloudDiskDb::status, 5);
    db().excTask();
    ASSERT_TRUE(waitForWrites());
    EXPECT_EQ(answer("SELECT status FROM DownUpTasks"), "5");
}

TEST_F(Deferred, NothingOfAnotherThreadFallsIntoABatch) {
    // Each write raises status and status2. If a reader sees two different numbers, it has seen half a write.
    db().add(task("a"));
    const auto raise = [](const char* column) {
        db().run(QString("UPDATE DownUpTasks SET %1=%1+1 WHERE lsid='a'").arg(column));
    };
    std::atomic<bool> done{false};
    std::atomic<int> torn{0};
    // The statement yields "1" if both columns are equal. A query that fails counts as torn too.
    std::thread reader([&] {
        while (!done) torn += answer("SELECT status=status2 FROM DownUpTasks") != "1";
    });
    std::thread writer([&] {
        for (int i = 0; i < 200; ++i) {
            DbTransaction transaction(db());
            raise("status");
            raise("status2");
            // Without commit() the destructor undoes both raises, so 100 of the 200 rounds count.
            // With 20 * 50 queued writes this makes 1100. A queued write that fell into an undone
            // transaction would be missing from the sum.
            if (i % 2) {
                EXPECT_TRUE(transaction.commit());
            }
        }
    });
    for (int i = 0; i < 20; ++i) {
        for (int write = 0; write < 50; ++write) {
            db().addTask([&] {  // a single write, because a batch may be split into several transactions
                raise("status");
                raise("status2");
            });
        }
        db().excTask();
    }
    writer.join();
    ASSERT_TRUE(waitForWrites());
    // The reader stops last, so that it watches until the last batch is stored.
    done = true;
    reader.join();
    EXPECT_EQ(torn, 0);
    EXPECT_EQ(answer("SELECT status, status2 FROM DownUpTasks"), "1100,1100");
}

TEST_F(Deferred, AFullDiskKeepsTheWritesForTheNextFlush) {
    db().add(task("first"));
    // With the limit at its present size the file can't grow, which SQLite reports as a full
    // database.
    db().run("PRAGMA max_page_count=" + QString::fromStdString(answer("PRAGMA page_count")));
    for (int i = 0; i < 300; ++i) db().addTask([i] { db().add(task(QString::number(i))); });
    db().excTask();
    ASSERT_TRUE(waitForWrites());
    EXPECT_LT(countTasks(db()), 300);
    db().run("PRAGMA max_page_count=1000000");
    db().addTask([] { db().del("0"); });
    db().excTask();
    ASSERT_TRUE(waitForWrites());
    // This is "first" and the 300 writes, less the deleted "0". If del() overtook the kept writes,
    // "0" would be stored after it and the count would be 301.
    EXPECT_EQ(countTasks(db()), 300);
}

// Each try to write to a full disk takes time, and a logout has to wait for it.
TEST_F(Deferred, AFullDiskIsntTriedOnceMoreForEachFlush) {
    db().add(task("first"));
    db().run("PRAGMA max_page_count=" + QString::fromStdString(answer("PRAGMA page_count")));
    std::promise<void> haveAsked;
    int runs = 0;
    // The function may run several times, and a shared future can be copied along with it and
    // waited for in each run.
    db().addTask([&runs, asked = haveAsked.get_future().share()] {
        asked.wait();
        ++runs;
        const auto file = task("large");
        file->setlocalPath(QString(100'000, 'x'));
        db().add(file);
    });
    db().excTask();
    const int triesOfAFlush = 4;
    for (int i = 0; i < 20; ++i) db().excTask();
    haveAsked.set_value();
    ASSERT_TRUE(waitForWrites());
    // 21 flushes are requested while the write is held. If each made its 4 tries, runs could reach
    // 84 instead of at most 8.
    EXPECT_LE(runs, 2 * triesOfAFlush);
    db().run("PRAGMA max_page_count=1000000");
    db().excTask();
    ASSERT_TRUE(waitForWrites());
    EXPECT_EQ(countTasks(db()), 2);
}

// A write that throws is usually dropped. But if it throws because the disk is full, it has to wait.
TEST_F(Deferred, AWriteWithoutRoomWaitsInItsPlace) {
    db().add(task("first"));
    db().run("PRAGMA max_page_count=" + QString::number(std::stoi(answer("PRAGMA page_count")) + 3));
    const QString big(100'000, 'x');
    // The long path needs far more than the three free pages. "late" is short but must not
    // overtake it, so the MD5 of "first" tells which write came last.
    for (const QString& name : {QString("small"), big, QString("late")})
        db().addTask([name] {
            const auto file = task(name.left(5));
            file->setlocalPath(name);
            if (db().add(file) == -1) throw std::runtime_error("not stored");
            db().modify("first", CloudDiskDb::MD5, name.left(5));
        });
    EXPECT_FALSE(db().writeQueued());
    EXPECT_EQ(answer("SELECT lsid, MD5 FROM DownUpTasks"), "first,small;small,");
    db().run("PRAGMA max_page_count=1000000");
    EXPECT_TRUE(db().writeQueued());
    EXPECT_EQ(answer("SELECT lsid, MD5 FROM DownUpTasks"), "first,late;small,;xxxxx,;late,");
}

TEST_F(Deferred, DestroyingTheStoreLosesNothingThatItAccepted) {
    for (int round = 0; round < 20; ++round) {
        const int before = countTasks(db());
        const auto add = [round](int i) {
            db().addTask(
                [round, i] { Singleton<CloudDiskDb>::instance()->add(task(QString("%1/%2").arg(round).arg(i))); });
        };
        for (int i = 0; i < 250; ++i) add(i);
        db().excTask();
        for (int i = 250; i < 300; ++i) add(i);
        close();  // the first 250 writes may still wait or run
        ASSERT_TRUE(waitForWrites());
        // The lsids contain the round, such as "3/0", so no write meets a row of an earlier round
        // and each round adds 300 rows.
        ASSERT_EQ(countTasks(db()), before + 300);
    }
}
