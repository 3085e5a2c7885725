#include "net/netclient.h"

#include <QDateTime>
#include <QJsonArray>
#include <QJsonDocument>
#include <QQueue>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <QThread>
#include <QUrl>
#include <atomic>
#include <optional>

#include "account/accountinterface.h"
#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "account/mailaccount.h"
#include "base/async/guarded.h"
#include "base/http/chttpbase2.h"
#include "base/refused.h"
#include "base/steadyms.h"
#include "base/text/errorcodemanagement.h"
#include "base/text/redact.h"
#include "net/classic/xmlbody.h"
#include "net/envelope.h"
#include "net/pagerelay.h"
#include "net/patience.h"
#include "net/serviceclock.h"
#include "platform/lasting.h"

namespace {
constexpr int PhoneNumberSize = 11;
std::atomic<int> pausePercent{100};

const char* layerName(RequestLayer layer) {
    return layer == RequestLayer::Classic ? "CloudNetBase::login" : "CloudNetPDSBase::login";
}
}  // namespace

void NetClient::setPausePercent(int percent) { pausePercent = percent; }
std::chrono::milliseconds NetClient::pauseTime(int milliseconds) {
    return std::chrono::milliseconds(qint64(milliseconds) * pausePercent.load() / 100);
}
void NetClient::pause(int milliseconds) {
    QThread::msleep(static_cast<unsigned long>(pauseTime(milliseconds).count()));
}

// ---- the account ----

static Guarded<QSet<QString>>& owners() { return lasting<owners>(); }
void NetClient::noteOwner(const QString& account) {
    if (!account.isEmpty()) owners()->insert(account);
}

// Returns whether the text is an account's name. A text that is shorter than a phone number is one only if this account
// has logged in here, or has transfers.
static bool isAccount(const QString& text) {
    AccountLogin::AccountData login;
    return text.size() >= PhoneNumberSize || owners()->contains(text) || MailAccount::find(text).id != -1 ||
           AccountManager::instance()->getAccountInfo(text, login);
}

NetClient::NetClient(RequestLayer layer, LoginCache& logins, const QString& account)
    : m_layer(layer), m_logins(&logins) {
    m_ownAccount = isAccount(account) ? account : AccountManager::instance()->getCurrentAccount();
    if (!m_logins->find(m_ownAccount, m_accountData)) m_accountData.loginName = m_ownAccount;
    // Without a valid login, use the last login's routes: they stay valid.
    if (!refreshAccount()) m_accountData.routes = AccountManager::instance()->getRoutes(m_ownAccount);
}

bool NetClient::refreshAccount() {
    if (!m_logins) return false;
    AccountLogin::AccountData newest;
    const QString& account = m_accountData.userName.isEmpty() ? m_ownAccount : m_accountData.userName;
    if (!AccountManager::instance()->getAccountInfo(account, newest)) {
        m_accountData.needLogin = 1;  // the account has no valid login, for example after a logout
        return false;
    }
    newest.loginName = m_accountData.loginName;
    // If another client object has logged the account in again, a PDS client counts as logged in, too. A classic client
    // only takes over the new token. If it needed a login, it still has to call login(), because that also tells the
    // system service.
    if (newest.loginId == m_accountData.loginId || m_layer == RequestLayer::Classic)
        newest.needLogin = m_accountData.needLogin.loadAcquire();
    m_accountData = newest;
    // Client objects that are created later can begin with this data, even if the login has ended by then.
    if (newest.needLogin.loadAcquire() == 0) m_logins->store(newest);
    return true;
}

bool NetClient::isCurrentAccount() const {
    return AccountManager::instance()->checkAccountNotChanged(m_accountData.userName);
}

// Sets the number of tries for this thread's repeatable requests while the returned object lives. On a thread without a
// Patience, returns nothing and changes nothing.
static std::optional<Patience> withTries(int count) {
    if (!Patience::ofThread()) return std::nullopt;
    return std::optional<Patience>(
        std::in_place, [] { return false; }, Patience::Harmless, count);
}

