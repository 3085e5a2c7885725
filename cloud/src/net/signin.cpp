#include "net/signin.h"

#include <QDateTime>
#include <QJsonDocument>
#include <QUrl>

#include "account/accountnetconfig.h"
#include "base/crypto/encryptionkit.h"
#include "base/crypto/random.h"
#include "base/log.h"
#include "net/classic/xmlbody.h"
#include "net/signature.h"

namespace signin {

const Request Ticket = Request("getTempTicket", "/tellin/usr/puc/duvezi/sso/gettmpticket.do")
                           .login(Request::Login::HasToken)
                           .headers(Request::HeaderSet::None)
                           .header("Content-Type", "application/xml; charset=utf-8")
                           .header("Accept", "text/javascript")
                           .envelope(Request::Envelope::None)
                           .unusableAnswer(net::Unusable)
                           .tokenInBody()
                           .confidential();
const Request PublicKey = Request("rsaPublicKeyBywebLogin", "")
                              .login(Request::Login::Anyone)
                              .headers(Request::HeaderSet::None)
                              .header("Content-Type", "application/json;charset=UTF-8")
                              .envelope(Request::Envelope::None)
                              .unusableAnswer(net::Unusable);

namespace {

constexpr int KeyLength = 16;
constexpr int KeyType = 1;
const char* const TokenIssued = "104000";

const char* const FirstKeys = "/zavizo/openapi/authentication/key/getRsaPublicKey";
const char* const FirstPage = "/zavizo/openapi/authentication/singleLogin?clientCode=%1&autoLogin=false";

// An address in one environment: the settings that hold its host and its first folder, and the path that follows.
struct Place {
    QString NetConfigValues::*host;
    QString NetConfigValues::*folder;
    const char* path;
};
constexpr auto Keys = &NetConfigValues::keyServiceUrl, Portal = &NetConfigValues::webPortalUrl,
               Test = &NetConfigValues::testUrl;
constexpr auto First = &NetConfigValues::testPathPrefix, Second = &NetConfigValues::secondTestPathPrefix;
constexpr QString NetConfigValues::*None = nullptr;

// One address for each environment: production, production with the setting secondEnvironment, test environment 22, and
// all others.
struct Places {
    Place production, second, test, others;

    const Place& of(const NetConfigValues& config) const {
        if (config.environment == 0) return config.secondEnvironment == 0 ? production : second;
        return config.environment == 22 ? test : others;
    }
};

const Places keysOfClassic{
    {Portal, None, FirstKeys}, {Test, None, FirstKeys}, {Test, First, FirstKeys}, {Test, None, FirstKeys}};
const Places keysOfPds{{Keys, None, "/orchestration/auth-rebuild/key/v1.0/getRsaPublicKeyExt"},
                       {Test, None, FirstKeys},
                       {Test, First, "/auth-rebuild/key/v1.0/getRsaPublicKeyExt"},
                       {Test, None, FirstKeys}};

const char* const RebuiltPage = "/auth-rebuild/permission/v1.0/singleLogin?autoLogin=false";
const char* const SharedTestPage = "/orchestration-test/auth/permission/v1.0/singleLogin?autoLogin=false";
const QMap<Pages, Places> pagesOf{
    {Pages::Classic,
     {{Portal, None, FirstPage}, {Test, Second, RebuiltPage}, {Test, First, FirstPage}, {Test, None, FirstPage}}},
    {Pages::Orchestrated,
     {{Portal, None, "/orchestration/auth/permission/v1.0/singleLogin?autoLogin=false"},
      {Test, Second, RebuiltPage},
      {Test, First, "/auth/permission/v1.0/singleLogin?autoLogin=false"},
      {Test, None, SharedTestPage}}},
    {Pages::Pds,
     {{Portal, None, "/orchestration/auth-rebuild/permission/v1.0/singleLogin?autoLogin=false"},
      {Test, Second, RebuiltPage},
      {Test, First, RebuiltPage},
      {Test, None, SharedTestPage}}}};

QString addressOf(const Places& places) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const Place& place = places.of(config);
    if ((config.*place.host).isEmpty()) return {};
    const QString folder = place.folder ? config.*place.folder : QString();
    return config.*place.host + folder + QString(place.path).replace("%1", config.keyServiceClientCode);
}

// Returns the text between two marks, or nothing if a mark is missing.
QString between(const QString& text, const QString& before, const QString& after) {
    const int mark = text.indexOf(before);
    const int start = mark + before.size();
    const int end = mark < 0 ? -1 : text.indexOf(after, start);
    return end < 0 ? QString() : text.mid(start, end - start);
}

qint64 readTicket(const QString& answer, QString& passId, QString& ticket) {
    const qint64 code = net::resultOfNumber(between(answer, "<return>", "<"), net::Unusable);
    const QString newTicket = between(answer, "![CDATA[", "]"), newId = between(answer, "<passID>", "<");
    if (code != net::Success) return code;
    if (newTicket.isEmpty() || newId.isEmpty()) return net::Unusable;
    passId = newId;
    ticket = newTicket;
    return code;
}

}  // namespace

