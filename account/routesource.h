#pragma once
// Who asks the service where an account's spaces are: a later room, whose requests the login can't send
// itself. Until something is installed nobody does. Called after every login, on the thread that logged in,
// without a lock. False: the service didn't tell, and the routes that the account had before stay.
#include <functional>

#include "account/accountdata.h"
#include "base/api.h"

using RouteSource = std::function<bool(const QString& account, QVector<RouterAddr>& routes)>;
CLOUD_API void setRouteSource(RouteSource source);
CLOUD_API bool askRoutes(const QString& account, QVector<RouterAddr>& routes);
