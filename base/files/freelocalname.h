#pragma once
// Finds another name if a local name is taken: "a.txt" becomes "a (1).txt". In a folder's name, a dot doesn't begin an
// extension: "v1.2" becomes "v1.2 (1)".
#include <QHash>
#include <QSet>
#include <QString>
#include <functional>

#include "base/api.h"

// Returns the wanted name if it is free, otherwise the first free one with a number. isTaken() is called with the local
// form of each name, as safeLocalName() returns it. nodeType is NodeFile or NodeFolder.
CLOUD_API QString freeLocalName(const QString& wanted, int nodeType,
                                const std::function<bool(const QString& localName)>& isTaken);

// Returns whether the file is named exactly as in the path, also in upper and lower case. Some file systems, such as
// FAT, ignore the case: there the path "a.txt" also leads to a file "A.txt". Then the result is false.
CLOUD_API bool hasThisName(const QString& path);
// The same for many paths. If the file system ignores the case, the names in a folder have to be read. `known` keeps
// them, so that each folder is read only once.
using NamesInFolders = QHash<QString, QSet<QString>>;
CLOUD_API bool hasThisName(const QString& path, NamesInFolders& known);
