#include "skinservice.h"

#include "account/accountnetconfig.h"
#include "base/crypto/qaesencryption.h"
#include "base/log.h"
#include "base/records/namedmembers.h"
#include "base/text/redact.h"
#include "net/pds/cloudnetpdsbase.h"
#include "net/pds/pdsrequests.h"

namespace skinservice {
namespace {

constexpr int VectorSize = 16;

Request signedRequest(const char* name, const char* path) {
    return Request(name, path)
        .headers(Request::HeaderSet::None)
        .login(Request::Login::Anyone)
        .envelope(Request::Envelope::Signed)
        .unusableAnswer(net::Unusable)
        .refusedAs(net::Unusable);
}
const Request Skins = signedRequest("CloudSkinQuery::getSkinListByNet", "/skinConfig/queryV2");
const Request GreyStatus = signedRequest("CloudSkinQuery::getSkinGrayStatusByNet", "/grayConfig/query");

Call signedCall(const QJsonObject& body) {
    Call call(body);
    call.to(pds::signedServiceAt(AccountNetConfig::instance()->values().skinServiceUrl));
    CloudNetPDSBase::fillConfigCenterNetHttpHead(call.headers);
    return call.reading([](const Reply& reply) {  // this service's only code for success is 200
        return reply.codeText == "200" ? net::Success : net::Unusable;
    });
}

// Returns the initialisation vector followed by the encrypted account name, or null on failure.
QByteArray encryptedAccount(const QString& account) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const QString& key = config.environment == 0 ? config.clientKey : config.clientTestKey;
    QByteArray cipher;
    const int error =
        QAESEncryption::aes_cbc_ecrypt(account.toUtf8(), key.toUtf8(), config.initialisationVector, cipher);
    if (error == QAESEncryption::None) return config.initialisationVector.left(VectorSize) + cipher;
    CLOUD_LOG(level::critical) << " the account could not be encrypted, account = " << AccountDesensitization(account)
                               << ", err = " << error;
    return {};
}

ChangeSkinInfo readSkin(const QJsonObject& offer) {
    ChangeSkinInfo skin;
    skin.skinId = QString::number(offer["id"].toInt());
    READ_MEMBERS(offer, skin, skinName, skinUrl);
    skin.skinMd5 = offer["packMd5"].toString();
    READ_MEMBERS(offer, skin, startTime, endTime);
    skin.skinVersion = QString::number(offer["skinVersion"].toVariant().toULongLong());
    skin.serviceState = offer["status"].toInt();
    return skin;
}

}  // namespace

qint64 querySkins(const QString& account, QVector<ChangeSkinInfo>& skins) {
    const QByteArray encrypted = encryptedAccount(account);
    if (encrypted.isNull()) return net::Unusable;
    const QString version = AccountNetConfig::instance()->values().clientVersion;
    const QJsonObject body{{"termType", "11"},
                           {"encodeType", 2},
                           {"encodeData", QString::fromLatin1(encrypted.toBase64())},
                           {"termVersion", version.section('.', 0, -2)}};  // "1.2.3" for 1.2.3.4
    Reply reply;
    const qint64 code = GuestClient(account).send(Skins, signedCall(body), reply);
    for (const QJsonValue& offer : reply.json["resultData"].toArray()) skins += readSkin(offer.toObject());
    return code;
}

qint64 queryGreyStatus(int& status) {
    Reply reply;
    const qint64 code = GuestClient().send(GreyStatus, signedCall(QJsonObject{{"termType", "11"}}), reply);
    if (!reply.json.isEmpty()) status = reply.json["resultData"].toObject()["status"].toInt();
    return code;
}

}  // namespace skinservice
