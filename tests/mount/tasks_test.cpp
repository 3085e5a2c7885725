// What remains of tasks when something comes between.
#include <thread>

#include "mounttest.h"
#include "tests/platform/fulldisk.h"
#include "transfer/downloadinprogress.h"

namespace {

class MountTasks : public MountTest {
protected:
    static int rows() { return CloudDiskDb::instance()->getMountDownUpTaskList(User).size(); }
};

// What the login had loaded of it would be without its row, and what is found below it without its folder.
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

TEST_F(MountTasks, WhatManyHaveChangedToOnAFullDiskIsWrittenWhenThereIsRoom) {
    const int id = addUpload(put("a", "text"))->id;
    {
        const FullDisk full;
        EXPECT_EQ(cache().modifyAll({id}, CloudDiskDb::error, 9), 0);
    }
    EXPECT_TRUE(cache().rows().flush());
    EXPECT_EQ(CloudDiskDb::instance()->getMountDownUpTaskList(User).value(0)->error, 9);
}

// The process ended before its worker had heard of the stop.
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
    add("2", STATUS_DOWN_PAUSE);  // asked for again
    cache().refreshAccount(User, Cloud::Account);
    EXPECT_FALSE(QFile::exists(stopped));
    EXPECT_TRUE(QFile::exists(taken));
    EXPECT_EQ(rows(), 1);
}

// So a person who clears the list in a new process clears what he has seen there.
TEST_F(MountTasks, WhatHasFailedStaysSoUntilSomebodyGoesOn) {
    const int id = addUpload(put("a", "text"))->id;
    cache().modify(id, CloudDiskDb::error, 9, true, true);
    cache().modify(id, CloudDiskDb::status, STATUS_UP_PAUSE, true, true);
    cache().refreshAccount(User, Cloud::Account);
    EXPECT_EQ(cache().at(id)->status, STATUS_UP_PAUSE);
    EXPECT_EQ(cache().at(id)->error, 9);
    cache().goOn();
    EXPECT_EQ(cache().at(id)->status, STATUS_UP_WAIT);
}

TEST_F(MountTasks, WhatFailsJustAsItsAccountLogsInGoesOn) {
    const auto task = addUpload(put("a", "text"));
    const TaskRunPtr run = TaskRun::take(cache(), task->getlsid());
    ASSERT_TRUE(run);
    cache().goOn();
    EXPECT_EQ(run->end(result::LoginNeeded), Ending::Released);
    EXPECT_EQ(task->status, STATUS_UP_WAIT);
}

// Whoever asks for the folder again finds it by its task at the top.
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

}  // namespace
