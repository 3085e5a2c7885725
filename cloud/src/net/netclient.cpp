#include "net/netclient.h"

#include <QDateTime>
#include <QJsonDocument>
#include <QThread>
#include <QUrl>
#include <atomic>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/http/chttpbase2.h"
#include "base/log.h"
#include "base/text/redact.h"

namespace {
constexpr int ShortestAccount = 11;
constexpr int TimeoutMs = 30000;
std::atomic<int> pausePercent{100};

const char* layerName(RequestLayer layer) {
    return layer == RequestLayer::Classic ? "CloudNetBase::login" : "CloudNetPDSBase::login";
}
}  // namespace

void NetClient::setPausePercent(int percent) { pausePercent = percent; }
void NetClient::pause(int milliseconds) {
    QThread::msleep(static_cast<unsigned long>(qint64(milliseconds) * pausePercent.load() / 100));
}

// ---- the account ----

NetClient::NetClient(RequestLayer layer, LoginCache& logins, const QString& account)
    : m_layer(layer), m_logins(&logins), m_marksAtSending(logins.marks()) {
    m_ownAccount = account.size() < ShortestAccount ? AccountManager::instance()->getCurrentAccount() : account;
    if (m_ownAccount.isEmpty()) return;
    if (!m_logins->find(m_ownAccount, m_accountData)) {
        m_accountData.loginName = m_ownAccount;
        m_logins->store(m_accountData);
    }
    refreshAccount();
}

void NetClient::refreshAccount() {
    AccountLogin::AccountData newest;
    const QString& account = m_accountData.userName.isEmpty() ? m_ownAccount : m_accountData.userName;
    if (!AccountManager::instance()->getAccountInfo(account, newest)) return;
    newest.loginName = m_accountData.loginName;
    const bool sameToken = newest.token == m_accountData.token;
    if (sameToken) newest.needLogin = m_accountData.needLogin.loadAcquire();
    m_accountData = newest;
    // Another token is another login, which the host or the other request layer made: the cache has to know it too,
    // or its first rejection would count as a second one of the old login.
    if (!sameToken && newest.needLogin.loadAcquire() == 0) m_logins->store(newest);
}

qint64 NetClient::login() {
    if (m_accountData.needLogin.loadAcquire() == 0) return net::Success;
    const QString loginName = m_accountData.loginName.isEmpty() ? m_ownAccount : m_accountData.loginName;
    AccountLogin::LoginResult result;
    if (!AccountInterface::loginAccount(loginName, result, m_accountData, layerName(m_layer), false)) {
        m_logins->remove(loginName);
        return result.getNumCode() != net::Success ? result.getNumCode() : qint64(net::Failed);
    }
    m_accountData.loginName = loginName;
    m_accountData.loginTime = QDateTime::currentDateTime();
    m_accountData.needLogin = 0;
    m_logins->store(m_accountData);
    updateSyncDiskAccountData(m_accountData);
    return net::Success;
}

void NetClient::updateSyncDiskAccountData(AccountLogin::AccountData& record) {
    announceLogin(m_layer, record.userName);
}

bool NetClient::haveToken() {
    refreshAccount();
    if (!m_accountData.token.isEmpty()) return true;
    CLOUD_LOG(level::critical) << " Missing cloud login token information, userPhone = "
                               << AccountDesensitization(m_accountData.userName);
    return false;
}

void NetClient::checkError(qint64 code, bool noticeAtOnce) {
    if (!net::isInvalidLoginCode(code)) return;
    const LoginCache::Decision decision = m_logins->reject(m_accountData, m_marksAtSending);
    if (decision != LoginCache::Decision::OutdatedToken) m_accountData.needLogin = 1;
    if (decision == LoginCache::Decision::MarkedInvalid && noticeAtOnce) LoginCache::notifyExpired(m_accountData);
}

QByteArray NetClient::basicAuthorisation(const QString& account, const QString& token) {
    return "Basic " + ("pc:" + account + ":" + token).toUtf8().toBase64();
}

// ---- the address ----

