#include "account/routesource.h"

#include <QMutex>

namespace {
QBasicMutex mutex;
RouteSource& installed() {
    static auto* source = new RouteSource;  // a login may still run when the statics go
    return *source;
}
}  // namespace

void setRouteSource(RouteSource source) {
    QMutexLocker lock(&mutex);
    std::swap(installed(), source);
}

bool askRoutes(const QString& account, QVector<RouterAddr>& routes) {
    QMutexLocker lock(&mutex);
    const RouteSource source = installed();
    lock.unlock();
    return source && source(account, routes);
}
