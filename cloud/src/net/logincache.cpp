#include "net/logincache.h"

#include "account/accountmanager.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "net/loginexpirednotice.h"

namespace {
constexpr int LoginExpiredReason = -11;

struct Refusal {
    QString token;
    quint64 number = 0;
};
// One for both layers: they use the same tokens, and the host hears of each once.
struct Refusals {
    QMutex mutex;
    QMap<QString, Refusal> latest;  // by account
    quint64 count = 0;

    bool include(const LoginCache::Record& record) {
        QMutexLocker lock(&mutex);
        return latest.value(record.userName).token == record.token;
    }
};
// Never destroyed: requests may end after the library's statics.
Refusals& allRefusals() {
    static auto* refusals = new Refusals;
    return *refusals;
}
}  // namespace

bool LoginCache::find(const QString& loginName, Record& record) const {
    QMutexLocker lock(&mutex);
    const auto login = logins.constFind(loginName);
    if (login == logins.constEnd()) return false;
    record = *login;
    return true;
}

void LoginCache::store(const Record& record) {
    QMutexLocker lock(&mutex);
    logins[record.loginName] = record;
    Refusals& refusals = allRefusals();
    QMutexLocker refusalsLock(&refusals.mutex);
    // A service may give the same token again.
    if (refusals.latest.value(record.userName).token == record.token) refusals.latest.remove(record.userName);
}

void LoginCache::adopt(const Record& record) {
    QMutexLocker lock(&mutex);
    if (!allRefusals().include(record)) logins[record.loginName] = record;
}

void LoginCache::remove(const QString& loginName) {
    QMutexLocker lock(&mutex);
    logins.remove(loginName);
}

quint64 LoginCache::refusals() {
    QMutexLocker lock(&allRefusals().mutex);
    return allRefusals().count;
}

LoginCache::Decision LoginCache::decide(const Record& used, quint64 knownRefusals) {
    // Before the refusal gets its number: whoever takes the token from the account library later on has seen
    // that number, or finds no token.
    AccountManager::instance()->endLogin(used.userName, used.token);
    Record newer;
    if (AccountManager::instance()->getAccountInfo(used.userName, newer)) return Decision::OutdatedToken;

    QMutexLocker lock(&mutex);
    const auto login = logins.constFind(used.loginName);
    const bool isLoggedIn = login != logins.constEnd() && login->needLogin.loadAcquire() == 0;
    if (isLoggedIn && login->token != used.token) return Decision::OutdatedToken;

    Refusals& refusals = allRefusals();
    QMutexLocker refusalsLock(&refusals.mutex);
    Refusal& last = refusals.latest[used.userName];
    const bool isRepeated = last.number > 0 && last.token == used.token;
    if (isRepeated && last.number > knownRefusals) return Decision::SameRefusal;
    last = {used.token, ++refusals.count};
    Record& marked = logins[used.loginName];
    marked = used;
    marked.needLogin = 1;
    return isRepeated ? Decision::Expired : Decision::MarkedInvalid;
}

LoginCache::Decision LoginCache::reject(const Record& used, quint64 knownRefusals) {
    const Decision decision = decide(used, knownRefusals);
    if (decision == Decision::Expired) notifyExpired(used);
    if (decision != Decision::MarkedInvalid) return decision;
    CLOUD_LOG(level::critical) << " token is invalid, the login has ended, account = "
                               << AccountDesensitization(used.userName);
    ExecNotify(NotifyGeneral, EventTokenInvalid, nullptr);
    return decision;
}

void LoginCache::notifyExpired(const Record& used) {
    ExecNotify(NotifyGeneral, EventTokenInvalid, nullptr);
    CLOUD_LOG(level::critical) << " token is invalid, login state is false, account = "
                               << AccountDesensitization(used.userName);
    LoginExpiredNotice notice;
    notice.reason = LoginExpiredReason;
    notice.loginNumber = used.noticeId;
    ExecNotify(NotifyLogin, EventLoginExpired, &notice);
}
