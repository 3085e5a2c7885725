// What uploads to other spaces need: a post in the group, the session of the safe box.
#include <QJsonArray>
#include <QJsonDocument>

#include "account/routesource.h"
#include "cloud/src/disk/safeboxkeepalive.h"
#include "disktest.h"

namespace {

class SpacesTest : public DiskTest {};

TEST_F(SpacesTest, FilesOfOneUploadShareAPostInTheGroup) {
    const QString group = (service.group("Hikers"), service.groupId("Hikers"));
    const QMap<QString, QString> params{{"groupId", group}, {"hashName", "sha256"}, {"belongsPlatform", "1"}};
    QVector<CloudFileBasePtr> files;
    for (const char* name : {"a.txt", "b.txt"}) {
        files.append(addUpload(put(name, name)));
        files.last()->businessType = GroupSpace;
        files.last()->setbusinessRootSid(group);
        files.last()->setpsid(group);
        files.last()->setsourceLsid("one upload");
    }
    std::thread other([&] { EXPECT_EQ(disk().uploadEx(files[0]->getlsid(), params), 0); });
    EXPECT_EQ(disk().uploadEx(files[1]->getlsid(), params), 0);
    other.join();
    EXPECT_TRUE(isFinished(files[0]) && isFinished(files[1]));
    EXPECT_FALSE(files[0]->getDynamicId().isEmpty());
    EXPECT_EQ(files[0]->getDynamicId(), files[1]->getDynamicId());
    EXPECT_EQ(service.group("Hikers").tree().size(), 2u);
}

// A failed upload may have created its file in the album. With "force_rename", the next request would create a second
// one, with "auto_rename" it finds the first.
TEST_F(SpacesTest, AFileThatHasFailedMayBeInTheAlbumAlready) {
    CloudDiskPDSManager::Files files, succeeded, failed;
    for (const char* name : {"new", "failed", "not completed"}) {
        files.append(addUpload(put(name, name)));
        files.last()->businessType = FamilyAlbumSpace;
    }
    files[1]->error = task::Failed;
    static_cast<CloudFile&>(*files[2]).uploadCompleteFailed = 1;
    disk().uploadBatchCreateFiles(files, succeeded, failed);
    QStringList modes;
    const QJsonDocument asked = QJsonDocument::fromJson(service.seen("/file/batchCreate").last().body);
    for (const QJsonValue& file : asked["subRequestList"].toArray()) modes += file["body"]["fileRenameMode"].toString();
    EXPECT_EQ(modes, QStringList({"force_rename", "auto_rename", "auto_rename"}));
}

// If the service has ended the login, each request below gets a new one.
TEST_F(SpacesTest, ARefusedLoginIsRenewed) {
    service.put("folder/a.txt", "text");
    const auto folder = QSharedPointer<CloudFolder>::create();
    folder->setsid(service.drive().id("folder"));
    QMap<QString, QString> detail;
    service.family("Home"), service.group("Hikers");
    const std::pair<const char*, std::function<qint64()>> cases[] = {
        {"listing",
         [&] {
             CloudDiskPDSManager::Files nodes;
             return disk().refreshGeneralDir(folder, nodes);
         }},
        {"family", [&] { return disk().queryCloudDetail(FamilySpace, service.familyId("Home"), "user", detail); }},
        {"group", [&] { return disk().queryCloudDetail(GroupSpace, service.groupId("Hikers"), "user", detail); }},
        {"while nobody is the current account",
         [&] { return disk().queryCloudDetail(GroupSpace, service.groupId("Hikers"), {}, detail); }}};
    for (const auto& [name, ask] : cases) {
        SCOPED_TRACE(name);
        service.endLogins();
        EXPECT_EQ(ask(), 0);
        AccountManager::instance()->deleteLoginAccount(Cloud::Account, false);
        EXPECT_EQ(ask(), 0);
    }
}

// Right after a login, the account's routes aren't known yet. A family's questions are refused at any other address.
TEST_F(SpacesTest, AFamilyIsAskedForAtItsAddressEvenRightAfterALogin) {
    service.family("Home");
    const QVector<RouterAddr> routes = AccountManager::instance()->getRoutes(Cloud::Account);
    setRouteSource([routes](const QString&, QVector<RouterAddr>& learned) { return learned = routes, true; });
    AccountManager::instance()->setRoutes(Cloud::Account, {});
    QMap<QString, QString> detail;
    EXPECT_EQ(disk().queryCloudDetail(FamilySpace, service.familyId("Home"), "user", detail), 0);
    setRouteSource({});
}

TEST_F(SpacesTest, AnAnswerWithoutDetailsIsNotRemembered) {
    service.group("Hikers");
    service.replaceAnswer(200, R"({"code":"0000","data":{}})", {"queryGroupDetail"});
    for (const bool hasDetails : {false, true}) {
        QMap<QString, QString> detail;
        EXPECT_EQ(disk().queryCloudDetail(GroupSpace, service.groupId("Hikers"), "user", detail), 0);
        EXPECT_EQ(detail.contains("belongsPlatform"), hasDetails);
    }
}

TEST_F(SpacesTest, SafeBoxSessionServesOnlyItsAccount) {
    const QString session = service.openSafeBox();
    const auto task = addUpload(put("a.txt", "text"));
    task->businessType = SafeBoxSpace;
    EXPECT_EQ(disk().uploadEx(task->getlsid(), {}), result::SafeBoxClosed);
    EXPECT_TRUE(service.tree().empty());
    disk().setLatestSboxSession(session);
    startAgain(task);
    EXPECT_EQ(disk().uploadEx(task->getlsid(), {}), 0);
    EXPECT_TRUE(isFinished(task));
    EXPECT_EQ(service.safeBox().read("a.txt"), "text");
    EXPECT_EQ(disk().getLatestSboxSession(), session);

    cache().clearAll();
    cache().refreshAccount(User + 1, "13900005678");
    EXPECT_EQ(disk().getLatestSboxSession(), QString());
}

TEST(SafeBoxKeepAliveTest, PushesWhileItIsNeeded) {
    static std::atomic<int> pushes{0}, left{3};
    static auto& keepAlive =
        *new SafeBoxKeepAlive([] { return left > 0; }, [] { ++pushes, --left; }, std::chrono::milliseconds(1));
    keepAlive.start();
    keepAlive.start();
    EXPECT_TRUE(eventually([&] { return pushes == 3; }));
    left = 1;  // one more push is due, so start() has to begin the ended timer again
    EXPECT_TRUE(eventually([&] { return keepAlive.start(), pushes == 4; }));
}

}  // namespace
