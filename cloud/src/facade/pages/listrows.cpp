#include "listrows.h"

QString pages::speedText(qint64 bytesPerSecond, const QString& whenZero) {
    constexpr qint64 KiB = 1024, MiB = 1024 * KiB;
    if (bytesPerSecond >= MiB) return QString::number(double(bytesPerSecond) / MiB, 'f', 2) + "MB/s";
    if (bytesPerSecond >= KiB) return QString::number(bytesPerSecond / KiB) + "KB/s";
    return bytesPerSecond ? QString::number(bytesPerSecond) + "Byte/s" : whenZero;
}
