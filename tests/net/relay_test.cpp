// Requests that the host's pages write: what is sent, what the page gets, and what the library stores from the answer.
#include <functional>

#include "lyingtest.h"
#include "net/classic/cloudnet.h"
#include "net/pds/cloudpdsnet.h"
#include "servicetest.h"

namespace {

using Headers = QMap<QByteArray, QByteArray>;

QString pageRequest(const QString& method, const QString& target, const QString& headers = "X-Page: 1\r\n",
                    const QString& body = {}) {
    return method + " " + target + " HTTP/1.1\r\n" + headers + "\r\n" + body;
}

enum class By { Classic, ClassicAlbum, Pds, PdsAlbum, Nobody };

struct Outcome {
    qint64 code;
    QString answer;
};

}  // namespace

class RelayTest : public LyingTest {
protected:
    RelayTest() {
        logIn();
        NetConfigValues config = AccountNetConfig::instance()->values();
        config.deviceId = "id";
        config.deviceInfo = "device";
        config.clientInfo = "client";
        config.channel = "channel";
        config.appChannel = "app channel";
        config.source = "source";
        config.marketSource = "market";
        AccountNetConfig::instance()->set(config);
    }
    static Outcome relay(By by, const QString& url, const QString& request, bool xmlToJson = false,
                         bool toBase64 = false, int businessType = -1) {
        Outcome outcome{0, "untouched"};
        CloudNet classic(Account);
        CloudPDSNet pds(Account);
        if (businessType >= 0) classic.setBusinessType(businessType);
        const auto send = [&](auto&& operation) {
            outcome.code = operation(url, request, outcome.answer, xmlToJson, toBase64);
        };
        switch (by) {
            case By::Classic: send([&](auto&&... all) { return classic.passthrough(all...); }); break;
            case By::ClassicAlbum: send([&](auto&&... all) { return classic.albumpassthrough(all...); }); break;
            case By::Pds: send([&](auto&&... all) { return pds.passthrough(all...); }); break;
            case By::PdsAlbum: send([&](auto&&... all) { return pds.albumpassthrough(all...); }); break;
            case By::Nobody: send(CloudNetPDSBase::passthroughNotLogin); break;
        }
        return outcome;
    }
    ~RelayTest() override { AccountNetConfig::instance()->set({}); }  // other tests use the same settings
    static void inEnvironment(int environment, const QString& testUrl) {
        NetConfigValues config = AccountNetConfig::instance()->values();
        config.environment = environment;
        config.testUrl = testUrl;
        config.albumUrl = "http://photos.invalid";
        AccountNetConfig::instance()->set(config);
    }
    Headers sent() const {
        Headers headers = server.last().headers;
        for (const char* ofTheConnection : {"host", "accept-encoding", "accept"}) headers.remove(ofTheConnection);
        return headers;
    }
    const QByteArray login = "Basic " + ("pc:" + Account + ":" + Token).toUtf8().toBase64();
};

