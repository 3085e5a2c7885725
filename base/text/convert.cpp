#include "base/text/convert.h"

#include <QCalendar>
#include <QLocale>
#include <cmath>
#include <ctime>

// Qt makes its calendar when the first date becomes a text, and shows it to other threads before it is whole:
// one that writes a date in that moment ends the process with a pure virtual call. So it is made while the
// library loads.
[[maybe_unused]] static const QCalendar madeBeforeThreads;

std::string U2Utf(const std::wstring& text) { return QString::fromStdWString(text).toStdString(); }

std::wstring Utf2U(const std::string& utf8) { return QString::fromStdString(utf8).toStdWString(); }

QDateTime localTime(qint64 msSinceEpoch) {
    const time_t seconds = std::floor(double(msSinceEpoch) / 1000);
    tm local{};
    localtime_r(&seconds, &local);
    return QDateTime::fromMSecsSinceEpoch(msSinceEpoch, Qt::OffsetFromUTC, int(local.tm_gmtoff));
}

QString DateTimeToUtcString(const QDateTime& time) { return time.toUTC().toString(Qt::ISODateWithMs); }

QString DateTimeToCompactString(const QDateTime& time) { return QLocale::c().toString(time, "yyyyMMddHHmmss"); }
