#include "foldercontents.h"

#include <algorithm>

#include "../requests/uploadadmission.h"
#include "base/files/uploadable.h"
#include "base/log.h"
#include "classictree.h"

// Reads the folder until it no longer changes, at most upload::MostLooks times. Files that vanish even during the last
// reading are listed as failed.
bool FolderContents::read() {
    bool isRead = false;
    upload::lookUntilStill(m_path, [&](bool isLast) {
        m_awaitPlace();
        std::vector<DirectoryEntry> entries;
        isRead = listUploadable(m_path, entries, Links::Followed);
        m_files.clear();
        m_folders.clear();
        m_firstFailure = 0;
        bool isWhole = true;
        for (const DirectoryEntry& entry : entries) isWhole &= take(entry, isLast);
        return isWhole;
    });
    return isRead;
}

bool FolderContents::take(const DirectoryEntry& entry, bool evenIfGone) {
    const QString path = m_path + '/' + entry.name;
    CloudFileBasePtr& file = m_known[entry.name];
    const int failure = file ? int(file->error) : int(upload::whyUnreadable(path));
    const bool isFolder = entry.isFolder && failure != upload::NameInvalid;
    if (!file && !isFolder) file = classic::tree().makeUploadNode(m_place, path, QString::number(m_place), failure);
    const bool hasNoPlace = !file && !isFolder;  // usually the target folder is being created again
    if (!evenIfGone && (hasNoPlace || (failure && upload::hasGone(path)))) {
        file.reset();
        return false;
    }
    if (isFolder) {
        m_folders.push_back(entry);
        return true;
    }
    if (file)
        m_files << file;
    else
        CLOUD_LOG(level::critical) << " path = " << path << ", makeUploadNode return failure. ";
    if (m_firstFailure == 0) m_firstFailure = file ? failure : 1;
    return true;
}

// Returns the folder's path. If the folder was renamed since read(), finds it by its inode.
QString FolderContents::folder(int number) {
    DirectoryEntry& wanted = m_folders[size_t(number)];
    std::vector<DirectoryEntry> entries;
    if (upload::hasGone(m_path + '/' + wanted.name)) listUploadable(m_path, entries, Links::Followed);
    const auto isIt = [&](const DirectoryEntry& entry) {
        const auto hasName = [&entry](const DirectoryEntry& known) { return known.name == entry.name; };
        return entry.isFolder && entry.id == wanted.id && std::none_of(m_folders.begin(), m_folders.end(), hasName);
    };
    const auto now = std::find_if(entries.begin(), entries.end(), isIt);
    if (now != entries.end()) wanted.name = now->name;
    return m_path + '/' + wanted.name;
}
