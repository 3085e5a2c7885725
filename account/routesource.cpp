#include "account/routesource.h"

#include "base/async/guarded.h"
#include "platform/lasting.h"

// A login may still run when the statics go.
static Guarded<RouteSource>& installed() { return lasting<installed>(); }

void setRouteSource(RouteSource source) { installed().set(std::move(source)); }

bool askRoutes(const QString& account, QVector<RouterAddr>& routes) {
    const RouteSource source = installed().get();
    return source && source(account, routes);
}
