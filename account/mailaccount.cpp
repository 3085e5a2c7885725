#include "account/mailaccount.h"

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

}  // namespace

QVector<MailAccount> MailAccount::all() { return read(SettingsSingleton::instance()->getValue(SettingsKey)); }

MailAccount MailAccount::find(const QString& account) {
    return findIf([&](const MailAccount& known) { return known.account == account; });
}

MailAccount MailAccount::find(int id) {
    return findIf([&](const MailAccount& known) { return known.id == id; });
}

QString MailAccount::ofPage(int userId) {
    const QString known = find(userId).account;
    return known.isEmpty() ? AccountManager::instance()->getCurrentAccount() : known;
}

bool MailAccount::hasLeft(const QString& account) {
    return find(account).id != -1 && !AccountManager::instance()->checkAccountNotChanged(account);
}

void MailAccount::remember(int id, const QString& account) {
    if (id == -1 || (find(account).id == id && find(id).account == account)) return;
    SettingsSingleton::instance()->changeValue(SettingsKey, [&](const QVariant& stored) {
        QVector<MailAccount> accounts;
        for (const MailAccount& known : read(stored))
            // Drop older entries with this account or this id.
            if (known.account != account && known.id != id) accounts.append(known);
        accounts.append({id, account});
        return write(accounts);
    });
}
