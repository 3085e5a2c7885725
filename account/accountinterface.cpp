#include "account/accountinterface.h"
#include "base/records/namedmembers.h"

#include <QHostAddress>
#include <QJsonDocument>
#include <QJsonObject>
#include <QMutex>
#include <QScopeGuard>
#include <QUrl>
#include <functional>
#include <future>
#include <thread>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "account/mailaccount.h"
#include "account/routesource.h"
#include "base/http/chttpbase2.h"
#include "base/http/transportresult.h"
#include "base/log.h"
#include "base/text/redact.h"

using AccountLogin::AccountData;
using AccountLogin::LoginResult;

namespace {

constexpr int ClientSetting = 6;
constexpr int TimeoutMs = 30000;
const QString SuccessCode = QStringLiteral("0000");

// Returns whether a password may be sent to this address. It must be encrypted on the way, or stay on this machine.
bool mayReceivePassword(const QUrl& url) {
    return url.scheme() == "https" || url.host() == "localhost" || QHostAddress(url.host()).isLoopback();
}

// Sends a login request. Returns the data of the answer. After a failure, the data is empty, and `result` has the
// reason.
QJsonObject askService(const QString& loginName, const QString& password, const AccountInterface::Test& isUseless,
                       LoginResult& result) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const auto fail = [&](qint64 code, const QString& message) {
        result.setNumCode(code);
        result.message = message;
        return QJsonObject();
    };
    const QUrl url(config.loginUrl + "/user/login");
    if (config.loginUrl.isEmpty()) return fail(AccountLogin::LoginFailed, "no login address is configured");
    if (!mayReceivePassword(url)) return fail(AccountLogin::LoginFailed, "the login address isn't https");

    CHttpBase2 http(ClientSetting, TimeoutMs);
    http.endWhen(isUseless);
    if (url.port() == -1) http.SetReqPort(config.accountPort);
    const QJsonObject request{{"account", loginName},
                              {"password", password},
                              {"deviceId", config.deviceId},
                              {"clientVersion", config.clientVersion},
                              {"deviceInfo", config.deviceInfo}};
    QString head, answer;
    const int sent = http.post(url.toString(), QJsonDocument(request).toJson(QJsonDocument::Compact),
                               {{"Content-Type", "application/json;charset=utf-8"}}, head, answer);
    result.unreachable = result.undecided = sent != 0;
    if (result.unreachable) return fail(sent, http.GetNetWorkErr());

    const QJsonObject envelope = QJsonDocument::fromJson(answer.toUtf8()).object();
    const QString code = envelope["code"].toString();
    const QJsonObject data = envelope["data"].toObject();
    if (code == SuccessCode && !data["token"].toString().isEmpty() && !data["account"].toString().isEmpty()) {
        result.setNumCode(AccountLogin::LoginSucceeded);
        return data;
    }
    const qint64 number = code.toLongLong();
    // The login counts as refused only if the answer has an error code of the service. An answer without one may come
    // from a gateway, or be incomplete.
    const bool isFault = number == AccountLogin::ServiceFault || head.section(' ', 1, 1).startsWith('5');
    const bool isRefused = !code.isEmpty() && code != SuccessCode && !isFault;
    result.undecided = !isRefused;
    if (number != 0) return fail(number, envelope["message"].toString());
    return fail(AccountLogin::LoginFailed, "unreadable answer: " + head.section("\r\n", 0, 0));
}

AccountData readRecord(const QJsonObject& data, const QString& loginName, const QString& password) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    AccountData record;
    record.userName = data["account"].toString();
    record.loginName = loginName;
    if (config.environment != 0) record.password = password;
    record.token = data["token"].toString();
    record.deviceId = config.deviceId;
    record.needLogin = 0;
    READ_MEMBERS(data, record, cutoverStatus, belongsPlatform, userAssetFlag, userDomainId, provinceCode, areaCode,
                 accountType, mountHashAlgorithm);
    record.loginTime = QDateTime::currentDateTime();
    return record;
}

}  // namespace

struct AccountInterface::Outcome {
    LoginResult result;
    AccountData record;

    bool succeeded() const { return result.getNumCode() == AccountLogin::LoginSucceeded; }
    static Outcome success(const AccountData& record) {
        Outcome outcome;
        outcome.result.setNumCode(AccountLogin::LoginSucceeded);
        outcome.record = record;
        return outcome;
    }
    static Outcome failure(qint64 code, const QString& message) {
        Outcome outcome;
        outcome.result.setNumCode(code);
        outcome.result.message = message;
        outcome.result.needsPerson = code == AccountLogin::PasswordNeeded;
        return outcome;
    }
};

