// What UploaderManager and DownloaderManager do when slices end or fail. A script takes the network's place.
#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QTemporaryDir>
#include <future>
#include <thread>

#include "checkpoints.h"
#include "failingdisk.h"
#include "platform/disks.h"
#include "transfer/downloadermanager.h"
#include "transfer/sliceplan.h"
#include "transfer/uploadermanager.h"

namespace {
constexpr int partSize = 100;

// `codes` has the results of the first attempts at each part. Later attempts succeed.
struct Script {
    // The key is the partIndex, which begins at 1. A part that is missing here succeeds at once.
    std::map<int, std::vector<int>> codes;
    std::map<int, int> attempts;
    std::mutex mutex;
    std::atomic<int> running{0}, most{0};
    // Runs in the thread of the job, ahead of each attempt. A test can let it wait, to hold a part
    // back, or throw.
    std::function<void(int part)> before = [](int) {};

    // With {6, 28}, the first attempt gets 6, the second 28 and the third 0. Jobs run side by
    // side, so the counters need the mutex.
    int next(int part) {
        std::lock_guard lock(mutex);
        const int attempt = attempts[part]++;
        const auto& planned = codes[part];
        return attempt < int(planned.size()) ? planned[size_t(attempt)] : 0;
    }
    SliceOutcome play(int part, qint64 size) {
        most = std::max<int>(most, ++running);
        // Called without the mutex. A part that waits here must not keep the others from asking
        // for their codes.
        before(part);
        const int code = next(part);
        --running;
        // A success reports all bytes of the slice and a failure none. The -1 says that the size
        // of the remote file wasn't told.
        return {code, code == 0 ? size : 0, size, -1};
    }
};

struct Upload : UploaderManager {
    Upload(const QString& path, SliceUploadQueue& queue, Script& script, std::function<bool()> stop = {})
        : UploaderManager(path, queue, std::move(stop), true), script(script) {}
    // The job shares ownership of `running`, so the slice stays alive until the attempt has ended.
    // The stop test is ignored: an attempt that has begun plays its script to the end.
    Job makeJob(const std::shared_ptr<Running>& running, StopTest) override {
        return [this, running] { return script.play(running->slice.partIndex, running->slice.partSize); };
    }
    Script& script;
};

// Instead of receiving bytes, each attempt writes made-up ones into the file.
struct Download : DownloaderManager {
    Download(const QString& path, SliceDownloadQueue& queue, Script& script, std::function<bool()> stop = {})
        : DownloaderManager(path, queue, std::move(stop)), script(script) {}
    Job makeJob(const std::shared_ptr<Running>& running, StopTest) override {
        return [this, running] {
            SliceDownloadInfo& slice = running->slice;
            // `end` is one past the last byte, while rangeEnd is the last byte itself. If the
            // remote file has 450 bytes, the slice from 400 to 499 ends at 450 and brings 50
            // bytes.
            const qint64 end = remoteSize < 0 ? slice.rangeEnd + 1 : qMin(slice.rangeEnd + 1, remoteSize);
            SliceOutcome outcome = script.play(slice.partIndex, end - slice.rangeBegin);
            outcome.remoteSize = remoteSize;
            // A failed attempt adds `gain` bytes to those the slice had before, but no more than
            // fit into it. With a gain of 10, the failures leave 10, 20, 30 bytes and so on.
            if (outcome.code != 0) outcome.doneBytes = qMin(slice.writeBytes + gain, slice.partSize);
            // Writes all bytes of the slice again from its beginning, as a letter that differs
            // from part to part. Opening for reading and writing doesn't cut the file, so the
            // bytes of the other slices stay.
            QFile file(filePath());
            if (file.open(QIODevice::ReadWrite) && file.seek(slice.rangeBegin))
                file.write(QByteArray(int(outcome.doneBytes), char('a' + slice.partIndex)));
            // The slice is shared with the manager, which may look at the progress from its own
            // thread.
            QMutexLocker lock(&running->mutex);
            slice.writeBytes = outcome.doneBytes;
            return outcome;
        };
    }
    Script& script;
    qint64 remoteSize = -1;
    qint64 gain = 10;  // how many bytes a failed attempt has received
};

struct Coordinators : testing::Test {
    void SetUp() override {
        SliceTiming::set({5, 20, 1, 1});
        // Fixes the kind of the disk, so that the tests don't depend on the computer they run on.
        assumeDiskKind(folder.path(), DiskKind::SolidState);
        path = folder.filePath("file");
        QFile file(path);
        // The file has 1000 bytes, which is enough for the ten parts of the largest test.
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.resize(10 * partSize));
    }
    // The parts count from 1 but the list from 0, so queue.slices[0] is part 1. Without addresses,
    // the manager has to ask for them by its callback.
    void fill(SliceUploadQueue& queue, int parts, bool withAddresses = true) {
        for (int part = 1; part <= parts; ++part) {
            SliceUploadInfo info;
            info.lsid = "task";
            info.partIndex = part;
            info.partSize = partSize;
            if (withAddresses) info.uploadUrl = "address";
            queue.slices.append(info);
        }
        // The rows must exist before the upload starts, because a flush passes over slices that
        // have none.
        checkpoints.add(queue.slices);
    }
    Checkpoints checkpoints;
    QTemporaryDir folder;
    QString path;
};

