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

// Ports of a service at NetConfigValues::fixedTestUrl: first if the setting `environment` is 11, second if it is 33.
struct CLOUD_API FixedPorts {
    quint16 first = 2119, second = 4710;
};
// Returns the service's address in the test environment that the settings select. Returns nothing in production.
std::optional<Endpoint> testEndpoint(const FixedPorts& ports = {});

enum class Api { Classic, Pds };
// Returns the general address of an API, which is the same for all accounts. Test environments have their own.
CLOUD_API Endpoint environmentEndpoint(Api api);

// Whether the account's token or its safe box's session may be sent to this address. Only these servers may get them:
// - those in the settings: the service's own servers (endpoint.cpp lists them), and NetConfigValues::loginHosts
// - servers in the routes of this account and of the current one
//
// If a route has an https address, its http address may not get them.
CLOUD_API bool mayReceiveLogin(const QString& url, const QString& account);
// Whether a login may be sent to an address that the service returned for a transfer, or that a GuestClient uses. These
// servers change often, so any https address is allowed. An http address is only allowed if the settings or the current
// account's routes have an http address of its server. In a test environment, loginHosts may name the server instead.
CLOUD_API bool mayCarryLogin(const QString& url);

}  // namespace net
