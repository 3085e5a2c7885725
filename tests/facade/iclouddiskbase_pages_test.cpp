// Pages ask for listings, addresses and the folders above a task. Each request is answered by one event.
#include <QJsonArray>
#include <QJsonDocument>
#include <atomic>

#include "base/records/notify.h"
#include "disk/clouddiskpdsmanager.h"
#include "tests/facade/facadetest.h"

namespace {

class PageRequests : public FacadeTest {
protected:
    PageRequests() {
        HostHooks hooks;
        hooks.execNotify = [this](NotifyType, int event, void* payload) {
            if (event == EventListPage) listings.append(*static_cast<H5ResponseGetFileList*>(payload));
            if (event == EventAnswer) answers.append(*static_cast<H5ResponseGeneral*>(payload));
        };
        hooks.refreshCloudFolderUI = [this] { folderRefreshes++; };
        installHostHooks(hooks);  // replaces the hooks of FacadeTest
    }

    std::atomic<int> folderRefreshes{0};

    static CloudFileBasePtr addUpload(const QString& path, const QString& sid, const CloudFileBasePtr& above,
                                      const QString& chosenPath) {
        const auto task = cache().makeUploadNode(above ? above->getlsid() : QString(), path, Root, PersonalSpace,
                                                 "batch", {}, "space", chosenPath, {}, true, 0, {});
        task->setsid(sid);
        return task;
    }
    static QStringList bar(const QString& lsid) {
        QJsonValue answer;
        EXPECT_EQ(disk().h5GetServerFolders(lsid, 0, answer, {}), 0);
        EXPECT_EQ(answer["cloudId"].toString(), "space");
        QStringList folders;
        for (const QJsonValue& folder : answer["navigationBarInfo"].toArray())
            folders.append(folder["id"].toString() + " " + folder["path"].toString());
        return folders;
    }

    QList<H5ResponseGetFileList> listings;
    QList<H5ResponseGeneral> answers;
};

TEST_F(PageRequests, FoldersAboveATask) {
    const QString chosen = R"([{"id":"a","name":"A","path":"/All"}])";
    QDir().mkpath(path("B/C"));
    const auto b = addUpload(path("B"), "b", {}, chosen), c = addUpload(path("B/C"), "c", b, chosen);
    const auto file = addUpload(put("B/C/file", "text"), "file", c, chosen);
    const QStringList all{"a /All", "b /All/B", "c /All/B/C"};
    EXPECT_EQ(bar(file->getlsid()), all);
    EXPECT_EQ(bar(c->getlsid()), all);
    EXPECT_EQ(bar(addUpload(put("other", "text"), "other", {}, {})->getlsid()), QStringList());

    auto deepest = c;
    for (int i = 0; i < 25; ++i) {
        const QString below = deepest->getlocalPath() + "/" + QString::number(i);
        QDir().mkpath(below);
        deepest = addUpload(below, QString::number(i), deepest, chosen);
    }
    const QStringList deep = bar(deepest->getlsid());
    EXPECT_EQ(deep.size(), 1 + 19 + 1);  // the chosen folder, the nearest 19 above the task, the task itself
    EXPECT_TRUE(deep[1].startsWith("5 ") && deep.last().startsWith("24 "));

    QJsonValue answer = "as before";
    EXPECT_EQ(disk().h5GetServerFolders("unknown", 0, answer, {}), 1);
    EXPECT_EQ(answer, QJsonValue("as before"));
    const auto tellPath = [](int id, QString& text) { return text = QString(R"([{"id":"%1"}])").arg(id), 1; };
    EXPECT_EQ(disk().h5GetServerFolders("12", 1, answer, tellPath), 0);
    EXPECT_EQ(answer["navigationBarInfo"].toArray().first().toObject()["id"], "12");
}

TEST_F(PageRequests, ListingsComeAsEvents) {
    for (const char* name : {"a", "b", "c"}) service.put(QString("folder/") + name, name);
    H5fileListParam request;
    request.catalogID = service.drive().id("folder");
    request.pageSize = 2;
    request.toPage = 2;
    request.requestTag = "tag";
    request.requestSeq = 5;
    EXPECT_EQ(disk().requestListPage2(request), 0);
    request.type = GroupSpace;
    request.cloudID = "unknown";
    EXPECT_NE(disk().requestListPage2(request), 0);
    EXPECT_EQ(disk().requestMumberPage(request), 0);

    ASSERT_EQ(listings.size(), 3);
    EXPECT_EQ(listings[0].total, 3);
    EXPECT_EQ(listings[0].nodes.size(), 1);
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(listings[i].error != 0, i > 0);
        EXPECT_EQ(listings[i].requestTag, "tag");
        EXPECT_EQ(listings[i].requestSeq, 5);
    }
}

