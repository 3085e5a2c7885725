#include "base/http/trust.h"

#include <QMutex>
#include <QMutexLocker>

namespace {
QBasicMutex mutex;
QString& path() {
    static auto* value = new QString;  // a transfer may still run when the statics go
    return *value;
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
