/*
 * Puts one process-wide prefix before paths, reads such files whole, and picks numbers out of
 * their text.
 */
#include "platform/systemfiles.h"

#include <QFile>
#include <cstdlib>

static QString& systemRoot() {
    static QString root;
    return root;
}

void setSystemRoot(const QString& folder) { systemRoot() = folder; }

QString systemPath(const QString& path) { return systemRoot() + path; }

QByteArray readSystemFile(const QString& path) {
    QFile file(systemPath(path));
    return file.open(QIODevice::ReadOnly | QIODevice::Unbuffered) ? file.readAll() : QByteArray();
}

qint64 kilobytesIn(const QByteArray& text, const char* label) {
    const int at = text.indexOf(label);
    // strtoll() skips the blanks after the label and stops at the unit. Without digits it gives 0.
    return at < 0 ? -1 : std::strtoll(text.constData() + at + qstrlen(label), nullptr, 10);
}
