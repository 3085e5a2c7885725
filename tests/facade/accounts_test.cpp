// Several users of one computer, by both façades.
#include "account/routesource.h"
#include "db/clouddb.h"
#include "facadetest.h"
#include "service/drive.h"

class ManyUsers : public FacadeTest {
protected:
    ManyUsers() {
        setRouteSource([](const QString& account, QVector<RouterAddr>& routes) {
            return !CloudPDSNet(account).getRoutePolicy(account, routes, unused);
        });
    }
    void TearDown() override {
        endClassicTree();
        CloudDb::destroy();
        setRouteSource({});
        FacadeTest::TearDown();
    }

    static ICloud& classic() { return *ICloud::instance(); }
    void come(const QString& name) {
        logIn(name);
        ICloud::h5SetCurrentUserId(user());
        disk().loadListData();
        classic().refreshAccount(name);
    }
    QVector<QString> make(const QString& folder, int first) {
        QVector<QString> paths;
        for (int i = first; i < first + 30; ++i)
            paths << put(folder + '/' + QString::number(i), (folder + QString::number(i)).toUtf8().repeated(100));
        return paths;
    }
};

// Each of them logs in while files of the others are on their way.
TEST_F(ManyUsers, EachCloudGetsOnlyWhatItsOwnerHasUploaded) {
    const QStringList names{"li7", "li7@m.test", "Li7@m.test"};
    for (const QString& name : names) service.addAccount(name, Cloud::Password);
    service.slow(20'000);
    for (int round = 0; round < 6; ++round) {
        const int owner = round % names.size();
        const QString folder = QString::number(owner);
        come(names[owner]);
        EXPECT_EQ(uploadAll(make(folder, round * 60)), 0);
        int account = user();
        ASSERT_EQ(classic().onH5MailAccIdToCloudAccId(account), 0);
        const QVector<QString> others = make(folder, round * 60 + 30);
        EXPECT_EQ(classic().h5UploadEx(Root, account, others, PersonalSpace, 0, {}, {}, 0, {}), 0);
    }
    service.clearFaults();
    for (int owner = 0; owner < names.size(); ++owner) {
        come(names[owner]);
        const auto wanted = localTree(path(QString::number(owner)));
        EXPECT_TRUE(eventually([&] { return service.drive(names[owner]).tree() == wanted; })) << owner;
    }
    for (const QString& name : names) AccountManager::instance()->deleteLoginAccount(name, true);
    logIn();
}

// The host may log its users in by itself, or keep no settings. Then nothing but the loaded transfers tells that a short
// text is somebody's name.
TEST_F(ManyUsers, WhoHasTransfersNeverStandsForSomebodyElse) {
    for (const QString name : {"ann7", "bob7"}) {
        service.addAccount(name, Cloud::Password);
        logIn(name);
        if (name == "ann7")
            disk().loadListData();
        else
            classic().refreshAccount(name);
        AccountManager::instance()->deleteLoginAccount(name, true);
        SettingsSingleton::instance()->setValue("knownAccounts", {});
        logIn();
        EXPECT_NE(CloudPDSNet(name).getAccountName(), Cloud::Account);
    }
}
