// Whatever goes wrong during a transfer: the bytes are right afterwards, or there is a clear code, and only one.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <QDateTime>
#include <QThread>
#include <QUrl>
#include <csignal>
#include <map>
#include <thread>

#include "base/http/cproxywrapper.h"
#include "cloud/src/transfer/idleconnections.h"
#include "exchanges.h"
#include "proxy.h"
#include "tests/base/dice.h"
#include "transfer/quickfetch.h"
#include "transfer/quicksend.h"

namespace {
using Codes = std::vector<int>;
using Random = std::mt19937;

// Both ends are possible results, so pick(random, 0, fileSize - 1) may cut a transfer before its
// first byte or right before its last one. `first` must not be greater than `last`.
qint64 pick(Random& random, qint64 first, qint64 last) {
    return std::uniform_int_distribution<qint64>(first, last)(random);
}

constexpr qint64 fileSize = 700000;

// One fault, how to cause it, and the codes with which a transfer may end under it. Most entries
// leave out inactivityMs and so keep the patient value; "stalled" lowers it to 100 ms, because its
// transfer ends only when that time has run out.
struct Trouble {
    const char* name;
    std::function<void(Cloud&, Random&)> arrange;
    Codes codes;  // possible results; 0 means that the transfer can recover
    int inactivityMs = TransferKit::patient.inactivityMs;
};

// For faults that don't go away, so that trying again can't help. The faults that are given {}
// instead strike once, which is why "request time-out once" expects 0 and "request time-out"
// expects 408.
const Requests all{{}, {}, 1, Requests::Always};

// Returns a function that a transfer calls at its start and before each piece, to see whether it has to stop. This one
// never stops the transfer, but calls `act` once while bytes are moving.
std::function<bool()> inTheMiddle(const std::function<void()>& act) {
    // The counter is shared, because copies of a std::function must count together; with a counter
    // in each copy `act` could run more than once. It is atomic, as a transfer may ask from
    // another thread.
    const auto calls = std::make_shared<std::atomic<int>>(0);
    return [=] {
        // The first call is the one at the start and the second comes before the first piece, so
        // at the third call one piece has been handled. Testing for equality keeps later calls
        // from acting again.
        if (++*calls == 3) act();
        return false;
    };
}

// The numbers of bytes are chosen to fit the ranges of the download test, which have at least 2001
// bytes: a stall after at most 1999 bytes lies within each of them. A single cut may also fall
// behind the end of a short range; then nothing happens, and 0 is still the right result.
const std::vector<Trouble> troubles{
    {"cut once", [](Cloud& cloud, Random& random) { cloud.cutAfter(pick(random, 0, fileSize - 1)); }, {0}},
    {"reset once", [](Cloud& cloud, Random& random) { cloud.resetAfter(pick(random, 0, fileSize - 1)); }, {0}},
    {"cut again and again", [](Cloud& cloud, Random& random) { cloud.cutAfter(pick(random, 0, 1000), all); }, {1, 6}},
    {"stalled", [](Cloud& cloud, Random& random) { cloud.stallAfter(pick(random, 0, 1999)); }, {6}, 100},
    {"answer lost", [](Cloud& cloud, Random&) { cloud.loseAnswer({}); }, {0}},
    {"expired", [](Cloud& cloud, Random&) { cloud.expireAddresses(); }, {521}},
    {"not found", [](Cloud& cloud, Random&) { cloud.fail(404, all); }, {531, 404}},
    {"server error", [](Cloud& cloud, Random&) { cloud.fail(500, all); }, {500}},
    {"request time-out once", [](Cloud& cloud, Random&) { cloud.fail(408, {}); }, {0}},
    {"request time-out", [](Cloud& cloud, Random&) { cloud.fail(408, all); }, {408}},
    {"redirected", [](Cloud& cloud, Random&) { cloud.fail(302, all); }, {302}},
};

// Wrong things that a server may say about the bytes of a download.
const std::vector<Trouble> lies{
    {"error page", [](Cloud& cloud, Random&) { cloud.errorPage(all); }, {-1}},
    {"whole file", [](Cloud& cloud, Random&) { cloud.answerRangeWithWholeFile(); }, {-1}},
    {"longer than told",
     [](Cloud& cloud, Random& random) {
         // At most 1000 bytes are announced, but the tests ask for at least 2001, so more would
         // arrive than was told.
         cloud.changeHeader("Content-Length", QByteArray::number(pick(random, 1, 1000)), all);
     },
     {-1}},
    {"no length", [](Cloud& cloud, Random&) { cloud.changeHeader("Content-Length", {}, all); }, {-1}},
    {"length isn't a number", [](Cloud& cloud, Random&) { cloud.changeHeader("Content-Length", "1e5", all); }, {-1}},
    {"no range told", [](Cloud& cloud, Random&) { cloud.changeHeader("Content-Range", {}, all); }, {-1}},
    {"another range",
     [](Cloud& cloud, Random&) { cloud.changeHeader("Content-Range", "bytes 0-599999/700000", all); },
     {-1}},
    {"a range of all numbers",
     [](Cloud& cloud, Random&) { cloud.changeHeader("Content-Range", "bytes 0-9223372036854775807/*", all); },
     {-1}},
    {"chunked", [](Cloud& cloud, Random&) { cloud.changeHeader("Transfer-Encoding", "chunked", all); }, {-1}},
    {"compressed", [](Cloud& cloud, Random&) { cloud.changeHeader("Content-Encoding", "gzip", all); }, {-1}},
};

// Runs each test for the combinations of disk and scheme that are listed at
// INSTANTIATE_TEST_SUITE_P. A test gets its address or upload first, then calls arrange(), runs
// the transfer, and removes the fault before it looks at the result or prepares the next case.
class Faults : public testing::TestWithParam<std::tuple<DiskKind, Cloud::Scheme>> {
protected:
    TransferKit kit{std::get<0>(GetParam())};
    Cloud::Scheme scheme = std::get<1>(GetParam());
    Dice random;

