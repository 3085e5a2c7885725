#pragma once
// The base class of all clients of the service. It holds an account and an address, and sends requests.
//
// A client is created for one operation or one transfer. Only one thread at a time may use it, except for the functions
// that transfer a file's bytes. The client keeps the account that it was created for, even if the user switches to
// another one meanwhile. An empty text, or a short one that names no account, stands for the account that is current
// when the client is created.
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
    using Request = cloudcore::Request;
    using Call = cloudcore::Call;
    using Reply = cloudcore::Reply;
    virtual ~NetClient() = default;

    qint64 login();  // logs the account in if necessary; returns 0 or an error code
    qint64 setRouterAddr(const QString& module);
    bool getRoouterAddr(const QString& module, QString& secureAddress, QString& plainAddress) const;
    // Tries to connect to the server that this client uses. Returns 0, or the error of the connection.
    qint64 checkNet(QString& errorText, QString& host, int& port);
    QString getAccountName() const { return m_accountData.userName; }
    void setBusinessType(int type) { m_businessType = type; }
    void updateSyncDiskAccountData(AccountLogin::AccountData& record) { announceLogin(m_layer, record.userName); }
    // Ends the client's login if the code says that its token is invalid. Ignores all other codes. send() already does
    // this for its own answers.
    void checkError(qint64 code);

    // Call this with the name of an account whose transfers are loaded. From then on, this name never stands for the
    // current account, even if it is short and the account has no login.
    static void noteOwner(const QString& account);

    // Call this when the service has created a folder. Some of its computers learn of it late, and say until then that it
    // doesn't exist. So send() repeats requests that name the folder, for up to ten seconds after this call.
    static void noteNewFolder(const QString& id);

    // Changes all pauses between tries to this percentage of their usual length. For tests.
    static void setPausePercent(int percent);
    static void pause(int milliseconds);
    static std::chrono::milliseconds pauseTime(int milliseconds);  // how long pause() would wait

protected:
    NetClient(RequestLayer layer, LoginCache& logins, const QString& account);
    NetClient() = default;  // without an account; see GuestClient

    bool haveToken();
    // Whether this client's account is the current one. Else its facts, such as the disk's size, must not be stored as
    // those of the current account.
    bool isCurrentAccount() const;
    // Updates m_accountData with the account's newest token and facts. Returns false if the account has no valid login.
    bool refreshAccount();

    // Makes sure that the account has the login that this request needs, and renews a login that has ended. Returns 0
    // if the request can be sent. send() does the same; call this only before work that would be useless without a
    // login, such as hashing a file.
    qint64 checkLogin(const Request& type);
    // Whether the bytes of an upload can be sent: this needs a login, and the address and the task id that the service
    // returned for the upload. Never renews the login.
    bool maySendFile(const QString& url, const QString& taskId) const;
    // Sends the request with its headers and login, tries again if `type` allows it, and reads the answer.
    // Returns reply.code.
    qint64 send(const Request& type, const Call& call, Reply& reply);
    qint64 send(const Request& type, const Call& call);

    // Sends a request that a page of the host has written. answer changes only if an answer arrives.
    qint64 relay(const Request& type, net::PageRelay& page, QString& answer);
    // Splits the text of a page's request, as net::readPageRequest() does (net/pagerelay.h).
    static qint64 parserHttpHead(QString request, QString& method, QString& url, Headers& headers, QString& body);

    virtual Headers standardHeaders(const Request& type) = 0;
    virtual net::Endpoint endpoint(const Request&) const { return {m_baseUrl, m_port}; }
    virtual void onRoute(const RouterAddr&) {}  // setRouterAddr() calls it with the chosen route

    static bool removeHeader(Headers& headers, const char* name);                  // in any letter case
    static void withhold(Headers& headers, const char* name, const QString& url);  // removes the header and logs that
    static QByteArray basicAuthorisation(const QString& account, const QString& token);
    QByteArray basicAuthorisation() const { return basicAuthorisation(m_accountData.userName, m_accountData.token); }

    AccountLogin::AccountData m_accountData;
    int m_businessType = 0;
    int m_httpClientParam = 6;
    QString m_baseUrl;
    quint16 m_port = 0;

private:
    struct Exchange;  // one try of a request
    bool address(Exchange& exchange) const;
    Headers headersOf(const Request& type, const Call& call);
    void withholdLogin(Exchange& exchange) const;    // removes the login's headers if the server may not get them
    bool attempt(Exchange& exchange, Reply& reply);  // true: the service refused the token
    void logExchange(const Exchange& exchange, const Reply& reply) const;

    RequestLayer m_layer = RequestLayer::Classic;
    LoginCache* m_logins = nullptr;
    QString m_ownAccount;
};

// Sends requests without an account, or with a login that the caller puts into a header. It neither uses nor changes
// the logins that the library knows.
class CLOUD_API GuestClient : public NetClient {
public:
    explicit GuestClient(const QString& accountForLog = {}) { m_accountData.userName = accountForLog; }
    using NetClient::basicAuthorisation;
    using NetClient::relay;
    using NetClient::send;

protected:
    Headers standardHeaders(const Request&) override { return {}; }
};
