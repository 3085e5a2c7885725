#pragma once
#include <QFileInfo>

#include "base/api.h"
#include "base/records/cloudfilebase.h"

// Returns the record of a new, waiting upload, with what the local disk tells about the file or folder. The caller adds
// the rest.
CloudFileBasePtr newUpload(const QFileInfo& local, int accountId);
// Returns false if a folder now lies where the file was, or if the folder is gone or was replaced.
CLOUD_API bool isOfWhatIsThere(const CloudFileBase& upload);
