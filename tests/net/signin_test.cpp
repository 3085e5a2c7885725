// Tickets, web pages that open with a login, and the client's signatures.
#include <QJsonDocument>
#include <QRegularExpression>

#include "liecases.h"
#include "net/mount/cloudmountpdsnet.h"
#include "servicetest.h"

namespace {

using namespace lies;
using Headers = QMap<QByteArray, QByteArray>;

// For requests that return -1 for a wrong answer. If the answer was cut off, they return the HTTP client's code.
const Codes AlwaysMinus{-1, -1, -1, transport::AnswerCut, -1};
// For requests that succeed with every complete answer, because they hand it to the page.
const Codes Anything{0, 0, 0, transport::AnswerCut, 0};

const char* const PageRequest = "POST /a HTTP/1.1\r\nA: b\r\n\r\n{}";

const LieCases signIn(
    Speaks::Pds,
    {{"getTempTicket",
      {AlwaysMinus,
       [](C c, P, F f) { return c.getTempTicket(f.text, f.text); },
       {{"<return>0</return><passID>p</passID>", -1},
        {"<return>0</return><a><![CDATA[]]></a><passID>p</passID>", -1},
        {"<return>0</return><a><![CDATA[t]]></a>", -1},
        {"<return></return><a><![CDATA[t]]></a><passID>p</passID>", -1},
        {"<return>200</return><a><![CDATA[t]]></a><passID>p</passID>", 200}}}},
     {"rsaPublicKeyBywebLogin",
      {AlwaysMinus,
       [](C, P p, F f) { return p.rsaPublicKeyBywebLogin("nonce", f.text); },
       {{R"({"statusCode":200,"data":""})", -1},
        {R"({"statusCode":200,"data":{}})", -1},
        {R"({"statusCode":"0","data":"key"})", -1}}}},
     {"docPreviewLoginReport",
      {AlwaysMinus,
       [](C, P p, F) { return p.docPreviewLoginReport(true, {}); },
       {{R"({"resultCode":0})", -1}, {R"({"resultCode":"200"})", -1}}}},
     {"CloudNet::queryTempTicketV2",
      {Usual,
       [](C c, P, F f) { return c.queryTempTicket("001", f.text); },
       {{good(R"({"resultCode":"104000","token":""})"), 1}, {good(R"({"resultCode":"1","token":"t"})"), 1}}}},
     {"CloudPDSNet::queryTempTicketV2",
      {Usual,
       [](C, P p, F f) { return p.queryTempTicket("001", f.text); },
       {{good(R"({"resultCode":"104000"})"), 1}, {good(R"({"resultCode":"1","token":"t"})"), 1}}}},
     {"CloudNet::queryTempTicketTest",
      {AlwaysMinus, [](C c, P, F f) { return c.queryTempTicketTest("001", f.text); }, {{good("{}"), -1}}}},
     {"CloudNet::vorduna_GetToken",
      {AlwaysMinus, [](C, P, F f) { return CloudNet::vorduna_GetToken(f.text); }, {{good("{}"), -1}}}},
     {"CloudNetBase::queryCalendarVIP",
      {{1, 1, 0, 1, 0},
       [](C c, P, F) {
           int level = 5;
           const qint64 failed = c.queryCalendarVIP(level);
           EXPECT_EQ(level, 5);
           return failed;
       },
       {{R"({"code":200,"data":{}})", 0}}}},
     {"CloudNetBase::passthrough",
      {Anything,
       [](C c, P, F f) {
           return c.passthrough(AccountNetConfig::instance()->values().pdsUrl, PageRequest, f.text, 0, 0);
       }}},
     {"CloudNetBase::albumpassthrough",
      {Anything,
       [](C c, P, F f) {
           return c.albumpassthrough(AccountNetConfig::instance()->values().pdsUrl, PageRequest, f.text, 0, 0);
       }}},
     {"CloudNetPDSBase::passthrough",
      {Anything,
       [](C, P p, F f) {
           return p.passthrough(AccountNetConfig::instance()->values().pdsUrl, PageRequest, f.text, 0, 0);
       }}},
     {"CloudNetPDSBase::albumpassthrough",
      {Anything,
       [](C, P p, F f) {
           return p.albumpassthrough(AccountNetConfig::instance()->values().pdsUrl, PageRequest, f.text, 0, 0);
       }}},
     {"passthroughNotLogin", {Anything, [](C, P, F f) {
                                  return CloudNetBase::passthroughNotLogin(
                                      AccountNetConfig::instance()->values().pdsUrl, PageRequest, f.text, 0, 0);
                              }}}});

}  // namespace

