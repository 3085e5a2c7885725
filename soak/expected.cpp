/*
 * Records which paths may or must lie in one place, with the right contents of each, and compares
 * this with what was found. There are three records: single paths, items that must be whole under
 * one of several names, and files that must survive. The order of calls matters, since mayMiss()
 * reaches only what is recorded already. compare() reads all three records and changes none.
 */
#include "expected.h"

#include <QRegularExpression>
#include <QStringList>
#include <algorithm>

// The folder's name must end where a part of the path ends: "a/b" is within "a", but "ab" isn't.
// An empty folder contains every path.
static bool isWithin(const std::string& path, const std::string& folder) {
    return path.compare(0, folder.size(), folder) == 0 &&
           (folder.empty() || folder.back() == '/' || path.size() == folder.size() || path[folder.size()] == '/');
}

std::vector<std::string> namesOf(const std::string& path, const std::string& gap) {
    std::vector<std::string> names{path};
    // Without a "/", npos + 1 wraps to 0. A point in a folder's name, or at the start of the name
    // as in ".env", doesn't begin an extension, so the number goes to the end.
    const size_t begin = path.rfind('/') + 1, point = path.rfind('.');
    const size_t end = point != std::string::npos && point > begin ? point : path.size();
    for (int number = 1; number <= 4; ++number) {
        const std::string mark = gap + '(' + std::to_string(number) + ')';
        names.push_back(path.substr(0, end) + mark + path.substr(end));
        names.push_back(path + mark);
    }
    return names;
}

FileTree treeAt(const std::string& name, const FileTree& all) {
    FileTree tree;
    for (const auto& [path, content] : all)
        if (isWithin(path, name)) tree[path.substr(name.size())] = content;
    return tree;
}

static std::string withoutNumber(const std::string& path) {
    // Finds one digit in parentheses at the end of a name or before its extension, also in
    // folders: "a(1)/b(2).txt" becomes "a/b.txt", but "Budget (2024).txt" stays.
    static const QRegularExpression number("\\([1-9]\\)(?=(\\.[^./]*)?(/|$))");
    return QString::fromStdString(path).remove(number).toStdString();
}

void Expected::want(const std::string& folder, const FileTree& tree) {
    for (const auto& [path, content] : tree) m_entries[folder + path].contents.insert(content);
}

void Expected::accept(const FileTree& all, const QString& beginning) {
    for (const auto& [path, content] : all)
        if (QString::fromStdString(path).startsWith(beginning)) want({}, {{path, content}});
}

void Expected::allow(const std::string& path, const std::string& content) {
    // Must be asked before operator[] creates the entry. A path that was required before stays
    // required.
    const bool isNew = m_entries.count(path) == 0;
    Entry& entry = m_entries[path];
    entry.contents.insert(content);
    if (isNew) entry.mayMiss = true;
}

void Expected::mayMiss(const std::string& path) {
    for (auto& [at, entry] : m_entries)
        if (isWithin(at, path)) entry.mayMiss = true;
    // The demand for a whole item also falls if only a part of it may be missing, hence both
    // directions.
    const auto isMeant = [&](const OneOf& wanted) {
        return isWithin(wanted.names[0], path) || isWithin(path, wanted.names[0]);
    };
    m_oneOf.erase(std::remove_if(m_oneOf.begin(), m_oneOf.end(), isMeant), m_oneOf.end());
}

void Expected::mayMissWithFolders(const std::string& path) {
    mayMiss(path);
    for (std::string folder = path; folder.find('/') != std::string::npos;) {
        folder.resize(folder.rfind('/'));
        const std::string own = folder + '/';
        const auto isNeeded = [&own](const auto& entry) {
            return entry.first != own && isWithin(entry.first, own) && !entry.second.mayMiss;
        };
        // What is needed here also needs all folders further up, so the loop can end.
        if (std::any_of(m_entries.begin(), m_entries.end(), isNeeded)) return;
        if (const auto entry = m_entries.find(own); entry != m_entries.end()) entry->second.mayMiss = true;
    }
}

void Expected::mustMiss(const std::string& path) {
    mayMiss(path);
    m_entries[path].mustMiss = true;
}

void Expected::wantOnce(const std::vector<std::string>& names, const FileTree& tree) {
    // The single entries are no longer required, because m_oneOf asks for them as a whole. This
    // also drops earlier demands on the item, so it must come before push_back().
    mayMiss(names[0]);
    for (const auto& [rest, content] : tree) allow(names[0] + rest, content);
    std::map<std::string, Entry> known;  // what may lie at names[0], and from now on at all names
    for (const auto& [at, entry] : m_entries)
        if (isWithin(at, names[0])) known[at.substr(names[0].size())] = entry;
    for (const std::string& name : names)
        for (const auto& [rest, entry] : known)
            for (const std::string& content : entry.contents) allow(name + rest, content);
    m_oneOf.push_back({names, tree});
}

void Expected::mayBeDoubled(const std::vector<std::string>& names) {
    // A file with several right contents is left out, since a tree has one content for each path.
    // wantOnce() then lets it be missing.
    FileTree needed;
    for (const auto& [at, entry] : m_entries)
        if (isWithin(at, names[0]) && !entry.mayMiss && entry.contents.size() == 1)
            needed[at.substr(names[0].size())] = *entry.contents.begin();
    wantOnce(names, needed);
}

void Expected::keep(const std::string& path, const std::set<std::string>& contents) {
    for (const std::string& content : contents) allow(path, content);
    // Stored apart from m_entries, where mayMiss() would lift the demand. `contents` must not be
    // empty, since compare() reads the first one.
    m_kept[path] = contents;
}

// One name must have the whole tree: "a/x" and "a(1)/y" don't add up to a folder with x and y.
bool Expected::OneOf::isIn(const FileTree& found) const {
    return std::any_of(names.begin(), names.end(), [&](const std::string& name) {
        return std::all_of(tree.begin(), tree.end(), [&](const auto& wanted) {
            const auto at = found.find(name + wanted.first);
            return at != found.end() && at->second == wanted.second;
        });
    });
}

QStringList Expected::compare(const FileTree& found) const {
    QStringList differences;
    const auto tell = [&](const std::string& path, const std::string& what) {
        differences << QString::fromStdString(path + ": " + what);
    };
    for (const auto& [path, content] : found) {
        auto entry = m_entries.find(path);
        // A path with its own entry is judged by that one. Any other copy must have a right
        // content of the path without the number, but doesn't stand in for it if that is missing.
        if (entry == m_entries.end() && m_mayHaveCopies) entry = m_entries.find(withoutNumber(path));
        if (entry == m_entries.end())
            tell(path, "nobody asked for it; " + content);
        else if (entry->second.mustMiss)
            tell(path, "was stopped before it went; " + content);
        else if (!entry->second.contents.count(content))
            tell(path, "has " + content + ", should have " + *entry->second.contents.begin());
    }
    for (const auto& [path, entry] : m_entries)
        if (!entry.mayMiss && !found.count(path)) tell(path, "missing, should have " + *entry.contents.begin());
    for (const OneOf& wanted : m_oneOf)
        if (!wanted.isIn(found)) tell(wanted.names[0], "is whole under none of its names");
    for (const auto& [path, contents] : m_kept)
        if (const auto there = found.find(path); there == found.end() || !contents.count(there->second))
            tell(path, "was there before and is lost, had " + *contents.begin());
    return differences;
}