static void learnMissingRoutes(AccountLogin::AccountData& record) {
    // Prevents a recursion: learnRoutes() may have to log in, which calls this function again.
    static thread_local bool isAsking = false;
    if (isAsking || !record.routes.isEmpty()) return;
    const QScopedValueRollback<bool> asking(isAsking, true);
    const auto patience = withTries(Patience::Tries);
    AccountInterface::learnRoutes(record);
}

// Logs the account in again with the remembered password, unless another client has done so already. On a thread with a
// Patience, the login gets up to three tries, because callers don't repeat it. After a clear refusal there are no more.
static bool logInAgain(const QString& loginName, const char* caller, AccountLogin::LoginResult& result,
                       AccountLogin::AccountData& record) {
    const Patience* const background = Patience::ofThread();
    const auto isOver = [background] { return !background || background->isOver(); };
    const auto isUseless = [background] { return background && background->breaksOff(false); };
    // loginAccount() also asks for the account's routes. This request gets only one try, because other threads may be
    // waiting for the same login.
    const auto alone = withTries(1);
    for (int number = 1; !AccountInterface::loginAccount(loginName, result, record, caller, false, isUseless);
         ++number) {
        if (!result.undecided || number == Patience::Tries || isOver()) return false;
        NetClient::pause(Patience::PauseMs);
        if (isOver()) return false;
    }
    return true;
}

qint64 NetClient::login() {
    if (m_accountData.needLogin.loadAcquire() == 0) {
        learnMissingRoutes(m_accountData);
        return net::Success;
    }
    if (!m_logins) return net::Failed;
    const QString loginName = m_accountData.loginName;
    AccountLogin::AccountData record;
    AccountLogin::LoginResult result;
    if (!logInAgain(loginName, layerName(m_layer), result, record)) {
        m_logins->remove(loginName);
        const qint64 code = result.getNumCode();
        if (result.needsPerson && AccountManager::instance()->takeExpiry(loginName))
            LoginCache::notifyExpired(m_accountData);
        return code != net::Success ? code : net::Failed;
    }
    // The login has already asked for the routes once. If no answer came, ask again only on a thread with a Patience:
    // on others a user may be waiting.
    if (Patience::ofThread()) learnMissingRoutes(record);
    m_accountData = record;
    m_accountData.loginName = loginName;
    m_accountData.loginTime = QDateTime::currentDateTime();
    m_accountData.needLogin = 0;
    m_logins->store(m_accountData);
    updateSyncDiskAccountData(m_accountData);
    return net::Success;
}

bool NetClient::haveToken() {
    if (refreshAccount() || login() == net::Success) return true;
    CLOUD_LOG(level::critical) << " Missing cloud login token information, userPhone = "
                               << AccountDesensitization(m_accountData.userName);
    return false;
}

void NetClient::checkError(qint64 code) {
    if (!m_logins || !net::isInvalidLoginCode(code)) return;
    if (m_logins->reject(m_accountData)) m_accountData.needLogin = 1;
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
    CHttpBase2 http(m_httpClientParam, Call::TimeoutMs);
    const qint64 result = http.checkNet(host, port, AccountNetConfig::instance()->values().checkConnectivity);
    errorText = http.GetNetWorkErr();
    return result;
}

// ---- sending a request ----

struct NetClient::Exchange {
    const Request& type;
    const Call& call;
    QByteArray body;
    int number;  // number of this try, from 1
    QString url{};
    quint16 port = 0;  // 0: use the port in the address
    Headers headers{};
    bool carriesLogin = false;
    bool mayHaveArrived = false;  // false: there was no connection, so the service can't have the request
    QString networkError{};
};

qint64 NetClient::checkLogin(const Request& type) {
    const bool wantsLogin = type.loginRule == Request::Login::LoggedIn;
    const bool isThere = refreshAccount() && (!wantsLogin || m_accountData.needLogin.loadAcquire() == 0);
    const qint64 code = isThere ? net::Success : login();
    if (code == net::Success || type.loginRule == Request::Login::Anyone) return net::Success;
    CLOUD_LOG(level::critical) << " Please call login successful after calling. | request = " << type.name;
    return result::isUnreachable(code) ? code : net::NoToken;
}

bool NetClient::maySendFile(const QString& url, const QString& taskId) const {
    if (m_accountData.needLogin.loadAcquire() != 0)
        return REFUSED(false) << " Please call login successful after calling.";
    if (!url.isEmpty() && !taskId.isEmpty()) return true;
    CLOUD_LOG(level::critical) << " Inputted parameter has error.,taskid = " << taskId;
    return false;
}

