#pragma once
// Volumes and the disks beneath them. A path may be missing as long as one of its parent folders exists.
// Quick enough to be asked for every transfer: what doesn't change is remembered by device.
#include <QString>
#include <QVector>

struct VolumeSpace {  // bytes
    qint64 free = 0;  // to this user
    qint64 total = 0;
};
bool readVolumeSpace(const QString& path, VolumeSpace& space);  // on false, space is untouched

QString volumeRoot(const QString& path);  // the folder where its volume is mounted; empty when unknown

struct Volume {
    QString root;           // where this user may make folders on it, with a closing slash
    bool isSystem = false;  // holds the operating system; its root is the user's home
};
QVector<Volume> userVolumes();  // those a user may keep files on, the system's first

enum class DiskKind { Unknown, Rotating, SolidState, Memory, Network };
DiskKind diskKind(const QString& path);

struct DiskLoad {
    int device = -1;       // a number that tells disks apart, -1 when the path is on none
    int busyPercent = -1;  // of the last second or so; -1 until two samples exist
    int queueDepth = -1;   // requests under way now
};
DiskLoad diskLoad(const QString& path);

// Says what a folder and all below it lie on, whatever the system thinks: for virtual disks that report
// nonsense, and for tests. Unknown takes it back.
void assumeDiskKind(const QString& folder, DiskKind kind);
