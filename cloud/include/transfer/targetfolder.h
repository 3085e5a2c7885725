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

// Creates a folder that the user has chosen for downloads. If a disk is mounted exactly there, this is remembered.
// Without the disk only an empty folder is left at this path. Files downloaded into it would be hidden as soon as the
// disk is mounted again. So isWithoutItsDisk() tells whether a remembered disk is missing.
//
// If the user chooses the folder again while the disk is missing, the disk is forgotten. Don't call
// chooseForDownloads() for a file that is downloaded only to be opened: the user hasn't chosen its folder.
void chooseForDownloads(const QString& folder);
bool isWithoutItsDisk(const QString& folder);  // also if the disk was mounted at a folder above
