// Transfers whose process is killed, again and again, and that go on from their checkpoints.
//
// The transfer runs in this same program, started once more with what it needs in its environment.
#include <gtest/gtest.h>

#include <QProcess>
#include <random>

#include "exchanges.h"
#include "slicedruns.h"

namespace {
constexpr qint64 fileSize = 8_MiB + 3, sliceSize = 500000;

QString given(const char* name) {
    return qEnvironmentVariable(name);
}

struct Killed : testing::Test {
    // One run in a process of its own, killed once the service has seen so many more requests for bytes.
    // Gives the run's result, or -2 when it was killed.
    int runInProcess(const char* test, QMap<QString, QString> environment, int requestsToLive) {
        const int seen = kit.cloud.requests("load/");
        QProcess process;
        QProcessEnvironment all = QProcessEnvironment::systemEnvironment();
        for (auto entry = environment.begin(); entry != environment.end(); ++entry)
            all.insert(entry.key(), entry.value());
        process.setProcessEnvironment(all);
        process.start(QCoreApplication::applicationFilePath(),
                      {"--gtest_also_run_disabled_tests", QString("--gtest_filter=KilledChild.") + test});
        EXPECT_TRUE(process.waitForStarted());
        while (!process.waitForFinished(1))
            if (kit.cloud.requests("load/") >= seen + requestsToLive) process.kill();
        return process.exitStatus() == QProcess::NormalExit ? process.exitCode() : -2;
    }

    std::mt19937 random{std::random_device()()};
    TransferKit kit;
    const QString rows = kit.path("rows");
};

TEST(KilledChild, DISABLED_download) {
    SliceTiming::set({1000, 5, 1, 1});
    Checkpoints checkpoints(given("ROWS"));
    const DownloadSource source{fileSize, given("HASH"), "sha256", {}};
    std::_Exit(SlicedDownload{
        given("PARTIAL"), given("TARGET"), source, sliceSize, [] {
            return given("ADDRESS");
        }}.run());
}

TEST(KilledChild, DISABLED_upload) {
    SliceTiming::set({1000, 5, 1, 1});
    Checkpoints checkpoints(given("ROWS"));
    std::_Exit(SlicedUpload{given("FILE"), sliceSize, [] { return given("ADDRESSES").split('\n'); }}.run(
        checkpoints));
}

TEST_F(Killed, downloadGoesOn) {
    kit.cloud.put("file", fileSize, random());
    kit.cloud.slow(20_MiB);
    const QByteArray content = kit.cloud.read("file");
    int result = -2, kills = -1;
    for (; result == -2 && kills < 100; ++kills)
        result = runInProcess("DISABLED_download",
                              {{"ROWS", rows},
                               {"PARTIAL", kit.path("partial")},
                               {"TARGET", kit.path("target")},
                               {"HASH", sourceOf(content).contentHash},
                               {"ADDRESS", kit.cloud.downloadAddress("file")}},
                              2 + int(random() % 8));
    EXPECT_EQ(0, result);
    EXPECT_GT(kills, 0);
    EXPECT_TRUE(content == readFile(kit.path("target")));
}

TEST_F(Killed, uploadGoesOn) {
    writeFile(kit.path("file"), noise(fileSize, uchar(random())));
    kit.cloud.slow(20_MiB);
    const Cloud::Upload upload = kit.cloud.newUpload(fileSize, sliceSize);
    int result = -2, kills = -1;
    for (; result == -2 && kills < 100; ++kills)
        result = runInProcess(
            "DISABLED_upload",
            {{"ROWS", rows}, {"FILE", kit.path("file")}, {"ADDRESSES", upload.addresses.join('\n')}},
            2 + int(random() % 8));
    EXPECT_EQ(0, result);
    EXPECT_GT(kills, 0);
    ASSERT_TRUE(kit.cloud.finishUpload(upload.id, "file"));
    EXPECT_TRUE(readFile(kit.path("file")) == kit.cloud.read("file"));
}

}  // namespace
