#pragma once
// The results that requests can have in addition to the service's own codes and those of the HTTP client.
#include <QJsonValue>
#include <QString>
#include <QtGlobal>

#include "base/api.h"
#include "base/results.h"

namespace net {

using ResultCode = qint64;

constexpr ResultCode Success = result::Success;
constexpr ResultCode Failed = result::Failed;
constexpr ResultCode Unusable = -1;  // usually: the answer lacks the wanted data
constexpr ResultCode StopRequested = result::StopRequested;
constexpr ResultCode NoToken = result::LoginNeeded;

// Returns a JSON code as text. Some services write it as a number.
CLOUD_API QString codeText(const QJsonValue& code);

// Converts a service's code to a result. Only "0000" gives Success. Other zeros, such as "0", give Failed, and so does
// a text that isn't a number or is too large for one.
CLOUD_API qint64 resultOf(const QString& codeText);
// The same for services that write numbers. Here "0" gives Success, too.
CLOUD_API qint64 resultOfNumber(const QString& codeText, qint64 whenUnreadable = Failed);

// True if this code of the service means that the login token is no longer valid.
CLOUD_API bool isInvalidLoginCode(qint64 code);

}  // namespace net
