#include "account/accountmanager.h"

#include <QReadLocker>
#include <QWriteLocker>
#include <atomic>
#include <utility>

#include "account/mailaccount.h"
#include "base/text/redact.h"

template class Singleton<AccountManager>;

using AccountLogin::AccountData;

const AccountManager::Known& AccountManager::currentEntry() const {
    static const Known nobody;
    const auto known = m_accounts.constFind(m_currentAccount);
    return known == m_accounts.constEnd() ? nobody : *known;
}

QString AccountManager::nameOf(const QString& account) const {
    if (account.isEmpty() || m_accounts.contains(account)) return account;
    for (auto known = m_accounts.begin(); known != m_accounts.end(); ++known) {
        if (known->record.loginName == account) return known.key();
    }
    return account;
}

quint64 AccountManager::newLoginId() {
    // static, so that ids don't repeat after destroy(). Otherwise a client with an old record could end a new login.
    static std::atomic<quint64> latest{0};
    return ++latest;
}

// ---- accounts ----

QString AccountManager::getCurrentAccount() const {
    QReadLocker locker(&m_lock);
    return m_currentAccount;
}

void AccountManager::setCurrentAccount(const QString& account) {
    QWriteLocker locker(&m_lock);
    m_currentAccount = nameOf(account);
    m_signIn = ++m_latestAction;
    m_accounts.remove(QString());
}

bool AccountManager::checkAccountNotChanged(const QString& account) const {
    QReadLocker locker(&m_lock);
    return nameOf(account) == m_currentAccount;
}

bool AccountManager::getAccountInfo(const QString& account, AccountData& record) const {
    QReadLocker locker(&m_lock);
    const auto known = m_accounts.constFind(nameOf(account));
    if (known == m_accounts.constEnd() || known->record.token.isEmpty()) return false;
    record = known->record;
    return true;
}

void AccountManager::keepWhatIsMissing(const AccountData& before, AccountData& record) {
    if (record.routes.isEmpty()) record.routes = before.routes;
    if (record.userDomainId.isEmpty()) record.userDomainId = before.userDomainId;
    if (!record.safeBoxSessionId.isEmpty()) return;
    record.safeBoxSessionId = before.safeBoxSessionId;
    record.safeBoxSessionTime = before.safeBoxSessionTime;
    record.safeBoxSessionNumber = before.safeBoxSessionNumber;
}

static void keepOutOfTheLog(const AccountData& record) {
    for (const QString& secret : {record.password, record.token, record.safeBoxSessionId})
        holdSecret(SecretOf::Login, secret);
}

void AccountManager::storeAccount(const AccountData& record) {
    if (record.userName.isEmpty()) return;
    keepOutOfTheLog(record);
    QWriteLocker locker(&m_lock);
    Known& known = m_accounts[record.userName];
    const AccountData before = known.record;
    known.record = record;
    known.record.loginId = newLoginId();
    known.isExpiryUntold = known.isLoggingOut = false;
    keepWhatIsMissing(before, known.record);
}

quint64 AccountManager::beginAction() {
    QWriteLocker locker(&m_lock);
    return ++m_latestAction;
}

bool AccountManager::isOutdated(const AccountData& login, LoginKind kind, quint64 action) const {
    if (kind == LoginKind::SignIn && m_signIn > action) return true;
    return m_logouts.value(login.userName) > action || m_logouts.value(login.loginName) > action ||
           m_logouts.value(QString()) > action;
}

bool AccountManager::storeLogin(Known& login, LoginKind kind, quint64 action) {
    const QString name = login.record.userName;
    keepOutOfTheLog(login.record);
    QWriteLocker locker(&m_lock);
    if (isOutdated(login.record, kind, action)) return false;
    const auto before = m_accounts.constFind(name);
    const bool isKnown = before != m_accounts.constEnd();
    if (kind == LoginKind::Repeated) {
        if (!isKnown || before->password != login.password) return false;
        login.userId = before->userId;                      // the host may have set another one
        login.record.loginName = before->record.loginName;  // what the user typed, not the name used this time
    }
    if (isKnown) {
        keepWhatIsMissing(before->record, login.record);
        login.personal = before->personal;
        login.family = before->family;
        login.mount = before->mount;
    }
    login.record.loginId = newLoginId();
    m_accounts[name] = login;
    const bool becomesCurrent =
        kind == LoginKind::SignIn || (kind == LoginKind::WithPassword && m_currentAccount.isEmpty());
    if (becomesCurrent) {
        m_currentAccount = name;
        m_signIn = action;
        m_accounts.remove(QString());
    }
    return true;
}

QString AccountManager::passwordOf(const QString& account) const {
    QReadLocker locker(&m_lock);
    const auto known = m_accounts.constFind(nameOf(account));
    return known == m_accounts.constEnd() ? QString() : known->password;
}

void AccountManager::forgetPassword(const QString& account, const QString& refused) {
    QWriteLocker locker(&m_lock);
    const auto known = m_accounts.find(nameOf(account));
    if (known != m_accounts.end() && known->password == refused) known->password.clear();
}

void AccountManager::endLogin(AccountData& record) {
    record.token.clear();
    record.needLogin = 1;
}

