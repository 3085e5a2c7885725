#include "cache/clouddiskcache.h"

#include "tests/db/taskstore.h"

class CloudDiskCacheTest : public TaskStore {
protected:
    void SetUp() override {
        TaskStore::SetUp();
        cache().refreshAccount(1, "somebody");
    }
    void TearDown() override {
        cache().clearAll();
        TaskStore::TearDown();
    }
    static CloudDiskCache& cache() { return *CloudDiskCache::instance(); }

    CloudFileBasePtr add(const QString& lsid, int status, qint64 error = 0) {
        const auto file = task(lsid);
        file->status = status;
        file->error = error;
        file->size = 100;
        file->currentSize = 40;
        file->setplsid("root");
        file->setsourceLsid("root");
        EXPECT_EQ(cache().add(file, true, true), 0);
        return file;
    }
    QSharedPointer<CloudFolder> addRoot() {
        const auto root = task<CloudFolder>("root");
        root->status = STATUS_UP_WAIT;
        root->setsid("sid");
        EXPECT_EQ(cache().add(root, true, true), 0);
        root->scanFinished = 1;
        return root;
    }
};

TEST_F(CloudDiskCacheTest, ARootCountsItsFilesOnceHoweverOftenItIsAsked) {
    const auto root = addRoot();
    const auto file = add("a", STATUS_UP_WAIT);
    cache().addCache(file);
    cache().modify("a", CloudDiskDb::status, STATUS_UP_PAUSE, false, false);
    EXPECT_EQ(root->pausedChildCount, 1);
    cache().modify("a", CloudDiskDb::error, 7, false, false);
    EXPECT_EQ(root->errorChildCount, 1);
    EXPECT_EQ(root->pausedChildCount, 0);
    file->currentSize = 250;  // written by hand
    cache().updateUploadStatus(file);
    EXPECT_EQ(root->currentSize, 100);
    EXPECT_EQ(root->status, STATUS_UP_PAUSE);
    EXPECT_EQ(root->error, 7);
    cache().deleteCache("a");
    EXPECT_EQ(root->totalChildCount, 0);
    EXPECT_EQ(root->size, 0);
}

TEST_F(CloudDiskCacheTest, ARestoreBringsTheTasksBackAndShowsThemInPages) {
    addRoot();
    const int statuses[] = {STATUS_UP_PAUSE, STATUS_UP_WAIT, STATUS_UP_FINISH, STATUS_UP_RUN, STATUS_UP_WAIT};
    for (int i = 0; i < 5; i++) add(QString::number(i), statuses[i]);
    cache().modify("root", CloudDiskDb::scanFinished, 0, false, false);
    cache().modify("root", CloudDiskDb::scanFinished, 1, true, false);  // queued: the restore must not miss it
    EXPECT_EQ(cache().refreshAccount(1, "somebody"), 0);
    EXPECT_EQ(cache().restoreProgress(), 100);
    const auto root = cache().getCloudFolderByLsid("root");
    ASSERT_TRUE(root);
    EXPECT_EQ(root->scanFinished, 1);
    EXPECT_EQ(root->totalChildCount, 5);
    EXPECT_EQ(root->loadedChildren, 5);
    EXPECT_EQ(cache().at("3")->status, STATUS_UP_WAIT);  // nobody works on it any more
    int total = 0;
    EXPECT_EQ(cache().uploadListPageNew(1, "root", 1, 2, total), (QVector<QString>{"4", "3"}));
    EXPECT_EQ(cache().uploadListPageNew(1, "root", 3, 5, total), (QVector<QString>{"1", "0"}));
    EXPECT_EQ(total, 4);
    EXPECT_TRUE(cache().uploadListPageNew(1, "root", 0, 5, total).isEmpty());
}
