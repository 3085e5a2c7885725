// A logout closes the safe box. A login that the library renews keeps it open.
#include "base/results.h"
#include "disk/clouddiskpdsmanager.h"
#include "net/spaces/cloudsafeboxnet.h"
#include "service/drive.h"
#include "tests/facade/facadetest.h"

class SafeBoxTransfers : public FacadeTest {
protected:
    void open(const QString& account = Cloud::Account) {
        const QString session = service.openSafeBox();
        // The host may have passed the session to the classic façade first. The disk façade must still let failed
        // uploads go on.
        CloudSafeBoxNet::setSafeBoxSession(Cloud::Account, session, {}, 0);
        disk().h5SetSafeBoxSession(account, session, {}, 0);
    }
    void upload(QVector<QString> paths) {
        QVector<QString> results;
        const QString session = CloudDiskPDSManager::instance()->getLatestSboxSession(), batch = paths.first();
        EXPECT_EQ(disk().h5UploadEx(Root, user(), paths, results, SafeBoxSpace, 0, {}, {}, 0, batch, {}, session, 0, {},
                                    {}, 0, {}),
                  0);
    }
    static qint64 look() {
        CloudContentReqBase listing;
        listing.catalogID = Root;
        CloudNetBase::FileList nodes;
        return CloudNetFactory::create(Cloud::Account, SafeBoxSpace, {})->getDisk(listing, nodes, nullptr);
    }
    static bool isDone() { return !cache().book().hasUnfinished(Direction::Up); }
};

TEST_F(SafeBoxTransfers, ALogoutShutsItUntilItIsOpenedAgain) {
    constexpr qint64 ClosedToClassic = 200000414;
    AccountManager& accounts = *AccountManager::instance();
    for (const bool endsLogin : {false, true}) {
        const QString name = endsLogin ? "of the login" : "of the transfers alone";
        SCOPED_TRACE(name.toStdString());
        const QString account = endsLogin ? QString("+86 ") + Cloud::Account : Cloud::Account;  // as the user types it
        open();
        service.slow(1 << 20);
        upload({put(name, QByteArray(24 << 20, 'x') + name.toUtf8())});
        const auto task = cache().findCacheByPath(user(), path(name), path(name));
        ASSERT_TRUE(eventually([&] { return task->currentSize > 0; }));
        EXPECT_EQ(disk().accountLoginOut(), 0);
        EXPECT_TRUE(writeRows());
        for (const auto& row : CloudDiskDb::instance()->getDownUpTaskList(user(), {}, true))
            EXPECT_EQ(row->getSessionId(), QString()) << "it would open it after a restart";
        if (endsLogin) {
            const QVector<RouterAddr> routes = accounts.getRoutes(Cloud::Account);
            accounts.deleteLoginAccount(Cloud::Account, true);
            logIn(account);
            accounts.setRoutes(Cloud::Account, routes);
        }

        service.clearFaults();
        service.forgetRequests();
        disk().loadListData();
        const auto again = cache().at(task->getlsid());
        ASSERT_TRUE(again);
        EXPECT_TRUE(eventually([&] { return again->error == result::SafeBoxClosed; }));
        EXPECT_EQ(look(), ClosedToClassic);
        EXPECT_EQ(service.requests("/file/"), 0);

        open(account);
        EXPECT_TRUE(eventually(isDone));
        EXPECT_TRUE(service.safeBox().has(name));
    }
    EXPECT_TRUE(service.tree().empty()) << "what is private has come to the open drive";
}

TEST_F(SafeBoxTransfers, ARenewedLoginKeepsItOpen) {
    open();
    for (int i = 0; i < 40; i++) put(QString("up/all/%1/%2").arg(i % 4).arg(i), "text " + QByteArray::number(i));
    for (const char* request : {"reate", "omplete"}) service.after({request}, [this] { service.endLogins(); });
    upload({path("up/all")});
    EXPECT_TRUE(eventually(isDone));
    EXPECT_EQ(service.safeBox().tree(), localTree(path("up")));
    EXPECT_EQ(look(), 0);
}

TEST_F(SafeBoxTransfers, TwoPicturesOfOneNameBothArrive) {
    open();
    for (const QString name : {"x/f.jpg", "y/f.jpg"}) {
        service.safeBox().put(name, name.toUtf8());
        CloudH5DownloadRequest request;
        request.sid = service.safeBox().id(name);
        request.name = "f.jpg";
        request.type = CloudH5DownloadRequest::File;
        request.size = name.size();
        request.businessType = SafeBoxSpace;
        const QString session = CloudDiskPDSManager::instance()->getLatestSboxSession();
        ASSERT_EQ(disk().downloadEx({request}, user(), path("down"), session), 0);
        ASSERT_TRUE(eventually([] { return !cache().book().hasUnfinished(Direction::Down); }));
    }
    EXPECT_EQ(readFile(path("down/f.jpg")), "x/f.jpg");
    EXPECT_EQ(readFile(path("down/f (1).jpg")), "y/f.jpg");
}