qint64 NetClient::send(const Request& type, const Call& call) {
    Reply reply;
    return send(type, call, reply);
}

qint64 NetClient::relay(const Request& type, net::PageRelay& page, QString& answer) {
    if (!page.isSound()) return net::Failed;
    Call call = page.call();
    if (type.headerSet == Request::HeaderSet::LoginOnly) removeHeader(call.headers, "Authorization");
    Reply reply;
    const qint64 code = send(type, call, reply);
    if (code == net::Success) answer = page.read(reply);
    return code;
}

qint64 NetClient::parserHttpHead(QString request, QString& method, QString& url, Headers& headers, QString& body) {
    net::PageRequest read{{}, {}, headers, {}};
    const qint64 code = net::readPageRequest(request, read);
    method = read.method;
    url = read.target;
    headers = read.headers;
    body = read.body;
    return code;
}

static bool isWorthAnotherTry(const Request& type, const Reply& reply) {
    if (reply.code == net::Success || net::isInvalidLoginCode(reply.code)) return false;
    if (type.isFinal ? type.isFinal(reply.code) : type.mayRepeat && result::isLasting(reply.code)) return false;
    return !reply.answered || type.retriesServiceCodes;
}

struct NewFolder {
    QByteArray id;
    qint64 end;  // the time from which it isn't new any more
};
static Guarded<QQueue<NewFolder>>& newFolders() { return lasting<newFolders>(); }

void NetClient::noteNewFolder(const QString& id) {
    constexpr int MsUntilKnown = 10'000;
    if (id.isEmpty()) return;
    const qint64 now = steadyMs();
    const auto folders = newFolders().hold();
    while (!folders->isEmpty() && folders->head().end <= now) folders->dequeue();
    folders->enqueue({id.toUtf8(), now + pauseTime(MsUntilKnown).count()});
}

static bool namesNewFolder(const QByteArray& body) {
    const auto folders = newFolders().hold();
    return std::any_of(folders->begin(), folders->end(), [&body, now = steadyMs()](const NewFolder& folder) {
        return folder.end > now && body.contains(folder.id);
    });
}

qint64 NetClient::send(const Request& type, const Call& call, Reply& reply) {
    const Patience* const patience = Patience::ofThread();
    const bool isPatient = patience && patience->tries() > 1 && type.mayRepeat;
    const int tries = isPatient ? std::max(type.attemptCount, patience->tries()) : type.attemptCount;
    const int pauseMs = isPatient ? std::max(type.pauseMs, Patience::PauseMs) : type.pauseMs;
    const auto isOver = [patience] { return patience && patience->isOver(); };
    bool wasSentAgain = false;
    qint64 refusal = net::Success;  // of an earlier try
    QByteArray body = call.body;
    for (int number = 1;;) {
        const bool isStopped = call.stopped && call.stopped();
        reply = Reply();
        if (isStopped) return reply.code = net::StopRequested;
        reply.code = checkLogin(type);
        if (reply.code != net::Success) return reply.code;

        Exchange exchange{type, call, call.write ? call.write() : body, number};
        if (!address(exchange)) {
            CLOUD_LOG(level::critical) << ", mapAddr is empty, request = " << type.name;
            return reply.code = net::Failed;
        }
        exchange.headers = headersOf(type, call);
        withholdLogin(exchange);
        const bool lostLogin = attempt(exchange, reply);
        // The service has refused the token, so it hasn't done anything yet. Send the request once more with a new
        // token.
        if (lostLogin && !wasSentAgain && (refreshAccount() || login() == net::Success)) {
            wasSentAgain = true;
            continue;
        }
        // The computer that has answered may not know a new folder yet: see noteNewFolder().
        const bool isMissing = reply.code == result::ParentMissing || reply.code == result::UnknownToClassic;
        if (isMissing && namesNewFolder(exchange.body)) {
            if (isOver()) return reply.code = net::StopRequested;
            pause(300);
            continue;
        }
        if (call.isOnce && exchange.mayHaveArrived) break;
        if (number >= tries || !isWorthAnotherTry(type, reply) || isOver()) break;
        if (!reply.answered || type.pausesAfterRefusal) pause(pauseMs);
        if (isOver()) break;
        if (result::isOfService(reply.code)) refusal = reply.code;
        if (reply.answered && !call.bodyAfterRefusal.isNull()) body = call.bodyAfterRefusal;
        ++number;
    }
    // The service may forget an upload that it refuses to complete. Then only the first refusal tells the reason.
    if (type.mustBeHeard && refusal != net::Success && result::isUnknown(reply.code)) reply.code = refusal;
    if (reply.refused && type.refusalResult != net::Success) reply.code = type.refusalResult;
    return reply.code;
}

