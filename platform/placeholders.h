#pragma once
// Placeholder files: entries of a synchronised folder whose content is still in the cloud. This system has no
// such files, so every file's content is on its disk; callers then take the road for "not supported".
#include <QString>

inline bool placeholdersSupported() {
    return false;
}
inline bool isPlaceholder(const QString&) {
    return false;
}
