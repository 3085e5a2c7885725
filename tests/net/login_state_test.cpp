// When the service refuses a token, the host is told once, and a newer login stays valid. Also: which servers get the
// login.
#include <QSet>
#include <condition_variable>
#include <optional>
#include <thread>

#include "account/accountinterface.h"
#include "account/routesource.h"
#include "base/host/hooks.h"
#include "lyingtest.h"
#include "net/classic/cloudnet.h"
#include "net/loginexpirednotice.h"
#include "net/patience.h"
#include "net/pds/cloudpdsnet.h"

namespace {

constexpr int TokenInvalid = 194;
constexpr int LoginExpired = 63;
constexpr qint64 Refused = 4006;

QString tokenIn(const LyingServer::Request& request) {
    const QByteArray login = QByteArray::fromBase64(request.header("authorization").mid(6));
    return QString::fromUtf8(login).section(':', 2);
}

bool askForRoutes(const QString& account, QVector<RouterAddr>& routes) {
    return !CloudPDSNet(account).getRoutePolicy(account, routes, unused);
}

}  // namespace

class LoginState : public LyingTest {
protected:
    LoginState() {
        HostHooks hooks;
        hooks.execNotify = [this](NotifyType type, int event, void* payload) {
            if (type == NotifyGeneral && event == TokenInvalid) {
                ++toldInvalid;
                if (whenInvalid) whenInvalid();
            }
            if (type != NotifyLogin || event != LoginExpired) return;
            ++toldExpired;
            EXPECT_EQ(static_cast<LoginExpiredNotice*>(payload)->reason, -11);
            CloudPDSNet::deleteNetLoginAccount("other");  // a host's hook may call the library: this must not block
        };
        installHostHooks(hooks);
    }
    ~LoginState() override { installHostHooks({}); }
    QStringList secrets() const override { return LyingTest::secrets() + tokens; }

    QString newToken() {
        static int count = 0;
        tokens += QString("secret-number-%1").arg(++count);
        return tokens.last();
    }
    static QString storedToken() {
        AccountLogin::AccountData record;
        AccountManager::instance()->getAccountInfo(Account, record);
        return record.token;
    }
    void accept(const QString& good) {
        server.sayBy([good](const LyingServer::Request& request) {
            return tokenIn(request) == good ? R"({"code":"0000"})" : R"({"code":"4006"})";
        });
    }

    std::atomic<int> toldInvalid{0}, toldExpired{0};
    std::function<void()> whenInvalid;
    QStringList tokens;
};

TEST_F(LoginState, ManyThreadsWithOneRefusedTokenGiveOneDecision) {
    constexpr int Threads = 16;
    logIn(newToken());
    std::mutex mutex;
    std::condition_variable all;
    int asked = 0;
    // No thread gets an answer before all have sent their requests.
    server.sayBy([&](const LyingServer::Request& request) {
        std::unique_lock lock(mutex);
        if (++asked == Threads) all.notify_all();
        EXPECT_TRUE(all.wait_for(lock, std::chrono::seconds(20), [&] { return asked >= Threads; }));
        return request.body.contains('<') ? R"(<result resultCode="4006"/>)" : R"({"code":"4006"})";
    });
    CloudNet late(Account);  // has the same token, and uses it after all others
    std::vector<std::thread> threads;
    for (int i = 0; i < Threads / 2; ++i) {
        threads.emplace_back([] { EXPECT_EQ(CloudPDSNet(Account).EnterRecycleBin(unused), Refused); });
        threads.emplace_back([] { EXPECT_EQ(CloudNet(Account).deleteDir("id"), Refused); });
    }
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(late.deleteDir("id"), Refused);
    EXPECT_EQ(toldInvalid, 1);
    EXPECT_EQ(toldExpired, 1) << "nobody but a person knows the password";
    EXPECT_EQ(storedToken(), "");
}

