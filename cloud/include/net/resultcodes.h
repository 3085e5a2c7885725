#pragma once
// The numbers that requests return, beside the service's own codes and the HTTP client's.
#include <QJsonValue>
#include <QString>
#include <QtGlobal>

#include "base/api.h"
#include "base/results.h"

namespace net {

enum ResultCode : qint64 {
    Success = result::Success,
    Failed = result::Failed,
    Unusable = -1,  // an answer came, but what was asked for is not in it
    StopRequested = result::StopRequested,
    NoToken = result::LoginNeeded,
};

// A code as text; some services write it as a number.
CLOUD_API QString codeText(const QJsonValue& code);

// The text of a code as a result. Only "0000" gives 0: a text that is no number, is too large for one, or
// would read as 0 without being the success text is a failure like any other.
CLOUD_API qint64 resultOf(const QString& codeText);
// The same where the service writes numbers: any zero is the success.
CLOUD_API qint64 resultOfNumber(const QString& codeText, qint64 whenUnreadable = Failed);

// Codes by which the service says that the login token is no longer valid.
CLOUD_API bool isInvalidLoginCode(qint64 code);

}  // namespace net
