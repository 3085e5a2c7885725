#pragma once
// The PDS disk manager with a service, an account that is logged in, and no tasks. No loop runs: a test calls the
// manager as a worker would. Other threads report completed uploads.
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
        // Threads that report uploads may still write rows, and so create a database that the next test would find.
        EXPECT_TRUE(queues().awaitPools(std::chrono::seconds(20)));
        CloudDiskDb::destroy();
        PdsDiskManager::setCurrent(nullptr);
        UploadTasks::install({});
    }

    static CloudDiskPDSManager& disk() { return *CloudDiskPDSManager::instance(); }
    static CloudDiskCache& cache() { return *CloudDiskCache::instance(); }
    static TaskQueueManager& queues() { return *TaskQueueManager::instance(); }

    // Adds an upload of a local file or folder. Without `above` it goes to the top of the drive.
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

    // Returns a download into the folder "down". The caller completes and adds it.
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

    // Waits until the upload is finished and reported. The end of the report deletes the record's stage times, such as
    // "uploadEx<BF>".
    static bool isFinished(const CloudFileBasePtr& task) {
        return eventually(
            [&] { return task->status == STATUS_UP_FINISH && !task->stageTimeToString().contains("uploadEx<BF>"); });
    }
    // The service does the work, but the answers get lost. Lists fail, too, so nobody can see what was done.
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