// Returns the URL with its path and query spelled exactly as in `address`, unless that has spaces or characters beyond
// ASCII. Another spelling could break a signature, or mean something else to the service.
static QString withRestOf(const QString& address, const QUrl& url) {
    static const QRegularExpression restOfAddress("^[^:/?#]+://[^/?#]*([!-~]*)\\z");
    const auto match = restOfAddress.match(address);
    if (!match.hasMatch()) return QString::fromLatin1(url.toEncoded());
    return QString::fromLatin1(url.toEncoded(QUrl::RemovePath | QUrl::RemoveQuery | QUrl::RemoveFragment)) +
           match.captured(1);
}

bool NetClient::address(Exchange& exchange) const {
    const Call& call = exchange.call;
    if (call.target == Call::Target::Address) {
        // QUrl writes the part of the address that names the server. So the request really goes to the server that
        // withholdLogin() checks. A user name in the address would be sent as a login, so it is removed.
        QUrl url(call.address);
        url.setUserInfo({});
        exchange.url = m_logins ? QString::fromLatin1(url.toEncoded()) : withRestOf(call.address, url);
        return !url.host().isEmpty();
    }
    const net::Endpoint target = call.target == Call::Target::Base ? call.base : endpoint(exchange.type);
    exchange.url = target.base + exchange.type.path;
    exchange.port = target.port;
    return !target.base.isEmpty();
}

NetClient::Headers NetClient::headersOf(const Request& type, const Call& call) {
    Headers headers;
    if (type.headerSet == Request::HeaderSet::Standard) headers = standardHeaders(type);
    if (type.headerSet == Request::HeaderSet::LoginOnly) headers["Authorization"] = basicAuthorisation();
    for (const Headers& more : {type.ownHeaders, call.headers}) {
        for (auto it = more.begin(); it != more.end(); ++it) headers[it.key()] = it.value();
    }
    return headers;
}

bool NetClient::removeHeader(Headers& headers, const char* name) {
    bool wasThere = false;
    for (auto it = headers.begin(); it != headers.end();) {
        const bool isIt = it.key().compare(QLatin1String(name), Qt::CaseInsensitive) == 0;
        wasThere |= isIt;
        it = isIt ? headers.erase(it) : std::next(it);
    }
    return wasThere;
}

void NetClient::withhold(Headers& headers, const char* name, const QString& url) {
    if (!removeHeader(headers, name)) return;
    CLOUD_LOG(level::warning) << " an unknown host doesn't get the header " << name << ", url = " << urlForLog(url);
}

// Returns whether the body contains the token, escaped as in XML or JSON.
static bool holds(const QByteArray& body, const QString& token) {
    const QByteArray json = QJsonDocument(QJsonArray{token}).toJson(QJsonDocument::Compact);  // ["token"]
    return body.contains(XmlBody::escaped(token).toUtf8()) || body.contains(json.mid(1, json.size() - 2));
}

void NetClient::withholdLogin(Exchange& exchange) const {
    static const char* const credentials[] = {"Authorization", "x-yun-sbox-session-id", "x-app-sessionid"};
    // An account's login may only go to the service's own servers. A GuestClient's login comes from the caller together
    // with the address, so any https server may get it.
    const bool isTrusted =
        m_logins ? net::mayReceiveLogin(exchange.url, m_accountData.userName) : net::mayCarryLogin(exchange.url);
    for (const char* name : credentials)
        if (!isTrusted) withhold(exchange.headers, name, exchange.url);
    // If carriesLogin is true and the service refuses the token, the current login ends. So an older token in the body
    // doesn't count: if the service refuses that one, the current login may still be valid.
    const bool isInBody = exchange.type.tokenIsInBody && holds(exchange.body, m_accountData.token);
    exchange.carriesLogin = exchange.headers.contains("Authorization") || isInBody;
}

