#pragma once
// What must lie in one place after all transfers have ended: the right contents for each path. If a file was changed
// during its transfer, several contents are right. An item that was stopped or removed may be missing. An item that was
// requested twice may have a number in its name, or be there twice.
#include <set>
#include <vector>

#include "service/drive.h"

// Returns the path, and the paths that an item may get instead if its name is taken, such as "a(1).txt". `gap` is the
// text before the "(": a space for downloads.
std::vector<std::string> namesOf(const std::string& path, const std::string& gap = {});

// Returns the part of `all` that lies at the path `name` and below it. The returned paths begin after `name`.
FileTree treeAt(const std::string& name, const FileTree& all);

class Expected {
public:
    void want(const std::string& folder, const FileTree& tree);
    // Items in `all` whose path has this beginning were checked already. From now on they must stay as they are.
    void accept(const FileTree& all, const QString& beginning);
    void allow(const std::string& path, const std::string& content);  // the file may also have this content
    void mayMiss(const std::string& path);                            // also everything in it
    void mayMissWithFolders(const std::string& path);  // also the folders above it, if nothing else has to be in them
    void mustMiss(const std::string& path);
    // The file or folder must be complete under one of these names. The paths in `tree` don't include the name.
    void wantOnce(const std::vector<std::string>& names, const FileTree& tree);
    // What must lie at names[0] may lie at another of these names instead, or at several.
    void mayBeDoubled(const std::vector<std::string>& names);
    // The file existed before a transfer. It must stay and have one of these contents, even if mayMiss() is called.
    void keep(const std::string& path, const std::set<std::string>& contents);
    // There may also be copies with a number in their names, for example if the service carries out a request twice.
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
