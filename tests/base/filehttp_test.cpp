/*
 * Runs FileHttp against a small local server whose answers each test writes itself, down to the
 * raw header lines. Downloads go to a device or a callback, uploads come from a local file, and
 * both can be ended by a progress callback that returns a code other than 0. The return value
 * tells how the transfer went, while getHttpResult() holds the HTTP status and the body of the
 * answer. A refusal such as 403 can therefore come with result 0, and a caller has to look at
 * both.
 */
#include "base/http/filehttp.h"

#include <gtest/gtest.h>

#include <QBuffer>
#include <QFile>
#include <QTemporaryDir>

#include "base/http/transportresult.h"
#include "tests/base/loopbackserver.h"
#include "tests/platform/wholefiles.h"

namespace {
using Answer = LoopbackServer::Answer;
using Request = LoopbackServer::Request;
using Headers = FileHttp::Headers;

// Both ends are inclusive, as in the header: 1000 to 2999 are 2000 bytes. `size` replaces the
// file's length after the slash, for example with "*" for a length the server doesn't know.
QByteArray partial(const QByteArray& file, int first, int last, const QByteArray& size = {}) {
    const QByteArray told = size.isEmpty() ? QByteArray::number(file.size()) : size;
    return LoopbackServer::ok(
        file.mid(first, last - first + 1), "206 Partial Content",
        "Content-Range: bytes " + QByteArray::number(first) + '-' + QByteArray::number(last) + '/' + told + "\r\n");
}

class FileHttpTest : public testing::Test {
protected:
    // Each call overwrites the same file, so a path from an earlier call shows the new content.
    QString localFile(const QByteArray& bytes) {
        writeFile(dir.filePath("local.bin"), bytes);
        return dir.filePath("local.bin");
    }
    QTemporaryDir dir;
    const QByteArray file = noise(5 * 1024 * 1024 + 7);
};
}  // namespace

