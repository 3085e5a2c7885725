// Makes addresses that open the service's web pages already signed in, and tells the service whether this client is
// online.
#include "net/signin.h"

#include "account/accountnetconfig.h"
#include "net/pds/pdsdrivenet.h"
#include "net/presence.h"
#include "net/signature.h"

qint64 PdsDriveNet::getTempTicket(QString& passId, QString& ticket) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    Call call = signin::askForTicket(m_accountData, config.channelSource, passId, ticket);
    if (m_businessType == MountedPds) call.to(net::Endpoint::parse(config.classicUrl, config.classicPort));
    return send(signin::Ticket, call);
}

qint64 PdsDriveNet::webLoginUrlEx(QString& link) {
    return signin::signInAddress(*this, signin::Pages::Pds, m_accountData, link);
}
qint64 PdsDriveNet::rsaPublicKeyBywebLogin(QString nonce, QString& publicKey) {
    std::optional<int> port;
    if (m_businessType == MountedPds) port = AccountNetConfig::instance()->values().classicPort;
    return send(signin::PublicKey, signin::askForPublicKey(signin::Pages::Pds, nonce, publicKey, port));
}
QString PdsDriveNet::makeCmsSign(QString nonce) { return signin::signatureForKey(nonce); }
qint64 PdsDriveNet::parserRsaPublicKey(const QString& answer, QString& publicKey) {
    return signin::readPublicKey(answer, publicKey);
}
QString PdsDriveNet::getwebLoginBody(QString passId, QString ticket) {
    return signin::message(m_accountData, passId, ticket);
}
QString PdsDriveNet::getwebLoginRequestEx(QString message, QString key, QString publicKey) {
    return signin::address(signin::Pages::Pds, message, key, publicKey);
}

qint64 PdsDriveNet::docPreviewLoginReport(bool online, QString baseUrl) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const QString& key = config.environment == 0 ? config.presenceClientKey : config.presenceClientTestKey;
    const QString id = m_businessType == MountedPds ? QString(presence::PlainClientId) : config.presenceClientId;
    return send(presence::Report,
                presence::report(online, id, cloudDynamicEncryptPwd(getAccountName()), key, LowerHexadecimal, baseUrl));
}
QString PdsDriveNet::cloudDynamicAuthentication(const QString& text) {
    return net::hexDigest(text, QCryptographicHash::Sha256);
}
QString PdsDriveNet::cloudDynamicEncryptPwd(const QString& text) {
    return net::encryptForService(text, net::PasswordKey::OfEnvironment);
}
