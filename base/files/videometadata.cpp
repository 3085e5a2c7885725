#include "base/files/videometadata.h"

#include <QDateTime>
#include <QFile>
#include <QFileInfo>
#include <QtEndian>

namespace {
// The file consists of boxes. A box begins with the size of the whole box and with a name of four letters. The
// content follows, and may consist of boxes again.
struct Box {
    qint64 begin = 0;  // where the content begins in the file
    qint64 end = 0;
};

template <class Number>
Number number(const QByteArray& bytes, int offset) {
    return qFromBigEndian<Number>(bytes.constData() + offset);
}

bool findBox(QFile& file, const Box& outer, const char* wanted, Box& found) {
    constexpr int head = 8, longHead = 16;
    constexpr int mostBoxes = 10000;
    qint64 position = outer.begin;
    for (int count = 0; count < mostBoxes && position + head <= outer.end; ++count) {
        if (!file.seek(position)) return false;
        const QByteArray bytes = file.read(longHead);
        if (bytes.size() < head) return false;
        qint64 size = number<quint32>(bytes, 0);
        const bool isLong = size == 1;
        if (isLong && bytes.size() == longHead) size = number<qint64>(bytes, head);
        if (size == 0) size = outer.end - position;  // 0: the box reaches to the end of `outer`
        const int headSize = isLong ? longHead : head;
        if (size < headSize || size > outer.end - position) return false;
        if (bytes.mid(4, 4) == wanted) {
            found = {position + headSize, position + size};
            return true;
        }
        position += size;
    }
    return false;
}

// Reads when the video was made, from its movie header. The header begins with a version, which tells whether its times
// have 4 or 8 bytes. Then comes the time of creation, in seconds since 1904.
QDateTime creationTime(QFile& file) {
    Box movie, header;
    if (!findBox(file, {0, file.size()}, "moov", movie) || !findBox(file, movie, "mvhd", header)) return {};
    if (!file.seek(header.begin)) return {};
    constexpr int timeOffset = 4;
    const QByteArray bytes = file.read(qMin<qint64>(12, header.end - header.begin));
    if (bytes.size() < 12) return {};
    const qint64 seconds = bytes[0] == 1 ? number<qint64>(bytes, timeOffset) : number<quint32>(bytes, timeOffset);
    static const QDateTime start(QDate(1904, 1, 1), QTime(0, 0), Qt::UTC);
    constexpr qint64 latest = 1LL << 33;  // in the year 2176; larger numbers are errors
    return seconds > 0 && seconds < latest ? start.addSecs(seconds).toLocalTime() : QDateTime();
}
}  // namespace

bool VideoMetaData::getMetaDataInfo(const QString& path, QMap<QString, QString>& out) {
    QFile file(path);
    if (!QFileInfo(path).isFile() || !file.open(QIODevice::ReadOnly)) return false;
    const QDateTime taken = creationTime(file);
    if (!taken.isValid()) return false;
    out["Date"] = taken.toString(Qt::ISODate);
    return true;
}