// A stop has deleted the partial file. If the download made a new one, nobody would delete that.
TEST_F(Coordinators, aPartialFileThatIsGoneStaysAway) {
    QFile device;
    SliceDownloadQueue queue(device);
    queue.slices = planDownloadSlices(10 * partSize, partSize, "sid", "task");
    ASSERT_TRUE(QFile::remove(path));
    // The stop test says yes from the beginning, and the file is already gone. The result must be
    // an error, and opening the file must not create it anew.
    EXPECT_NE(DownloaderManager(path, queue, [] { return true; }).start(), 0);
    EXPECT_FALSE(QFile::exists(path));
}

TEST_F(Coordinators, uploadEndsWithTheRightCode) {
    using Codes = std::map<int, std::vector<int>>;
    // `renewals` counts the requests for new addresses after a 521. Two parts that expire together
    // need only one. If the new addresses expire as well, the third renewal is the last, and the
    // other four parts are still sent. A stop has -1 for `finished`, because it depends on the
    // timing how many parts are through by then.
    const struct {
        const char* what;
        Codes codes;
        int result, finished, renewals;
    } cases[] = {
        {"everything works", {}, 0, 5, 0},
        {"a refused part doesn't keep the others", {{2, {500}}}, 500, 4, 0},
        {"the network is gone",
         {{1, {6, 6, 6}}, {2, {6, 6, 6}}, {3, {6, 6, 6}}, {4, {6, 6, 6}}, {5, {6, 6, 6}}},
         6,
         0,
         0},
        {"an address expires", {{1, {521}}, {4, {521}}}, 0, 5, 1},
        {"new addresses give a refused part another chance", {{1, {521}}, {2, {404}}}, 0, 5, 1},
        {"every address has expired already", {{3, std::vector<int>(20, 521)}}, 521, 4, 3},
        {"the user stops", {{2, {506}}}, 506, -1, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        Script script;
        script.codes = test.codes;
        SliceUploadQueue queue;
        fill(queue, 5);
        Upload upload(path, queue, script);
        int renewals = 0;
        upload.setFetchUrlCallback([&](bool force) {
            // Only forced calls are renewals, so an ordinary request for addresses adds 0.
            renewals += force;
            return 0;
        });
        qint64 lasting = 0;
        upload.setCheckpointCallback([&](qint64 bytes) { lasting = bytes; });
        EXPECT_EQ(test.result, upload.start());
        int finished = 0;
        for (const SliceUploadInfo& part : queue.slices) finished += part.state == SliceFinished;
        if (test.finished >= 0) {
            EXPECT_EQ(test.finished, finished);
        }
        // The last report may count only whole parts. If one of five was refused, that is 4 * 100
        // = 400 bytes.
        EXPECT_EQ(finished * partSize, lasting);
        // The stored rows must agree with the queue. Otherwise the next run would skip a part that
        // is missing or send one twice.
        int stored = 0;
        for (const auto& row : checkpoints.uploadRows("task")) stored += row.first == SliceFinished;
        EXPECT_EQ(finished, stored);
        EXPECT_EQ(test.renewals, renewals);
    }
}

// Each part gets its address when the part before it has finished, and then fails twice. The upload must still succeed:
// only three network failures in a row end it.
TEST_F(Coordinators, addressesAreFetchedAsPartsNeedThem) {
    constexpr int parts = 4;
    Script script;
    SliceUploadQueue queue;
    fill(queue, parts, false);
    // This makes 8 network failures in all, but after two of them the part succeeds, and the count
    // in a row begins anew.
    for (int part = 1; part <= parts; ++part) script.codes[part] = {6, 28};
    Upload upload(path, queue, script);
    int given = 0;
    upload.setFetchUrlCallback([&](bool force) {
        EXPECT_FALSE(force);
        // The jobs may change the states meanwhile, so the callback locks the queue itself. This
        // works only because start() doesn't hold the mutex during the call.
        QMutexLocker lock(&queue.mutex);
        if (given == 0 || queue.slices[given - 1].state == SliceFinished) queue.slices[given++].uploadUrl = "address";
        return 0;
    });
    EXPECT_EQ(0, upload.start());
    EXPECT_EQ(parts, given);
    // Two planned failures and the success make three attempts.
    EXPECT_EQ(3, script.attempts[parts]);
}

TEST_F(Coordinators, uploadWithoutAddressesEnds) {
    for (const int code : {0, 9149}) {
        Script script;
        SliceUploadQueue queue;
        fill(queue, 2, false);
        Upload upload(path, queue, script);
        upload.setFetchUrlCallback([&](bool) { return code; });
        // A callback that reports success but brings no address must not be asked forever. The
        // upload then ends with 1, while an error of the callback is returned as it is.
        EXPECT_EQ(code == 0 ? 1 : code, upload.start());
    }
}

// start() learns in its event loop that a slice has ended. If a callback runs an event loop of its own, this news may
// arrive there. start() must not miss it.
TEST_F(Coordinators, noOutcomeIsLostInACallbacksOwnLoop) {
    Script script;
    script.codes = {{1, {500}}, {2, {500}}};
    std::promise<void> isWaiting;
    // Holds part 2 back until the callback is in its second call, so that its outcome arrives just
    // in the callback's own loop. The shared future lets the function be copied.
    script.before = [&, waiting = isWaiting.get_future().share()](int part) {
        if (part == 2) waiting.wait();
    };
    SliceUploadQueue queue;
    fill(queue, 3);
    // As long as a part has no address, start() goes on calling the callback.
    queue.slices.last().uploadUrl.clear();
    Upload upload(path, queue, script);
    upload.setFetchUrlCallback([&, calls = 0](bool) mutable {
        if (++calls == 1) return 0;
        isWaiting.set_value();
        QElapsedTimer time;
        // These 50 ms take in the news that part 2 has ended. If start() relied on receiving it in
        // its own loop, it would wait for part 2 without end.
        for (time.start(); time.elapsed() < 50;) QCoreApplication::processEvents();
        return 9149;
    });
    EXPECT_EQ(9149, upload.start());
}

// After three network failures in a row no part is started any more. But the parts that are being sent may need minutes
// to their end, and the user still has to see their progress.
TEST_F(Coordinators, progressIsShownWhileTheLastPartsAreSent) {
    Script script;
    script.codes = {{2, {6, 6, 6}}};
    std::promise<void> isShown;
    // Part 1 is held until the progress was shown after the third failure of part 2. If that
    // doesn't happen, the limit of 20 seconds makes the test fail instead of hanging.
    script.before = [&, shown = isShown.get_future().share()](int part) {
        if (part != 1) return;
        EXPECT_EQ(std::future_status::ready, shown.wait_for(std::chrono::seconds(20)));
    };
    SliceUploadQueue queue;
    fill(queue, 2);
    Upload upload(path, queue, script);
    upload.setSpeedCallback([&, isFirst = true]() mutable {
        // A promise can be fulfilled only once, and a second set_value() would throw. Hence the
        // exchange, as the callback may come again with the same error count.
        if (queue.slices[1].errorCount == 3 && std::exchange(isFirst, false)) isShown.set_value();
    });
    // The error of part 2 decides the result, although part 1 was still sent to its end.
    EXPECT_EQ(6, upload.start());
    EXPECT_EQ(SliceFinished, queue.slices[0].state);
}

TEST_F(Coordinators, aPartThatThrowsHasFailed) {
    Script script;
    // The exception leaves the job in its own thread. It must become the result of this part
    // alone, and part 3 still has to finish.
    script.before = [](int part) {
        if (part == 2) throw std::bad_alloc();
    };
    SliceUploadQueue queue;
    fill(queue, 3);
    EXPECT_EQ(TransferResult::Failed, Upload(path, queue, script).start());
    EXPECT_EQ(SliceFinished, queue.slices[2].state);
}

// A part counts as finished only if the file is unchanged, whatever the service says.
TEST_F(Coordinators, uploadNoticesAChangedFile) {
    enum What { Written, Replaced, Deleted };
    for (const What what : {Written, Replaced, Deleted}) {
        Script script;
        SliceUploadQueue queue;
        fill(queue, 3);
        Upload upload(path, queue, script);
        // The stamp is taken before the file changes, as at the beginning of an upload.
        upload.setFileStamp(fileStamp(path));
        QFile file(path);
        if (what == Written) {
            // One byte is overwritten, and the replacement below has the old length too. The size
            // is 1000 in both cases, so it can't give the change away.
            ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.write("x", 1) == 1);
            file.close();
        } else {
            ASSERT_TRUE(file.remove());
            if (what == Replaced) {
                ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.resize(10 * partSize));
            }
        }
        // A missing file has a code of its own, 511, while both kinds of change give 509.
        EXPECT_EQ(what == Deleted ? 511 : 509, upload.start());
        for (const SliceUploadInfo& part : queue.slices) EXPECT_NE(SliceFinished, part.state);
    }
}

