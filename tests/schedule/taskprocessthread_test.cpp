#include "schedule/taskprocessthread.h"

#include <QElapsedTimer>
#include <QThread>
#include <QThreadPool>

#include "base/host/hooks.h"
#include "cache/taskidsets.h"
#include "fakedisk.h"
#include "schedule/transferfacade.h"
#include "tests/db/taskstore.h"

namespace {

TaskBook& book() { return CloudDiskCache::instance()->book(); }
TaskQueueManager& queues() { return *TaskQueueManager::instance(); }

template <class Test>
bool eventually(Test test) {
    QElapsedTimer timer;
    for (timer.start(); timer.elapsed() < 30'000; QThread::msleep(5))
        if (test()) return true;
    return false;
}

}  // namespace

// The loops and pools as the façade runs them, with a disk manager that does as told.
class TransferLoopsTest : public TaskStore {
protected:
    // A scan finds as many files as the folder's name says.
    struct Scanner : TransferFacade {
        explicit Scanner(TransferLoopsTest& test) : m_test(test) { TransferFacade::setCurrent(this); }
        ~Scanner() override { TransferFacade::setCurrent(nullptr); }
        int uploadCreateDirEx(QSharedPointer<CloudFileBase> folder, int, int, const QString&,
                              QSharedPointer<CloudFolder>) override {
            const TaskScanPtr scan = book().scanOf(folder->getlsid());
            while (failsWhenRevoked && !scan->isRevoked()) QThread::msleep(1);
            if (failsWhenRevoked) return 28;
            for (int i = 0; i < folder->getname().toInt(); i++) {
                if (scan->isRevoked()) return task::ScanBrokenOff;
                const QString lsid = QString("%1-%2").arg(folder->getlsid()).arg(i);
                if (!CloudDiskCache::instance()->at(lsid)) book().add(m_test.file(lsid, folder->getlsid()), scan->era());
            }
            return 0;
        }
        TransferLoopsTest& m_test;
        std::atomic<bool> failsWhenRevoked{false};
    };

