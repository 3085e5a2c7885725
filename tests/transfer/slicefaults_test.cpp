// Whole transfers with faults at random places. After each run the file is right, or the code says why not and the next
// run goes on. In the end all bytes are compared.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>

#include "db/clouddiskdb.h"
#include "exchanges.h"
#include "slicedruns.h"
#include "tests/base/dice.h"

namespace {
// The size is no multiple of the slice size, so there are ten full slices and a last one of 145745
// bytes.
constexpr qint64 fileSize = 3_MiB + 17, sliceSize = 300000;

// One row of a fault table. endure() calls strike once, before the first run. A fault that has to
// come in the middle of a transfer only sets whileRunning there.
struct Fault {
    const char* what;
    std::set<int> codes;  // codes that a run may end with, besides success
    std::function<void()> strike;
};

// Repeats a transfer under one fault after the other. A fault either goes to the service at once
// or waits in whileRunning until the speed callback reports strikeAt bytes. endure() takes back
// what a fault has set, so that the next one begins without it.
struct SlicedFaults : testing::Test {
    SlicedFaults() {
        SliceTiming::set({5, 20, 1, 1});
        // A write beyond RLIMIT_FSIZE raises this signal, which would end the whole test program.
        // When it is ignored, the write fails with an error instead, and the transfer has to cope
        // with that.
        std::signal(SIGXFSZ, SIG_IGN);
        SpdlogBridge::getInstance().logToConsole(level::off);  // the console may be a file, which fillDisk() limits
    }

    // The upper end is excluded: place(1, 9) gives 1 to 8, and place() gives an offset that lies
    // within the file.
    qint64 place(qint64 from = 0, qint64 to = fileSize) {
        return std::uniform_int_distribution<qint64>(from, to - 1)(random);
    }
    // Selects one of the next eight requests that transfer file bytes. The empty path stands for all such requests, and
    // the empty method for any.
    Requests request() { return {{}, {}, int(place(1, 9))}; }

    void stall() {
        // Only the time without activity is shortened, so that the stall is noticed after 300 ms.
        // The setting is global, and endure() puts the patient one back.
        SocketExchange::Timing impatient = TransferKit::patient;
        impatient.inactivityMs = 300;
        SocketExchange::setTiming(impatient);
        service.stallAfter(place());
    }

