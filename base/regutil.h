#pragma once
// What this client and its companion programs tell each other through the user's registry.
#include <QString>

#include "base/api.h"

namespace regUtil {
CLOUD_API QString clientKey();                           // facts of the client, such as currentSyncDir
CLOUD_API QString accountKey(const QString& account);    // facts of one account, such as bLogin
CLOUD_API QString calculateBase64(const QString& text);  // of its UTF-8; the last part of an account's key

CLOUD_API bool CheckRegistryKeyExist(const QString& key);
// False, and a line in the log, when the registry can't be changed.
CLOUD_API bool CreateRegPathIfNotExists(const QString& key);
CLOUD_API bool WriteRegistryValue(const QString& key, const QString& name, const QString& text);
CLOUD_API QString ReadRegistryValue(const QString& key, const QString& name);  // empty when missing
}  // namespace regUtil
