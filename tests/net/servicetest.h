#pragma once
// For tests with the service: an account is logged in and knows its routes. The library keeps its files in temporary
// folders.
#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/db/dbbase.h"
#include "base/settings.h"
#include "net/classic/cloudnet.h"
#include "net/cloudnetfactory.h"
#include "net/pds/cloudpdsnet.h"
#include "nettest.h"
#include "service/cloud.h"

class ServiceTest : public NetTest {
protected:
    static constexpr char Root[] = "00019700101000000001";

    ServiceTest() {
        QDir().mkpath(dir.filePath("data"));
        DbBase::setDataFolder(dir.filePath("data"));
        SettingsSingleton::instance()->open(dir.filePath("settings.json"));
        QString problem;
        EXPECT_TRUE(AccountNetConfig::instance()->load(service.clientSettings(), &problem)) << problem.toStdString();
        logIn();
        QVector<RouterAddr> routes;
        QString json;
        EXPECT_FALSE(CloudPDSNet(Cloud::Account).getRoutePolicy(Cloud::Account, routes, json));
        AccountManager::instance()->setRoutes(Cloud::Account, routes);
    }
    ~ServiceTest() override {
        AccountManager::instance()->deleteLoginAccount(Cloud::Account, true);
        DbBase::setDataFolder({});
    }
    QStringList secrets() const override { return service.secretsHandedOut(); }

    void logIn(const QString& account = Cloud::Account) {
        AccountLogin::AccountData record;
        AccountLogin::LoginResult result;
        record.password = Cloud::Password;
        EXPECT_TRUE(AccountInterface::loginAccount(account, result, record, "ServiceTest", true));
    }

    QSharedPointer<CloudPDSNet> pds(const QString& safeBoxSession = {}) {
        const int space = safeBoxSession.isEmpty() ? PersonalPds : SafeBoxSpace;
        return CloudNetFactory::pdsCreate(Cloud::Account, space, safeBoxSession).dynamicCast<CloudPDSNet>();
    }
    QSharedPointer<CloudNet> classic() {
        return CloudNetFactory::create(Cloud::Account, PersonalSpace, {}).dynamicCast<CloudNet>();
    }

    // Returns an upload task for a local file. `folder` is the target's id.
    QSharedPointer<CloudFile> task(const QString& path, const QString& folder) {
        auto file = QSharedPointer<CloudFile>::create();
        file->setlsid("task-" + path);
        file->setpsid(folder);
        file->setlocalPath(path);
        return file;
    }
    CloudNetUploadRequestPDSParam upload(const QString& path, const QString& folder = Root) {
        CloudNetUploadRequestPDSParam param;
        param.folderID = folder;
        param.localPath = path;
        param.size = QFileInfo(path).size();
        return param;
    }

    Cloud service;
};
