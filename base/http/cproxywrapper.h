#pragma once
// Which proxy a connection takes: none, the one that the environment names (the default) or one that the host
// set.
//
// Serves requests, file transfers and the transfer engine's sockets alike. Any thread may call anything. What
// the environment says for a target is remembered until ResetProxyCache, which follows a proxy error.
// Addresses of this machine never take a proxy. The proxy's password stays in memory.
#include <QHash>
#include <QMutex>
#include <QNetworkProxy>

#include "base/api.h"
#include "core/singleton.h"

class QAbstractSocket;

class CLOUD_API CProxyWrapper : public Singleton<CProxyWrapper> {
    friend class Singleton<CProxyWrapper>;

public:
    // QNetworkProxy::DefaultProxy follows the environment, NoProxy connects directly, HttpProxy and
    // Socks5Proxy name a proxy.
    void setProxy(const QNetworkProxy& proxy);

    QNetworkProxy proxyFor(const QString& scheme, const QString& host, quint16 port);

    // Before the socket connects. The use type and the last flag belong to the call's form and choose
    // nothing.
    void SetProxyFromConfig(QAbstractSocket* socket, int useType = 3, const char* host = nullptr, bool = false);
    void ResetProxyCache();

protected:
    CProxyWrapper() = default;
    virtual ~CProxyWrapper() = default;

private:
    QMutex mutex;  // guards both members; never held while the environment is asked
    QNetworkProxy chosen{QNetworkProxy::DefaultProxy};
    QHash<QString, QNetworkProxy> environmentChoices;
};
