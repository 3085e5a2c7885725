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

    QVector<FilePtr> tasks;
    QList<int> queued;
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
