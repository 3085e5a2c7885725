#pragma once
// A small store of texts that all programs of one user share: keys are paths with backslashes, each key holds
// named values.
//
// Any thread and process may call these. A reader sees whole changes only; writers take turns through a lock
// file and give up after a few seconds. Keys and names are told apart by letter case.
#include <QString>

namespace Registry {
bool keyExists(const QString& key);
bool createKey(const QString& key);                                         // true also when it was there
bool write(const QString& key, const QString& name, const QString& value);  // creates the key
QString read(const QString& key, const QString& name);                      // empty when missing
}  // namespace Registry