class SignInWire : public LyingTest {
protected:
    SignInWire() {
        logIn();
        change([](NetConfigValues& config) {
            config.deviceId = "id";
            config.deviceInfo = "device";
            config.channel = "channel";
            config.channelSource = "channel source";
            config.source = "source";
            config.system = "system";
            config.clientVersion = "version";
            config.keyServiceClientCode = "1234567";
            config.partnerAppKey = "app key";
            config.testPathPrefix = "/one";
            config.secondTestPathPrefix = "/two";
            config.initialisationVector = "0123456789abcdef";
        });
    }
    ~SignInWire() override { AccountNetConfig::instance()->set({}); }  // other tests use the same settings
    template <class Change>
    static void change(Change next) {
        NetConfigValues config = AccountNetConfig::instance()->values();
        next(config);
        AccountNetConfig::instance()->set(config);
    }
    // Returns the latest request's headers. Values that are new each time become "*".
    Headers sent() const {
        Headers headers = server.last().headers;
        for (const char* ofTheConnection : {"host", "accept-encoding", "content-length"})
            headers.remove(ofTheConnection);
        for (const char* fresh : {"msgid", "timestamp", "signature", "x-kefo-timestamp", "x-kefo-uuid",
                                  "x-kefo-signature", "x-kefo-deviceid"})
            if (headers.contains(fresh)) headers[fresh] = "*";
        return headers;
    }
};

TEST_F(SignInWire, EveryRequestAsItLeaves) {
    const QByteArray login = "Basic " + ("pc:" + Account + ":" + Token).toUtf8().toBase64();
    const QByteArray ticketBody = R"(<?xml version="1.0" encoding="utf-8"?><root><msisdn>)" + Account.toUtf8() +
                                  "</msisdn><token>" + Token.toUtf8() + "</token></root>";
    const QString encrypted = CloudNet::cloudDynamicEncryptPwd(Account);
    const auto status = [&](const char* value) {
        return QJsonDocument(QJsonObject{{"encodeData", encrypted}, {"encodeType", "2"}, {"status", value}}).toJson();
    };
    const Headers presence{{"content-type", "application/json;UTF-8"},
                           {"accept", "application/json"},
                           {"clientid", "hafdy"},
                           {"msgid", "*"},
                           {"timestamp", "*"},
                           {"version", "1.1"},
                           {"signature", "*"}};
    Headers plainPresence = presence;
    plainPresence["clientid"] = "pcapp";
    QString text;
    CloudNet classic(Account);
    CloudPDSNet pds(Account);
    const struct {
        std::function<qint64()> send;
        const char* path;
        QByteArray body;
        Headers headers;
    } cases[] = {
        {[&] { return classic.getTempTicket(text, text); },
         "/tellin/usr/puc/duvezi/sso/gettmpticket.do",
         ticketBody,
         {{"content-type", "application/xml; charset=utf-8"},
          {"accept", "text/javascript"},
          {"x-zuzedi-channelsrc", "channel"}}},
        {[&] { return pds.getTempTicket(text, text); },
         "/tellin/usr/puc/duvezi/sso/gettmpticket.do",
         ticketBody,
         {{"content-type", "application/xml; charset=utf-8"},
          {"accept", "text/javascript"},
          {"x-zuzedi-channelsrc", "channel source"}}},
        {[&] { return classic.queryTempTicket("001", text); },
         "/user/querySpecTokenV2",
         "{\n    \"toSourceId\": \"001\"\n}\n",
         {{"authorization", login},
          {"content-type", "application/json"},
          {"accept", "*/*"},
          {"x-zuzedi-channelsrc", "channel"},
          {"x-deviceinfo", "device"},
          {"x-mm-source", "source"},
          {"x-exproute-code", "routeCode=" + Account.toUtf8() + ",type=2"}}},
        {[&] { return classic.queryTempTicketTest("001", text); },
         "/user-dev/v2/user/querySpecToken",
         R"({"phoneNumber":")" + Account.toUtf8() + R"(","toSourceId":"001"})",
         {{"authorization", login},
          {"content-type", "application/json; charset=utf-8"},
          {"accept", "application/json"},
          {"x-zuzedi-channelsrc", "channel"},
          {"x-deviceinfo", "device"},
          {"x-mm-source", "source"},
          {"x-exproute-code", "routeCode=" + Account.toUtf8() + ",type=2"}}},
        {[&] { return classic.docPreviewLoginReport(true); }, "/openapi/interaction/uploadPCStatus", status("1"),
         plainPresence},
        {[&] { return pds.docPreviewLoginReport(false, server.address() + "/own"); }, "/own/interaction/uploadPCStatus",
         status("0"), presence},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.path);
        test.send();
        EXPECT_EQ(server.last().target, test.path);
        EXPECT_EQ(server.last().body, test.body);
        EXPECT_EQ(sent(), test.headers);
    }
    EXPECT_EQ(server.last().header("msgid"), server.last().header("msgid").toLower());

    CloudNet::vorduna_GetToken(text);
    EXPECT_EQ(server.last().target, "/terminal/token/sso/getToken/v1");
    EXPECT_EQ(sent(), Headers({{"content-type", "application/json;UTF-8"},
                               {"accept", "application/json"},
                               {"x-kefo-appkey", "app key"},
                               {"x-kefo-apptype", "Windows|10.0.0|XDH-21-A1|1|-1|"},
                               {"x-kefo-clientversion", "7.3.4"},
                               {"x-kefo-deviceid", "*"},
                               {"x-kefo-romversion", "Windows-8.1.0-27"},
                               {"x-kefo-timestamp", "*"},
                               {"x-kefo-uuid", "*"},
                               {"x-kefo-versionnum", "1"},
                               {"x-kefo-signature", "*"}}));
    pds.setSessionid("box");
    pds.queryTempTicket("001", text);
    EXPECT_EQ(server.last().header("x-yun-module-type") + server.last().header("x-yun-sbox-session-id"), "101box");
}