// If all parts were confirmed earlier, no slice reads the file. A change must still be noticed.
TEST_F(Coordinators, uploadOfAChangedFileIsntDoneByItsOldParts) {
    Script script;
    SliceUploadQueue queue;
    fill(queue, 3);
    for (SliceUploadInfo& part : queue.slices) {
        part.state = SliceFinished;
        part.sendBytes = part.partSize;
    }
    const FileStamp stamp = fileStamp(path);
    // The first round finds the file as stamped and succeeds. At its end the file is cut to 7
    // bytes, so the second round, with the same stamp and the same finished parts, must fail.
    for (const int expected : {0, 509}) {
        Upload upload(path, queue, script);
        upload.setFileStamp(stamp);
        EXPECT_EQ(expected, upload.start());
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.resize(7));
    }
}

// The callback that fetches addresses calls stop(), but returns 0 for a success. start() must still return an error,
// even after stop(0).
TEST_F(Coordinators, aRunThatWasStoppedHasNotSucceeded) {
    for (const int code : {506, 0}) {
        for (const bool whileRenewing : {true, false}) {
            Script script;
            // The expired address of part 2 leads to the call with isRenewal. The ordinary call
            // needs a part without an address, which the other case makes of the last one.
            script.codes = {{2, {521}}};
            SliceUploadQueue queue;
            fill(queue, 3);
            if (!whileRenewing) queue.slices.last().uploadUrl.clear();
            Upload upload(path, queue, script);
            upload.setFetchUrlCallback([&](bool isRenewal) {
                if (isRenewal == whileRenewing) upload.stop(code);
                return 0;
            });
            // After stop(0) there is no code to pass on, so the result is 1. Returning 0 would
            // report a stopped upload as complete.
            EXPECT_EQ(code == 0 ? 1 : code, upload.start());
        }
    }
}

