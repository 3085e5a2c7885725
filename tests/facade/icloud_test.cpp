// The classic façade as a host uses it, beside the disk's.
#include "facade/icloud.h"

#include <thread>

#include "account/mailaccount.h"
#include "cache/cloudcache.h"
#include "cache/cloudfoldercache.h"
#include "facade/icloudfolder.h"
#include "facadetest.h"

namespace {

class ClassicFacade : public FacadeTest {
protected:
    ClassicFacade() {
        MailAccount::remember(user(), Cloud::Account);
        ICloud::h5SetCurrentUserId(user());
        account = user();
        EXPECT_EQ(classic().onH5MailAccIdToCloudAccId(account), 0);
    }
    void TearDown() override {
        restart();
        ICloud::destroy();
        CloudDb::destroy();
        FacadeTest::TearDown();
    }

    static ICloud& classic() { return *ICloud::instance(); }
    static CloudCache& tree() { return *CloudCache::instance(); }
    static void restart() {
        ICloud::destroy();
        ICloudFolder::destroy();
        CloudFolderCache::destroy();
        CloudCache::destroy();
    }

    void makeFolder(int files) {
        for (int i = 0; i < files; i++) put(QString("up/a/%1/f%2").arg(i % 3).arg(i), QByteArray::number(i));
    }
    int upload(const QVector<QString>& paths) {
        return classic().h5UploadEx(Root, account, paths, PersonalSpace, 0, {}, {}, 0, "batch");
    }
    int download(const QString& name) {
        CloudH5DownloadRequest request;
        request.sid = service.drive().id(name);
        request.name = name;
        request.type = CloudH5DownloadRequest::Folder;
        QDir().mkpath(path("down"));
        return classic().downloadEx({request}, account, path("down"));
    }
    bool isIdle() const { return tree().uploadList(account).isEmpty() && tree().downloadList(account).isEmpty(); }

    int account = -1;
};

}  // namespace

TEST_F(ClassicFacade, AFolderGoesUpAndComesBackThroughCutConnections) {
    makeFolder(12);
    put("up/a/large", QByteArray(3'000'000, 'x'));
    QDir().mkpath(path("up/a/empty"));
    service.cutAfter(1'000'000);
    ASSERT_EQ(upload({path("up/a")}), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(service.tree(), localTree(path("up")));
    EXPECT_EQ(tree().finishList(account).size(), 13);

    service.cutAfter(1'000'000);
    ASSERT_EQ(download("a"), 0);
    EXPECT_TRUE(eventually([&] { return isIdle(); }));
    EXPECT_EQ(localTree(path("down")), localTree(path("up")));
}