// Clients log in again by themselves, and share the new login. When it ends, the host is told only once.
TEST_F(LoginState, AServiceThatRefusesEveryLoginItGivesIsHeardOnceForEach) {
    std::mutex mutex;
    QSet<QString> refused;
    server.sayBy([&](const LyingServer::Request& request) -> QByteArray {
        std::lock_guard lock(mutex);
        if (request.target == "/user/login")
            return R"({"code":"0000","data":{"account":")" + Account.toUtf8() + R"(","token":")" + newToken().toUtf8() +
                   R"("}})";
        refused << tokenIn(request);
        return R"({"code":"4006"})";
    });
    logIn(newToken());
    AccountLogin::AccountData record;
    AccountLogin::LoginResult result;
    record.password = "correct horse";
    ASSERT_TRUE(AccountInterface::loginAccount(Account, result, record, "LoginState", true));
    for (int round = 0; round < 20; ++round) {
        std::vector<std::thread> threads;
        for (int i = 0; i < 16; ++i) {
            threads.emplace_back([] {
                CloudPDSNet client(Account);
                EXPECT_EQ(client.login(), 0);
                EXPECT_EQ(client.EnterRecycleBin(unused), Refused);
            });
        }
        for (auto& thread : threads) thread.join();
    }
    EXPECT_GT(toldInvalid, 0);
    EXPECT_LE(toldInvalid, refused.size());
    EXPECT_EQ(toldExpired, 0);
}

TEST_F(LoginState, ALateRefusalIsNoNewsAfterTheNextLoginHasBeenRefusedToo) {
    server.say(R"({"code":"4006"})");
    logIn(newToken());
    CloudPDSNet late(Account);
    for (const int expected : {1, 2}) {
        EXPECT_EQ(CloudPDSNet(Account).EnterRecycleBin(unused), Refused);
        EXPECT_EQ(toldInvalid, expected);
        if (expected == 1) logIn(newToken());
    }
    EXPECT_EQ(late.EnterRecycleBin(unused), Refused);
    EXPECT_EQ(toldInvalid, 2);
}

TEST_F(LoginState, ARefusalOfAnOldTokenUndoesNoNewLogin) {
    const QString before = newToken(), after = newToken();
    logIn(before);
    server.sayBy([&](const LyingServer::Request& request) {
        if (tokenIn(request) == after) return R"({"code":"0000"})";
        logIn(after);  // another client logs in while this answer is on its way
        return R"({"code":"4006"})";
    });
    EXPECT_EQ(CloudPDSNet(Account).EnterRecycleBin(unused), 0) << "sent again with the new token";
    EXPECT_EQ(server.requests, 2);
    EXPECT_EQ(toldInvalid, 0);
    EXPECT_EQ(storedToken(), after);
}

// Some requests have the token in their body, too. If the repeated request had the old one there, the service would
// refuse it, and this would end the new login.
TEST_F(LoginState, ATokenInABodyIsReplacedToo) {
    const QString before = newToken(), after = newToken();
    logIn(before);
    CloudNet client(Account);
    ASSERT_EQ(client.login(), 0);
    server.sayBy([&](const LyingServer::Request& request) {
        if (request.body.contains(after.toUtf8())) return R"({"result":{"resultCode":"0"},"isExist":"1"})";
        if (server.requests == 1) logIn(after);
        return R"({"result":{"resultCode":"4006"}})";
    });
    int isKnown = 0;
    EXPECT_EQ(client.cloudFamilyRegister(isKnown), 0);
    EXPECT_EQ(storedToken(), after);
    EXPECT_EQ(toldInvalid, 0);
}

// A new login may get the same token as the last one. If a refusal of the old login arrives late, the new login
// must stay.
TEST_F(LoginState, ALateRefusalEndsNoNewLoginThatHasTheSameToken) {
    logIn(newToken());
    std::atomic<int> asked{0};
    server.sayBy([&](const LyingServer::Request&) {
        const int number = ++asked;
        if (number == 1) {  // before this answer arrives, another client is refused, and the host logs in again
            EXPECT_EQ(CloudPDSNet(Account).EnterRecycleBin(unused), Refused);
            logIn(tokens.last());
        }
        return number <= 2 ? R"({"code":"4006"})" : R"({"code":"0000"})";
    });
    EXPECT_EQ(CloudPDSNet(Account).EnterRecycleBin(unused), 0);
    EXPECT_EQ(toldInvalid, 1);
    EXPECT_EQ(storedToken(), tokens.last());
}

TEST_F(LoginState, ANewLoginWithTheSameTokenIsAsGoodAsAnyOther) {
    const QString token = newToken();
    CloudNetUploadPDSResponse upload;
    for (const int expected : {1, 2}) {
        logIn(token);
        server.say(R"({"code":"0000"})");
        CloudPDSNet client(Account);
        EXPECT_EQ(client.uploadComplete(upload, PersonalSpace), 0);
        server.say(R"({"code":"4006"})");
        EXPECT_EQ(client.uploadComplete(upload, PersonalSpace), Refused);
        EXPECT_EQ(toldInvalid, expected);
        EXPECT_EQ(toldExpired, expected);
    }
}

