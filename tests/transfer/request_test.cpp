/*
 * Checks the exact bytes of the requests that downloads and uploads send, and which addresses lead
 * to TLS. For the bytes, a ScriptedServer records the request and refuses it, so no content has to
 * be transferred. The TLS test needs a server with a certificate and uses the kit's cloud instead.
 */
#include <gtest/gtest.h>

#include "exchanges.h"
#include "scriptedserver.h"

namespace {
// The empty body ends the exchange at once, and the code 416 shows that the answer was read.
const QList<QByteArray> refusal{"HTTP/1.1 416 No\r\nContent-Length: 0\r\n\r\n"};

TEST(Request, HasItsFieldsInTheOrderThatServersKnow) {
    TransferKit kit;
    writeFile(kit.path("a"), QByteArray(2000, 'x'));
    // The range is 1000 to 2999 and 500 bytes of it count as done, so the request must begin at
    // 1500. The escapes in the address must arrive unchanged.
    ScriptedServer down(refusal);
    // An address without a scheme is plain HTTP, unless its port is 443.
    EXPECT_EQ(416, download({down.address("/a%20b?s=1%2F2&u=http://x"), kit.path("a"), 1000, 2999, 500}).code);
    EXPECT_EQ(
        "GET /a%20b?s=1%2F2&u=http://x HTTP/1.1\r\nHost: 127.0.0.1\r\nAccept-Encoding: *\r\n"
        "Accept-Language: zh-CN,en,*\r\nUser-Agent: Mozila/5.0\r\nAccept: */*\r\nConnection: keep-alive\r\n"
        "Range: bytes=1500-2999\r\n\r\n",
        down.requests.last());

    ScriptedServer up(refusal);
    // Both ends of the range are included: 10 to 12 are three bytes, hence the length 3 and the
    // body "xxx".
    FileUploader uploader("http://" + up.address("/part"), kit.path("a"), 10, 12, nullptr);
    EXPECT_EQ(416, upload(uploader).code);
    EXPECT_EQ(
        "PUT /part HTTP/1.1\r\nAccept: */*\r\nHost: 127.0.0.1\r\nAccept-Encoding: gzip, deflate, br\r\n"
        "Accept-Language: zh-CN,zh;q=0.9,en;q=0.8\r\nConnection: keep-alive\r\nContent-Length: 3\r\n"
        "Content-Type: application/octet-stream\r\n\r\nxxx",
        up.requests.last());
}

TEST(Request, GivenHeadersReplaceTheDefaultsAndStayInTheirLines) {
    TransferKit kit;
    ScriptedServer listener(refusal);
    // An empty value removes the default line. The line break inside a value must become two
    // spaces, so that it can't begin a header of its own. The given x-Range must not be sent at
    // all.
    EXPECT_EQ(416,
              downloadWhole(listener.address("/a"), kit.path("a"), 0,
                            {{"User-Agent", ""}, {"host", "other"}, {"x-a", "1\r\nx-b: 2"}, {"x-Range", "bytes=7-"}})
                  .code);
    EXPECT_EQ(
        "GET /a HTTP/1.1\r\nHost: 127.0.0.1\r\nAccept-Encoding: *\r\nAccept-Language: zh-CN,en,*\r\n"
        "Accept: */*\r\nConnection: keep-alive\r\nhost: other\r\nx-a: 1  x-b: 2\r\n\r\n",
        listener.requests.last());
}

// If an address has a scheme, only this decides about TLS. A second address in the query must not count.
TEST(Request, GoesOverTlsWhenTheSchemeSaysSo) {
    TransferKit kit;
    kit.cloud.put("a.bin", noise(1000));
    const QString url = kit.cloud.downloadAddress("a.bin", Cloud::Https) + "&back=http://other";
    // mid(5) cuts off "https", so the scheme arrives in capitals, which must make no difference.
    EXPECT_EQ(0, downloadWhole("HTTPS" + url.mid(5), kit.path("a")).code);
    EXPECT_TRUE(kit.cloud.seen().last().secure);
    // No address, a scheme other than HTTP, no host, and only a path: each must fail with -1.
    for (const QString& unusable : {QString(), QString("ftp://127.0.0.1/a"), QString("https://"), QString("/a")})
        EXPECT_EQ(-1, downloadWhole(unusable, kit.path("a")).code) << unusable.toStdString();
}
}  // namespace
