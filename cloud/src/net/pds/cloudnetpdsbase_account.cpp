// Requests about the account, such as its routes, its state and its disk size, and the logout.
#include <QJsonDocument>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/refused.h"
#include "net/classic/xmlbody.h"
#include "net/envelope.h"
#include "net/pds/answers.h"
#include "net/pds/cloudnetpdsbase.h"
#include "net/pds/pdsrequests.h"
#include "net/signature.h"

namespace {

using Login = Request::Login;
using HeaderSet = Request::HeaderSet;

const Request RoutePolicy = Request("CloudNetPDSBase::getRoutePolicy", "/user/route/qryRoutePolicy")
                                .login(Login::Anyone)
                                .numericCode()
                                .repeatable();
const Request UserStatus =
    Request("CloudNetPDSBase::getUserStatus", "/user/status/query").login(Login::Anyone).numericCode().needsData();
const Request Logout = Request("CloudNetPDSBase::logout", "/tellin/logout.do")
                           .headers(HeaderSet::None)
                           .header("Content-Type", "application/xml; charset=utf-8")
                           .header("Accept", "text/javascript")
                           .login(Login::Anyone)
                           .envelope(Request::Envelope::None);
const Request PersonalDiskInfo = Request("CloudNetPDSBase::getPersonalDisk", "/disk/getPersonalDiskInfo")
                                     .login(Login::Anyone)
                                     .attempts(pds::Tries, 0)
                                     .retryTransportOnly()
                                     .numericCode()
                                     .needsData();
// Some answers to SmartMouse (below) have a state but no code. Such an answer is a success.
qint64 acceptState(const Reply& reply, qint64 code) {
    const bool hasState = reply.codeText.isEmpty() && reply.json["resultData"].isObject();
    return hasState ? net::Success : code;
}
const Request SmartMouse = Request("CloudNetPDSBase::getGetAImouseStatus", "/general/getStatus")
                               .headers(HeaderSet::None)
                               .envelope(Request::Envelope::Signed)
                               .attempts(pds::Tries, pds::PauseMs)
                               .translate(acceptState);
const Request CheckExists = Request("syncCheckExits", "/file/checkExists")
                                .headers(HeaderSet::None)
                                .login(Login::Anyone)
                                .attempts(pds::Tries, pds::PauseMs)
                                .numericCode();

}  // namespace

void CloudNetPDSBase::fillConfigCenterNetHttpHead(Headers& headers) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    const QString key = config.environment == 0 ? config.clientKey : config.clientTestKey;
    const Headers proof = net::signedHeaders("pcapp", key);
    for (auto it = proof.begin(); it != proof.end(); ++it) headers[it.key()] = it.value();
}

bool CloudNetPDSBase::getRoutePolicy(const QString& account, QVector<RouterAddr>& routes, QString& routeListJson) {
    const QJsonObject user{{"accountName", account}, {"accountType", 1}, {"userType", 1}};
    const QJsonObject body{{"modAddrType", 1}, {"userInfo", user}};
    Call call(QJsonDocument(body).toJson(QJsonDocument::Compact));
    Reply reply;
    send(RoutePolicy, call.to(AccountNetConfig::instance()->values().userServiceUrl), reply);
    // The answer's code doesn't matter: if there are routes in the answer, they are valid.
    if (!reply.data["routePolicyList"].isArray()) return true;
    const QJsonArray list = reply.data["routePolicyList"].toArray();
    routeListJson = QString::fromUtf8(QJsonDocument(list).toJson());
    for (const QJsonValue& value : list) {
        const QJsonObject route = value.toObject();
        routes.append(RouterAddr{route["hashName"].toString(), route["modName"].toString(), route["httpUrl"].toString(),
                                 route["httpsUrl"].toString()});
    }
    return false;
}

bool CloudNetPDSBase::getUserStatus(const QString& phoneNumber, QString& userDomainId, int& cutoverStatus,
                                    int& belongsPlatform, int& userAssetFlag) {
    Call call(QJsonDocument(QJsonObject{{"phoneNumber", phoneNumber}}).toJson(QJsonDocument::Compact));
    Reply reply;
    const qint64 code = send(UserStatus, call.to(AccountNetConfig::instance()->values().userServiceUrl), reply);
    if (!reply.data.isEmpty()) {
        userDomainId = reply.data["userDomainId"].toString();
        belongsPlatform = reply.data["belongsPlatform"].toInt();
        cutoverStatus = reply.data["cutoverStatus"].toInt();
        userAssetFlag = reply.data["userAssetFlag"].toInt();
    }
    return code != net::Success;
}

