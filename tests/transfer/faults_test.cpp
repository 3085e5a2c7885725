// Whole transfers against the service while things go wrong. After each run the file is right, or the code
// says why not and the next run goes on; in the end every byte is compared.
//
// Faults strike at random places. A failure prints the seed; set TRANSFER_SEED to have it again.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QCryptographicHash>
#include <QTemporaryDir>
#include <csignal>
#include <random>
#include <thread>

#include "checkpoints.h"
#include "platform/disks.h"
#include "service/cloud.h"
#include "transfer/downloadermanager.h"
#include "transfer/downloadinprogress.h"
#include "transfer/sliceplan.h"
#include "transfer/socketexchange.h"
#include "transfer/uploadermanager.h"

namespace {
// 3145745 bytes: ten slices of 300000 and a shorter last one of 145745.
constexpr qint64 fileSize = 3_MiB + 17, sliceSize = 300000;

// Chosen once per process, so the generator and the printed trace have the same number.
quint64 seed() {
    static const quint64 chosen = qEnvironmentVariableIsSet("TRANSFER_SEED")
                                      ? qEnvironmentVariable("TRANSFER_SEED").toULongLong()
                                      : std::random_device()();
    return chosen;
}

// What befalls a transfer: at the start, or while it runs.
struct Fault {
    const char* what;
    std::set<int> codes;  // that a run may end with, beside success
    std::function<void()> strike;
};

struct Faults : testing::Test {
    Faults() : random(seed()), trace(__FILE__, __LINE__, "TRANSFER_SEED=" + std::to_string(seed())) {}

    void SetUp() override {
        SocketExchange::setTiming({300, 1, 5000});
        SliceTiming::set({5, 5, 1, 1});
        assumeDiskKind(folder.path(), DiskKind::SolidState);
    }
    // The timing is static and would otherwise outlast this fixture.
    void TearDown() override { SocketExchange::setTiming({}); }

    // The distribution includes both its ends, hence the minus one: place(1, 9) gives 1 to 8, and
    // place() a valid offset in the file.
    qint64 place(qint64 from = 0, qint64 to = fileSize) {
        return std::uniform_int_distribution<qint64>(from, to - 1)(random);
    }
    Requests request() { return {{}, {}, int(place(1, 9))}; }  // one of the first that carry bytes

    static QByteArray read(const QString& path) {
        QFile file(path);
        return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
    }

    std::mt19937_64 random;
    const testing::ScopedTrace trace;
    Cloud service;
    QTemporaryDir folder;
    Checkpoints checkpoints;
    std::atomic<bool> stop{false};
};

struct DownloadFaults : Faults {
    // One run, as a disk manager does it.
    int run() {
        // Read anew in each run. After the remote file was replaced, the next run therefore
        // expects the new size and hash, while the run in progress still holds the old ones.
        const QByteArray content = service.read("file");
        const DownloadSource source{content.size(),
                                    QCryptographicHash::hash(content, QCryptographicHash::Sha256).toHex(),
                                    "sha256",
                                    {}};
        // These objects live for one run. What a later run can resume from is the partial file and
        // the checkpoints.
        DownloadInProgress download(partial, "sid", "task", source);
        SliceDownloadQueue queue(device);
        const int code = download.prepareSlices(queue, sliceSize);
        if (code != 0) return code;
        setDownloadAddresses(queue.slices, service.downloadAddress("file"), {});
        DownloaderManager manager(partial, queue, [this] { return stop.load(); });
        // Hands out a fresh address, so a run can outlive the expiry of the one it began with.
        manager.setRefreshUrlCallback([this](QString& url, QString&) {
            url = service.downloadAddress("file");
            return 0;
        });
        // The exchange empties whileRunning before the call, so the fault strikes once, also if
        // further runs follow.
        manager.setSpeedCallback([&] {
            if (whileRunning && sumSliceBytes(queue.slices) >= strikeAt)
                std::exchange(whileRunning, nullptr)();
        });
        const int result = manager.start();
        // The target gets its file here and nowhere else in a run, so a failed transfer must leave
        // no target.
        return result == 0 ? download.finish(target) : result;
    }

