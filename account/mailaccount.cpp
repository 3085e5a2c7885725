#include "account/mailaccount.h"

#include <QCryptographicHash>
#include <QSysInfo>
#include <QtEndian>
#include <limits>

#include "account/accountmanager.h"
#include "base/settings.h"

namespace {

const QString SettingsKey = QStringLiteral("knownAccounts");

QVector<MailAccount> read(const QVariant& stored) {
    QVector<MailAccount> accounts;
    for (const QVariant& entry : stored.toList()) {
        const QVariantMap fields = entry.toMap();
        const MailAccount known{fields.value("id", -1).toInt(), fields.value("account").toString()};
        if (known.id != -1 && !known.account.isEmpty()) accounts.append(known);
    }
    return accounts;
}

QVariant write(const QVector<MailAccount>& accounts) {
    QVariantList entries;
    for (const MailAccount& known : accounts) entries << QVariantMap{{"id", known.id}, {"account", known.account}};
    return entries;
}

template <class Condition>
MailAccount findIf(Condition&& matches) {
    for (const MailAccount& known : MailAccount::all())
        if (matches(known)) return known;
    return {};
}

// Ids that makeId() has made go from here up to -2. The service's ids aren't negative, so they can't be the same.
constexpr int LowestMadeId = std::numeric_limits<int>::min();
bool isMadeHere(int id) { return id < -1; }

// Returns an id that no known account has. It is made from the name, so that the account gets the same id again if the
// settings are lost, or if the host doesn't keep them. The log may show it, so the machine's id goes in, too: without
// that, anybody could find the name by trying all phone numbers.
int makeId(const QString& account) {
    const QByteArray digest =
        QCryptographicHash::hash(QSysInfo::machineUniqueId() + account.toUtf8(), QCryptographicHash::Sha256);
    int id = LowestMadeId + int(qFromBigEndian<quint32>(digest.constData()) >> 2);
    while (MailAccount::find(id).id != -1) ++id;
    return id;
}

}  // namespace

QVector<MailAccount> MailAccount::all() { return read(SettingsSingleton::instance()->getValue(SettingsKey)); }

MailAccount MailAccount::find(const QString& account) {
    return findIf([&](const MailAccount& known) { return known.account == account; });
}

MailAccount MailAccount::find(int id) {
    return findIf([&](const MailAccount& known) { return known.id == id; });
}

int MailAccount::idOf(const QString& account, int told) {
    const int known = find(account).id;
    // An id that was made here stays even if the service tells one later: the account's transfers are stored under it.
    if (isMadeHere(known)) return known;
    if (told > 0) return told;
    return known != -1 || account.isEmpty() ? known : makeId(account);
}

QString MailAccount::ofPage(int userId) {
    const QString known = find(userId).account;
    return known.isEmpty() ? AccountManager::instance()->getCurrentAccount() : known;
}

bool MailAccount::hasLeft(const QString& account) {
    return find(account).id != -1 && !AccountManager::instance()->checkAccountNotChanged(account);
}

void MailAccount::remember(int id, const QString& account) {
    const int known = find(account).id;
    if (id == -1 || isMadeHere(known) || (known == id && find(id).account == account)) return;
    SettingsSingleton::instance()->changeValue(SettingsKey, [&](const QVariant& stored) {
        QVector<MailAccount> accounts;
        for (const MailAccount& known : read(stored))
            // Drop older entries with this account or this id.
            if (known.account != account && known.id != id) accounts.append(known);
        accounts.append({id, account});
        return write(accounts);
    });
}
