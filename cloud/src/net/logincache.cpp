#include "net/logincache.h"

#include "account/accountmanager.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "net/loginexpirednotice.h"

constexpr int LoginExpiredReason = -11;

bool LoginCache::find(const QString& loginName, Record& record) const {
    QMutexLocker lock(&m_mutex);
    const auto login = m_logins.constFind(loginName);
    if (login == m_logins.constEnd()) return false;
    record = *login;
    return true;
}

void LoginCache::store(const Record& record) {
    QMutexLocker lock(&m_mutex);
    Record& kept = m_logins[record.loginName];
    if (kept.loginId < record.loginId) kept = record;
}

void LoginCache::remove(const QString& loginName) {
    QMutexLocker lock(&m_mutex);
    m_logins.remove(loginName);
}

bool LoginCache::reject(const Record& used) {
    AccountManager* const accounts = AccountManager::instance();
    bool isFirst = false;
    {
        QMutexLocker lock(&m_mutex);
        isFirst = accounts->endLogin(used.userName, used.loginId);
        Record newer;
        if (accounts->getAccountInfo(used.userName, newer)) return false;
        Record& marked = m_logins[used.loginName];
        marked = used;
        marked.needLogin = 1;
    }
    if (!isFirst) return true;
    CLOUD_LOG(level::critical) << " token is invalid, the login has ended, account = "
                               << AccountDesensitization(used.userName);
    // The event doesn't name the account, so the host would take it for the current one.
    if (accounts->checkAccountNotChanged(used.userName)) ExecNotify(NotifyGeneral, EventTokenInvalid, nullptr);
    return true;
}

void LoginCache::notifyExpired(const Record& used) {
    CLOUD_LOG(level::critical) << " token is invalid, login state is false, account = "
                               << AccountDesensitization(used.userName);
    LoginExpiredNotice notice;
    notice.reason = LoginExpiredReason;
    notice.loginNumber = used.noticeId;
    ExecNotify(NotifyLogin, EventLoginExpired, &notice);
}
