#include "base/text/convert.h"

#include <QLocale>

std::string U2Utf(const std::wstring& text) {
    return QString::fromStdWString(text).toStdString();
}

std::wstring Utf2U(const std::string& utf8) {
    return QString::fromStdString(utf8).toStdWString();
}

QString DateTimeToUtcString(const QDateTime& time) {
    return time.toUTC().toString(Qt::ISODateWithMs);
}

QString DateTimeToCompactString(const QDateTime& time) {
    return QLocale::c().toString(time, "yyyyMMddHHmmss");
}