TEST_F(PageRequests, AnAnswerThatComesAfterTheNextLoginShowsNothing) {
    constexpr char Other[] = "13900005678";
    service.addAccount(Other, Cloud::Password);
    service.put("private", "text");
    H5fileListParam list;
    list.account = Cloud::Account;
    list.catalogID = Root;
    CloudH5DownloadRequest file;
    file.account = Cloud::Account;
    file.requestText = QString(R"({"id":"%1"})").arg(service.drive().id("private"));
    file.businessType = PersonalPds;
    const auto ask = [&] {
        const bool isListed = disk().requestListPage2(list) == 0, isFound = disk().onH5GetDownloadUrl(file) == 0;
        const QString url = answers.takeLast().data.toObject()["url"].toString();
        EXPECT_EQ(isListed, !listings.last().nodes.isEmpty());
        EXPECT_EQ(isFound, !url.isEmpty());
        return isListed + 2 * isFound;
    };
    EXPECT_EQ(ask(), 3);
    for (const char* path : {"/ICatalog", "/file/getDownloadUrl"}) {
        service.before({path}, [&] { logIn(Other); });
        EXPECT_LT(ask(), 3) << path;
        logIn();
    }
    AccountManager::instance()->deleteLoginAccount(Other, true);
}

// The safe box is listed by cursors: each page tells where the next one begins. The library must keep them, so that it
// needn't begin at page 1 each time.
TEST_F(PageRequests, TurningThePagesRequestsNoMoreThanIsShown) {
    const auto add = [this](int number) { service.safeBox().put(QString("file%1").arg(number), "text"); };
    CloudDiskPDSManager::instance()->setLatestSboxSession(service.openSafeBox());
    for (int i = 0; i < 250; i++) add(i);
    H5fileListParam request;
    request.type = SafeBoxSpace;
    request.catalogID = Root;  // hosts get this id for the root, but the PDS API calls it "/"
    request.pageSize = 60;
    QSet<QString> names;
    const auto turnTo = [&](int page) {
        request.toPage = page;
        service.forgetRequests();
        EXPECT_EQ(disk().requestListPage2(request), 0);
        for (const auto& node : listings.last().nodes) names.insert(node->getname());
        return service.requests("/file/list");
    };
    const struct {
        int page, requests, size;
    } turns[] = {{1, 3, 60}, {2, 2, 60}, {3, 1, 60}, {4, 2, 60}, {5, 1, 10}, {5, 3, 10}, {9, 0, 0}};
    for (const auto& turn : turns) {
        EXPECT_EQ(turnTo(turn.page), turn.requests) << turn.page;
        EXPECT_EQ(listings.last().nodes.size(), turn.size);
        EXPECT_EQ(listings.last().total, 250);
    }
    EXPECT_EQ(names.size(), 250);
    add(250);
    turnTo(9);
    EXPECT_EQ(listings.last().total, 251) << "the same page once more shows what has changed";
}

TEST_F(PageRequests, AddressOfAFile) {
    service.put("a.txt", "text");
    service.mounted().put("b.txt", "text");
    const struct {
        int businessType;
        QString id;
        int code;
        bool hasAddress;
        int requests;
    } cases[] = {
        {PersonalPds, service.drive().id("a.txt"), 0, true, 1},
        {FamilySpace, "any", 0, false, 0},
        {MountedPds, service.mounted().id("b.txt"), 0, true, 1},
    };
    for (const auto& test : cases) {
        CloudH5DownloadRequest request;
        request.account = Cloud::Account;
        request.businessType = test.businessType;
        request.requestText = QString(R"({"id":"%1"})").arg(test.id);
        service.forgetRequests();
        answers.clear();
        EXPECT_EQ(disk().onH5GetDownloadUrl(request), test.code);
        ASSERT_EQ(answers.size(), 1);
        EXPECT_EQ(answers[0].result, test.code);
        EXPECT_EQ(!answers[0].data["url"].toString().isEmpty(), test.hasAddress);
        EXPECT_EQ(service.requests(), test.requests);
    }
}

TEST_F(PageRequests, DeletedUploadsGoWithWhatIsBelowThem) {
    struct Opened : ICloudDisk {
        using ICloudDiskBase::deleteUploadTask;
    };
    QDir().mkpath(path("folder"));
    const auto folder = addUpload(path("folder"), {}, {}, {});
    const auto child = addUpload(put("folder/a", "text"), {}, folder, {});
    const auto other = addUpload(put("b", "text"), {}, {}, {});
    ASSERT_TRUE(writeRows());
    ASSERT_GT(child->id, 0);
    EXPECT_EQ((disk().*&Opened::deleteUploadTask)({folder->id, 12345}), 0);
    EXPECT_TRUE(eventually([&] { return folderRefreshes > 0; }));  // the last thing that the background job does
    EXPECT_EQ(cache().book().all(), QVector<CloudFileBasePtr>{other});
}

}  // namespace
