#pragma once
// Where a request goes: scheme and host, and the port apart from it.
#include <QString>
#include <optional>

#include "base/api.h"

namespace net {

struct CLOUD_API Endpoint {
    QString base;      // "https://host", no closing slash
    quint16 port = 0;  // 0 while base is empty

    // The port from the address, else the given one, else the scheme's own.
    static Endpoint parse(const QString& address, int otherwisePort = 0);
};

CLOUD_API quint16 portOf(const QString& url);

// The ports that one of the services has in the two environments with a fixed address.
struct CLOUD_API FixedPorts {
    quint16 first = 2119, second = 4710;
};
// Where every request of that service goes, routes or not, when the client's environment isn't production.
std::optional<Endpoint> testEndpoint(const FixedPorts& ports = {});

enum class Api { Classic, Pds };
// The endpoint that the client's environment chooses for accounts without a route.
CLOUD_API Endpoint environmentEndpoint(Api api);

// Whether the account's authorisation, or its safe box's session, may be sent to this address: only hosts of
// the configured endpoints, of the account's own routes and of the settings' loginHosts get them, and never
// in the clear where the same route has a secure address.
CLOUD_API bool mayReceiveLogin(const QString& url, const QString& account);
// The same for an address that the service handed out for a transfer, or that came together with the login:
// such hosts change, but the login never leaves in the clear.
CLOUD_API bool mayCarryLogin(const QString& url);

}  // namespace net