// The library tries to log in again with the old password, and fails. Meanwhile the user logs in with the new one.
// The client must then use the user's login.
TEST_F(LoginState, AFailedRepeatedLoginMakesWayForOneThatCameMeanwhile) {
    AccountLogin::AccountData record;
    AccountLogin::LoginResult result;
    logIn(newToken());
    server.say(R"({"code":"0000","data":{"account":")" + Account.toUtf8() + R"(","token":"first"}})");
    record.password = "the old one";
    ASSERT_TRUE(AccountInterface::loginAccount(Account, result, record, "LoginState", true));
    AccountManager::instance()->deleteLoginAccount(Account);
    server.sayBy([&](const LyingServer::Request& request) {
        if (request.target != "/user/login") return R"({"code":"0000"})";
        logIn(newToken());
        return R"({"code":"1010001"})";
    });
    CloudPDSNet client(Account);
    EXPECT_EQ(client.login(), 0);
    client.setRouterAddr("personal");
    EXPECT_EQ(client.EnterRecycleBin(unused), 0);
    EXPECT_EQ(tokenIn(server.last()), tokens.last());
}

TEST_F(LoginState, AHostMayLogInAgainAsSoonAsItHears) {
    const QString before = newToken(), after = newToken();
    logIn(before);
    accept(after);
    whenInvalid = [&] { logIn(after); };
    EXPECT_EQ(CloudPDSNet(Account).EnterRecycleBin(unused), 0) << "sent again with the new token";
    EXPECT_EQ(storedToken(), after);
    EXPECT_EQ(toldInvalid, 1);
    EXPECT_EQ(toldExpired, 0);
}

// Each login requests the account's routes. If the service refuses this, the thread that logs in tells the host. If the
// host's hook then requests a login, too, the thread must not wait for itself.
TEST_F(LoginState, AHostMayAskForALoginThatIsUnderWay) {
    setRouteSource(askForRoutes);
    server.sayBy([&](const LyingServer::Request& request) -> QByteArray {
        if (request.target != "/user/login") return R"({"code":"4006"})";
        return R"({"code":"0000","data":{"account":")" + Account.toUtf8() + R"(","token":")" + newToken().toUtf8() +
               R"("}})";
    });
    logIn(newToken());
    whenInvalid = [] { CloudPDSNet(Account).login(); };
    AccountLogin::AccountData record;
    AccountLogin::LoginResult result;
    record.password = "correct horse";
    EXPECT_TRUE(AccountInterface::loginAccount(Account, result, record, "LoginState", true));
    EXPECT_GT(toldInvalid, 1);
    setRouteSource({});
}

// The library logs in again with the password that it remembers. The host is told only if the service refuses this
// login, and only once until a login succeeds.
TEST_F(LoginState, TheUserIsAskedOnlyWhenTheLibraryCantLogIn) {
    logIn(newToken());
    QByteArray refusal;
    const auto answer = [&](const LyingServer::Request& request) -> QByteArray {
        if (request.target != "/user/login")
            return tokenIn(request) == tokens.last() ? R"({"code":"0000"})" : R"({"code":"4006"})";
        if (!refusal.isEmpty()) return refusal;
        return R"({"code":"0000","data":{"account":")" + Account.toUtf8() + R"(","token":")" + newToken().toUtf8() +
               R"("}})";
    };
    server.sayBy(answer);
    AccountLogin::AccountData record;
    AccountLogin::LoginResult result;
    record.password = "correct horse";
    ASSERT_TRUE(AccountInterface::loginAccount(Account, result, record, "LoginState", true));
    CloudPDSNet client(Account);
    const struct {
        QByteArray refusal;  // answer to the login; empty: it succeeds
        int toldExpired;
        int httpStatus = 200;
    } steps[] = {{"", 0},
                 {"busy", 0},
                 {R"({"code":"9999"})", 0},
                 {R"({"code":500})", 0},  // from a gateway: the service's own codes are texts
                 {R"({"code":"503"})", 0, 503},
                 {R"({"code":"200050407"})", 1},
                 {R"({"code":"200050407"})", 1},
                 {"", 1},
                 {R"({"code":"E7"})", 2},
                 {"", 2},
                 {R"({"code":"1010001"})", 3},
                 {R"({"code":"1010001"})", 3}};
    for (const auto& step : steps) {
        SCOPED_TRACE(step.refusal.toStdString());
        newToken();  // now the service refuses the clients' token
        refusal = step.refusal;
        server.sayBy(answer, step.httpStatus);
        EXPECT_EQ(client.EnterRecycleBin(unused), refusal.isEmpty() ? 0 : Refused);
        EXPECT_EQ(toldExpired, step.toldExpired);
    }
}

