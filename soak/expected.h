#pragma once
// What must lie in one place when everything has come to rest: by path, the contents that are right. There is
// more than one where a file was changed while it travelled, and "nothing" is right as well where it was
// stopped or removed.
#include <set>

#include "service/drive.h"

class Expected {
public:
    void want(const std::string& folder, const Tree& tree);
    void allow(const std::string& path, const std::string& content);  // as well
    void mayMiss(const std::string& path);                            // with all below it
    // It may stand there twice, the second one, "name(1)", with what the first lacks: the process was killed
    // while it waited for the answer that the first one is made.
    void mayHaveTwin(const std::string& path) { m_twins.insert(path); }
    // Partial files: the process was killed before it had noted what it was fetching there, and then that was
    // stopped.
    void mayHaveLeftovers(const std::string& folder) { m_leftovers.insert(folder); }
    // One line for each difference.
    QStringList compare(const Tree& found) const;

private:
    struct Entry {
        std::set<std::string> contents;
        bool mayMiss = false;
    };
    Tree withoutTwins(Tree found) const;
    bool isLeftover(const std::string& path) const;

    std::map<std::string, Entry> m_entries;
    std::set<std::string> m_twins, m_leftovers;
};
