#pragma once
// Where files can be kept, and how their disks are doing. All of it may be asked by any thread, often.
#include <QString>
#include <QStringList>
#include <string>

#include "base/api.h"

class CLOUD_API CheckClass {
public:
    // Free space in whole MiB on the volume that holds the path, which may not exist yet. Space that can't be
    // measured counts as endless, so that it never passes for a full disk.
    static quint64 getDiskFreeSpace(const QString& path);
};

// Paths in UTF-8. The two numbers are for the log.
CLOUD_API bool IsPathOnSSD(const std::string& path, int* mediaType, int* busType);

// Busy percent of the path's disk, negative while there is no figure. With a queue depth of 0 or more the
// first sample is taken and a later call will know.
CLOUD_API int GetPathDiskBusyPercent(const std::string& path, int* diskNumber, int* queueDepth);

// The volumes that a user may keep files on, as folders with a closing slash, in the order to try.
CLOUD_API QStringList getVolumeIds();
CLOUD_API bool isSystemDrives(const QString& volume);  // the one that holds the operating system

// One type of machine has a single large system volume and is told apart by its channel numbers. The type
// comes from the machine's product name.
CLOUD_API bool isVorDunaCloudBook();