    // Starts from the patient timing each time, so the short time-out of "stalled" doesn't reach
    // the next trouble, even if a test has only called clearFaults() in between.
    void arrange(const Trouble& trouble) {
        SocketExchange::Timing timing = TransferKit::patient;
        timing.inactivityMs = trouble.inactivityMs;
        SocketExchange::setTiming(timing);
        trouble.arrange(kit.cloud, random);
    }
    // Also restores the timing, which clearFaults() leaves to the caller. Tests need this when an
    // ordinary transfer follows that has to succeed, such as the one that leaves a connection
    // open.
    void endTrouble() {
        kit.cloud.clearFaults();
        SocketExchange::setTiming(TransferKit::patient);
    }
    bool isAmong(int code, const Trouble& trouble) {
        return std::find(trouble.codes.begin(), trouble.codes.end(), code) != trouble.codes.end();
    }
};

TEST_P(Faults, LeaveADownloadRightOrRefused) {
    const QByteArray remote = noise(fileSize);
    kit.cloud.put("a.bin", remote);
    std::vector<Trouble> cases = troubles;
    cases.insert(cases.end(), lies.begin(), lies.end());
    // The second round repeats the cases with other random ranges and places of the fault.
    for (int round = 0; round < 2; ++round)
        for (const Trouble& trouble : cases) {
            // The start is 1 to 350000 and the end 352000 to 699999. As the start is never 0, an
            // answer with the whole file or with a range from byte 0 is wrong for each request. If
            // the end is 699999, nothing lies behind the range and the last comparison is between
            // empty arrays.
            const qint64 start = pick(random, 1, fileSize / 2), end = pick(random, fileSize / 2 + 2000, fileSize - 1);
            SCOPED_TRACE(QString("%1, range %2-%3").arg(trouble.name).arg(start).arg(end).toStdString());
            // The filling shows whether the download writes outside its range.
            writeFile(kit.path("a"), QByteArray(fileSize, 'x'));
            // The address has to be taken before the trouble is arranged, because "expired" is
            // about addresses that were already handed out.
            const QString url = kit.cloud.downloadAddress("a.bin", scheme);
            arrange(trouble);
            const Outcome outcome = download({url, kit.path("a"), start, end});
            kit.cloud.clearFaults();

            EXPECT_TRUE(isAmong(outcome.code, trouble)) << outcome.code;
            EXPECT_EQ(1, outcome.count);
            const QByteArray local = readFile(kit.path("a"));
            // All bytes that the download reports must be right, because the next attempt goes on after them.
            const qint64 good = qMax<qint64>(0, outcome.progress);
            // Success and completeness must go together. With a range of 1000 to 360999, code 0 is
            // right only if 360000 bytes are reported, and if 360000 are reported, a failure is
            // wrong.
            EXPECT_EQ(outcome.code == 0, good == end - start + 1);
            EXPECT_TRUE(local.mid(int(start), int(good)) == remote.mid(int(start), int(good)));
            EXPECT_TRUE(local.left(int(start)) == QByteArray(int(start), 'x'));
            EXPECT_TRUE(local.mid(int(end + 1)) == QByteArray(int(fileSize - end - 1), 'x'));
        }
}

TEST_P(Faults, LeaveAWholeFileRightOrRefused) {
    const QByteArray remote = noise(fileSize);
    kit.cloud.put("a.bin", remote);
    for (const Trouble& trouble : troubles) {
        SCOPED_TRACE(trouble.name);
        // Each case begins without a file, so what is compared below comes from this download
        // alone.
        QFile::remove(kit.path("a"));
        const QString url = kit.cloud.downloadAddress("a.bin", scheme);
        arrange(trouble);
        if (random() % 2) kit.cloud.answerRangeWithWholeFile();  // then a download that was cut off begins at byte 0
        const Outcome outcome = downloadWhole(url, kit.path("a"));
        kit.cloud.clearFaults();

        EXPECT_TRUE(isAmong(outcome.code, trouble)) << outcome.code;
        EXPECT_EQ(1, outcome.count);
        const QByteArray local = readFile(kit.path("a"));
        EXPECT_TRUE(remote.startsWith(local));  // the next attempt goes on at the end of this file
        // Together with the check above this means that code 0 stands for an identical file, and
        // that a failure leaves a shorter beginning of it.
        EXPECT_EQ(outcome.code == 0, local.size() == remote.size());
    }
}

// The target may be an older copy of the file. If the download fails before its first byte arrives, the copy must stay.
TEST_P(Faults, WhatWasThereStaysUntilSomethingTakesItsPlace) {
    kit.cloud.put("a.bin", "new");
    const QString url = kit.cloud.downloadAddress("a.bin", scheme);
    writeFile(kit.path("a"), "an older copy");
    // This fault and the next one strike a single request each. So each is set right before the
    // download that shall meet it, and the last download of this test finds a healthy server.
    kit.cloud.fail(404, {});
    EXPECT_EQ(531, downloadWhole(url, kit.path("a")).code);
    kit.cloud.changeHeader("Content-Length", {}, {});
    EXPECT_EQ(-1, downloadWhole(url, kit.path("a")).code);
    // Nobody listens on port 1, so this download fails before there is any answer.
    EXPECT_EQ(6, downloadWhole("http://127.0.0.1:1/a.bin", kit.path("a")).code);
    EXPECT_EQ("an older copy", readFile(kit.path("a")));
    EXPECT_EQ(0, downloadWhole(url, kit.path("a")).code);
    EXPECT_EQ("new", readFile(kit.path("a")));
}

// Some networks answer each request with their own login page. This page must not get into the file.
TEST_P(Faults, APageInPlaceOfTheRestLeavesWhatHasArrived) {
    const QByteArray remote = noise(fileSize);
    kit.cloud.put("a.bin", remote);
    // The first answer breaks off after 350000 bytes, and the page comes in reply to the second
    // request, with which the download wants to go on. The file must then hold exactly those
    // 350000 bytes.
    kit.cloud.cutAfter(fileSize / 2);
    kit.cloud.errorPage({{}, {}, 2});
    EXPECT_EQ(-1, downloadWhole(kit.cloud.downloadAddress("a.bin", scheme), kit.path("a")).code);
    EXPECT_TRUE(readFile(kit.path("a")) == remote.left(fileSize / 2));
}

TEST_P(Faults, AQuickSendIsOnlyTrueOfWhatArrived) {
    const QByteArray local = noise(fileSize);
    writeFile(kit.path("a"), local);
    kit.cloud.put("b.bin", local);
    // quickSend() only uses a connection that is already open, and an ordinary download leaves one
    // behind. An ASSERT within a lambda ends just the lambda, not the test.
    const auto leaveAConnection = [&] {
        ASSERT_EQ(0, downloadWhole(kit.cloud.downloadAddress("b.bin", scheme), kit.path("b")).code);
    };
    // Returns whether quickSend() claims success. Only then does the cloud have to hold the
    // complete file; after a refusal nothing is checked, since the caller would send the file in
    // the ordinary way.
    const auto send = [&](const char* name) {
        const Cloud::Upload upload = kit.cloud.newUpload(fileSize, 0, scheme);
        if (!quickSend(upload.addresses[0], kit.path("a"), fileSize, [] { return true; })) return false;
        EXPECT_TRUE(kit.cloud.finishUpload(upload.id, name));
        EXPECT_EQ(kit.cloud.read(name), local);
        return true;
    };
    for (const Trouble& trouble : troubles) {
        SCOPED_TRACE(trouble.name);
        // This must come before arrange(), or else the download would meet the fault and perhaps
        // leave no connection.
        leaveAConnection();
        arrange(trouble);
        // The result doesn't matter here, as a fault may or may not spoil the sending. What counts
        // are the checks within send() if it claims success.
        send("a.bin");
        endTrouble();
    }
    // One download is enough for three files, so each quickSend() has to leave the connection fit
    // for the next.
    leaveAConnection();
    for (const char* name : {"one", "two", "three"}) EXPECT_TRUE(send(name)) << "over one connection";
    idleconnections::closeAll();
    EXPECT_FALSE(send("four"));
}

TEST_P(Faults, FilesSentAheadAreEachToldOnceAndTakenOnlyAsTheyAre) {
    constexpr int Count = 12, Size = 20000;
    kit.cloud.put("b.bin", noise(Size));
    const auto leaveConnections = [&] {
        // Downloads at the same time can't share a connection, so several may be left open. Each
        // thread writes to a file of its own.
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; i++)
            threads.emplace_back(
                [&, i] { downloadWhole(kit.cloud.downloadAddress("b.bin", scheme), kit.path(QString("b%1").arg(i))); });
        for (std::thread& thread : threads) thread.join();
    };
    // True while the server doesn't answer. Then goesOn() stops the last three files when the other nine have ended.
    bool isSilent = false;
    // Like `told`, this is changed without a lock, so the calls of goesOn() and of the callback
    // must not overlap.
    int asked = 0;
    // Sends twelve new files and returns how many were taken. Whatever the server does, each file
    // must be told exactly once.
    const auto sendAll = [&] {
        std::map<int, int> told;
        // Counts the call and then answers. While the server is silent, the answer turns to false
        // as soon as nine of the twelve files have been told.
        const auto goesOn = [&] { return ++asked, !isSilent || told.size() < Count - 3; };
        QVector<QuickFile> files;
        std::vector<Cloud::Upload> uploads;
        for (int i = 0; i < Count; i++) {
            uploads.push_back(kit.cloud.newUpload(Size, 0, scheme));
            files.append({uploads.back().addresses[0], kit.path(QString::number(i)), Size, goesOn});
            // Each file gets its own random bytes, so a mix-up between files or uploads shows in
            // the comparison below.
            writeFile(files.back().path, noise(Size, random()));
        }
        int taken = 0;
        quickSendAhead(files, 3, [&](int i, const FileStamp& sent) {
            told[i]++;
            // A stamp that doesn't exist means that the file wasn't sent. Its upload is left
            // unfinished.
            if (!sent.exists()) return;
            taken++;
            // The stamp must describe the file as it was sent. Nothing changes the file here, so
            // it still has to match.
            EXPECT_EQ(sent, fileStamp(files[i].path));
            const QString name = QString::number(i);
            EXPECT_TRUE(kit.cloud.finishUpload(uploads[size_t(i)].id, name));
            EXPECT_EQ(kit.cloud.read(name), readFile(files[i].path));
        });
        // The size shows that no file was forgotten, the loop that none was told twice.
        EXPECT_EQ(told.size(), size_t(Count));
        for (const auto& [index, times] : told) EXPECT_EQ(1, times) << index;
        return taken;
    };
    for (const Trouble& trouble : troubles) {
        SCOPED_TRACE(trouble.name);
        leaveConnections();
        arrange(trouble);
        sendAll();
        endTrouble();
    }
    leaveConnections();
    // How many files are taken isn't fixed, but with open connections and no fault it must be at
    // least one.
    EXPECT_GT(sendAll(), 0);
    kit.cloud.stallAfter(0, all);
    isSilent = true;
    asked = 0;
    EXPECT_EQ(sendAll(), 0);
    // Fifty calls are about four for each of the twelve files. If the files waited for the silent
    // server one after another, goesOn() would be asked far more often.
    EXPECT_LT(asked, 50) << "the others have waited for the server, too";
    isSilent = false;
    // Without a connection no file can be sent ahead, but sendAll() still requires that each of
    // them is told.
    idleconnections::closeAll();
    EXPECT_EQ(sendAll(), 0);
}