qint64 NetClient::setRouterAddr(const QString& module) {
    for (const RouterAddr& route : qAsConst(m_accountData.routes)) {
        if (route.modName != module || route.httpsUrl.isEmpty()) continue;
        const net::Endpoint address = net::Endpoint::parse(route.httpsUrl);
        if (address.base.isEmpty()) continue;
        m_baseUrl = address.base;
        m_port = address.port;
        onRoute(route);
        break;
    }
    return net::Success;
}

bool NetClient::getRoouterAddr(const QString& module, QString& secureAddress, QString& plainAddress) const {
    if (module.isEmpty()) return false;
    for (const RouterAddr& route : m_accountData.routes) {
        if (route.modName.compare(module, Qt::CaseInsensitive) != 0) continue;
        secureAddress = route.httpsUrl;
        plainAddress = route.httpUrl;
        return true;
    }
    return false;
}

qint64 NetClient::checkNet(QString& errorText, QString& host, int& port) {
    host = m_baseUrl;
    port = m_port;
    CHttpBase2 http(m_httpClientParam, TimeoutMs);
    const qint64 result = http.checkNet(host, port, AccountNetConfig::instance()->values().checkConnectivity);
    errorText = http.GetNetWorkErr();
    return result;
}

// ---- a request ----

struct NetClient::Exchange {
    const Request& type;
    const Call& call;
    net::Endpoint target;
    QString url;
    Headers headers;
    int number;  // of this try, from 1
    QString networkError;
};

namespace {

// Each reader fills reply.codeText and the parsed answer and gives the result of the envelope.
qint64 readPds(const Request& type, Reply& reply) {
    reply.json = QJsonDocument::fromJson(reply.text.toUtf8()).object();
    if (!reply.json.contains("code")) return type.unusableResult;
    reply.codeText = reply.json["code"].toVariant().toString();
    reply.message = reply.json["message"].toString();
    reply.data = reply.json["data"].toObject();
    const qint64 code = net::resultOf(reply.codeText);
    const bool dataMissing = type.dataNeeded && !reply.json.contains("data");
    return code == net::Success && dataMissing ? type.unusableResult : code;
}

qint64 readClassicJson(const Request& type, Reply& reply) {
    reply.json = QJsonDocument::fromJson(reply.text.toUtf8()).object();
    const QJsonValue code = reply.json["result"].toObject()["resultCode"];
    if (!code.isString()) return type.unusableResult;
    reply.codeText = code.toString();
    return net::resultOf(reply.codeText, "0");
}

qint64 readClassicXml(const Request& type, Reply& reply) {
    if (!reply.xml.setContent(reply.text)) return type.unusableResult;
    const QDomElement root = reply.xml.documentElement();
    if (root.tagName() != "result") return type.unusableResult;
    reply.codeText = root.attribute("resultCode");
    return net::resultOf(reply.codeText, "0");
}

qint64 readSigned(const Request& type, Reply& reply) {
    reply.json = QJsonDocument::fromJson(reply.text.toUtf8()).object();
    if (!reply.json.contains("resultCode")) return type.unusableResult;
    reply.codeText = reply.json["resultCode"].toVariant().toString();
    return reply.codeText == "200" ? qint64(net::Success) : net::resultOf(reply.codeText, "0");
}

qint64 readEnvelope(const Request& type, Reply& reply) {
    if (reply.text.isEmpty()) return type.emptyResult;
    switch (type.envelopeKind) {
        case Request::Envelope::Pds: return readPds(type, reply);
        case Request::Envelope::ClassicXml: return readClassicXml(type, reply);
        case Request::Envelope::ClassicJson: return readClassicJson(type, reply);
        case Request::Envelope::Signed: return readSigned(type, reply);
        case Request::Envelope::None: break;
    }
    return net::Success;
}

}  // namespace

