#include "companion/remote.h"
#include "hosttest.h"

TEST_F(HostTest, TellsHowFarTheSyncFolderIsAndHandsItTheLogin) {
    Cloud service;
    const QString config = write("service.json", QJsonDocument(service.clientSettings()).toJson());
    const Outcome alone = run({"sync"}, config);
    EXPECT_EQ(alone.code, Failure::General);
    EXPECT_TRUE(alone.problems.contains("isn't running")) << alone.problems.toStdString();

    const companion::Program folder("syncDisk.exe", {}, ofThisUser());
    const Outcome both = run({"sync", "now"}, config);
    EXPECT_EQ(both.code, 0) << both.problems.toStdString();
    const QString account = Cloud::Account;
    EXPECT_EQ(both.output.toStdString(), "The sync folder works for " +
                                             (account.left(3) + "****" + account.right(4)).toStdString() +
                                             ": 2 files on their way, 1 waits.\n");
    EXPECT_EQ(folder.timesTold("immediatelySync"), 1);
    for (const QJsonObject& login : folder.waitFor("updateAccount"))
        EXPECT_TRUE(service.secretsHandedOut().contains(login["Token"].toString()));

    folder.fallSilent();
    EXPECT_EQ(run({"ls"}, config).code, 0);
}
