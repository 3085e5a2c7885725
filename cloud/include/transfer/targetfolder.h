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

// Creates a folder that the user has chosen for downloads. If a disk is mounted exactly there, remembers the disk. If
// the user chooses the folder again while the disk is missing, forgets the disk, so that downloads work without it.
// Don't call this for a file that is downloaded only to be opened: the user hasn't chosen its folder.
void chooseForDownloads(const QString& folder);
// Returns true if a remembered disk is missing that was mounted at this folder or above it. Files downloaded there now
// would be hidden as soon as the disk is mounted again.
bool isWithoutItsDisk(const QString& folder);
