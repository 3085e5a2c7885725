#pragma once
// Reads and writes the values that the client and its companion programs share in the user's registry
// (platform/registry.h).
#include <QString>

#include "base/api.h"

namespace regUtil {
CLOUD_API QString clientKey();                           // the key with the client's values, such as currentSyncDir
CLOUD_API QString accountKey(const QString& account);    // the key with an account's values, such as bLogin
CLOUD_API QString calculateBase64(const QString& text);  // encodes the text's UTF-8; accountKey() uses it

CLOUD_API bool CheckRegistryKeyExist(const QString& key);
// These two return false and log an error if the registry can't be changed.
CLOUD_API bool CreateRegPathIfNotExists(const QString& key);
CLOUD_API bool WriteRegistryValue(const QString& key, const QString& name, const QString& text);
CLOUD_API QString ReadRegistryValue(const QString& key, const QString& name);  // empty if it is missing
}  // namespace regUtil
