#include <gtest/gtest.h>

#include <thread>

#include "client.h"
#include "service/cloud.h"

namespace {

struct Transfer : testing::Test {
    Answer put(const QString& address, const QByteArray& bytes) {
        return client.send("PUT", address, bytes, {"Content-Type: application/octet-stream"});
    }
    Cloud service;
    Client client;
};

TEST_F(Transfer, RangesAreThoseOfTheFile) {
    service.put("a/b.bin", 1_MiB + 5);
    const QByteArray whole = service.read("a/b.bin");
    ASSERT_EQ(1_MiB + 5, whole.size());
    const struct {
        const char* range;
        int status;
        int offset, length;
        const char* contentRange;
    } cases[] = {
        {"bytes=0-0", 206, 0, 1, "bytes 0-0/1048581"},
        {"bytes=13-524300", 206, 13, 524288, "bytes 13-524300/1048581"},
        {"bytes=1048580-9999999", 206, 1048580, 1, "bytes 1048580-1048580/1048581"},
        {"bytes=1048576-", 206, 1048576, 5, "bytes 1048576-1048580/1048581"},
        {"bytes=-3", 206, 1048578, 3, "bytes 1048578-1048580/1048581"},
        {"bytes=1048581-", 416, 0, 0, ""},
        {"bytes=5-4", 400, 0, 0, ""},
        {"1-2", 400, 0, 0, ""},
    };
    const QString address = service.downloadAddress("a/b.bin");
    EXPECT_EQ(whole, client.get(address).body);
    for (const auto& test : cases) {
        const Answer answer = client.get(address, {QByteArray("Range: ") + test.range});
        EXPECT_EQ(test.status, answer.status) << test.range;
        if (test.status != 206) continue;
        EXPECT_EQ(test.contentRange, answer.headers["content-range"]);
        EXPECT_EQ(whole.mid(test.offset, test.length), answer.body) << test.range;
    }
}

TEST_F(Transfer, AddressesAreGuarded) {
    service.put("a", "bytes");
    const QString address = service.downloadAddress("a");
    EXPECT_EQ(403, client.get(address.left(address.size() - 1)).status);
    EXPECT_EQ(400, client.get(address, {"Authorization: " + service.authorisation()}).status);
    EXPECT_EQ(405, client.send("PUT", address, "x").status);
    service.expireAddresses();
    EXPECT_EQ(403, client.get(address).status);
    const QString second = service.downloadAddress("a");
    service.drive().remove("a");
    EXPECT_EQ(404, client.get(second).status);
}

TEST_F(Transfer, OnlyTheAnnouncedPartsMakeAFile) {
    const QByteArray bytes = QByteArray(700, 'a') + QByteArray(300, 'b');
    const auto upload = service.newUpload(1000, 700);
    ASSERT_EQ(2, upload.addresses.size());
    EXPECT_EQ(400, put(upload.addresses[0], bytes.left(699)).status);
    EXPECT_EQ(403, put(upload.cdnAddresses[0], bytes.left(700)).status);
    EXPECT_EQ(200, put(upload.cdnAddresses[0] + "&yun-sid=7-1700000000000-12", bytes.left(700)).status);
    EXPECT_FALSE(service.finishUpload(upload.id, "c"));
    const Answer last = put(upload.addresses[1], bytes.mid(700));
    EXPECT_EQ(200, last.status);
    EXPECT_TRUE(last.headers["etag"].startsWith('"'));
    EXPECT_TRUE(service.finishUpload(upload.id, "c"));
    EXPECT_EQ(bytes, service.read("c"));
    EXPECT_EQ(404, put(upload.addresses[1], bytes.mid(700)).status);
}

TEST_F(Transfer, AWholeFileGoesOnWhereItStopped) {
    const auto upload = service.newUpload(1000);
    const QByteArray bytes(1000, 'x');
    const QByteArray login = "Authorization: " + service.authorisation();
    const auto post = [&](int offset, const QByteArray& more) {
        return client
            .send("POST", upload.address, bytes.mid(offset),
                  {login, "uploadtaskID: " + upload.id.toLatin1(),
                   "Range: bytes=" + QByteArray::number(offset) + "-999", more})
            .body;
    };
    service.cutAfter(400);
    post(0, "contentSize: 1000");
    EXPECT_FALSE(post(500, "contentSize: 1000").contains("<resultCode>0<"));
    EXPECT_FALSE(post(400, "contentSize: 999").contains("<resultCode>0<"));
    EXPECT_TRUE(post(400, "contentSize: 1000").contains("<resultCode>0<"));
}

TEST_F(Transfer, FaultsStrikeWhereRequested) {
    service.put("a", 3_MiB);
    const QString address = service.downloadAddress("a");
    service.cutAfter(1_MiB + 100);
    Answer answer = client.get(address);
    EXPECT_EQ(CURLE_PARTIAL_FILE, answer.result);
    EXPECT_EQ(1_MiB + 100, answer.body.size());
    EXPECT_EQ(3_MiB, client.get(address).body.size());

    service.resetAfter(10);
    EXPECT_EQ(CURLE_RECV_ERROR, client.get(address).result);

    service.stallAfter(100);
    client.timeoutMs = 200;
    EXPECT_EQ(CURLE_OPERATION_TIMEDOUT, client.get(address).result);
    client.timeoutMs = 20000;

    service.answerRangeWithWholeFile();
    answer = client.get(address, {"Range: bytes=5-6"});
    EXPECT_EQ(200, answer.status);
    EXPECT_EQ(3_MiB, answer.body.size());

    service.clearFaults();
    service.damage();
    EXPECT_NE(service.read("a"), client.get(address).body);
    EXPECT_EQ(service.read("a"), client.get(address).body);
    service.changeHeader("Content-Length", {}, {"/download/"});
    EXPECT_FALSE(client.get(address).headers.contains("content-length"));

    const QString status = service.http() + "/user/status/query";
    service.failNth("/user/status", 2, 503);
    EXPECT_EQ(200, client.post(status, {}).status);
    EXPECT_EQ(503, client.post(status, {}).status);
    EXPECT_EQ(200, client.post(status, {}).status);
    service.loseAnswer({"/user/status"});
    EXPECT_EQ(CURLE_GOT_NOTHING, Client().post(status, {}).result);  // on a reused connection curl would try again
    service.refuse("04010106", {"/user/status"});
    EXPECT_EQ("04010106", client.post(status, {}).code());
    EXPECT_EQ(5, service.requests("/user/status"));
}

TEST(Service, EndsWhileClientsAreBusy) {
    auto service = std::make_unique<Cloud>();
    service->put("a", 1_GiB);
    service->slow(1_MiB, {"/download/", {}, 1, 10});
    service->stallAfter(100 * 1_MiB, {"/download/", {}, 1, Requests::Always});
    const QString address = service->downloadAddress("a");
    std::vector<std::thread> clients;
    for (int i = 0; i < 20; ++i)
        clients.emplace_back([address] {
            Client client;
            EXPECT_NE(CURLE_OK, client.get(address).result);
        });
    while (service->requests("/download/") < 20) std::this_thread::yield();
    service.reset();
    for (std::thread& client : clients) client.join();
}

TEST_F(Transfer, OnlyTheRightCertificateIsGood) {
    client.caFile = service.caFile();
    service.put("a", 5_MiB);
    EXPECT_EQ(service.read("a"), client.get(service.downloadAddress("a", Cloud::Https)).body);
    EXPECT_EQ(CURLE_PEER_FAILED_VERIFICATION, client.get(service.httpsExpired()).result);
    EXPECT_EQ(CURLE_PEER_FAILED_VERIFICATION, client.get(service.httpsForAnotherHost()).result);
    Cloud other;
    EXPECT_EQ(CURLE_PEER_FAILED_VERIFICATION, client.get(other.https()).result);
}

}  // namespace