TEST_F(FileHttpTest, OnlyWhatWasRequestedReachesTheDevice) {
    const QByteArray page = "<html>expired</html>";
    // The device may only get bytes that lie in the requested range. A whole file sent for
    // "bytes=0-99" is usable, and its first 100 bytes are kept. For "bytes=1000-2999" it starts at
    // the wrong place, so nothing is written and the result is RangeIgnored. An answer for
    // 1000-9999 starts correctly and is trimmed to 2000 bytes.
    struct Case {
        const char* name;
        QString range;
        QByteArray answer;
        // `result` is AnswerCut if bytes are missing or if nobody can tell. For the open range
        // "bytes=1000-", an answer of 1000-1999 is too short when the header names a larger file.
        // With "*" as the size the end is unknown, so that counts as cut too.
        int result, status;
        // After a cut, the bytes that did arrive stay in the device, such as "half". Pages of
        // refusals and packed data must not get there.
        QByteArray received;
    } cases[] = {
        {"whole file", "", LoopbackServer::ok(file), 0, 200, file},
        {"its range", "bytes=1000-2999", partial(file, 1000, 2999), 0, 206, file.mid(1000, 2000)},
        {"open range", "bytes=1000-", partial(file, 1000, file.size() - 1), 0, 206, file.mid(1000)},
        {"the whole file for a range", "bytes=1000-2999", LoopbackServer::ok(file), FileHttp::RangeIgnored, 200, ""},
        {"an empty answer for a range", "bytes=1000-", LoopbackServer::ok(""), FileHttp::RangeIgnored, 200, ""},
        {"the whole file for its beginning", "bytes=0-99", LoopbackServer::ok(file), 0, 200, file.left(100)},
        {"another range", "bytes=1000-2999", partial(file, 0, 1999), FileHttp::RangeIgnored, 206, ""},
        {"part of its range", "bytes=1000-2999", partial(file, 1000, 1999), transport::AnswerCut, 206,
         file.mid(1000, 1000)},
        {"part of an open range", "bytes=1000-", partial(file, 1000, 1999), transport::AnswerCut, 206,
         file.mid(1000, 1000)},
        {"a range that ends with the file", "bytes=1000-99999999", partial(file, 1000, file.size() - 1), 0, 206,
         file.mid(1000)},
        {"a longer range", "bytes=1000-2999", partial(file, 1000, 9999), 0, 206, file.mid(1000, 2000)},
        {"part of its range, of a file without end", "bytes=1000-2999", partial(file, 1000, 1999, "*"),
         transport::AnswerCut, 206, file.mid(1000, 1000)},
        {"its range, of a file without end", "bytes=1000-2999", partial(file, 1000, 2999, "*"), 0, 206,
         file.mid(1000, 2000)},
        {"a range that doesn't say how far it goes", "bytes=1000-", partial(file, 1000, 1999, "*"),
         transport::AnswerCut, 206, file.mid(1000, 1000)},
        {"less than it says", "bytes=1000-2999",
         "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes 1000-2999/5000\r\nContent-Length: "
         "4\r\n\r\nhalf",
         transport::AnswerCut, 206, "half"},
        {"a range of all numbers", "bytes=1000-2999",
         LoopbackServer::ok("x", "206 Partial Content", "Content-Range: bytes 1000-9223372036854775807/*\r\n"),
         transport::AnswerCut, 206, "x"},
        {"a range that isn't named", "bytes=1000-2999", LoopbackServer::ok("x", "206 Partial Content"),
         FileHttp::RangeIgnored, 206, ""},
        {"several parts", "bytes=0-2999",
         LoopbackServer::ok("--x", "206 Partial Content",
                            "Content-Type: multipart/byteranges; boundary=x\r\nContent-Range: bytes 0-2/3\r\n"),
         FileHttp::RangeIgnored, 206, ""},
        {"a packed file", "", LoopbackServer::ok("x", "200 OK", "Content-Encoding: gzip\r\n"),
         transport::EncodingUnusable, 200, ""},
        {"another kind of success", "", LoopbackServer::ok(page, "203 Changed On Its Way"), 0, 203, ""},
        {"a packed range", "bytes=1000-2999",
         LoopbackServer::ok("x", "206 Partial Content", "Content-Encoding: gzip\r\n"), transport::EncodingUnusable, 206,
         ""},
        {"a refusal", "bytes=1000-", LoopbackServer::ok(page, "403 Forbidden"), 0, 403, ""},
        {"a redirect", "", LoopbackServer::ok("", "302 Found", "Location: /elsewhere\r\n"), 0, 302, ""},
        {"an endless refusal", "", LoopbackServer::ok(QByteArray(4 << 20, 'x'), "500 Oops"), 0, 500, ""},
        {"a cut file", "", "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf", transport::AnswerCut, 200, "half"},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        // The true ends the connection after these bytes. Without it, the answer that promises 9
        // bytes and sends 4 would stall, as in AStalledTransferEnds, and not count as cut.
        LoopbackServer server([&](const Request&) { return Answer{test.answer, true}; });
        QBuffer device;
        device.open(QIODevice::ReadWrite);
        FileHttp http(server.url());
        EXPECT_EQ(http.getFile(test.range.isEmpty() ? Headers{} : Headers{{"range", test.range}}, device, {}),
                  test.result);
        EXPECT_TRUE(device.data() == test.received) << device.data().size();
        EXPECT_EQ(http.getHttpResult().status, test.status);
        // The endless refusal sends 4 MiB, of which at most 1 MiB may be kept in memory.
        EXPECT_LE(http.getHttpResult().responseBody.size(), 1024 * 1024);
        // Compares in both directions: the page must be in responseBody for 403 and 203, and in no
        // other case.
        EXPECT_EQ(http.getHttpResult().responseBody == page, test.status == 403 || test.status == 203);
    }
}

TEST_F(FileHttpTest, ProgressAndTheDeviceEndADownload) {
    LoopbackServer server([&](const Request&) { return Answer{LoopbackServer::ok(file)}; });
    FileHttp http(server.url());
    qint64 received = 0, last = 0;
    const auto collect = [&](const char*, qint64 size) { received += size; };
    // The callback's code becomes the result of getBuffer(). It stops after more than 1 MiB, and
    // less than 2 MiB of the 5 MiB may have been handed on by then.
    EXPECT_EQ(http.getBuffer({}, collect, [&](qint64 done, qint64) { return done > 1 << 20 ? 506 : 0; }), 506);
    EXPECT_LT(received, 2 << 20);

    received = 0;
    const auto watch = [&](qint64 done, qint64 total) {
        EXPECT_GE(done, last);
        last = done;
        // Before the first byte the total is still unknown and given as 0, so a callback must not
        // divide by it.
        EXPECT_EQ(total, done > 0 ? file.size() : 0);
        return 0;
    };
    EXPECT_EQ(http.getBuffer({}, collect, watch), 0);
    EXPECT_EQ(received, file.size());
    EXPECT_EQ(last, file.size());

    EXPECT_THROW(http.getBuffer({}, [](const char*, qint64) { throw std::runtime_error("full"); }, {}),
                 std::runtime_error);

    // /dev/full can be opened, but writing to it fails as on a full disk.
    QFile full("/dev/full");
    ASSERT_TRUE(full.open(QIODevice::WriteOnly));
    EXPECT_EQ(http.getFile({}, full, {}), FileHttp::DeviceNotWritten);
    // This buffer is never opened, so it refuses every write.
    QBuffer closed;
    EXPECT_EQ(http.getFile({}, closed, {}), FileHttp::DeviceNotWritten);
}