// An answer may repeat the token or a session id under any name. So the log is told these secrets and masks them
// everywhere.
static void keepOutOfTheLog(const NetClient::Headers& sent) {
    const QString authorisation = sent.value("Authorization").section(' ', -1);
    const QString login = QString::fromUtf8(QByteArray::fromBase64(authorisation.toLatin1()));
    for (const QString& secret :
         {authorisation, login.section(':', -1), sent.value("x-app-sessionid"), sent.value("x-yun-sbox-session-id")})
        holdSecret(SecretOf::Login, secret);
}

bool NetClient::attempt(Exchange& exchange, Reply& reply) {
    keepOutOfTheLog(exchange.headers);
    const Request& type = exchange.type;
    const Call& call = exchange.call;
    CHttpBase2 http(m_httpClientParam, call.timeoutMs);
    http.SetReqPort(exchange.port);
    if (call.isOnce) http.useNewConnections();
    const Patience* const patience = Patience::ofThread();
    const bool isHarmless = type.mayRepeat && !type.mustBeHeard;
    if (patience) http.endWhen([patience, isHarmless] { return patience->breaksOff(isHarmless); });
    reply.sent = true;
    const qint64 sentAt = QDateTime::currentMSecsSinceEpoch();
    reply.code = call.isGet ? http.get(exchange.url, exchange.headers, reply.head, reply.bytes)
                            : http.post(exchange.url, exchange.body, exchange.headers, reply.head, reply.bytes);
    exchange.mayHaveArrived = http.mayHaveArrived();
    // Learn the service's time from this answer. But a GuestClient or Call::at() may have asked another service, whose
    // clock differs.
    if (m_logins && call.target != Call::Target::Address)
        ServiceClock::instance().learn(http.answeredAt(), sentAt, QDateTime::currentMSecsSinceEpoch());
    reply.text = QString::fromUtf8(reply.bytes);
    reply.answered = reply.code == net::Success;
    if (!reply.answered) {
        exchange.networkError = http.GetNetWorkErr();
        logExchange(exchange, reply);
        return false;
    }

    reply.code = net::readEnvelope(type, reply);
    if (reply.code != net::Success && type.translateCode) reply.code = type.translateCode(reply, reply.code);
    reply.refused = reply.code != net::Success;
    if (reply.refused) rememberServiceReason(reply.code, reply.message);
    if (!reply.refused && call.read) reply.code = call.read(reply);
    if (type.envelopeKind == Request::Envelope::None) reply.refused = reply.code != net::Success;
    logExchange(exchange, reply);
    const bool lostLogin = reply.refused && exchange.carriesLogin && m_logins && net::isInvalidLoginCode(reply.code);
    if (lostLogin) checkError(reply.code);
    return lostLogin;
}

void NetClient::logExchange(const Exchange& exchange, const Reply& reply) const {
    const auto importance = reply.code == net::Success ? level::info : level::critical;
    if (!SpdlogBridge::getInstance().isWritten(importance)) return;
    const bool isSecret = exchange.type.hasSecretTexts;
    const auto shown = [&](const QString& body) {
        return isSecret ? QStringLiteral("(%1 characters)").arg(body.size()) : bodyForLog(body);
    };
    const char* const outcome = reply.code == net::Success ? " done"
                                : reply.answered           ? " Http response parsed failure."
                                                           : " request send failing";
    CLOUD_LOG(importance) << " " << exchange.type.name << outcome
                          << ", userPhone = " << AccountDesensitization(m_accountData.userName)
                          << "| result err = " << reply.code << "| string error: " << exchange.networkError
                          << "| postUrl = " << urlForLog(exchange.url)
                          << "| postBody = " << shown(QString::fromUtf8(exchange.body)) << "| postHead = "
                          << (isSecret ? QStringLiteral("(secret)") : headersForLog(exchange.headers))
                          << "| response body = " << shown(reply.text) << "| continue times = " << exchange.number;
}