qint64 CloudNetPDSBase::logout() {
    refreshAccount();  // the account may have a newer login than this client: that one has to end
    const QString account = m_accountData.userName;
    const quint64 login = m_accountData.loginId;
    const NetConfigValues config = AccountNetConfig::instance()->values();
    XmlBody body("root");
    body.text("msisdn", m_accountData.userName)
        .text("userid", m_accountData.userDomainId)
        .text("token", m_accountData.token);
    Call call(body.bytes());
    call.to(net::Endpoint::parse(config.logoutUrl, config.logoutPort))
        .with("x-zuzedi-channelSrc", config.appChannel)
        .with("x-DeviceInfo", config.clientInfo)
        .with("x-MM-Source", config.marketSource);
    AccountManager::instance()->beginLogout(account);
    const qint64 code = send(Logout, call.reading([](const Reply& reply) -> qint64 {
        QDomDocument answer;
        if (!net::readXml(reply.text, answer) || answer.documentElement().tagName() != "root") return net::Failed;
        const QDomElement code = answer.documentElement().firstChildElement("return");
        return code.isNull() ? net::Success : net::resultOfNumber(code.text());
    }));
    AccountManager::instance()->endLogout(account, login, code == net::Success);
    return code;
}

qint64 CloudNetPDSBase::getPersonalDisk(const QString& account, const QString& userDomainId) {
    QString secure, plain;
    getRoouterAddr("user", secure, plain);
    Reply reply;
    Call call(QJsonObject{{"account", account}, {"userDomainId", userDomainId}});
    const qint64 code = send(PersonalDiskInfo, call.to(secure.isEmpty() ? plain : secure), reply);
    if (code != net::Success || !isCurrentAccount()) return code;
    qint64 size = 0;
    if (pds::readInt64(reply.data["freeDiskSize"], size)) AccountManager::instance()->setPersonalDiskFreeSize(size);
    if (pds::readInt64(reply.data["diskSize"], size)) AccountManager::instance()->setPersonalDiskTotalSize(size);
    return code;
}

int CloudNetPDSBase::getGetAImouseStatus(const QString&, const QString& userDomainId, int& status) {
    const qint64 refused = checkLogin(SmartMouse);
    if (refused != net::Success) return static_cast<int>(refused);
    if (userDomainId.isEmpty()) return REFUSED(net::Failed) << " userDomainId of inputted parameter is empty.";
    status = 0;
    const QString service = pds::signedServiceAt(AccountNetConfig::instance()->values().configCentreUrl);
    Call call(QJsonObject{{"userId", userDomainId}, {"businessType", "smartMouse"}});
    fillConfigCenterNetHttpHead(call.to(service).headers);
    Reply reply;
    const qint64 code = send(SmartMouse, inSafeBox(call), reply);
    status = reply.json["resultData"].toObject()["status"].toInt();
    const int result = static_cast<int>(code);
    return result == code ? result : int(net::Failed);  // a code too large for int could become 0, a success
}

qint64 syncCheckExits(const QString& account, const QString& token, QString parentFileId, QString fileName,
                      const QString& baseUrl, bool& exists, QString* fileType, QString* fileId) {
    exists = false;
    if (baseUrl.isEmpty() || parentFileId.isEmpty() || fileName.isEmpty())
        return REFUSED(net::Failed) << " parentFileld or fileName is empty.";
    Call call(QJsonObject{{"parentFileId", parentFileId}, {"fileName", fileName}});
    call.headers = pds::baseHeaders(AccountManager::instance()->getCurrentUserBelongsPlatform());
    call.to(baseUrl)
        .with("Content-Type", "application/json")
        .with("Authorization", GuestClient::basicAuthorisation(account, token))
        .with("x-yun-module-type", "102");
    return GuestClient(account).send(CheckExists, call.reading([&](const Reply& reply) {
        return pds::readExistence(reply.json, exists, fileType, fileId);
    }));
}
