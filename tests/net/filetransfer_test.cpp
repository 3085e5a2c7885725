#include "net/filetransfer.h"

#include <QBuffer>

#include "lyingtest.h"
#include "net/classic/cloudnet.h"
#include "net/pds/cloudpdsnet.h"

class FileTransfer : public LyingTest {
protected:
    FileTransfer() { logIn(); }
    qint64 slice(quint64 begin, quint64 end, const net::TransferProgress& progress = {}) {
        received.clear();
        pieces.clear();
        const auto collect = [&](char* data, qint64 size, qint64 first, qint64 last) {
            EXPECT_EQ(first, qint64(begin) + received.size());
            EXPECT_EQ(last, first + size - 1);
            received.append(data, int(size));
        };
        return CloudPDSNet(Account).slicedownload(server.address(), begin, end, pieces, collect, progress);
    }

    QByteArray received;
    QVector<DownloadBufferInfo> pieces;
};

TEST_F(FileTransfer, OnlyTheFileIsADownload) {
    const QByteArray bytes = noise(10 << 20);
    const struct {
        int status;
        quint64 begin;
        qint64 code;
    } cases[] = {{200, 0, 0}, {200, 1, 1}, {206, 1, 0}, {404, 0, 9438}, {403, 0, 1}, {302, 0, 1}, {203, 0, 1}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.status);
        server.say(bytes, test.status);
        QFile file(dir.filePath(QString::number(test.status)));
        ASSERT_TRUE(file.open(QIODevice::ReadWrite | QIODevice::Truncate));
        EXPECT_EQ(CloudPDSNet(Account).downloadEx(server.address(), test.begin, file, {}, false, {}), test.code);
        EXPECT_EQ(file.size(), test.code == 0 ? bytes.size() : 0);
        EXPECT_EQ(slice(test.begin, test.begin + quint64(bytes.size()) - 1), test.code);
        EXPECT_TRUE(test.code != 0 || received == bytes);
    }
}

TEST_F(FileTransfer, ASliceComesInPiecesAndWhole) {
    const QByteArray bytes = noise(10 << 20);
    server.say(bytes);
    EXPECT_EQ(slice(0, quint64(bytes.size()) - 1), 0);
    ASSERT_EQ(pieces.size(), 3);
    EXPECT_EQ(pieces[0].size, 4 << 20);
    EXPECT_EQ(pieces[2].begin, 8 << 20);
    EXPECT_NE(slice(0, quint64(bytes.size())), 0) << "a byte is missing";

    server.requests = 0;
    EXPECT_EQ(slice(0, 9, [](qint64, qint64, qint64) { return 506; }), 506);
    EXPECT_EQ(slice(9, 0), 1);
    EXPECT_EQ(server.requests, 0);
}

TEST_F(FileTransfer, AnUploadEndsWhenItsFileChanges) {
    const QString path = put("local.bin", noise(9 << 20));
    CloudPDSNet client(Account);
    CloudNetUploadFilePDSRequest request;
    request.url = server.address() + "/?a=b";
    request.totalSize = 9 << 20;
    EXPECT_EQ(client.uploadEx(path, request, {}, true), 1) << "no task";
    request.taskId = "task";
    request.pos = request.totalSize;
    EXPECT_EQ(client.uploadEx(path, request, {}, true), 0);
    EXPECT_EQ(server.requests, 0) << "everything was there";

    request.pos = 0;
    const auto change = [&](qint64, qint64, qint64) {
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::Append));
        file.write("!");
        return 0;
    };
    EXPECT_EQ(client.uploadEx(path, request, change, true), net::LocalFileChanged);
    EXPECT_EQ(client.uploadEx(dir.filePath("missing"), request, {}, true), net::LocalFileUnreadable);

    server.requests = 0;
    EXPECT_EQ(client.uploadEx(path, request, {}, true), net::LocalFileChanged) << "it has grown";
    CloudNetUploadFileRequest classic;
    classic.url = request.url;
    classic.taskID = "task";
    classic.totalSize = request.totalSize;
    CloudNet classicClient(Account);
    classicClient.login();
    EXPECT_EQ(classicClient.uploadEx(path, classic, {}, false), net::LocalFileChanged);
    EXPECT_EQ(server.requests, 0);
    request.totalSize = QFileInfo(path).size();
    server.say("no", 403);
    EXPECT_EQ(client.uploadEx(path, request, {}, true), 1);

    SliceUploadInfo part;
    part.uploadUrl = request.url;
    part.rangeEnd = 99;
    part.etag = "KNOWN";
    for (const auto& [answer, code] : {std::pair("", 0),
                                       {"kept", 0},
                                       {"<html>a proxy wants a login</html>", 1},
                                       {"<result><resultCode>0</resultCode></result>", 0},
                                       {"<result><resultCode>9</resultCode></result>", 9}}) {
        server.say(answer);
        EXPECT_EQ(client.uploadEx(path, request, {}, true), code) << answer;
        EXPECT_EQ(client.multipartUpload(path, request, part, {}, true), code) << answer;
        EXPECT_EQ(part.etag, "KNOWN") << "no answer has one";
    }
}
