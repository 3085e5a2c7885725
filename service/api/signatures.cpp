#include "service/api/signatures.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QJsonDocument>
#include <QRegularExpression>

namespace cloudservice {

void requireFresh(const QByteArray& timeStamp) {
    constexpr qint64 MaxAgeMs = 300000;
    const qint64 age = QDateTime::currentMSecsSinceEpoch() - timeStamp.toLongLong();
    if (qAbs(age) > MaxAgeMs) throw Refusal{Problem::BadRequest, "the time stamp is too old"};
}

void requireSignature(const Request& request, const QByteArray& clientId, const QByteArray& key) {
    static const QRegularExpression id("^[0-9A-F]{32}$");
    requireFresh(request.header("timestamp"));
    if (request.header("clientid") != clientId || request.header("version") != "1.1" ||
        !id.match(request.header("msgid")).hasMatch())
        throw Refusal{Problem::BadRequest, "clientId, version or msgId is wrong"};
    const QByteArray text = "clientId=" + clientId + "&clientKey=" + key +
                            "&msgId=" + request.header("msgid") +
                            "&timeStamp=" + request.header("timestamp") + "&version=1.1";
    if (request.header("signature") != QCryptographicHash::hash(text, QCryptographicHash::Sha256).toHex())
        throw Refusal{Problem::TokenInvalid, "the signature is wrong"};
}

QByteArray md5(const QByteArray& text) {
    return QCryptographicHash::hash(text, QCryptographicHash::Md5).toHex();
}

Response json(const QJsonObject& answer) {
    return Response::text(200, "application/json;charset=utf-8",
                          QJsonDocument(answer).toJson(QJsonDocument::Compact));
}

}  // namespace cloudservice