// quickFetchAhead() fetches all files at the same time, even if only one connection is open.
TEST_P(Faults, FilesFetchedAheadAreRightOrMissingAndEachToldOnce) {
    constexpr int Count = 3, Size = 20000;
    const auto name = [](int i) { return QString("%1.bin").arg(i); };
    for (int i = 0; i < Count; i++) kit.cloud.put(name(i), noise(Size, random()));
    const auto fetchAll = [&](const std::function<void()>& arrangeTrouble) {
        // First closes what earlier cases have left, so that the download in the next line leaves
        // the only open connection.
        idleconnections::closeAll();
        EXPECT_EQ(0, downloadWhole(kit.cloud.downloadAddress(name(0), scheme), kit.path("a")).code);
        QVector<QuickSource> files;
        for (int i = 0; i < Count; i++)
            files.append({kit.cloud.downloadAddress(name(i), scheme), Size, [] { return true; }});
        // Comes after the download and the addresses: the fault shall strike the fetching, and
        // "expired" needs addresses that exist already.
        arrangeTrouble();
        std::map<int, int> told;
        int fetched = 0;
        quickFetchAhead(files, [&](int i, const std::optional<QByteArray>& content) {
            told[i]++;
            fetched += content.has_value();
            // A missing content is fine under a fault, a wrong one isn't.
            EXPECT_TRUE(!content || *content == kit.cloud.read(name(i)));
        });
        endTrouble();
        EXPECT_EQ(told, (std::map<int, int>{{0, 1}, {1, 1}, {2, 1}}));
        return fetched;
    };
    std::vector<Trouble> cases = troubles;
    cases.insert(cases.end(), lies.begin(), lies.end());
    for (const Trouble& trouble : cases) {
        SCOPED_TRACE(trouble.name);
        fetchAll([&] { arrange(trouble); });
    }
    std::atomic<int> asked{0};
    // Holds back each answer until the server has got all three requests. If the files were
    // fetched one after another, the first request would wait in vain for the others and the check
    // would fail. The counter is atomic because these calls have to overlap.
    const auto answerWhenAllHaveAsked = [&] {
        asked++;
        EXPECT_TRUE(eventually([&] { return asked == Count; }));
    };
    EXPECT_EQ(Count, fetchAll([&] { kit.cloud.before(all, answerWhenAllHaveAsked); }));
}

