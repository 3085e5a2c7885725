#pragma once
#include <QFileInfo>

#include "base/api.h"
#include "base/records/cloudfilebase.h"

// The record of a file or folder that is to go up, with what the disk says of it; it waits. Its maker adds the rest.
CloudFileBasePtr newUpload(const QFileInfo& local, int accountId);
// False when a folder is where its file was, or the other way round, or another folder.
CLOUD_API bool isOfWhatIsThere(const CloudFileBase& upload);
