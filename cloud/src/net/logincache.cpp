#include "net/logincache.h"

#include "account/accountmanager.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "net/loginexpirednotice.h"

namespace {
constexpr int TokenInvalidEvent = 194;
constexpr int LoginExpiredEvent = 63;
constexpr int LoginExpiredReason = -11;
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
    // A service may give the same token again.
    if (rejections.value(record.loginName).token == record.token) rejections.remove(record.loginName);
}

void LoginCache::adopt(const Record& record) {
    QMutexLocker lock(&mutex);
    if (rejections.value(record.loginName).token != record.token) logins[record.loginName] = record;
}

void LoginCache::remove(const QString& loginName) {
    QMutexLocker lock(&mutex);
    logins.remove(loginName);
}

QString LoginCache::refusedToken(const QString& loginName) const {
    QMutexLocker lock(&mutex);
    return rejections.value(loginName).token;
}

quint64 LoginCache::marks() const {
    QMutexLocker lock(&mutex);
    return markCount;
}

LoginCache::Decision LoginCache::decide(const Record& used, quint64 marksAtSending) {
    // Before the rejection gets its number: whoever takes the token from the account library later on has
    // seen that number, or finds no token.
    AccountManager::instance()->endLogin(used.userName, used.token);
    Record newer;
    if (AccountManager::instance()->getAccountInfo(used.userName, newer)) return Decision::OutdatedToken;

    QMutexLocker lock(&mutex);
    const auto login = logins.constFind(used.loginName);
    const bool isKnown = login != logins.constEnd() && login->needLogin.loadAcquire() == 0;
    if (isKnown && login->token != used.token) return Decision::OutdatedToken;

    Rejection& last = rejections[used.loginName];
    const bool isRepeated = last.number > 0 && last.token == used.token;
    if (isRepeated && last.number > marksAtSending) return Decision::SameRejection;
    last = {used.token, ++markCount};
    if (isRepeated) return Decision::Expired;
    Record& marked = logins[used.loginName];
    marked = used;
    marked.needLogin = 1;
    return Decision::MarkedInvalid;
}

LoginCache::Decision LoginCache::reject(const Record& used, quint64 marksAtSending) {
    const Decision decision = decide(used, marksAtSending);
    if (decision == Decision::Expired) notifyExpired(used);
    if (decision != Decision::MarkedInvalid) return decision;
    CLOUD_LOG(level::critical) << " token is invalid, the login has ended, account = "
                               << AccountDesensitization(used.userName);
    ExecNotify(NotifyGeneral, TokenInvalidEvent, nullptr);
    return decision;
}

void LoginCache::notifyExpired(const Record& used) {
    ExecNotify(NotifyGeneral, TokenInvalidEvent, nullptr);
    CLOUD_LOG(level::critical) << " token is invalid, login state is false, account = "
                               << AccountDesensitization(used.userName);
    LoginExpiredNotice notice;
    notice.reason = LoginExpiredReason;
    notice.loginNumber = used.noticeId;
    ExecNotify(NotifyLogin, LoginExpiredEvent, &notice);
}