TEST_P(Faults, LeaveAQuickFetchRightOrEmpty) {
    const QByteArray remote = noise(fileSize);
    kit.cloud.put("a.bin", remote);
    // The size is what the caller believes the file to have. Further down, a size that is too
    // small by one byte must give no content at all.
    const auto fetch = [&](qint64 size) {
        return quickFetch(kit.cloud.downloadAddress("a.bin", scheme), {}, size, [](qint64) { return true; });
    };
    const auto leaveAConnection = [&] {
        ASSERT_EQ(0, downloadWhole(kit.cloud.downloadAddress("a.bin", scheme), kit.path("a")).code);
    };
    std::vector<Trouble> cases = troubles;
    cases.insert(cases.end(), lies.begin(), lies.end());
    for (const Trouble& trouble : cases) {
        SCOPED_TRACE(trouble.name);
        leaveAConnection();
        arrange(trouble);
        const std::optional<QByteArray> bytes = fetch(fileSize);
        endTrouble();
        // There is no code here to tell what went wrong, so the content is either complete and
        // right or absent.
        EXPECT_TRUE(!bytes || *bytes == remote);
    }
    leaveAConnection();
    // Each fetch must read its answer to the end and leave the connection usable, because no
    // download opens a new one in between.
    for (int i = 0; i < 3; i++) EXPECT_TRUE(fetch(fileSize) == remote) << "over one connection";
    EXPECT_FALSE(fetch(fileSize - 1));
    idleconnections::closeAll();
    EXPECT_FALSE(fetch(fileSize));
}

