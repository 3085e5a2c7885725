#include "mounttest.h"

namespace {

class MountTransfers : public MountTest {
protected:
    CloudFileBasePtr addDownload(const QString& name, const QString& folder) {
        const auto file = QSharedPointer<CloudFile>::create();
        file->setname(name);
        file->setsid(service.mounted().id(name));
        file->setlocalPath(dir.filePath(folder) + '/' + file->getsid() + ".CloudDownload");
        file->size = service.mounted().read(name).size();
        file->accountId = User;
        file->businessType = MountedPds;
        file->operType = OperDownload;
        file->status = STATUS_DOWN_WAIT;
        EXPECT_EQ(cache().add(file, false), 0);
        return file;
    }
};

TEST_F(MountTransfers, AFolderGoesUpAndComesBack) {
    const QString path = put("up/a.txt", "text");
    const auto folder = addUpload(dir.filePath("up"));
    ASSERT_EQ(disk().UploadcreateDir(folder.staticCast<CloudFolder>()), 0);
    const auto up = addUpload(path, folder);
    ASSERT_EQ(disk().uploadEx(up->id), 0);
    EXPECT_EQ(up->status, STATUS_UP_FINISH);
    EXPECT_EQ(service.mounted().read("up/a.txt"), "text");

    const auto down = addDownload("up/a.txt", "down");
    down->setname("a.txt");
    ASSERT_EQ(disk().download(down->id, {}), 0);
    EXPECT_EQ(down->status, STATUS_DOWN_FINISH);
    EXPECT_EQ(readFile(dir.filePath("down/a.txt")), "text");
}

}  // namespace
