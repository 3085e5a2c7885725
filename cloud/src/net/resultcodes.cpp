#include "net/resultcodes.h"

#include <QVariant>

#include "base/text/errorcodemanagement.h"

namespace net {

QString codeText(const QJsonValue& code) { return code.toVariant().toString(); }

qint64 resultOf(const QString& codeText) {
    if (codeText == "0000") return Success;
    const qint64 code = resultOfNumber(codeText);
    return code == Success ? Failed : code;
}

qint64 resultOfNumber(const QString& codeText, qint64 whenUnreadable) {
    bool isNumber = false;
    const qint64 code = codeText.toLongLong(&isNumber);
    return isNumber ? code : whenUnreadable;
}

bool isInvalidLoginCode(qint64 code) { return ErrorCodeManagement::isInvalidLoginCode(code); }

}  // namespace net