TEST_P(Faults, LeaveAnUploadStoredOrRefused) {
    const QByteArray local = noise(fileSize);
    writeFile(kit.path("a"), local);
    for (int round = 0; round < 2; ++round)
        for (const Trouble& trouble : troubles) {
            SCOPED_TRACE(trouble.name);
            // Each case gets a new upload, so bytes from an earlier attempt can't make this one
            // look complete. It is created before the trouble for the same reason as a download's
            // address.
            const Cloud::Upload task = kit.cloud.newUpload(fileSize, 0, scheme);
            arrange(trouble);
            FileUploader uploader(task.addresses[0], kit.path("a"), 0, fileSize - 1, nullptr);
            const Outcome outcome = upload(uploader);
            kit.cloud.clearFaults();

            EXPECT_TRUE(isAmong(outcome.code, trouble)) << outcome.code;
            EXPECT_EQ(1, outcome.count);
            // A refused upload needs no further check. Only code 0 promises that the cloud can
            // finish the file with the right bytes.
            if (outcome.code != 0) continue;
            EXPECT_EQ(fileSize, outcome.progress);
            ASSERT_TRUE(kit.cloud.finishUpload(task.id, "a.bin"));
            EXPECT_TRUE(local == kit.cloud.read("a.bin"));
        }
}

TEST_P(Faults, AStopEndsATransferAtAnyMoment) {
    const QByteArray bytes = noise(fileSize);
    kit.cloud.put("a.bin", bytes);
    writeFile(kit.path("up"), bytes);
    for (int round = 0; round < 12; ++round) {
        kit.cloud.clearFaults();  // the last round may have ended before its connection was cut
        // Slows the transfer down, so that a stop after 0 to 60 ms may come at its beginning, in
        // its middle or after its end. Hence both 506 and 0 are accepted below.
        kit.cloud.slow(20 * fileSize);
        const int delayMs = int(pick(random, 0, 60));
        SCOPED_TRACE(delayMs);
        writeFile(kit.path("a"), {});
        // In every fourth round the connection is cut, so that the stop may come while the download waits to try again.
        if (round % 4 == 0) kit.cloud.cutAfter(pick(random, 0, fileSize));
        std::atomic<bool> stop{false};
        DownloadPart part{kit.cloud.downloadAddress("a.bin", scheme), kit.path("a"), 0, fileSize - 1};
        part.stopTest = [&] { return stop.load(); };
        // The timer is bound to this object. If the download ends first, the object goes away with
        // the round and the timer doesn't fire; otherwise it would use `stop` after its end or
        // cancel the download of a later round.
        const QObject thisRound;
        QTimer::singleShot(delayMs, &thisRound, [&] {
            // Odd rounds stop through the stop test, even ones by the path, which is spelt "./a"
            // here and must still be recognised as the file "a". The rounds with a cut connection
            // are divisible by four, so they are stopped by the path.
            if (round % 2)
                stop = true;
            else
                FileDownloader::cancelByFilePath(kit.path("./a"));
        });
        const Outcome outcome = download(part);
        EXPECT_TRUE(outcome.code == 506 || outcome.code == 0) << outcome.code;
        EXPECT_EQ(1, outcome.count);
        const qint64 good = qMax<qint64>(0, outcome.progress);
        EXPECT_TRUE(readFile(kit.path("a")).left(int(good)) == bytes.left(int(good)));

        const Cloud::Upload task = kit.cloud.newUpload(fileSize, 0, scheme);
        FileUploader uploader(task.addresses[0], kit.path("up"), 0, fileSize - 1, nullptr);
        // Bound to the uploader, so a late timer can't call stopUpload() on an object that is
        // gone.
        QTimer::singleShot(delayMs, &uploader, [&] { uploader.stopUpload(); });
        const Outcome up = upload(uploader);
        EXPECT_TRUE(up.code == 506 || up.code == 0) << up.code;
        EXPECT_EQ(1, up.count);
    }
}

TEST_P(Faults, OfTheTargetFileAreTold) {
    const QByteArray remote = noise(4_MiB);
    kit.cloud.put("a.bin", remote);
    const QString url = kit.cloud.downloadAddress("a.bin", scheme);

    // A part that begins at byte 1000 needs a file that is already there. The download must not
    // create one, because its beginning would be missing.
    EXPECT_EQ(-1, download({url, kit.path("missing"), 1000, 2000}).code);
    EXPECT_FALSE(QFile::exists(kit.path("missing")));
    writeFile(kit.path("short"), "abc");
    // Both this and the next call want to go on at byte 5000, but the file has only 3 bytes.
    // Writing there would leave a gap that looks like downloaded data.
    EXPECT_EQ(-1, download({url, kit.path("short"), 0, 9999, 5000}).code);
    EXPECT_EQ(-1, downloadWhole(url, kit.path("short"), 5000).code);
    EXPECT_EQ(-1, downloadWhole(url, kit.path("no/such/folder/a")).code);

    for (const bool isReplaced : {false, true}) {
        writeFile(kit.path("a"), {});
        DownloadPart part{url, kit.path("a"), 0, 4_MiB - 1};
        // A file that is open can still be written to after its name was removed. So the writes
        // alone don't show the loss, and neither does the existence of the path if another file
        // has taken it. The 4 MiB give the download enough pieces for the change to come in the
        // middle.
        part.stopTest = inTheMiddle([&] {
            QFile::remove(kit.path("a"));
            if (isReplaced) writeFile(kit.path("a"), "another");
        });
        EXPECT_EQ(-1, download(part).code);
    }
}