    void SetUp() override {
        TaskStore::SetUp();
        TaskQueueManager::installPorts();
        QFile local(dir.filePath("local"));
        ASSERT_TRUE(local.open(QIODevice::WriteOnly));
        m_threads.setMaxThreadCount(10);
    }
    void TearDown() override {
        for (auto& loop : m_loops) loop->setStopRequested(true);
        EXPECT_TRUE(m_threads.waitForDone(10'000));
        EXPECT_TRUE(eventually([] { return queues().totalActiveUploads() == 0; }));
        queues().clearUploadPools();
        book().clear();
        TaskStore::TearDown();
    }
    void startLoops() {
        for (int type : {TaskProcessThread::Uploads, TaskProcessThread::OtherTasks, TaskProcessThread::OtherTasks,
                         TaskProcessThread::FolderRepairs, TaskProcessThread::Scans, TaskProcessThread::Scans}) {
            m_loops.push_back(std::make_unique<TaskProcessThread>(type));
            m_loops.back()->setPaused(false);
            m_threads.start(m_loops.back().get());
        }
    }
    CloudFileBasePtr file(const QString& lsid, const QString& folder = {}) const {
        const auto record = task<CloudFile>(lsid);
        record->setplsid(folder);
        record->setsourceLsid(folder);
        record->setlocalPath(dir.filePath("local"));
        record->status = STATUS_UP_WAIT;
        if (folder.isEmpty()) record->setpsid("top");
        return record;
    }
    QSharedPointer<CloudFolder> folder(const QString& lsid, const QString& name) const {
        const auto record = task<CloudFolder>(lsid);
        record->nodeType = NodeFolder;
        record->setname(name);
        record->setpsid("top");
        record->setlocalPath(dir.path());
        record->status = STATUS_UP_WAIT;
        return record;
    }
    static int count(int status) {
        int found = 0;
        for (const auto& task : book().all()) found += task->nodeType == NodeFile && task->status == status;
        return found;
    }

    FakeDisk disk;
    Scanner scanner{*this};

private:
    QThreadPool m_threads;
    std::vector<std::unique_ptr<TaskProcessThread>> m_loops;
};

TEST_F(TransferLoopsTest, EveryFileOfTwoFoldersEndsWhateverHappensMeanwhile) {
    constexpr int Each = 150;
    const QVector<QString> roots{"a", "b"};
    const QVector<qint64> codes{28, 506, 4010316, 9513};
    for (int i = 0; i < codes.size(); i++) disk.answer(QString("a-%1.txt").arg(i * 7), codes[i]);
    disk.reportEnds();
    disk.hold();
    startLoops();
    for (const QString& root : roots) book().add(folder(root, QString::number(Each)));
    book().call(roots);
    ASSERT_TRUE(eventually([this] { return disk.inWork() > 0; }));
    book().pause({"a"});
    book().start({"a"});  // in one breath: the old transfers haven't let go yet
    queues().setClearUp(true);
    queues().setClearUp(false);
    queues().setPauseUploadAll(true);
    queues().cancelAllUpWaitingTasks();
    disk.letGo();
    queues().setPauseUploadAll(false);

    EXPECT_TRUE(eventually([&] { return count(STATUS_UP_FINISH) + count(STATUS_UP_PAUSE) == 2 * Each; }))
        << count(STATUS_UP_WAIT) << " wait, " << count(STATUS_UP_RUN) << " run, " << count(STATUS_UP_COMMIT) << " sent";
    EXPECT_LE(count(STATUS_UP_PAUSE), codes.size());
    QStringList committed = disk.committed();
    EXPECT_EQ(committed.size(), count(STATUS_UP_FINISH));
    EXPECT_EQ(committed.removeDuplicates(), 0) << "a file is at the service twice";
    EXPECT_TRUE(eventually([] { return UploadingTaskCache::instance()->get().isEmpty(); }));
    book().check();
}

TEST_F(TransferLoopsTest, AFoldersFilesGoBeforeThoseOfTheNext) {
    constexpr int Each = 60;
    QStringList keys;
    for (const char* root : {"a", "b"}) {
        const auto made = folder(root, {});
        made->setsid(root);
        made->status2 = STAGE_DONE;
        book().add(made);
        for (int i = 0; i < Each; i++) book().add(file(QString("%1-%2").arg(root).arg(i), root));
        made->scanFinished = 1;
        made->totalChildCount = Each;
    }
    for (int i = 0; i < Each; i++) keys << QString("a-%1").arg(i) << QString("b-%1").arg(i);
    queues().pushUploadTasks(keys);
    startLoops();
    ASSERT_TRUE(eventually([] { return count(STATUS_UP_FINISH) == 2 * Each; }));
    int early = 0;  // files of the second folder within the first half; those of one batch may change places
    for (const QString& name : disk.done().mid(0, Each)) early += name.startsWith("b");
    EXPECT_LE(early, 20);
}

TEST_F(TransferLoopsTest, WhatABatchOfReportsRefusesIsReportedByItself) {
    disk.reportEnds();
    disk.refuseInBatch("c.txt");
    disk.hold();
    startLoops();
    QVector<QString> keys{"c", "d", "e"};
    for (const QString& key : qAsConst(keys)) book().add(file(key));
    book().call(keys);
    ASSERT_TRUE(eventually([this] { return disk.inWork() == 3; }));
    disk.letGo();
    EXPECT_TRUE(eventually([] { return count(STATUS_UP_FINISH) == 3; }));
    EXPECT_GE(disk.reports(), 1);
}

TEST_F(TransferLoopsTest, AScanThatFailsBecauseItWasPausedIsPaused) {
    scanner.failsWhenRevoked = true;
    startLoops();
    const auto root = folder("a", "3");
    book().add(root);
    book().call({"a"});
    ASSERT_TRUE(eventually([] { return book().scanOf("a"); }));
    book().pause({"a"});
    ASSERT_TRUE(eventually([] { return !book().scanOf("a"); }));
    EXPECT_EQ(root->status, STATUS_UP_PAUSE);
    EXPECT_EQ(root->error, 0);
    scanner.failsWhenRevoked = false;
    book().start({"a"});
    EXPECT_TRUE(eventually([] { return count(STATUS_UP_FINISH) == 3; }));
}

TEST_F(TransferLoopsTest, AFolderThatIsGoneIsntTakenForThatOfAnOlderUpload) {
    const auto older = folder("older", "x"), made = folder("made", "x");
    for (const auto& record : {older, made}) {
        record->setsid(record->getlsid());
        record->setseqNo(record->getlsid());
        record->status2 = STAGE_DONE;
    }
    ASSERT_NE(db().add(older), -1);
    book().add(made);
    const auto child = file("child", "made");
    book().add(child);
    book().folderIsGone("made", "made");
    int code = 0;
    EXPECT_FALSE(TaskProcessThread(TaskProcessThread::Uploads).canRunTask(child, code));
    EXPECT_EQ(made->getsid(), QString());
}

TEST_F(TransferLoopsTest, TheHostHearsOfNoSuccessOfADeletedUpload) {
    std::atomic<int> told{0};
    HostHooks hooks;
    hooks.notifyUploadResult = [&](const QString&, const QString&, qint64, const QString&) { told++; };
    installHostHooks(hooks);
    disk.answer("a.txt", task::UploadStopped);
    disk.hold();
    startLoops();
    const auto upload = file("a");
    upload->id = 7;
    upload->notifyFlag = 1;
    book().add(upload);
    book().call({"a"});
    ASSERT_TRUE(eventually([this] { return disk.inWork() == 1; }));
    CloudDiskCache::instance()->addDelRecord({7});
    disk.letGo();
    EXPECT_TRUE(eventually([] { return !book().at("a") && queues().totalActiveUploads() == 0; }));
    EXPECT_EQ(told, 0);
    installHostHooks({});
    CloudDiskCache::instance()->forgetDelRecord(7);
}

TEST(TaskThreadPoolTest, WhatIsTakenOutNeverRunsAndWhatRunsIsOnlyAsked) {
    TaskThreadPool<std::shared_ptr<int>> pool(0, 1, 100, "test");
    std::mutex gate;
    std::atomic<int> ran{0};
    std::unique_lock<std::mutex> shut(gate);
    pool.setRunner([&](std::shared_ptr<int>) {
        ran++;
        std::lock_guard<std::mutex> wait(gate);
    });
    for (int i = 0; i < 3; i++) pool.enqueue(std::make_shared<int>(i));
    ASSERT_TRUE(eventually([&] { return pool.runningCount() == 1; }));
    const auto removed = pool.removeIf([](const std::shared_ptr<int>& item) { return *item != 1; });
    ASSERT_EQ(removed.size(), 2u);
    EXPECT_EQ(*removed[0], 2);
    EXPECT_EQ(*removed[1], 0);
    EXPECT_EQ(pool.activeCount(), 2);
    shut.unlock();
    EXPECT_TRUE(eventually([&] { return pool.activeCount() == 0; }));
    EXPECT_EQ(ran, 2);
}
