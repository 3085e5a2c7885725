#include "tests/facade/facadetest.h"
#include "tests/schedule/fakedisk.h"

class CommandLine : public FacadeTest {
protected:
    CommandLine() { ICloudDisk::m_h5currentDirId.clear(); }
    FakeDisk transfers;
};

TEST_F(CommandLine, FilesWaitForThePagesFolder) {
    disk().commandLineUpload({put("replaced.txt", "1")}, 0, {}, {});
    disk().commandLineUpload({put("a.txt", "2")}, 0, "/server", {});
    EXPECT_TRUE(cache().book().all().isEmpty());
    EXPECT_EQ(disk().setH5currentDirId(-1, Root, 0), 1);
    EXPECT_EQ(disk().setH5currentDirId(user(), Root, 0), 0);
    ASSERT_EQ(cache().book().all().size(), 1);
    const auto task = cache().book().all().first();
    EXPECT_EQ(task->getname(), "a.txt");
    EXPECT_EQ(task->getpsid(), Root);
    EXPECT_EQ(task->getupSrvFilePath(), "/server");
    EXPECT_EQ(disk().setH5currentDirId(user(), Root, 0), 0);  // no file waits any more, so this uploads nothing
    EXPECT_EQ(cache().book().all().size(), 1);
}

// The user chooses files in the file manager, which starts the host. Their upload has to wait for the login.
TEST_F(CommandLine, FilesOfBeforeTheLoginGoToTheFirstAccount) {
    EXPECT_EQ(disk().accountLoginOut(), 0);
    AccountManager::instance()->deleteLoginAccount(Cloud::Account, true);
    {
        struct : ICloudDisk {
        } justStarted;
        justStarted.commandLineUpload({put("a.txt", "text")}, 0, {}, {});
        logIn();
        justStarted.loadListData();
        EXPECT_EQ(justStarted.setH5currentDirId(user(), Root, 0), 0);
        EXPECT_EQ(cache().book().all().size(), 1);
    }
    TransferFacade::setCurrent(&disk());
}
