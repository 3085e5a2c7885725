#pragma once
// Where a request goes: scheme and host, and the port apart from it.
#include <QString>

namespace net {

struct Endpoint {
    QString base;      // "https://host", no closing slash
    quint16 port = 0;  // 0 while base is empty

    static Endpoint parse(const QString& address);  // the port from the address, else the scheme's own
};

quint16 portOf(const QString& url);

enum class Api { Classic, Pds };
// The endpoint that the client's environment chooses for accounts without a route.
Endpoint environmentEndpoint(Api api);

// Whether the account's authorisation may be sent to this address: only hosts of the configured endpoints and
// of the account's own routes get it.
bool mayReceiveLogin(const QString& url, const QString& account);
// The same for an address that the service itself handed out for a transfer: its hosts change, but the login never
// leaves in the clear.
bool mayCarryLogin(const QString& transferUrl);

}  // namespace net
