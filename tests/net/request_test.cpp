// Unusual options of a `Request`, and of the call that sends it.
#include "net/request.h"

#include <future>

#include "base/http/transportresult.h"
#include "lyingtest.h"
#include "net/classic/cloudnet.h"
#include "net/patience.h"
#include "net/pds/cloudpdsnet.h"
#include "net/spaces/cloudgroupnet.h"

namespace {
struct Client : CloudPDSNet {
    using CloudPDSNet::CloudPDSNet;
    using CloudPDSNet::send;
};
const Call Empty{QByteArray()};
}  // namespace

class RequestTest : public LyingTest {};

TEST_F(RequestTest, ACallMayNameACompleteAddress) {
    const Request page = Request("page", "/unused").login(Request::Login::Anyone).envelope(Request::Envelope::None);
    const QByteArray picture("P\0NG", 4);
    server.say(picture);
    Reply reply;
    EXPECT_EQ(GuestClient().send(page, Call(Empty).at(server.address() + "/a/b?id=1&c=%2F").get(), reply), 0);
    EXPECT_EQ(server.last().method, "GET");
    EXPECT_EQ(server.last().target, "/a/b?id=1&c=%2F");
    EXPECT_EQ(reply.bytes, picture);
    EXPECT_TRUE(reply.head.startsWith("HTTP/1.1 200"));

    server.requests = 0;
    for (const char* nowhere : {"", "/a/b", "https:///a"}) {
        EXPECT_EQ(GuestClient().send(page, Call(Empty).at(nowhere)), net::Failed);
        EXPECT_EQ(GuestClient().send(page, Call(Empty).to(QString(nowhere))), net::Failed);
    }
    EXPECT_EQ(server.requests, 0);
}

TEST_F(RequestTest, ACallMayHaveATimeLimitOfItsOwn) {
    const Request page = Request("page", "/").login(Request::Login::Anyone);
    std::promise<void> end;
    server.sayBy([ended = end.get_future().share()](const LyingServer::Request&) {
        ended.wait_for(std::chrono::seconds(20));
        return QByteArray();
    });
    EXPECT_EQ(GuestClient().send(page, Call(Empty).to(server.address()).within(50)), transport::TimedOut);
    end.set_value();
}

TEST_F(RequestTest, ALoginIsWatchedWhereverItTravels) {
    const Request inHeader = Request("header", "/")
                                 .headers(Request::HeaderSet::LoginOnly)
                                 .header("Accept", "*/*")
                                 .envelope(Request::Envelope::None);
    const Request inBody = Request(inHeader, "body").headers(Request::HeaderSet::None).tokenInBody();
    const Request elsewhere = Request(inHeader, "elsewhere").headers(Request::HeaderSet::None);
    const auto refuse = [](const Reply&) { return qint64(4006); };
    server.say("no");
    for (const Request* type : {&inHeader, &inBody, &elsewhere}) {
        const QString token = Token + type->name;
        logIn(token);
        EXPECT_EQ(Client(Account).send(*type, Call(QJsonObject{{"token", token}}).with("x-note", "1").reading(refuse)),
                  4006);
        AccountLogin::AccountData record;
        EXPECT_EQ(AccountManager::instance()->getAccountInfo(Account, record), type == &elsewhere) << type->name;
        EXPECT_EQ(server.last().headers.contains("authorization"), type == &inHeader);
        EXPECT_EQ(server.last().header("accept") + server.last().header("x-note"), "*/*1");
    }
}

TEST_F(RequestTest, ARefusedBatchTaskEndsNoLogin) {
    const Request other = Request("other", "/openApi/other").envelope(Request::Envelope::ClassicJson);
    server.say(R"({"result":{"resultCode":"11000005"}})");
    logIn();
    AccountLogin::AccountData record;
    QString taskId;
    EXPECT_EQ(CloudGroupNet(Account).createAsyncTaks({}, taskId), 1809011908);
    EXPECT_TRUE(AccountManager::instance()->getAccountInfo(Account, record));
    EXPECT_EQ(Client(Account).send(other, Empty), 11000005);
    EXPECT_FALSE(AccountManager::instance()->getAccountInfo(Account, record));
}

TEST_F(RequestTest, ATokenThatWasWrittenIntoABodyBeforeTheNextLoginSaysNothingOfThatOne) {
    const Request type = Request("body", "/").headers(Request::HeaderSet::None).tokenInBody();
    logIn();
    Client client(Account);
    const Call call(QJsonObject{{"token", Token}});
    logIn("the next " + Token);
    server.say(R"({"code":"4006"})");
    EXPECT_EQ(client.send(type, call), 4006);
    AccountLogin::AccountData record;
    EXPECT_TRUE(AccountManager::instance()->getAccountInfo(Account, record));
}

// The service may forget an upload that it has refused to complete.
TEST_F(RequestTest, AnUploadFailsWithTheReasonOfItsFirstRefusal) {
    logIn();
    server.sayBy([this](const LyingServer::Request&) -> QByteArray {
        return server.requests == 1 ? R"({"code":"04000022"})" : R"({"code":"04000010"})";
    });
    server.requests = 0;
    const Patience patience([] { return false; });
    CloudNetUploadPDSResponse upload;
    EXPECT_EQ(CloudPDSNet(Account).uploadComplete(upload, PersonalSpace), 4000022);
}

// Answers write the same success in several ways.
TEST_F(RequestTest, ASuccessIsKnownInEveryForm) {
    logIn();
    CloudNet classic(Account);
    ASSERT_EQ(classic.login(), 0);
    server.say(R"(<result resultCode="0000"/>)");
    EXPECT_EQ(classic.delUploadtask("task"), 0);
    server.say(R"(<?xml version="1.0"?><answer><result resultCode="0"><x/></result></answer>)");
    EXPECT_EQ(classic.renameDir("id", "name"), 0);
    EXPECT_EQ(classic.delUploadtask("task"), 1) << "here it has to be the root";

    CloudPDSNet pds(Account);
    QString domain;
    int cutover, platform, asset, status = 0;
    server.say(R"({"code":"0","data":{"userDomainId":"d"}})");
    EXPECT_FALSE(pds.getUserStatus(Account, domain, cutover, platform, asset));
    EXPECT_NE(pds.EnterRecycleBin(unused), 0) << "here only 0000 will do";
    for (const char* answer :
         {R"({"resultCode":200,"resultData":{"status":1}})", R"({"resultCode":"0","resultData":{"status":1}})",
          R"({"resultData":{"status":1}})", R"({"resultCode":"","resultData":{"status":1}})"}) {
        server.say(answer);
        EXPECT_EQ(pds.getGetAImouseStatus({}, "domain", status), 0) << answer;
        EXPECT_EQ(status, 1);
    }
}
