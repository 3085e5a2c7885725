// Requests for the mounted drive, whose rooms are stood in for by a list of tasks.
#include "facade/mountports.h"
#include "tests/facade/facadetest.h"

namespace {

class MountRooms : public MountCache, public MountQueues, public MountDisk {
public:
    MountRooms() {
        MountCache::setCurrent(this);
        MountQueues::setCurrent(this);
        MountDisk::setCurrent(this);
    }
    ~MountRooms() override {
        MountCache::setCurrent(nullptr);
        MountQueues::setCurrent(nullptr);
        MountDisk::setCurrent(nullptr);
    }

    FilePtr at(int id) const override { return id >= 0 && id < tasks.size() ? tasks[id] : nullptr; }
    int accountId() const override { return 1; }
    FilePtr makeUploadNode(int pid, QString, QString path, QString psid, int, const QString&, const QString&,
                           const QString&, const QString&, bool) override {
        if (path.endsWith("refused")) return {};
        FilePtr task;
        if (QFileInfo(path).isDir()) task = QSharedPointer<CloudFolder>::create();
        else task = QSharedPointer<CloudFile>::create();
        task->pid = pid;
        task->setpsid(psid);
        task->setlocalPath(path);
        task->setname(QFileInfo(path).fileName());
        task->setlsid(newTaskLsid());
        return task;
    }
    void addNodetoDB(const QVector<FilePtr>& nodes) override {
        for (const FilePtr& node : nodes) add(node, false);
    }
    int add(FilePtr node, bool) override {
        node->id = tasks.size();
        tasks.append(node);
        return 0;
    }
    void pushUploadTasks(const QList<int>& ids) override { queued += ids; }
    void pushDownloadTasks(const QList<int>& ids) override { queued += ids; }
    void pushNonUpDownTasks(const QList<int>& ids) override { queued += ids; }
    qint64 refreshDirInfo(int id, QVector<FilePtr>& children) override {
        if (at(id)->getname() != "top") return 1;
        const auto child = QSharedPointer<CloudFile>::create();
        child->setname("../../escaped");
        child->setsid("../../escaped");
        children.append(child);
        return 0;
    }

    int modifyAll(QVector<int> ids, CloudDiskDb::Field field, const QVariant& value) override {
        for (int id : ids) {
            if (field == CloudDiskDb::status) tasks[id]->status = value.toInt();
            else tasks[id]->error = value.toInt();
        }
        return 1;
    }
    void removeUploads(const QVector<int>& ids) override { removed += ids; }
    void removeDownloads(const QVector<int>& ids) override { removed += ids; }
    void addDelRecord(const QVector<int>& ids) override { forgotten += ids; }
    void addStopUploadKey(const QString& batch) override { stoppedBatches << batch; }
    int delFinishList(const QVector<int>& ids) override { return cleared += ids, 0; }
    qint64 deleteUploadTask(int id, bool, bool) override { return id == 1 ? 5 : 0; }  // the service refuses one
    void deleteDB(QVector<int> ids) override {
        deleted = ids;
        isDeleted = true;
    }

    int addFile(int status, qint64 error = 0) {
        const auto file = QSharedPointer<CloudFile>::create();
        file->status = status;
        file->error = error;
        file->setseqNo("batch");
        add(file, false);
        return file->id;
    }
    QVector<int> statuses() const {
        QVector<int> all;
        for (const FilePtr& task : tasks) all << task->status;
        return all;
    }

    QVector<FilePtr> tasks;
    QList<int> queued;
    QVector<int> removed, forgotten, cleared, deleted;
    QStringList stoppedBatches;
    std::atomic<bool> isDeleted{false};  // the list before it is complete then
};

}  // namespace

class MountedDrive : public FacadeTest {
protected:
    int upload(const QVector<QString>& paths) {
        QVector<QString> results;
        return disk().h5MountUploadEx("folder", user(), paths, results, MountedPds, 0, {}, {}, 0, "batch", {}, {});
    }
    MountRooms drive;
};

TEST_F(MountedDrive, TakesAFolderWholeAndNoLinkInCircles) {
    put("a/one", "1");
    put("a/b/two", "2");
    QFile::link(path("a"), path("a/b/loop"));
    EXPECT_EQ(upload({path("a")}), 0);
    EXPECT_EQ(drive.tasks.size(), 4);
    EXPECT_EQ(drive.queued, QList<int>({0, 1, 2, 3}));
    EXPECT_EQ(drive.tasks[0]->getpsid(), "folder");
    EXPECT_EQ(drive.tasks[3]->pid, drive.tasks[2]->id);
}