TEST_F(SignInWire, EachEnvironmentHasItsPages) {
    const char* const key =
        "MFwwDQYJKoZIhvcNAQEBBQADSwAwSAJBAL1g6sLTVOVzO2oFkTHFWc3SLvHzKOxyVfCYmGnk3g1bLTkQUXkO"
        "KyZ5xzAyn4gLhNCuUTNWg7yEoHOvvpIfhhcCAwEAAQ==";
    const struct {
        int environment, second;
        const char *classicKey, *pdsKey, *first, *orchestrated, *pds;
    } cases[] = {
        {0, 0, "/zavizo/openapi/authentication/key/getRsaPublicKey",
         "/orchestration/auth-rebuild/key/v1.0/getRsaPublicKeyExt",
         "/zavizo/openapi/authentication/singleLogin?clientCode=1234567&",
         "/orchestration/auth/permission/v1.0/singleLogin?",
         "/orchestration/auth-rebuild/permission/v1.0/singleLogin?"},
        {0, 1, "/zavizo/openapi/authentication/key/getRsaPublicKey",
         "/zavizo/openapi/authentication/key/getRsaPublicKey", "/two/auth-rebuild/permission/v1.0/singleLogin?",
         "/two/auth-rebuild/permission/v1.0/singleLogin?", "/two/auth-rebuild/permission/v1.0/singleLogin?"},
        {22, 1, "/one/zavizo/openapi/authentication/key/getRsaPublicKey",
         "/one/auth-rebuild/key/v1.0/getRsaPublicKeyExt",
         "/one/zavizo/openapi/authentication/singleLogin?clientCode=1234567&", "/one/auth/permission/v1.0/singleLogin?",
         "/one/auth-rebuild/permission/v1.0/singleLogin?"},
        {33, 0, "/zavizo/openapi/authentication/key/getRsaPublicKey",
         "/zavizo/openapi/authentication/key/getRsaPublicKey",
         "/zavizo/openapi/authentication/singleLogin?clientCode=1234567&",
         "/orchestration-test/auth/permission/v1.0/singleLogin?",
         "/orchestration-test/auth/permission/v1.0/singleLogin?"},
    };
    server.sayBy([key](const LyingServer::Request& request) -> QByteArray {
        if (request.path.contains("getRsaPublicKey")) return QByteArray(R"({"statusCode":500,"data":")") + key + "\"}";
        return "<root><return>0</return><t><![CDATA[ticket]]></t><passID>pass</passID></root>";
    });
    for (const auto& test : cases) {
        SCOPED_TRACE(test.environment + test.second);
        change([&](NetConfigValues& config) {
            config.environment = test.environment;
            config.secondEnvironment = test.second;
        });
        CloudNet classic(Account);
        CloudPDSNet pds(Account);
        const auto check = [&](auto& client, auto operation, const char* keys, const char* page) {
            QString address;
            EXPECT_EQ((client.*operation)(address), 0);
            EXPECT_EQ(server.last().target, keys);
            EXPECT_TRUE(QRegularExpression("^" + QRegularExpression::escape(server.address() + page) +
                                           "autoLogin=false&encryptMsg=[\\w%]+&sKey=[\\w%]+&redirectUrl=$")
                            .match(address)
                            .hasMatch())
                << address.toStdString();
        };
        check(classic, &CloudNet::webLoginUrl, test.classicKey, test.first);
        check(classic, &CloudNet::webLoginUrlEx, test.classicKey, test.orchestrated);
        check(pds, &CloudPDSNet::webLoginUrlEx, test.pdsKey, test.pds);
    }

    server.say(R"({"statusCode":200,"data":"no key"})");
    QString link = "old";
    EXPECT_NE(CloudPDSNet(Account).webLoginUrlEx(link), 0);
    EXPECT_EQ(CloudPDSNet(Account).getwebLoginRequestEx("message", "0123456789abcdef", "no key"), "");
}