TEST_P(Faults, OfTheDiskAreTold) {
    const QByteArray remote = noise(4_MiB);
    kit.cloud.put("a.bin", remote);
    // Writing beyond the limit raises SIGXFSZ, which ends the process by default. If the signal is
    // ignored, the write fails with an error instead, much as on a full disk.
    const auto before = std::signal(SIGXFSZ, SIG_IGN);
    rlimit old{};
    getrlimit(RLIMIT_FSIZE, &old);
    for (const qint64 room : {qint64(1), 1_MiB, 4_MiB - 1}) {  // with the last value only the last write fails
        writeFile(kit.path("a"), {});
        // Only the soft limit is lowered. The hard limit stays, because an ordinary process
        // couldn't raise it again.
        const rlimit tight{rlim_t(room), old.rlim_max};
        setrlimit(RLIMIT_FSIZE, &tight);
        const Outcome outcome = download({kit.cloud.downloadAddress("a.bin", scheme), kit.path("a"), 0, 4_MiB - 1});
        // The limit holds for the whole process, so it is lifted right after the download, before
        // anything else has to write a file.
        setrlimit(RLIMIT_FSIZE, &old);
        EXPECT_EQ(9513, outcome.code);
        EXPECT_FALSE(outcome.isOnDisk);
        EXPECT_EQ(1, outcome.count);
    }
    std::signal(SIGXFSZ, before);
}

INSTANTIATE_TEST_SUITE_P(Everywhere, Faults,
                         testing::Values(std::tuple(DiskKind::SolidState, Cloud::Http),
                                         std::tuple(DiskKind::SolidState, Cloud::Https),
                                         std::tuple(DiskKind::Rotating, Cloud::Http)));

TEST(TransferFaults, TheHeadOfAnAnswerStaysAsItCame) {
    auto* downloader = new FileDownloader("http://127.0.0.1/a", "a", 0, nullptr, nullptr);
    // The downloader is counted by references. This one keeps it alive until release() below, so
    // it must not be deleted directly.
    downloader->addRef();
    // The lines differ in their blanks, one even begins with one. Reading them invites trimming in
    // place, which would change the caller's bytes.
    const QByteArray answer("HTTP/1.1 200 OK\r\n Content-Length: 5\r\nContent-Length:  5\r\n");
    // Built from pointer and size to get a real copy. A plain copy of a QByteArray shares its
    // data, so a change made through the raw pointer would appear in both and the comparison would
    // notice nothing.
    const QByteArray before(answer.constData(), answer.size());
    EXPECT_EQ(downloader->getHeader(answer), 0) << "twice the same length";
    EXPECT_EQ(answer, before);
    downloader->release();
}

// After a stop the caller deletes the file. If the download created it again, nobody would delete it.
TEST(TransferFaults, AStopRightBeforeTheFileIsOpenedLeavesNone) {
    TransferKit kit;
    kit.cloud.put("a.bin", noise(1000));
    writeFile(kit.path("a"), {});
    // The first call removes the file and still answers false, so the download goes on; the second
    // one answers true. This puts the stop between the first question and the opening of the file.
    const auto isStopped = [&, asked = 0]() mutable {  // plays a stop right after the first call
        if (++asked == 1) QFile::remove(kit.path("a"));
        return asked > 1;
    };
    auto* const downloader =
        new FileDownloader(kit.cloud.downloadAddress("a.bin"), kit.path("a"), 0, nullptr, isStopped);
    EXPECT_EQ(506, finishDownload(downloader, [=] { downloader->startDownload(); }).code);
    EXPECT_FALSE(QFile::exists(kit.path("a")));
}

// Gives the file an older time. Otherwise its next change might not show, because file times are coarse.
void makeOlder(const QString& path) {
    QFile file(path);
    // This mode keeps the content, and setFileTime() needs an open file.
    file.open(QIODevice::ReadWrite);
    file.setFileTime(QDateTime::currentDateTime().addSecs(-10), QFileDevice::FileModificationTime);
}

