// The configuration centre, and the skins of the clients' pages. Instead of a login, requests carry a signature, which
// the client makes with a secret from its configuration. Only the download of a skin's pack needs no signature.
#include <QCryptographicHash>
#include <QJsonDocument>

#include "service/api/endpoints.h"
#include "service/api/signatures.h"
#include "service/crypto.h"

namespace cloudservice {
namespace {

// Tells whether a feature is switched on for a user.
QJsonObject featureStatus(Backend& backend, const QJsonObject& body) {
    // Accounts are looked up by name, but the request has the userDomainId, so the accounts are
    // walked until one has it.
    for (const QString& name : backend.accounts.names()) {
        const auto account = backend.accounts.find(name);
        if (account->details.userDomainId == body["userId"].toString())
            return {{"status", account->details.features.value(body["businessType"].toString())}};
    }
    throw Refusal{Problem::NotFound, "there is no such user"};
}

// The comparison includes the JSON type: the number 11 is refused like a missing termType.
void requirePcClient(const QJsonObject& body) {
    refuseIf(body["termType"] != QJsonValue("11"), "termType must be \"11\"");
}

// Lists the offered skins, each with the address from which skinPack() serves it. The account
// comes encrypted with the client key and may be empty; if it isn't, it must exist.
QJsonArray skinList(Backend& backend, const QJsonObject& body) {
    requirePcClient(body);
    const QByteArray data = QByteArray::fromBase64(body["encodeData"].toString().toLatin1());
    const QByteArray account = decryptBehindVector(data, backend.clientKey);
    // A null account means that encodeData couldn't be decrypted, while an empty one is allowed.
    // That is why this asks isNull() and the next check isEmpty().
    refuseIf(body["encodeType"] != QJsonValue(2) || account.isNull() || !body["termVersion"].isString(),
             "encodeType, encodeData or termVersion is wrong");
    if (!account.isEmpty() && !backend.accounts.find(account))
        throw Refusal{Problem::NotFound, "there is no such account"};
    QJsonArray skins;
    for (const OfferedSkin& skin : backend.skins.all()) {
        // The sum of the real pack is sent unless the skin has an md5 of its own, which then takes
        // precedence.
        const QByteArray md5 = QCryptographicHash::hash(skin.pack, QCryptographicHash::Md5).toHex();
        // Must fit the path that skinPack() compares with: the skin with id 7 is at Skins::Folder
        // followed by 7.zip.
        const QString address = backend.modules["user"].https + Skins::Folder + QString::number(skin.id);
        skins += QJsonObject{{"id", skin.id},
                             {"skinName", skin.name},
                             {"skinUrl", address + ".zip"},
                             {"packMd5", skin.md5.isEmpty() ? QString(md5) : skin.md5},
                             {"startTime", skin.startTime},
                             {"endTime", skin.endTime},
                             {"skinVersion", qint64(skin.version)},
                             {"status", skin.status}};
    }
    return skins;
}

QJsonObject greyStatus(Backend& backend, const QJsonObject& body) {
    requirePcClient(body);
    return {{"status", backend.skins.greyStatus()}};
}

// Serves a pack as raw bytes, with HTTP status codes instead of the JSON result codes of answer().
// The whole path must match, so an address with anything after .zip finds no pack.
Response skinPack(const Backend& backend, const Request& request) {
    if (request.headers.contains("authorization"))
        return Response::text(400, "text/plain", "Packs are for everybody: a login has no business here.\n");
    for (const OfferedSkin& skin : backend.skins.all())
        if (request.path == Skins::Folder + QString::number(skin.id) + ".zip")
            return Response::text(200, "application/octet-stream", skin.pack);
    return Response::text(404, "text/plain", "There is no such pack.\n");
}

using Handler = std::function<QJsonValue(Backend&, const QJsonObject&)>;

// Runs a handler behind the checks that all the JSON services here share. The body is parsed only
// after the content type and the signature have passed. A body that isn't a JSON object reaches
// the handler as an empty object, so the handlers must cope with missing members. A Refusal from a
// check or from the handler becomes a resultCode with a resultDesc and without resultData.
Response answer(Backend& backend, const Request& request, const Handler& handler) {
    QJsonObject answer;
    try {
        requireContentType(request, "application/json");
        requireSignature(request, "pcapp", backend.clientKey);
        answer = {{"resultCode", 200},
                  {"resultData", handler(backend, QJsonDocument::fromJson(request.body).object())}};
    } catch (const Refusal& refusal) {
        answer = {{"resultCode", jsonCode(refusal).toInt()}, {"resultDesc", refusal.message}};
    }
    return json(answer);
}

}  // namespace

void addConfiguration(Api& api, Backend& backend) {
    // The table is gone when this function returns, so each lambda below keeps its own copy of the
    // handler. The backend is captured by reference and must outlive the registered handlers.
    const std::pair<const char*, Handler> services[] = {
        {"/general/getStatus", featureStatus}, {"/skinConfig/queryV2", skinList}, {"/grayConfig/query", greyStatus}};
    for (const auto& [path, handler] : services) {
        // The second path is that of the test environment.
        for (const char* base : {"/openapi", "/support/pzzx-test/openapi"})
            api.raw("POST", QString(base) + path,
                    [&backend, handler = handler](Request& request) { return answer(backend, request, handler); });
    }
    api.raw("GET", Skins::Folder, [&](Request& request) { return skinPack(backend, request); });
}

}  // namespace cloudservice
