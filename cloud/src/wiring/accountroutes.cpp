// Every login is followed by the question where the account's spaces are.
#include "account/routesource.h"
#include "net/pds/cloudnetpdsbase.h"

static bool fetchRoutes(const QString& account, QVector<RouterAddr>& routes) {
    QString asJson;
    return !CloudNetPDSBase(account).getRoutePolicy(account, routes, asJson);
}

[[maybe_unused]] static const bool isInstalled = (setRouteSource(fetchRoutes), true);
