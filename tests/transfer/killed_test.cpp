// Processes are killed or ended during a transfer, and the next one goes on from the checkpoints. Each process is
// this program again, with its parameters in the environment.
#include <gtest/gtest.h>

#include <QProcess>
#include <iostream>
#include <thread>

#include "base/async/processend.h"
#include "exchanges.h"
#include "slicedruns.h"
#include "tests/base/dice.h"
#include "tests/platform/peer.h"

namespace {
constexpr qint64 fileSize = 16_MiB + 3, sliceSize = 500000;

QString given(const char* name) { return qEnvironmentVariable(name); }

struct Killed : testing::Test {
    // Runs the transfer in a process of its own, and kills it at some moment after its first request for bytes. Every
    // third process is asked to end instead. Returns the run's result, or -2 if it was interrupted, as the first run
    // always is.
    int runInProcess(const char* test, const QMap<QString, QString>& environment) {
        kit.cloud.clearFaults();
        kit.cloud.slow(4_MiB);
        if (runs++ == 0) kit.cloud.stallAfter(fileSize / 2);
        const int seen = kit.cloud.requests("load/");
        QProcess process;
        startPeer(process, QString("KilledChild.") + test, environment);
        EXPECT_TRUE(process.waitForStarted());
        while (kit.cloud.requests("load/") == seen && !process.waitForFinished(1)) {
        }
        const bool isAsked = runs % 3 == 0;
        // Each run may take longer than the last one, so that the transfer also ends on a busy machine.
        if (!process.waitForFinished(int(random() % (200 + 50 * runs)))) {
            if (isAsked)
                process.closeWriteChannel();
            else
                process.kill();
        }
        process.waitForFinished();
        if (isAsked ? process.exitCode() == (TransferResult::StopRequested & 0xFF) : wasKilled(process)) return -2;
        EXPECT_EQ(process.exitStatus(), QProcess::NormalExit) << "it has crashed";
        return process.exitCode();
    }

    int runs = 0;
    Dice random;
    TransferKit kit;
    const QString rows = kit.path("rows");
};

// When the test closes this process's input, ends the process as a host would.
void listenForEnd() {
    std::thread([] {
        std::cin.get();
        ProcessEnd::begin();
    }).detach();
}

TEST(KilledChild, DISABLED_download) {
    listenForEnd();
    SliceTiming::set({1000, 5, 1, 1});
    Checkpoints checkpoints(given("ROWS"));
    const DownloadSource source{fileSize, given("HASH"), "sha256", {}};
    const auto address = [] { return given("ADDRESS"); };
    std::_Exit(SlicedDownload{given("PARTIAL"), given("TARGET"), source, sliceSize, address}.run());
}

TEST(KilledChild, DISABLED_upload) {
    listenForEnd();
    SliceTiming::set({1000, 5, 1, 1});
    Checkpoints checkpoints(given("ROWS"));
    const auto addresses = [] { return given("ADDRESSES").split('\n'); };
    std::_Exit(SlicedUpload{given("FILE"), sliceSize, addresses}.run(checkpoints));
}

TEST_F(Killed, downloadGoesOn) {
    kit.cloud.put("file", fileSize, random());
    const QByteArray content = kit.cloud.read("file");
    int result = -2;
    while (result == -2 && runs < 100)
        result = runInProcess("DISABLED_download", {{"ROWS", rows},
                                                    {"PARTIAL", kit.path("partial")},
                                                    {"TARGET", kit.path("target")},
                                                    {"HASH", sourceOf(content).contentHash},
                                                    {"ADDRESS", kit.cloud.downloadAddress("file")}});
    EXPECT_EQ(0, result) << "after " << runs << " runs";
    EXPECT_GT(runs, 1);
    EXPECT_TRUE(content == readFile(kit.path("target")));
}

TEST_F(Killed, uploadGoesOn) {
    writeFile(kit.path("file"), noise(fileSize, uchar(random())));
    const Cloud::Upload upload = kit.cloud.newUpload(fileSize, sliceSize);
    int result = -2;
    while (result == -2 && runs < 100)
        result = runInProcess("DISABLED_upload",
                              {{"ROWS", rows}, {"FILE", kit.path("file")}, {"ADDRESSES", upload.addresses.join('\n')}});
    EXPECT_EQ(0, result) << "after " << runs << " runs";
    EXPECT_GT(runs, 1);
    ASSERT_TRUE(kit.cloud.finishUpload(upload.id, "file"));
    EXPECT_TRUE(readFile(kit.path("file")) == kit.cloud.read("file"));
}

}  // namespace
