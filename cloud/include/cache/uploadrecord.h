#pragma once
#include <QFileInfo>

#include "base/api.h"
#include "base/records/cloudfilebase.h"

// Returns the record of a new, waiting upload, with what the local disk tells about the file or folder. The caller adds
// the rest.
CloudFileBasePtr newUpload(const QFileInfo& local, int accountId);
// Returns false if the task's path now leads to a folder instead of a file, to a file instead of a folder, or to
// another folder.
CLOUD_API bool isOfWhatIsThere(const CloudFileBase& upload);
