// Clients report when they go online or offline. These reports are signed, and the account's name in them is encrypted.
// Clients also ask for the user's VIP membership.
#include <QJsonDocument>

#include "service/api/endpoints.h"
#include "service/api/signatures.h"
#include "service/crypto.h"

namespace cloudservice {
namespace {

constexpr char DriveId[] = "hafdy", PlainId[] = "pcapp";  // a report has one of these client ids
// The secrets with which clients encrypt the account's name. The second one is only used in test environments.
const QList<QByteArray> AccountKeys{"Qm7TzRp2VwLd9NsE", "Hb4KyFc8XgPj3WtU"};

QString reportedAccount(const Backend& backend, const QJsonObject& body) {
    const QByteArray cipher = QByteArray::fromBase64(body["encodeData"].toString().toLatin1());
    for (const QByteArray& key : AccountKeys) {
        const QString name = decryptBehindVector(cipher, key);
        if (backend.accounts.find(name)) return name;
    }
    throw Refusal{Problem::NotFound, "encodeData names no account"};
}

Response report(Backend& backend, const Request& request) {
    try {
        requireContentType(request, "application/json");
        requireSignature(request, request.header("clientid") == PlainId ? PlainId : DriveId, backend.presenceKey);
        const QJsonObject body = QJsonDocument::fromJson(request.body).object();
        const QString status = body["status"].toString();
        refuseIf(body["encodeType"] != "2" || (status != "0" && status != "1"), "encodeType or status is wrong");
        backend.presence.set(reportedAccount(backend, body), status == "1");
        return json({{"resultCode", 200}, {"resultMsg", "ok"}, {"msgId", QString(request.header("msgid"))}});
    } catch (const Refusal& refusal) {
        return json({{"resultCode", jsonCode(refusal).toInt()}, {"resultMsg", refusal.message}});
    }
}

// Returns the type of the user's VIP membership, or an empty list if there is none. The clients' pages ask for this.
QJsonValue identity(JsonCall& call) {
    const int level = call.account.details.vipLevel;
    return level == 0 ? QJsonArray() : QJsonArray{QJsonObject{{"type", QString::number(1000 + level)}}};
}

}  // namespace

void addPresence(Api& api, Backend& backend) {
    for (const char* folder : {"", "/openapi", "/zuva"})
        api.raw("POST", QString(folder) + "/interaction/uploadPCStatus",
                [&](Request& request) { return report(backend, request); });
    api.json("/user/userIdentity", identity);
}

}  // namespace cloudservice
