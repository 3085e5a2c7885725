#include "stores.h"

using PdsTasks = Stores;

TEST_F(PdsTasks, TasksAreKeptInTheirOwnFileInTheCommonWay) {
    auto folder = task<CloudFolder>("folder");
    folder->setlocalPath("/it's");
    folder->setseqNo("1");
    folder->pid = 5;
    auto file = task("file");
    file->setseqNo("1");
    file->setsid("sid");
    file->size = 5'000'000'000;
    file->settransferUrl("url");
    file->settaskStartTime(folder->gettaskStartTime().addSecs(1));
    const int folderId = pds().add(folder, false);
    ASSERT_GT(folderId, 0);
    EXPECT_EQ(pds().add(folder, true), folderId);
    folder->accountId = 2;
    EXPECT_GT(pds().add(folder, true), folderId) << "another account's";
    const int fileId = pds().add(file, true);
    EXPECT_EQ(pds().add(nullptr, true), -1);
    EXPECT_EQ(db().getDownUpTaskCount(1), 0);

    EXPECT_TRUE(pds().modifyStatus(fileId, 4));
    EXPECT_TRUE(pds().modify(fileId, CloudDiskPDSDb::partSize, 7));
    EXPECT_TRUE(pds().modify(fileId, CloudDiskPDSDb::exist, 1));
    EXPECT_FALSE(pds().modify(fileId, 21, 1));
    EXPECT_FALSE(pds().modify(fileId, -1, 1));

    const auto list = pds().getDownUpTaskList(1);
    ASSERT_EQ(list.size(), 2);
    const auto first = list[0].dynamicCast<CloudFile>();
    ASSERT_TRUE(first && list[1].dynamicCast<CloudFolder>());
    EXPECT_EQ(first->id, fileId);
    EXPECT_EQ(first->size, 5'000'000'000);
    EXPECT_EQ(first->gettransferUrl(), "url");
    EXPECT_EQ(first->status, 4);
    EXPECT_EQ(answer("SELECT partSize, exist FROM DownUpTasks WHERE sid='sid'", File("cloudpdsdb", "")), "7,1");

    EXPECT_EQ(pds().getFolderByLocalePath("/it's", "2")->getlsid(), "folder");
    EXPECT_EQ(pds().getFolderByLocalePath("/none", "1")->id, -1);
    EXPECT_EQ(pds().getChildFileUnFinishTaskNum("1"), 2);
    EXPECT_TRUE(pds().del(fileId));
    EXPECT_EQ(pds().getDownUpTaskList(1).size(), 1);
}

TEST_F(PdsTasks, AFileOfTheFirstVersionGetsTheCommonColumns) {
    File file("cloudpdsdb", "");
    ASSERT_TRUE(
        file.run("CREATE TABLE DownUpTasks (id INTEGER PRIMARY KEY AUTOINCREMENT NOT NULL, accountId "
                 "INTEGER, fileName TEXT, fileId TEXT, localPath TEXT, size INTEGER, type TEXT)"));
    ASSERT_TRUE(file.run("INSERT INTO DownUpTasks (accountId, fileName, localPath, size) VALUES (1,'a','/a',9)"));
    for (int start = 0; start < 2; ++start) {
        close();
        const auto list = pds().getDownUpTaskList(1);
        ASSERT_EQ(list.size(), 1);
        EXPECT_EQ(list[0]->getlocalPath(), "/a");
        EXPECT_EQ(list[0]->size, 9);
        EXPECT_EQ(answer("SELECT fileName FROM DownUpTasks", file), "a");
    }
    EXPECT_GT(pds().add(task("new"), true), 1);
}

TEST_F(PdsTasks, LookUpsDontGoThroughAllTasksOfAnAccountOrBatch) {
    const struct {
        const char* rows;
        const char* index;
    } lookUps[] = {{"pid=1 AND netCatalogType=1 AND name='a' AND accountId=1", "idxPid"},
                   {"localPath='a' AND seqNo='1' ORDER BY accountId=1 DESC, id DESC LIMIT 1", "idxLocalPath"}};
    for (int start = 0; start < 2; ++start) {
        pds();
        for (const auto& lookUp : lookUps)
            EXPECT_NE(answer(QString("EXPLAIN QUERY PLAN SELECT id FROM DownUpTasks WHERE ") + lookUp.rows,
                             File("cloudpdsdb", ""))
                          .find(lookUp.index),
                      std::string::npos)
                << lookUp.rows;
        close();
    }
}

TEST_F(PdsTasks, ThereAreNoTransferListsOfOlderVersions) {
    EXPECT_EQ(pds().getOldAccountId("account"), -1);
    EXPECT_EQ(pds().getOldTransListId(1), -1);
    EXPECT_EQ(pds().getOldFileListId("upload list", 1), -1);
    EXPECT_TRUE(pds().getOldCloudFileList(1, 1).isEmpty());
    EXPECT_FALSE(pds().delOldCloudFileList(1));
    EXPECT_EQ(answer("SELECT COUNT(*) FROM sqlite_master WHERE name='CloudFile'", File("cloudpdsdb", "")), "0");
}