// In the background a login gets up to three tries, so that a short trouble of the service doesn't make the work fail.
// But a refused password isn't sent again.
TEST_F(LoginState, InTheBackgroundALoginIsRequestedAgainUntilTheServiceHasDecided) {
    enum Where { Front, Background, Stopped, LoggedOut };
    const struct {
        Where where;
        QByteArray answer;  // the service's answer to the first `troubles` logins
        int troubles, logins;
        bool isDone;
    } cases[] = {{Background, "busy", 1, 2, true},
                 {Background, R"({"code":"9999"})", 2, 3, true},
                 {Background, "busy", 9, 3, false},
                 {Background, R"({"code":"1010002"})", 1, 1, false},
                 {Background, R"({"code":"E7"})", 1, 1, false},
                 {Stopped, "busy", 1, 1, false},
                 {LoggedOut, "busy", 1, 1, false},
                 {Front, "busy", 1, 1, false}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.answer.toStdString() + " " + std::to_string(each.where));
        const QByteArray login = R"({"code":"0000","data":{"account":")" + Account.toUtf8() + R"(","token":")" +
                                 newToken().toUtf8() + R"("}})";
        std::atomic<int> logins{0};
        std::atomic<bool> isStopped{false};
        server.say(login);
        logIn(tokens.last());
        AccountLogin::AccountData record;
        AccountLogin::LoginResult result;
        record.password = "correct horse";
        ASSERT_TRUE(AccountInterface::loginAccount(Account, result, record, "LoginState", true));
        AccountManager::instance()->deleteLoginAccount(Account);  // as after a refused token
        server.sayBy([&](const LyingServer::Request& request) -> QByteArray {
            if (request.target != "/user/login") return R"({"code":"0000"})";
            if (each.where == LoggedOut) AccountManager::instance()->beginLogout(Account);
            isStopped = each.where == Stopped;
            return ++logins <= each.troubles ? each.answer : login;
        });
        std::vector<std::thread> threads;  // they notice the ended login at the same moment
        for (int i = 0; i < (each.isDone ? 16 : 1); ++i)
            threads.emplace_back([&] {
                std::optional<Patience> patience;  // makes this thread's requests background work
                if (each.where != Front) patience.emplace([&] { return bool(isStopped); }, Patience::Harmless, 1);
                CloudNetUploadPDSResponse upload;
                EXPECT_EQ(CloudPDSNet(Account).uploadComplete(upload, PersonalSpace) == 0, each.isDone);
            });
        for (auto& thread : threads) thread.join();
        EXPECT_EQ(logins, each.logins);
        EXPECT_EQ(storedToken().isEmpty(), !each.isDone);
    }
}

TEST_F(LoginState, InTheBackgroundAHiccupLeavesNoLoginWithoutRoutes) {
    logIn(newToken());
    setRouteSource(askForRoutes);
    server.sayBy([&](const LyingServer::Request&) -> QByteArray {
        if (server.requests == 1) return "busy";
        return R"({"code":"0000","data":{"routePolicyList":[{"modName":"personal","httpsUrl":"https://a"}]}})";
    });
    for (const bool isInBackground : {false, true}) {
        AccountManager::instance()->setRoutes(Account, {});
        server.requests = 0;
        std::optional<Patience> patience;
        if (isInBackground) patience.emplace([] { return false; }, Patience::Harmless, 1);
        CloudPDSNet client(Account);
        EXPECT_EQ(client.login(), 0);
        EXPECT_EQ(client.getRoouterAddr("personal", unused, unused), isInBackground);
    }
    setRouteSource({});
}

