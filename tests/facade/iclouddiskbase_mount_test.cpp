// Files of the mounted drive on their whole way, as pages ask for them.
#include "mount/cloudmountcache.h"
#include "service/drive.h"
#include "tests/facade/facadetest.h"

class MountedTransfers : public FacadeTest {
protected:
    MountedTransfers() : drive(service.mounted()) {}

    static CloudMountCache& tasks() { return *CloudMountCache::instance(); }
    static QVector<CloudFileBasePtr> all(Direction direction) { return tasks().book().roots(direction); }
    static bool haveAllEnded() {
        const auto known = tasks().book().all();
        return std::all_of(known.begin(), known.end(), [](const auto& task) { return task::isOver(task->status); });
    }

    int upload(const QVector<QString>& paths) {
        QVector<QString> results;
        return disk().h5MountUploadEx(Root, user(), paths, results, PersonalSpace, 0, {}, {}, 0, "up", {}, {});
    }
    int download(int type, const QString& name, const QString& to) {
        CloudH5DownloadRequest request;
        request.type = type;
        request.sid = drive.id(name);
        request.name = name;
        request.size = drive.read(name).size();
        return disk().mountDownloadEx({request}, user(), path(to), "down");
    }
    void makeFolder(int files) {
        for (int i = 0; i < files; i++) put(QString("up/a/%1/%2/f%3").arg(i % 3).arg(i % 5).arg(i), QByteArray::number(i));
        QDir().mkpath(path("up/a/empty"));
        QFile::link(path("up/a"), path("up/a/loop"));
    }

    Drive drive;
};

TEST_F(MountedTransfers, AFolderGoesUpWholeAndComesBackTheSame) {
    makeFolder(40);
    ASSERT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually(haveAllEnded));
    QFile::remove(path("up/a/loop"));  // links stay here
    EXPECT_EQ(drive.tree(), localTree(path("up")));
    QDir().mkpath(path("down"));
    ASSERT_EQ(download(CloudH5DownloadRequest::Folder, "a", "down"), 0);
    EXPECT_TRUE(eventually(haveAllEnded));
    EXPECT_EQ(localTree(path("down")), localTree(path("up")));
    EXPECT_TRUE(service.tree().empty()) << "the personal drive has nothing of it";
}

// What a person has paused stays so; everything else goes on, also what hadn't got its tasks yet.
TEST_F(MountedTransfers, ALoginGoesOnWithWhatWasUnderWay) {
    makeFolder(60);
    service.slow(300);
    ASSERT_EQ(upload({path("up/a"), put("up/held", QByteArray(1 << 20, 'h'))}), 0);
    const CloudFileBasePtr held = all(Direction::Up).last();
    const int heldId = held->id;
    disk().pause(QVector<int>{heldId}, 1, true);
    EXPECT_EQ(held->status, STATUS_UP_PAUSE);
    EXPECT_EQ(disk().accountLoginOut(), 0);
    EXPECT_TRUE(tasks().book().all().isEmpty());
    service.clearFaults();

    disk().loadListData();
    EXPECT_TRUE(eventually([&] {
        const auto known = all(Direction::Up);
        return std::all_of(known.begin(), known.end(),
                           [&](const auto& task) { return task->id == heldId || task::isOver(task->status); });
    }));
    EXPECT_EQ(tasks().at(heldId)->status, STATUS_UP_PAUSE);
    EXPECT_FALSE(drive.has("held"));
    disk().start(QVector<int>{heldId}, 1, true);
    EXPECT_TRUE(eventually(haveAllEnded));
    QFile::remove(path("up/a/loop"));
    EXPECT_EQ(drive.tree(), localTree(path("up")));
}

TEST_F(MountedTransfers, APauseAndAStartInOneBreathLeaveItRunning) {
    drive.put("big", QByteArray(8 << 20, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(download(CloudH5DownloadRequest::File, "big", "down"), 0);
    const auto task = all(Direction::Down).first();
    ASSERT_TRUE(eventually([&] { return task->currentSize > 0; }));
    const QVector<int> ids{task->id};
    for (int i = 0; i < 20; i++) {
        disk().pause(ids, 2, true);
        disk().start(ids, 2, true);
    }
    service.clearFaults();
    EXPECT_TRUE(eventually([&] { return task->status == STATUS_DOWN_FINISH; }));
    EXPECT_EQ(QFileInfo(path("down/big")).size(), 8 << 20);
}

TEST_F(MountedTransfers, StoppingAllLeavesNothingBehind) {
    makeFolder(60);
    drive.put("big", QByteArray(8 << 20, 'x'));
    service.slow(1 << 20);
    ASSERT_EQ(download(CloudH5DownloadRequest::File, "big", "down"), 0);
    const auto task = all(Direction::Down).first();
    ASSERT_TRUE(eventually([&] { return task->currentSize > 0; }));
    ASSERT_EQ(upload({path("up/a")}), 0);
    disk().stopAll(1, {});
    disk().stopAll(2, {});
    service.clearFaults();
    EXPECT_TRUE(eventually([&] {
        return all(Direction::Down).isEmpty() && haveAllEnded() &&
               QDir(path("down")).entryList(QDir::Files | QDir::Hidden).isEmpty();
    }));
    disk().loadListData();
    for (const auto& row : CloudDiskDb::instance()->getMountDownUpTaskList(user()))
        EXPECT_EQ(row->status, STATUS_UP_FINISH) << row->getname().toStdString();  // it was faster
}
