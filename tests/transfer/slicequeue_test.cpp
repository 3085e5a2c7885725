/*
 * Tests the download queue directly, with no network. Slices are planned into the queue, claimed
 * by index, and their bytes written through it to a device, while each slice counts only what was
 * stored without a gap. Most cases write to memory or not at all, and two let several threads work
 * on one queue.
 */
#include "transfer/slicequeue.h"

#include <gtest/gtest.h>

#include <QBuffer>
#include <QTemporaryFile>
#include <thread>

#include "checkpoints.h"
#include "transfer/sliceplan.h"
#include "transfer/transferresult.h"

namespace {

// A disk with limited room. A write that doesn't fit is taken in part, and the next one fails with
// -1. With room for 14 bytes, two writes of 10 store 10 and 4.
struct FullDisk : QBuffer {
    qint64 room = 0;
    qint64 writeData(const char* data, qint64 length) override {
        const qint64 taken = qMin(length, room);
        room -= taken;
        return taken == 0 && length > 0 ? -1 : QBuffer::writeData(data, taken);
    }
};

struct SliceQueues : testing::Test {
    SliceQueues() {
        disk.setData(QByteArray(30, '-'));
        disk.open(QIODevice::ReadWrite);
    }
    Checkpoints checkpoints;
    FullDisk disk;
    SliceDownloadQueue queue{disk};
};

TEST_F(SliceQueues, claimTellsWhyThereIsNone) {
    // All obstacles are set up at once and then removed one by one, so each code also shows which
    // reason goes before the others.
    queue.stopRequested = queue.aborted = true;
    EXPECT_EQ(-1, queue.getSliceDownloadInfo()) << "no slice to look at";
    queue.slices = planDownloadSlices(30, 10, "sid", "task");
    queue.slices[0].state = SliceFailed;
    queue.failureCodes.fill(6, 7);
    EXPECT_EQ(-2, queue.getSliceDownloadInfo());
    queue.stopRequested = false;
    EXPECT_EQ(-3, queue.getSliceDownloadInfo());
    // Seven failures end the claiming, six don't.
    queue.failureCodes.removeLast();
    EXPECT_EQ(-4, queue.getSliceDownloadInfo());
    queue.aborted = false;
    // Slice 0 has failed and is passed over.
    EXPECT_EQ(1, queue.getSliceDownloadInfo());
    EXPECT_EQ(2, queue.getSliceDownloadInfo());
    EXPECT_EQ(-1, queue.getSliceDownloadInfo());
}

TEST_F(SliceQueues, noSliceIsClaimedTwice) {
    constexpr int slices = 2000;
    queue.slices = planDownloadSlices(slices, 1, "sid", "task");
    std::atomic<int> sum{0};
    std::vector<std::thread> workers;
    for (int worker = 0; worker < 4; ++worker)
        workers.emplace_back([&] {
            for (int index; (index = queue.getSliceDownloadInfo()) >= 0;) sum += index;
        });
    for (std::thread& worker : workers) worker.join();
    // Each index taken once gives 0 + 1 + ... + 1999 = 1999000.
    EXPECT_EQ(slices * (slices - 1) / 2, sum);
}

TEST_F(SliceQueues, onlyWhatTheDiskTookCounts) {
    queue.slices = planDownloadSlices(20, 10, "sid", "task");
    checkpoints.add(queue.slices);
    const QByteArray bytes = "0123456789";
    disk.room = 14;
    // Slice 1 goes first and uses 10 of the 14 bytes, which leaves 4 for slice 0.
    queue.writeData(1, bytes.constData(), 10, 10);
    queue.writeData(0, bytes.constData(), 10, 0);
    EXPECT_EQ(10, queue.slices[1].writeBytes);
    EXPECT_EQ(4, queue.slices[0].writeBytes);
    EXPECT_EQ(QVector<qint64>{TransferResult::DiskWriteFailed}, queue.failureCodes);

    disk.room = 100;
    // Slice 0 ends at 4, so these bytes at 8 and 9 would leave 4 to 7 open. If they counted, the
    // next run would skip the hole.
    queue.writeData(0, bytes.constData(), 2, 8);
    EXPECT_EQ(4, queue.slices[0].writeBytes) << "bytes behind a gap";
    queue.saveSliceDownloadInfo(0);
    // There are only two slices, so index 2 must do nothing. Row 2 belongs to slice 1, which
    // wasn't saved and still shows 0 despite its 10 bytes.
    queue.saveSliceDownloadInfo(2);
    EXPECT_EQ(4, checkpoints.downloadRows("task")[1].second);
    EXPECT_EQ(0, checkpoints.downloadRows("task")[2].second);

    queue.aborted = true;
    // Offset 4 is just where slice 0 goes on and there is room, so only the abort can keep these
    // bytes out.
    queue.writeData(0, "xxxxxx", 6, 4);
    EXPECT_EQ(4, queue.slices[0].writeBytes);
    EXPECT_FALSE(disk.buffer().contains('x'));
}

// The threads share one file with one position. If another thread came between a seek and its
// write, letters would land in the wrong slice.
TEST_F(SliceQueues, slicesReachAFileSideBySide) {
    constexpr int slices = 4, blocks = 500;
    constexpr qint64 blockSize = 100;
    QTemporaryFile file;
    ASSERT_TRUE(file.open());
    SliceDownloadQueue shared(file);
    shared.slices = planDownloadSlices(slices * blocks * blockSize, blocks * blockSize, "sid", "task");
    std::vector<std::thread> workers;
    for (int index = 0; index < slices; ++index)
        workers.emplace_back([&, index] {
            const QByteArray bytes(blockSize, char('a' + index));
            for (int block = 0; block < blocks; ++block)
                shared.writeData(index, bytes.constData(), blockSize, (index * blocks + block) * blockSize);
        });
    for (std::thread& worker : workers) worker.join();
    QByteArray expected;
    for (int index = 0; index < slices; ++index) {
        expected += QByteArray(blocks * blockSize, char('a' + index));
        EXPECT_EQ(blocks * blockSize, shared.slices[index].writeBytes);
    }
    file.seek(0);
    EXPECT_TRUE(file.readAll() == expected);
}

}  // namespace
