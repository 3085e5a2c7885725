#pragma once
// Decides which proxy a connection uses: the one in the environment variables or the desktop's settings (the default),
// one that the host has set, or none.
//
// All requests and transfers ask this class. Any thread may call any member. The default proxy for a server is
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
    // Sets the proxy for connections to other machines. If its type is NoProxy, they are direct. If it is DefaultProxy,
    // the environment variables or the desktop's settings decide.
    void setProxy(const QNetworkProxy& proxy);

    QNetworkProxy proxyFor(const QString& scheme, const QString& host, quint16 port);

    // Call this before the socket connects to `host`. `useType` and the last parameter have no effect.
    void SetProxyFromConfig(QAbstractSocket* socket, int useType = 3, const char* host = nullptr, bool = false);
    void ResetProxyCache();

protected:
    CProxyWrapper() = default;
    virtual ~CProxyWrapper() = default;

private:
    QMutex m_mutex;  // guards the members below
    QNetworkProxy m_chosen{QNetworkProxy::DefaultProxy};
    QHash<QString, QNetworkProxy> m_environmentChoices;
};
extern template class Singleton<CProxyWrapper>;