TEST_F(SignInWire, TheMountedDriveAsksTheClassicServiceForItsTicket) {
    change([this](NetConfigValues& config) {
        config.singleSignOnUrl = "http://127.0.0.1:1";  // where nobody listens
        config.classicUrl = config.keyServiceUrl = "http://127.0.0.1";
        config.classicPort = QUrl(server.address()).port();
        config.accountPort = 1;
    });
    server.sayBy([](const LyingServer::Request& request) -> QByteArray {
        if (request.path.contains("getRsaPublicKey")) return R"({"statusCode":200,"data":"key"})";
        return "<root><return>0</return><t><![CDATA[ticket]]></t><passID>pass</passID></root>";
    });
    QString passId, ticket, key;
    CloudMountPDSNet mounted(Account);
    EXPECT_EQ(mounted.getTempTicket(passId, ticket), 0);
    EXPECT_EQ(mounted.rsaPublicKeyBywebLogin("nonce", key), 0);
    EXPECT_EQ(passId + ticket + key, "passticketkey");
    CloudPDSNet personal(Account);
    EXPECT_NE(personal.getTempTicket(passId, ticket), 0);
    EXPECT_NE(personal.rsaPublicKeyBywebLogin("nonce", key), 0);
}

TEST_F(SignInWire, ATicketIsRequestedWithTheNewestLogin) {
    CloudPDSNet client(Account);
    server.sayBy([this](const LyingServer::Request& request) -> QByteArray {
        if (request.body.contains("the next " + Token.toUtf8()))
            return "<root><return>0</return><t><![CDATA[ticket]]></t><passID>pass</passID></root>";
        logIn("the next " + Token);  // a new login, while the first request is on its way
        return "<root><return>200000413</return></root>";
    });
    QString passId, ticket;
    EXPECT_EQ(client.getTempTicket(passId, ticket), 0);
    EXPECT_EQ(passId + ticket, "passticket");
}

