#pragma once
// A port: a later room installs the function that asks the service for an account's routes, because the login can't
// send such a request itself. Until then, askRoutes() returns false.
//
// The function is called after every login. If the account has no routes then, it is called again later. The calling
// thread holds no lock. If the service didn't tell the routes, the function returns false, and the account keeps its
// old ones.
#include <functional>

#include "account/accountdata.h"
#include "base/api.h"

using RouteSource = std::function<bool(const QString& account, QVector<RouterAddr>& routes)>;
CLOUD_API void setRouteSource(RouteSource source);
CLOUD_API bool askRoutes(const QString& account, QVector<RouterAddr>& routes);
