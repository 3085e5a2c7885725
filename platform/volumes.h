#pragma once
// Volumes are the mounted file systems that hold files. readVolumeSpace() and volumeRoot() also find the volume for a
// file or folder that doesn't exist yet.
#include <QString>
#include <QVector>

// Returns the absolute path if it exists, else the nearest folder above it that does.
QString existingPart(const QString& path);

struct VolumeSpace {  // bytes
    qint64 free = 0;  // what this user may still write
    qint64 total = 0;
};
// Reads how much space the path's volume has. Returns false and leaves `space` as it is if the volume doesn't tell.
// That doesn't mean that it is full.
bool readVolumeSpace(const QString& path, VolumeSpace& space);

// Returns the id that the path's volume got when it was formatted, such as "7F36-734E". It tells two memory cards apart.
// Empty if the system doesn't tell it.
QString volumeId(const QString& path);
QString volumeRoot(const QString& path);  // the folder where the path's volume is mounted
bool isMountPoint(const QString& path);   // whether a volume is mounted at this very folder; false if unknown

struct Volume {
    QString root;           // a folder in which the user may store files; ends with a slash
    bool isSystem = false;  // true for the volume with the user's home folder; `root` is that folder then
};
QVector<Volume> userVolumes();  // volumes where the user may store files; first the one with their home
