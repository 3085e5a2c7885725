#pragma once
// The PDS disk manager against a service, with an account that has logged in and an empty task list. No loop
// runs: a test calls the manager as a worker would. Reports of completed uploads run in their pools.
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskpdsmanager.h"
#include "schedule/taskqueuemanager.h"
#include "tests/base/application.h"
#include "tests/net/servicetest.h"
#include "transfer/downloadinprogress.h"

class DiskTest : public ServiceTest {
protected:
    DiskTest() {
        PdsDiskManager::setCurrent(&disk());
        TaskQueueManager::installPorts();
        UploadTasks::install(QSharedPointer<Uploads>::create());
        cache().refreshAccount(User, Cloud::Account);
        disk().setLatestSboxSession({});
    }
    ~DiskTest() override {
        cache().book().shut(Gate::StopUploads);
        EXPECT_TRUE(cache().book().awaitRuns(Direction::Up, std::chrono::seconds(20)));
        cache().clearAll();
        cache().book().open(Gate::StopUploads);
        while (!queues().isUploadQueueEmpty()) queues().takeUploadTask();
        while (!queues().isNonUpDownQueueEmpty()) queues().takeNonUpDownTask();
        // Reports still write rows when their runs are over; the next test would meet the database that they make anew.
        EXPECT_TRUE(queues().awaitPools(std::chrono::seconds(20)));
        CloudDiskDb::destroy();
        PdsDiskManager::setCurrent(nullptr);
        UploadTasks::install({});
    }

    static CloudDiskPDSManager& disk() { return *CloudDiskPDSManager::instance(); }
    static CloudDiskCache& cache() { return *CloudDiskCache::instance(); }
    static TaskQueueManager& queues() { return *TaskQueueManager::instance(); }

    // A task for a local file or folder; without a folder task above it, it goes to the drive's root.
    CloudFileBasePtr addUpload(const QString& path, const CloudFileBasePtr& above = {}) {
        const bool isFolder = QFileInfo(path).isDir();
        CloudFileBasePtr task;
        if (isFolder)
            task = QSharedPointer<CloudFolder>::create();
        else
            task = QSharedPointer<CloudFile>::create();
        task->setlsid(newTaskLsid());
        task->setname(QFileInfo(path).fileName());
        task->setlocalPath(path);
        task->setseqNo("batch");
        task->accountId = User;
        task->operType = OperUpload;
        task->status = STATUS_UP_WAIT;
        task->size = isFolder ? 0 : QFileInfo(path).size();
        task->setpsid(above ? above->getsid() : Root);
        if (above) {
            task->setplsid(above->getlsid());
            task->setsourceLsid(above->getsourceLsid().isEmpty() ? above->getlsid() : above->getsourceLsid());
        }
        const int row = CloudDiskDb::instance()->add(task);
        EXPECT_NE(row, -1);
        task->id = row;
        cache().book().add(task);
        return task;
    }

    // Into the folder "down"; whoever asks for it completes and adds it.
    QSharedPointer<CloudFile> newDownload(const QString& sid, const QString& name) {
        const auto task = QSharedPointer<CloudFile>::create();
        task->setlsid(newTaskLsid());
        task->setsid(sid);
        task->setname(name);
        task->setlocalPath(partialDownloadPath(dir.filePath("down"), *task));
        task->accountId = User;
        task->operType = OperDownload;
        task->status = STATUS_DOWN_WAIT;
        return task;
    }

    // And whoever reported it has put away what is no longer needed. The times of its stages go last; whoever sent the
    // bytes may note the end of that later still.
    static bool isFinished(const CloudFileBasePtr& task) {
        return eventually(
            [&] { return task->status == STATUS_UP_FINISH && !task->stageTimeToString().contains("uploadEx<BF>"); });
    }
    // The service does what it is asked for, but this process doesn't get to know, however often it asks.
    void hearNothingOf(const QString& path) {
        service.loseAnswer({path, {}, 1, Requests::Always});
        service.fail(503, {"/file/list", {}, 1, Requests::Always});
    }
    static void startAgain(const CloudFileBasePtr& task) { cache().book().start({task->getlsid()}); }

    static constexpr int User = 7;

private:
    struct Uploads : UploadTasks {
        void created(const QSharedPointer<CloudFile>& file, const CreatedUpload& facts) override {
            if (!disk().keepCreated(file, facts)) UploadTasks::created(file, facts);
        }
        QStringList announcing(const QHash<QString, AnnouncedUpload>& uploads) override {
            return disk().keepAnnounced(uploads);
        }
    };
};
