// SliceDownloadThread and SliceUploadThread, which take slices from a queue by themselves. Only hosts use them.
#include <QBuffer>

#include "checkpoints.h"
#include "cloud/src/transfer/speedwatch.h"
#include "net/classic/cloudnet.h"
#include "net/pds/cloudpdsnet.h"
#include "tests/net/lyingtest.h"
#include "transfer/slicedownloadthread.h"
#include "transfer/sliceplan.h"
#include "transfer/sliceuploadthread.h"

namespace {
// A port of this machine where nothing is expected to listen, so that connections are refused
// without a long wait.
const QString nowhere = "http://127.0.0.1:1/";

// Three download slices of 10 bytes, the first of them already complete, and one upload part with
// the whole content. The workers get their queue by pointer and leave their results in it.
struct SliceWorkers : LyingTest {
    SliceWorkers() {
        logIn();
        file.setData(QByteArray("0123456789") + QByteArray(20, '-'));
        file.open(QIODevice::ReadWrite);
        downloads.slices = planDownloadSlices(30, 10, "sid", "task");
        downloads.slices[0].writeBytes = 10;
        SliceUploadInfo part;
        part.lsid = "task";
        part.partIndex = 1;
        part.partSize = content.size();
        // The end is included, so 30 bytes end at 29.
        part.rangeEnd = part.partSize - 1;
        uploads.slices.append(part);
    }
    void runUpload() {
        // run() is called directly instead of starting a thread. The worker has therefore ended
        // when the checks begin.
        SliceUploadThread(put("file", content), {}, QSharedPointer<CloudPDSNet>::create(Account), &uploads).run();
    }

    const QByteArray content = "0123456789abcdefghijABCDEFGHIJ";
    Checkpoints checkpoints;
    QBuffer file;
    SliceDownloadQueue downloads{file};
    SliceUploadQueue uploads;
};

TEST_F(SliceWorkers, bringWhatIsMissingFromTheAddressThatWorks) {
    server.sayBy(
        [this](const LyingServer::Request& request) {
            // "bytes=10-19" gives 10 and 19, and with the end included 10 bytes are sent.
            const auto range = request.headers["range"].mid(int(strlen("bytes="))).split('-');
            return content.mid(range[0].toInt(), range[1].toInt() - range[0].toInt() + 1);
        },
        206);
    const auto planned = downloads.slices;
    for (const bool isPds : {false, true}) {
        // The first pass leaves its slices finished. The second worker needs them as they were
        // planned, or it would find nothing to do.
        downloads.slices = planned;
        setDownloadAddresses(downloads.slices, server.address(), nowhere);
        // Rows and bytes of the first pass are wiped too, as they would fulfil the checks without
        // any work by the second worker.
        checkpoints.removeDownload("task");
        checkpoints.add(downloads.slices);
        file.buffer().replace(10, 20, QByteArray(20, '-'));
        server.requests = 0;
        if (isPds)
            SliceDownloadThreadPDS(QSharedPointer<CloudPDSNet>::create(Account), &downloads).run();
        else
            SliceDownloadThread(QSharedPointer<CloudNet>::create(Account), &downloads).run();
        EXPECT_EQ(file.buffer(), content);
        EXPECT_EQ(server.requests, 2) << "the first slice was there";
        EXPECT_TRUE(downloads.failureCodes.isEmpty());
        // The first slice is among these rows. It needed no request but has to be recorded as
        // finished as well.
        for (const auto& row : checkpoints.downloadRows("task")) EXPECT_EQ(row, qMakePair(int(SliceFinished), 10ll));
    }
}

TEST_F(SliceWorkers, endWhenEveryAddressIsDead) {
    setDownloadAddresses(downloads.slices, nowhere, nowhere);
    SliceDownloadThread(QSharedPointer<CloudNet>::create(Account), &downloads).run();
    // The queue hands out nothing after seven failures. All of them came from slice 1, so slice 2
    // is never claimed.
    EXPECT_EQ(downloads.failureCodes.size(), 7);
    EXPECT_EQ(downloads.slices[1].state, SliceFailed);
    EXPECT_EQ(downloads.slices[2].state, SliceWaiting);

    uploads.slices[0].uploadUrl = nowhere;
    runUpload();
    EXPECT_EQ(uploads.failureCodes.size(), 7);
    EXPECT_EQ(uploads.slices[0].state, SliceFailed);
}

TEST_F(SliceWorkers, sendAPartToTheCommonAddressAfterThreeFailures) {
    uploads.slices[0].uploadUrl = server.address();
    uploads.slices[0].cdnUploadUrl = nowhere;
    runUpload();
    const SliceUploadInfo& part = uploads.slices[0];
    EXPECT_EQ(part.state, SliceFinished);
    EXPECT_EQ(part.sendBytes, content.size());
    // The failures at the delivery network have their own counter and leave none in errorCount, so
    // they don't use up the tries at the common address.
    EXPECT_EQ(part.cdnFailCount, 3);
    EXPECT_FALSE(part.useCdn);
    EXPECT_EQ(part.errorCount, 0);
    EXPECT_EQ(server.last().body, content);
}

TEST_F(SliceWorkers, letGoWhenTheRunIsStopped) {
    server.sayBy(
        [this](const LyingServer::Request&) {
            // The stop arrives while the first request is being answered. The 404 alone would be a
            // reason to try again, so a single request shows that the stop was noticed.
            downloads.stopRequested = true;
            return QByteArray();
        },
        404);
    setDownloadAddresses(downloads.slices, server.address(), {});
    SliceDownloadThread(QSharedPointer<CloudNet>::create(Account), &downloads).run();
    EXPECT_EQ(server.requests, 1);
    EXPECT_EQ(downloads.slices[1].state, SliceFailed);
}

TEST(SpeedWatch, FindsWhatHasAllButStopped) {
    // Thirty equal speeds of 10000 set what is usual. Each call returns a new watch, so a case can
    // start from the same state with another patience.
    const auto settled = [](qint64 patienceMs) {
        SpeedWatch speeds(patienceMs);
        speeds.begin();
        for (int i = 0; i < 30; ++i) EXPECT_FALSE(speeds.isStalled(1, 100, 10000));
        return speeds;
    };
    // Without patience only the speed decides. A tenth of the usual 10000 counts as stalled, while
    // a fifth doesn't, even right after 900000. Had that spike raised the measure much, 2000 would
    // look like a standstill.
    SpeedWatch speeds = settled(0);
    EXPECT_TRUE(speeds.isStalled(50, 100, 1000));
    EXPECT_FALSE(speeds.isStalled(100, 100, 1000)) << "all has come";
    EXPECT_FALSE(speeds.isStalled(50, 100, 900000));
    EXPECT_FALSE(speeds.isStalled(50, 100, 2000)) << "a spike is no measure";
    EXPECT_FALSE(settled(60000).isStalled(50, 100, 1000)) << "too early";
}

}  // namespace
