/*
 * Runs small uploads and downloads, four at a time, and checks that none fails and that handles
 * and threads don't pile up. A short round comes first, so that whatever is opened once and then
 * kept is already part of the baseline. The long round is then measured against these counts.
 */
#include <gtest/gtest.h>

#include <thread>

#include "exchanges.h"
#include "slicedruns.h"

namespace {

TEST(ManyTransfers, leaveNothingBehind) {
    constexpr int files = 1000, atATime = 4;
    constexpr qint64 size = 5000, partSize = 2000;
    TransferKit kit;
    SpdlogBridge::getInstance().logToConsole(level::warning);
    Checkpoints checkpoints;
    writeFile(kit.path("file"), noise(size));
    const QByteArray content = noise(size);
    kit.cloud.put("file", content);

    std::atomic<int> next{0}, failed{0};
    const auto transfer = [&](int count) {
        // Restarts the numbering for each round. `failed` is not reset, so failures in the short
        // round count too.
        next = 0;
        std::vector<std::thread> workers;
        for (int worker = 0; worker < atATime; ++worker)
            workers.emplace_back([&, worker] {
                // The atomic counter hands each number to one worker. With a count of 100 the
                // numbers 0 to 99 are worked on, and each worker ends at its first number from 100
                // on.
                while (next++ < count) {
                    SliceUploadQueue parts;
                    const Cloud::Upload upload = kit.cloud.newUpload(size, partSize);
                    // The plan for downloads also cuts the upload, so both directions use the same
                    // ranges.
                    for (const SliceDownloadInfo& slice : planDownloadSlices(size, partSize, "sid", "task")) {
                        SliceUploadInfo part;
                        part.partIndex = slice.partIndex;
                        part.partSize = slice.partSize;
                        part.rangeBegin = slice.rangeBegin;
                        part.rangeEnd = slice.rangeEnd;
                        // partIndex counts from 1, the list of addresses from 0.
                        part.uploadUrl = upload.addresses[slice.partIndex - 1];
                        parts.slices.append(part);
                    }
                    failed += UploaderManager(kit.path("file"), parts, nullptr, true).start() != 0;
                    failed += !kit.cloud.finishUpload(upload.id, "copy" + QString::number(worker));

                    // The worker's number is in the names, so no two threads write the same file.
                    const QString path = kit.path("down" + QString::number(worker));
                    // Zeros replace what this worker's last download left. Otherwise a download
                    // that wrote nothing could still pass the comparison below.
                    writeFile(path, QByteArray(int(size), 0));
                    QFile device;
                    SliceDownloadQueue slices(device);
                    slices.slices = planDownloadSlices(size, partSize, "sid", "task");
                    setDownloadAddresses(slices.slices, kit.cloud.downloadAddress("file"), {});
                    failed += DownloaderManager(path, slices, nullptr).start() != 0;
                    failed += readFile(path) != content;
                }
            });
        for (std::thread& worker : workers) worker.join();
    };
    transfer(files / 10);
    const int handles = openHandles(), threads = threadCount();
    transfer(files);
    EXPECT_EQ(0, failed);
    // One handle lost in each pass would add about 1000, far more than the 30 allowed here for
    // fluctuation.
    EXPECT_LE(openHandles(), handles + 30);
    EXPECT_LE(threadCount(), threads + 10);
}

}  // namespace
