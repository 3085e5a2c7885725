#pragma once
// The folders on this disk that downloads need; each gives 0, or why it can't be so.
#include "base/records/cloudfile.h"

qint64 preparePlace(const CloudFile& file);          // something can be written where the file is to stand
qint64 makeFolder(const CloudFileBase& folderTask);  // at the task's local path
