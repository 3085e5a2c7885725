/*
 * Turns the platform's records about volumes and disks into the plain numbers, flags and lists
 * that callers expect. Free space and volume lists are asked for again at each call. Only the
 * check of the product name keeps its result.
 */
#include "base/files/disks.h"

#include <algorithm>
#include <limits>

#include "platform/disks.h"
#include "platform/machine.h"
#include "platform/volumes.h"

quint64 CheckClass::getDiskFreeSpace(const QString& path) {
    VolumeSpace space;
    // Shifting by 20 bits divides by 1048576: 5 GiB free gives 5120, and a rest below 1 MiB is
    // dropped.
    return readVolumeSpace(path, space) ? quint64(space.free) >> 20 : std::numeric_limits<quint64>::max();
}

bool IsPathOnSSD(const std::string& path, int* mediaType, int* busType) {
    const Disk disk = diskOf(QString::fromStdString(path));
    if (mediaType) *mediaType = int(disk.kind);
    if (busType) *busType = int(disk.bus);
    return disk.kind == DiskKind::SolidState || disk.kind == DiskKind::Memory;
}

int GetPathDiskBusyPercent(const std::string& path, int* diskNumber, int* queueDepth) {
    const DiskLoad load = diskLoad(QString::fromStdString(path));
    if (diskNumber) *diskNumber = load.device;
    if (queueDepth) *queueDepth = load.queueDepth;
    return load.busyPercent;
}

QStringList getVolumeIds() {
    QStringList roots;
    for (const Volume& volume : userVolumes()) roots += volume.root;
    return roots;
}

bool isSystemDrives(const QString& root) {
    const QVector<Volume> volumes = userVolumes();
    return std::any_of(volumes.begin(), volumes.end(),
                       [&](const Volume& volume) { return volume.isSystem && volume.root == root; });
}

bool isVorDunaCloudBook() {
    // Initialised once, even if several threads arrive together.
    static const bool is = productName().remove(' ').contains("VorDunaCloudBook", Qt::CaseInsensitive);
    return is;
}
