#pragma once
// The address of a service: scheme, host and maybe a path in one text, the port as a number.
#include <QString>
#include <optional>

#include "base/api.h"

namespace net {

struct CLOUD_API Endpoint {
    QString base;      // "https://host" or "https://host/path", no closing slash
    quint16 port = 0;  // 0 while base is empty

    // Reads an address. The port is that in the address, else otherwisePort, else the usual one of http or https.
    static Endpoint parse(const QString& address, int otherwisePort = 0);
};

CLOUD_API quint16 portOf(const QString& url);

// A service's ports in the two test environments with a fixed address: 11 (first) and 33 (second).
struct CLOUD_API FixedPorts {
    quint16 first = 2119, second = 4710;
};
// Returns the address of the service with these ports if the settings select a test environment. Returns nothing in
// production.
std::optional<Endpoint> testEndpoint(const FixedPorts& ports = {});

enum class Api { Classic, Pds };
// Returns the address of an API for accounts without a route, in production or in the test environment that is set.
CLOUD_API Endpoint environmentEndpoint(Api api);

// Whether the account's token or its safe box's session may be sent to this address. Only these hosts may get them:
// - the service's hosts in the settings (isOfService() lists them), and the loginHosts
// - the hosts of the account's routes and of the current account's routes
//
// If a route has an https address, its http address may not get them.
CLOUD_API bool mayReceiveLogin(const QString& url, const QString& account);
// The same check for an address that the service returned for a transfer, or that the caller got together with a login.
// The hosts of these addresses change often, so any https address is allowed. In production, an http address must have
// the host of an http address in the settings or in a route of the current account.
CLOUD_API bool mayCarryLogin(const QString& url);

}  // namespace net
