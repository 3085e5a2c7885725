#include "base/text/wellformed.h"

#include <QRegularExpression>

namespace {
constexpr QChar Replacement(QChar::ReplacementCharacter);

template <class IsFit>
QString replaceUnits(QString text, IsFit isFit) {
    for (int at = 0; at < text.size(); ++at) {
        const QChar unit = qAsConst(text).at(at);
        const bool startsPair =
            unit.isHighSurrogate() && at + 1 < text.size() && qAsConst(text).at(at + 1).isLowSurrogate();
        if (startsPair)
            ++at;
        else if (unit.isSurrogate() || !isFit(unit.unicode()))
            text[at] = Replacement;
    }
    return text;
}

bool fitsXml(ushort unit) { return unit >= 0x20 ? unit < 0xfffe : unit == '\t' || unit == '\n' || unit == '\r'; }

// The XML reader fails on references to characters that XML doesn't allow, such as "&#0;". Replaces these references by
// the characters, so that replaceUnits() can then treat them like all others.
QString withoutOddReferences(const QString& xml) {
    static const QRegularExpression sectionOrReference("<!\\[CDATA\\[.*?\\]\\]>|&#(?:x([0-9a-fA-F]+)|([0-9]+));",
                                                       QRegularExpression::DotMatchesEverythingOption);
    QString result;
    int copied = 0;
    for (auto each = sectionOrReference.globalMatch(xml); each.hasNext();) {
        const auto match = each.next();
        const bool isHex = match.capturedLength(1) > 0;
        if (!isHex && match.capturedLength(2) == 0) continue;
        bool isNumber = false;
        const uint code = match.captured(isHex ? 1 : 2).toUInt(&isNumber, isHex ? 16 : 10);
        const bool isUnit = isNumber && code <= 0xffff;
        if (isUnit ? fitsXml(ushort(code)) && !QChar::isSurrogate(code) : isNumber && code <= 0x10ffff) continue;
        result += xml.midRef(copied, match.capturedStart() - copied);
        result += isUnit ? QChar(ushort(code)) : Replacement;
        copied = match.capturedEnd();
    }
    return copied == 0 ? xml : result + xml.midRef(copied);
}
}  // namespace

QString wellFormed(const QString& text) {
    return replaceUnits(text, [](ushort) { return true; });
}

QByteArray wellFormedJson(QByteArray json) {
    constexpr int EscapeLength = 6;
    // At the start of a string, Qt's JSON reader drops the character U+FEFF, unless it is escaped.
    json.replace("\"\xEF\xBB\xBF", "\"\\ufeff");
    // Returns the UTF-16 unit of the escape "\uXXXX" at this position, or 0 if there is none.
    const auto unitAt = [&json](int at) {
        return json.mid(at, 2) == "\\u" ? json.mid(at + 2, 4).toUShort(nullptr, 16) : ushort(0);
    };
    for (int at = json.indexOf('\\'); at >= 0; at = json.indexOf('\\', at)) {
        const ushort unit = unitAt(at);
        if (!QChar::isSurrogate(unit)) {
            at += 2;  // also skips the escaped character, which may be a backslash
        } else if (QChar::isHighSurrogate(unit) && QChar::isLowSurrogate(unitAt(at + EscapeLength))) {
            at += 2 * EscapeLength;
        } else {
            json.replace(at, EscapeLength, "\\ufffd");
            at += EscapeLength;
        }
    }
    return json;
}

QString wellFormedXml(const QString& xml) {
    return replaceUnits(xml.contains("&#") ? withoutOddReferences(xml) : xml, fitsXml);
}
