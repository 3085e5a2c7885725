#include "net/resultcodes.h"

#include <QSet>
#include <QVariant>

namespace net {

QString codeText(const QJsonValue& code) {
    return code.toVariant().toString();
}

qint64 resultOf(const QString& codeText) {
    if (codeText == "0000") return Success;
    const qint64 code = resultOfNumber(codeText);
    return code == Success ? qint64(Failed) : code;
}

qint64 resultOfNumber(const QString& codeText, qint64 whenUnreadable) {
    bool isNumber = false;
    const qint64 code = codeText.toLongLong(&isNumber);
    return isNumber ? code : whenUnreadable;
}

bool isInvalidLoginCode(qint64 code) {
    static const QSet<qint64> codes{100,        419,        1000,      1042,      4006,       4031,
                                    999833,     999881,     1000002,   1000003,   2010006,    2010013,
                                    2010051,    4000005,    5050006,   11000005,  200000401,  200000413,
                                    200000415,  200000507,  200050443, 204020401, 1809010032, 1809010036,
                                    1809111401, 1909011501, 1909011531};
    return codes.contains(code);
}

}  // namespace net
