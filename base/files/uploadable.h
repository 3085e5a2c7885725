#pragma once
// Which local files and folders go up, and how many they are. Every road asks here, and so do the counts before it.
//
// All that has a content goes, also if its name begins with a dot. What can't be read or described is told like the rest:
// its task fails, and nobody takes what has gone up for everything. Pipes, sockets and devices have nothing to send.
#include <functional>
#include <vector>

#include "base/api.h"
#include "platform/directory.h"

// What lies directly in a folder. One that a link leads back to from below is left out: it would contain itself without an
// end. False: the folder can't be read to its end.
CLOUD_API bool listUploadable(const QString& folder, std::vector<DirectoryEntry>& entries, Links links);

// Each file at a path and below it until see() answers false. True: all have been seen.
CLOUD_API bool forEachUploadable(const QString& path, const std::function<bool(const QString& file)>& see,
                                 Links links = Links::LeftOut);