TEST_F(FileHttpTest, AStalledTransferEnds) {
    LoopbackServer server([](const Request& request) -> Answer {
        // Promises 9 bytes, sends 4 and leaves the connection open, so only the client can end the
        // wait.
        if (request.target == "/stall") return {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf"};
        return {LoopbackServer::ok("")};
    });
    FileHttp http(server.url("/stall"));
    http.setStallTime(100);
    EXPECT_EQ(http.getBuffer({}, [](const char*, qint64) {}, {}), transport::TimedOut);
    // A stop must also work while no bytes arrive.
    http.setStallTime(60000);
    int asked = 0;
    // The callback returns 0 twice and 506 on its third call. With the long stall time, this only
    // ends quickly if progress is also asked while nothing arrives.
    EXPECT_EQ(http.getBuffer(
                  {}, [](const char*, qint64) {}, [&](qint64, qint64) { return ++asked > 2 ? 506 : 0; }),
              506);
}

TEST_F(FileHttpTest, SendsFilesAndRanges) {
    Request seen;
    LoopbackServer server([&](const Request& request) {
        seen = request;
        return Answer{LoopbackServer::ok("<result/>", "200 OK", "ETag: \"AB\"\r\n")};
    });
    const QString path = localFile(file);
    FileHttp http(server.url("/up"));
    qint64 last = -1;
    const auto watch = [&](qint64 done, qint64 total) {
        EXPECT_LE(done, total);
        last = done;
        return 0;
    };
    // The upload starts at byte 7 and runs to the end. Progress counts the bytes of this request,
    // not the position in the file, so it ends at file.size() - 7.
    EXPECT_EQ(http.sendFile({{"Range", "bytes=7-"}}, path, 7, watch), 0);
    EXPECT_EQ(seen.method, "POST");
    EXPECT_TRUE(seen.body == file.mid(7));
    EXPECT_EQ(last, file.size() - 7);
    EXPECT_EQ(http.getHttpResult().responseBody, "<result/>");
    EXPECT_TRUE(http.getHttpResult().responseHead.contains("ETag: \"AB\"\r\n"));

    http.setPDSResquest(true);
    // The end is exclusive: 100 to 300 sends 200 bytes. The caller's Content-Length of 1 must give
    // way to the real length, or the server would take one byte for the whole body.
    EXPECT_EQ(http.sendFile({{"Content-Length", "1"}}, path, 100, 300, {}), 0);
    EXPECT_EQ(seen.method, "PUT");
    EXPECT_TRUE(seen.body == file.mid(100, 200));

    EXPECT_EQ(http.sendFileByHttpPut(server.url("/put"), {{"Content-Type", "application/zip"}}, path, {}), 0);
    EXPECT_EQ(seen.target, "/put");
    EXPECT_TRUE(seen.body == file);

    EXPECT_EQ(http.sendFileByMultiPart({{"Content-Type", "multipart/form-data"}, {"x-sign", "s"}}, path, {}), 0);
    // The caller's type has no boundary. It has to be added, because the receiver can't find the
    // parts of the body without it.
    EXPECT_TRUE(seen.headers["content-type"].startsWith("multipart/form-data; boundary="))
        << seen.headers["content-type"].data();
    EXPECT_EQ(seen.headers["x-sign"], "s");
    EXPECT_TRUE(seen.body.contains("filename=\"local.bin\"") && seen.body.contains(file));

    // An empty file is a valid upload, with an announced length of 0 and no error.
    EXPECT_EQ(http.sendFile({}, localFile(""), 0, {}), 0);
    EXPECT_EQ(seen.headers["content-length"], "0");
}

TEST_F(FileHttpTest, ALocalFileThatFailsIsNamedAndNeverSentAsWhole) {
    LoopbackServer server([](const Request&) { return Answer{LoopbackServer::ok("")}; });
    FileHttp http(server.url());
    const QString path = localFile(file);
    EXPECT_EQ(http.sendFile({}, dir.filePath("absent"), 0, {}), FileHttp::LocalFileUnreadable);
    EXPECT_EQ(http.sendFile({}, dir.path(), 0, {}), FileHttp::LocalFileUnreadable);
    EXPECT_EQ(http.sendFile({}, path, 10, file.size() + 1, {}), FileHttp::LocalFileUnreadable);
    // The three failures above are found before anything is sent: the server hasn't seen a single
    // connection.
    EXPECT_EQ(server.connections(), 0);
    // Returns 0 after cutting the file, so the transfer goes on and the missing bytes must be
    // noticed while reading. If the cut itself fails, -1 ends the transfer with another result and
    // the test fails.
    const auto shorten = [&](qint64, qint64) { return QFile::resize(path, 100) ? 0 : -1; };
    EXPECT_EQ(http.sendFile({}, path, 0, shorten), FileHttp::LocalFileUnreadable);
    // localFile() writes the content again, which the cut had reduced to 100 bytes. A code from
    // the callback comes back unchanged and isn't reported as an unreadable file.
    EXPECT_EQ(http.sendFile({}, localFile(file), 0, [](qint64 done, qint64) { return done > 0 ? 509 : 0; }), 509);
}

TEST_F(FileHttpTest, AnAnswerOfSuccessBeforeTheWholeFileIsSentIsAFailure) {
    const QString path = dir.filePath("large.bin");
    QFile large(path);
    // Too large for a connection's buffers, so the answer comes before all bytes are sent.
    ASSERT_TRUE(large.open(QIODevice::WriteOnly) && large.resize(64 << 20));
    // Both answers arrive while most of the 64 MiB are unsent. A 200 can't refer to the whole
    // file, so it becomes SendFailed. A 403 is final whatever was sent, so it counts as a normal
    // answer. The body is kept in both cases.
    for (const auto& [status, result] :
         {std::pair<const char*, int>{"200 OK", transport::SendFailed}, {"403 Forbidden", transport::AnswerArrived}}) {
        const QByteArray answer = LoopbackServer::ok("early", status, "Connection: close\r\n");
        LoopbackServer server([&](const Request&) { return Answer{answer, true}; }, 1000);
        FileHttp http(server.url());
        EXPECT_EQ(http.sendFile({}, path, 0, {}), result) << status;
        EXPECT_EQ(http.getHttpResult().responseBody, "early");
    }
}

// A server refuses a range of an empty file, because the file has no first byte.
TEST_F(FileHttpTest, AnEmptyFileArrivesWhateverRangeWasRequested) {
    QByteArrayList encodings;
    LoopbackServer server([&](const Request& request) {
        encodings += request.headers["accept-encoding"];
        // Refuses each request that has a Range header and answers the others with an empty file.
        return Answer{LoopbackServer::ok("", request.headers.contains("range") ? "416 No" : "200 OK")};
    });
    FileHttp http(server.url());
    QBuffer device;
    device.open(QIODevice::ReadWrite);
    // "bytes=0-0" is refused with 416, then requested again without the range, which gives 200 and
    // the two entries in `encodings`. The caller's "*" is replaced by "identity" both times,
    // because packed bytes would be unusable here.
    const Headers headers{{"Range", "bytes=0-0"}, {"x-Range", "bytes=0-0"}, {"accept-encoding", "*"}};
    EXPECT_EQ(http.getFile(headers, device, {}), 0);
    EXPECT_EQ(http.getHttpResult().status, 200);
    EXPECT_EQ(device.size(), 0);
    EXPECT_EQ(encodings, QByteArrayList({"identity", "identity"}));
    // This range starts behind the first byte, so the caller already has part of the file. The 416
    // must reach it and not be hidden by a second request.
    EXPECT_EQ(http.getFile({{"Range", "bytes=1-"}}, device, {}), 0);
    EXPECT_EQ(http.getHttpResult().status, 416) << "a file that has become shorter";
}

// If the answer was lost, the service may still have done the work.
TEST_F(FileHttpTest, OnlyWhatMayBeRepeatedIsSentAgainAfterALostAnswer) {
    const QString path = localFile(file);
    for (const bool isPut : {true, false}) {
        std::atomic<int> requests{0};
        QByteArray body;
        LoopbackServer server([&](const Request& request) -> Answer {
            // The first upload gets its answer. The second request is received, but its connection
            // ends without one.
            if (++requests == 2) return {"", true};
            body = request.body;
            return {LoopbackServer::ok("")};
        });
        FileHttp http(server.url());
        http.setPDSResquest(isPut);
        EXPECT_EQ(http.sendFile({}, path, 0, {}), 0);
        // A PUT may be repeated, so a third request follows and succeeds. A POST could do its work
        // twice, so the loss is reported as AnswerEmpty after two requests.
        EXPECT_EQ(http.sendFile({}, path, 5, {}), isPut ? 0 : transport::AnswerEmpty);
        EXPECT_EQ(requests, isPut ? 3 : 2);
        // The repeated body must begin at byte 5 again, not where the first attempt stopped
        // reading. For POST, `body` still holds the first upload.
        EXPECT_TRUE(!isPut || body == file.mid(5));
    }
}
