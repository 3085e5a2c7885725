#include "account/routesource.h"

#include "base/async/replaceable.h"

static Replaceable<RouteSource>& installed() {
    static auto& source = *new Replaceable<RouteSource>;  // a login may still run when the statics go
    return source;
}

void setRouteSource(RouteSource source) { installed().set(std::move(source)); }

bool askRoutes(const QString& account, QVector<RouterAddr>& routes) {
    const RouteSource source = installed().get();
    return source && source(account, routes);
}
