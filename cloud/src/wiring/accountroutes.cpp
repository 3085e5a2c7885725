// After each login, the room account/ needs the account's routes. This file installs the function that asks the service
// for them.
#include "account/routesource.h"
#include "net/pds/cloudnetpdsbase.h"

static bool fetchRoutes(const QString& account, QVector<RouterAddr>& routes) {
    QString asJson;
    return !CloudNetPDSBase(account).getRoutePolicy(account, routes, asJson);
}

[[maybe_unused]] static const bool isInstalled = (setRouteSource(fetchRoutes), true);
