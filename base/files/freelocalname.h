#pragma once
// What becomes of a name that is taken: "a.txt" -> "a (1).txt". A folder has no extension: "v1.2" -> "v1.2 (1)". The node
// type is that of the record (NodeFile, NodeFolder).
#include <QHash>
#include <QSet>
#include <QString>
#include <functional>

#include "base/api.h"

// The name, or else the first one with a number that is free on this disk.
CLOUD_API QString freeLocalName(const QString& wanted, int nodeType,
                                const std::function<bool(const QString& localName)>& isTaken);

// Whether what the path leads to has just this name: where the case of letters is ignored, as on FAT, it may have another.
CLOUD_API bool hasThisName(const QString& path);
// Many at once: to know that there, a whole folder has to be read, and each is only once.
using NamesInFolders = QHash<QString, QSet<QString>>;
CLOUD_API bool hasThisName(const QString& path, NamesInFolders& known);
