#include "net/pds/cloudpdsnet.h"

#include "account/accountnetconfig.h"
#include "base/files/disks.h"
#include "net/signin.h"

static const Request SpecialToken =
    Request("CloudPDSNet::queryTempTicketV2", "/user/querySpecTokenV2").login(Request::Login::HasToken).confidential();

CloudPDSNet::CloudPDSNet(const QString& account) : PdsDriveNet(account) {
    m_businessType = PersonalPds;
    const QVector<RouterAddr> routes = m_accountData.routes;
    if (const RouterAddr* personal = findRoute(routes, "personal")) onRoute(*personal);
    if (const RouterAddr* album = findRoute(routes, "album")) m_albumUrl = album->httpsUrl;
}

bool CloudPDSNet::getRountAddr(const QString& module, QMap<QString, QString>& addresses) const {
    const RouterAddr* route = module.isEmpty() ? nullptr : findRoute(m_accountData.routes, module);
    if (!route) return false;
    addresses["https"] = route->httpsUrl;
    addresses["http"] = route->httpUrl;
    return true;
}

net::Endpoint CloudPDSNet::groupRoute() const {
    QMap<QString, QString> group;
    getRountAddr("group", group);
    return net::Endpoint::parse(group["https"].isEmpty() ? group["http"] : group["https"]);
}

net::Endpoint CloudPDSNet::endpoint(const Request& type) const {
    return type.sharedSpace ? groupRoute() : PdsDriveNet::endpoint(type);
}

Call CloudPDSNet::inBatch(Call call) const {
    const QString channel = isVorDunaCloudBook() ? "10247000" : "10200153";
    const QString device = AccountNetConfig::instance()->values().deviceInfo;
    return call.with("x-DeviceInfo", device)
        .with("x-yun-device-info", device)
        .with("x-yun-app-channel", channel)
        .with("x-zuzedi-channelSrc", channel)
        .with("x-yun-op-type", "3")
        .with("x-yun-sub-op-type", "300");
}

qint64 CloudPDSNet::queryTempTicketV2(const QString& sourceId, QString& token) {
    return send(SpecialToken, inSafeBox(signin::askForSpecialToken(sourceId, token)));
}

qint64 CloudPDSNet::askForTimeline(const IndividualContent& request, QString& answer) {
    return askAlbum(m_albumUrl, request, answer);
}
