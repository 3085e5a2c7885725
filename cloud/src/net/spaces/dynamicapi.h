#pragma once
// The groups' newer interface: it has a route of its own and answers {"success":true,"data":{}}, or the
// reason in "code".
#include "net/netclient.h"

namespace dynamicapi {

Request request(const char* name, const char* path);
// Nowhere, logged, when the account has no such route.
net::Endpoint route(const NetClient& client);
qint64 result(const QJsonObject& answer);

}  // namespace dynamicapi
