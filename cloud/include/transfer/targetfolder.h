#pragma once
// takesSmallFiles() returns true if small files can be written to a folder without further checks: it exists, is
// writable, and is on a local disk with enough free space. Network disks are excluded, because they may hang, and other
// downloads would have to wait.
//
// The answer true is remembered for a second, because many files of a folder may arrive in this time. After false the
// caller checks the folder and the disk in detail.
#include <QString>

#include "base/api.h"

CLOUD_API bool takesSmallFiles(const QString& folder);

// Creates a folder that the user has chosen for downloads, and remembers the disk on which it lies. If that disk is
// missing now, doesn't create the folder: downloads to it fail until the disk is mounted. But if the user has replaced
// the disk by an ordinary folder, forgets the disk, and downloads go there.
// Don't call this for a file that is downloaded only to be opened: the user hasn't chosen its folder.
void chooseForDownloads(const QString& folder);
// Returns true if a remembered disk isn't mounted now, and its place is this folder or one above it. Files downloaded
// there now would be hidden as soon as the disk is mounted again.
bool isWithoutItsDisk(const QString& folder);