TEST(TransferFaults, AFileThatChangesWhileItIsUploadedIsNotReportedAsStored) {
    TransferKit kit;
    struct Change {
        const char* name;
        std::function<void(const QString&)> make;
        Codes codes;
    };
    // After a cut to 10 bytes the upload may notice either the change or the missing bytes first,
    // so two codes are possible. "replaced" has to stay last, since a check at the end of this
    // test uses the 3 bytes that it leaves.
    const std::vector<Change> changes{
        {"written to",
         [](const QString& path) {
             QFile file(path);
             file.open(QIODevice::ReadWrite);
             file.write("new");
         },
         {509}},
        {"cut", [](const QString& path) { QFile::resize(path, 10); }, {509, 511}},
        {"replaced",
         [](const QString& path) {
             QFile::remove(path);
             writeFile(path, "new");
         },
         {509}},
    };
    for (const Change& change : changes) {
        SCOPED_TRACE(change.name);
        // Written anew for each change, because the change before has spoilt the file. With 20 MiB
        // the upload is still busy when the third call makes the change.
        writeFile(kit.path("a"), noise(20_MiB));
        makeOlder(kit.path("a"));
        const Cloud::Upload task = kit.cloud.newUpload(20_MiB);
        FileUploader uploader(task.addresses[0], kit.path("a"), 0, 20_MiB - 1,
                              inTheMiddle([&] { change.make(kit.path("a")); }));
        const Outcome outcome = upload(uploader);
        EXPECT_TRUE(std::count(change.codes.begin(), change.codes.end(), outcome.code)) << outcome.code;
    }
    FileUploader gone(kit.cloud.newUpload(10).addresses[0], kit.path("none"), 0, 9, nullptr);
    EXPECT_EQ(-1, upload(gone).code);
    // The file now contains "new", which is 3 bytes, but the uploader is told 2. So it has grown
    // since the caller looked at it.
    FileUploader grown(kit.cloud.newUpload(10).addresses[0], kit.path("a"), 2, nullptr);
    EXPECT_EQ(509, upload(grown).code);
}

TEST(TransferFaults, OnlyTheRightCertificateIsTrusted) {
    TransferKit kit;
    kit.cloud.put("a.bin", noise(1000));
    writeFile(kit.path("a"), noise(1000));
    const QString good = kit.cloud.downloadAddress("a.bin", Cloud::Https);
    const QString path = good.mid(good.indexOf('/', 8));
    EXPECT_EQ(0, downloadWhole(good, kit.path("b")).code);
    EXPECT_EQ(13, downloadWhole(kit.cloud.httpsExpired() + path, kit.path("b")).code);
    EXPECT_EQ(13, downloadWhole(kit.cloud.httpsForAnotherHost() + path, kit.path("b")).code);
    // This address leads to the same server, but the certificate only names the form 127.0.0.1. So the connection must
    // be refused, even with the network interface "lo" in the address.
    const QString withInterface = QString(good).replace("127.0.0.1", "[::ffff:127.0.0.1%25lo]");
    EXPECT_EQ(13, downloadWhole(withInterface, kit.path("b")).code);
    FileUploader uploader(kit.cloud.httpsExpired() + path, kit.path("a"), 0, 999, nullptr);
    EXPECT_EQ(13, upload(uploader).code);
    // Withdraws the test's own authority. The first download has succeeded with it, so there may
    // be a connection that was checked under the old rules.
    setExtraCaFile({});
    EXPECT_EQ(13, downloadWhole(good, kit.path("b")).code);  // an open connection isn't trusted any more either
}

// Qt's number for this error is 0, which must not be taken for a success.
TEST(TransferFaults, ARefusedConnectionIsAFailure) {
    TransferKit kit;
    writeFile(kit.path("a"), noise(1000));
    const QString nobody = "http://127.0.0.1:1/a";
    // A part, a whole file and an upload must each report the refusal with the same code.
    EXPECT_EQ(6, download({nobody, kit.path("a"), 0, 999}).code);
    EXPECT_EQ(6, downloadWhole(nobody, kit.path("b")).code);
    FileUploader uploader(nobody, kit.path("a"), 0, 999, nullptr);
    EXPECT_EQ(6, upload(uploader).code);
}

TEST(TransferFaults, AProxyServesOrItsRefusalIsTold) {
    TransferKit kit;
    const QByteArray remote = noise(fileSize);
    kit.cloud.put("a.bin", remote);
    writeFile(kit.path("up"), remote);
    QUrl url(kit.cloud.downloadAddress("a.bin"));
    TestProxy proxy{quint16(url.port())};
    // Since the name can't be resolved otherwise, a transfer that went around the proxy would fail
    // instead of passing unnoticed.
    url.setHost("cloud.test");  // only the proxy knows this host
    auto& wrapper = *Singleton<CProxyWrapper>::instance();
    const auto kinds = {QNetworkProxy::HttpProxy, QNetworkProxy::Socks5Proxy};
    for (const auto kind : kinds) {
        SCOPED_TRACE(kind);
        wrapper.setProxy(QNetworkProxy(kind, "127.0.0.1", proxy.port()));
        EXPECT_EQ(0, downloadWhole(url.toString(), kit.path("b")).code);
        EXPECT_TRUE(remote == readFile(kit.path("b")));
        // Taken after the download, so that only a new connection for the upload could raise the
        // number.
        const int served = proxy.served;
        const Cloud::Upload task = kit.cloud.newUpload(fileSize);
        // The upload's address must name the same host as the download's, because a kept
        // connection only serves the server for which it was opened.
        FileUploader uploader(QUrl(task.addresses[0]).toString().replace("127.0.0.1", "cloud.test"), kit.path("up"), 0,
                              fileSize - 1, nullptr);
        EXPECT_EQ(0, upload(uploader).code);
        EXPECT_TRUE(kit.cloud.finishUpload(task.id, "b.bin"));
        EXPECT_EQ(served, proxy.served);  // the upload has used the download's connection
    }

    // Failures come last: after a failure the library also checks the server through the proxy, which changes `served`.
    idleconnections::closeAll();
    proxy.refuses = true;
    for (const auto kind : kinds) {
        SCOPED_TRACE(kind);
        wrapper.setProxy(QNetworkProxy(kind, "127.0.0.1", proxy.port()));
        // A refusal by a SOCKS proxy counts as one by the server behind it.
        EXPECT_EQ(kind == QNetworkProxy::HttpProxy ? 7 : 6, downloadWhole(url.toString(), kit.path("b")).code);
        // Now the proxy itself can't be reached, since nobody listens on port 1. That gives 7 for
        // both kinds.
        wrapper.setProxy(QNetworkProxy(kind, "127.0.0.1", 1));
        EXPECT_EQ(7, downloadWhole(url.toString(), kit.path("b")).code);
    }
    // The wrapper is a singleton, so its proxy would stay in force for the tests that follow.
    wrapper.setProxy(QNetworkProxy(QNetworkProxy::DefaultProxy));
}

