#include "platform/systemfiles.h"

#include <QFile>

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
