#include "account/routesource.h"

#include "base/async/guarded.h"
#include "platform/lasting.h"

// Never destroyed: a login may still run at the end of the process, when static objects have been destroyed.
static Guarded<RouteSource>& installed() { return lasting<installed>(); }

void setRouteSource(RouteSource source) { installed().set(std::move(source)); }

bool askRoutes(const QString& account, QVector<RouterAddr>& routes) {
    const RouteSource source = installed().get();
    return source && source(account, routes);
}
