#include <thread>

#include "stores.h"
#include "tests/base/testkit.h"

namespace {
class Categories : public Stores {
protected:
    static CloudFindContentRequest request(int contentType, const QString& account = "13800001234") {
        CloudFindContentRequest request;
        request.account = account;
        request.contentType = contentType;
        request.sortDirection = 1;
        request.maxDuration = 5'000'000'000;
        return request;
    }
    static QVector<CloudFile2> files(int count, const QString& prefix = "") {
        QVector<CloudFile2> files(count);
        for (int i = 0; i < count; ++i) {
            files[i].contentID = prefix + QString::number(i);
            files[i].contentSize = 5'000'000'000 + i;
            files[i].duration = i;
            files[i].shootingTime = at(i);
        }
        return files;
    }
    static QStringList stored(int contentType, const QString& account = "13800001234") {
        CloudFindContentRequest request;
        request.contentType = contentType;
        QVector<CloudFile2> found;
        EXPECT_TRUE(categories().loadClassifiedQueryFiles(account, request, found));
        QStringList ids;
        for (const CloudFile2& file : found) ids << file.contentID;
        return ids;
    }
};
}  // namespace

TEST_F(Categories, AListingIsReplacedAndComesBackWithItsRequest) {
    ASSERT_TRUE(categories().saveClassifiedQueryFiles(request(3), files(3, "old")));
    ASSERT_TRUE(categories().saveClassifiedQueryFiles(request(1), files(1, "picture")));
    ASSERT_TRUE(categories().saveClassifiedQueryFiles(request(3, "other"), files(1, "other")));
    ASSERT_TRUE(categories().saveClassifiedQueryFiles(request(3), files(2000)));
    close();

    CloudFindContentRequest found;
    found.contentType = 3;
    QVector<CloudFile2> list(1);
    ASSERT_TRUE(categories().loadClassifiedQueryFiles("13800001234", found, list));
    ASSERT_EQ(list.size(), 2001) << "appended";
    EXPECT_EQ(found.account, "13800001234");
    EXPECT_EQ(found.sortDirection, 1);
    EXPECT_EQ(found.maxDuration, 5'000'000'000);
    for (int i = 0; i < 2000; ++i) ASSERT_EQ(list[i + 1].contentID, QString::number(i));
    EXPECT_EQ(list[8].contentSize, 5'000'000'007);
    EXPECT_EQ(list[8].duration, 7);
    EXPECT_EQ(list[8].contentType, 3);
    EXPECT_EQ(list[8].shootingTime, at(7));

    categories().deleteClassifiedQueryFiles("13800001234", 3);
    EXPECT_EQ(stored(3), QStringList());
    EXPECT_EQ(stored(1), QStringList("picture0"));
    EXPECT_EQ(stored(3, "other"), QStringList("other0"));
    EXPECT_TRUE(categories().saveClassifiedQueryFiles(request(1), {}));
    EXPECT_EQ(stored(1), QStringList());

    found.sortDirection = 9;
    ASSERT_TRUE(categories().loadClassifiedQueryFiles("nobody", found, list));
    EXPECT_EQ(found.sortDirection, 9) << "nothing found, nothing changed";
}

TEST_F(Categories, AListingThatCantBeStoredWholeIsNotStoredAndTheAccountIsMasked) {
    const LoggedLines log;
    ASSERT_TRUE(categories().saveClassifiedQueryFiles(request(3), files(3)));
    ASSERT_TRUE(File("classifieddb", "")
                    .run("CREATE TRIGGER full BEFORE INSERT ON classifiedContents WHEN NEW.contentID='1500' "
                         "BEGIN SELECT RAISE(ABORT, 'full'); END"));
    EXPECT_FALSE(categories().saveClassifiedQueryFiles(request(3), files(2000)));
    EXPECT_EQ(stored(3), QStringList());
    categories().deleteClassifiedQueryFiles("13800001234", 3);
    const QString text = log.text();
    EXPECT_TRUE(text.contains(" rollback, account = 138****1234, contentType = 3, count = 2000"));
    EXPECT_FALSE(text.contains("13800001234"));
}

TEST_F(Categories, NobodySeesHalfAListing) {
    ASSERT_TRUE(categories().saveClassifiedQueryFiles(request(3), files(300)));
    std::atomic<bool> isOver{false};
    std::thread saving([&] {
        for (int i = 0; i < 20; ++i) categories().saveClassifiedQueryFiles(request(3), files(300));
        isOver = true;
    });
    while (!isOver) EXPECT_EQ(stored(3).size(), 300);
    saving.join();
}
