// The configuration centre: its requests carry no login but a signature made with the client's key.
#include <QCryptographicHash>
#include <QJsonDocument>
#include <QRegularExpression>

#include "service/api/api.h"
#include "service/api/endpoints.h"

namespace cloudservice {
namespace {

QByteArray signature(const QByteArray& key, const Request& request) {
    const QByteArray text =
        "clientId=" + request.header("clientid") + "&clientKey=" + key + "&msgId=" + request.header("msgid") +
        "&timeStamp=" + request.header("timestamp") + "&version=" + request.header("version");
    return QCryptographicHash::hash(text, QCryptographicHash::Sha256).toHex();
}

void requireSignature(const Backend& backend, const Request& request) {
    static const QRegularExpression id("^[0-9A-F]{32}$");
    const qint64 age = QDateTime::currentMSecsSinceEpoch() - request.header("timestamp").toLongLong();
    if (request.header("clientid") != "pcapp" || request.header("version") != "1.1" ||
        !id.match(request.header("msgid")).hasMatch() || qAbs(age) > 300000)
        throw Refusal{Problem::BadRequest, "clientId, version, msgId or timeStamp is wrong"};
    if (request.header("signature") != signature(backend.clientKey, request))
        throw Refusal{Problem::TokenInvalid, "the signature is wrong"};
}

// Whether a feature is switched on for a user.
QJsonObject featureStatus(Backend& backend, const QJsonObject& body) {
    for (const QString& name : backend.accounts.names()) {
        const auto account = backend.accounts.find(name);
        if (account->details.userDomainId == body["userId"].toString())
            return {{"status", account->details.features.value(body["businessType"].toString())}};
    }
    throw Refusal{Problem::NotFound, "there is no such user"};
}

using Handler = QJsonObject (*)(Backend&, const QJsonObject&);

Response answer(Backend& backend, const Request& request, Handler handler) {
    QJsonObject answer;
    try {
        refuseIfAsked(request);
        requireContentType(request, "application/json");
        requireSignature(backend, request);
        answer = {{"resultCode", 200},
                  {"resultData", handler(backend, QJsonDocument::fromJson(request.body).object())}};
    } catch (const Refusal& refusal) {
        answer = {{"resultCode", jsonCode(refusal).toInt()}, {"resultDesc", refusal.message}};
    }
    return Response::text(200, "application/json;charset=utf-8",
                          QJsonDocument(answer).toJson(QJsonDocument::Compact));
}

}  // namespace

void addConfiguration(Api& api, Backend& backend) {
    // Test environments reach it by another path.
    for (const char* base : {"/openapi", "/support/pzzx-test/openapi"})
        api.raw("POST", base + QString("/general/getStatus"),
                [&](Request& request) { return answer(backend, request, featureStatus); });
}

}  // namespace cloudservice
