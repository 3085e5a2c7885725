#include "account/mailaccount.h"

#include <QMutex>

#include "base/settings.h"

namespace {

const QString SettingsKey = QStringLiteral("knownAccounts");

template <class Condition>
MailAccount findIf(Condition&& matches) {
    for (const MailAccount& known : MailAccount::all()) {
        if (matches(known)) return known;
    }
    return {};
}

}  // namespace

QVector<MailAccount> MailAccount::all() {
    QVector<MailAccount> accounts;
    for (const QVariant& entry : SettingsSingleton::instance()->getValue(SettingsKey).toList()) {
        const QVariantMap fields = entry.toMap();
        const MailAccount known{fields.value("id", -1).toInt(), fields.value("account").toString()};
        if (known.id != -1 && !known.account.isEmpty()) accounts.append(known);
    }
    return accounts;
}

MailAccount MailAccount::find(const QString& account) {
    return findIf([&](const MailAccount& known) { return known.account == account; });
}

MailAccount MailAccount::find(int id) {
    return findIf([&](const MailAccount& known) { return known.id == id; });
}

void MailAccount::remember(int id, const QString& account) {
    static QMutex oneChangeAtATime;  // taken by logins only, so that two at once keep both accounts
    QMutexLocker lock(&oneChangeAtATime);
    const MailAccount known = find(account);
    if (known.id == id) return;
    QVariantList entries;
    for (const MailAccount& other : all()) {
        if (other.account != account) entries << QVariantMap{{"id", other.id}, {"account", other.account}};
    }
    entries << QVariantMap{{"id", id}, {"account", account}};
    SettingsSingleton::instance()->setValue(SettingsKey, entries);
}
