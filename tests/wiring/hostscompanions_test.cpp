// Functions with which a host ends one companion, or clears something in it. The other companion must not be affected.
#include "companion/remote.h"
#include "disk/clouddiskmanager.h"
#include "facade/icloud.h"
#include "facade/iclouddisk.h"
#include "links/cloudbackupzone.h"
#include "links/cloudsynczone.h"
#include "tests/base/testkit.h"
#include "tests/links/linktest.h"

using HostsCompanions = LinkTest;

TEST_F(HostsCompanions, WhatAHostEndsOrClearsIsOfTheCompanionThatItMeans) {
    const struct {
        const char* function;
        std::function<void()> call;
        const char* word;  // the message that the companion gets. Empty: it is ended
        bool isOfBackup;
    } cases[] = {
        {"ClassicManager::clearSyncTaskRec", [] { CloudDiskManager::instance()->clearSyncTaskRec(Account); },
         "clearSyncTask", false},
        {"ClassicManager::sendLogoutToSyncDisk", [] { CloudDiskManager::instance()->sendLogoutToSyncDisk(Account); },
         "logoutAccount", false},
        {"ICloudBase::closeCloudSyncDiskExe", [] { ICloudBase::closeCloudSyncDiskExe(); }, "", false},
        {"ICloudDiskBase::closeCloudSyncDiskExe", [] { ICloudDiskBase::closeCloudSyncDiskExe(); }, "", false},
        {"ICloudBase::closeBackupDiskExe", [] { ICloudBase::closeBackupDiskExe(); }, "", true},
        {"ICloudDiskBase::closeBackupDiskExe", [] { ICloudDiskBase::closeBackupDiskExe(); }, "", true},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.function);
        const companion::Program sync("syncDisk.exe"), backup("cloudBackupDisk.exe");
        ASSERT_TRUE(eventually([] {
            return CCloudSyncZone::instance()->isConnectToSync() &&
                   CCloudBackupZone::instance()->getHasClientConnected();
        }));
        const companion::Program &meant = test.isOfBackup ? backup : sync, &other = test.isOfBackup ? sync : backup;
        test.call();
        if (*test.word) {
            EXPECT_EQ(meant.timesTold(test.word), 1);
            EXPECT_EQ(other.timesTold(test.word), 0);
        } else {
            EXPECT_TRUE(eventually([&] { return meant.process() == 0; }));
        }
        EXPECT_NE(other.process(), 0);
        CCloudSyncZone::destroy();  // otherwise the next case could still use the link to this program
        CCloudBackupZone::destroy();
    }
}