// Threads that repeat the login of the same account share one request and its result.
class AccountInterface::SharedLogins {
public:
    Outcome run(const QString& account, const std::function<Outcome()>& login, const Test& isUseless) {
        std::promise<Outcome> promise;
        UnderWay underWay;
        {
            QMutexLocker lock(&m_mutex);
            underWay = m_logins.value(account);
            if (!underWay.outcome.valid())
                m_logins[account] = {promise.get_future().share(), std::this_thread::get_id()};
        }
        if (underWay.outcome.valid()) {
            // A login also asks for the account's routes. If the service refuses the new token then, this thread tries
            // to log in again and comes here. It must not wait for itself.
            if (underWay.thread == std::this_thread::get_id())
                return Outcome::failure(AccountLogin::LoginFailed, "the account is being logged in");
            while (isUseless && underWay.outcome.wait_for(std::chrono::seconds(1)) != std::future_status::ready)
                if (isUseless()) return Outcome::failure(transport::Ended, "nobody waits for it any more");
            return underWay.outcome.get();
        }
        const Outcome outcome = [&] {
            // Remove the entry before the waiting threads get the result. Otherwise one that asks for a new login
            // at once would get this result again.
            const auto finished = qScopeGuard([&] {
                QMutexLocker lock(&m_mutex);
                m_logins.remove(account);
            });
            return login();
        }();
        promise.set_value(outcome);
        return outcome;
    }

private:
    struct UnderWay {
        std::shared_future<Outcome> outcome;
        std::thread::id thread;
    };
    QMutex m_mutex;
    QMap<QString, UnderWay> m_logins;
};

void AccountInterface::learnRoutes(AccountData& record) {
    QVector<RouterAddr> routes;
    if (!askRoutes(record.userName, routes)) return;
    AccountManager::instance()->setRoutes(record.userName, routes);
    record.routes = routes;
}

AccountInterface::Outcome AccountInterface::logIn(const QString& loginName, const QString& password, LoginKind kind,
                                                  const Test& isUseless) {
    if (password.isEmpty()) return Outcome::failure(AccountLogin::PasswordNeeded, "a password is needed");
    holdSecret(SecretOf::Login, password);
    AccountManager* const manager = AccountManager::instance();
    const quint64 action = manager->beginAction();
    Outcome outcome;
    const QJsonObject data = askService(loginName, password, isUseless, outcome.result);
    if (!outcome.succeeded()) {
        const qint64 code = outcome.result.getNumCode();
        const bool refused = code == AccountLogin::WrongPassword || code == AccountLogin::AccountLocked;
        if (refused) manager->forgetPassword(loginName, password);
        outcome.result.needsPerson = !outcome.result.undecided;
        return outcome;
    }
    AccountManager::Known known;
    known.record = readRecord(data, loginName, password);
    known.password = password;
    // Some accounts get no user id from the service, or one that is too large for an int.
    known.userId = MailAccount::idOf(known.record.userName, data["userId"].toInt(-1));
    known.record.noticeId = known.userId;
    READ_MEMBERS(data, known, vipLevel, uploadSizeLimitMib);
    if (!manager->storeLogin(known, kind, action)) {
        // A newer login or logout has begun meanwhile. If the newer login was for the same account, for example because
        // the user has clicked twice, this one succeeds, too.
        const QString& account = known.record.userName;
        AccountData stored;
        if (kind == LoginKind::SignIn && manager->checkAccountNotChanged(account) &&
            manager->getAccountInfo(account, stored))
            return Outcome::success(stored);
        return Outcome::failure(AccountLogin::PasswordNeeded, "somebody has logged in or out meanwhile");
    }
    MailAccount::remember(known.userId, known.record.userName);
    learnRoutes(known.record);
    return Outcome::success(known.record);
}

AccountInterface::Outcome AccountInterface::logInAgain(const QString& loginName, const QString& refusedToken,
                                                       const Test& isUseless) {
    AccountManager* const manager = AccountManager::instance();
    AccountData stored;
    const auto isLoggedIn = [&] { return manager->getAccountInfo(loginName, stored) && stored.token != refusedToken; };
    if (isLoggedIn()) {
        if (stored.routes.isEmpty()) learnRoutes(stored);
        return Outcome::success(stored);
    }
    const Outcome outcome = logIn(loginName, manager->passwordOf(loginName), LoginKind::Repeated, isUseless);
    // If this login has failed, the user may have logged in meanwhile. Then their login is used.
    return !outcome.succeeded() && isLoggedIn() ? Outcome::success(stored) : outcome;
}

bool AccountInterface::loginAccount(const QString& loginName, LoginResult& result, AccountData& record,
                                    const QString& caller, bool signsIn, const Test& isUseless) {
    static SharedLogins repeatedLogins;
    const bool isRepeated = record.password.isEmpty() && !signsIn;
    const LoginKind kind = signsIn ? LoginKind::SignIn : LoginKind::WithPassword;
    const auto again = [&] { return logInAgain(loginName, record.token, isUseless); };
    const Outcome outcome = isRepeated ? repeatedLogins.run(loginName, again, isUseless)
                                       : logIn(loginName, record.password, kind, isUseless);
    result = outcome.result;
    if (outcome.succeeded()) {
        record = outcome.record;
        return true;
    }
    CLOUD_LOG(level::error) << " login failed, account = " << AccountDesensitization(loginName)
                            << ", caller = " << caller << ", err = " << result.getNumCode() << ", "
                            << bodyForLog(result.message);
    return false;
}

QString AccountCommon::getVersion() { return AccountNetConfig::instance()->values().clientVersion; }
