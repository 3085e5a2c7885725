#pragma once
// The files and folders in a local folder that the classic façade uploads. Another program may rename them while the
// folder is read, as a browser renames "film.part" when the download is complete. Then they are uploaded under the new
// name.
#include <QHash>
#include <QVector>
#include <functional>
#include <vector>

#include "base/records/cloudfilebase.h"
#include "platform/directory.h"

class FolderContents {
public:
    // `place` is the node of the target folder. If this folder was deleted at the service and is being created again,
    // the node has no sid. Then awaitPlace() waits for the thread that creates the folder, or creates it itself.
    FolderContents(const QString& path, int place, std::function<void()> awaitPlace)
        : m_path(path), m_place(place), m_awaitPlace(std::move(awaitPlace)) {}

    bool read();                                                        // false: the folder can't be read completely
    const QVector<CloudFileBasePtr>& files() const { return m_files; }  // also those that can't be uploaded
    int folderNumber() const { return int(m_folders.size()); }
    QString folder(int number);  // returns the folder's path, also if it was renamed after read()
    int firstFailure() const { return m_firstFailure; }

private:
    bool take(const DirectoryEntry& entry, bool evenIfGone);  // false: the folder has to be read again

    const QString m_path;
    const int m_place;
    const std::function<void()> m_awaitPlace;
    QHash<QString, CloudFileBasePtr> m_known;  // the files by name; kept when the folder is read again
    QVector<CloudFileBasePtr> m_files;
    std::vector<DirectoryEntry> m_folders;
    int m_firstFailure = 0;
};
