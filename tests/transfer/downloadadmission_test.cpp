/*
 * Checks how many downloads a rotating disk may take at once. Two tests feed
 * adaptDownloadHddLimit() made-up times and measurements, so nothing has to wait. Each call leaves
 * its findings in the DownloadHddDiskState for the next one, so the order of calls matters. The
 * last test calls waitDownloadCapacity() from several threads; a room stays taken while its
 * returned pointer is held.
 */
#include "transfer/downloadadmission.h"

#include <gtest/gtest.h>
#include <QTemporaryDir>

#include <thread>

#include "platform/disks.h"

using Reason = DownloadHddLimitReason;

TEST(DownloadAdmissionTest, ADiskGetsMoreDownloadsAsLongAsItKeepsUp) {
    struct Step {
        qint64 at;
        int busy, pressure;
        qint64 writeMs;
        unsigned base, limit;
        Reason reason;
    };
    constexpr int noSample = -1;
    // In the second history a load of 95 counts as high from 2000 on; 75 keeps it so, and 70 ends
    // it. The climb then starts again, so the limit is 2 at 6000. The third history tests the
    // edges: a pressure of 100 or a write of 1500 ms is critical, 99 and 1499 are not.
    const std::vector<std::vector<Step>> histories{
        {{0, 50, 0, 0, 5, 1, Reason::Probe},  // the limit rises. If it wasn't updated for more than 2 s, it is 1 again
         {1500, 50, 0, 0, 5, 1, Reason::Probe},
         {2000, 50, 0, 0, 5, 2, Reason::Second},
         {3500, 50, 0, 0, 5, 2, Reason::Second},
         {5000, 50, 0, 0, 5, 3, Reason::Third},
         {5100, 50, 0, 0, 1, 1, Reason::Third},
         {7101, 50, 0, 0, 5, 1, Reason::Probe}},
        {{0, 95, 0, 0, 5, 1, Reason::Probe},  // a busy disk keeps the limit low until it is calm
         {1900, 95, 0, 0, 5, 1, Reason::Probe},
         {2000, 95, 0, 0, 5, 1, Reason::DiskHigh},
         {3000, 75, 0, 0, 5, 1, Reason::DiskHigh},
         {4000, 70, 0, 0, 5, 1, Reason::Probe},
         {6000, 70, 0, 0, 5, 2, Reason::Second}},
        {{0, 50, 100, 0, 5, 1, Reason::WriterCritical},
         {1000, 50, 0, 1500, 5, 1, Reason::WriterCritical},
         {2000, 50, 99, 1499, 5, 1, Reason::Probe},
         {4000, 50, 0, 0, 5, 2, Reason::Second}},
        {{0, noSample, 80, 0, 5, 1, Reason::FallbackPressure},
         {1000, noSample, 79, 0, 5, 1, Reason::Probe},
         {2000, noSample, 0, 0, 5, 2, Reason::Second},
         {3000, 10, 0, 0, 5, 2, Reason::Second},
         {4000, noSample, 0, 0, 5, 1, Reason::Probe}},  // without new samples the limit is 1 again
    };
    for (const auto& steps : histories) {
        DownloadHddDiskState state;
        for (const Step& step : steps) {
            const qint64 now = 1'700'000'000'000 + step.at;
            const auto result =
                adaptDownloadHddLimit(state, now, step.pressure, step.writeMs, now, step.busy, 1, step.base);
            EXPECT_EQ(result.limit, step.limit) << "at " << step.at;
            EXPECT_STREQ(downloadHddLimitReasonName(result.reason), downloadHddLimitReasonName(step.reason))
                << "at " << step.at;
            // The reason doesn't tell this: at 5100 it is still Third, but the base of 1 holds the
            // limit at 1.
            EXPECT_EQ(result.expanded, step.limit >= 2);
        }
    }
}

TEST(DownloadAdmissionTest, AProtectionEndsAfterHalfAMinute) {
    DownloadHddDiskState state;
    qint64 released = -1;
    for (qint64 at = 0; at <= 40'000 && released < 0; at += 1000) {
        const qint64 now = 1'700'000'000'000 + at;
        const auto result = adaptDownloadHddLimit(state, now, 0, 0, now, 100, 1, 5);
        // The protection starts at 2000, so its absence before that is no release. The load stays
        // at 100, so time alone ends it: 2000 + 30,000 = 32,000.
        if (at > 2000 && !result.diskHighProtection) released = at;
    }
    EXPECT_EQ(released, 32'000);
}

// Here a hard disk takes five downloads at a time. While five run, a small file may still start if no other small one
// is being downloaded. The same goes for large files.
TEST(DownloadAdmissionTest, AHardDiskHasRoomForTheFirstOfEachSizeAndForOthersInTheirTurn) {
    const QTemporaryDir folder;
    assumeDiskKind(folder.path(), DiskKind::Rotating);
    const auto download = [&folder](qint64 size) {
        const auto file = QSharedPointer<CloudFile>::create();
        file->setlocalPath(folder.filePath("file"));
        file->size = size;
        return file;
    };
    const auto large = download(10 << 20), small = download(4);
    const auto never = [] { return false; };
    std::vector<std::shared_ptr<void>> rooms;
    for (int i = 0; i < 5; i++) rooms.push_back(waitDownloadCapacity(large, never));
    std::atomic<bool> isStopped{false}, hasRoom{false};
    // Five large files hold the rooms, so this call waits until its stop function returns true,
    // and then gives no room.
    std::thread stopped([&] { EXPECT_FALSE(waitDownloadCapacity(large, [&] { return isStopped.load(); })); });
    EXPECT_TRUE(waitDownloadCapacity(small, never));
    isStopped = true;
    stopped.join();
    const auto opened = download(10 << 20);
    opened->openMode = 1;
    int looks = 0;
    // The third look would end the wait without a room, so the file must get one before that.
    EXPECT_TRUE(waitDownloadCapacity(opened, [&] { return ++looks > 2; })) << "the user is waiting for this file";
    std::thread next([&] {
        EXPECT_TRUE(waitDownloadCapacity(large, never));
        hasRoom = true;
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_FALSE(hasRoom);
    // Dropping the pointer frees a room. This must come before the join, because the waiting
    // thread never asks to stop.
    rooms.pop_back();
    next.join();
    assumeDiskKind(folder.path(), DiskKind::Unknown);
}