// The upload may be stopped at any moment. When start() returns, no slice may run any more, and all finished parts must
// be stored.
TEST_F(Coordinators, stopAtAnyMoment) {
    constexpr int parts = 10;
    for (int round = 0; round < 300; ++round) {
        Script script;
        SliceUploadQueue queue;
        fill(queue, parts);
        std::atomic<bool> stop{false};
        Upload upload(path, queue, script, [&] { return stop.load(); });
        std::thread user([&, round] {
            // The stop comes from 0 to 299 microseconds after the thread starts, so that it meets
            // different moments of the run. Odd rounds call stop() from the other thread, and even
            // ones let the stop test say yes.
            std::this_thread::sleep_for(std::chrono::microseconds(round));
            if (round % 2)
                upload.stop(506);
            else
                stop = true;
        });
        const int result = upload.start();
        // Checked right after start() and before the join, because the promise is about the moment
        // when start() returns.
        EXPECT_EQ(0, script.running);
        user.join();
        int finished = 0;
        const auto rows = checkpoints.uploadRows("task");
        for (const SliceUploadInfo& part : queue.slices) {
            finished += part.state == SliceFinished;
            EXPECT_EQ(part.state, rows[part.partIndex].first);
        }
        // The stop may also come too late. Then 0 is right, but only if all ten parts are
        // finished.
        EXPECT_TRUE(result == 506 || (result == 0 && finished == parts)) << result << ", finished = " << finished;
    }
}

