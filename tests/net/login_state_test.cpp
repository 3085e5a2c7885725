// What a rejected token sets off: once, and never against a newer login.
#include <gtest/gtest.h>

#include "base/host/hooks.h"
#include "lyingserver.h"
#include "net/loginexpirednotice.h"
#include "net/pds/cloudpdsnet.h"

namespace {

constexpr int TokenInvalid = 194;
constexpr int LoginExpired = 63;

struct Told {
    std::atomic<int> invalid{0}, expired{0};
    Told() {
        HostHooks hooks;
        hooks.execNotify = [this](NotifyType type, int event, void* payload) {
            if (type == NotifyGeneral && event == TokenInvalid) ++invalid;
            if (type != NotifyLogin || event != LoginExpired) return;
            ++expired;
            EXPECT_EQ(static_cast<LoginExpiredNotice*>(payload)->reason, -11);
            CloudPDSNet::deleteNetLoginAccount("other");  // a host may call back into the library
        };
        installHostHooks(hooks);
    }
    ~Told() { installHostHooks({}); }
};

struct Client : CloudPDSNet {
    using CloudPDSNet::checkError;
    using CloudPDSNet::CloudPDSNet;
};

bool isStored() {
    AccountLogin::AccountData record;
    return AccountManager::instance()->getAccountInfo(TestAccount, record) && !record.token.isEmpty();
}

}  // namespace

TEST(LoginState, ManyThreadsWithOneRejectedTokenGiveOneDecision) {
    LyingServer server;
    logIn(server.address(), "first");
    Told told;
    std::vector<std::unique_ptr<Client>> clients;
    for (int i = 0; i < 16; ++i) {
        clients.push_back(std::make_unique<Client>(TestAccount));
        ASSERT_EQ(clients.back()->login(), 0);
    }
    // All answers were on their way when the first one was dealt with.
    std::vector<std::thread> threads;
    for (auto& client : clients) threads.emplace_back([&client] { client->checkError(4006); });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(told.invalid, 1);
    EXPECT_EQ(told.expired, 0);
    EXPECT_FALSE(isStored());
}

TEST(LoginState, ALateAnswerToAnOldTokenUndoesNoNewLogin) {
    LyingServer server;
    logIn(server.address(), "old");
    Client late(TestAccount);
    logIn(server.address(), "new");
    Told told;
    late.checkError(4006);
    EXPECT_EQ(told.invalid, 0);
    EXPECT_TRUE(isStored());
}

TEST(LoginState, ASecondRejectionTellsTheHostThatTheLoginHasExpired) {
    LyingServer server;
    logIn(server.address(), "third");
    server.say(R"({"code":"4006"})");
    Told told;
    Client client(TestAccount);
    ASSERT_EQ(client.login(), 0);
    EXPECT_EQ(client.EnterRecycleBin(), 4006);
    EXPECT_EQ(told.invalid, 1);
    EXPECT_EQ(told.expired, 0);
    EXPECT_EQ(client.EnterRecycleBin(), 4006);
    EXPECT_EQ(told.expired, 1);
}

TEST(LoginState, AClientStaysWithItsAccount) {
    LyingServer server;
    logIn(server.address(), "mine");
    Client client(TestAccount);
    AccountLogin::AccountData other;
    other.userName = other.loginName = "13900000000";
    other.token = "theirs";
    other.needLogin = 0;
    AccountManager::instance()->storeAccount(other);
    AccountManager::instance()->setCurrentAccount(other.userName);
    NetClient::Headers headers;
    client.fillHttpHeadPDS(headers, JsonBody, true);
    EXPECT_EQ(QByteArray::fromBase64(headers["Authorization"].mid(6).toLatin1()), "pc:" + TestAccount.toUtf8() + ":mine");
}
