#include <gtest/gtest.h>
#include <poll.h>

#include <thread>

#include "exchanges.h"
#include "loopback.h"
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

// Receives parts of a file. Whenever so many bytes have arrived over all connections together, all of them end.
class BadLine {
public:
    BadLine(qint64 partSize, qint64 bytesBetweenCuts)
        : partSize(partSize), bytesBetweenCuts(bytesBetweenCuts), thread([this] { receiveAll(); }) {}
    ~BadLine() {
        isEnding = true;
        thread.join();
    }
    QString address() const { return QString("http://127.0.0.1:%1/part").arg(listener.port); }

private:
    struct Request {
        int socket;
        QByteArray received;
    };

    void receiveAll() {
        const int little = 16 * 1024;  // otherwise the system would receive whole parts in advance
        ::setsockopt(listener.socket, SOL_SOCKET, SO_RCVBUF, &little, sizeof little);
        std::vector<Request> requests;
        for (qint64 left = bytesBetweenCuts; !isEnding; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
            pollfd newcomer{listener.socket, POLLIN, 0};
            if (::poll(&newcomer, 1, 0) > 0) requests.push_back({listener.accept(), {}});
            for (Request& request : requests) left -= receive(request);
            for (size_t i = requests.size(); i-- > 0;) {
                if (left > 0 && !isWhole(requests[i])) continue;
                ::close(requests[i].socket);
                requests.erase(requests.begin() + long(i));
            }
            if (left <= 0) left = bytesBetweenCuts;
        }
        for (const Request& request : requests) ::close(request.socket);
    }
    qint64 receive(Request& request) const {
        char bytes[16 * 1024];
        const ssize_t count = ::recv(request.socket, bytes, sizeof bytes, MSG_DONTWAIT);
        if (count <= 0) return 0;
        request.received.append(bytes, int(count));
        const QByteArray answer = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n";
        if (isWhole(request)) ::send(request.socket, answer.constData(), size_t(answer.size()), MSG_NOSIGNAL);
        return count;
    }
    bool isWhole(const Request& request) const {
        const int headEnd = request.received.indexOf("\r\n\r\n");
        return headEnd > 0 && request.received.size() == headEnd + 4 + partSize;
    }

    const qint64 partSize, bytesBetweenCuts;
    const LoopbackListener listener;
    std::atomic<bool> isEnding{false};
    std::thread thread;
};

TEST(Upload, ArrivesOverALineThatIsCutAgainAndAgain) {
    constexpr int parts = 8;
    TransferKit kit;
    SocketExchange::setTiming({60000, 1});
    SliceTiming::set({5, 20, 1, 1});
    BadLine line(1_MiB, 3_MiB / 2);
    Checkpoints checkpoints;
    writeFile(kit.path("a"), noise(parts * 1_MiB));
    const SlicedUpload upload{kit.path("a"), 1_MiB, [&] {
                                  QStringList addresses;
                                  while (addresses.size() < parts) addresses.append(line.address());
                                  return addresses;
                              }};
    int code = TransferResult::Failed;
    for (int run = 0; run < 3 * parts && code != 0; ++run) code = upload.run(checkpoints);
    EXPECT_EQ(0, code);
    SocketExchange::setTiming({});
}
}  // namespace
