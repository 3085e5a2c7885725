#include "base/text/convert.h"

std::string U2Utf(const std::wstring& text) {
    return QString::fromStdWString(text).toStdString();
}

std::wstring Utf2U(const std::string& utf8) {
    return QString::fromStdString(utf8).toStdWString();
}

QString DateTimeToUtcString(const QDateTime& time) {
    return time.toUTC().toString("yyyy-MM-ddTHH:mm:ss.zzzZ");
}
