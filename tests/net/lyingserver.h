#pragma once
// A server that answers every request with the same words, whatever was asked, and a client that believes in it.
#include <httplib.h>

#include <QTemporaryDir>
#include <atomic>
#include <thread>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "net/netclient.h"

class LyingServer {
public:
    LyingServer() {
        const auto answer = [this](const httplib::Request&, httplib::Response& response) {
            ++requests;
            std::lock_guard lock(mutex);
            response.status = status;
            response.set_content(body.toStdString(), "application/json");
        };
        server.Post(".*", answer);
        server.Get(".*", answer);
        port = server.bind_to_any_port("127.0.0.1");
        thread = std::thread([this] { server.listen_after_bind(); });
        while (!server.is_running()) std::this_thread::yield();
    }
    ~LyingServer() {
        server.stop();
        thread.join();
    }

    void say(const QByteArray& words, int httpStatus = 200) {
        std::lock_guard lock(mutex);
        body = words;
        status = httpStatus;
    }
    QString address() const { return QStringLiteral("http://127.0.0.1:%1").arg(port); }

    std::atomic<int> requests{0};

private:
    httplib::Server server;
    int port = 0;
    std::thread thread;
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
