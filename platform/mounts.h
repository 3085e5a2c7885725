#pragma once
// The table of mounted file systems, as this process sees it.
#include <QByteArray>
#include <QString>
#include <QVector>

struct Mount {
    QByteArray device;  // major:minor
    QString point;
    QByteArray type;
    QByteArray source;
    QByteArray options;
};

bool isOnNetwork(const Mount& mount);
QVector<Mount> mounts();  // in the order of mounting

// The one that holds an absolute path without links; null when there is none.
const Mount* mountOf(const QVector<Mount>& all, const QString& path);

// The absolute path without its links. A network disk may never answer: what lies there stays as it is named.
QString placeOf(const QVector<Mount>& all, const QString& path);
