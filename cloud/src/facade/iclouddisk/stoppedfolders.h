#pragma once
// What remains of a folder transfer that a person has stopped: its task, with the bytes that came through and
// a result, so that the finished list can show it.
//
// Called after the book has stopped the tasks; their status is the book's.
#include "cache/taskbook.h"

// An upload is smaller without the files that are stopped one by one.
void saveShrunkRoots(const TaskBook::Tasks& stoppedFiles);

// One write for all of them, at once. withFailures: the downloads in which files had failed before.
void keepSnapshots(const TaskBook::Tasks& stoppedFolders, const QSet<CloudFileBasePtr>& withFailures = {});

// A folder's next scan would take what it doesn't know for something new. So what has ended or was stopped
// below a folder that is still to be scanned keeps its task. The scan passes by the folders that were
// stopped.
class NextScans {
public:
    bool need(const CloudFileBasePtr& task);

private:
    QHash<QString, bool> m_isDue;  // by root
};

// What has ended and stands in no list, with all below.
TaskBook::Tasks unlistedTasks();
