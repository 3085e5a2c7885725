#pragma once
// A server that gives the answers which a test has set, whatever the request is, and an account that uses it.
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <utility>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/records/requests.h"
#include "nettest.h"
#include "service/http/server.h"

class LyingServer : private cloudservice::Site {
public:
    using Request = cloudservice::Request;
    using Answer = std::function<QByteArray(const Request&)>;

    LyingServer() : m_server(*this), m_port(m_server.listen("lies", 0)) { m_server.start(); }
    ~LyingServer() override { m_server.stop(); }

    void say(const QByteArray& words, int httpStatus = 200) {
        sayBy([words](const Request&) { return words; }, httpStatus);
    }
    void sayBy(const Answer& next, int httpStatus = 200) {
        std::lock_guard lock(m_mutex);
        m_answerer = next;
        m_status = httpStatus;
        m_cuts = false;
    }
    // Ends the connection in the middle of this answer.
    void sayHalfOf(const QByteArray& words) {
        say(words);
        m_cuts = true;
    }

    // From now on, a connection breaks at its second request, like one that has died while the computer slept.
    void breakKeptConnections() { m_breaksKept = true; }

    QString address(const QString& host = "127.0.0.1") const {
        return QStringLiteral("http://%1:%2").arg(host).arg(m_port);
    }
    Request last() const {
        std::lock_guard lock(m_mutex);
        return *m_latest;
    }

    std::atomic<int> requests{0};

private:
    cloudservice::Trouble trouble(Request&) override {
        cloudservice::Trouble trouble;
        thread_local bool isKept = false;  // each connection has its own thread
        trouble.answerLost = std::exchange(isKept, true) && m_breaksKept;
        if (m_cuts) trouble.budgets.push_back(std::make_shared<cloudservice::Budget>(cloudservice::End::Close, 10, 1));
        return trouble;
    }
    bool streams(const Request&) override { return false; }
    void answering(const Request&, int) override {}
    cloudservice::Response answer(Request& request) override {
        ++requests;
        Answer words;
        cloudservice::Response response;
        {
            std::lock_guard lock(m_mutex);
            m_latest = std::make_shared<Request>(request);
            words = m_answerer;
            response.status = m_status;
        }
        response.body = words(request);
        if (response.status == 206) {
            const int first = request.headers["range"].mid(int(strlen("bytes="))).split('-').first().toInt();
            const int end = first + response.body.size();
            response.headers["Content-Range"] = "bytes " + QByteArray::number(first) + '-' +
                                                QByteArray::number(end - 1) + '/' + QByteArray::number(end);
        }
        return response;
    }

    cloudservice::Server m_server;
    const quint16 m_port;
    mutable std::mutex m_mutex;  // guards all below but m_cuts
    Answer m_answerer = [](const Request&) { return QByteArray(); };
    int m_status = 200;
    std::shared_ptr<const Request> m_latest;
    std::atomic<bool> m_cuts{false}, m_breaksKept{false};
};

class LyingTest : public NetTest {
protected:
    static inline const QString Account = "13812345678";
    static inline const QString Token = "a-token-that-no-log-may-show";

    ~LyingTest() override { AccountManager::instance()->deleteLoginAccount(Account, true); }
    QStringList secrets() const override { return {Account, Token}; }

    // Logs the account in. All its routes lead to the server.
    void logIn(const QString& token = Token) {
        NetConfigValues config;
        config.classicUrl = config.pdsUrl = config.userServiceUrl = config.loginUrl = config.logoutUrl =
            config.configCentreUrl = config.singleSignOnUrl = config.keyServiceUrl = config.webPortalUrl =
                config.interactionUrl = config.partnerUrl = config.logServiceUrl = config.testUrl = config.searchUrl =
                    server.address();
        AccountNetConfig::instance()->set(config);
        AccountLogin::AccountData record;
        record.userName = record.loginName = Account;
        record.token = token;
        record.needLogin = 0;
        for (const char* module : {"personal", "group", "user", "album"})
            record.routes.append({"sha256", module, server.address(), server.address()});
        AccountManager::instance()->storeAccount(record);
        AccountManager::instance()->setCurrentAccount(Account);
    }

    // Returns a client that is logged in. First sets what its requests tell about the account and the computer.
    template <class Client>
    Client loggedIn() {
        logIn();
        NetConfigValues config = AccountNetConfig::instance()->values();
        config.channel = "the channel";
        config.channelSource = "the channel of transfers";
        config.deviceInfo = "the device";
        config.source = "the source";
        AccountNetConfig::instance()->set(config);
        AccountLogin::AccountData record;
        AccountManager::instance()->getAccountInfo(Account, record);
        record.accountType = "7";
        record.deviceId = "a device id";
        record.userDomainId = "a domain";
        AccountManager::instance()->storeAccount(record);
        Client client(Account);
        EXPECT_EQ(client.login(), 0);
        return client;
    }

    // All numbers differ, so that a test sees which field is where in the request.
    static CloudContentReqBase listing(const QString& folderId, const QString& path) {
        CloudContentReqBase listing;
        listing.catalogID = folderId;
        listing.path = path;
        listing.filterType = 1;
        listing.catalogSortType = 2;
        listing.contentType = 3;
        listing.contentSortType = 4;
        listing.sortDirection = 5;
        listing.startNumber = 6;
        listing.endNumber = 7;
        listing.catalogType = 8;
        return listing;
    }

    LyingServer server;
};
