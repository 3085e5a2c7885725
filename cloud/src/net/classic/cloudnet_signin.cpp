// Gets tickets and addresses for the service's web pages, and identifies this account and this computer to other
// services.
#include <QDateTime>
#include <QJsonDocument>
#include <QMessageAuthenticationCode>

#include "account/accountnetconfig.h"
#include "base/crypto/encryptionkit.h"
#include "base/crypto/random.h"
#include "base/log.h"
#include "base/text/redact.h"
#include "net/classic/cloudnet.h"
#include "net/presence.h"
#include "net/signature.h"
#include "net/signin.h"
#include "platform/machine.h"

namespace {

Request tokenRequest(const char* name, const char* path) {
    return Request(name, path).login(Request::Login::HasToken).headers(Request::HeaderSet::LoginOnly).confidential();
}
const Request SpecialToken = tokenRequest("CloudNet::queryTempTicketV2", "/user/querySpecTokenV2")
                                 .header("Accept", "*/*")
                                 .header("Content-Type", "application/json");
const Request SpecialTestToken = tokenRequest("CloudNet::queryTempTicketTest", "/user-dev/v2/user/querySpecToken")
                                     .header("Accept", "application/json")
                                     .header("Content-Type", "application/json; charset=utf-8")
                                     .unusableAnswer(net::Unusable)
                                     .refusedAs(net::Unusable);
const Request PartnerToken = Request("CloudNet::vorduna_GetToken", "/terminal/token/sso/getToken/v1")
                                 .login(Request::Login::Anyone)
                                 .headers(Request::HeaderSet::None)
                                 .header("Content-Type", "application/json;UTF-8")
                                 .header("Accept", "application/json")
                                 .envelope(Request::Envelope::None)
                                 .unusableAnswer(net::Unusable)
                                 .confidential();

const char* const CustomerServiceSource = "001248";
const char* const ShareSource = "001005";

}  // namespace

// ---- tickets ----

qint64 CloudNet::getTempTicket(QString& passId, QString& ticket) {
    const QString channel = AccountNetConfig::instance()->values().channel;
    return send(signin::Ticket, signin::askForTicket(m_accountData, channel, passId, ticket));
}

// Adds headers about this client, and one by which the service finds the account's region.
static Call withRegion(Call call, const QString& account) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    return call.with("x-zuzedi-channelSrc", config.channel)
        .with("x-DeviceInfo", config.deviceInfo)
        .with("x-MM-Source", config.source)
        .with("x-ExpRoute-Code", "routeCode=" + account + ",type=2");
}

qint64 CloudNet::queryTempTicketV2(const QString& sourceId, QString& token) {
    return send(SpecialToken, withRegion(signin::askForSpecialToken(sourceId, token), getAccountName()));
}

qint64 CloudNet::queryTempTicketTest(const QString& sourceId, QString& token) {
    Call call(QJsonDocument(QJsonObject{{"phoneNumber", getAccountName()}, {"toSourceId", sourceId}})
                  .toJson(QJsonDocument::Compact));
    call.to(AccountNetConfig::instance()->values().testUrl).reading([&](const Reply& reply) {
        token = reply.data["token"].toString();
        return token.isEmpty() ? net::Unusable : net::Success;
    });
    return send(SpecialTestToken, withRegion(call, getAccountName()));
}

// ---- opening web pages with the user signed in ----

qint64 CloudNet::rsaPublicKeyBywebLogin(QString nonce, QString& key) {
    return send(signin::PublicKey, signin::askForPublicKey(signin::Pages::Classic, nonce, key));
}

qint64 CloudNet::webLoginUrl(QString& address) {
    return signin::signInAddress(*this, signin::Pages::Classic, m_accountData, address);
}

qint64 CloudNet::webLoginUrlEx(QString& address) {
    return signin::signInAddress(*this, signin::Pages::Orchestrated, m_accountData, address);
}

