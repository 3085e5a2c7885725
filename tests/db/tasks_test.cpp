#include "taskstore.h"

using Tasks = TaskStore;

TEST_F(Tasks, AFileComesBackAsItWasStored) {
    auto file = task<CloudFile>("f1");
    file->setname("it's \"50%\".txt");
    file->size = 5'000'000'000;
    file->error = 200'000'000'650;
    file->settransferUrl("http://x/?t=1");
    file->setDynamicId("dyn");
    const int id = db().add(file);
    ASSERT_GT(id, 0);
    EXPECT_TRUE(db().modify("f1", {{CloudDiskDb::HASH, "h"}, {CloudDiskDb::currentSize, 4'000'000'000LL}}));

    reopen();
    const auto list = db().getDownUpTaskList(1, nullptr, false);
    ASSERT_EQ(list.size(), 1);
    const auto read = list[0].dynamicCast<CloudFile>();
    ASSERT_TRUE(read);
    EXPECT_EQ(read->id, id);
    EXPECT_EQ(read->getname(), file->getname());
    EXPECT_EQ(read->size, 5'000'000'000);
    EXPECT_EQ(read->currentSize, 4'000'000'000);
    EXPECT_EQ(read->error, 200'000'000'650);
    EXPECT_EQ(read->gettransferUrl(), "http://x/?t=1");
    EXPECT_EQ(read->getHASH(), "h");
    EXPECT_EQ(read->getDynamicId(), "dyn");
    EXPECT_EQ(read->gettaskStartTime(), file->gettaskStartTime());
}
