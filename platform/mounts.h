#pragma once
// The table of mounted file systems, as this process sees it.
#include <QByteArray>
#include <QString>
#include <QVector>

struct Mount {
    QByteArray device;  // the device number, such as "8:1"
    QString point;
    QByteArray type;
    QByteArray source;
    QByteArray options;
};

bool isOnNetwork(const Mount& mount);
QVector<Mount> mounts();  // in the order of mounting

// Returns whether /etc/fstab has a disk for this folder. The disk may not be mounted now.
bool isInFstab(const QString& folder);

// Returns the mount that holds the path, or null. The path must be absolute and without symbolic links.
const Mount* mountOf(const QVector<Mount>& all, const QString& path);

// Replaces symbolic links in an absolute path by what they lead to. This ends at the first folder on a disk that may
// never answer, such as a network disk. The rest of the path stays as it is.
QString placeOf(const QVector<Mount>& all, const QString& path);