qint64 CloudNet::webLoginAIWebchatUrl(QString& address) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    QString token, product;
    if (const qint64 code = queryTempTicket(CustomerServiceSource, token)) return code;
    EncryptionKit().aes_encrypt(EncryptionKit::Ecb128, "vuk", product, config.customerServiceKey);
    if (product.isEmpty() || config.customerServiceUrl.isEmpty()) return net::Failed;
    const QString folder = config.environment == 11 ? "/cs-wap-test" : "/cs-wap";
    address = config.customerServiceUrl + folder + "/sso/ssoLogin?product=" +
              QString::fromLatin1(QByteArray::fromBase64(product.toLatin1()).toHex().toUpper()) + "&token=" + token +
              "&targetsourceid=001005&channel=pc";
    return net::Success;
}

qint64 CloudNet::webLoginShareUrl(QString& address) {
    const QString host = AccountNetConfig::instance()->values().shareUrl;
    QString token;
    if (const qint64 code = queryTempTicket(ShareSource, token)) return code;
    if (host.isEmpty()) return net::Failed;
    address = host + "/share/api/login/ssoTokenLogin?token=" + token + "&redirectUrl=";
    return net::Success;
}

// ---- passwords ----

QString CloudNet::AesEncrypt(QString text, QByteArray key, QByteArray vector) {
    return net::encryptForService(text, key, vector);
}

QString CloudNet::cloudDynamicEncryptPwd(QString text) { return net::encryptForService(text, net::PasswordKey::First); }

QString CloudNet::zvbEncryptPwd(QString text) { return net::encryptForService(text, net::PasswordKey::OfEnvironment); }

QString CloudNet::cloudDynamicAuthentication(QString text) { return net::hexDigest(text, QCryptographicHash::Sha256); }

// ---- other services ----

qint64 CloudNet::docPreviewLoginReport(bool online) {
    return send(presence::Report,
                presence::report(online, presence::PlainClientId, cloudDynamicEncryptPwd(getAccountName()),
                                 AccountNetConfig::instance()->values().presenceClientKey, UpperHexadecimal));
}

qint64 CloudNet::vorduna_GetToken(QString& token) {
    constexpr int NonceLength = 32, ComputerId = 3, TestPort = 9090;
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const QString id = machineId();
    CLOUD_LOG(level::info) << " vmid ==== " << AccountDesensitization(id);

    const QJsonObject computer{{"type", ComputerId}, {"data", QString(R"({"vmid":"%1"})").arg(id)}};
    const QString data = QString::fromLatin1(QJsonDocument(computer).toJson().toBase64());
    // The signature covers these headers in alphabetical order, which is the order of a QMap.
    const QMap<QString, QString> described{{"X-KEFO-AppKey", config.partnerAppKey},
                                           {"X-KEFO-AppType", "Windows|10.0.0|XDH-21-A1|1|-1|"},
                                           {"X-KEFO-ClientVersion", "7.3.4"},
                                           {"X-KEFO-DeviceId", id},
                                           {"X-KEFO-RomVersion", "Windows-8.1.0-27"},
                                           {"X-KEFO-Timestamp", QString::number(QDateTime::currentMSecsSinceEpoch())},
                                           {"X-KEFO-Uuid", randomText(NonceLength, UpperHexadecimal)},
                                           {"X-KEFO-VersionNum", "1"}};
    QString text = "POST&/token/sso/getToken/v1";
    for (auto it = described.begin(); it != described.end(); ++it) text += "&" + it.key() + "=" + it.value();
    text += "&body=" + data;

    Call call(QJsonObject{{"data", data}});
    call.headers = described;
    const QByteArray secret = QByteArray::fromHex(config.partnerAppSecret.toLatin1());
    call.to(net::Endpoint::parse(config.partnerUrl, config.environment == 0 ? 0 : TestPort))
        .with("X-KEFO-Signature",
              QString::fromLatin1(
                  QMessageAuthenticationCode::hash(text.toUtf8(), secret, QCryptographicHash::Sha256).toHex()))
        .reading([&](const Reply& reply) {
            const QJsonObject answer = QJsonDocument::fromJson(reply.text.toUtf8()).object();
            token = answer["data"].toObject()["token"].toString();
            return token.isEmpty() ? net::Unusable : net::Success;
        });
    return GuestClient().send(PartnerToken, call);
}
