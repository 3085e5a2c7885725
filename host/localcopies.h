#pragma once
// Finds out which local files are copies of files in the cloud, and chooses names for downloads. No download may
// replace a local file that the user has made or changed.
#include "host/remotedrive.h"

namespace localcopies {
bool isTaken(const QString& path);  // true if anything has this path, even a link that leads nowhere
// Looks in the local folder for a copy of the file: under the file's own name, then under this name with a number, and
// so on, up to the first free name. Returns the copy's name. Returns an empty text if there is none, or if the cloud
// tells no digest.
QString findSame(const CloudFile& file, const QString& folder);
// Returns the name for a download: the file's own name or the first one with a number that is free. A name also counts
// as free if an earlier download of the same file has it and nobody has changed that copy.
QString chooseName(const CloudFile& file, const QString& folder);
}  // namespace localcopies
