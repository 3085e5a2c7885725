#pragma once
// Converts texts and times between Qt, the C++ standard library and the service.
#include <QDateTime>
#include <QString>
#include <string>

#include "base/api.h"

CLOUD_API std::string U2Utf(const std::wstring& text);  // to UTF-8
CLOUD_API std::wstring Utf2U(const std::string& utf8);

// Returns a time in this machine's time zone. This is much faster than Qt's own local times, for which the system
// checks again and again whether the time zone's file has changed.
CLOUD_API QDateTime localTime(qint64 msSinceEpoch = QDateTime::currentMSecsSinceEpoch());

// Convert times to the forms of the service, always with the digits 0 to 9, also if the user's language has others.
// Empty if the time is invalid.
CLOUD_API QString DateTimeToUtcString(const QDateTime& time);      // 2024-05-01T12:30:00.000Z
CLOUD_API QString DateTimeToCompactString(const QDateTime& time);  // 20240501143000, in the time's own zone
CLOUD_API QDateTime fromCompactString(const QString& text);        // the compact form, read as local time
