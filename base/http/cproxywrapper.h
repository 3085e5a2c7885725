#pragma once
// Decides which proxy a connection uses: none, the one that the environment names (the default), or one that the host
// has set.
//
// All requests and transfers ask this class. Any thread may call any member. The environment's proxy for a server is
// remembered; ResetProxyCache() forgets it, for example after a proxy error. Connections to localhost never use a
// proxy. The proxy's password is kept in memory only.
#include <QHash>
#include <QMutex>
#include <QNetworkProxy>

#include "base/api.h"
#include "core/singleton.h"

class QAbstractSocket;

class CLOUD_API CProxyWrapper : public Singleton<CProxyWrapper> {
    friend class Singleton<CProxyWrapper>;

public:
    // The proxy's type decides: with DefaultProxy the environment names the proxy, with NoProxy connections are direct,
    // with HttpProxy and Socks5Proxy this proxy is used.
    void setProxy(const QNetworkProxy& proxy);

    QNetworkProxy proxyFor(const QString& scheme, const QString& host, quint16 port);

    // Call this before the socket connects to `host`. The other parameters have no effect.
    void SetProxyFromConfig(QAbstractSocket* socket, int useType = 3, const char* host = nullptr, bool = false);
    void ResetProxyCache();

protected:
    CProxyWrapper() = default;
    virtual ~CProxyWrapper() = default;

private:
    QMutex mutex;  // guards the members below
    QNetworkProxy chosen{QNetworkProxy::DefaultProxy};
    QHash<QString, QNetworkProxy> environmentChoices;
};
