#include "disktest.h"

namespace {

class UploadTest : public DiskTest {};

TEST_F(UploadTest, SmallFileGoesUp) {
    const auto task = addUpload(put("a.txt", "some text"));
    EXPECT_EQ(disk().uploadEx(task->getlsid(), {}), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_EQ(service.read("a.txt"), "some text");
    EXPECT_EQ(task->getsid(), service.drive().id("a.txt"));
}

}  // namespace