Call askForTicket(const Login& login, const QString& channel, QString& passId, QString& ticket) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const auto body = [&login] {
        return XmlBody("root").text("msisdn", login.userName).text("token", login.token).bytes();
    };
    return Call(QByteArray())
        .writing(body)
        .to(net::Endpoint::parse(config.singleSignOnUrl, config.accountPort))
        .with("x-zuzedi-channelSrc", channel)
        .reading([&](const Reply& reply) { return readTicket(reply.text, passId, ticket); });
}

Call askForSpecialToken(const QString& sourceId, QString& token) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    return Call(QJsonObject{{"toSourceId", sourceId}})
        .to(net::Endpoint::parse(config.userServiceUrl, config.accountPort))
        .reading([&token](const Reply& reply) -> qint64 {
            if (reply.data["resultCode"].toString() != TokenIssued) return net::Failed;
            token = reply.data["token"].toString();
            return token.isEmpty() ? net::Failed : net::Success;
        });
}

Call askForPublicKey(Pages pages, const QString& nonce, QString& key, std::optional<int> port) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const QJsonObject body{{"clientCode", config.keyServiceClientCode}, {"type", KeyType}};
    const QString address = addressOf(pages == Pages::Pds ? keysOfPds : keysOfClassic);
    return Call(QJsonDocument(body).toJson(QJsonDocument::Compact))
        .to(net::Endpoint::parse(address, config.environment == 0 ? port.value_or(config.accountPort) : 0))
        .with("CMS-CLIENT", config.keyServiceClientCode)
        .with("CMS-SIGN", signatureForKey(nonce))
        .reading([&](const Reply& reply) { return readPublicKey(reply.text, key); });
}

QString signatureForKey(const QString& nonce) {
    const QString code = AccountNetConfig::instance()->values().keyServiceClientCode;
    const QString time = QString::number(QDateTime::currentMSecsSinceEpoch());
    const QString inner = net::hexDigest(time + ":" + nonce, QCryptographicHash::Md5);
    const QString text = QString("clientCode=%1&type=%2&key=%3").arg(code).arg(KeyType).arg(inner);
    return time + "," + nonce + "," + net::hexDigest(text, QCryptographicHash::Md5).toUpper();
}

qint64 readPublicKey(const QString& answer, QString& key) {
    constexpr int NoStatus = -1;
    const QJsonObject json = QJsonDocument::fromJson(answer.toUtf8()).object();
    const int status = json["statusCode"].toInt(NoStatus);  // any statusCode is accepted if the answer has the key
    key = json["data"].toString();
    if (status != NoStatus && !key.isEmpty()) return net::Success;
    CLOUD_LOG(level::critical) << " has invalid value., statusCode = " << status << ", rsaPublicKey = " << key.size()
                               << " characters";
    return net::Unusable;
}

QString message(const Login& login, const QString& passId, const QString& ticket) {
    const bool withTicket = AccountNetConfig::instance()->values().environment == 0;
    const QJsonObject text{{"account", withTicket ? passId : login.userName},
                           {"dycPwd", withTicket ? ticket : login.password},
                           {"loginStyle", withTicket ? "passTmpTicker" : "passPwd"}};
    return QString::fromUtf8(QJsonDocument(text).toJson(QJsonDocument::Compact));
}

QString address(Pages pages, const QString& message, const QString& key, const QString& publicKey) {
    const EncryptionKit kit;
    QString usableKey = publicKey, encryptedKey, encryptedMessage;
    kit.makeNetKey(usableKey);
    kit.public_encrypt_rsa(key, usableKey, encryptedKey);
    if (encryptedKey.isEmpty()) {
        CLOUD_LOG(level::critical) << " EncryptionKit::public_encrypt_rsa return failed..";
        return {};
    }
    kit.aes_encrypt(EncryptionKit::Ecb128, message, encryptedMessage, key);
    if (encryptedMessage.isEmpty()) {
        CLOUD_LOG(level::critical) << " EncryptionKit::aes_encrypt return failed..";
        return {};
    }
    const QString page = addressOf(pagesOf[pages]);
    if (page.isEmpty()) return {};
    return page + "&encryptMsg=" + QString::fromLatin1(QUrl::toPercentEncoding(encryptedMessage)) +
           "&sKey=" + QString::fromLatin1(QUrl::toPercentEncoding(encryptedKey)) + "&redirectUrl=";
}

QString randomKeyText() { return randomText(KeyLength); }

}  // namespace signin
