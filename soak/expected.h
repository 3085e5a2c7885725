#pragma once
// What must lie in one place after all transfers have ended: the right contents for each path. A file that was changed
// during its transfer has several. What was stopped or removed may be missing. What was requested twice may have
// another name, or both.
#include <set>
#include <vector>

#include "service/drive.h"

// Returns the path, and then those with a number, which an item gets if its name is taken. `gap` stands before the
// number.
std::vector<std::string> namesOf(const std::string& path, const std::string& gap = {});

// Returns what lies at this path and below it. The new paths begin after `name`.
FileTree treeAt(const std::string& name, const FileTree& all);

class Expected {
public:
    void want(const std::string& folder, const FileTree& tree);
    // Paths that begin like this were checked already. They must stay as they are in `all`.
    void accept(const FileTree& all, const QString& beginning);
    void allow(const std::string& path, const std::string& content);  // this content is right, too
    void mayMiss(const std::string& path);                            // also everything in it
    void mayMissWithFolders(const std::string& path);  // also the folders above it, if nothing else has to be in them
    void mustMiss(const std::string& path);
    // The file or folder must be complete under one of these names. The paths in `tree` begin after the name.
    void wantOnce(const std::vector<std::string>& names, const FileTree& tree);
    // What must be there under the first name may also lie under another one.
    void mayBeDoubled(const std::vector<std::string>& names);
    // For an item that existed before: it must stay, with one of these contents, even after mayMiss().
    void keep(const std::string& path, const std::set<std::string>& contents);
    // Copies with a number are right, too. For example, the service may carry out a request so late that the library
    // has already repeated it.
    void allowCopies() { m_mayHaveCopies = true; }
    // Returns one line for each difference.
    QStringList compare(const FileTree& found) const;

private:
    struct Entry {
        std::set<std::string> contents;
        bool mayMiss = false, mustMiss = false;
    };
    struct OneOf {
        std::vector<std::string> names;
        FileTree tree;
        bool isIn(const FileTree& found) const;
    };

    std::map<std::string, Entry> m_entries;
    std::vector<OneOf> m_oneOf;
    std::map<std::string, std::set<std::string>> m_kept;
    bool m_mayHaveCopies = false;
};
