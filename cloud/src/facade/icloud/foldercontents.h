#pragma once
// What lies in a local folder that goes up by the classic tree. What is in it may get another name at any time, as a browser's
// "film.part" does in the end: then it goes up by that. Included by the façade's sources only.
#include <QHash>
#include <QVector>
#include <functional>
#include <vector>

#include "base/records/cloudfilebase.h"
#include "platform/directory.h"

class FolderContents {
public:
    // The place is the folder at the service, as the tree knows it. Somebody may have deleted it there: "awaitPlace" gives it its
    // id again.
    FolderContents(const QString& path, int place, std::function<void()> awaitPlace)
        : m_path(path), m_place(place), m_awaitPlace(std::move(awaitPlace)) {}

    bool read();                                                        // false: it can't be read to its end
    const QVector<CloudFileBasePtr>& files() const { return m_files; }  // new entries, also for what can't go up
    int folderNumber() const { return int(m_folders.size()); }
    QString folder(int number);  // its path by now
    int firstFailure() const { return m_firstFailure; }

private:
    bool take(const DirectoryEntry& entry, bool evenIfGone);  // false: it has gone

    const QString m_path;
    const int m_place;
    const std::function<void()> m_awaitPlace;
    QHash<QString, CloudFileBasePtr> m_known;  // by name, from all looks
    QVector<CloudFileBasePtr> m_files;
    std::vector<DirectoryEntry> m_folders;
    int m_firstFailure = 0;
};
