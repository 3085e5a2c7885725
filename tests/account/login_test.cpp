#include <gtest/gtest.h>

#include <thread>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "account/mailaccount.h"
#include "base/settings.h"
#include "service/cloud.h"
#include "tests/base/testkit.h"

using namespace AccountLogin;

namespace {

const QString Name = Cloud::Account;
const QString Password = Cloud::Password;

struct LoginTest : testing::Test {
    LoginTest() { EXPECT_TRUE(AccountNetConfig::instance()->load(service.clientSettings())); }
    ~LoginTest() override {
        AccountManager::destroy();
        AccountNetConfig::destroy();
    }

    bool logIn(const QString& account, const QString& password) {
        record = AccountData();
        record.password = password;
        return AccountInterface::loginAccount(account, result, record, "test", true);
    }

    Cloud service;
    LoginResult result;
    AccountData record;
};

}  // namespace

TEST_F(LoginTest, TheServiceNamesTheAccountFromThenOn) {
    ASSERT_TRUE(logIn("+86 138 0000 1234", Password)) << result.message.toStdString();
    EXPECT_EQ(record.userName, Name);
    EXPECT_EQ(record.needLogin, 0);
    EXPECT_TRUE(record.password.isEmpty());
    AccountManager& manager = *AccountManager::instance();
    EXPECT_EQ(manager.getCurrentAccount(), Name);
    EXPECT_FALSE(manager.getUserDomainId().isEmpty());
    EXPECT_EQ(MailAccount::find(Name).id, manager.getCurrentUserID());

    manager.deleteLoginAccount(Name);  // as when the service refuses the token: the password stays known
    record = AccountData();
    ASSERT_TRUE(AccountInterface::loginAccount(Name, result, record, "test"));
    EXPECT_TRUE(manager.getAccountInfo("+86 138 0000 1234", record)) << "still known by what was typed";
}

// The service tells some accounts no user id, one that is too large for an int, or 0. Their transfers are kept under the
// id that they get here, so it must never change and never be another account's.
TEST_F(LoginTest, AnAccountWithoutAUsableIdGetsOneOfItsOwn) {
    const auto tell = [this](const QString& account, const QJsonValue& id) {
        AccountDetails details;
        details.toldUserId = id;
        service.addAccount(account, Password, details);
    };
    const auto idOf = [this](const QString& account) {
        EXPECT_TRUE(logIn(account, Password));
        const int id = AccountManager::instance()->getCurrentUserID();
        EXPECT_EQ(AccountManager::instance()->userIdOf(account), id);
        EXPECT_EQ(MailAccount::find(account).id, id);
        EXPECT_EQ(record.noticeId, id);
        return id;
    };
    SettingsSingleton& settings = *SettingsSingleton::instance();
    const QVector<QPair<QString, QJsonValue>> accounts{{"13700000001", QJsonValue::Undefined},
                                                       {"13700000002", QJsonValue::Undefined},
                                                       {"13700000003", 3000000000.0},
                                                       {"13700000004", 3000000000.0},
                                                       {"13700000006", 0},
                                                       {"13700000007", 0}};
    QMap<int, QString> owners;
    for (const auto& [account, id] : accounts) {
        tell(account, id);
        owners[idOf(account)] = account;
    }
    EXPECT_EQ(owners.size(), accounts.size());
    EXPECT_LT(owners.lastKey(), -1) << "the service could tell another account the same id";

    for (const bool areSettingsLost : {false, true}) {
        if (areSettingsLost) settings.setValue("knownAccounts", {});
        AccountManager::destroy();
        for (auto owner = owners.cbegin(); owner != owners.cend(); ++owner) EXPECT_EQ(idOf(*owner), owner.key());
    }
    tell(owners.first(), 77);
    EXPECT_EQ(idOf(owners.first()), owners.firstKey()) << "the service tells an id from now on";

    // The host has logged this account in by itself. Only a later login tells its id.
    AccountData ofHost;
    ofHost.userName = "13700000005";
    AccountManager::instance()->storeAccount(ofHost);
    EXPECT_LT(AccountManager::instance()->userIdOf(ofHost.userName), -1);
    tell(ofHost.userName, 78);
    EXPECT_EQ(idOf(ofHost.userName), 78) << "older transfers are stored under it";

    // Another account has the id that this one would get.
    settings.setValue("knownAccounts", QVariantList{QVariantMap{{"id", owners.lastKey()}, {"account", "somebody"}}});
    EXPECT_NE(idOf(owners.last()), owners.lastKey());
    EXPECT_EQ(MailAccount::find("somebody").id, owners.lastKey());
    settings.setValue("knownAccounts", {});
}

