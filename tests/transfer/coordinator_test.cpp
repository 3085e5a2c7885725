// The coordinators' own decisions, with slices that end as the test says.
#include <gtest/gtest.h>

#include <QTemporaryDir>
#include <thread>

#include "checkpoints.h"
#include "transfer/downloadermanager.h"
#include "transfer/sliceplan.h"
#include "transfer/uploadermanager.h"

namespace {
constexpr int partSize = 100;

// Gives each attempt at a part the next of its codes, and success when they are used up.
struct Script {
    std::map<int, std::vector<int>> codes;
    std::map<int, int> attempts;
    std::mutex mutex;
    std::atomic<int> running{0}, most{0};

    int next(int part) {
        std::lock_guard lock(mutex);
        const int attempt = attempts[part]++;
        const auto& planned = codes[part];
        return attempt < int(planned.size()) ? planned[size_t(attempt)] : 0;
    }
    SliceOutcome play(int part, qint64 size) {
        most = std::max<int>(most, ++running);
        const int code = next(part);
        --running;
        return {code, code == 0 ? size : 0, size, -1};
    }
};

struct Upload : UploaderManager {
    Upload(const QString& path, SliceUploadQueue& queue, Script& script, std::function<bool()> stop = {})
        : UploaderManager(path, queue, std::move(stop), true), script(script) {}
    Job makeJob(const SliceUploadInfo& part, StopTest, std::function<void(qint64)>) override {
        return [this, part] { return script.play(part.partIndex, part.partSize); };
    }
    Script& script;
};

struct Coordinators : testing::Test {
    void SetUp() override {
        SliceTiming::set({5, 20, 1});
        path = folder.filePath("file");
        QFile file(path);
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.resize(10 * partSize));
    }
    void fill(SliceUploadQueue& queue, int parts, bool withAddresses = true) {
        for (int part = 1; part <= parts; ++part) {
            SliceUploadInfo info;
            info.lsid = "task";
            info.partIndex = part;
            info.partSize = partSize;
            if (withAddresses) info.uploadUrl = "address";
            queue.slices.append(info);
        }
        checkpoints.add(queue.slices);
    }
    Checkpoints checkpoints;
    QTemporaryDir folder;
    QString path;
};

TEST_F(Coordinators, uploadEndsWithTheRightCode) {
    using Codes = std::map<int, std::vector<int>>;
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
        EXPECT_EQ(finished * partSize, lasting);
        int stored = 0;
        for (const auto& row : checkpoints.uploadRows("task")) stored += row.first == SliceFinished;
        EXPECT_EQ(finished, stored);
        EXPECT_EQ(test.renewals, renewals);
    }
}

// Each part has to be asked an address for, and fails twice. Failures stop an upload only when no part
// succeeds between them.
TEST_F(Coordinators, addressesAreFetchedAsPartsNeedThem) {
    constexpr int parts = 4;
    Script script;
    SliceUploadQueue queue;
    fill(queue, parts, false);
    for (int part = 1; part <= parts; ++part) script.codes[part] = {6, 28};
    Upload upload(path, queue, script);
    int given = 0;
    upload.setFetchUrlCallback([&](bool force) {
        EXPECT_FALSE(force);
        QMutexLocker lock(&queue.mutex);
        if (given == 0 || queue.slices[given - 1].state == SliceFinished)
            queue.slices[given++].uploadUrl = "address";
        return 0;
    });
    EXPECT_EQ(0, upload.start());
    EXPECT_EQ(parts, given);
    EXPECT_EQ(3, script.attempts[parts]);
}

TEST_F(Coordinators, uploadWithoutAddressesEnds) {
    for (const int code : {0, 9149}) {
        Script script;
        SliceUploadQueue queue;
        fill(queue, 2, false);
        Upload upload(path, queue, script);
        upload.setFetchUrlCallback([&](bool) { return code; });
        EXPECT_EQ(code == 0 ? 1 : code, upload.start());
    }
}

// A part counts only if the file is still the one that was planned, whatever the service says.
TEST_F(Coordinators, uploadNoticesAChangedFile) {
    enum What { Written, Replaced, Deleted };
    for (const What what : {Written, Replaced, Deleted}) {
        Script script;
        SliceUploadQueue queue;
        fill(queue, 3);
        Upload upload(path, queue, script);
        upload.setFileStamp(fileStamp(path));
        QFile file(path);
        if (what == Written) {
            ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.write("x", 1) == 1);
            file.close();
        } else {
            ASSERT_TRUE(file.remove());
            if (what == Replaced) {
                ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.resize(10 * partSize));
            }
        }
        EXPECT_EQ(what == Deleted ? 511 : 509, upload.start());
        for (const SliceUploadInfo& part : queue.slices) EXPECT_NE(SliceFinished, part.state);
    }
}

// Whenever a stop comes, start() returns soon, no slice runs any more and what was finished is stored.
TEST_F(Coordinators, stopAtAnyMoment) {
    constexpr int parts = 10;
    for (int round = 0; round < 300; ++round) {
        Script script;
        SliceUploadQueue queue;
        fill(queue, parts);
        std::atomic<bool> stop{false};
        Upload upload(path, queue, script, [&] { return stop.load(); });
        std::thread user([&, round] {
            std::this_thread::sleep_for(std::chrono::microseconds(round));
            if (round % 2)
                upload.stop(506);
            else
                stop = true;
        });
        const int result = upload.start();
        EXPECT_EQ(0, script.running);
        user.join();
        int finished = 0;
        const auto rows = checkpoints.uploadRows("task");
        for (const SliceUploadInfo& part : queue.slices) {
            finished += part.state == SliceFinished;
            EXPECT_EQ(part.state, rows[part.partIndex].first);
        }
        EXPECT_TRUE(result == 506 || (result == 0 && finished == parts))
            << result << ", finished = " << finished;
    }
}

}  // namespace
