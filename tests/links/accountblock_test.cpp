#include "cloud/src/links/accountblock.h"

#include "linktest.h"

struct AccountBlock : LinkTest {
    static AccountLogin::AccountData login(const QStringList& routes) {
        AccountLogin::AccountData login;
        for (const QString& route : routes) {  // such as "personal a": module and address
            RouterAddr address;
            address.modName = route.section(' ', 0, 0);
            address.httpUrl = "http://" + route.section(' ', 1);
            address.httpsUrl = "https://" + route.section(' ', 1);
            address.hashName = "hash of " + route.section(' ', 1);
            login.routes << address;
        }
        return login;
    }
    static QStringList keys(const JsonMembers& members) {
        QStringList keys;
        for (const auto& member : members) keys << member.first;
        return keys;
    }
};

TEST_F(AccountBlock, HasTheAddressesThatEachCompanionReliesOn) {
    const struct {
        AccountKeys companion;
        QStringList routes;
        const char *personal, *sync;  // null: the companion isn't told this address
    } cases[] = {
        {AccountKeys::Backup, {}, nullptr, nullptr},
        {AccountKeys::Backup, {"album x", "PERSONAL a"}, "a", nullptr},
        {AccountKeys::Backup, {"personal a", "personal b"}, "b", nullptr},
        {AccountKeys::Backup, {"personal a", "album x", "personal b"}, "a", nullptr},
        {AccountKeys::Mount, {"personal a", "syncDisk s", "personal b"}, "a", nullptr},
        {AccountKeys::Sync, {"personal a", "album x", "syncDisk s"}, "a", "s"},
        {AccountKeys::Sync, {"syncDisk s", "personal a", "album x", "personal b"}, "a", "s"},
        {AccountKeys::Service, {"personal a", "mount m", "mount n"}, nullptr, "m"},
    };
    const auto address = [](const char* scheme, const char* host) {
        return host ? QJsonValue(QString(scheme) + host) : QJsonValue(QJsonValue::Undefined);
    };
    for (const auto& each : cases) {
        const QJsonObject block = toObject(accountBlock(login(each.routes), each.companion));
        const std::string label = each.routes.join(", ").toStdString();
        EXPECT_EQ(block["personalHttpUrl"], address("http://", each.personal)) << label;
        EXPECT_EQ(block["personalHttpsUrl"], address("https://", each.personal)) << label;
        EXPECT_EQ(block["syncHttpUrl"], address("http://", each.sync)) << label;
        EXPECT_EQ(block["syncHttpsUrl"], address("https://", each.sync)) << label;
    }
}

TEST_F(AccountBlock, IsSpelledAsEachCompanionKnowsIt) {
    const QStringList login{"UserName", "Token", "DeviceId", "ChannelSrc", "DeviceInfo", "VersionSource"};
    const QStringList routes{"mount m", "syncDisk s", "personal a"};
    const auto backup = accountBlock(this->login(routes), AccountKeys::Backup);
    EXPECT_EQ(keys(backup), login + QStringList({"CutOverStatus", "userDomainId", "BelongPlatform", "userAssetFlag",
                                                 "personalHttpUrl", "personalHttpsUrl", "HashName"}));
    EXPECT_EQ(toObject(backup)["HashName"], "hash of a");
    const auto mount = accountBlock(this->login(routes), AccountKeys::Mount);
    EXPECT_EQ(keys(mount), login + QStringList({"CutOverStatus", "userDomainId", "userAssetFlag", "personalHttpUrl",
                                                "personalHttpsUrl"}));
    const auto sync = accountBlock(this->login(routes), AccountKeys::Sync);
    EXPECT_EQ(keys(sync),
              login + QStringList({"CutoverStatus", "userDomainId", "mountHashAlgorithm", "userAssetFlag",
                                   "syncHttpUrl", "syncHttpsUrl", "personalHttpUrl", "personalHttpsUrl", "hashName"}));
    const auto service = accountBlock(this->login(routes), AccountKeys::Service);
    EXPECT_EQ(keys(service), login + QStringList({"CutoverStatus", "userDomainId", "mountHashAlgorithm",
                                                  "userAssetFlag", "syncHttpUrl", "syncHttpsUrl", "hashName"}));
    EXPECT_EQ(toObject(service)["hashName"], toObject(service)["mountHashAlgorithm"]);
}

TEST_F(AccountBlock, ALoginThatComesMeanwhileIsSentNext) {
    QStringList sent;
    const auto send = [&](const AccountLogin::AccountData& login) {
        sent << login.userName + ' ' + login.token;
        if (sent.size() == 1) logIn("newer");
        if (sent.size() == 2) logIn("next", "another");
        return 0;
    };
    const QString account = Account;
    EXPECT_EQ(sendLatestLogin(account, "word", send), 0);
    EXPECT_EQ(sent, QStringList({account + ' ' + Token, account + " newer", "another next"}));
    EXPECT_EQ(sendLatestLogin(account, "word", send), 0);
    EXPECT_EQ(sent.mid(3), QStringList(account + " newer")) << "whoever wants one that isn't the current one gets it";
    AccountManager::instance()->deleteLoginAccount("another", true);
}
