// How an upload reads unusual answers of servers.
#include <gtest/gtest.h>

#include "exchanges.h"
#include "scriptedserver.h"

namespace {
// An answer with status 200 can still refuse the bytes, in its body. Then the upload must fail.
TEST(Answers, TellWhetherAnUploadIsStored) {
    TransferKit kit;
    writeFile(kit.path("a"), noise(1000));
    const Cloud::Upload task = kit.cloud.newUpload(1000);
    const QMap<QString, QString> headers{{"Authorization", kit.cloud.authorisation()},
                                         {"Range", "bytes=0-999"},
                                         {"contentSize", "1000"},
                                         {"uploadtaskID", task.id}};
    const auto send = [&] {
        FileUploader uploader(task.address, kit.path("a"), 0, 999, nullptr);
        return upload(uploader, [&] { uploader.startUpload(FileUploader::POST, headers); }).code;
    };
    kit.cloud.refuse("200000511", {"/upload/"});
    EXPECT_EQ(200000511, send());
    kit.cloud.errorPage({});
    EXPECT_EQ(-1, send());
    EXPECT_EQ(0, send());
}

TEST(Answers, OfAnUploadAreReadInEveryFrame) {
    TransferKit kit;
    writeFile(kit.path("a"), noise(1000));
    const QByteArray good = "<result><resultCode>0</resultCode></result>",
                     bad = "<result><resultCode>9</resultCode></result>";
    struct Row {
        const char* name;
        QList<QByteArray> pieces;
        bool closes;
        int code;
    };
    const auto chunked = [](const QByteArray& body) {
        const QByteArray size = QByteArray::number(body.size() - 5, 16);
        return QList<QByteArray>{"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r", "\n5\r\n" + body.left(5) + "\r",
                                 "\n" + size + ";a=b\r\n" + body.mid(5), "\r\n0\r\n", "\r\n"};
    };
    for (const Row& row : {
             Row{"nothing told", {"HTTP/1.1 200\r\n\r\n"}, false, 0},
             Row{"interim",
                 {"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nContent-Le", "ngth: 0\r\n\r\n"},
                 false,
                 0},
             Row{"chunked", chunked(good), false, 0},
             Row{"chunked refusal", chunked(bad), false, 9},
             Row{"until the end", {"HTTP/1.0 200 OK\r\n\r\n" + bad.left(20), bad.mid(20)}, true, 9},
             Row{"refusal", {"HTTP/1.1 200 OK\r\nContent-Length: 43\r\n\r\n", bad}, false, 9},
             Row{"status without its body", {"HTTP/1.1 403 No\r\nContent-Length: 100\r\n\r\n"}, false, 521},
             Row{"no status", {"HTTP/1.1 4294967496 OK\r\nContent-Length: 0\r\n\r\n"}, false, -1},
             Row{"cut", {"HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\n" + good}, true, 6},
         }) {
        SCOPED_TRACE(row.name);
        ScriptedServer server(row.pieces, row.closes);
        FileUploader uploader(server.address("/a"), kit.path("a"), 0, 999, nullptr);
        EXPECT_EQ(row.code, upload(uploader).code);
    }
}
}  // namespace
