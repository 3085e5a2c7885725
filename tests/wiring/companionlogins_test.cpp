/*
 * Starts companion programs, lets accounts log in and out, and checks which messages arrive and
 * whether a silent or unwilling companion holds up the host. A new connection brings an
 * updateAccount of its own, so some tests wait for it and forget it before they act. The links are
 * singletons that outlive a test, so the fixture destroys them after each one.
 */
#include "wiring/companionlogins.h"

#include <iostream>

#include "base/regutil.h"
#include "companion/remote.h"
#include "disk/clouddiskmanager.h"
#include "disk/cloudmanager.h"
#include "links/cloudbackupzone.h"
#include "links/cloudsynczone.h"
#include "links/serviceipcmanager.h"
#include "tests/base/testkit.h"
#include "tests/links/linktest.h"
#include "tests/platform/peer.h"

using companion::Program;

namespace {
struct CompanionLogins : LinkTest {
    ~CompanionLogins() override {
        // Threads that still tell companions use the links, so they have to be done before the
        // links go.
        awaitToldCompanions();
        CCloudSyncZone::destroy();
        CCloudBackupZone::destroy();
        CServiceIpcManager::destroy();
    }
};
}  // namespace

TEST_F(CompanionLogins, ANewOneReachesAllCompanions) {
    const Program sync("syncDisk.exe"), backup("cloudBackupDisk.exe");
    const companion::Companion service(companion::ServiceChannel);
    CServiceIpcManager::instance()->start(std::to_string(service.port()), "");
    const companion::Remote remote(service.port());
    // By the second round, each companion has had a message over its link, so the second token
    // needn't wait for a new connection.
    for (const char* const token : {"the first token", "the second token"}) {
        logIn(token);
        tellCompanions(RequestLayer::Classic, Account);
        for (const companion::Remote* const process :
             {static_cast<const companion::Remote*>(&sync), static_cast<const companion::Remote*>(&backup), &remote}) {
            // A companion also gets the login when it connects. So its first message may have an older token.
            EXPECT_TRUE(eventually([&] { return process->waitFor("updateAccount").last()["Token"] == token; }));
            process->forget();
        }
    }
}

TEST_F(CompanionLogins, AnAccountThatWasLeftIsNotHandedOut) {
    constexpr int Times = 5;
    const Program sync("syncDisk.exe");
    CCloudSyncZone::instance();
    sync.waitFor("updateAccount");
    logIn("a token", "13700000000");
    sync.forget();
    // The login above has replaced Account. Of these ten calls, only the five for the current
    // account may hand out a login, so none of the messages awaited below may name the other.
    for (int i = 0; i < Times; ++i) {
        tellCompanions(RequestLayer::Pds, Account);
        tellCompanions(RequestLayer::Pds, "13700000000");
    }
    for (const QJsonObject& login : sync.waitFor("updateAccount", Times)) EXPECT_EQ(login["UserName"], "13700000000");
    AccountManager::instance()->deleteLoginAccount("13700000000", true);
}

// While a thread tells the companion about a login, the account logs out, and the host destroys the link. The account
// must stay logged out, and the thread must still be able to use the link.
TEST_F(CompanionLogins, OneThatHasEndedIsTracelessAndALinkInUseLivesOn) {
    const Program sync("syncDisk.exe", {{"updateAccount", companion::Manner::IsSilent}});
    CCloudSyncZone::instance();
    sync.waitFor("updateAccount");
    sync.forget();
    sync.fallSilent("updateAccount");
    for (int times = 0; times < 2; ++times) CloudDiskManager::instance()->initAccount(Account);
    // The message arrives, but is not answered. So a thread is now in the middle of telling, and
    // the logout falls into that time.
    sync.waitFor("updateAccount");
    AccountManager::instance()->deleteLoginAccount(Account, true);
    regUtil::WriteRegistryValue(regUtil::accountKey(Account), "bLogin", "0");
    CCloudSyncZone::destroy();
    // This also ends the silence, so the waiting thread can go on, although the host has destroyed
    // the link.
    sync.forget();
    logIn(Token, "13700000000");
    CloudDiskManager::instance()->initAccount("13700000000");
    // Waiting for the newer login gives the older thread time to finish. Without that, the "0" of
    // the first account could be read before the thread had a chance to overwrite it.
    EXPECT_TRUE(
        eventually([] { return regUtil::ReadRegistryValue(regUtil::accountKey("13700000000"), "bLogin") == "1"; }));
    EXPECT_EQ(regUtil::ReadRegistryValue(regUtil::accountKey(Account), "bLogin"), "0");
    AccountManager::instance()->deleteLoginAccount("13700000000", true);
}

