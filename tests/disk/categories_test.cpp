// The pictures, music, videos and documents of the disk, as pages list them.
#include <thread>

#include "cache/cloudclassifiedquery.h"
#include "db/classifiedquerydb.h"
#include "disktest.h"

namespace {

class CategoriesTest : public DiskTest {
protected:
    struct Page {
        int files;
        bool goesOn;
    };

    CategoriesTest() { query().initAccount(Cloud::Account); }
    ~CategoriesTest() override {
        CloudClassifiedQuery::destroy();
        ClassifiedQueryDb::destroy();
    }

    static CloudClassifiedQuery& query() { return *CloudClassifiedQuery::instance(); }
    static CloudFindContentRequest ask(int contentType, int start = 1) {
        CloudFindContentRequest request;
        request.account = Cloud::Account;
        request.contentType = contentType;
        request.startNumber = start;
        request.endNumber = start + 99;
        return request;
    }
    QVector<Page> pages(const CloudFindContentRequest& request, bool isAnswered = true) {
        QVector<Page> pages;
        QString cursor;
        EXPECT_EQ(query().getIndividualContent(
                      request,
                      [&](QVector<CloudFile2>& files, bool goesOn) {
                          pages.append({files.size(), goesOn});
                          for (const CloudFile2& file : files) names += file.contentName;
                      },
                      cursor, false, false) == 0,
                  isAnswered);
        return pages;
    }

    QStringList names;
};

TEST_F(CategoriesTest, EachFileIsListedOnceAndIsThereAtOnceTheNextTime) {
    for (int i = 0; i < 730; ++i) service.put(QString("a/%1.jpg").arg(i, 3, 10, QChar('0')), "x");
    service.put("b.mp3", "x");
    for (int start = 1; start <= 1000 && names.size() < 730; start += 100) pages(ask(1, start));
    EXPECT_EQ(names.size(), 730);
    EXPECT_EQ(QSet<QString>(names.begin(), names.end()).size(), 730);

    // After a restart the first files come from the database, even if the service fails.
    CloudClassifiedQuery::destroy();
    query().initAccount(Cloud::Account);
    service.fail(503, {"/lanterixApp", {}, 1, Requests::Always});
    service.fail(503, {"stdFile", {}, 1, Requests::Always});
    const auto stored = pages(ask(1));
    ASSERT_EQ(stored.size(), 1);
    EXPECT_GE(stored[0].files, 100);
    EXPECT_TRUE(pages(ask(2), false).isEmpty()) << "music was never listed";
}

TEST_F(CategoriesTest, AQueryWithinAnAnswerDoesntWaitForThatAnswer) {
    service.put("a.txt", "x");
    service.put("b.mp4", "x");
    QString cursor;
    int inner = 0;
    const auto count = [&](QVector<CloudFile2>& files, bool) { inner += files.size(); };
    const qint64 code = query().getIndividualContent(
        ask(5), [&](QVector<CloudFile2>&, bool) { query().getIndividualContent(ask(5), count, cursor, false, false); },
        cursor, false, false);
    EXPECT_EQ(code, 0);
    EXPECT_EQ(inner, 1);
    EXPECT_TRUE(pages(ask(4), false).isEmpty());
}

// Files of the former account must come neither from the service nor from memory.
TEST_F(CategoriesTest, FilesOfOneAccountAreNotShownToTheNext) {
    for (int i = 0; i < 120; ++i) service.put(QString("%1.mp4").arg(i), "x");
    service.after({"stdFile"}, [] { AccountManager::instance()->setCurrentAccount("13900005678"); });
    EXPECT_TRUE(pages(ask(3)).isEmpty());
    service.clearFaults();
    AccountManager::instance()->setCurrentAccount(Cloud::Account);
    EXPECT_FALSE(pages(ask(3)).isEmpty());
    AccountManager::instance()->setCurrentAccount("13900005678");
    EXPECT_TRUE(pages(ask(3)).isEmpty());
}

TEST_F(CategoriesTest, QueriesAtTheSameTimeAllGetTheFiles) {
    for (int i = 0; i < 30; ++i) service.put(QString("%1.mp4").arg(i), "x");
    std::atomic<int> found{0};
    std::vector<std::thread> askers;
    for (int i = 0; i < 4; ++i) {
        askers.emplace_back([&, i] {
            CloudFindContentRequest request = ask(3);
            request.contentSortType = i % 2;
            QString cursor;
            query().getIndividualContent(
                request, [&](QVector<CloudFile2>& files, bool) { found += files.size(); }, cursor, false, false);
        });
    }
    for (std::thread& asker : askers) asker.join();
    EXPECT_EQ(found, 4 * 30);
}

}  // namespace
