#pragma once
// Tells on what kind of storage a path lies (a local disk, the memory or a network disk), and how busy the disk is. The
// file or folder needn't exist yet. These functions are fast enough to be called for every transfer: a disk's kind is
// remembered for a minute.
#include <QString>

enum class DiskKind { Unknown, Rotating, SolidState, Memory, Network };
enum class DiskBus { Unknown, Ata, Usb, Nvme, Card, Virtual };

struct Disk {
    DiskKind kind = DiskKind::Unknown;
    DiskBus bus = DiskBus::Unknown;
};
Disk diskOf(const QString& path);

struct DiskLoad {
    int device = -1;  // number of the disk; -1 if no disk is known for the path
    // How busy the disk was since the last call for it, in percent of that time. -1 if there was no call in the last
    // ten seconds. A call within half a second gets the last result again.
    int busyPercent = -1;
    int queueDepth = -1;  // requests that the disk is working on
};
DiskLoad diskLoad(const QString& path);

// Sets the kind of disk for a folder and everything below it, whatever the system reports; Unknown removes the setting.
// This is for tests.
void assumeDiskKind(const QString& folder, DiskKind kind);