TEST_F(RelayTest, EveryRequestAsItLeaves) {
    const Headers classic{{"authorization", login},          {"x-yun-api-version", "v1"},
                          {"x-yun-module-type", "100"},      {"x-yun-client-info", "device"},
                          {"x-yun-app-channel", "channel"},  {"x-yun-svc-type", "1"},
                          {"x-yun-market-source", "source"}, {"x-page", "1"}};
    const Headers pds{{"authorization", login},
                      {"x-yun-api-version", "v1"},
                      {"x-yun-module-type", "100"},
                      {"x-yun-client-info", "client"},
                      {"x-yun-app-channel", "app channel"},
                      {"x-yun-svc-type", "1"},
                      {"x-yun-op-type", "1"},
                      {"x-yun-device-id", "id-ENDIN"},
                      {"x-yun-market-source", "market"},
                      {"x-page", "1"}};
    const Headers mounted{{"authorization", login},
                          {"x-yun-api-version", "v1"},
                          {"x-yun-client-info", "client"},
                          {"x-yun-app-channel", "app channel"},
                          {"x-yun-market-source", "market"},
                          {"x-useragent", "PC"},
                          {"x-page", "1"}};
    const auto with = [](Headers headers, const Headers& more) {
        for (auto it = more.begin(); it != more.end(); ++it) headers[it.key()] = it.value();
        return headers;
    };
    const auto without = [](Headers headers, const char* name) {
        headers.remove(name);
        return headers;
    };
    const Headers bare{{"authorization", login}, {"x-page", "1"}};

    const struct {
        By by;
        const char* path;    // the path that the library requests
        const char* target;  // the path that the page has written in its request; only affects the headers
        Headers headers;
    } cases[] = {
        {By::Classic, "/a?b=%2F", "/a", classic},
        {By::Classic, "/note/a", "/a", bare},
        {By::Classic, "/note/a", "/firstApplySecMail", with(bare, {{"x-yun-api-version", "v2"}})},
        {By::Classic, "/a", "/getCommonPathByPhone", with(classic, {{"authtype", "1"}})},
        {By::ClassicAlbum, "/note/a", "/getCommonPathByPhone", classic},
        {By::Pds, "/a", "/a", pds},
        {By::Pds, "/note/a", "/a", bare},
        {By::Pds, "/mount/note", "/a", with(mounted, {{"x-yun-device-id", "id-ENDIN"}, {"x-yun-module-type", "103"}})},
        {By::Pds, "/convertPdf", "/a", with(without(pds, "x-yun-api-version"), {{"x-deviceinfo", "client"}})},
        {By::Pds, "/a", "/getWpsUrl", with(pds, {{"x-deviceinfo", "client"}})},
        {By::Pds, "/a", "/safebox/applySecMail", with(pds, {{"x-yun-api-version", "v2"}})},
        {By::Pds, "/a", "/queryBatchOprTaskDetail-2222",
         with(pds, {{"x-deviceinfo", "client"}, {"api-version", "v2"}})},
        {By::Pds, "/a", "/queryBatchOprTaskDetail", pds},
        {By::PdsAlbum, "/note/a", "/getCommonPathByPhone", pds},
        {By::PdsAlbum, "/mount/a", "/a", mounted},
        {By::Nobody, "/note/a%2f%41%7e?b=%2f%41", "/getCommonPathByPhone", {{"x-page", "1"}}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(QString("%1 %2 %3").arg(int(test.by)).arg(test.path, test.target).toStdString());
        EXPECT_EQ(relay(test.by, server.address() + test.path, pageRequest("GET", test.target)).code, 0);
        EXPECT_EQ(server.last().method, "GET");
        EXPECT_EQ(server.last().target, test.path);
        EXPECT_EQ(sent(), test.headers);
    }
}

TEST_F(RelayTest, AddressesOfProductionGoWhereTheClientIs) {
    const auto pathOf = [&](By by, const QString& url, const QString& request, int businessType = -1) {
        const int before = server.requests;
        relay(by, url, request, false, false, businessType);
        return server.requests == before ? QByteArray("elsewhere") : server.last().target;
    };
    const QString get = pageRequest("GET", "/a");
    EXPECT_EQ(pathOf(By::Classic, "http://photos.invalid/a", get), "elsewhere");
    inEnvironment(22, server.address());
    EXPECT_EQ(pathOf(By::Classic, "https://photos.invalid:99/a?b=1", get), "/a?b=1");
    EXPECT_EQ(pathOf(By::Pds, "https://photos.invalid/a?b=1", get), "/a?b=1");
    EXPECT_EQ(pathOf(By::Pds, "https://others.invalid/a", get), "elsewhere");
    EXPECT_EQ(pathOf(By::Nobody, "https://photos.invalid/a", get), "elsewhere");
    inEnvironment(0, {});
    EXPECT_EQ(pathOf(By::Classic, "http://photos.invalid/group", get, GroupSpace), "/group");
}

TEST_F(RelayTest, TheLengthTheHostAndTheLoginOfAPagesRequestAreReplaced) {
    const QString headers =
        "Host: elsewhere:80\r\nCONTENT-LENGTH: 999\r\nReferer: http://a:1/b\r\nauthorization: Basic page\r\n";
    EXPECT_EQ(relay(By::Pds, server.address() + "/a", pageRequest("post", "/a", headers, "h\u00e9\r\n\r\nllo")).code,
              0);
    EXPECT_EQ(server.last().method, "POST");
    EXPECT_EQ(server.last().body, QString("h\u00e9\r\n\r\nllo").toUtf8());
    EXPECT_EQ(server.last().header("content-length"), "10");
    EXPECT_EQ(server.last().header("referer"), "http://a:1/b");
    EXPECT_EQ(server.last().header("authorization"), login);
    EXPECT_TRUE(server.address().endsWith(server.last().header("host")));
}

TEST_F(RelayTest, ATextThatIsNoRequestIsntSent) {
    const QString texts[] = {
        "",
        "GET /a HTTP/1.1",
        "\r\nGET /a HTTP/1.1\r\nA: b\r\n\r\n",
        "GET  /a HTTP/1.1\r\nA: b\r\n\r\n",
        "GET /a HTTP/1.1\r\nA: b",
        "GET /a HTTP/1.1\r\nno colon\r\n\r\n",
        "GET /a HTTP/1.1\r\nHost: a\r\n\r\n",
        "GET /a HTTP/1.1\r\nHost : other\r\n\r\n",    // some servers would read this as a host
        "GET /a HTTP/1.1\r\nA\nHost: other\r\n\r\n",  // one line for the library, but two for some servers
        "GET /a HTTP/1.1\r\nTransfer Encoding: b\r\n\r\n",
        pageRequest("PUT", "/a"),
        pageRequest("Post", "/a"),
    };
    for (const QString& text : texts) {
        for (const By by : {By::Classic, By::ClassicAlbum, By::Pds, By::PdsAlbum, By::Nobody}) {
            const Outcome outcome = relay(by, server.address(), text);
            EXPECT_EQ(outcome.code, 1) << text.toStdString();
            EXPECT_EQ(outcome.answer, "untouched");
        }
    }
    AccountManager::instance()->deleteLoginAccount(Account);
    EXPECT_EQ(relay(By::Pds, server.address(), pageRequest("GET", "/a")).code, net::NoToken);
    EXPECT_EQ(server.requests, 0);
}

TEST_F(RelayTest, ALineBreakInAHeaderOrAddressStaysInside) {
    const QString headers = "X-Note: a\nX-More: b\r\nX-Page: c\rd\r\n";
    relay(By::Classic, server.address() + "/a\r\nX-More: 1\r\n\r\n", pageRequest("GET", "/a", headers));
    EXPECT_EQ(server.last().header("x-note"), "a X-More: b");
    EXPECT_EQ(server.last().header("x-page"), "c d");
    EXPECT_FALSE(server.last().headers.contains("x-more"));
}

// The service carries out a request even if its answer gets lost. So a second try could make a second copy.
TEST_F(RelayTest, AChangeIsOnlyRepeatedIfItCantHaveArrived) {
    const struct {
        const char* method;
        const char* path;
        const char* body;
        int tries;
    } cases[] = {
        {"POST", "/file/batchCopy", "{}", 1},
        {"POST", "/getter/unknown", "{}", 1},
        {"POST", "/openApi/getFileUploadURLV3", "{}", 1},
        {"POST", "/devapp/IBatchOprTask", "<?xml version=\"1.0\"?><createBatchOprTask/>", 1},
        {"POST", "/devapp/ICatalog", "<?xml version=\"1.0\"?>\n<getDisk><a/></getDisk>", 3},
        {"POST", "/file/list?a=/b", "{}", 3},
        {"POST", "/safebox/login", "{}", 3},
        {"GET", "/file/batchCopy", "", 3},
    };
    server.sayHalfOf("an answer that is cut");
    for (const auto& test : cases) {
        for (const By by : {By::Classic, By::ClassicAlbum, By::Pds, By::PdsAlbum}) {
            SCOPED_TRACE(QString("%1 %2 %3").arg(int(by)).arg(test.path, test.body).toStdString());
            const QString request = pageRequest(test.method, "/a", "A: b\r\n", test.body);
            server.requests = 0;
            const Outcome outcome = relay(by, server.address() + test.path, request);
            EXPECT_NE(outcome.code, 0);
            EXPECT_EQ(outcome.answer, "untouched");
            EXPECT_EQ(server.requests, test.tries);

            const LoggedLines log;
            relay(by, "http://127.0.0.1:1" + QString(test.path), request);  // nobody listens there
            EXPECT_EQ(log.with("request send failing").size(), 3);
        }
    }
}

TEST_F(RelayTest, AChangeArrivesEvenIfTheKeptConnectionIsDead) {
    server.say("{}");
    server.breakKeptConnections();
    for (const char* path : {"/file/list", "/file/batchCopy"})
        EXPECT_EQ(relay(By::Pds, server.address() + path, pageRequest("POST", "/a", "A: b\r\n", "{}")).code, 0) << path;
}

TEST_F(RelayTest, TheAnswerHasTheFormThatThePageRequested) {
    const QByteArray picture("\0PNG\xff", 5);
    const QByteArray xml = R"(<?xml version="1.0"?><result code="0"><a>b</a></result>)";
    const struct {
        QByteArray words;
        bool xmlToJson, toBase64;
        QString body;  // the body that the page gets; null: none
    } cases[] = {
        {R"({"a":"xml"})", true, false, R"({"a":"xml"})"},
        {xml, true, false, R"({"result":{"a":"b","code":"0"}})"},
        {xml, false, false, xml},
        {"page with <xml", true, false, "page with <xml"},
        {"xml", true, false, "xml"},
        {picture, false, true, picture.toBase64()},
        {picture, false, false, {}},
        {"", true, true, {}},
    };
    for (const auto& test : cases) {
        server.say(test.words);
        for (const char* method : {"GET", "POST"}) {
            SCOPED_TRACE(QString("%1 %2").arg(method, test.body).toStdString());
            const QString bare = test.body.isNull() ? QString() : "\r\n" + test.body;
            const auto get = [&](By by) {
                return relay(by, server.address(), pageRequest(method, "/a"), test.xmlToJson, test.toBase64).answer;
            };
            EXPECT_EQ(get(By::Classic), bare);
            for (const By by : {By::Pds, By::Nobody}) {
                const QString answer = get(by);
                const bool hasHead = by == By::Nobody || QByteArray(method) == "GET";
                EXPECT_EQ(answer.startsWith("HTTP/1.1 200"), hasHead);
                EXPECT_TRUE(answer.endsWith(bare));
                // The first empty line ends the head.
                const int body = hasHead ? answer.indexOf("\r\n\r\n") + 4 : 2;
                if (!bare.isEmpty()) {
                    EXPECT_EQ(body, answer.size() - test.body.size());
                }
            }
        }
    }
}

TEST_F(RelayTest, WhatAnAnswerTellsOfTheUserIsKept) {
    const auto accounts = AccountManager::instance();
    const struct {
        By by;
        const char* path;
        const char* request;
        const char* answer;
        int level;
    } cases[] = {
        {By::Pds, "/userIdentity", "", R"({"data":[{"type":"1004"},{"type":"1002"},{"type":"9"}]})", 2},
        {By::Classic, "/userIdentity", "", R"({"data":[{"type":"1006"}]})", 3},
        {By::Pds, "/userIdentity", "", R"({"data":[]})", 0},
        {By::Pds, "/userIdentity", "", R"({"code":"1"})", 7},
        {By::Pds, "/userIdentity", "", R"({"data":[{"type":1002}]})", 7},
        {By::PdsAlbum, "/userIdentity", "", R"({"data":[]})", 7},
        {By::Nobody, "/userIdentity", "", R"({"data":[]})", 7},
        {By::Classic, "/a", "queryUserBenefits",
         R"({"userSubMemberList":[{"memberLevel":2},{"memberLevel":-1},{"memberLevel":1}]})", 1},
        {By::Classic, "/a", "queryUserBenefits", R"({"userSubMemberList":[]})", 0},
        {By::Classic, "/a", "queryUserBenefits", R"({"userSubMemberList":null})", 0},
        {By::Classic, "/a", "queryUserBenefits", "no", 7},
    };
    for (const auto& test : cases) {
        accounts->setUserVipLevel(7);
        server.say(test.answer);
        relay(test.by, server.address() + test.path, pageRequest("POST", "/a", "A: b\r\n", test.request));
        EXPECT_EQ(accounts->getUserVipLevel(), test.level) << test.path << test.answer;
    }

    const QString sizes = pageRequest("POST", "/a", "A: b\r\n", "<getServiceDiskInfo>");
    const auto diskAfter = [&](const QByteArray& inner) {
        server.say("<?xml version=\"1.0\"?><result><serviceDiskInfo>" + inner + "</serviceDiskInfo></result>");
        relay(By::Classic, server.address(), sizes, true);
        return accounts->personalDisk().free;
    };
    EXPECT_EQ(diskAfter("<usedSize>300</usedSize><totalSize>1000</totalSize>"), 700);
    EXPECT_EQ(diskAfter("<totalSize>2000</totalSize>"), 700);

    server.say(R"({"data":{"appSessionID":"of the box"}})");
    relay(By::Pds, server.address() + "/safebox/login", pageRequest("POST", "/a"));
    EXPECT_EQ(QString(CloudNetPDSBase::m_strAppSessionId), "of the box");
    server.say("no answer that can be read");
    relay(By::Pds, server.address() + "/safebox/login", pageRequest("POST", "/a"));
    EXPECT_EQ(QString(CloudNetPDSBase::m_strAppSessionId), "of the box");
    server.say(R"({"code":"1"})");
    relay(By::Pds, server.address() + "/safebox/login", pageRequest("POST", "/a"));
    EXPECT_EQ(QString(CloudNetPDSBase::m_strAppSessionId), "");
}

class RelayThroughTheService : public ServiceTest {};

TEST_F(RelayThroughTheService, TheLoginNeverGoesWhereThePageLikes) {
    service.changeAccount(Cloud::Account, [](AccountDetails& details) { details.vipLevel = 2; });
    QString answer;
    const QString request = "POST /user/userIdentity HTTP/1.1\r\nContent-Type: application/json\r\n\r\n{}";
    EXPECT_EQ(pds()->passthrough(service.https() + "/user/userIdentity", request, answer, false, false), 0);
    EXPECT_TRUE(answer.contains("1002")) << answer.toStdString();
    EXPECT_EQ(AccountManager::instance()->getUserVipLevel(), 2);

    Cloud stranger;
    const QString port = stranger.http().section(':', -1);
    const QString headers = QString(
                                "POST /a HTTP/1.1\r\nHost: 127.0.0.1\r\nauthorization: %1\r\n"
                                "X-YUN-sbox-session-id: box\r\nX-Page: 1\r\n\r\n")
                                .arg(QString(service.authorisation()));
    for (const QString& url :
         {"http://localhost:" + port + "/a", "http://127.0.0.1@localhost:" + port + "/a",
          "http://localhost:" + port + "/a?@127.0.0.1/", "http://localhost:" + port + "/a#127.0.0.1"}) {
        stranger.forgetRequests();
        EXPECT_EQ(pds()->passthrough(url, headers, answer, false, false), 0) << url.toStdString();
        EXPECT_EQ(classic()->albumpassthrough(url, headers, answer, false, false), 0);
        EXPECT_EQ(CloudNetBase::passthroughNotLogin(url, headers, answer, false, false), 0);
        const QList<Cloud::Seen> seen = stranger.seen();
        ASSERT_EQ(seen.size(), 3);
        for (const Cloud::Seen& request : seen) {
            EXPECT_FALSE(request.headers.contains("authorization")) << url.toStdString();
            EXPECT_FALSE(request.headers.contains("x-yun-sbox-session-id"));
            EXPECT_EQ(request.headers["x-page"], "1");
        }
    }
}

TEST_F(RelayThroughTheService, WhichHostsGetTheLogin) {
    NetConfigValues config = AccountNetConfig::instance()->values();
    config.loginHosts = "notes.example, .pages.example";
    AccountNetConfig::instance()->set(config);
    const struct {
        QString url;
        bool fromAPage, fromTheService;  // whether a `url` that comes from there gets the login
    } cases[] = {
        {service.https() + "/a", true, true},
        {service.http() + "/a", false, true},  // pages must use the service's https address
        {"https://Notes.example/a", true, true},
        {"http://notes.example/a", false, false},
        {"https://a.notes.example", false, true},
        {"https://notes.example.org", false, true},
        {"https://a.b.pages.example:99", true, true},
        {"https://otherpages.example", false, true},
        {"http://otherpages.example/" + service.https(), false, false},
        {"otherpages.example:443/a", false, false},
        {"https:80/a", false, false},  // transfers would read this as plain HTTP to a host with the name "https"
        {"", false, false},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(net::mayReceiveLogin(test.url, Cloud::Account), test.fromAPage) << test.url.toStdString();
        EXPECT_EQ(net::mayCarryLogin(test.url), test.fromTheService) << test.url.toStdString();
    }
}