// If the request for routes is refused, the library logs in again, and then requests the routes again. This must
// not go on for ever.
TEST_F(LoginState, AServiceThatRefusesEveryLoginWhereItIsAskedForRoutesEndsTheSearch) {
    constexpr int TooMany = 100;
    int logins = 0;
    setRouteSource(askForRoutes);
    server.sayBy([&](const LyingServer::Request& request) -> QByteArray {
        if (request.target != "/user/login") return R"({"code":"4006"})";
        if (++logins == TooMany) return R"({"code":"1010001"})";
        return R"({"code":"0000","data":{"account":")" + Account.toUtf8() + R"(","token":")" + newToken().toUtf8() +
               R"("}})";
    });
    logIn(newToken());
    AccountManager::instance()->setRoutes(Account, {});
    AccountLogin::AccountData record;
    AccountLogin::LoginResult result;
    record.password = "correct horse";
    ASSERT_TRUE(AccountInterface::loginAccount(Account, result, record, "LoginState", true));
    const Patience patience([] { return false; });
    EXPECT_NE(CloudPDSNet(Account).EnterRecycleBin(unused), 0);
    EXPECT_LT(logins, TooMany);
    setRouteSource({});
}

// During a logout the service may already refuse requests of other clients. These clients must not log in again.
// Only if the logout fails, the host is told that the login has ended.
TEST_F(LoginState, ALogoutIsNeitherUndoneNorReportedAsAnEndedLogin) {
    for (const bool isDone : {true, false}) {
        AccountLogin::AccountData record;
        AccountLogin::LoginResult result;
        logIn(newToken());
        const QByteArray token = newToken().toUtf8();
        server.say(R"({"code":"0000","data":{"account":")" + Account.toUtf8() + R"(","token":")" + token + R"("}})");
        record.password = "correct horse";
        ASSERT_TRUE(AccountInterface::loginAccount(Account, result, record, "LoginState", true));
        int logins = 0;
        server.sayBy([&](const LyingServer::Request& request) -> QByteArray {
            logins += request.target == "/user/login";
            if (!request.target.endsWith("logout.do")) return R"({"code":"4006"})";
            if (!isDone) return "busy";
            EXPECT_EQ(CloudPDSNet(Account).EnterRecycleBin(unused), Refused);
            return "<root><return>0</return></root>";
        });
        CloudPDSNet late(Account);
        EXPECT_EQ(CloudPDSNet(Account).logout() == 0, isDone);
        EXPECT_EQ(late.EnterRecycleBin(unused), Refused);
        EXPECT_EQ(logins, 0);
        EXPECT_EQ(AccountManager::instance()->getCurrentAccount(), Account);
        EXPECT_EQ(toldInvalid, isDone ? 0 : 1);
        EXPECT_EQ(toldExpired, isDone ? 0 : 1) << "the service didn't log him out, so the host has kept him";
    }
}

TEST_F(LoginState, ARefusedTicketEndsTheLoginWhateverItsTokenContains) {
    logIn(newToken() + "&<");
    server.say("<root><return>4006</return></root>");
    EXPECT_EQ(CloudPDSNet(Account).getTempTicket(unused, unused), Refused);
    EXPECT_EQ(toldInvalid, 1);
}

TEST_F(LoginState, OneAnswerIsOneRefusalHoweverManyFilesItNames) {
    logIn(newToken());
    server.say(R"({"code":"0000","data":{"subResponseList":[{"id":"1","code":"4006"},{"id":"2","code":"4006"}]}})");
    CloudNetPDSBase::FileList files{QSharedPointer<CloudFile>::create(), QSharedPointer<CloudFile>::create()};
    EXPECT_EQ(CloudPDSNet(Account).batchUploadComplete(files), 0);
    EXPECT_EQ(files[1]->error, Refused);
    EXPECT_EQ(toldInvalid, 1);
    EXPECT_EQ(toldExpired, 0);
}

TEST_F(LoginState, ARefusedGuestEndsNobodysLogin) {
    const QString token = newToken();
    logIn(token);
    accept(token);
    bool exists = true;
    EXPECT_EQ(syncCheckExits(Account, newToken(), "parent", "name", server.address(), exists, nullptr, nullptr),
              Refused);
    EXPECT_EQ(tokenIn(server.last()), tokens.last());
    EXPECT_EQ(toldInvalid, 0);
    EXPECT_EQ(storedToken(), token);
}