qint64 NetClient::checkLogin(const Request& type) {
    const int rule = int(type.loginRule);
    if (rule == int(Request::Login::Anyone)) return net::Success;
    refreshAccount();
    if ((rule & int(Request::Login::LoggedIn)) && m_accountData.needLogin.loadAcquire() != 0) {
        CLOUD_LOG(level::critical) << " Please call login successful after calling. | request = " << type.name;
        return net::Failed;
    }
    return !(rule & int(Request::Login::HasToken)) || haveToken() ? net::Success : net::NoToken;
}

qint64 NetClient::send(const Request& type, const Call& call) {
    Reply reply;
    return send(type, call, reply);
}

qint64 NetClient::send(const Request& type, const Call& call, Reply& reply) {
    for (int number = 1;; ++number) {
        reply = Reply();
        if (call.stopped && call.stopped()) return reply.code = net::StopRequested;
        reply.code = checkLogin(type);
        if (reply.code != net::Success) return reply.code;

        const net::Endpoint target = call.base.isEmpty() ? endpoint(type) : net::Endpoint::parse(call.base);
        if (target.base.isEmpty()) {
            CLOUD_LOG(level::critical) << ", mapAddr is empty, request = " << type.name;
            return reply.code = net::Failed;
        }
        Exchange exchange{type, call, target, target.base + type.path,
                          type.bringsHeaders ? Headers() : standardHeaders(type), number, {}};
        attempt(exchange, reply);
        if (reply.code == net::Success) return reply.code;
        const bool isFinal = net::isInvalidLoginCode(reply.code) || (type.isFinal && type.isFinal(reply.code));
        const bool worthAnother = !isFinal && (!reply.answered || type.retriesServiceCodes);
        if (type.attemptCount > 1 && worthAnother) pause(type.pauseMs);
        if (number >= type.attemptCount || !worthAnother) return reply.code;
    }
}

void NetClient::attempt(Exchange& exchange, Reply& reply) {
    const Request& type = exchange.type;
    if (exchange.headers.contains("Authorization") && !net::mayReceiveLogin(exchange.url, m_accountData.userName)) {
        exchange.headers.remove("Authorization");
        CLOUD_LOG(level::warning) << " the login isn't sent to an unknown host, url = " << urlForLog(exchange.url);
    }
    for (auto it = exchange.call.headers.begin(); it != exchange.call.headers.end(); ++it) {
        exchange.headers[it.key()] = it.value();
    }

    m_marksAtSending = m_logins->marks();
    CHttpBase2 http(m_httpClientParam, TimeoutMs);
    http.SetReqPort(static_cast<short>(exchange.target.port));
    reply.code = http.post(exchange.url, exchange.call.body, exchange.headers, reply.head, reply.text);
    if (reply.code != net::Success) {
        exchange.networkError = http.GetNetWorkErr();
        logExchange(exchange, reply);
        return;
    }

    reply.answered = true;
    reply.code = readEnvelope(type, reply);
    const bool refused = reply.code != net::Success;
    if (!refused && exchange.call.read) reply.code = exchange.call.read(reply);
    logExchange(exchange, reply);
    if (reply.code == net::Success) return;
    if (refused && type.translateCode) reply.code = type.translateCode(reply, reply.code);
    if (refused && exchange.headers.contains("Authorization")) checkError(reply.code, type.expiryNoticeAtOnce);
}

void NetClient::logExchange(const Exchange& exchange, const Reply& reply) const {
    const auto importance = reply.code == net::Success ? level::info : level::critical;
    if (!SpdlogBridge::getInstance().isWritten(importance)) return;
    const char* const outcome = reply.code == net::Success ? " done"
                                : reply.answered           ? " Http response parsed failure."
                                                           : " request send failing";
    CLOUD_LOG(importance) << " " << exchange.type.name << outcome
                          << ", userPhone = " << AccountDesensitization(m_accountData.userName)
                          << "| result err = " << reply.code << "| string error: " << exchange.networkError
                          << "| postUrl = " << urlForLog(exchange.url)
                          << "| postBody = " << bodyForLog(QString::fromUtf8(exchange.call.body))
                          << "| postHead = " << headersForLog(exchange.headers)
                          << "| response body = " << bodyForLog(reply.text)
                          << "| continue times = " << exchange.number;
}
