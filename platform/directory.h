#pragma once
// Listing a folder fast: one pass, no look at each entry unless the file system makes it necessary.
#include <QString>
#include <vector>

#include "base/api.h"

struct DirectoryEntry {
    QString name;
    bool isFolder = false;
    quint64 id = 0;  // stays the same when it gets another name; of a link its own
};

enum class Links { LeftOut, Followed };  // followed, one is what it leads to

// Files and folders, no sockets or devices, in the system's order. What is there but can't be described, as on a damaged
// disk, counts as a file. False when the folder can't be read to its end;
// lastSystemError() then says why.
CLOUD_API bool listDirectory(const QString& path, std::vector<DirectoryEntry>& entries, Links links = Links::LeftOut);

// Returns a file's name as Qt's text. Qt itself drops the invisible mark U+FEFF at the beginning of a name, which then is that
// of another file.
CLOUD_API QString decodedName(const char* name);

// On old disks names may be no valid text. They stand here with this letter in them, and nobody finds a file by that.
inline bool isIllegible(const QString& path) { return path.contains(QChar::ReplacementCharacter); }

CLOUD_API bool isGone(const QString& path);  // false also if the disk can't tell
bool isDamaged(const QString& path);         // the disk can't tell, though one may ask
bool isTooLong(const QString& path);         // the system takes no path of this length
