#pragma once
// Tells facts about local disks: free space, kind, load and mount points. Any thread may call these functions. They are
// fast enough to be called often.
#include <QString>
#include <QStringList>
#include <string>

#include "base/api.h"

class CLOUD_API CheckClass {
public:
    // Returns the free space in MiB on the volume of this path, which needn't exist yet. If the space can't be
    // measured, returns the largest number, so that the disk doesn't look full.
    static quint64 getDiskFreeSpace(const QString& path);
};

// Returns true for solid state disks, and for file systems in memory. The path is UTF-8. mediaType and busType are for
// the log and may be null.
CLOUD_API bool IsPathOnSSD(const std::string& path, int* mediaType, int* busType);

// Returns how busy the path's disk has been since the previous call, in percent. A call within half a second gets the
// last result again. Returns -1 if there was no call in the last ten seconds. If the disk's load can't be measured,
// both the result and queueDepth are -1.
CLOUD_API int GetPathDiskBusyPercent(const std::string& path, int* diskNumber, int* queueDepth);

// Returns the volumes on which this user can keep files. Each is a folder that ends with a slash. The first one is the
// user's home folder: it stands for the volume with the operating system.
CLOUD_API QStringList getVolumeIds();
CLOUD_API bool isSystemDrives(const QString& volume);  // true for the first one of getVolumeIds()

// Returns true on computers of the type CloudBook. They have one large volume for the system and for files, so there
// is no reason to avoid the system's volume.
CLOUD_API bool isVorDunaCloudBook();