TEST_F(LoginState, OnlyHostsOfTheServiceGetTheLogin) {
    logIn(newToken());
    accept("another");
    CloudPDSNet client(Account);
    client.setSessionid(newToken());
    bool exists = false;
    // The same server, but under a name that is in no setting and no route. So it must not get the login.
    client.checkExits("parent", "name", server.address("localhost"), exists, nullptr, nullptr);
    EXPECT_EQ(server.last().header("authorization"), "");
    EXPECT_EQ(server.last().header("x-yun-sbox-session-id"), "");
    EXPECT_EQ(toldInvalid, 0) << "a refusal without a login says nothing about it";

    client.checkExits("parent", "name", server.address(), exists, nullptr, nullptr);
    EXPECT_EQ(tokenIn(server.last()), tokens.first());
    EXPECT_EQ(server.last().header("x-yun-sbox-session-id"), tokens.last().toLatin1());
}

TEST_F(LoginState, TheFirstClassicClientOfALoginTellsTheCompanions) {
    int told = 0;
    setLoginAnnouncer([&](RequestLayer layer, const QString& account) {
        EXPECT_EQ(layer, RequestLayer::Classic);
        EXPECT_EQ(account, Account);
        ++told;
    });
    CloudNetBase::deleteNetLoginAccount(Account);
    for (const int expected : {1, 2}) {
        logIn(newToken());
        accept(tokens.last());
        CloudNet first(Account);
        EXPECT_EQ(first.login(), 0);
        EXPECT_EQ(CloudNet(Account).login(), 0);
        EXPECT_EQ(CloudPDSNet(Account).login(), 0);
        EXPECT_EQ(told, expected);
        server.say(R"(<result resultCode="4006"/>)");
        EXPECT_EQ(first.delUploadtask("task"), Refused);
    }
    EXPECT_EQ(toldInvalid, 2);
    setLoginAnnouncer({});
}

TEST_F(LoginState, AClientStaysWithItsAccount) {
    logIn(newToken());
    CloudPDSNet client(Account);
    AccountLogin::AccountData other;
    other.userName = other.loginName = "13900000000";
    other.token = "theirs";
    other.userDomainId = "their domain";
    other.needLogin = 0;
    AccountManager::instance()->storeAccount(other);
    AccountManager::instance()->setCurrentAccount(other.userName);
    accept(tokens.last());
    EXPECT_EQ(client.EnterRecycleBin(unused), 0);

    // The client gets the sizes of its account's disk. They must not be stored for the other account.
    server.say(R"({"code":"0000","data":{"freeDiskSize":"1","diskSize":"2"}})");
    EXPECT_EQ(client.getPersonalDisk(Account, "domain"), 0);
    EXPECT_EQ(AccountManager::instance()->personalDisk().total, -1);

    // The client's requests must not contain the other account's data.
    qint64 size = 0;
    EXPECT_EQ(client.getStatsDirTotalSize("folder", size, nullptr, nullptr), 0);
    EXPECT_FALSE(server.last().body.contains("their"));
    AccountManager::instance()->deleteLoginAccount(other.userName, true);
}

TEST_F(LoginState, NothingIsSentForALoginThatHasEnded) {
    logIn(newToken());
    CloudNet client(Account);
    EXPECT_EQ(client.login(), 0);
    AccountManager::instance()->deleteLoginAccount(Account);
    EXPECT_EQ(client.delUploadtask("task"), net::NoToken);
    EXPECT_EQ(client.renameDir("id", "name"), net::NoToken);
    EXPECT_EQ(server.requests, 0);
}

TEST_F(LoginState, AClientMadeBeforeTheLoginUsesIt) {
    logIn(newToken());
    AccountManager::instance()->deleteLoginAccount(Account, true);
    CloudNetBase::deleteNetLoginAccount(Account);
    CloudNet renaming(Account), deleting(Account), asking(Account);
    logIn(newToken());
    server.say(R"(<result resultCode="0"/>)");
    EXPECT_EQ(renaming.renameDir("id", "name"), 0);
    EXPECT_TRUE(server.last().body.contains("<MSISDN>" + Account.toLatin1()));
    EXPECT_EQ(deleting.deleteDir("id"), 0);
    EXPECT_TRUE(server.last().body.contains("<account>" + Account.toLatin1()));
    asking.getPersonalDisk("<getServiceDiskInfo/>");
    EXPECT_EQ(tokenIn(server.last()), tokens.last());
}
