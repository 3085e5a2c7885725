#pragma once
// Returns true if small files can be written to this folder without further checks: it exists, is writable, and is on a
// local disk with enough free space. Network disks are excluded, because they may hang, and other downloads would have
// to wait.
//
// The answer true is remembered for a second, because many files of a folder may arrive in this time. After false the
// caller checks the folder and the disk in detail.
#include <QString>

#include "base/api.h"

CLOUD_API bool takesSmallFiles(const QString& folder);

// Call chooseForDownloads() when the user chooses a folder for downloads. It creates the folder. If a disk is mounted
// exactly there, it remembers the disk. Without the disk an ordinary empty folder remains at this path, and files
// downloaded into it would be hidden as soon as the disk is mounted again. isWithoutItsDisk() tells whether a
// remembered disk is missing at the folder or above it.
//
// If the user chooses the folder again while the disk is missing, the disk is forgotten. Don't call
// chooseForDownloads() for a file that is downloaded only to be opened: the user hasn't chosen its folder.
void chooseForDownloads(const QString& folder);
bool isWithoutItsDisk(const QString& folder);