TEST_F(LoginTest, FailuresAreToldApartAndLeaveNoSecretInTheLog) {
    const LoggedLines log(level::debug);
    service.addAccount("13700001234", Password, [] {
        AccountDetails details;
        details.locked = true;
        return details;
    }());

    EXPECT_FALSE(logIn(Name, "a wrong guess"));
    EXPECT_EQ(result.getNumCode(), WrongPassword);
    EXPECT_FALSE(logIn("13700001234", Password));
    EXPECT_EQ(result.getNumCode(), AccountLocked);

    service.errorPage({"/user/login", "POST"});
    EXPECT_FALSE(logIn(Name, Password));
    EXPECT_EQ(result.getNumCode(), LoginFailed);
    EXPECT_FALSE(result.unreachable);

    AccountNetConfig::instance()->load({{"loginUrl", service.httpsForAnotherHost()}});
    EXPECT_FALSE(logIn(Name, Password));
    EXPECT_TRUE(result.unreachable);
    AccountNetConfig::instance()->load({{"loginUrl", "http://192.0.2.1"}});
    EXPECT_FALSE(logIn(Name, Password)) << "a password may not travel in the clear";
    EXPECT_EQ(result.getNumCode(), LoginFailed);
    EXPECT_TRUE(AccountManager::instance()->getCurrentAccount().isEmpty());

    const QString text = log.text();
    EXPECT_EQ(text.count("login failed"), 5);
    EXPECT_EQ(text.count(QChar(10)), 5) << "one line each";
    for (const QString& secret : service.secretsHandedOut() + QStringList{Password, "a wrong guess"}) {
        EXPECT_FALSE(text.contains(secret)) << secret.toStdString();
    }
}

TEST_F(LoginTest, ASignInNeedsThePassword) {
    ASSERT_TRUE(logIn(Name, Password));
    service.addAccount("13700001234", "another");
    ASSERT_TRUE(logIn("13700001234", "another"));
    EXPECT_FALSE(logIn(Name, "")) << "the remembered login isn't that person's";
    EXPECT_EQ(result.getNumCode(), PasswordNeeded);
    EXPECT_EQ(AccountManager::instance()->getCurrentAccount(), "13700001234");
}

TEST_F(LoginTest, ARefusedTokenIsRenewedOnceForAllRequests) {
    ASSERT_TRUE(logIn(Name, Password));
    const QString refused = record.token;
    service.endLogins();
    AccountManager::instance()->deleteLoginAccount(Name);
    service.forgetRequests();

    constexpr int Callers = 8;
    AccountData records[Callers];
    std::vector<std::thread> threads;
    for (AccountData& own : records) {
        own.token = refused;
        threads.emplace_back([&own] {
            LoginResult ownResult;
            EXPECT_TRUE(AccountInterface::loginAccount(Name, ownResult, own, "test"));
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(service.requests("/user/login"), 1);
    for (const AccountData& own : records) {
        EXPECT_NE(own.token, refused);
        EXPECT_EQ(own.token, records[0].token);
    }
}

TEST_F(LoginTest, WithoutAValidPasswordNobodyIsLoggedInAgain) {
    ASSERT_TRUE(logIn(Name, Password));
    AccountManager::instance()->deleteLoginAccount(Name);
    service.addAccount(Name, "changed elsewhere");
    record = AccountData();
    EXPECT_FALSE(AccountInterface::loginAccount(Name, result, record, "test"));
    EXPECT_EQ(result.getNumCode(), WrongPassword);

    service.forgetRequests();  // the next login mustn't send the wrong password again: that could lock the account
    EXPECT_FALSE(AccountInterface::loginAccount(Name, result, record, "test"));
    EXPECT_EQ(result.getNumCode(), PasswordNeeded);
    EXPECT_EQ(service.requests("/user/login"), 0);

    ASSERT_TRUE(logIn(Name, "changed elsewhere"));
    AccountManager::instance()->deleteLoginAccount(Name, true);
    record = AccountData();
    EXPECT_FALSE(AccountInterface::loginAccount(Name, result, record, "test")) << "logged out is logged out";
}

// While a login waits for its answer, the user logs out or logs in to another account. Then the late answer must change
// nothing.
TEST_F(LoginTest, TheLastActionWins) {
    AccountManager& manager = *AccountManager::instance();
    service.addAccount("13700001234", "another");
    const std::pair<const char*, std::function<void()>> actions[] = {
        {"13700001234",
         [] {
             LoginResult next;
             AccountData other;
             other.password = "another";
             EXPECT_TRUE(AccountInterface::loginAccount("13700001234", next, other, "test", true));
         }},
        {"", [&] { manager.deleteLoginAccount(Name, true); }},
        {"", [&] { manager.deleteLoginAccount(manager.getCurrentAccount(), true); }},
    };
    for (const auto& [current, act] : actions) {
        manager.deleteLoginAccount(Name, true);
        manager.deleteLoginAccount("13700001234", true);
        service.clearFaults();
        service.after({"/user/login"}, act);
        EXPECT_FALSE(logIn(Name, Password));
        EXPECT_EQ(manager.getCurrentAccount(), current);
        EXPECT_FALSE(manager.getAccountInfo(Name, record));
    }
}