TEST(TransferFaults, AKeptConnectionThatTheServerClosedIsReplacedAtOnce) {
    TransferKit kit;
    SocketExchange::setTiming({60000, 60000, 60000});  // a retry would take longer than the test waits
    kit.cloud.put("a.bin", noise(3000));
    writeFile(kit.path("a"), noise(3000));
    for (const auto scheme : {Cloud::Http, Cloud::Https})
        for (int i = 0; i < 20; ++i) {
            EXPECT_EQ(0, downloadWhole(kit.cloud.downloadAddress("a.bin", scheme), kit.path("b")).code);
            // Odd rounds close the connections before the upload, and rounds not divisible by
            // three close them after it. So round 0 closes none, round 1 closes both times, round
            // 2 only after the upload and round 3 only before it.
            if (i % 2) kit.cloud.dropConnections();
            FileUploader uploader(kit.cloud.newUpload(3000, 0, scheme).addresses[0], kit.path("a"), 0, 2999, nullptr);
            EXPECT_EQ(0, upload(uploader).code);
            if (i % 3) kit.cloud.dropConnections();
        }
}

TEST(TransferFaults, NothingIsLeftAfterThousandsOfSmallTransfers) {
    TransferKit kit;
    kit.cloud.put("a.bin", noise(3000));
    writeFile(kit.path("a"), noise(3000));
    const auto both = [&](Cloud::Scheme scheme) {
        ASSERT_EQ(0, downloadWhole(kit.cloud.downloadAddress("a.bin", scheme), kit.path("b")).code);
        FileUploader uploader(kit.cloud.newUpload(3000, 0, scheme).addresses[0], kit.path("a"), 0, 2999, nullptr);
        ASSERT_EQ(0, upload(uploader).code);
    };
    // One run with each scheme comes before the counting, so that whatever is set up once and
    // kept, such as idle connections, is part of the numbers to compare with.
    for (const auto scheme : {Cloud::Http, Cloud::Https}) both(scheme);
    const int handles = openHandles(), threads = threadCount();
    // 500 rounds with two schemes and two transfers each make 2000 transfers. Even a rare leak
    // should show in the counts.
    for (int i = 0; i < 500; ++i)
        for (const auto scheme : {Cloud::Http, Cloud::Https}) both(scheme);
    const auto isAllGone = [&] { return openHandles() <= handles && threadCount() <= threads; };
    // Waits up to 20 seconds, but only as long as something is left. The checks below then tell
    // the actual numbers.
    for (int i = 0; i < 2000 && !isAllGone(); ++i) QThread::msleep(10);  // the service's sockets close a bit later
    EXPECT_LE(openHandles(), handles);
    EXPECT_LE(threadCount(), threads);
}

TEST(TransferFaults, NoSecretReachesTheLog) {
    TransferKit kit;
    kit.cloud.put("a.bin", noise(fileSize));
    writeFile(kit.path("a"), noise(fileSize));
    // 0 stands for a round without a fault. The other two make the transfers fail, since failures
    // are logged too. The results are ignored, as only the log matters here.
    for (const int status : {0, 403, 500}) {
        if (status) kit.cloud.fail(status, all);
        downloadWhole(kit.cloud.downloadAddress("a.bin"), kit.path("b"), 0,
                      {{"Authorization", kit.cloud.authorisation()}});
        const Cloud::Upload task = kit.cloud.newUpload(fileSize);
        FileUploader uploader(task.addresses[0], task.cdnAddresses[0], kit.path("a"), 0, fileSize - 1, nullptr);
        upload(uploader);
    }
    const QString log = kit.log.text();
    // Shows that the downloads were logged at all. With an empty log the loop below would prove
    // nothing.
    EXPECT_TRUE(log.contains("slicedownload"));
    for (const QString& secret : kit.cloud.secretsHandedOut())
        EXPECT_FALSE(log.contains(secret)) << secret.toStdString();
}

TEST(IdleConnections, AreClosedWhenNobodyWantsThemForAWhile) {
    TransferKit kit;
    kit.cloud.put("a.bin", "text");
    // Has to be set before the download whose connection it concerns. Nothing here calls
    // closeAll(), so the connection must go by itself.
    idleconnections::setKeepTime(std::chrono::milliseconds(1));
    EXPECT_EQ(0, downloadWhole(kit.cloud.downloadAddress("a.bin"), kit.path("a")).code);
    EXPECT_TRUE(eventually([] { return idleconnections::count() == 0; }));
    // The keep time is shared by the whole process; with 1 ms, later tests would lose the
    // connections they rely on.
    idleconnections::setKeepTime(std::chrono::seconds(10));
}
}  // namespace
