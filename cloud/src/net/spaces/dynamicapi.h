#pragma once
// Requests for groups by an API that is newer than the classic one, at the account's "group" route. It answers
// {"success":true,"data":{}}. After a failure, "code" has the reason.
#include "net/netclient.h"

namespace dynamicapi {

Request request(const char* name, const char* path);
// Returns the address of the account's "group" route. Without this route the address is empty, and the log says so.
net::Endpoint route(const NetClient& client);
qint64 result(const QJsonObject& answer);

}  // namespace dynamicapi
