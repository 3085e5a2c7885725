// Tasks of the mounted drive after logins, full disks and kills.
#include <QElapsedTimer>
#include <future>
#include <thread>

#include "mounttest.h"
#include "tests/platform/fulldisk.h"
#include "transfer/downloadinprogress.h"

namespace {

using task::State;

class MountTasks : public MountTest {
protected:
    static int rows() { return CloudDiskDb::instance()->getMountDownUpTaskList(User).size(); }
};

// A request of an older era may still try to add tasks. They are refused, and their rows are deleted again. A login
// must not load such a row in between.
TEST_F(MountTasks, ALoginLoadsNothingOfARequestThatItHasEnded) {
    const QString path = put("a", "text");
    const Era over = cache().book().era(Direction::Up);
    cache().book().closeEra(Direction::Up);
    std::atomic<bool> isDone{false};
    std::thread request([&] {
        while (!isDone) cache().makeUploadNode(0, {}, path, Root, MountedPds, "batch", {}, {}, {}, true, over);
    });
    for (int i = 0; i < 300 && !HasFailure(); i++) {
        cache().refreshAccount(User, Cloud::Account);
        EXPECT_TRUE(cache().book().all().isEmpty()) << "login " << i;
    }
    isDone = true;
    request.join();
}

// A login through the façade shuts the gate and waits until the transfers have ended, but not for ever.
TEST_F(MountTasks, ALoginWaitsOnlyOnceForAStuckTransfer) {
    const QString task = addUpload(put("a", "text"))->getlsid();
    const TaskRunPtr stuck = std::async(std::launch::async, [&] { return TaskRun::take(cache(), task); }).get();
    ASSERT_TRUE(stuck);
    cache().book().shut(Gate::Loading);
    QElapsedTimer time;
    time.start();
    cache().refreshAccount(User + 1, "13900005678");
    EXPECT_LT(time.elapsed(), 5000);
}

TEST_F(MountTasks, WhatManyHaveChangedToOnAFullDiskIsWrittenWhenThereIsRoom) {
    const int id = addUpload(put("a", "text"))->id;
    {
        const FullDisk full;
        EXPECT_EQ(cache().modifyAll({id}, CloudDiskDb::error, 9), 0);
    }
    EXPECT_TRUE(cache().rows().flush());
    EXPECT_EQ(CloudDiskDb::instance()->getMountDownUpTaskList(User).value(0)->error, 9);
}

TEST_F(MountTasks, WhatIsDeletedDoesntComeBackThoughOnlyItsRowWasLeft) {
    const int first = addUpload(put("a", "text"))->id, second = addUpload(put("b", "text"))->id,
              third = addUpload(put("c", "text"))->id, kept = addUpload(put("d", "text"))->id;
    cache().clearAll();
    cache().deleteDB(first);
    cache().deleteDB(QVector<int>{second, -1});
    EXPECT_EQ(cache().remove(third), 0);
    cache().refreshAccount(User, Cloud::Account);
    EXPECT_EQ(cache().uploadList(User, true, false), QVector<int>{kept});
}

TEST_F(MountTasks, AFileWithoutADirectionIsClearedAsAnUpload) {
    const auto folder = addUpload(dir.path()), file = addUpload(put("a", "text"), folder);
    file->operType = OperUnknown;
    cache().book().setStatus({file->getlsid()}, STATUS_UP_FINISH);
    EXPECT_EQ(cache().delFinishList(file->id), 0);
    EXPECT_EQ(file->status, STATUS_UP_STOP);
}

// The only file in the folder is paused, so the folder looks paused, too. After a login, new files in the folder must
// still be uploaded, even if the pause couldn't be written to the database.
TEST_F(MountTasks, APausedFilePausesNoOtherAfterALoginOnAFullDisk) {
    const auto folder = addUpload(dir.path()), held = addUpload(put("a", "text"), folder);
    cache().book().folderExists(folder->getlsid(), "folder");
    {
        const FullDisk full;
        cache().book().pause({held->getlsid()});
        cache().refreshAccount(User, Cloud::Account);
    }
    EXPECT_EQ(cache().at(held->getlsid())->status, STATUS_UP_PAUSE);
    EXPECT_EQ(addUpload(put("b", "text"), folder)->status, STATUS_UP_WAIT);
}

// The process ended before the worker noticed the stop, so the partial file is still there.
TEST_F(MountTasks, AStoppedDownloadsPartialFileGoesAtTheNextLogin) {
    const auto add = [this](const QString& sid, int status) {
        const auto task = QSharedPointer<CloudFile>::create();
        task->setsid(sid);
        task->setname("a");
        task->setlocalPath(put(partialDownloadPath("down", *task), "some"));
        task->accountId = User;
        task->operType = OperDownload;
        task->status = status;
        EXPECT_EQ(cache().add(task, false), 0);
        return task->getlocalPath();
    };
    const QString stopped = add("1", STATUS_DOWN_STOP), taken = add("2", STATUS_DOWN_STOP);
    add("2", STATUS_DOWN_PAUSE);  // the file was requested again: its new task needs the partial file
    cache().refreshAccount(User, Cloud::Account);
    EXPECT_FALSE(QFile::exists(stopped));
    EXPECT_TRUE(QFile::exists(taken));
    EXPECT_EQ(rows(), 1);
}

// After a restart the list must look as before, so that users who clear it remove only what they have seen.
TEST_F(MountTasks, WhatHasFailedStaysSoUntilTheUserStartsIt) {
    const int id = addUpload(put("a", "text"))->id;
    cache().modify(id, CloudDiskDb::error, 9, true, true);
    cache().modify(id, CloudDiskDb::status, STATUS_UP_PAUSE, true, true);
    cache().refreshAccount(User, Cloud::Account);
    EXPECT_EQ(cache().at(id)->status, STATUS_UP_PAUSE);
    EXPECT_EQ(cache().at(id)->error, 9);
    cache().goOn();
    EXPECT_EQ(cache().at(id)->status, STATUS_UP_WAIT);
}

TEST_F(MountTasks, AFilesNameThatTheServiceRefusesIsNotSentAgainWithItsFolder) {
    const auto folder = addUpload(dir.path());
    cache().book().folderExists(folder->getlsid(), "folder");
    const auto refused = addUpload(put("a", "text"), folder), unlucky = addUpload(put("b", "text"), folder);
    for (const auto& [file, code] : {std::pair(refused, task::NameInvalid), std::pair(unlucky, task::Failed)})
        EXPECT_EQ(TaskRun::take(cache(), file->getlsid())->end(code), Ending::Failed);
    cache().refreshAccount(User, Cloud::Account);
    cache().goOn();
    EXPECT_EQ(cache().at(refused->getlsid())->error, task::NameInvalid);
    EXPECT_EQ(cache().at(unlucky->getlsid())->status, STATUS_UP_WAIT);
}

TEST_F(MountTasks, APausedFileStaysSoWhenItsFolderCantBeMade) {
    const auto folder = addUpload(dir.path()), paused = addUpload(put("a", "text"), folder),
               other = addUpload(put("b", "text"), folder);
    cache().book().pause({paused->getlsid()});
    cache().book().queueWhenReady({folder->getlsid()});
    EXPECT_EQ(TaskRun::take(cache(), folder->getlsid())->end(task::Failed), Ending::Failed);
    EXPECT_EQ(other->error, task::Failed);
    cache().refreshAccount(User, Cloud::Account);
    cache().goOn();
    EXPECT_EQ(cache().at(paused->getlsid())->status, STATUS_UP_PAUSE);
    EXPECT_EQ(cache().at(other->getlsid())->status, STATUS_UP_WAIT);
}

TEST_F(MountTasks, WhatFailsJustAsItsAccountLogsInGoesOn) {
    const auto task = addUpload(put("a", "text"));
    const TaskRunPtr run = TaskRun::take(cache(), task->getlsid());
    ASSERT_TRUE(run);
    cache().goOn();
    EXPECT_EQ(run->end(result::LoginNeeded), Ending::Released);
    EXPECT_EQ(task->status, STATUS_UP_WAIT);
}

// A login must load the tasks of all folders above an unfinished file. Then a new request for the top folder finds its
// task.
TEST_F(MountTasks, AFolderStaysAsLongAsSomethingDeepInItIsUnfinished) {
    put("up/in/deep/file", "text");
    QVector<CloudFileBasePtr> folders;
    for (const char* name : {"up", "up/in", "up/in/deep"}) {
        folders.append(addUpload(dir.filePath(name), folders.value(folders.size() - 1)));
        cache().modify(folders.last()->id, CloudDiskDb::sid, name, true, true);
        cache().modify(folders.last()->getlsid(), CloudDiskDb::status, STATUS_UP_FINISH, true, true);
    }
    const auto file = addUpload(dir.filePath("up/in/deep/file"), folders.last());
    for (const int left : {4, 1}) {
        cache().refreshAccount(User, Cloud::Account);
        EXPECT_EQ(cache().book().all().size(), left);
        cache().modify(file->getlsid(), CloudDiskDb::status, STATUS_UP_FINISH, true, true);
    }
}

// In an older version of the library, a folder's task was finished as soon as the folder existed, and each folder was
// scanned by itself. What that version has left unfinished must go on.
TEST_F(MountTasks, WhatAFormerVersionHasLeftInTheMiddleGoesOn) {
    struct Row {
        State state;
        int stage = STAGE_DONE, scanFinished = SCAN_DUE;
        qint64 error = 0;
    };
    const Row Unmade{State::Waiting, STAGE_NONE}, Unread{State::Finished}, Read{State::Finished, STAGE_DONE, 1};
    const Row Unreadable{State::Held, STAGE_DONE, 0, task::Failed};
    const Row New{State::Waiting, STAGE_NONE}, Moving{State::Running, STAGE_NONE}, Paused{State::Held, STAGE_NONE};
    const Row Arrived{State::Finished}, Cleared{State::Stopped};
    const struct {
        const char* what;
        Row top, below, file;
        bool isLookedInto;
        State fileNow;
    } cases[] = {
        {"nothing is there", Unmade, Unmade, New, true, State::Waiting},
        {"half of it was found", Unread, Read, Arrived, true, State::Finished},
        {"nobody has looked into a sub-folder", Read, Unread, Arrived, true, State::Finished},
        {"a file is on its way", Read, Read, Moving, false, State::Waiting},
        {"a file is held", Read, Read, Paused, false, State::Held},
        {"a file was cleared from the list", Read, Unread, Cleared, true, State::Stopped},
        {"the folder couldn't be read", Unreadable, Read, Arrived, true, State::Finished},
        {"a sub-folder couldn't be read", Read, Unreadable, Arrived, true, State::Finished},
    };
    for (const Direction direction : {Direction::Up, Direction::Down})
        for (const auto& each : cases) {
            SCOPED_TRACE(std::string(each.what) + (direction == Direction::Up ? ", up" : ", down"));
            const auto add = [&](const CloudFileBasePtr& task, const QString& name, const Row& row,
                                 const QString& above) {
                task->setlsid(name);
                task->setplsid(above);
                task->setname(name);
                task->setlocalPath(dir.filePath(name));
                task->accountId = User;
                task->operType = direction == Direction::Up ? OperUpload : OperDownload;
                if (direction == Direction::Down || row.stage == STAGE_DONE) task->setsid(name);
                task->status = task::status(row.state, direction);
                task->status2 = row.stage;
                task->scanFinished = row.scanFinished;
                task->error = row.error;
                // The file gets the latest time, so its row is read before those of its folders.
                task->settaskStartTime(QDateTime::fromSecsSinceEpoch(1'700'000'000 + name.size(), Qt::UTC));
                EXPECT_NE(CloudDiskDb::instance()->addMount(task, false), -1);
            };
            add(QSharedPointer<CloudFolder>::create(), "a", each.top, {});
            add(QSharedPointer<CloudFolder>::create(), "in", each.below, "a");
            add(QSharedPointer<CloudFile>::create(), "file", each.file, "in");

            cache().refreshAccount(User, Cloud::Account);
            cache().goOn();
            cache().book().check();
            ASSERT_EQ(cache().book().all().size(), 3);
            EXPECT_EQ(task::state(cache().at(QString("file"))->status), each.fileNow);
            const State below = task::state(cache().at(QString("in"))->status);
            EXPECT_TRUE(below == each.below.state || each.below.error) << "it would be made again";
            const TaskScanPtr scan = cache().book().beginScan("a");
            EXPECT_EQ(bool(scan), each.isLookedInto);
            if (scan) cache().book().endScan(scan, task::Ok);
            cache().deleteAll(cache().book().all());
        }
}

}  // namespace
