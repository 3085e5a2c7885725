/*
 * Keeps accounts by name, and two tables that refer to them by that name: logins by token and safe
 * box sessions by session id. One mutex guards all three. It isn't recursive, so no function may
 * call another one that locks while it holds it. Logins and sessions carry an end time that is
 * compared when they are used; expired entries stay in their table until they are ended or
 * cleared.
 */
#include "service/accounts.h"

#include "service/secrets.h"

namespace cloudservice {

void Accounts::add(const QString& name, const QString& password, const AccountDetails& details) {
    std::lock_guard lock(m_mutex);
    // An account that is added again, for example with another password, keeps its user id.
    const int userId = m_accounts.contains(name) ? m_accounts[name].userId : 1001 + m_accounts.size();
    Account account{name, password, userId, details};
    // Derived from the user id, for example 700001001 for 1001, so it stays the same when the
    // account is added again.
    if (account.details.userDomainId.isEmpty())
        account.details.userDomainId = QString::number(700000000 + account.userId);
    m_accounts[name] = account;
}

void Accounts::change(const QString& name, const std::function<void(AccountDetails&)>& change) {
    std::lock_guard lock(m_mutex);
    const auto account = m_accounts.find(name);
    // The callback runs under the lock, so it must not call this object's functions. An unknown
    // name is ignored.
    if (account != m_accounts.end()) change(account->details);
}

std::optional<Account> Accounts::find(const QString& name) const {
    std::lock_guard lock(m_mutex);
    const auto account = m_accounts.constFind(name);
    return account == m_accounts.constEnd() ? std::nullopt : std::optional(*account);
}

std::optional<Account> Accounts::findTyped(QString typed) const {
    typed.remove(' ');
    // Blanks are gone by now, so "+86 12 34" becomes "1234".
    if (typed.startsWith("+86")) typed.remove(0, 3);
    return find(typed);
}

QStringList Accounts::names() const {
    std::lock_guard lock(m_mutex);
    return m_accounts.keys();
}

QString Accounts::newToken(const QString& name) {
    const QString token = m_secrets.make();
    std::lock_guard lock(m_mutex);
    m_logins[token] = {name, QDateTime::currentDateTimeUtc().addSecs(TokenSeconds)};
    return token;
}

void Accounts::endTokens(const QString& name) {
    std::lock_guard lock(m_mutex);
    for (auto login = m_logins.begin(); login != m_logins.end();)
        login = name.isEmpty() || login->account == name ? m_logins.erase(login) : std::next(login);
}

bool Accounts::endToken(const QString& name, const QString& token) {
    std::lock_guard lock(m_mutex);
    const auto login = m_logins.constFind(token);
    // A token of another account stays valid.
    if (login == m_logins.constEnd() || login->account != name) return false;
    m_logins.erase(login);
    return true;
}

QString Accounts::openSafeBox(const QString& name) {
    const QString session = m_secrets.make();
    std::lock_guard lock(m_mutex);
    m_safeBoxes[session] = {name, endOfSession(name)};
    return session;
}

// The caller must hold m_mutex. An unknown account gets the default of 1800 seconds.
QDateTime Accounts::endOfSession(const QString& account) const {
    return QDateTime::currentDateTimeUtc().addSecs(m_accounts.value(account).details.safeBoxSeconds);
}

bool Accounts::isSafeBoxOpen(const QString& name, const QString& session) {
    std::lock_guard lock(m_mutex);
    const auto open = m_safeBoxes.find(session);
    if (open == m_safeBoxes.end() || open->account != name || open->end <= QDateTime::currentDateTimeUtc())
        return false;
    // Counts from now: with 1800 seconds, a use after 10 minutes moves the end to 40 minutes after
    // the opening.
    open->end = endOfSession(name);
    return true;
}

void Accounts::closeSafeBoxes() {
    std::lock_guard lock(m_mutex);
    m_safeBoxes.clear();
}

std::optional<Account> Accounts::authorised(const QByteArray& header) const {
    if (!header.startsWith("Basic ")) return {};
    const auto decoded = QByteArray::fromBase64Encoding(header.mid(6), QByteArray::AbortOnBase64DecodingErrors);
    const QStringList parts = QString::fromUtf8(*decoded).split(':');
    // The decoded text must be "pc:name:token". A further colon makes a fourth part and is
    // refused.
    if (!decoded || parts.size() != 3 || parts[0] != "pc") return {};

    std::lock_guard lock(m_mutex);
    const auto login = m_logins.constFind(parts[2]);
    // Unlike a safe box session, a login isn't prolonged by use.
    if (login == m_logins.constEnd() || login->account != parts[1] || login->end < QDateTime::currentDateTimeUtc())
        return {};
    return m_accounts.value(login->account);
}

}  // namespace cloudservice
