#pragma once
// Decides which local files and folders are uploaded. All uploads of folders use these functions, and so do the checks
// that count the files first.
//
// Files and folders whose names begin with a dot are uploaded, too. Pipes, sockets and devices are left out. Files that
// can't be read are listed like the others. Then their tasks fail, and the user sees that something is missing.
#include <functional>
#include <vector>

#include "base/api.h"
#include "platform/directory.h"

// Lists the files and folders directly in a folder. Leaves out a link that leads to a folder above it, because the
// folder would then contain itself again and again. Returns false if the folder can't be read completely.
CLOUD_API bool listUploadable(const QString& folder, std::vector<DirectoryEntry>& entries, Links links);

// Calls see() for each file in the folder `path` and its subfolders, or for `path` itself if it is no folder. Stops and
// returns false as soon as see() returns false.
CLOUD_API bool forEachUploadable(const QString& path, const std::function<bool(const QString& file)>& see,
                                 Links links = Links::LeftOut);
