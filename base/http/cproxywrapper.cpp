#include "base/http/cproxywrapper.h"

#include <QAbstractSocket>
#include <QHostAddress>
#include <QMutexLocker>
#include <QNetworkProxyFactory>
#include <QNetworkProxyQuery>
#include <QRegularExpression>
#include <QUrl>

template class Singleton<CProxyWrapper>;

namespace {
constexpr int MaxRememberedTargets = 256;

bool isThisMachine(const QString& host) {
    if (host.compare("localhost", Qt::CaseInsensitive) == 0) return true;
    QString bare = host;
    return QHostAddress(bare.remove('[').remove(']')).isLoopback();
}

// Returns an environment variable, whose name may be in lower or upper case. An empty one counts as missing.
QString variable(const QString& name) {
    const QString value = qEnvironmentVariable(name.toLatin1().constData());
    return value.isEmpty() ? qEnvironmentVariable(name.toUpper().toLatin1().constData()) : value;
}

// The variable "no_proxy" lists hosts, domains and address ranges that are reached without a proxy. "*" means all
// hosts.
bool isExempt(const QString& host) {
    static const QRegularExpression separators("[,\\s]+");
    const QHostAddress address(host);
    for (QString name : variable("no_proxy").split(separators, Qt::SkipEmptyParts)) {
        if (name == "*") return true;
        while (name.startsWith('.') || name.startsWith('*')) name.remove(0, 1);
        if (host.compare(name, Qt::CaseInsensitive) == 0) return true;
        const auto range = name.contains('/') ? QHostAddress::parseSubnet(name) : qMakePair(QHostAddress(), -1);
        if (!address.isNull() && range.second >= 0 && address.isInSubnet(range)) return true;
        if (!name.isEmpty() && address.isNull() && host.endsWith('.' + name, Qt::CaseInsensitive)) return true;
    }
    return false;
}

// The scheme may be missing: "host:3128" means "http://host:3128/".
QNetworkProxy readProxy(const QString& text) {
    constexpr int UsualPort = 1080;
    const QUrl url(text.contains("://") ? text : "http://" + text);
    if (url.host().isEmpty()) return QNetworkProxy(QNetworkProxy::NoProxy);
    const auto type = url.scheme().startsWith("socks") ? QNetworkProxy::Socks5Proxy : QNetworkProxy::HttpProxy;
    return QNetworkProxy(type, url.host(), static_cast<quint16>(url.port(UsualPort)), url.userName(QUrl::FullyDecoded),
                         url.password(QUrl::FullyDecoded));
}

QNetworkProxy fromEnvironment(const QString& scheme, const QString& host, quint16 port) {
    if (isExempt(QString(host).remove('[').remove(']'))) return QNetworkProxy(QNetworkProxy::NoProxy);
    for (const QString& name : {scheme + "_proxy", QStringLiteral("all_proxy")}) {
        const QString value = variable(name);
        if (!value.isEmpty()) return readProxy(value);
    }
    QUrl url;  // no such variable is set: use the desktop's settings
    url.setScheme(scheme);
    url.setHost(host);
    url.setPort(port);
    const auto proxies = QNetworkProxyFactory::systemProxyForQuery(QNetworkProxyQuery(url));
    return proxies.isEmpty() ? QNetworkProxy(QNetworkProxy::NoProxy) : proxies.first();
}
}  // namespace

void CProxyWrapper::setProxy(const QNetworkProxy& proxy) {
    QMutexLocker lock(&m_mutex);
    m_chosen = proxy;
    m_environmentChoices.clear();
}

QNetworkProxy CProxyWrapper::proxyFor(const QString& scheme, const QString& host, quint16 port) {
    if (isThisMachine(host)) return QNetworkProxy(QNetworkProxy::NoProxy);
    const QString key = scheme + "://" + host;
    {
        QMutexLocker lock(&m_mutex);
        if (m_chosen.type() != QNetworkProxy::DefaultProxy) return m_chosen;
        const auto known = m_environmentChoices.constFind(key);
        if (known != m_environmentChoices.constEnd()) return *known;
    }
    const QNetworkProxy found = fromEnvironment(scheme, host, port);
    QMutexLocker lock(&m_mutex);
    if (m_environmentChoices.size() >= MaxRememberedTargets) m_environmentChoices.clear();
    m_environmentChoices.insert(key, found);
    return found;
}

void CProxyWrapper::SetProxyFromConfig(QAbstractSocket* socket, int, const char* host, bool) {
    if (!socket) return;
    socket->setProxy(proxyFor("https", QString::fromUtf8(host), 443));
}

void CProxyWrapper::ResetProxyCache() {
    QMutexLocker lock(&m_mutex);
    m_environmentChoices.clear();
}
