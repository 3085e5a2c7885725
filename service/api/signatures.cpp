#include "service/api/signatures.h"

#include <QCryptographicHash>
#include <QDateTime>
#include <QJsonDocument>
#include <QRegularExpression>

namespace cloudservice {

void requireFresh(const QByteArray& timeStamp) {
    constexpr qint64 MaxAgeMs = 300000;
    const qint64 age = QDateTime::currentMSecsSinceEpoch() - timeStamp.toLongLong();
    refuseIf(qAbs(age) > MaxAgeMs, "the time stamp is too old");
}

void requireSignature(const Request& request, const QByteArray& clientId, const QByteArray& key) {
    static const QRegularExpression id("^[0-9A-Fa-f]{32}$");
    requireFresh(request.header("timestamp"));
    refuseIf(request.header("clientid") != clientId || request.header("version") != "1.1" ||
                 !id.match(request.header("msgid")).hasMatch(),
             "clientId, version or msgId is wrong");
    const QByteArray text = "clientId=" + clientId + "&clientKey=" + key + "&msgId=" + request.header("msgid") +
                            "&timeStamp=" + request.header("timestamp") + "&version=1.1";
    if (request.header("signature") != QCryptographicHash::hash(text, QCryptographicHash::Sha256).toHex())
        throw Refusal{Problem::TokenInvalid, "the signature is wrong"};
}

void requireLogSignature(const Request& request, const QJsonObject& params, const QByteArray& key) {
    const QList<QByteArray> parts = request.header("quelby-sign").split(',');
    refuseIf(parts.size() != 4 || !parts[0].isEmpty() || parts[2].size() != 16 ||
                 request.header("quelby-client").isEmpty() || request.header("quelby-device").isEmpty(),
             "the QUELBY headers are malformed");
    requireFresh(parts[1]);
    QStringList pairs;
    for (auto param = params.begin(); param != params.end(); ++param) {
        const QString value = param->toVariant().toString();
        if (!value.isEmpty()) pairs += param.key() + '=' + value;
    }
    const QByteArray text = pairs.join('&').toUtf8() + "&key=" + md5(parts[1] + ':' + parts[2] + ':' + key);
    if (parts[3] != (params.isEmpty() ? QByteArray() : md5(text).toUpper()))
        throw Refusal{Problem::TokenInvalid, "the signature is wrong"};
}

QByteArray md5(const QByteArray& text) { return QCryptographicHash::hash(text, QCryptographicHash::Md5).toHex(); }

Response json(const QJsonObject& answer) {
    return Response::text(200, "application/json;charset=utf-8", QJsonDocument(answer).toJson(QJsonDocument::Compact));
}

}  // namespace cloudservice
