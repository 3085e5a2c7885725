#pragma once
// Volumes: the mounted file systems that hold files. A path may be missing as long as one of its parent
// folders exists.
#include <QString>
#include <QVector>

// The path itself, absolute, or the nearest folder above it that exists.
QString existingPart(const QString& path);

struct VolumeSpace {  // bytes
    qint64 free = 0;  // to this user
    qint64 total = 0;
};
// False, and space is untouched, also for a file system that tells no sizes: it isn't full.
bool readVolumeSpace(const QString& path, VolumeSpace& space);

QString volumeRoot(const QString& path);  // the folder where its volume is mounted
bool isMountPoint(const QString& path);   // a volume is mounted right there; false where the system can't tell

struct Volume {
    QString root;           // where this user may make folders on it, with a closing slash
    bool isSystem = false;  // holds the operating system; its root is the user's home
};
QVector<Volume> userVolumes();  // those a user may keep files on, the system's first