TEST_F(MountedDrive, FailsWhenNothingWasTaken) {
    EXPECT_EQ(upload({put("refused", "1")}), 1);
    EXPECT_EQ(upload({path("refused"), put("a", "1")}), 0);
}

TEST_F(MountedDrive, DownloadsStayInTheChosenFolder) {
    CloudH5DownloadRequest request;
    request.type = CloudH5DownloadRequest::Folder;
    request.name = "top";
    EXPECT_EQ(disk().mountDownloadEx({request}, user(), path("down"), "batch"), 0);
    ASSERT_EQ(drive.tasks.size(), 2);
    const QString local = drive.tasks[1]->getlocalPath();
    EXPECT_EQ(QFileInfo(local).path(), path("down/top"));
    EXPECT_TRUE(local.endsWith(".CloudDownload"));
    EXPECT_EQ(drive.queued, QList<int>({0, 1}));
}

TEST_F(MountedDrive, StartsWhatIsPausedAndPausesWhatIsnt) {
    constexpr qint64 TooDeep = 200000650;
    drive.addFile(2, 6);
    drive.addFile(2, TooDeep);
    drive.addFile(1);
    drive.addFile(4);
    EXPECT_EQ(disk().start(QVector<int>{0, 1, 2, 3, 99}, 1, true), 0);
    EXPECT_EQ(drive.statuses(), QVector<int>({3, 3, 1, 4}));
    EXPECT_EQ(drive.tasks[0]->error, 0);
    EXPECT_EQ(drive.tasks[1]->error, TooDeep);  // a new try alone doesn't end that
    EXPECT_EQ(drive.queued, QList<int>({0, 1}));

    EXPECT_EQ(disk().pause(QVector<QString>{"0", "x", "2", "3"}, 1, true), 0);
    EXPECT_EQ(drive.statuses(), QVector<int>({2, 3, 2, 4}));
    EXPECT_EQ(drive.removed, QVector<int>({0, 2, 3}));

    drive.addFile(7);
    drive.addFile(8);
    EXPECT_EQ(disk().start(QVector<int>{4, 5}, 2, true), 0);
    EXPECT_EQ(drive.queued, QList<int>({0, 1, 4}));
    EXPECT_EQ(disk().pause(QVector<int>{4, 5}, 2, true), 0);
    EXPECT_EQ(drive.statuses().mid(4), QVector<int>({7, 7}));
    EXPECT_EQ(disk().start(QVector<int>{99}, 1, true), 1);
}

TEST_F(MountedDrive, StopsAndClears) {
    for (int i = 0; i < 3; ++i) drive.addFile(1);
    for (int begun : {0, 1}) drive.tasks[begun].staticCast<CloudFile>()->settaskId("at the service");
    EXPECT_EQ(disk().stop(QVector<int>{0, 1, 2}, 1, true), 0);
    EXPECT_EQ(drive.statuses(), QVector<int>({5, 5, 5}));
    EXPECT_EQ(drive.forgotten, QVector<int>({0, 1, 2}));
    EXPECT_EQ(drive.stoppedBatches, QStringList({"batch", "batch"}));
    EXPECT_TRUE(eventually([&] { return drive.isDeleted.load(); }));
    EXPECT_EQ(drive.deleted, QVector<int>{0});  // what the service keeps stays here, too

    const int download = drive.addFile(6);
    drive.tasks[download]->setsid("sid");
    drive.tasks[download]->setlocalPath(put("sid.CloudDownload", "half"));
    const int other = drive.addFile(6);
    drive.tasks[other]->setsid("own");
    drive.tasks[other]->setlocalPath(put("my own file", "whole"));
    EXPECT_EQ(disk().stop(QVector<int>{download, other}, 2, true), 0);
    EXPECT_EQ(drive.statuses().mid(download), QVector<int>({10, 10}));
    EXPECT_FALSE(QFile::exists(path("sid.CloudDownload")));
    EXPECT_TRUE(QFile::exists(path("my own file")));

    EXPECT_EQ(disk().stop(QVector<int>{download, other}, 3, true), 0);
    EXPECT_EQ(drive.cleared, QVector<int>({download, other}));
}
