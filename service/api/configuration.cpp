// The configuration centre, and the skins of the clients' pages: their requests carry no login but a
// signature made with the client's key.
#include <openssl/evp.h>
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

// AES-128 in CBC mode; the first block is the vector. Null when the text isn't encrypted with this key.
QByteArray decrypt(const QByteArray& text, const QByteArray& key) {
    constexpr int Block = 16;
    if (text.size() < 2 * Block || text.size() % Block != 0) return {};
    const auto bytes = [](const QByteArray& data) {
        return reinterpret_cast<const unsigned char*>(data.constData());
    };
    const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                  EVP_CIPHER_CTX_free);
    QByteArray plain(text.size(), 0);
    auto* out = reinterpret_cast<unsigned char*>(plain.data());
    int most = 0, rest = 0;
    if (!EVP_DecryptInit_ex(context.get(), EVP_aes_128_cbc(), nullptr, bytes(key), bytes(text)) ||
        !EVP_DecryptUpdate(context.get(), out, &most, bytes(text) + Block, text.size() - Block) ||
        !EVP_DecryptFinal_ex(context.get(), out + most, &rest))
        return {};
    plain.truncate(most + rest);
    return plain;
}

void requirePcClient(const QJsonObject& body) {
    if (body["termType"] != QJsonValue("11")) throw Refusal{Problem::BadRequest, "termType must be \"11\""};
}

QJsonArray skinList(Backend& backend, const QJsonObject& body) {
    requirePcClient(body);
    const QByteArray data = QByteArray::fromBase64(body["encodeData"].toString().toLatin1());
    const QByteArray account = decrypt(data, backend.clientKey);
    if (body["encodeType"] != QJsonValue(2) || account.isNull() || !body["termVersion"].isString())
        throw Refusal{Problem::BadRequest, "encodeType, encodeData or termVersion is wrong"};
    if (!account.isEmpty() && !backend.accounts.find(account))
        throw Refusal{Problem::NotFound, "there is no such account"};
    QJsonArray skins;
    for (const OfferedSkin& skin : backend.skins.all()) {
        const QByteArray md5 = QCryptographicHash::hash(skin.pack, QCryptographicHash::Md5).toHex();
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

Response skinPack(const Backend& backend, const Request& request) {
    if (request.headers.contains("authorization"))
        return Response::text(400, "text/plain", "Packs are for everybody: a login has no business here.\n");
    for (const OfferedSkin& skin : backend.skins.all())
        if (request.path == Skins::Folder + QString::number(skin.id) + ".zip")
            return Response::text(200, "application/octet-stream", skin.pack);
    return Response::text(404, "text/plain", "There is no such pack.\n");
}

using Handler = std::function<QJsonValue(Backend&, const QJsonObject&)>;

Response answer(Backend& backend, const Request& request, const Handler& handler) {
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
    const std::pair<const char*, Handler> services[] = {{"/general/getStatus", featureStatus},
                                                        {"/skinConfig/queryV2", skinList},
                                                        {"/grayConfig/query", greyStatus}};
    for (const auto& [path, handler] : services) {
        // Test environments reach them by another path.
        for (const char* base : {"/openapi", "/support/pzzx-test/openapi"})
            api.raw("POST", QString(base) + path, [&backend, handler = handler](Request& request) {
                return answer(backend, request, handler);
            });
    }
    api.raw("GET", Skins::Folder, [&](Request& request) { return skinPack(backend, request); });
}

}  // namespace cloudservice
