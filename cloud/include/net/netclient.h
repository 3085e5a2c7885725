#pragma once
// What every client of the service has: one account, its address, and send().
//
// A client is made for one call or one transfer and used by one thread at a time. It stays with the account
// that it was made for, whatever account becomes current meanwhile; one made without a full account (fewer
// than 11 characters) takes the one that is current then. No lock is held during a request, a login or a call
// to the host.
#include <chrono>

#include "account/accountdata.h"
#include "base/api.h"
#include "net/endpoint.h"
#include "net/loginannouncer.h"
#include "net/logincache.h"
#include "net/request.h"

namespace net {
class PageRelay;
}

class CLOUD_API NetClient {
public:
    using Headers = QMap<QString, QString>;
    virtual ~NetClient() = default;

    qint64 login();  // 0 also when the account was logged in; else the account library's code
    qint64 setRouterAddr(const QString& module);
    bool getRoouterAddr(const QString& module, QString& secureAddress, QString& plainAddress) const;
    // Whether this client's address can be reached.
    qint64 checkNet(QString& errorText, QString& host, int& port);
    QString getAccountName() const { return m_accountData.userName; }
    void setBusinessType(int type) { m_businessType = type; }
    void updateSyncDiskAccountData(AccountLogin::AccountData& record) { announceLogin(m_layer, record.userName); }
    // Deals with a code that says the token is invalid; ignores all others. send() has done it for its own answers.
    void checkError(qint64 code);

    // How long pauses between tries are, in percent of what a request asks for. For tests.
    static void setPausePercent(int percent);
    static void pause(int milliseconds);
    static std::chrono::milliseconds pauseTime(int milliseconds);  // for those who wait in a way of their own

protected:
    NetClient(RequestLayer layer, LoginCache& logins, const QString& account);
    NetClient() = default;  // without an account; see GuestClient

    bool haveToken();
    bool isCurrentAccount() const;  // facts of another one must not be stored as the current account's
    // Takes the newest token and facts of this client's account; false when its login has ended.
    bool refreshAccount();

    // Whether the account has what the request wants; send() asks too. For operations with work to do before. A login that has
    // ended is renewed here and in send(), below all who ask for something: they never hear of it.
    qint64 checkLogin(const Request& type);
    // The same for an upload's bytes, which need what the service gave for them.
    bool maySendFile(const QString& url, const QString& taskId) const;
    // Frames, sends, tries again, reads the envelope, reports. Returns reply.code.
    qint64 send(const Request& type, const Call& call, Reply& reply);
    qint64 send(const Request& type, const Call& call);

    // Sends what a page of the host wrote. Without an answer the text stays as it was.
    qint64 relay(const Request& type, net::PageRelay& page, QString& answer);
    // The parts of such a request's text; Success, or Failed for one that is no HTTP request.
    static qint64 parserHttpHead(QString request, QString& method, QString& url, Headers& headers, QString& body);

    virtual Headers standardHeaders(const Request& type) = 0;
    virtual net::Endpoint endpoint(const Request&) const { return {m_baseUrl, m_port}; }
    virtual void onRoute(const RouterAddr&) {}  // setRouterAddr has taken this one

    static bool removeHeader(Headers& headers, const char* name);                  // whatever its letter case
    static void withhold(Headers& headers, const char* name, const QString& url);  // the log says so
    static QByteArray basicAuthorisation(const QString& account, const QString& token);
    QByteArray basicAuthorisation() const { return basicAuthorisation(m_accountData.userName, m_accountData.token); }

    AccountLogin::AccountData m_accountData;
    int m_businessType = 0;
    int m_httpClientParam = 6;
    QString m_baseUrl;
    quint16 m_port = 0;

private:
    struct Exchange;  // one try
    bool address(Exchange& exchange) const;
    Headers headersOf(const Request& type, const Call& call);
    void withholdLogin(Exchange& exchange) const;    // from a host that has no business with it
    bool attempt(Exchange& exchange, Reply& reply);  // true: refused for its login
    void logExchange(const Exchange& exchange, const Reply& reply) const;

    RequestLayer m_layer = RequestLayer::Classic;
    LoginCache* m_logins = nullptr;
    QString m_ownAccount;
};

// Sends without an account, or with a login that the caller brings in a header. No login state is read or
// changed.
class CLOUD_API GuestClient : public NetClient {
public:
    explicit GuestClient(const QString& accountForLog = {}) { m_accountData.userName = accountForLog; }
    using NetClient::basicAuthorisation;
    using NetClient::relay;
    using NetClient::send;

protected:
    Headers standardHeaders(const Request&) override { return {}; }
};
