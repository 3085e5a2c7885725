/*
 * Uploads local files to the kit's cloud and compares what the cloud then holds with the local
 * bytes. Most tests take one path: write a file, ask the cloud for a task, arrange a disturbance,
 * run an uploader on the task's address and look at its outcome. The disturbance has to be
 * arranged before the uploader runs. Tests about turns fill the process-wide SendTurns with
 * made-up uploads, which have to leave again before a real one can begin.
 */
#include <gtest/gtest.h>

#include <QThread>

#include "base/steadyms.h"
#include "cloud/src/transfer/connection.h"
#include "cloud/src/transfer/sendturns.h"
#include "exchanges.h"
#include "slicedruns.h"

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
        // Both ends are inclusive. Of 3,158,073 bytes, part 3 goes from 3,145,728 to 3,158,072,
        // since qMin stops it at the end of the file. That makes 12,345 bytes, and the progress
        // must say the same.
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
    // The cloud's record has names in lower case, as the next check shows. Asking for "Empty"
    // would find nothing, whatever was sent.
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
        // A dead CDN address never reaches the cloud, so the one request counted is then that to
        // the normal address.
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
    // The cloud takes about 1 MiB and then stalls. If bytes counted as sent once they were read
    // from the file, they could add up to all 64 MiB.
    EXPECT_LT(sent, size);
}

