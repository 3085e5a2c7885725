#include "base/http/trust.h"

#include <QMutex>
#include <QMutexLocker>

namespace {
QMutex mutex;
QString& path() {
    static QString value;
    return value;
}
}  // namespace

void setExtraCaFile(const QString& newPath) {
    QMutexLocker lock(&mutex);
    path() = newPath;
}

QString extraCaFile() {
    QMutexLocker lock(&mutex);
    return path();
}
