#pragma once
// The disks beneath volumes. A path may be missing as long as one of its parent folders exists. Quick enough
// to be asked for every transfer: what a disk is gets remembered for a minute, by device.
#include <QString>

enum class DiskKind { Unknown, Rotating, SolidState, Memory, Network };
enum class DiskBus { Unknown, Ata, Usb, Nvme, Card, Virtual };

struct Disk {
    DiskKind kind = DiskKind::Unknown;
    DiskBus bus = DiskBus::Unknown;
};
Disk diskOf(const QString& path);

struct DiskLoad {
    int device = -1;       // a number that tells disks apart; -1 when there is no disk, or none that can be seen
    int busyPercent = -1;  // since the sample before, half a second ago or more; -1 until there are two
    int queueDepth = -1;   // requests under way now
};
DiskLoad diskLoad(const QString& path);

// Says what a folder and all below it lie on, whatever the system thinks: for virtual disks that report
// nonsense, and for tests. Unknown takes it back.
void assumeDiskKind(const QString& folder, DiskKind kind);
