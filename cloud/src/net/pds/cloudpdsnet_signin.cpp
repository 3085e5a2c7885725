// Tickets and addresses for the service's pages, and whether this client is there.
#include "net/signin.h"

#include "account/accountnetconfig.h"
#include "net/pds/cloudpdsnet.h"
#include "net/presence.h"
#include "net/signature.h"

namespace {

const Request SpecialToken = Request("CloudPDSNet::queryTempTicketV2", "/user/querySpecTokenV2")
                                 .login(Request::Login::HasToken)
                                 .confidential();

}  // namespace

qint64 CloudPDSNet::getTempTicket(QString& passId, QString& ticket) {
    const QString channel = AccountNetConfig::instance()->values().channelSource;
    return send(signin::Ticket, signin::askForTicket(m_accountData, channel, passId, ticket));
}

qint64 CloudPDSNet::queryTempTicket(const QString& sourceId, QString& token) {
    return queryTempTicketV2(sourceId, token);
}
qint64 CloudPDSNet::queryTempTicketV2(const QString& sourceId, QString& token) {
    return send(SpecialToken, inSafeBox(signin::askForSpecialToken(sourceId, token)));
}

qint64 CloudPDSNet::webLoginUrlEx(QString& link) {
    return signin::signInAddress(*this, signin::Pages::Pds, m_accountData, link);
}
qint64 CloudPDSNet::rsaPublicKeyBywebLogin(QString nonce, QString& publicKey) {
    return send(signin::PublicKey, signin::askForPublicKey(signin::Pages::Pds, nonce, publicKey));
}
QString CloudPDSNet::makeCmsSign(QString nonce) {
    return signin::signatureForKey(nonce);
}
qint64 CloudPDSNet::parserRsaPublicKey(const QString& answer, QString& publicKey) {
    return signin::readPublicKey(answer, publicKey);
}
QString CloudPDSNet::getwebLoginBody(QString passId, QString ticket) {
    return signin::message(m_accountData, passId, ticket);
}
QString CloudPDSNet::getwebLoginRequestEx(QString message, QString key, QString publicKey) {
    return signin::address(signin::Pages::Pds, message, key, publicKey);
}

qint64 CloudPDSNet::docPreviewLoginReport(bool online, QString baseUrl) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const QString& key = config.environment == 0 ? config.presenceClientKey : config.presenceClientTestKey;
    return send(presence::Report,
                presence::report(online, cloudDynamicEncryptPwd(getAccountName()), key, LowerHexadecimal, baseUrl));
}
QString CloudPDSNet::cloudDynamicAuthentication(const QString& text) {
    return net::hexDigest(text, QCryptographicHash::Sha256);
}
QString CloudPDSNet::cloudDynamicEncryptPwd(const QString& text) {
    return net::encryptForService(text, net::PasswordKey::OfEnvironment);
}