TEST_F(SignInWire, PasswordsAreReadableToTheServiceAlone) {
    const QByteArray vector = "0123456789abcdef";
    EXPECT_EQ(CloudNet::AesEncrypt("text", "short", vector), "");
    EXPECT_EQ(CloudNet::AesEncrypt("text", "0123456789abcdef", "short"), "");

    const QString production = CloudNet::cloudDynamicEncryptPwd("text");
    EXPECT_EQ(production, "MDEyMzQ1Njc4OWFiY2RlZmlOO+27tCtuO1CKF62OPnw=") << "as openssl enc makes it";
    EXPECT_EQ(CloudNet::zvbEncryptPwd("text"), production);
    EXPECT_EQ(CloudPDSNet::cloudDynamicEncryptPwd("text"), production);
    change([](NetConfigValues& config) { config.environment = 11; });
    EXPECT_EQ(CloudNet::cloudDynamicEncryptPwd("text"), production);
    EXPECT_NE(CloudNet::zvbEncryptPwd("text"), production);
    EXPECT_EQ(CloudPDSNet::cloudDynamicEncryptPwd("text"), CloudNet::zvbEncryptPwd("text"));
    EXPECT_EQ(CloudNet::cloudDynamicAuthentication(""),
              "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
}

class SignIn : public ServiceTest {
protected:
    // Opens the address as a browser would: the library adds no login to this request.
    static bool isSignedIn(const QString& address) {
        QString page;
        EXPECT_EQ(CloudNetBase::passthroughNotLogin(address, "GET /a HTTP/1.1\r\nA: b\r\n\r\n", page, false, false), 0);
        return page.contains("200 OK") && page.contains(QString("Hello ") + Cloud::Account);
    }
    ~SignIn() override { AccountNetConfig::instance()->set({}); }  // other tests use the same settings
    template <class Change>
    static void change(Change next) {
        NetConfigValues config = AccountNetConfig::instance()->values();
        next(config);
        AccountNetConfig::instance()->set(config);
    }
};

TEST_F(SignIn, EveryPageOpensSignedInAndOnlyOnce) {
    const auto classic = this->classic();
    const auto pds = this->pds();
    const struct {
        const char* what;
        std::function<qint64(QString&)> address;
    } pages[] = {
        {"portal", [&](QString& url) { return classic->webLoginUrl(url); }},
        {"new portal", [&](QString& url) { return classic->webLoginUrlEx(url); }},
        {"portal of the PDS", [&](QString& url) { return pds->webLoginUrlEx(url); }},
        {"customer service", [&](QString& url) { return classic->webLoginAIWebchatUrl(url); }},
        {"shares", [&](QString& url) { return classic->webLoginShareUrl(url); }},
    };
    for (const auto& page : pages) {
        QString address;
        ASSERT_EQ(page.address(address), 0) << page.what;
        EXPECT_TRUE(isSignedIn(address)) << page.what;
        EXPECT_FALSE(isSignedIn(address)) << page.what << ", again";
    }

    change([](NetConfigValues& config) { config.environment = 22; });
    QString address;
    AccountLogin::AccountData record;
    ASSERT_TRUE(AccountManager::instance()->getAccountInfo(Cloud::Account, record));
    record.password = Cloud::Password;
    AccountManager::instance()->storeAccount(record);
    ASSERT_EQ(CloudPDSNet(Cloud::Account).webLoginUrlEx(address), 0);
    EXPECT_TRUE(isSignedIn(address)) << "with the password, in the test environment";
}

TEST_F(SignIn, ATicketNeedsAValidLogin) {
    const auto client = pds();
    service.addAccount(Cloud::Account, "changed elsewhere");
    service.endLogins();
    QString passId = "old", ticket = "old", address = "old";
    EXPECT_EQ(client->getTempTicket(passId, ticket), 200000413);
    EXPECT_EQ(passId + ticket, "oldold");
    EXPECT_NE(client->webLoginUrlEx(address), 0);
    EXPECT_EQ(address, "old");
    EXPECT_EQ(service.requests("getRsaPublicKey"), 0);
    AccountLogin::AccountData record;
    EXPECT_FALSE(AccountManager::instance()->getAccountInfo(Cloud::Account, record)) << "the login has ended";
}

TEST_F(SignIn, SignedRequestsAreBelieved) {
    service.changeAccount(Cloud::Account, [](AccountDetails& details) { details.vipLevel = 3; });
    int level = 0;
    EXPECT_FALSE(classic()->queryCalendarVIP(level));
    EXPECT_EQ(level, 3);
    struct Derived : CloudNet {
        using CloudNet::CloudNet;
        using CloudNet::fillLogHttpHead;
    };
    QMap<QString, QString> headers, noParams;
    Derived(Cloud::Account).fillLogHttpHead(headers, noParams, true, {}, {});
    EXPECT_EQ(headers["QUELBY-SIGN"].split(',').value(3).size(), 32) << "there is always a digest";

    EXPECT_EQ(classic()->docPreviewLoginReport(true), 0);
    EXPECT_TRUE(service.isPresent());
    EXPECT_EQ(pds()->docPreviewLoginReport(false, service.http()), 0);
    EXPECT_FALSE(service.isPresent());

    QString token, next;
    EXPECT_EQ(CloudNet::vorduna_GetToken(token), 0);
    EXPECT_EQ(CloudNet::vorduna_GetToken(next), 0);
    EXPECT_NE(token, next);

    change([](NetConfigValues& config) {
        config.presenceClientKey = config.logServiceKey = "wrong";
        config.partnerAppSecret = "00";
    });
    level = 0;
    classic()->queryCalendarVIP(level);
    EXPECT_EQ(level, 0);
    EXPECT_EQ(classic()->docPreviewLoginReport(true), -1);
    EXPECT_FALSE(service.isPresent());
    EXPECT_EQ(CloudNet::vorduna_GetToken(token), -1);
}
