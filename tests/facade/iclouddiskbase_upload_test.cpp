// What becomes of a request to upload: tasks, in the right order, or the code that says why not.
#include "tests/facade/facadetest.h"
#include "tests/schedule/fakedisk.h"

class UploadEntry : public FacadeTest {
protected:
    QStringList names() const {
        QStringList found;
        for (const auto& task : cache().book().all()) found << task->getname();
        found.sort();
        return found;
    }
    FakeDisk transfers;
};

TEST_F(UploadEntry, AFileGoesUp) {
    ASSERT_EQ(uploadAll({put("a.txt", "text")}), 0);
    EXPECT_TRUE(eventually([&] { return transfers.done() == QStringList{"a.txt"}; }));
    EXPECT_TRUE(eventually([&] { return cache().book().all().first()->status == STATUS_UP_FINISH; }));
}

TEST_F(UploadEntry, AFolderIsTakenWhole) {
    put("a/one.txt", "1");
    put("a/b/two.txt", "2");
    put("a/b/.hidden", "3");
    QDir().mkpath(path("a/empty"));
    QFile::link(path("a"), path("a/b/loop"));
    ASSERT_EQ(uploadAll({path("a")}), 0);
    const QStringList all{".hidden", "a", "b", "empty", "one.txt", "two.txt"};
    EXPECT_TRUE(eventually([&] { return names() == all; }));
}
