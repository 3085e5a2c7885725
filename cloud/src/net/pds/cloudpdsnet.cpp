#include "net/pds/cloudpdsnet.h"

#include "account/accountnetconfig.h"
#include "base/files/disks.h"

namespace {

const RouterAddr* findRoute(const QVector<RouterAddr>& routes, const QString& module) {
    for (const RouterAddr& route : routes) {
        if (route.modName.compare(module, Qt::CaseInsensitive) == 0) return &route;
    }
    return nullptr;
}

}  // namespace

CloudPDSNet::CloudPDSNet(const QString& account) : CloudNetPDSBase(account) {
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
    return type.sharedSpace ? groupRoute() : CloudNetPDSBase::endpoint(type);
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
