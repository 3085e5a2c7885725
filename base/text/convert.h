#pragma once
// Texts between the forms that Qt, the service channel and the service's requests use.
#include <QDateTime>
#include <QString>
#include <string>

#include "base/api.h"

CLOUD_API std::string U2Utf(const std::wstring& text);  // to UTF-8
CLOUD_API std::wstring Utf2U(const std::string& utf8);

// In this machine's zone. Left to itself, Qt reads the zone's file for every time that it makes or changes.
CLOUD_API QDateTime localTime(qint64 msSinceEpoch = QDateTime::currentMSecsSinceEpoch());

// Times as the service reads them, with the digits 0 to 9 whatever the user's language writes. Empty for no
// time.
CLOUD_API QString DateTimeToUtcString(const QDateTime& time);      // 2024-05-01T12:30:00.000Z
CLOUD_API QString DateTimeToCompactString(const QDateTime& time);  // 20240501143000, in the time's own zone
CLOUD_API QDateTime fromCompactString(const QString& text);  // in this machine's; of any other text an invalid one
