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
    const auto entry = entries.constFind(loginName);
    if (entry == entries.constEnd()) return false;
    record = entry->record;
    return true;
}

void LoginCache::store(const Record& record) {
    QMutexLocker lock(&mutex);
    entries[record.loginName] = Entry{record, 0};
}

void LoginCache::remove(const QString& loginName) {
    QMutexLocker lock(&mutex);
    entries.remove(loginName);
}

quint64 LoginCache::marks() const {
    QMutexLocker lock(&mutex);
    return markCount;
}

LoginCache::Decision LoginCache::decide(const Record& used, quint64 marksAtSending) {
    // The other request layer, or the host, may have logged in since.
    Record stored;
    const bool isStored = AccountManager::instance()->getAccountInfo(used.userName, stored);
    if (isStored && !stored.token.isEmpty() && stored.token != used.token) return Decision::OutdatedToken;

    QMutexLocker lock(&mutex);
    Entry& entry = entries[used.loginName];
    const bool known = !entry.record.loginName.isEmpty();
    const bool valid = known && entry.record.needLogin.loadAcquire() == 0;
    if (valid && !entry.record.token.isEmpty() && entry.record.token != used.token) return Decision::OutdatedToken;
    if (entry.markNumber > marksAtSending) return Decision::SameRejection;
    if (entry.markNumber > 0) return Decision::Expired;
    entry.record = used;
    entry.record.needLogin = 1;
    entry.markNumber = ++markCount;
    return Decision::MarkedInvalid;
}

LoginCache::Decision LoginCache::reject(const Record& used, quint64 marksAtSending) {
    const Decision decision = decide(used, marksAtSending);
    if (decision == Decision::OutdatedToken || decision == Decision::SameRejection) return decision;
    if (decision == Decision::Expired) {
        notifyExpired(used);
        return decision;
    }
    const QString account = AccountDesensitization(used.userName);
    ExecNotify(NotifyGeneral, TokenInvalidEvent, nullptr);
    CLOUD_LOG(level::critical) << " token is invalid, deleteLoginAccount, account = " << account;
    AccountManager::instance()->deleteLoginAccount(used.userName, false);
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
