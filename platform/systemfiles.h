#pragma once
// Reads small files that describe the system, mostly those of the kernel in /proc and /sys.
#include <QByteArray>
#include <QString>

// Returns the file's text, or an empty one if it can't be read.
QByteArray readSystemFile(const QString& path);
// Returns the number after a label, as in "MemTotal:  123 kB", or -1 if the label is missing.
qint64 kilobytesIn(const QByteArray& text, const char* label);

// Makes readSystemFile() read below this folder, so that tests can have a /proc and /sys of their own. With an empty
// text it reads the real files again. No other thread may run during this call.
void setSystemRoot(const QString& folder);
QString systemPath(const QString& path);
