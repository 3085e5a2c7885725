#include "diskdbtest.h"

using SideTables = DiskDbTest;

TEST_F(SideTables, TheMountedDrivesTasksLiveApart) {
    auto folder = task<CloudFolder>("same");
    folder->pid = 5;
    folder->netCatalogType = 1;
    auto file = task("same");
    file->settaskStartTime(folder->gettaskStartTime().addSecs(10));
    file->size = 5'000'000'000;
    file->setthumbnailUrl("t");
    const int folderId = db().addMount(folder, false);
    ASSERT_GT(folderId, 0);
    EXPECT_EQ(db().addMount(folder, true), folderId);
    folder->accountId = 2;
    EXPECT_GT(db().addMount(folder, true), folderId) << "another account's";
    const int fileId = db().addMount(file, false);
    EXPECT_GT(fileId, folderId);
    EXPECT_EQ(db().addMount(nullptr, true), -1);
    EXPECT_EQ(db().getDownUpTaskCount(1), 0);

    QVector<int> ids{folderId, fileId};
    EXPECT_TRUE(db().modifyMountPidByPlsid(ids, 9));
    EXPECT_TRUE(db().modifyMountStatus(fileId, 4));
    EXPECT_TRUE(db().modifyMount(fileId, CloudDiskDb::taskId, "upload"));
    EXPECT_TRUE(db().modifyMount(fileId, CloudDiskDb::currentSize, 4'000'000'000LL));
    EXPECT_TRUE(db().modifyMount(fileId, CloudDiskDb::MD5, "digest"));
    EXPECT_TRUE(db().modifyMount(folderId, CloudDiskDb::error, 200'000'000'650LL));
    EXPECT_FALSE(db().modifyMount(fileId, CloudDiskDb::showInFinishList, 1));
    EXPECT_FALSE(db().modifyMount(fileId, 99, "no such field"));

    const auto list = db().getMountDownUpTaskList(1);
    ASSERT_EQ(list.size(), 2);
    const auto first = list[0].dynamicCast<CloudFile>();
    ASSERT_TRUE(first && list[1].dynamicCast<CloudFolder>());
    EXPECT_EQ(first->size, 5'000'000'000);
    EXPECT_EQ(first->gettaskId(), "upload");
    EXPECT_EQ(first->currentSize, 4'000'000'000);
    EXPECT_EQ(first->getMD5(), "digest");
    EXPECT_EQ(list[1]->error, 200'000'000'650);
    EXPECT_EQ(list[1]->gettaskStartTime(), folder->gettaskStartTime());
    EXPECT_EQ(first->getthumbnailUrl(), "t");
    EXPECT_EQ(first->status, 4);
    EXPECT_EQ(first->pid, 9);
    EXPECT_TRUE(db().delMount(fileId));
    EXPECT_EQ(db().getMountDownUpTaskList(1).size(), 1);
}

TEST_F(SideTables, FoldersAreFoundByPathAmongMountedAndDeletedTasks) {
    auto folder = task<CloudFolder>("a");
    folder->setlocalPath("/it's");
    folder->setseqNo("1");
    folder->setsid("sid");
    folder->setserverParentPath("/parent");
    db().addMount(folder, false);
    EXPECT_EQ(db().getMountFolderByLocalePath("/it's", "1")->getsid(), "sid");
    EXPECT_EQ(db().getMountFolderByLocalePath("/it's", "2")->getserverParentPath(), "/parent");
    EXPECT_EQ(db().getMountFolderByLocalePath("/other", "1")->id, -1);
    EXPECT_EQ(db().getMountFolderByDelHistoryLocalePath("/it's")->id, -1);

    EXPECT_EQ(db().getFolderByDelHistoryLocalePath("/it's")->id, -1);
    EXPECT_EQ(db().addDelHistory({folder, folder}), 1);
    EXPECT_EQ(db().addDelHistory({folder, CloudFileBasePtr()}), 0) << "one wasn't stored";
    EXPECT_EQ(db().addDelHistory(QVector<CloudFileBasePtr>()), 1);
    EXPECT_EQ(db().getFolderByDelHistoryLocalePath("/it's")->id, 3);
    EXPECT_EQ(db().getFolderByDelHistoryLocalePath("/it's")->getsid(), "sid");
}

TEST_F(SideTables, AStoredTaskIsFoundWithoutReadingItsWholeFolder) {
    db();
    File().run("CREATE INDEX idx_mount_pid ON MountDownUpTasks (pid)");  // as older versions did
    for (const char* table : {"MountDownUpTasks", "DownUpTasksDelHistory"})
        EXPECT_NE(answer(QString("EXPLAIN QUERY PLAN SELECT id FROM %1 WHERE pid=1 AND netCatalogType=1 AND "
                                 "name='a' AND accountId=1")
                             .arg(table))
                      .find("pid=? AND name=?"),
                  std::string::npos)
            << table;
}
