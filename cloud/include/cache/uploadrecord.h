#pragma once
#include <QFileInfo>

#include "base/api.h"
#include "base/records/cloudfilebase.h"

// Returns the record of a new, waiting upload, with what the local disk tells about the file or folder. The caller adds
// the rest.
CloudFileBasePtr newUpload(const QFileInfo& local, int accountId);
// Returns whether the task still fits what is at its local path. A folder's task needs the same folder there, as far as
// the local disk can tell. A file's task only fails this check if a folder is there.
CLOUD_API bool fitsLocalPath(const CloudFileBase& upload);
