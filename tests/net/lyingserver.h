#pragma once
// A server that answers every request with the same words, whatever was asked, and a client that believes in it.
#include <QTemporaryDir>
#include <atomic>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "net/netclient.h"
#include "service/http/server.h"

class LyingServer : private cloudservice::Site {
public:
    LyingServer() : server(*this), port(server.listen("lies", 0)) { server.start(); }
    ~LyingServer() { server.stop(); }

    void say(const QByteArray& words, int httpStatus = 200) {
        std::lock_guard lock(mutex);
        body = words;
        status = httpStatus;
    }
    QString address() const { return QStringLiteral("http://127.0.0.1:%1").arg(port); }

    std::atomic<int> requests{0};

private:
    cloudservice::Trouble trouble(cloudservice::Request&) override { return {}; }
    bool streams(const cloudservice::Request&) override { return false; }
    void answering(const cloudservice::Request&, int) override {}
    cloudservice::Response answer(cloudservice::Request&) override {
        ++requests;
        std::lock_guard lock(mutex);
        cloudservice::Response response;
        response.status = status;
        response.body = body;
        return response;
    }

    cloudservice::Server server;
    const quint16 port;
    std::mutex mutex;
    QByteArray body;
    int status = 200;
};

// An account that is logged in, with every route leading to the address.
inline const QString TestAccount = "13812345678";
inline void logIn(const QString& address, const QString& token = "a-token") {
    NetConfigValues config;
    config.classicUrl = config.pdsUrl = config.userServiceUrl = config.logoutUrl = config.configCentreUrl = address;
    AccountNetConfig::instance()->set(config);
    AccountLogin::AccountData record;
    record.userName = record.loginName = TestAccount;
    record.token = token;
    record.needLogin = 0;
    for (const char* module : {"personal", "group", "user"}) record.routes.append({"sha256", module, address, address});
    AccountManager::instance()->storeAccount(record);
    AccountManager::instance()->setCurrentAccount(TestAccount);
    NetClient::setPausePercent(0);
}
