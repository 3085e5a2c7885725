#include "base/regutil.h"

#include "base/log.h"

namespace {
// Keys name accounts, so they stay out of the log.
bool logged(bool changed) {
    if (!changed) CLOUD_LOG(level::error) << " the registry is damaged, in use or can't be written";
    return changed;
}
}  // namespace

QString regUtil::clientKey() {
    return "Software\\sorvelbrinta\\Quelby\\";
}

QString regUtil::accountKey(const QString& account) {
    return clientKey() + calculateBase64(account);
}

QString regUtil::calculateBase64(const QString& text) {
    return QString::fromLatin1(text.toUtf8().toBase64());
}

bool regUtil::CreateRegPathIfNotExists(const QString& key) {
    return logged(Registry::createKey(key));
}

bool regUtil::WriteRegistryValue(const QString& key, const QString& name, const QString& text) {
    return logged(Registry::write(key, name, text));
}
