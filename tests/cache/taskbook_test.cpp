#include "cache/taskbook.h"

#include <thread>

#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "cache/taskqueues.h"
#include "tests/db/taskstore.h"

namespace {

// Keeps the keys in the order in which they were queued.
struct Queued : TaskQueues {
    Queued() { TaskQueues::setCurrent(this); }
    ~Queued() override { TaskQueues::setCurrent(nullptr); }
    void queue(const Ready& r) override {
        keys += r.scans + r.uploads + r.downloads + r.uploadFolders + r.downloadFolders;
    }
    QStringList take() { return std::exchange(keys, {}); }
    QStringList keys;
};

}  // namespace

class TaskBookTest : public TaskStore {
protected:
    void TearDown() override {
        book().clear();
        TaskStore::TearDown();
    }
    static TaskBook& book() { return CloudDiskCache::instance()->book(); }

    template <class Kind = CloudFile>
    CloudFileBasePtr add(const QString& lsid, const QString& parent = {}, int operType = OperUpload) {
        auto record = task<Kind>(lsid);
        record->operType = operType;
        record->status = operType == OperUpload ? STATUS_UP_WAIT : STATUS_DOWN_WAIT;
        record->setplsid(parent);
        record->setsourceLsid(parent.isEmpty() ? QString() : QString("root"));
        book().add(record);
        return record;
    }
    // A folder whose scan has found a file, and which the service doesn't have yet.
    void addScannedFolder() {
        root = add<CloudFolder>("root");
        book().call({"root"});
        EXPECT_EQ(queued.take(), QStringList("root"));
        const TaskScanPtr scan = book().beginScan("root");
        ASSERT_TRUE(scan);
        file = add("file", "root");
        book().endScan(scan, 0);
        EXPECT_EQ(queued.take(), QStringList("root"));
    }

    Queued queued;
    CloudFileBasePtr root, file;
};

TEST_F(TaskBookTest, OneThreadAtATimeMayWorkOnATask) {
    const auto task = add("a");
    book().call({"a"});
    EXPECT_EQ(queued.take(), QStringList("a"));
    TaskRunPtr run = TaskRun::take("a");
    ASSERT_TRUE(run);
    EXPECT_EQ(TaskRun::take("a"), run);
    std::thread([] { EXPECT_FALSE(TaskRun::take("a")); }).join();
    EXPECT_TRUE(run->begin());
    EXPECT_EQ(task->status, STATUS_UP_RUN);
    EXPECT_EQ(run->end(0), Ending::Finished);
    EXPECT_EQ(task->status, STATUS_UP_FINISH);
    EXPECT_FALSE(TaskRun::take("a"));
}

TEST_F(TaskBookTest, ATaskThatIsPausedAndStartedWhileItRunsIsCalledWhenItsRunEnds) {
    const auto task = add("a");
    TaskRunPtr run = TaskRun::take("a");
    EXPECT_TRUE(run->begin());
    book().pause({"a"});
    EXPECT_EQ(task->status, STATUS_UP_PAUSING);
    EXPECT_TRUE(run->isRevoked());
    book().start({"a"});
    queued.take();
    std::thread([] { EXPECT_FALSE(TaskRun::take("a")); }).join();
    EXPECT_EQ(run->end(task::StopRequested), Ending::Released);
    EXPECT_EQ(task->status, STATUS_UP_WAIT);
    EXPECT_EQ(queued.take(), QStringList("a"));
}

TEST_F(TaskBookTest, AFoldersFilesAreCalledWhenTheServiceHasIt) {
    addScannedFolder();
    EXPECT_EQ(file->status, STATUS_UP_WAIT);
    TaskRunPtr run = TaskRun::take("root");
    ASSERT_TRUE(run);
    book().folderExists("root", "sid");
    EXPECT_EQ(run->end(0), Ending::Finished);
    EXPECT_EQ(queued.take(), QStringList("file"));
    run = TaskRun::take("file");
    ASSERT_TRUE(run && run->begin());
    EXPECT_EQ(root->status, STATUS_UP_RUN);
    run->end(0);
    EXPECT_EQ(root->status, STATUS_UP_FINISH);
}

TEST_F(TaskBookTest, AnOpenGateCallsWhatWaits) {
    add("a");
    book().call({"a"});
    const TaskRunPtr run = TaskRun::take("a");
    book().shut(Gate::ClearUp);
    EXPECT_TRUE(run->isRevoked());
    run->giveBack();
    queued.take();
    EXPECT_FALSE(TaskRun::take("a"));
    book().open(Gate::ClearUp);
    EXPECT_EQ(queued.take(), QStringList("a"));
}

TEST_F(TaskBookTest, WhatAnOldRequestAddsIsRefused) {
    const Era old = book().era(Direction::Up);
    book().nextEra(Direction::Up);
    EXPECT_EQ(book().add(task("late"), old), TaskBook::Added::Refused);
}

TEST_F(TaskBookTest, ATaskOfAnOldRowWaitsAsAllOthersDo) {
    const auto up = task<CloudFile>("up"), down = task<CloudFile>("down");
    down->operType = OperDownload;
    up->status = down->status = STATUS_NONE;
    book().load({up, down});
    EXPECT_EQ(up->status, STATUS_UP_WAIT);
    EXPECT_EQ(down->status, STATUS_DOWN_WAIT);
}

TEST_F(TaskBookTest, BelowAFolderWhoseRowSaysStoppedNothingGoesOn) {
    const auto top = task<CloudFolder>("root"), sub = task<CloudFolder>("sub");
    const auto held = task<CloudFile>("held"), waiting = task<CloudFile>("waiting");
    top->status = waiting->status = STATUS_UP_WAIT;
    sub->status = STATUS_UP_STOP;
    held->status = STATUS_UP_PAUSE;
    sub->setplsid("root");
    for (const auto& file : {held, waiting}) file->setplsid("sub");
    for (const CloudFileBasePtr& below : {CloudFileBasePtr(sub), CloudFileBasePtr(held), CloudFileBasePtr(waiting)})
        below->setsourceLsid("root");
    book().load({top, sub, held, waiting});
    EXPECT_EQ(held->status, STATUS_UP_STOP);
    EXPECT_EQ(waiting->status, STATUS_UP_STOP);
}

TEST_F(TaskBookTest, AFolderWhoseIdWasLostIsMadeAgainForItsFiles) {
    const auto top = task<CloudFolder>("root"), sub = task<CloudFolder>("sub");
    const auto below = task<CloudFile>("file");
    top->setsid("r");
    top->scanFinished = 1;
    top->status = below->status = STATUS_UP_WAIT;
    sub->status = STATUS_UP_FINISH;
    sub->status2 = STAGE_DONE;
    sub->setplsid("root");
    below->setplsid("sub");
    for (const CloudFileBasePtr& record : {CloudFileBasePtr(sub), CloudFileBasePtr(below)}) record->setsourceLsid("root");
    book().load({top, sub, below});
    book().start({"root"});
    EXPECT_TRUE(queued.take().contains("sub"));
    book().folderExists("sub", "s");
    EXPECT_TRUE(queued.take().contains("file"));
}