    // Calls whileRunning once, when the transfer has reached `strikeAt`.
    void onSpeed(qint64 doneBytes) {
        // The member is emptied before the function is called. So the fault strikes once, although
        // later calls and later runs report even more bytes.
        if (whileRunning && doneBytes >= strikeAt) std::exchange(whileRunning, nullptr)();
    }
    // Lets writes beyond this length fail, in any file.
    static void fillDisk(qint64 length) {
        // Only the soft limit is lowered. A process without privileges couldn't raise a lowered
        // hard limit again, and freeDisk() would fail.
        const rlimit limit{rlim_t(length), RLIM_INFINITY};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    static void freeDisk() {
        const rlimit limit{RLIM_INFINITY, RLIM_INFINITY};
        setrlimit(RLIMIT_FSIZE, &limit);
    }

    // Arranges the fault, and repeats the transfer until it succeeds.
    void endure(const Fault& fault, const std::function<int()>& run) {
        // Chosen before the strike, and anew for each fault, so that whileRunning comes at another
        // point of the transfer each time.
        strikeAt = place();
        fault.strike();
        int result = -2;
        // HasFailure() looks at the whole test. After one unexpected code there are no more runs,
        // not even for the faults that follow. Their result stays at -2.
        for (int runs = 0; runs < 30 && result != 0 && !HasFailure(); ++runs) {
            // A stop from the last run would otherwise end this one too.
            stop = false;
            result = run();
            // The limit holds for one run at most. It also has to be gone before a message is
            // written, perhaps into a file.
            freeDisk();
            EXPECT_TRUE(result == 0 || fault.codes.count(result)) << result;
        }
        EXPECT_EQ(0, result);
        // The transfer may have ended before strikeAt was reported. What still waits here must not
        // strike during the next fault.
        whileRunning = nullptr;
        SocketExchange::setTiming(TransferKit::patient);
        service.clearFaults();
        checkpoints.failFlushes(0);
    }

    Dice random;
    TransferKit kit;
    // Refers into kit, so it has to be declared after it.
    Cloud& service = kit.cloud;
    Checkpoints checkpoints;
    // Atomic, because the transfer may ask for it on another thread than the one that sets it.
    std::atomic<bool> stop{false};
    std::function<void()> whileRunning;
    qint64 strikeAt = 0;
};

TEST_F(SlicedFaults, downloadsEndInTheRightBytes) {
    const QString partial = kit.path("sid.CloudDownload"), target = kit.path("file");
    const auto replaceRemote = [&](qint64 size) {
        // There are two steps: strike calls the outer function, which only plants the inner one
        // for onSpeed(). The size is copied into both, as they are called after replaceRemote has
        // returned.
        return [=] { whileRunning = [=] { service.put("file", size, random()); }; };
    };
    const Fault faults[] = {
        {"none", {}, [] {}},
        {"a connection is cut", {}, [&] { service.cutAfter(place()); }},
        {"a connection is reset", {}, [&] { service.resetAfter(place()); }},
        {"a connection stalls", {6}, [&] { stall(); }},
        {"every connection is cut soon",
         {1, 6},
         [&] {
             // At most 199999 bytes come before a cut, which is less than a full slice of 300000.
             // Such a slice can only be completed by going on from what an earlier connection
             // brought.
             service.cutAfter(place(1000, 200000), {{}, {}, 1, 60});
         }},
        {"the service forbids a request", {}, [&] { service.fail(403, request()); }},
        {"the service knows no such file for a moment", {531}, [&] { service.fail(404, request()); }},
        {"the service fails", {500}, [&] { service.fail(500, request()); }},
        {"the service is busy", {500}, [&] { service.fail(503, request()); }},
        {"a range is answered with the whole file", {-1}, [&] { service.answerRangeWithWholeFile(request()); }},
        {"a page of some proxy comes in place of bytes", {-1}, [&] { service.errorPage(request()); }},
        {"a byte is damaged on its way", {617}, [&] { service.damage(request()); }},
        {"the answer is coded", {-1}, [&] { service.changeHeader("Content-Encoding", "gzip", request()); }},
        {"addresses expire",
         {},
         [&] {
             // Connections are dropped as well, so that requests which already run can't finish
             // the file without a new address.
             whileRunning = [&] {
                 service.expireAddresses();
                 service.dropConnections();
             };
         }},
        {"the remote file is replaced by one of the same size", {617, 531, 606}, replaceRemote(fileSize)},
        {"the remote file is replaced by a longer one", {617, 531, 606}, replaceRemote(fileSize + 99)},
        {"the partial file is deleted", {-1}, [&] { whileRunning = [&] { QFile::remove(partial); }; }},
        {"the partial file is replaced",
         {-1},
         [&] {
             whileRunning = [&] {
                 // QFile::copy() doesn't overwrite, so the old file has to go first.
                 QFile::remove(partial);
                 QFile::copy(__FILE__, partial);
             };
         }},
        {"the disk is full before", {9512}, [&] { fillDisk(place()); }},
        {"the disk fills up", {9513}, [&] { whileRunning = [&] { fillDisk(place()); }; }},
        {"checkpoints can't be written", {}, [&] { checkpoints.failFlushes(3); }},
        {"the user stops", {506}, [&] { whileRunning = [&] { stop = true; }; }},
    };
    // The first round has a fast service and a solid state disk, the second a slower service and a
    // rotating disk.
    for (int round = 0; round < 2; ++round)
        for (const Fault& fault : faults) {
            SCOPED_TRACE(fault.what);
            service.put("file", fileSize, random());
            service.slow(round == 0 ? 100_MiB : 10_MiB);
            assumeDiskKind(kit.folder.path(), round == 0 ? DiskKind::SolidState : DiskKind::Rotating);
            QFile::remove(target);
            // If the remote file is replaced late, a run may still complete the old one. That is a
            // right result too, so the old bytes are kept for the comparison.
            const QByteArray before = service.read("file");
            endure(fault, [&] {
                // Built anew for each run, with size and hash of what the service has now. After a
                // replacement the next run thus plans for the new file.
                const SlicedDownload download{partial,
                                              target,
                                              sourceOf(service.read("file")),
                                              sliceSize,
                                              [&] { return service.downloadAddress("file"); },
                                              [&] { return stop.load(); },
                                              [&](qint64 done) { onSpeed(done); }};
                const int result = download.run();
                // A failed run must leave nothing at the target. This works because the target of
                // the last fault was removed above.
                EXPECT_EQ(result == 0, QFile::exists(target));
                return result;
            });
            const QByteArray bytes = readFile(target);
            EXPECT_TRUE(bytes == service.read("file") || bytes == before) << "neither the old nor the new one";
            EXPECT_FALSE(QFile::exists(partial));
        }
}

// For a while the service has another, shorter file. The download must keep none of its bytes.
TEST_F(SlicedFaults, nothingStaysOfAFileThatWasThereForAWhile) {
    const QByteArray planned = noise(fileSize);
    service.put("file", noise(fileSize - 1000, 2));
    // The stop comes when more than 1572872 bytes are reported, and the stall only after 2097163.
    service.stallAfter(fileSize * 2 / 3);  // so that the download is still running when it is stopped
    SlicedDownload download{kit.path("part"),
                            kit.path("file"),
                            {fileSize, {}, {}, "1"},
                            sliceSize,
                            [&] { return service.downloadAddress("file"); },
                            [&] { return stop.load(); },
                            [&](qint64 done) { stop = done > fileSize / 2; }};
    EXPECT_EQ(506, download.run());
    // Over half of the size had been reported, yet no row may count a byte, or the next run would
    // skip that place and keep foreign content.
    for (const auto& row : checkpoints.downloadRows("task")) EXPECT_EQ(0, row.second);

    service.clearFaults();
    service.put("file", planned);
    // Otherwise the callback would request a stop again as soon as half of the file is there.
    download.onSpeed = nullptr;
    stop = false;
    EXPECT_EQ(0, download.run());
    EXPECT_TRUE(planned == readFile(kit.path("file")));
}

TEST_F(SlicedFaults, uploadsEndInTheRightBytes) {
    const QString path = kit.path("file");
    // Turns an action into a strike that plants it in whileRunning. The action is copied, since
    // the table calls the strike long after this call.
    const auto change = [&](std::function<void()> how) { return [=] { whileRunning = how; }; };
    const Fault faults[] = {
        {"none", {}, [] {}},
        {"a connection is cut", {}, [&] { service.cutAfter(place()); }},
        {"a connection is reset", {}, [&] { service.resetAfter(place()); }},
        {"a connection stalls", {6, 28}, [&] { stall(); }},
        {"every connection is cut soon",
         {6},
         [&] {
             service.cutAfter(place(1000, 200000), {{}, {}, 1, 60});
         }},
        {"the service forbids a request", {}, [&] { service.fail(403, request()); }},
        {"the service fails", {500}, [&] { service.fail(500, request()); }},
        {"the service is busy", {500}, [&] { service.fail(503, request()); }},
        {"an answer is lost", {}, [&] { service.loseAnswer(request()); }},
        {"addresses expire", {}, change([&] {
             service.expireAddresses();
             service.dropConnections();
         })},
        {"the file is written to", {509}, change([&] {
             // ReadWrite keeps the content. Near the end the seven bytes can make the file longer:
             // at the last offset it grows by six.
             QFile file(path);
             file.open(QIODevice::ReadWrite);
             file.seek(place());
             file.write("changed");
         })},
        {"the file is cut", {509, 511}, change([&] { QFile::resize(path, place(1)); })},
        {"the user stops", {506}, change([&] { stop = true; })},
    };
    for (int round = 0; round < 2; ++round)
        for (const Fault& fault : faults) {
            SCOPED_TRACE(fault.what);
            writeFile(path, noise(fileSize, uchar(random())));
            service.slow(round == 0 ? 100_MiB : 10_MiB);
            // All faults share one task id. Rows left by the last one would mark parts of this new
            // upload as finished.
            checkpoints.removeUpload("task");
            Cloud::Upload upload = service.newUpload(fileSize, sliceSize);
            // Stays empty in the first round, so that round sends all parts to the common
            // addresses.
            std::function<QStringList()> cdnAddresses;
            if (round == 1) cdnAddresses = [&] { return service.addressesOf(upload.id).cdnAddresses; };
            endure(fault, [&] {
                const SlicedUpload sliced{path,
                                          sliceSize,
                                          [&] { return service.addressesOf(upload.id).addresses; },
                                          cdnAddresses,
                                          [&] { return stop.load(); },
                                          [&](qint64 done) { onSpeed(done); }};
                const int result = sliced.run(checkpoints);
                if (result == 509 || result == 511) {  // the file has changed, so it needs a new upload
                    // Parts finished for the old upload are unknown to the new one and must be
                    // sent again. The address callbacks refer to the variable upload, so the next
                    // run asks for the new id.
                    checkpoints.removeUpload("task");
                    upload = service.newUpload(QFileInfo(path).size(), sliceSize);
                }
                return result;
            });
            EXPECT_TRUE(service.finishUpload(upload.id, "file")) << "parts are missing";
            EXPECT_TRUE(readFile(path) == service.read("file"));
        }
}

// Uses the real task database in place of Checkpoints, to show that progress is kept there between
// two runs and removed after success.
TEST(SlicedTransfers, goOnFromTheTaskDatabase) {
    TransferKit kit;
    // Has to come before the first use of the database, which then lies in the temporary folder.
    DbBase::setDataFolder(kit.folder.path());
    SliceTiming::set({1, 1, 1, 1});
    kit.cloud.put("file", fileSize);
    // The stall comes at byte 1572873, the first count that is more than half and so requests the
    // stop.
    kit.cloud.stallAfter(fileSize / 2 + 1);  // so that the download is still running when it is stopped
    std::atomic<bool> stop{false};
    SlicedDownload download{kit.path("part"),
                            kit.path("file"),
                            sourceOf(kit.cloud.read("file")),
                            sliceSize,
                            [&] { return kit.cloud.downloadAddress("file"); },
                            [&] { return stop.load(); },
                            [&](qint64 done) { stop = done > fileSize / 2; }};
    EXPECT_EQ(506, download.run());
    QVector<SliceDownloadInfo> rows;
    EXPECT_TRUE(CloudDiskDb::instance()->fetchSliceDownloadInfo("task", rows));
    qint64 kept = 0;
    for (const SliceDownloadInfo& row : rows) kept += row.writeBytes;
    EXPECT_GT(kept, fileSize / 2);

    kit.cloud.clearFaults();
    stop = false;
    download.onSpeed = nullptr;
    EXPECT_EQ(0, download.run());
    EXPECT_TRUE(kit.cloud.read("file") == readFile(kit.path("file")));
    // The vector still holds the rows of the stopped run, so the call has to empty it.
    EXPECT_TRUE(CloudDiskDb::instance()->fetchSliceDownloadInfo("task", rows));
    EXPECT_TRUE(rows.isEmpty());
    // The database is closed before its folder is reset and, with kit, goes away.
    CloudDiskDb::destroy();
    DbBase::setDataFolder({});
}

}  // namespace
