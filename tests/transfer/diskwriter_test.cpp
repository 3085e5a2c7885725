#include <gtest/gtest.h>

#include <QRunnable>
#include <QThread>
#include <thread>

#include <sys/syscall.h>
#include <sys/uio.h>
#include <unistd.h>

#include "cloud/src/transfer/diskpacing.h"
#include "exchanges.h"
#include "transfer/singlethreadfiletaskprocessor.h"

namespace {
std::atomic<int> slowWrites{0}, slowWriteMs{0};
}

// Replaces the system's pwritev(), so that a test can make the disk slow.
extern "C" ssize_t pwritev(int file, const iovec* pieces, int count, off_t offset) {
    if (slowWrites > 0 && slowWrites-- > 0) QThread::msleep(ulong(slowWriteMs));
    return syscall(SYS_pwritev, file, pieces, count, offset, 0);
}

namespace {
using Writer = SingleThreadFileTaskProcessor;

TEST(DiskPacing, LeavesMoreRoomTheSlowerTheDiskIs) {
    struct Row {
        qint64 costMs;
        int pressure;
        qint64 cooldownMs, sleepMs;
    };
    for (const Row& row : {Row{249, 0, 0, 0}, Row{250, 50, 5000, 120}, Row{800, 80, 3000, 266},
                           Row{1600, 100, 5000, 500}, Row{6000, 100, 6000, 1500}, Row{60000, 100, 30000, 3000}}) {
        const diskpacing::Slowness slowness = diskpacing::afterBatch(row.costMs);
        EXPECT_EQ(row.pressure, slowness.pressure) << row.costMs;
        EXPECT_EQ(row.cooldownMs, slowness.cooldownMs) << row.costMs;
        EXPECT_EQ(row.sleepMs, slowness.sleepMs) << row.costMs;
    }
}

QElapsedTimer started() {
    QElapsedTimer clock;
    clock.start();
    return clock;
}

thread_local bool isOfTheTest = false;  // true on the threads of the test, false on the writer's

// Plays a disk that doesn't answer. Tests pass it as the function that tells a download whether to stop. The writer's
// thread calls this function before it writes, and has to wait in it until the disk recovers.
struct StuckDisk {
    std::atomic<bool> isStuck{true}, isAsked{false};
    std::atomic<int> goodWrites{0};  // how many writes work before the disk gets stuck

