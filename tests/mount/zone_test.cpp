#include "companion/remote.h"
#include "links/serviceipcmanager.h"
#include "mount/cloudmountzone.h"
#include "mounttest.h"

namespace {

class MountZone : public MountTest {
protected:
    MountZone() { qputenv("HOME", dir.path().toUtf8()); }
    ~MountZone() override {
        CCloudMountZone::destroy();
        CServiceIpcManager::destroy();
        qputenv("HOME", m_home);
    }
    static CCloudMountZone& zone() { return *CCloudMountZone::instance(); }
    void setDrive(AccountDetails::Mount state) {
        service.changeAccount(Cloud::Account, [state](AccountDetails& details) { details.mountState = state; });
    }

private:
    const QByteArray m_home = qgetenv("HOME");
};

TEST_F(MountZone, AUserWithoutADriveGetsOne) {
    MountDiskBaseInfo none, made, refused;
    setDrive(AccountDetails::MountNotCreated);
    EXPECT_EQ(zone().getMountDiskInfo(Cloud::Account, none), -1);
    service.refuse("11020099", {"/drive/enable", {}, 1, Requests::Always});
    EXPECT_EQ(zone().mountCloudMountDiskExe(Cloud::Account, {}), 11020099);
    service.clearFaults();
    EXPECT_EQ(zone().mountCloudMountDiskExe(Cloud::Account, {}), 0);
    EXPECT_EQ(zone().mountCloudMountDiskExe(Cloud::Account, {}), 0) << "it is there";
    EXPECT_EQ(zone().getMountDiskInfo(Cloud::Account, made), 0);
    EXPECT_TRUE(made.isValid());

    setDrive(AccountDetails::MountSwitchedOff);
    EXPECT_EQ(zone().getMountDiskInfo(Cloud::Account, refused), 11020010);
    EXPECT_EQ(zone().mountCloudMountDiskExe(Cloud::Account, {}), 11020010);
    service.forgetRequests();
    EXPECT_EQ(zone().getMountDiskInfo("nobody", refused), -1);
    EXPECT_EQ(service.requests("/drive/get"), 0);
}

TEST_F(MountZone, ItAsksWithTheLoginOfTheAccountThatIsMeant) {
    constexpr char Next[] = "13700001234";
    service.addAccount(Next, Cloud::Password);
    logIn(Next);
    ASSERT_EQ(AccountManager::instance()->getCurrentAccount(), Next);
    setDrive(AccountDetails::MountNotCreated);
    service.forgetRequests();
    EXPECT_EQ(zone().mountCloudMountDiskExe(Cloud::Account, {}), 0);
    AccountLogin::AccountData meant;
    ASSERT_TRUE(AccountManager::instance()->getAccountInfo(Cloud::Account, meant));
    const auto asked = service.seen("/drive/");
    EXPECT_EQ(asked.size(), 2);
    for (const auto& request : asked)
        EXPECT_TRUE(QByteArray::fromBase64(request.headers["authorization"].mid(6)).endsWith(meant.token.toUtf8()))
            << request.path.toStdString();
    AccountManager::instance()->deleteLoginAccount(Next, true);
}

TEST_F(MountZone, TheFolderIsTheAccountsOwn) {
    for (const char* other : {"", "..", "../up", "a/b", "/tmp"}) {
        QString path;
        EXPECT_EQ(zone().generateMountPath(other, path), 0);
        EXPECT_TRUE(path.isEmpty()) << other;
    }
    QString path, again;
    EXPECT_EQ(zone().generateMountPath(Cloud::Account, path), 0);
    EXPECT_TRUE(path.endsWith(QString("/mountDisk/") + Cloud::Account)) << path.toStdString();
    EXPECT_TRUE(QDir(path).exists());
    zone().generateMountPath(Cloud::Account, again);
    EXPECT_EQ(again, path);
    if (geteuid() == 0) {  // a folder of another owner must not be used: they could read everything in it
        again.clear();
        ASSERT_EQ(chown(QFile::encodeName(path).constData(), 12345, gid_t(-1)), 0);
        zone().generateMountPath(Cloud::Account, again);
        EXPECT_NE(again, path);
        if (!again.isEmpty()) QDir().rmpath(again);
    }
    QDir().rmpath(path);  // it may lie outside the folder that is removed after the test
}

TEST_F(MountZone, OnlyAnAnswerThatRepeatsTheRequestIsASuccess) {
    const companion::Companion process(companion::MountedDisk);
    EXPECT_GT(zone().getMountStatus("a", "/m"), 0) << "nobody has said where it is";
    zone().setConnectAddress("127.0.0.1");
    zone().setConnectPort(process.port());
    EXPECT_EQ(zone().getMountStatus("a", "/m"), 0);
    EXPECT_EQ(zone().unmountCloudMountDiskExe("a", "/m"), 0);
    companion::Remote(process.port()).say("unmoutDisk", R"({"code":"S_OK"})");
    EXPECT_EQ(zone().unmountCloudMountDiskExe("a", "/m"), -1);
    EXPECT_EQ(zone().logonAccount(Cloud::Account), 0);
}

}  // namespace
