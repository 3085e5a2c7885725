// Two signed requests: for the user's VIP level, and for a token of a partner's service.
#include <QJsonDocument>
#include <QMessageAuthenticationCode>

#include "service/api/endpoints.h"
#include "service/api/signatures.h"

namespace cloudservice {
namespace {

Response vipLevel(Backend& backend, const Request& request) {
    try {
        requireContentType(request, "application/json");
        const auto account = backend.accounts.authorised(request.header("authorization"));
        if (!account) throw Refusal{Problem::TokenInvalid, "the login is missing or no longer valid"};
        const QJsonObject body = QJsonDocument::fromJson(request.body).object();
        refuseIf(request.header("quelby-client") != "0020105" || !request.header("quelby-device").endsWith("-ENDIN"),
                 "the QUELBY headers are malformed");
        requireLogSignature(request, body, backend.logKey);
        refuseIf(body["userId"] != account->details.userDomainId, "the login is another user's");
        return json({{"code", 200}, {"data", QJsonObject{{"vip", account->details.vipLevel}}}});
    } catch (const Refusal& refusal) {
        return json({{"code", jsonCode(refusal).toInt()}, {"message", refusal.message}});
    }
}

// Returns the right signature for a request. It is made from these headers, in this order, and from the body's data.
QByteArray partnerSignature(const Backend& backend, const Request& request, const QString& data) {
    QByteArray text = "POST&/token/sso/getToken/v1";
    for (const char* name :
         {"AppKey", "AppType", "ClientVersion", "DeviceId", "RomVersion", "Timestamp", "Uuid", "VersionNum"}) {
        const QByteArray header = QByteArray("X-KEFO-") + name;
        text += '&' + header + '=' + request.header(header.toLower());
    }
    text += "&body=" + data.toUtf8();
    return QMessageAuthenticationCode::hash(text, QByteArray::fromHex(backend.partnerSecret),
                                            QCryptographicHash::Sha256)
        .toHex();
}

Response partnerToken(Backend& backend, const Request& request) {
    try {
        requireContentType(request, "application/json");
        requireFresh(request.header("x-kefo-timestamp"));
        const QString data = QJsonDocument::fromJson(request.body).object()["data"].toString();
        if (request.header("x-kefo-appkey") != backend.partnerKey ||
            request.header("x-kefo-signature") != partnerSignature(backend, request, data))
            throw Refusal{Problem::TokenInvalid, "the signature is wrong"};
        refuseIf(!backend.tickets.isNew(request.header("x-kefo-uuid")), "this request was here before");
        const QJsonObject computer = QJsonDocument::fromJson(QByteArray::fromBase64(data.toLatin1())).object();
        const QJsonObject id = QJsonDocument::fromJson(computer["data"].toString().toUtf8()).object();
        refuseIf(computer["type"] != 3 || id["vmid"].toString() != request.header("x-kefo-deviceid"),
                 "the computer isn't the one in the headers");
        return json({{"code", 0}, {"data", QJsonObject{{"token", backend.secrets.make()}}}});
    } catch (const Refusal& refusal) {
        return json({{"code", jsonCode(refusal).toInt()}, {"message", refusal.message}});
    }
}

}  // namespace

void addPartners(Api& api, Backend& backend) {
    api.raw("POST", "/quelby-log-api/vip/check", [&](Request& request) { return vipLevel(backend, request); });
    api.raw("POST", "/terminal/token/sso/getToken/v1",
            [&](Request& request) { return partnerToken(backend, request); });
}

}  // namespace cloudservice
