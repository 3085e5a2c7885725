#include <gtest/gtest.h>

#include <QThread>

#include "cloud/src/transfer/diskpacing.h"
#include "exchanges.h"
#include "transfer/singlethreadfiletaskprocessor.h"

namespace {
using Writer = SingleThreadFileTaskProcessor;

TEST(DiskPacing, LeavesMoreRoomTheSlowerTheDiskIs) {
    struct Row {
        qint64 costMs;
        int pressure;
        qint64 cooldownMs, sleepMs;
    };
    for (const Row& row :
         {Row{249, 0, 0, 0}, Row{250, 50, 5000, 120}, Row{800, 80, 3000, 266}, Row{1600, 100, 5000, 500},
          Row{6000, 100, 6000, 1500}, Row{60000, 100, 30000, 3000}}) {
        const diskpacing::Slowness slowness = diskpacing::afterBatch(row.costMs);
        EXPECT_EQ(row.pressure, slowness.pressure) << row.costMs;
        EXPECT_EQ(row.cooldownMs, slowness.cooldownMs) << row.costMs;
        EXPECT_EQ(row.sleepMs, slowness.sleepMs) << row.costMs;
    }
    EXPECT_EQ(0, diskpacing::afterWaiting(1999).pressure);
    EXPECT_EQ(80, diskpacing::afterWaiting(2000).pressure);
    EXPECT_EQ(5000, diskpacing::afterWaiting(5000).cooldownMs);
}

QElapsedTimer started() {
    QElapsedTimer clock;
    clock.start();
    return clock;
}

// A stop test that doesn't return on the writer's thread is a disk that doesn't answer.
struct StuckDisk {
    std::atomic<bool> isStuck{true}, isAsked{false};
    std::atomic<int> goodWrites{0};  // before it gets stuck
    const QThread* const reader = QThread::currentThread();

    bool operator()() {
        if (QThread::currentThread() != reader && goodWrites-- > 0) return false;
        while (isStuck && QThread::currentThread() != reader) {
            isAsked = true;
            QThread::msleep(1);
        }
        return false;
    }
};

TEST(DiskWriter, AStuckDiskHoldsTheReadingBackAndThenEndsTheDownload) {
    TransferKit kit(DiskKind::Rotating);
    kit.cloud.put("a.bin", 40_MiB);
    const QString url = kit.cloud.downloadAddress("a.bin");
    for (const qint64 size : {1_MiB, 40_MiB}) {  // all fits into the queue; much more than that
        const bool isEndless = size == 1_MiB;
        SocketExchange::setTiming({2000, 1, isEndless ? 300 : 20000});
        writeFile(kit.path("a"), {});
        StuckDisk disk;
        DownloadPart part{url, kit.path("a"), 0, size - 1};
        part.stopTest = std::ref(disk);
        int most = 0, mostPressure = 0;
        QThread* const watcher = QThread::create([&] {
            for (QElapsedTimer clock = started(); !clock.hasExpired(1000); QThread::msleep(2)) {
                most = qMax(most, Writer::getInstance()->pendingSize());
                mostPressure = qMax(mostPressure, Writer::hddWritePressurePercent());
            }
            disk.isStuck = false;
        });
        watcher->start();
        const Outcome outcome = download(part);
        watcher->wait();
        delete watcher;
        EXPECT_EQ(isEndless ? 28 : 0, outcome.code);
        if (isEndless) continue;
        EXPECT_GE(mostPressure, 50);
        EXPECT_EQ(16, most);
        EXPECT_TRUE(readFile(kit.path("a")) == kit.cloud.read("a.bin"));
    }
}

TEST(DiskWriter, WhoGivesUpWaitsForNothingThatIsStillQueued) {
    TransferKit kit(DiskKind::Rotating);
    kit.cloud.put("a.bin", 4_MiB);
    writeFile(kit.path("a"), {});
    StuckDisk disk;
    auto* downloader = new FileDownloader(kit.cloud.downloadAddress("a.bin"), kit.path("a"), 0, 4_MiB - 1, 0,
                                          nullptr, std::ref(disk));
    downloader->addRef();
    downloader->startDownload();
    for (const QElapsedTimer clock = started(); !clock.hasExpired(10000) && !disk.isAsked;)
        QCoreApplication::processEvents();
    QThread* const later = QThread::create([&] {
        QThread::msleep(50);
        disk.isStuck = false;
    });
    later->start();
    EXPECT_FALSE(downloader->waitForComplete(10));
    later->wait();
    delete later;
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_TRUE(readFile(kit.path("a")).size() <= 1_MiB);  // no more than was being written
}

// The length of an unfinished file tells where to go on, so there must be no hole in it.
TEST(DiskWriter, AFileThatBeginsAnewHasNoHole) {
    TransferKit kit(DiskKind::Rotating);
    const QByteArray remote = noise(12_MiB);
    kit.cloud.put("a.bin", remote);
    kit.cloud.answerRangeWithWholeFile();
    kit.cloud.cutAfter(10_MiB);  // more than one write
    kit.cloud.cutAfter(100000, {{}, {}, 2});
    kit.cloud.fail(404, {{}, {}, 3, Requests::Always});
    StuckDisk disk;
    disk.goodWrites = 1;
    auto* const downloader =
        new FileDownloader(kit.cloud.downloadAddress("a.bin"), kit.path("a"), 0, nullptr, std::ref(disk));
    QThread* const later = QThread::create([&] {
        for (const QElapsedTimer clock = started(); !clock.hasExpired(200) && kit.cloud.requests() < 3;)
            QThread::msleep(1);
        disk.isStuck = false;
    });
    later->start();
    EXPECT_EQ(531, finishDownload(downloader, [=] { downloader->startDownload(); }).code);
    later->wait();
    delete later;
    const QByteArray local = readFile(kit.path("a"));
    EXPECT_TRUE(remote.startsWith(local)) << local.size();
}
}  // namespace
