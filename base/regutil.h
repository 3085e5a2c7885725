#pragma once
// What this client and its companion programs tell each other through the user's registry.
#include <QString>

#include "platform/registry.h"

namespace regUtil {
QString clientKey();                           // facts of the client, such as currentSyncDir
QString accountKey(const QString& account);    // facts of one account, such as bLogin
QString calculateBase64(const QString& text);  // of its UTF-8; the last part of an account's key

inline bool CheckRegistryKeyExist(const QString& key) {
    return Registry::keyExists(key);
}
// False, and a line in the log, when the registry can't be changed.
bool CreateRegPathIfNotExists(const QString& key);
bool WriteRegistryValue(const QString& key, const QString& name, const QString& text);
inline QString ReadRegistryValue(const QString& key, const QString& name) {
    return Registry::read(key, name);
}
}  // namespace regUtil
