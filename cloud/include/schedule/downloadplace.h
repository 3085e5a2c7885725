#pragma once
// Prepares the local folders of downloads, and notes where a file has arrived.
#include <functional>

#include "base/records/cloudfile.h"
#include "cache/taskstore.h"
#include "transfer/fileplace.h"

// These functions make missing folders below the folder that the user has chosen. If the chosen folder itself has gone,
// they fail: its disk may not be mounted, and files at this path would be hidden when it is mounted again. They return
// 0 or an error.
qint64 makeFolder(const TaskStore& store, const CloudFileBase& folderTask);  // at the task's local path
qint64 makeFolderOf(const TaskStore& store, const CloudFile& file);
// Calls `download` if the file's folder exists or can be made, and is writable. Otherwise returns an error.
qint64 downloadToPlace(const TaskStore& store, const CloudFile& file, const std::function<qint64()>& download);

// Notes in the task's record where the file has arrived. The database gets this path in the same write as the task's
// end. So a crash can't leave a finished task with a wrong path.
void keepPlace(TaskStore& store, const QSharedPointer<CloudFile>& file, const FilePlace& place);
