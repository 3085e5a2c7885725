// safeLocalName: the one way from a name out of a request, an answer or the page to a local file.
#include <QCryptographicHash>
#include <QRegularExpression>
#include <cstring>

#include "base/files/cxfileinfo.h"

namespace {
constexpr int longestNameBytes = 255;  // of the usual file systems, in UTF-8
constexpr int longestSuffix = 16;

// The wide form of a character looks the same and means nothing to any file system.
QChar wide(QChar character) {
    return QChar(character.unicode() + 0xFEE0);
}

QChar harmless(QChar character) {
    const ushort code = character.unicode();
    if (code < 0x20) return QChar(0x2400 + code);  // the pictures of control characters
    if (code == 0x7F) return QChar(0x2421);
    if (code > 0x7F && code < 0xA0) return QChar(QChar::ReplacementCharacter);
    return code < 0x80 && strchr("/\\:*?\"<>|", code) ? wide(character) : character;
}

// Some systems open a device under these names, whatever suffix follows.
bool isDeviceName(const QString& name) {
    static const QRegularExpression devices("^(CON|PRN|AUX|NUL|COM[0-9]|LPT[0-9]) *([.]|$)",
                                            QRegularExpression::CaseInsensitiveOption);
    return devices.match(name).hasMatch();
}

QString cutToBytes(QString text, int bytes) {
    text.truncate(bytes);
    while (text.toUtf8().size() > bytes) text.chop(1);
    if (!text.isEmpty() && text.at(text.size() - 1).isHighSurrogate()) text.chop(1);
    return text;
}

// Names that differ anywhere still differ, and the suffix still says what the file is.
QString shortened(const QString& name) {
    const int dot = name.lastIndexOf('.');
    const QString suffix = dot > 0 && name.size() - dot <= longestSuffix ? name.mid(dot) : QString();
    const QByteArray digest =
        QCryptographicHash::hash(name.toUtf8(), QCryptographicHash::Sha256).toHex().left(8);
    const QString end = '~' + QString::fromLatin1(digest) + suffix;
    return cutToBytes(name, longestNameBytes - end.toUtf8().size()) + end;
}
}  // namespace

QString safeLocalName(const QString& name) {
    if (name.isEmpty()) return "_";
    QString safe = name;
    for (QChar& character : safe) character = harmless(character);
    // A dot or space at the end is dropped by some systems, which would then open another file.
    if (safe.endsWith('.')) safe.back() = wide('.');
    if (safe.endsWith(' ')) safe.back() = QChar(0x2420);
    if (isDeviceName(safe)) safe[0] = wide(safe[0]);
    return safe.toUtf8().size() > longestNameBytes ? shortened(safe) : safe;
}
