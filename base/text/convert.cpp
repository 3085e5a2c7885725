#include "base/text/convert.h"

#include <QCalendar>
#include <QLocale>
#include <algorithm>
#include <cmath>
#include <ctime>

// Qt creates its calendar object when a date is first converted to text. If another thread converts a date at the same
// moment, it may find the object half constructed, and the process crashes with a pure virtual call. So the calendar is
// created here, while the library loads.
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

// Doesn't use Qt's parser, which is slow: a list from the service has several times for each file, and parsing them
// would take longer than everything else.
QDateTime fromCompactString(const QString& text) {
    const auto isDigit = [](QChar c) { return c >= '0' && c <= '9'; };
    if (text.size() != 14 || !std::all_of(text.begin(), text.end(), isDigit)) return {};
    const auto part = [&text](int from, int size) { return text.midRef(from, size).toInt(); };
    const QDate day(part(0, 4), part(4, 2), part(6, 2));
    const QTime time(part(8, 2), part(10, 2), part(12, 2));
    if (!day.isValid() || !time.isValid()) return {};
    const qint64 asUtc = QDateTime(day, time, Qt::UTC).toMSecsSinceEpoch();
    // When the clocks change, some local times exist twice, and others don't exist. So try the UTC offset of the day
    // before, which gives the first of two times, then that of the day after. If neither fits, the time doesn't exist.
    for (const qint64 dayBeside : {-86'400'000, 86'400'000}) {
        const int offset = localTime(asUtc + dayBeside).offsetFromUtc();
        const QDateTime found = localTime(asUtc - offset * qint64(1000));
        if (found.date() == day && found.time() == time) return found;
    }
    return {};
}
