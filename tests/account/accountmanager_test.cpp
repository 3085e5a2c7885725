#include "account/accountmanager.h"

#include <gtest/gtest.h>

#include "account/accountnetconfig.h"
#include "account/mailaccount.h"
#include "base/settings.h"
#include "tests/base/testkit.h"

namespace {

AccountLogin::AccountData loginOf(const QString& account, const QString& token) {
    AccountLogin::AccountData record;
    record.userName = account;
    record.loginName = "+86 " + account;
    record.token = token;
    record.needLogin = 0;
    return record;
}

struct AccountManagerTest : testing::Test {
    ~AccountManagerTest() override { AccountManager::destroy(); }
    AccountManager& manager = *AccountManager::instance();
};

}  // namespace

TEST_F(AccountManagerTest, AnEndedLoginLeavesTheAccountAndItsRoutesKnown) {
    manager.storeAccount(loginOf("13800001234", "t1"));
    manager.setCurrentAccount("13800001234");
    manager.setRoutes("13800001234", {{"SHA256", "personal", "http://a", "https://a"}});

    AccountLogin::AccountData record;
    ASSERT_TRUE(manager.getAccountInfo("+86 13800001234", record));  // as the user typed it
    EXPECT_EQ(record.token, "t1");

    manager.deleteLoginAccount("13800001234");
    record.token = "untouched";
    EXPECT_FALSE(manager.getAccountInfo("13800001234", record));
    EXPECT_EQ(record.token, "untouched");
    EXPECT_EQ(manager.getCurrentAccount(), "13800001234");

    manager.storeAccount(loginOf("13800001234", "t2"));
    RouterAddr route;
    EXPECT_TRUE(manager.getModuleHostFromUserDomain("Personal", route));
    EXPECT_EQ(route.httpsUrl, "https://a");

    manager.deleteLoginAccount("13800001234", true);
    EXPECT_TRUE(manager.getCurrentAccount().isEmpty());
    EXPECT_TRUE(manager.getCurrentUserRouterAddr().isEmpty());
}

TEST_F(AccountManagerTest, TheSafeBoxIsOpenUntilALogout) {
    const QString account = "13800001234";
    EXPECT_FALSE(manager.updateSafeBoxSession(account, "s1", {}, 0)) << "nobody has logged in";
    manager.storeAccount(loginOf(account, "t1"));
    EXPECT_EQ(manager.safeBoxSession(account, "kept"), "kept") << "from before a restart";
    EXPECT_TRUE(manager.updateSafeBoxSession(account, "s1", {}, 0));
    manager.deleteLoginAccount(account);
    EXPECT_EQ(manager.safeBoxSession(account, "kept"), "s1") << "the login is being renewed";
    EXPECT_FALSE(manager.updateSafeBoxSession(account, "s2", {}, 0));
    EXPECT_TRUE(manager.updateSafeBoxSession(account, {}, {}, 0)) << "a logout after the token has gone";
    EXPECT_EQ(manager.safeBoxSession(account), "");

    AccountLogin::AccountData record = loginOf(account, "t2");
    manager.storeAccount(record);
    EXPECT_TRUE(manager.updateSafeBoxSession(account, "s3", {}, 0));
    ASSERT_TRUE(manager.getAccountInfo(account, record));
    manager.beginLogout(account);
    manager.endLogout(account, record.loginId, true);
    manager.storeAccount(loginOf(account, "t3"));
    EXPECT_EQ(manager.safeBoxSession(account, "kept"), "");
}

TEST_F(AccountManagerTest, FactsAreThoseOfTheAccountInUse) {
    manager.setUserVipLevel(1);  // no effect: nobody is logged in
    manager.storeAccount(loginOf("13800001234", "t1"));
    manager.storeAccount(loginOf("13900001234", "t2"));
    manager.setCurrentAccount("13800001234");
    EXPECT_EQ(manager.getUserVipLevel(), 0);
    manager.setUserVipLevel(3);
    manager.setPersonalDiskFreeSize(10);
    manager.setCurrentUserID(7);

    manager.setCurrentAccount("13900001234");
    EXPECT_FALSE(manager.checkAccountNotChanged("13800001234"));
    EXPECT_EQ(manager.getUserVipLevel(), 0);
    EXPECT_EQ(manager.personalDisk().free, -1);
    EXPECT_EQ(manager.getCurrentUserID(), -1);

    manager.setCurrentAccount("13800001234");
    EXPECT_EQ(manager.getUserVipLevel(), 3);
    EXPECT_EQ(manager.personalDisk().free, 10);
}

TEST(MailAccount, StaysKnownWhenALoginTellsNoId) {
    MailAccount::remember(7, "13800001234");
    MailAccount::remember(-1, "13800001234");
    EXPECT_EQ(MailAccount::find("13800001234").id, 7);
}

// A user whose account gets a new name still counts as logged in. Otherwise the host would no longer be told of their
// transfers.
TEST(MailAccount, IsHereUnderItsNewNameToo) {
    SettingsSingleton::instance()->setValue(
        // An older version has stored both names of user 8.
        "knownAccounts", QVariantList{QVariantMap{{"id", 8}, {"account", "13800005678"}},
                                      QVariantMap{{"id", 8}, {"account", "13800009999"}}});
    AccountManager::instance()->setCurrentAccount("13800009999");
    MailAccount::remember(8, "13800009999");
    EXPECT_FALSE(MailAccount::hasLeft(8));
    MailAccount::remember(8, "13800008888");
    AccountManager::instance()->setCurrentAccount("13800008888");
    EXPECT_FALSE(MailAccount::hasLeft(8));
}

TEST(AccountNetConfig, AnObjectWithAMistakeChangesNothing) {
    AccountNetConfig& config = *AccountNetConfig::instance();
    ASSERT_TRUE(
        config.load({{"loginUrl", "https://a"}, {"environment", 22}, {"initialisationVector", "0123456789abcdef"}}));
    for (const QJsonObject& wrong : {QJsonObject{{"loginUrl", "https://b"}, {"loginURL", "https://b"}},
                                     QJsonObject{{"loginUrl", "https://b"}, {"environment", "22"}},
                                     QJsonObject{{"classicPort", 1.5}, {"loginUrl", "https://b"}}}) {
        LoggedLines log;
        QString problem;
        EXPECT_FALSE(config.load(wrong, &problem));
        EXPECT_FALSE(problem.isEmpty());
        EXPECT_EQ(log.with(problem).size(), 1);
        EXPECT_EQ(config.values().loginUrl, "https://a");
    }
    EXPECT_EQ(config.values().environment, 22);
    EXPECT_EQ(config.values().initialisationVector.size(), 16);
    AccountNetConfig::destroy();
}
