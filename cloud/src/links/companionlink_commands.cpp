// What the library asks a companion.
#include <QJsonDocument>

#include "account/accountmanager.h"
#include "accountblock.h"
#include "base/http/transportresult.h"
#include "base/text/redact.h"
#include "links/companionlink.h"

// How long the link waits for the answer to a check. After a failed check this also limits most commands.
constexpr std::chrono::milliseconds OnlineLimit{3000};

static QString forLog(const QByteArray& text) { return bodyForLog(QString::fromUtf8(text)); }

LinkReply CompanionLink::ask(const QString& word, const QJsonObject& body, std::chrono::milliseconds limit,
                             const char* caller) {
    return exchange(word.toUtf8() + "\r\n" + QJsonDocument(body).toJson(), limit, caller);
}

LinkReply CompanionLink::askPlain(const QString& word, std::chrono::milliseconds limit, const char* caller) {
    return exchange(word.toUtf8() + "\r\n", limit, caller);
}

LinkReply CompanionLink::exchange(const QByteArray& request, std::chrono::milliseconds limit, const char* caller) {
    LinkReply reply;
    QByteArray answer;
    // If the last check has failed, most commands wait only three seconds, so that the host's pages don't hang. Limits
    // above UsualLimit stay: such a command changes something, or the user has to answer first.
    const bool isOffline = m_onlineResults[false] != 0;
    if (isOffline && limit <= UsualLimit) limit = std::min(limit, OnlineLimit);
    const bool hangs = isOffline && limit == HeardOut && checkOnline() == transport::TimedOut;
    reply.sent = hangs ? qint64(transport::TimedOut) : sendRequire(request, answer, false, limit);
    // Many users don't have this companion, so its absence is no reason for a warning.
    const bool isAbsent = reply.sent == transport::NotConnected && m_facts.peerPort && !m_hasMetPeer;
    if (reply.sent)
        logLine(isAbsent ? level::info : level::warning, caller)
            << " sendRequire return failure, require = " << forLog(request);
    else if (!reply.read(answer) || !reply.isSuccess())
        logLine(level::warning, caller) << " response return failure,response = " << forLog(answer);
    return reply;
}

int CompanionLink::askOnline(bool toSelf, const char* caller) {
    const QByteArray request = "checkOnline\r\n";
    QByteArray answer;
    int result = int(sendRequire(request, answer, toSelf, OnlineLimit));
    if (!result && !isOnlineAnswer(request, answer)) result = -1;
    // If the companion hangs, commands that wait for it now get this limit, too, except those above UsualLimit.
    if (result == transport::TimedOut && !toSelf) hurry(OnlineLimit);
    // This is called every few seconds, so only a changed result is logged.
    const bool isNews = m_onlineResults[toSelf].exchange(result) != result;
    if (result && isNews)
        logLine(level::warning, caller) << " return failure, error = " << result << ", response = " << forLog(answer);
    return result;
}

int CompanionLink::logonAccount(const QString& account) {
    AccountLogin::AccountData login;
    // If the account has logged out again meanwhile, there is no login to note.
    if (AccountManager::instance()->getAccountInfo(account, login)) noteLogin(account, true);
    return sendAccountData(account, "logonAccount");
}

int CompanionLink::logoutAccount(const QString& account) {
    noteLogin(account, false);
    m_logoutMutex.lock();
    m_owedLogout.clear();
    const int loginsBefore = m_loginsTold;
    m_logoutMutex.unlock();
    return sendLogout(account, loginsBefore);
}

void CompanionLink::repeatLogout() {
    m_logoutMutex.lock();
    const QString account = std::exchange(m_owedLogout, {});
    const int loginsBefore = m_loginsTold;
    m_logoutMutex.unlock();
    if (!account.isEmpty()) sendLogout(account, loginsBefore);
}

int CompanionLink::sendLogout(const QString& account, int loginsBefore) {
    const int result = ask("logoutAccount", {{"UserName", account}}).result();
    const std::lock_guard lock(m_logoutMutex);
    if (m_loginsTold != loginsBefore)
        m_owesLogin = true;  // a login was sent meanwhile: repeat it, in case the logout has arrived after it
    else if (result > 0 && m_hasMetPeer)
        m_owedLogout = account;
    return result;
}

int CompanionLink::sendAccountData(const QString& account, const QString& word) {
    const int result = sendLatestLogin(account, word, [&](const AccountLogin::AccountData& login) {
        {
            const std::lock_guard lock(m_logoutMutex);
            m_owedLogout.clear();
            ++m_loginsTold;
        }
        return ask(word, toObject(accountBlock(login, m_facts.accountKeys)), UsualLimit, "sendAccountData").result();
    });
    m_owesLogin = result > 0;
    return result;
}
