#pragma once
// When the user stops the transfer of a folder, the disk keeps its task, so that the list of ended transfers can show
// how much has arrived. keepSnapshots() writes that into the task.
#include "cache/taskbook.h"

// A folder's upload gets smaller when single files in it are stopped. Stores the new sizes of the top folders.
void saveShrunkRoots(const TaskBook::Tasks& stoppedFiles);

// Stores how much of each folder has arrived, and its stage: done, partly or failed. Call this after the book has
// stopped the tasks. withFailures: the download folders in which files had failed before the stop.
void keepSnapshots(const TaskBook::Tasks& stoppedFolders, const QSet<CloudFileBasePtr>& withFailures = {});

// Tells which ended tasks can't be deleted yet. A scan transfers every file that has no task. So an ended task has to
// stay as long as its top folder is still to be scanned. Tasks in a stopped folder needn't stay, because scans skip
// this folder.
class NextScans {
public:
    bool need(const CloudFileBasePtr& task);

private:
    QHash<QString, bool> m_isDue;  // whether a scan is due, by the lsid of the top folder
};

// Returns the ended tasks at the top that no list shows, with everything below them.
TaskBook::Tasks unlistedTasks();
