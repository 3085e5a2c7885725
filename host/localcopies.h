#pragma once
// What a folder on this disk already has of a file in the cloud. No download replaces a file that the user has made or changed.
#include "host/remotedrive.h"

namespace localcopies {
bool isTaken(const QString& path);  // by anything, also by a link that leads nowhere
// Returns the name under which the folder has the same bytes: the file's own name or that with a number. Empty: the folder
// doesn't have them, or the cloud tells no digest.
QString findSame(const CloudFile& file, const QString& folder);
// Returns the name for a download: the file's own name or the first one with a number that is free. A name also counts as free if
// an earlier download of the same file has it and nobody has changed that copy.
QString chooseName(const CloudFile& file, const QString& folder);
}  // namespace localcopies