    const QString partial = folder.filePath("sid.CloudDownload"), target = folder.filePath("file");
    QFile device;
    std::function<void()> whileRunning;  // called once, when so many bytes have come
    qint64 strikeAt = 0;
};

TEST_F(DownloadFaults, endInTheRightBytes) {
    // An empty set of codes means that the run has to get over the fault by itself. The offsets
    // are drawn when strike is called, so each round hits another place.
    const Fault faults[] = {
        {"none", {}, [] {}},
        {"a connection is cut", {}, [&] { service.cutAfter(place()); }},
        {"a connection is reset", {}, [&] { service.resetAfter(place()); }},
        {"a connection stalls", {6}, [&] { service.stallAfter(place()); }},
        {"every connection is cut soon",
         {1, 6},
         [&] {
             // The cut comes before 200000 bytes, less than a full slice of 300000, so such a
             // slice has to be continued over several connections.
             service.cutAfter(place(1000, 200000), {{}, {}, 1, 60});
         }},
        {"the service forbids a request", {}, [&] { service.fail(403, request()); }},
        {"the service knows no such file for a moment", {531}, [&] { service.fail(404, request()); }},
        {"the service fails", {500}, [&] { service.fail(500, request()); }},
        {"a range is answered with the whole file",
         {-1},
         [&] { service.answerRangeWithWholeFile(request()); }},
        {"a page of some proxy comes in place of bytes", {-1}, [&] { service.errorPage(request()); }},
        {"a byte is damaged on its way", {617}, [&] { service.damage(request()); }},
        {"the answer is coded", {-1}, [&] { service.changeHeader("Content-Encoding", "gzip", request()); }},
        {"addresses expire",
         {},
         [&] {
             // An answer already under way might go on despite the expiry. Dropping the
             // connections forces new requests.
             whileRunning = [&] {
                 service.expireAddresses();
                 service.dropConnections();
             };
         }},
        {"the remote file is replaced by one of the same size",
         {617, 531, 606},
         [&] { whileRunning = [&] { service.put("file", fileSize, random()); }; }},
        {"the remote file is replaced by a longer one",
         {617, 531, 606},
         [&] { whileRunning = [&] { service.put("file", fileSize + 99, random()); }; }},
        {"the partial file is deleted", {-1}, [&] { whileRunning = [&] { QFile::remove(partial); }; }},
        {"the partial file is replaced",
         {-1},
         [&] {
             whileRunning = [&] {
                 QFile::remove(partial);
                 // This source file serves as foreign content in the place of the partial file.
                 QFile::copy(__FILE__, partial);
             };
         }},
        {"checkpoints can't be written", {}, [&] { checkpoints.failFlushes(3); }},
        {"the user stops", {506}, [&] { whileRunning = [&] { stop = true; }; }},
    };
    for (int round = 0; round < 4; ++round)
        for (const Fault& fault : faults) {
            SCOPED_TRACE(fault.what);
            // New content for each fault, so bytes left from the previous one can't pass the
            // comparison.
            service.put("file", fileSize, random());
            service.slow(round % 2 ? 100_MiB : 20_MiB);
            QFile::remove(target);
            strikeAt = place();
            fault.strike();
            // Kept because a run may have all its bytes before the remote file is replaced, and
            // then rightly delivers the old content.
            const QByteArray before = service.read("file");
            int result = -2;
            QElapsedTimer T; T.start();
            for (int runs = 0; runs < 30 && result != 0; ++runs) {
                // Without this, the stop of one run would also end the next.
                stop = false;
                result = run();
                EXPECT_TRUE(result == 0 || fault.codes.count(result)) << result;
                // Holds after each run, not just the last: a target exists exactly when the run
                // reported success.
                EXPECT_EQ(result == 0, QFile::exists(target));
            }
            EXPECT_EQ(0, result);
            const QByteArray bytes = read(target);
            EXPECT_TRUE(bytes == service.read("file") || bytes == before) << "neither the old nor the new one";
            EXPECT_FALSE(QFile::exists(partial));
            fprintf(stderr,"%5lld %s\n",T.elapsed(),fault.what);
            // A fault whose offset was not reached is still waiting here, and would strike during
            // the next case.
            whileRunning = nullptr;
            service.clearFaults();
            checkpoints.failFlushes(0);
        }
}

}  // namespace
