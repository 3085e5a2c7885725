#include "base/regutil.h"

#include "base/log.h"
#include "platform/registry.h"

// Logs what went wrong when the registry was changed, and returns whether it was changed. The log lines don't name the
// registry key, because it may contain the account.
static bool logged(bool changed, const QString& setAside) {
    if (!setAside.isEmpty()) CLOUD_LOG(level::error) << " the registry was damaged, kept as " << setAside;
    if (!changed) CLOUD_LOG(level::error) << " the registry is in use or can't be written";
    return changed;
}

QString regUtil::clientKey() { return "Software\\sorvelbrinta\\Quelby\\"; }

QString regUtil::accountKey(const QString& account) { return clientKey() + calculateBase64(account); }

QString regUtil::calculateBase64(const QString& text) { return QString::fromLatin1(text.toUtf8().toBase64()); }

bool regUtil::CheckRegistryKeyExist(const QString& key) { return Registry::keyExists(key); }

bool regUtil::CreateRegPathIfNotExists(const QString& key) {
    QString setAside;
    const bool exists = Registry::createKey(key, &setAside);
    return logged(exists, setAside);
}

bool regUtil::WriteRegistryValue(const QString& key, const QString& name, const QString& text) {
    QString setAside;
    const bool written = Registry::write(key, name, text, &setAside);
    return logged(written, setAside);
}

QString regUtil::ReadRegistryValue(const QString& key, const QString& name) { return Registry::read(key, name); }
