#include "base/http/cproxywrapper.h"

#include <QAbstractSocket>
#include <QHostAddress>
#include <QMutexLocker>
#include <QNetworkProxyFactory>
#include <QNetworkProxyQuery>
#include <QUrl>

namespace {
constexpr int MaxRememberedTargets = 256;

bool isThisMachine(const QString& host) {
    if (host.compare("localhost", Qt::CaseInsensitive) == 0) return true;
    QString bare = host;
    return QHostAddress(bare.remove('[').remove(']')).isLoopback();
}

QNetworkProxy fromEnvironment(const QString& scheme, const QString& host, quint16 port) {
    QUrl url;
    url.setScheme(scheme);
    url.setHost(host);
    url.setPort(port);
    const auto proxies = QNetworkProxyFactory::systemProxyForQuery(QNetworkProxyQuery(url));
    return proxies.isEmpty() ? QNetworkProxy(QNetworkProxy::NoProxy) : proxies.first();
}
}  // namespace

void CProxyWrapper::setProxy(const QNetworkProxy& proxy) {
    QMutexLocker lock(&mutex);
    chosen = proxy;
    environmentChoices.clear();
}

QNetworkProxy CProxyWrapper::proxyFor(const QString& scheme, const QString& host, quint16 port) {
    if (isThisMachine(host)) return QNetworkProxy(QNetworkProxy::NoProxy);
    const QString key = scheme + "://" + host;
    {
        QMutexLocker lock(&mutex);
        if (chosen.type() != QNetworkProxy::DefaultProxy) return chosen;
        const auto known = environmentChoices.constFind(key);
        if (known != environmentChoices.constEnd()) return *known;
    }
    const QNetworkProxy found = fromEnvironment(scheme, host, port);
    QMutexLocker lock(&mutex);
    if (environmentChoices.size() >= MaxRememberedTargets) environmentChoices.clear();
    environmentChoices.insert(key, found);
    return found;
}

void CProxyWrapper::SetProxyFromConfig(QAbstractSocket* socket, int, const char* host, bool) {
    if (!socket) return;
    socket->setProxy(proxyFor("https", QString::fromUtf8(host), 443));
}

void CProxyWrapper::ResetProxyCache() {
    QMutexLocker lock(&mutex);
    environmentChoices.clear();
}
