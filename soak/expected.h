#pragma once
// What must lie in one place when everything has come to rest: by path, the contents that are right. There is
// more than one where a file was changed while it travelled, and "nothing" is right as well where it was
// stopped or removed.
#include <set>

#include "service/drive.h"

class Expected {
public:
    void want(const std::string& folder, const FileTree& tree);
    void allow(const std::string& path, const std::string& content);  // as well
    void mayMiss(const std::string& path);                            // with all below it
    // One line for each difference.
    QStringList compare(const FileTree& found) const;

private:
    struct Entry {
        std::set<std::string> contents;
        bool mayMiss = false;
    };

    std::map<std::string, Entry> m_entries;
};
