#pragma once
// A small store of texts that all programs of one user share: keys are paths with backslashes, each key holds
// named values.
//
// Any thread and process may call these. A reader sees whole changes only; writers take turns, which end with
// their process at the latest, and give up after a few seconds. Keys and names are told apart by letter case.
//
// A damaged store reads as an empty one. The next change begins a new one and keeps the damaged file beside
// it; setAside then gets that file's path.
#include <QString>

namespace Registry {
bool keyExists(const QString& key);
bool createKey(const QString& key, QString* setAside = nullptr);  // true also when it was there
bool write(const QString& key, const QString& name, const QString& value,
           QString* setAside = nullptr);                // creates the key
QString read(const QString& key, const QString& name);  // empty when missing
}  // namespace Registry
