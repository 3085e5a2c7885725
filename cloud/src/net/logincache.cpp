#include "net/logincache.h"

#include "account/accountmanager.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "net/loginexpirednotice.h"

namespace {
constexpr int LoginExpiredReason = -11;

struct Refusal {
    quint64 number = 0;
    bool stands = false;  // until a service gives the same token again
};
// One for both layers: they use the same tokens, and the host hears of each once. None is forgotten, for a
// request may answer long after the next login has been refused, too.
struct Refusals {
    QMutex mutex;
    QMap<QPair<QString, QString>, Refusal> latest;  // by account and token
    quint64 count = 0;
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

bool LoginCache::store(const Record& record) {
    QMutexLocker lock(&mutex);
    Refusals& refusals = allRefusals();
    QMutexLocker refusalsLock(&refusals.mutex);
    Record inPlace;
    AccountManager::instance()->getAccountInfo(record.userName, inPlace);
    if (inPlace.token != record.token) return false;
    const auto earlier = refusals.latest.find({record.userName, record.token});
    if (earlier != refusals.latest.end()) earlier->stands = false;
    logins[record.loginName] = record;
    return true;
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
    QMutexLocker lock(&mutex);
    Refusals& refusals = allRefusals();
    QMutexLocker refusalsLock(&refusals.mutex);
    Refusal& latest = refusals.latest[{used.userName, used.token}];
    const bool isNews = latest.number <= knownRefusals;
    // Before the refusal gets its number: whoever takes the token from the account library later on has seen
    // that number, or finds no token.
    if (isNews) AccountManager::instance()->endLogin(used.userName, used.token);
    Record newer;
    if (AccountManager::instance()->getAccountInfo(used.userName, newer)) return Decision::OutdatedToken;
    if (!isNews) return Decision::SameRefusal;

    const bool isRepeated = latest.stands;
    latest = {++refusals.count, true};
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
