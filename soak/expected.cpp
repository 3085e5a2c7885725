#include "expected.h"

#include <QStringList>

static bool isWithin(const std::string& path, const std::string& folder) {
    return path.compare(0, folder.size(), folder) == 0 &&
           (folder.empty() || folder.back() == '/' || path.size() == folder.size() ||
            path[folder.size()] == '/');
}

void Expected::want(const std::string& folder, const FileTree& tree) {
    for (const auto& [path, content] : tree) m_entries[folder + path].contents.insert(content);
}

void Expected::allow(const std::string& path, const std::string& content) {
    const bool isNew = m_entries.count(path) == 0;
    Entry& entry = m_entries[path];
    entry.contents.insert(content);
    if (isNew) entry.mayMiss = true;
}

void Expected::mayMiss(const std::string& path) {
    for (auto& [at, entry] : m_entries)
        if (isWithin(at, path)) entry.mayMiss = true;
}

QStringList Expected::compare(const FileTree& found) const {
    QStringList differences;
    const auto tell = [&](const std::string& path, const std::string& what) {
        differences << QString::fromStdString(path + ": " + what);
    };
    for (const auto& [path, content] : found) {
        const auto entry = m_entries.find(path);
        if (entry == m_entries.end())
            tell(path, "nobody asked for it; " + content);
        else if (!entry->second.contents.count(content))
            tell(path, "has " + content + ", should have " + *entry->second.contents.begin());
    }
    for (const auto& [path, entry] : m_entries)
        if (!entry.mayMiss && !found.count(path))
            tell(path, "missing, should have " + *entry.contents.begin());
    return differences;
}
