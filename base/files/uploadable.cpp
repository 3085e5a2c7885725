/*
 * Lists one folder, or walks a whole tree with a stack instead of recursion. The walk takes its
 * entries from the same function that lists a single folder, so both leave out the same links.
 */
#include "base/files/uploadable.h"

#include <QFileInfo>
#include <algorithm>

// Compares resolved paths, so a loop through several links is found as well. If /a/x leads to /b
// and /b/y leads to /a, then /a/x/y resolves to /a, which is also above it. The loop stops before
// the root, so the root is compared last.
static bool leadsBack(const QString& folder) {
    const QFileInfo link(folder);
    if (!link.isSymLink()) return false;
    const QString target = link.canonicalFilePath();
    for (QString above = link.path(); above.size() > 1; above = QFileInfo(above).path())
        if (QFileInfo(above).canonicalFilePath() == target) return true;
    return target == "/";
}

bool listUploadable(const QString& folder, std::vector<DirectoryEntry>& entries, Links links) {
    const bool isWhole = listDirectory(folder, entries, links) && QFileInfo(folder).isExecutable();
    // The new tasks are stored in this order. Sorted by name, they are neighbours in the indexes of the database, too,
    // and are written faster.
    std::sort(entries.begin(), entries.end(), [](const auto& a, const auto& b) { return a.name < b.name; });
    if (links == Links::LeftOut) return isWhole;
    const auto isLoop = [&](const DirectoryEntry& entry) {
        return entry.isFolder && leadsBack(folder + '/' + entry.name);
    };
    entries.erase(std::remove_if(entries.begin(), entries.end(), isLoop), entries.end());
    return isWhole;
}

// The files directly in a folder are seen before those in its subfolders. A folder that can't be
// read completely doesn't stop the walk or change the result.
bool forEachUploadable(const QString& path, const std::function<bool(const QString&)>& see, Links links) {
    if (!QFileInfo(path).isDir()) return see(path);
    std::vector<QString> folders{path};
    std::vector<DirectoryEntry> entries;
    while (!folders.empty()) {
        const QString folder = folders.back();
        folders.pop_back();
        listUploadable(folder, entries, links);
        for (const DirectoryEntry& entry : entries) {
            const QString next = folder + '/' + entry.name;
            if (entry.isFolder)
                folders.push_back(next);
            else if (!see(next))
                return false;
        }
    }
    return true;
}
