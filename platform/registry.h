#pragma once
// A small store of texts that all programs of one user share. Its keys are paths with backslashes, and each key has
// named values.
//
// Any thread and process may call these functions. A reader sees a change completely or not at all. Writers wait for
// each other, but give up after a few seconds. Keys and names are case-sensitive.
//
// A damaged store reads as an empty one. The next change starts a new store and keeps the damaged file under another
// name; `setAside` then receives its path.
#include <QString>

namespace Registry {
bool keyExists(const QString& key);
bool createKey(const QString& key, QString* setAside = nullptr);  // true also if the key exists already
bool write(const QString& key, const QString& name, const QString& value,
           QString* setAside = nullptr);                // creates the key if it is missing
QString read(const QString& key, const QString& name);  // empty if it is missing
}  // namespace Registry
