#pragma once
// Lists folders quickly, without examining each entry if the file system allows that.
#include <QString>
#include <vector>

#include "base/api.h"

struct DirectoryEntry {
    QString name;
    bool isFolder = false;
    quint64 id = 0;  // inode: stays the same after a rename; for a link, the link's own
};

enum class Links { LeftOut, Followed };  // Followed: a link is listed as the file or folder it leads to

// Lists what lies in a folder, unsorted and without sockets and devices. An entry that can't be examined, as on a
// damaged disk, counts as a file. Returns false if the folder can't be read to its end; lastSystemError() then tells
// why.
CLOUD_API bool listDirectory(const QString& path, std::vector<DirectoryEntry>& entries, Links links = Links::LeftOut);

// Converts a file's name to QString. QFile::decodeName() alone drops the invisible character U+FEFF at the beginning of
// a name, and its result would then be the name of another file.
CLOUD_API QString decodedName(const char* name);

// Returns whether the path may have a name that isn't valid text, as on some old disks. Qt puts a replacement character
// into such a name, so the path no longer leads to the file. But a valid name can have this character, too.
inline bool isIllegible(const QString& path) { return path.contains(QChar::ReplacementCharacter); }

CLOUD_API bool isGone(const QString& path);  // whether nothing has this path; false also if the local disk can't tell
bool isDamaged(const QString& path);         // whether the local disk can't tell the file's size, so it may be damaged
bool isTooLong(const QString& path);         // whether the path, or a name in it, is too long for the system
