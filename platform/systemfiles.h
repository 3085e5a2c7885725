#pragma once
// Reading what the kernel tells in /proc and /sys.
#include <QByteArray>
#include <QString>

// The text of one such file, empty when it can't be read.
QByteArray readSystemFile(const QString& path);
// The figure behind a label of such a text, as in "MemTotal:  123 kB"; -1 when it isn't there.
qint64 kilobytesIn(const QByteArray& text, const char* label);

// Tests put a folder of their own in front of every path read here; the empty text takes it away. Set it
// while nothing else runs.
void setSystemRoot(const QString& folder);
QString systemPath(const QString& path);