struct Downloads : Coordinators {
    void fill(SliceDownloadQueue& queue) {
        queue.slices = planDownloadSlices(5 * partSize, partSize, "sid", "task");
        // The cases of a test share the lsid, so the rows of the previous case must go first. The
        // file gets its 500 bytes back for the same reason, as a case may have shortened it.
        checkpoints.removeDownload("task");
        checkpoints.add(queue.slices);
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.resize(5 * partSize));
    }
    QFile device;
};

TEST_F(Downloads, endWithTheRightCode) {
    // Unlike an upload, a download doesn't try a slice again after a network failure: two slices
    // with a single 6 leave 3 finished. Renewals of the address go on as long as they bring bytes,
    // so 8 of them are fine with a gain of 10. With a gain of 0 the third is the last.
    const struct {
        const char* what;
        std::map<int, std::vector<int>> codes;
        int result, finished, renewals;
        qint64 gain = 10;
    } cases[] = {
        {"everything works", {}, 0, 5, 0},
        {"a refused slice doesn't keep the others", {{2, {500}}}, 500, 4, 0},
        {"two slices that the network failed", {{1, {6}}, {3, {6}}}, 6, 3, 0},
        {"the network is gone", {{1, {6}}, {2, {6}}, {3, {6}}, {4, {6}}, {5, {6}}}, 6, 0, 0},
        {"the disk is full", {{1, {9513}}, {2, {9513}}, {3, {9513}}, {4, {9513}}, {5, {9513}}}, 9513, 0, 0},
        {"an address expires", {{1, {521}}, {4, {521}}}, 0, 5, 1},
        {"each renewal gains a few bytes", {{3, std::vector<int>(8, 521)}}, 0, 5, 8},
        {"no renewal gains any", {{3, std::vector<int>(30, 521)}}, 521, 4, 3, 0},
        {"the user stops", {{1, {506}}, {2, {506}}, {3, {506}}, {4, {506}}, {5, {506}}}, 506, 0, 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        Script script;
        script.codes = test.codes;
        SliceDownloadQueue queue(device);
        fill(queue);
        Download download(path, queue, script);
        download.gain = test.gain;
        int renewals = 0;
        download.setRefreshUrlCallback([&](QString& url, QString&) {
            ++renewals;
            url = "new address";
            return 0;
        });
        qint64 lasting = 0;
        download.setCheckpointCallback([&](qint64 bytes) { lasting = bytes; });
        EXPECT_EQ(test.result, download.start());
        EXPECT_EQ(test.renewals, renewals);
        // Here the bytes of unfinished slices count too, because a later run can resume them. If
        // one of five slices was refused after 10 bytes, that makes 4 * 100 + 10 = 410.
        EXPECT_EQ(sumSliceBytes(queue.slices), lasting);
        int finished = 0;
        const auto rows = checkpoints.downloadRows("task");
        for (const SliceDownloadInfo& slice : queue.slices) {
            finished += slice.state == SliceFinished;
            EXPECT_EQ(slice.writeBytes, rows[slice.partIndex].second);
        }
        EXPECT_EQ(test.finished, finished);
    }
}

// The file at the service may be replaced during the download. The local file must not mix bytes of both versions.
TEST_F(Downloads, bytesOfTwoVersionsNeverMakeAFile) {
    // The plan is for 500 bytes. A file of 501 can't be the planned one and is refused with 606.
    // One of 450 is accepted and the local file shortened, but only if all bytes come from this
    // run, as older ones may belong to the other version.
    const struct {
        const char* what;
        qint64 remoteSize;
        bool hasOlderBytes;
        int result;
        qint64 length;
    } cases[] = {
        {"as planned", 500, true, 0, 500},
        {"longer", 501, false, 606, 500},
        {"shorter, and all of it new", 450, false, 0, 450},
        {"shorter than what an earlier run began", 450, true, 606, 500},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        Script script;
        SliceDownloadQueue queue(device);
        fill(queue);
        // Part 2 seems to have 10 bytes from an earlier run.
        if (test.hasOlderBytes) queue.slices[1].writeBytes = 10;
        Download download(path, queue, script);
        download.remoteSize = test.remoteSize;
        EXPECT_EQ(test.result, download.start());
        EXPECT_EQ(test.length, QFileInfo(path).size());
        if (test.result != 0) {
            EXPECT_EQ(0, sumSliceBytes(queue.slices)) << "nothing to resume from";
        }
    }
}

TEST_F(Downloads, aFileThatIsGoneIsNotFinished) {
    for (const bool isReplaced : {false, true}) {
        Script script;
        SliceDownloadQueue queue(device);
        fill(queue);
        // The expired address makes the manager call the callback during the run, which is where
        // the file disappears.
        script.codes[5] = {521};
        Download download(path, queue, script);
        download.setRefreshUrlCallback([&](QString& url, QString&) {
            url = "new address";
            QFile::remove(path);
            QFile other(path);
            if (isReplaced) {
                // The new file has the same path and the same 500 bytes of length, yet it holds
                // nothing of what was received. Neither path nor size may be enough for the
                // manager.
                EXPECT_TRUE(other.open(QIODevice::WriteOnly) && other.resize(5 * partSize));
            }
            return 0;
        });
        EXPECT_EQ(TransferResult::Failed, download.start());
        // The received bytes went with the old file. If their counts stayed, the next run would
        // leave holes in the new one.
        EXPECT_EQ(0, sumSliceBytes(queue.slices));
        for (const auto& row : checkpoints.downloadRows("task")) EXPECT_EQ(0, row.second);
    }
}

TEST_F(Downloads, whatTheDiskHasLostDoesntCount) {
    Script script;
    SliceDownloadQueue queue(device);
    fill(queue);
    // One sync to the disk fails. Nobody can tell then which bytes have arrived there, so all
    // counts go back to 0, in the queue and in the stored rows.
    failingSyncs = 1;
    EXPECT_EQ(TransferResult::DiskWriteFailed, Download(path, queue, script).start());
    EXPECT_EQ(0, sumSliceBytes(queue.slices));
    for (const auto& row : checkpoints.downloadRows("task")) EXPECT_EQ(0, row.second);
    // The same queue then runs again without a failure and fetches everything from the beginning.
    EXPECT_EQ(0, Download(path, queue, script).start());
}

}  // namespace