TEST_F(CompanionLogins, TheSyncFolderEndsWithTheHostUnlessItIsSilent) {
    CompanionLink::setPace({std::chrono::milliseconds(20), std::chrono::milliseconds(100)});
    const auto isLinked = [] { return CCloudSyncZone::instance()->isConnectToSync(); };
    const auto endHost = [] {
        CloudManager::instance();
        CloudManager::destroy();
    };
    const Program sync("syncDisk.exe");
    EXPECT_TRUE(eventually(isLinked));
    // The silent case comes first, because the second end of the host takes the program with it.
    // Once the link counts as lost, the host ends without asking the companion to close.
    sync.fallSilent();
    EXPECT_TRUE(eventually([&] { return !isLinked(); }));
    endHost();
    EXPECT_EQ(sync.timesTold("closeSyncDisk"), 0);
    sync.forget();
    EXPECT_TRUE(eventually(isLinked));
    endHost();
    EXPECT_TRUE(eventually([&] { return sync.process() == 0; }));
    // The pace is static and would otherwise stay for later tests.
    CompanionLink::setPace({});
}

TEST_F(CompanionLogins, OneThatDoesntRunIsClosed) {
    EXPECT_TRUE(CloudDiskManager::instance()->closeCloudSyncDiskExe());
    EXPECT_TRUE(CloudDiskManager::instance()->closeBackupDiskExe());
    const Program sync("syncDisk.exe");
    // Without a link, nobody could refuse, and closing might succeed as it does above when no
    // program runs.
    EXPECT_TRUE(eventually([] { return CCloudSyncZone::instance()->isConnectToSync(); }));
    sync.refuse("closeSyncDisk", "17", "no");
    EXPECT_FALSE(CloudDiskManager::instance()->closeCloudSyncDiskExe());
}

TEST_F(CompanionLogins, ABackupAtWorkIsNotEndedByTheClassicTree) {
    EXPECT_TRUE(CloudManager::instance()->closeBackupDiskExe()) << "there is none";
    const Program backup("cloudBackupDisk.exe");
    EXPECT_TRUE(eventually([] { return CCloudBackupZone::instance()->getHasClientConnected(); }));
    backup.refuse("closeBackupDisk", "17", "busy");
    EXPECT_FALSE(CloudManager::instance()->closeBackupDiskExe());
    EXPECT_NE(backup.process(), 0);
}

PEER(LogsIn) {
    // Has to come before the login, so that this process uses the same configuration folder as the
    // test that starts it.
    qputenv("XDG_CONFIG_HOME", peerArgument().toUtf8());
    struct Host : LinkTest {
        using LinkTest::Account;
        using LinkTest::logIn;
        void TestBody() override {}
    };
    Host::logIn("a token");
    for (int i = 0; i < 3; ++i) tellCompanions(RequestLayer::Pds, Host::Account);
    std::cout << "logged in" << std::endl;
    // Keeps the process alive until the test closes its input. Then it has to end although the
    // companion still owes it answers.
    std::cin.get();
}

TEST_F(CompanionLogins, ASilentCompanionBlocksNeitherALoginNorTheEnd) {
    const Program sync("syncDisk.exe", {{"", companion::Manner::IsSilent}});
    // The host is a process of its own, so that the test can watch it end.
    Peer host("LogsIn", qEnvironmentVariable("XDG_CONFIG_HOME"));
    EXPECT_TRUE(host.waitForOutput("logged in"));
    EXPECT_FALSE(sync.waitFor("updateAccount").isEmpty());
    host.closeInput();
    EXPECT_TRUE(host.succeeds()) << "it waits for the companion";
}