void AccountManager::deleteLoginAccount(const QString& account, bool forget) {
    QWriteLocker locker(&m_lock);
    const QString name = nameOf(account);
    if (forget) {
        m_logouts[name] = ++m_latestAction;
        m_accounts.remove(name);
        if (m_currentAccount == name) m_currentAccount.clear();
        return;
    }
    const auto known = m_accounts.find(name);
    if (known != m_accounts.end()) endLogin(known->record);
}

bool AccountManager::endLogin(const QString& account, quint64 loginId) {
    QWriteLocker locker(&m_lock);
    const auto known = m_accounts.find(nameOf(account));
    const bool isInPlace =
        known != m_accounts.end() && known->record.loginId == loginId && !known->record.token.isEmpty();
    if (isInPlace) {
        endLogin(known->record);
        known->isExpiryUntold = true;
    }
    return isInPlace && !known->isLoggingOut;
}

bool AccountManager::takeExpiry(const QString& account) {
    QWriteLocker locker(&m_lock);
    const auto known = m_accounts.find(nameOf(account));
    return known != m_accounts.end() && known.key() == m_currentAccount && !known->isLoggingOut &&
           std::exchange(known->isExpiryUntold, false);
}

void AccountManager::beginLogout(const QString& account) {
    QWriteLocker locker(&m_lock);
    const QString name = nameOf(account);
    m_logouts[name] = ++m_latestAction;
    const auto known = m_accounts.find(name);
    if (known == m_accounts.end()) return;
    known->password.clear();
    known->isLoggingOut = true;
}

void AccountManager::endLogout(const QString& account, quint64 loginId, bool isDone) {
    QWriteLocker locker(&m_lock);
    const auto known = m_accounts.find(nameOf(account));
    if (known == m_accounts.end() || known->record.loginId != loginId) return;
    known->isLoggingOut = false;
    if (!isDone) return;
    known->isExpiryUntold = false;
    known->record.safeBoxSessionId.clear();
    endLogin(known->record);
}

bool AccountManager::updateSafeBoxSession(const QString& account, const QString& sessionId, const QString& time,
                                          qint64 number) {
    holdSecret(SecretOf::Login, sessionId);
    QWriteLocker locker(&m_lock);
    const auto known = m_accounts.find(nameOf(account));
    if (known == m_accounts.end()) return false;
    const bool hasLogin = !known->record.token.isEmpty() || !known->password.isEmpty();
    if (!hasLogin && !sessionId.isEmpty()) return false;
    known->record.safeBoxSessionId = sessionId;
    known->record.safeBoxSessionTime = time;
    known->record.safeBoxSessionNumber = number;
    return true;
}

QString AccountManager::safeBoxSession(const QString& account, const QString& kept) const {
    QReadLocker locker(&m_lock);
    const QString name = nameOf(account);
    const QString session = m_accounts.value(name).record.safeBoxSessionId;
    return session.isEmpty() && !m_logouts.contains(name) ? kept : session;
}

// ---- facts of the current account ----

// Ignores the id of a former user, which a page may send late. With that id, the current user would get the former
// one's transfers.
void AccountManager::setCurrentUserID(int id) {
    if (MailAccount::hasLeft(id)) return;
    setCurrent(&Known::userId, id);
}
// If a known account has no id, for example because the host has logged it in by itself, it must not get the current
// user's id: the transfers of the two would be mixed.
int AccountManager::userIdOf(const QString& account) const {
    QReadLocker locker(&m_lock);
    const QString name = nameOf(account);
    const auto known = m_accounts.constFind(name);
    const bool isKnown = known != m_accounts.constEnd();
    if (isKnown && known->userId != -1) return known->userId;
    const int current = isKnown ? -1 : currentEntry().userId;
    locker.unlock();
    const int id = isKnown ? MailAccount::idOf(name) : MailAccount::find(name).id;
    return id != -1 ? id : current;
}

bool AccountManager::getModuleHostFromUserDomain(const QString& module, RouterAddr& route) const {
    for (const RouterAddr& candidate : getCurrentUserRouterAddr()) {
        if (candidate.modName.compare(module, Qt::CaseInsensitive) != 0) continue;
        route = candidate;
        return true;
    }
    return false;
}

void AccountManager::setRoutes(const QString& account, const QVector<RouterAddr>& routes) {
    QWriteLocker locker(&m_lock);
    const auto known = m_accounts.find(nameOf(account));
    if (known != m_accounts.end()) known->record.routes = routes;
}

QVector<RouterAddr> AccountManager::getRoutes(const QString& account) const {
    QReadLocker locker(&m_lock);
    const auto known = m_accounts.constFind(nameOf(account));
    return known == m_accounts.constEnd() ? QVector<RouterAddr>() : known->record.routes;
}

void AccountManager::getMountHashAlgorithm(const QString& account, QString& userId, QString& name) const {
    QReadLocker locker(&m_lock);
    const auto known = m_accounts.constFind(nameOf(account));
    if (known == m_accounts.constEnd()) return;
    userId = known->record.userDomainId;
    if (!known->record.mountHashAlgorithm.isEmpty()) name = known->record.mountHashAlgorithm;
}
