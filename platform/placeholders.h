#pragma once
// Placeholder files: entries of a synchronised folder whose content is still in the cloud. This system has
// none, so every file's content is on its disk, and callers take the road for "not supported".
#include <string>

inline bool mountIsSupport() {
    return false;
}
inline bool IsCloudFile(const std::wstring&) {
    return false;
}