// Other uploads, which fill the line and have to be sent first.
class OtherUploads {
public:
    OtherUploads() {
        // The time runs ahead, so that nothing is decided anew during the test.
        const qint64 now = steadyMs();
        bool areAllSending = true;
        // Each round asks for both ids at a made-up time, 250 ms after the last, with 250 bytes
        // less to send. There are at least 240 rounds, up to now + 59,750, and they go on until
        // the second id, asked last, is told to wait.
        for (qint64 ms = 0; areAllSending || ms < 60'000; ms += 250)
            for (const char& id : m_ids) areAllSending = m_turns.maySend(&id, 1, 1, 1_GiB - ms, 10, now + ms);
    }
    ~OtherUploads() {
        for (const char& id : m_ids) m_turns.leave(&id);
    }

private:
    const char m_ids[2] = {};
    SendTurns& m_turns = SendTurns::ofProcess();
};

TEST(Upload, StaysAliveUntilItIsItsTurn) {
    TransferKit kit;
    const QByteArray local = noise(2_MiB);
    writeFile(kit.path("a"), local);
    SocketExchange::setTiming({500, 1});  // gives up after half a second of silence
    const Cloud::Upload task = kit.cloud.newUpload(local.size());
    kit.cloud.fail(504, {{}, "PUT", 1, 4});  // as gateways do that end long requests
    std::atomic<bool> isItsTurn{false}, hasBegunInTurn{false};
    // Each PUT overwrites the flag, so in the end it tells about the last one, which brought the
    // bytes.
    kit.cloud.before({{}, "PUT", 1, Requests::Always}, [&] { hasBegunInTurn = isItsTurn.load(); });
    // Both rounds use the same task. The stopped one comes first, as it leaves the task unfinished
    // for the other.
    for (const bool isStopped : {true, false}) {
        auto others = std::make_unique<OtherUploads>();
        isItsTurn = false;
        QElapsedTimer sinceCut;
        sinceCut.start();
        int cuts = 0;
        const auto hasWaited = [&] { return cuts == 3; };  // in its turn, an upload fails after three cuts
        FileUploader uploader(task.addresses[0], kit.path("a"), 0, local.size() - 1,
                              [&] { return isStopped && hasWaited(); });
        QObject::connect(&uploader, &FileUploader::bytesWritten, &uploader, [&](qint64 bytes) {
            if (!others) return;
            EXPECT_EQ(bytes, 0) << "a sign of life is no progress";
            // 600 ms exceed the 500 ms of silence after which the uploader gives up, so whoever
            // gets here was kept alive by signs of life. The cuts come after about 600, 1200 and
            // 1800 ms at the earliest, and the turn after 2400 ms.
            if (!sinceCut.hasExpired(600)) return;
            sinceCut.start();
            if (hasWaited()) {
                // Set before the others leave: the PUT that can then begin is noted on the cloud's
                // side, perhaps at once, and must find it true.
                isItsTurn = true;
                return others.reset();
            }
            kit.cloud.dropConnections();
            ++cuts;
        });
        EXPECT_EQ(upload(uploader).code, isStopped ? TransferResult::StopRequested : 0);
        EXPECT_TRUE(hasWaited());
    }
    EXPECT_TRUE(hasBegunInTurn) << "otherwise a gateway's time is nearly over when the bytes begin to flow";
    ASSERT_TRUE(kit.cloud.finishUpload(task.id, "a"));
    EXPECT_EQ(kit.cloud.read("a"), local);
}

TEST(Upload, KeepsNoBytesBackWhenItsTurnIsOver) {
    struct Watched : FileUploader {
        using FileUploader::FileUploader;
        bool isHolding() const { return isExchanging() && connection().unflushedBytes() > 0; }
    };
    TransferKit kit;
    SocketExchange::setTiming({});  // after its turn, an upload writes nothing for five seconds
    writeFile(kit.path("a"), noise(64_MiB));
    const Cloud::Upload task = kit.cloud.newUpload(64_MiB, 0, Cloud::Https);
    kit.cloud.slow(4_MiB);
    std::unique_ptr<OtherUploads> others;
    QElapsedTimer sinceTurn;
    bool isFlushed = false;
    // The stop function is asked again and again during the upload, so it also serves as a probe.
    // The first time that it finds bytes held back, it fills the line, which ends the upload's
    // turn.
    Watched uploader(task.addresses[0], kit.path("a"), 64_MiB, [&] {
        if (!others && uploader.isHolding()) {
            others = std::make_unique<OtherUploads>();
            sinceTurn.start();
        }
        isFlushed = others && sinceTurn.hasExpired(500) && !uploader.isHolding();
        // The limit of 4000 ms lies within the five seconds without writes, so the bytes must have
        // gone by themselves. With a longer one, the next write could push them out and hide a
        // failure.
        return isFlushed || (others && sinceTurn.hasExpired(4000));
    });
    EXPECT_EQ(upload(uploader).code, TransferResult::StopRequested);
    EXPECT_TRUE(isFlushed);
}

TEST(Upload, IsNoCutOfTheLineIfTheUserStopsIt) {
    TransferKit kit;
    writeFile(kit.path("a"), noise(1_MiB));
    const Cloud::Upload task = kit.cloud.newUpload(1_MiB);
    kit.cloud.stallAfter(0);
    const char others[2]{};
    SendTurns& turns = SendTurns::ofProcess();
    qint64 now = steadyMs();
    const auto mayAllSend = [&](qint64 ms) {  // far away, uploads only take turns after a cut
        bool mayAll = true;
        // maySend stands left of && so that both ids are still asked after a refusal. 100 seconds
        // are 400 steps, and a single no among their 800 answers makes the result false. As now is
        // captured by reference, the next call goes on where this one ends.
        for (const qint64 end = now + ms; now < end; now += 250)
            for (const char& id : others)
                mayAll = turns.maySend(&id, 1, 1, 1000 * 1_GiB - 100 * now, 300, now) && mayAll;
        return mayAll;
    };
    while (!mayAllSend(100'000)) continue;  // until the cuts of earlier tests don't matter
    const QDeadlineTimer soon(500);
    FileUploader uploader(task.addresses[0], kit.path("a"), 1_MiB, [&] { return soon.hasExpired(); });
    EXPECT_EQ(upload(uploader).code, TransferResult::StopRequested);
    // If the stop had counted as a cut, the two would have to take turns, and some of these 160
    // answers would be no.
    EXPECT_TRUE(mayAllSend(20'000));
    for (const char& id : others) turns.leave(&id);
}

// A server that takes the file, but never confirms it, must not get it again and again.
TEST(Upload, IsGivenUpIfItIsCutAfterItsLastByteWhileOthersSend) {
    TransferKit kit;
    writeFile(kit.path("a"), noise(1_MiB));
    const Cloud::Upload task = kit.cloud.newUpload(1_MiB);
    std::atomic<int> cuts{0};
    kit.cloud.after({"/upload", "PUT", 1, Requests::Always}, [&] {
        // Lives only within the handler, so the line is full during the cut and free again for the
        // next attempt.
        const OtherUploads others;
        QThread::msleep(600);
        kit.cloud.dropConnections();
        ++cuts;
    });
    // A way out of an endless loop: after the sixth cut, the upload would end as StopRequested,
    // which fails the check instead of hanging the test.
    FileUploader uploader(task.addresses[0], kit.path("a"), 1_MiB, [&] { return cuts > 5; });
    EXPECT_EQ(upload(uploader).code, TransferResult::NetworkFailure);
}

TEST(Upload, TellsThatTheFileWasSavedWhileItWaited) {
    TransferKit kit;
    writeFile(kit.path("a"), noise(1_MiB));
    const Cloud::Upload task = kit.cloud.newUpload(1_MiB);
    auto others = std::make_unique<OtherUploads>();
    SocketExchange::setTiming({500, 1});
    FileUploader uploader(task.addresses[0], kit.path("a"), 1_MiB, nullptr);
    QObject::connect(&uploader, &FileUploader::bytesWritten, &uploader, [&] {
        // The file shrinks from 1,048,576 to 100,000 bytes before the others leave. In the other
        // order, the upload could begin with the old file. Later signals find no others and change
        // nothing.
        if (others) writeFile(kit.path("a"), noise(100'000));
        others.reset();
    });
    EXPECT_EQ(upload(uploader).code, TransferResult::LocalFileChanged);
}
}  // namespace
