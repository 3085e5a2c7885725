#pragma once
// The places of downloads on this disk. The first two give 0, or why it can't be so.
#include "base/records/cloudfile.h"
#include "cache/taskstore.h"
#include "transfer/downloadinprogress.h"

qint64 preparePlace(const CloudFile& file);          // something can be written where the file is to stand
qint64 makeFolder(const CloudFileBase& folderTask);  // at the task's local path

// Where a file has arrived, and as what. Its row gets this together with the task's end: one that still named the partial
// file could never be opened.
void keepPlace(TaskStore& store, const QSharedPointer<CloudFile>& file, const DownloadInProgress& download);
