// safeLocalName() makes a name from the service or the host safe for a local file (see base/files/cxfileinfo.h).
#include <QCryptographicHash>

#include "base/files/cxfileinfo.h"
#include "base/text/wellformed.h"

namespace {
constexpr int longestNameBytes = 255;  // the limit of the usual file systems, in UTF-8
constexpr int longestSuffix = 16;

// These replace slashes and NUL characters in a name, and the last dot of the names "." and "..". They look alike, but
// have no special meaning for the file system.
constexpr QChar WideSlash(0xFF0F), PictureOfNul(0x2400), WideDot(0xFF0E);

QString cutToBytes(QString text, int bytes) {
    text.truncate(bytes);
    while (text.toUtf8().size() > bytes) text.chop(1);
    if (!text.isEmpty() && text.at(text.size() - 1).isHighSurrogate()) text.chop(1);
    return text;
}

// Shortens a name that is too long. A digest of the whole name keeps different names different. The file's extension
// stays, unless it is long itself.
QString shortened(const QString& name) {
    const int dot = name.lastIndexOf('.');
    const QString suffix = dot > 0 && name.size() - dot <= longestSuffix ? name.mid(dot) : QString();
    const QByteArray digest = QCryptographicHash::hash(name.toUtf8(), QCryptographicHash::Sha256).toHex().left(8);
    const QString end = '~' + QString::fromLatin1(digest) + suffix;
    return cutToBytes(name, longestNameBytes - end.toUtf8().size()) + end;
}
}  // namespace

QString safeLocalName(const QString& name) {
    if (name.isEmpty()) return "_";
    QString safe = wellFormed(name);
    safe.replace('/', WideSlash).replace(QChar(0), PictureOfNul);
    if (safe == "." || safe == "..") safe.back() = WideDot;
    return safe.toUtf8().size() > longestNameBytes ? shortened(safe) : safe;
}
