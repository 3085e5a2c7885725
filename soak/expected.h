#pragma once
// What must lie in one place when everything has come to rest: by path, the contents that are right. There is
// more than one where a file was changed while it travelled, and "nothing" is right as well where it was
// stopped or removed. What was asked for twice may be there under another name, or under both.
#include <set>
#include <vector>

#include "service/drive.h"

// The name itself first, then those that it gets when it is taken. The gap is what stands before a number.
std::vector<std::string> namesOf(const std::string& path, const std::string& gap = {});

// Of a tree what follows this name, which is a file's or a folder's.
FileTree treeAt(const std::string& name, const FileTree& all);

class Expected {
public:
    void want(const std::string& folder, const FileTree& tree);
    // Of a tree all that begins so: it was judged already, and stays.
    void accept(const FileTree& all, const QString& beginning);
    void allow(const std::string& path, const std::string& content);  // as well
    void mayMiss(const std::string& path);                            // with all below it
    void mayMissWithFolders(const std::string& path);  // and those above it in which nothing else must be
    void mustMiss(const std::string& path);
    // A file or a folder; the tree has what follows its name. Under one of the names all of it must be there.
    void wantOnce(const std::vector<std::string>& names, const FileTree& tree);
    // What is needed of it may also lie under another of these names.
    void mayBeDoubled(const std::vector<std::string>& names);
    // Was there before, and stays with one of these contents, whatever else may be missing.
    void keep(const std::string& path, const std::set<std::string>& contents);
    // Files and folders may also lie there as copies with a number: a request for a new one may be carried out long after its
    // connection has broken, when it was looked for in vain and asked for again.
    void allowCopies() { m_mayHaveCopies = true; }
    // One line for each difference.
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
