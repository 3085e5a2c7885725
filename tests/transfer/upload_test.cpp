#include <gtest/gtest.h>

#include <QThread>

#include "cloud/src/transfer/uploadplaces.h"
#include "exchanges.h"
#include "slicedruns.h"
#include "transfer/fileuploadtask.h"

namespace {
class UploadOver : public testing::TestWithParam<Cloud::Scheme> {
protected:
    TransferKit kit;
};

TEST_P(UploadOver, SendsTheFileInPartsAndAsAWhole) {
    const QByteArray local = noise(3_MiB + 12345);
    writeFile(kit.path("a"), local);

    const Cloud::Upload parts = kit.cloud.newUpload(local.size(), 1_MiB, GetParam());
    for (int i = 0; i < parts.addresses.size(); ++i) {
        const qint64 start = i * 1_MiB, end = qMin<qint64>(start + 1_MiB, local.size()) - 1;
        FileUploader uploader(parts.addresses[i], kit.path("a"), start, end, nullptr);
        const Outcome outcome = upload(uploader);
        EXPECT_EQ(0, outcome.code);
        EXPECT_EQ(end - start + 1, outcome.progress);
    }
    ASSERT_TRUE(kit.cloud.finishUpload(parts.id, "parts.bin"));
    EXPECT_EQ(local, kit.cloud.read("parts.bin"));

    const Cloud::Upload whole = kit.cloud.newUpload(local.size(), 0, GetParam());
    FileUploader uploader(whole.addresses[0], kit.path("a"), local.size(), nullptr);
    EXPECT_EQ(0, upload(uploader).code);
    ASSERT_TRUE(kit.cloud.finishUpload(whole.id, "whole.bin"));
    EXPECT_EQ(local, kit.cloud.read("whole.bin"));
}

INSTANTIATE_TEST_SUITE_P(Schemes, UploadOver, testing::Values(Cloud::Http, Cloud::Https));

TEST(Upload, PostsWithTheHeadersItIsGivenAndAgainAfterACut) {
    TransferKit kit;
    const QByteArray local = noise(300000);
    writeFile(kit.path("a"), local);
    const Cloud::Upload task = kit.cloud.newUpload(local.size());
    kit.cloud.cutAfter(100000);
    FileUploader uploader(task.address, kit.path("a"), 0, local.size() - 1, nullptr);
    const QMap<QString, QString> headers{{"Authorization", kit.cloud.authorisation()},
                                         {"Range", QString("bytes=0-%1").arg(local.size() - 1)},
                                         {"contentSize", QString::number(local.size())},
                                         {"uploadtaskID", task.id},
                                         {"Content-Length", "7"},  // ignored: the uploader sets the body's real length
                                         {"Accept-Encoding", "*"},
                                         {"Empty", ""}};
    EXPECT_EQ(0, upload(uploader, [&] { uploader.startUpload(FileUploader::POST, headers); }).code);
    ASSERT_TRUE(kit.cloud.finishUpload(task.id, "a.bin"));
    EXPECT_EQ(local, kit.cloud.read("a.bin"));
    EXPECT_FALSE(kit.cloud.seen().last().headers.contains("empty"));
    EXPECT_EQ("identity",
              kit.cloud.seen().last().headers["accept-encoding"]);  // the uploader can't read compressed answers
}

TEST(Upload, LeavesTheCdnAtItsFirstFailure) {
    TransferKit kit;
    const QByteArray local = noise(200000);
    writeFile(kit.path("a"), local);
    for (const bool isCdnDown : {false, true}) {
        const Cloud::Upload task = kit.cloud.newUpload(local.size());
        const QString cdn = isCdnDown ? QString("http://127.0.0.1:1/x?a=b") : task.cdnAddresses[0];
        kit.cloud.forgetRequests();
        FileUploader uploader(task.addresses[0], cdn, kit.path("a"), 0, local.size() - 1, nullptr);
        EXPECT_EQ(0, upload(uploader).code);
        EXPECT_EQ(1, kit.cloud.requests());
        EXPECT_TRUE(kit.cloud.finishUpload(task.id, "a.bin"));
    }
}

TEST(Upload, ShowsHowMuchOfALargePartHasBeenSent) {
    constexpr qint64 size = 64_MiB;  // more than the connection's buffers hold
    TransferKit kit;
    SliceTiming::set({5, 20, 1, 1});
    Checkpoints checkpoints;
    writeFile(kit.path("a"), {});
    ASSERT_TRUE(QFile::resize(kit.path("a"), size));
    const Cloud::Upload task = kit.cloud.newUpload(size);
    kit.cloud.stallAfter(1_MiB);  // so that the upload is still running when it is stopped
    std::atomic<qint64> sent{0};
    const SlicedUpload upload{kit.path("a"),
                              size,
                              [&] { return task.addresses; },
                              nullptr,
                              [&] { return sent > 0; },
                              [&](qint64 doneBytes) { sent = qMax<qint64>(sent, doneBytes); }};
    EXPECT_EQ(TransferResult::StopRequested, upload.run(checkpoints));
    EXPECT_GT(sent, 0);
    EXPECT_LT(sent, size);
}

// Another upload, which has to be sent first. For some seconds, uploads of the same size wait for it.
class OtherUpload {
public:
    OtherUpload() {
        take(this);
        const int next = 0;
        for (qint64 left = 1_MiB; take(&next); QThread::msleep(50)) {  // at first, all may send
            places.leave(&next);
            places.keep(this, --left);
        }
        places.leave(&next);
    }
    ~OtherUpload() { places.leave(this); }

private:
    bool take(const void* upload) { return places.take(upload, QString::number(quintptr(upload)), 0, 1_MiB); }
    UploadPlaces& places = UploadPlaces::ofProcess();
};

TEST(Upload, WaitsForItsTurn) {
    TransferKit kit;
    const QByteArray local = noise(1_MiB);
    writeFile(kit.path("a"), local);
    const Cloud::Upload task = kit.cloud.newUpload(local.size());
    for (const bool isStopped : {true, false}) {
        auto other = std::make_unique<OtherUpload>();
        kit.cloud.forgetRequests();
        bool mustStop = false;
        FileUploader uploader(task.addresses[0], kit.path("a"), local.size(), [&] { return mustStop; });
        int reports = 0;
        QObject::connect(&uploader, &FileUploader::bytesWritten, &uploader, [&](qint64 bytes) {
            if (!other) return;
            EXPECT_EQ(bytes, 0);
            EXPECT_EQ(kit.cloud.requests(), 0);
            if (++reports < 3) return;
            if (isStopped)
                mustStop = true;
            else
                other.reset();
        });
        EXPECT_EQ(upload(uploader).code, isStopped ? TransferResult::StopRequested : 0);
    }
    ASSERT_TRUE(kit.cloud.finishUpload(task.id, "a"));
    EXPECT_EQ(kit.cloud.read("a"), local);
}

// The address expires while the upload waits. If another upload began before it has a new one, that would expire, too.
TEST(Upload, KeepsItsPlaceUntilItHasANewAddress) {
    TransferKit kit;
    writeFile(kit.path("a"), noise(1_MiB));
    const Cloud::Upload task = kit.cloud.newUpload(1_MiB);
    auto other = std::make_unique<OtherUpload>();
    kit.cloud.expireAddresses();
    FileUploader late(task.addresses[0], kit.path("a"), 1_MiB, [] { return false; });
    QObject::connect(&late, &FileUploader::bytesWritten, &late, [&] { other.reset(); });
    EXPECT_EQ(upload(late).code, TransferResult::UrlExpired);
    const int next = 0;
    EXPECT_FALSE(UploadPlaces::ofProcess().take(&next, "next", 0, 1_MiB));
    FileUploader again(kit.cloud.addressesOf(task.id).addresses[0], kit.path("a"), 1_MiB, [] { return false; });
    EXPECT_EQ(upload(again).code, 0);
    UploadPlaces::ofProcess().leave(&next);
}

// A part that sends nothing for some time is given up, but not while it waits for its turn.
TEST(Upload, WaitsLongerThanAPartMayBeSilent) {
    TransferKit kit;
    writeFile(kit.path("a"), noise(1_MiB));
    SocketExchange::setTiming({500, 1});  // gives up after 2 seconds
    const OtherUpload other;
    SliceUploadInfo part;
    part.uploadUrl = kit.cloud.newUpload(1_MiB).addresses[0];
    part.partSize = 1_MiB;
    part.rangeEnd = part.partSize - 1;
    QMutex mutex;
    QElapsedTimer timer;
    timer.start();
    const auto stopTest = [&] { return timer.hasExpired(2500); };
    int code = 0;
    FileUploadTask(kit.path("a"), part, &mutex, true, stopTest, [&](int, int result) { code = result; }).run();
    EXPECT_EQ(code, TransferResult::StopRequested);
}
}  // namespace