    StuckDisk() { isOfTheTest = true; }
    bool operator()() {
        if (isOfTheTest || goodWrites-- > 0) return false;
        while (isStuck) {
            isAsked = true;
            QThread::msleep(1);
        }
        return false;
    }
    // The disk answers again when the condition holds, or after the limit, so that a failing test ends.
    void recoverAfter(const std::function<bool()>& condition, int limitMs = 20000) {
        m_watcher = std::thread([=] {
            isOfTheTest = true;
            for (const QElapsedTimer clock = started(); !clock.hasExpired(limitMs) && !condition();) QThread::msleep(1);
            isStuck = false;
        });
    }
    ~StuckDisk() { m_watcher.join(); }

private:
    std::thread m_watcher;
};

// While the disk is stuck, the writer's queue fills up, and the download must stop reading from the network.
// hddWritePressurePercent() must be 0 meanwhile: it measures slow writes, not a full queue.
TEST(DiskWriter, AStuckDiskStopsTheReading) {
    TransferKit kit(DiskKind::Rotating);
    kit.cloud.put("a.bin", 40_MiB);
    writeFile(kit.path("a"), {});
    std::atomic<int> most{0}, looksAtFullQueue{0};
    {
        StuckDisk disk;
        DownloadPart part{kit.cloud.downloadAddress("a.bin"), kit.path("a"), 0, 40_MiB - 1};
        part.stopTest = std::ref(disk);
        disk.recoverAfter([&] {
            most = qMax(most.load(), Writer::getInstance()->pendingSize());
            return most >= 16 && Writer::hddWritePressurePercent() == 0 && ++looksAtFullQueue > 50;
        });
        EXPECT_EQ(0, download(part).code);
    }
    EXPECT_GT(looksAtFullQueue, 50);
    EXPECT_EQ(16, most);
    EXPECT_TRUE(readFile(kit.path("a")) == kit.cloud.read("a.bin"));
}

TEST(DiskWriter, RunsOtherJobsInTheirOrderAndDropsThemAfterTheStop) {
    const auto order = std::make_shared<std::vector<int>>();
    Writer writer(2);
    for (int job = 0; job < 5; ++job) writer.push(QRunnable::create([order, job] { order->push_back(job); }));
    EXPECT_TRUE(eventually([&] { return order.use_count() == 1; }));
    writer.stop();
    writer.push(QRunnable::create([order] { order->push_back(9); }));
    EXPECT_EQ(order.use_count(), 1) << "it is kept for ever";
    EXPECT_EQ(*order, (std::vector<int>{0, 1, 2, 3, 4}));
}

// A suite of its own, which runs after the others: the writer remembers a slow disk for a while.
TEST(DiskWriterUnderPressure, KnowsASlowDiskByItsWrites) {
    TransferKit kit(DiskKind::Rotating);
    kit.cloud.put("a.bin", 1_MiB);
    writeFile(kit.path("a"), {});
    // In the tests before, the disk may have been slow, too.
    ASSERT_TRUE(eventually([] { return Writer::hddWritePressurePercent() == 0; }));
    slowWriteMs = 800;
    slowWrites = 1;
    EXPECT_EQ(0, download({kit.cloud.downloadAddress("a.bin"), kit.path("a"), 0, 1_MiB - 1}).code);
    // The writer reports the bytes before it notes how long the disk took. So the pressure may rise after the download.
    EXPECT_TRUE(eventually([] { return Writer::hddWritePressurePercent() >= 80; }));
    EXPECT_TRUE(readFile(kit.path("a")) == kit.cloud.read("a.bin"));
}

TEST(DiskWriter, ADiskThatNeverTakesTheLastBytesEndsTheDownload) {
    TransferKit kit(DiskKind::Rotating);
    SocketExchange::setTiming({20000, 1, 100});
    kit.cloud.put("a.bin", 1_MiB);
    writeFile(kit.path("a"), {});
    std::atomic<bool> hasEnded{false};
    StuckDisk disk;
    disk.recoverAfter([&] { return hasEnded.load(); });
    DownloadPart part{kit.cloud.downloadAddress("a.bin"), kit.path("a"), 0, 1_MiB - 1};
    part.stopTest = std::ref(disk);
    part.before = [&](FileDownloader& downloader) {
        QObject::connect(&downloader, &FileDownloader::errorOccurred, [&] { hasEnded = true; });
    };
    EXPECT_EQ(28, download(part).code);
}

TEST(DiskWriter, ADownloadThatIsGivenUpDoesntWaitForQueuedWrites) {
    TransferKit kit(DiskKind::Rotating);
    kit.cloud.put("a.bin", 4_MiB);
    writeFile(kit.path("a"), {});
    {
        StuckDisk disk;
        auto* downloader = new FileDownloader(kit.cloud.downloadAddress("a.bin"), kit.path("a"), 0, 4_MiB - 1, 0,
                                              nullptr, std::ref(disk));
        downloader->addRef();
        downloader->startDownload();
        for (const QElapsedTimer clock = started(); !clock.hasExpired(10000) && !disk.isAsked;)
            QCoreApplication::processEvents();
        disk.recoverAfter([&] { return kit.log.text().contains("cancel pending writes"); });
        EXPECT_FALSE(downloader->waitForComplete(10));
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    EXPECT_TRUE(readFile(kit.path("a")).size() <= 1_MiB);  // at most the bytes that were just being written
}

// The next run goes on at the end of an unfinished file. So the file must have no hole.
TEST(DiskWriter, AFileThatStartsOverHasNoHole) {
    TransferKit kit(DiskKind::Rotating);
    const QByteArray remote = noise(12_MiB);
    kit.cloud.put("a.bin", remote);
    kit.cloud.answerRangeWithWholeFile();
    kit.cloud.cutAfter(10_MiB);  // too much for one write: the second one gets stuck
    kit.cloud.cutAfter(100000, {{}, {}, 2});
    kit.cloud.fail(404, {{}, {}, 3, Requests::Always});
    StuckDisk disk;
    disk.goodWrites = 1;
    // Only a faulty download sends a third request while the disk is stuck. The disk recovers then, or after 200 ms.
    disk.recoverAfter([&] { return kit.cloud.requests() >= 3; }, 200);
    auto* const downloader =
        new FileDownloader(kit.cloud.downloadAddress("a.bin"), kit.path("a"), 0, nullptr, std::ref(disk));
    EXPECT_EQ(531, finishDownload(downloader, [=] { downloader->startDownload(); }).code);
    const QByteArray local = readFile(kit.path("a"));
    EXPECT_TRUE(remote.startsWith(local)) << local.size();
}
}  // namespace
