#pragma once
// The places of downloads on this disk.
#include <functional>

#include "base/records/cloudfile.h"
#include "cache/taskstore.h"
#include "transfer/fileplace.h"

// The folder that a person has chosen is there when he asks. It is never made anew: where a disk isn't mounted the files would
// come beneath its place. What lies in it is made, as often as it takes.
//
// Each gives 0, or why it can't be so.
qint64 makeFolder(const TaskStore& store, const CloudFileBase& folderTask);  // at the task's local path
qint64 makeFolderOf(const TaskStore& store, const CloudFile& file);
// Downloads a file if something can be written where it is to stand.
qint64 downloadToPlace(const TaskStore& store, const CloudFile& file, const std::function<qint64()>& download);

// Where a file has arrived, and as what. Its row gets this together with the task's end: one that still named the partial
// file could never be opened.
void keepPlace(TaskStore& store, const QSharedPointer<CloudFile>& file, const FilePlace& place);
