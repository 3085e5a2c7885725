// How an upload reads unusual answers of servers.
#include <gtest/gtest.h>

#include "cloud/src/transfer/idleconnections.h"
#include "cloud/src/transfer/transferrequest.h"
#include "exchanges.h"
#include "scriptedserver.h"
#include "transfer/quicksend.h"

namespace {
// Sends the file by quickSend(), over a connection that seems to be left by an earlier transfer.
bool sendQuickly(const ScriptedServer& server, const QString& path) {
    const QUrl url = transferUrl(server.address("/a"));
    {
        // The block ends the life of this QTcpSocket before quickSend() runs. What remains is the
        // descriptor that takeOver() returned. waitForConnected() must succeed first, because a
        // socket that isn't connected yet has no finished connection to hand over.
        QTcpSocket socket;
        socket.connectToHost(url.host(), quint16(url.port()));
        if (!socket.waitForConnected()) return false;
        const int copy = tcpstream::takeOver(socket.socketDescriptor());
        // The connection is filed under the origin of the same url that quickSend() gets below.
        // Under another origin it would not count as one left by an earlier transfer to this
        // server.
        idleconnections::give(std::make_unique<Connection>(copy, originOf(url)));
    }
    // Each call runs a nested event loop for about 5 ms, so that sockets and timers of this thread
    // get their turn. It returns true every time and so never asks for an end.
    const auto letServerAnswer = [] {
        QEventLoop loop;
        QTimer::singleShot(5, &loop, &QEventLoop::quit);
        loop.exec();
        return true;
    };
    return quickSend(url.toString(), path, QFileInfo(path).size(), letServerAnswer);
}

// An answer with status 200 can still refuse the bytes, in its body. Then the upload must fail.
TEST(Answers, TellWhetherAnUploadIsStored) {
    TransferKit kit;
    writeFile(kit.path("a"), noise(1000));
    const Cloud::Upload task = kit.cloud.newUpload(1000);
    // The range names its last byte too: 0-999 are all 1000 bytes of the file, the same bounds
    // that FileUploader gets below.
    const QMap<QString, QString> headers{{"Authorization", kit.cloud.authorisation()},
                                         {"Range", "bytes=0-999"},
                                         {"contentSize", "1000"},
                                         {"uploadtaskID", task.id}};
    // Builds a new FileUploader for each call, so that no state of the previous answer can
    // influence the next result.
    const auto send = [&] {
        FileUploader uploader(task.address, kit.path("a"), 0, 999, nullptr);
        return upload(uploader, [&] { uploader.startUpload(FileUploader::POST, headers); }).code;
    };
    // The code in the body must come out unchanged as the result of the upload. The page after it
    // has no result code at all, which gives -1. The last send() succeeds without any reset, so
    // neither of the two answers outlasts the request it was meant for.
    kit.cloud.refuse("200000511", {"/upload/"});
    EXPECT_EQ(200000511, send());
    kit.cloud.errorPage({});
    EXPECT_EQ(-1, send());
    EXPECT_EQ(0, send());
}

// Each row is sent twice, by FileUploader, which must return the exact code, and by quickSend(),
// which can only say whether the file is stored.
TEST(Answers, OfAnUploadAreReadInEveryFrame) {
    TransferKit kit;
    writeFile(kit.path("a"), noise(1000));
    // Both bodies are 43 bytes long, or 2b in hexadecimal. The heads and chunk sizes written out
    // below rely on this, so a change of the text needs new numbers there.
    const QByteArray good = "<result><resultCode>0</resultCode></result>",
                     bad = "<result><resultCode>9</resultCode></result>";
    struct Row {
        const char* name;
        QList<QByteArray> pieces;
        bool closes;
        int code;
    };
    // Cuts the answer at awkward places: between \r and \n, and between a chunk and its line
    // break. The body comes in two chunks, of 5 bytes and of the rest, for example 43 - 5 = 38,
    // written as 26. The text after the semicolon is a chunk extension, which a reader has to
    // skip.
    const auto chunked = [](const QByteArray& body) {
        const QByteArray size = QByteArray::number(body.size() - 5, 16);
        return QList<QByteArray>{"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r", "\n5\r\n" + body.left(5) + "\r",
                                 "\n" + size + ";a=b\r\n" + body.mid(5), "\r\n0\r\n", "\r\n"};
    };
    // Where neither a length nor a close marks the end of the body, the result must be found in
    // the bytes that have come, or the upload would wait for nothing. "until the end" cuts the
    // body after 20 bytes, just before the digit of the code. In "no status" the number is 2^32 +
    // 200, which would look like 200 if it were cut to 32 bits. "cut" promises 100 bytes but
    // brings 43, so even its code 0 doesn't count, and the lost connection gives 6.
    for (const Row& row : {
             Row{"nothing told", {"HTTP/1.1 200\r\n\r\n"}, false, 0},
             // Uploads without headers of their own offer to take compressed answers. Then the status alone decides.
             Row{"compressed",
                 {"HTTP/1.1 200\r\nContent-Encoding: gzip\r\nContent-Length: 3\r\n\r\n\x1f\x8b\x08"},
                 false,
                 0},
             Row{"no length", {"HTTP/1.1 200 OK\r\n\r\n", good}, false, 0},
             Row{"refusal without a length", {"HTTP/1.1 200 OK\r\n\r\n", bad}, false, 9},
             Row{"interim",
                 {"HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\nContent-Le", "ngth: 0\r\n\r\n"},
                 false,
                 0},
             Row{"chunked", chunked(good), false, 0},
             Row{"chunked refusal", chunked(bad), false, 9},
             Row{"chunked, told twice",
                 {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked, chunked\r\n\r\n2b\r\n" + good + "\r\n0\r\n\r\n"},
                 false,
                 0},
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
        // quickSend() can't read an answer with two heads. FileUploader then sends the file again.
        EXPECT_EQ(row.code == 0 && row.name != QString("interim"), sendQuickly(server, kit.path("a")));
    }
}

// Each of these answers refuses the upload, or was damaged on the way.
TEST(Answers, ThatCantBeReadConfirmNoUpload) {
    TransferKit kit;
    writeFile(kit.path("a"), noise(1000));
    const QByteArray refusal = "<result><resultCode>9</resultCode></result>", good = "HTTP/1.1 200 OK\r\n",
                     chunked = good + "Transfer-Encoding: chunked\r\n\r\n", length = good + "Content-Length: ";
    struct Row {
        const char* name;
        QByteArray answer;
        // The default -1 stands for an answer that came but can't be read. Rows with 6 lose the
        // connection before the answer is complete, and rows with 9 are readable after all, so
        // that the refusal itself comes through.
        int code = -1;
        bool closes = false;
    };
    // Many rows would look like a success to a lenient reader. "+0" would be the last chunk if a
    // sign were accepted, and of the two lengths 0 and 43 the first would hide the refusal.
    // 10000002b is 2^32 + 43, which becomes the right size when cut to 32 bits. The lengths 44 and
    // 20 miss the real 43 on either side. With chunks and a length together, the chunks count, so
    // the refusal is read. The page fills one chunk of exactly 0x20000 bytes, 6 of them for its
    // tag.
    for (const Row& row : {
             Row{"no chunk size", chunked + "\r\n" + refusal + "\r\n0\r\n\r\n"},
             Row{"chunk size with a sign", chunked + "+0\r\n" + refusal},
             Row{"chunk size isn't a number", chunked + "no\r\n" + refusal + "\r\n0\r\n\r\n"},
             Row{"negative chunk size", chunked + "-2b\r\n" + refusal + "\r\n0\r\n\r\n"},
             Row{"chunk size is too large", chunked + "10000002b\r\n" + refusal + "\r\n0\r\n\r\n"},
             Row{"chunk is longer than its size", chunked + "0001\r\n\n" + refusal + "\r\n0\r\n\r\n"},
             Row{"chunk is cut", chunked + "2b\r\n" + refusal.left(20), 6, true},
             Row{"last chunk is missing", chunked + "2b\r\n" + refusal + "\r\n", 6, true},
             Row{"compressed chunks", good + "Transfer-Encoding: gzip, chunked\r\n\r\n3\r\n\x1f\x8b\x08\r\n0\r\n\r\n"},
             Row{"compressed chunks, told in two lines",
                 good + "Transfer-Encoding: gzip\r\nTransfer-Encoding: chunked\r\n\r\n3\r\n\x1f\x8b\x08\r\n0\r\n\r\n"},
             Row{"chunks and a length",
                 length + "0\r\nTransfer-Encoding: chunked\r\n\r\n2b\r\n" + refusal + "\r\n0\r\n\r\n", 9},
             Row{"length isn't a number", length + "43 bytes\r\n\r\n" + refusal},
             Row{"length is empty", length + "\r\n\r\n" + refusal},
             Row{"two lengths", length + "0\r\nContent-Length: 43\r\n\r\n" + refusal},
             Row{"two lengths in a line", length + "0, 43\r\n\r\n" + refusal},
             Row{"length is too large", length + "44\r\n\r\n" + refusal, 6, true},
             Row{"length is too small", length + "20\r\n\r\n" + refusal},
             Row{"no length", good + "\r\n" + refusal, 9, true},
             Row{"cut head", good + "Content-Len", 6, true},
             Row{"head without its end", good + "Content-Length: 0\r\n", 6, true},
             Row{"line without a colon", good + "Content-Length 0\r\n\r\n"},
             Row{"status without a body", "HTTP/1.1 204 No Content\r\nContent-Length: 43\r\n\r\n" + refusal, 204},
             Row{"a page", chunked + "20000\r\n<html>" + QByteArray(0x20000 - 6, ' ') + "\r\n0\r\n\r\n"},
         }) {
        SCOPED_TRACE(row.name);
        ScriptedServer server({row.answer}, row.closes);
        FileUploader uploader(server.address("/a"), kit.path("a"), 0, 999, nullptr);
        EXPECT_EQ(row.code, upload(uploader).code);
        // Whatever code FileUploader gave, the quick way has to report that the file isn't stored.
        // A true here would lose the upload.
        EXPECT_FALSE(sendQuickly(server, kit.path("a")));
    }
}
}  // namespace
