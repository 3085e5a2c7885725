#include "net/endpoint.h"

#include <QCache>
#include <QMutex>
#include <QUrl>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "platform/lasting.h"

namespace net {
namespace {

constexpr quint16 HttpsPort = 443;
constexpr quint16 HttpPort = 80;

// Whether both addresses have the same host, and the target isn't less safe: https may replace http, but not the
// reverse.
bool covers(const QString& known, const QUrl& target) {
    if (known.isEmpty()) return false;
    const QUrl url(known);
    const bool sameHost = !url.host().isEmpty() && url.host().compare(target.host(), Qt::CaseInsensitive) == 0;
    return sameHost && (target.scheme() == "https" || url.scheme() == target.scheme());
}

bool isListed(const NetConfigValues& config, const QUrl& target) {
    if (target.scheme() != "https" && config.environment == 0) return false;
    const QString host = target.host().toLower();
    for (const QString& entry : config.loginHosts.split(',', Qt::SkipEmptyParts)) {
        const QString name = entry.trimmed().toLower();
        if (name.startsWith('.') ? host.endsWith(name) : host == name) return true;
    }
    return false;
}

enum class PlainRoutes { WithoutSecureOne, All };

bool isOfService(const QUrl& target, const QString& account, PlainRoutes plainRoutes) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    for (const QString& known :
         {config.classicUrl, config.pdsUrl, config.testUrl, config.fixedTestUrl, config.groupUrl, config.albumUrl,
          config.userServiceUrl, config.loginUrl, config.logoutUrl, config.singleSignOnUrl, config.logServiceUrl,
          config.searchUrl, config.searchTestUrl, config.configCentreUrl, config.skinServiceUrl, config.interactionUrl,
          config.keyServiceUrl, config.webPortalUrl, config.shareUrl}) {
        if (covers(known, target)) return true;
    }
    if (isListed(config, target)) return true;
    AccountLogin::AccountData record;
    AccountManager::instance()->getAccountInfo(account, record);
    for (const RouterAddr& route : record.routes + AccountManager::instance()->getCurrentUserRouterAddr()) {
        if (covers(route.httpsUrl, target)) return true;
        const bool takesPlain = plainRoutes == PlainRoutes::All || route.httpsUrl.isEmpty();
        if ((takesPlain || target.scheme() == "https") && covers(route.httpUrl, target)) return true;
    }
    return false;
}

}  // namespace

quint16 portOf(const QString& url) {
    const QUrl parsed(url);
    return quint16(parsed.port(parsed.scheme().compare("https", Qt::CaseInsensitive) == 0 ? HttpsPort : HttpPort));
}

static Endpoint parseUncached(const QString& address, int otherwisePort) {
    QUrl url(address);
    if (url.host().isEmpty()) return {};
    const quint16 port = otherwisePort > 0 && url.port() < 0 ? quint16(otherwisePort) : portOf(address);
    url.setPort(-1);
    QString base = url.toString(QUrl::RemoveQuery | QUrl::RemoveFragment | QUrl::StripTrailingSlash);
    while (base.endsWith('/')) base.chop(1);
    return {base, port};
}

// A cache of parsed addresses. Each transfer creates a client, and all these clients ask for the same few addresses.
struct KnownEndpoints {
    QMutex mutex;
    QCache<QPair<QString, int>, Endpoint> all{16};
};
static KnownEndpoints& known() { return lasting<known>(); }

Endpoint Endpoint::parse(const QString& address, int otherwisePort) {
    const QPair<QString, int> key(address, otherwisePort);
    QMutexLocker lock(&known().mutex);
    if (const Endpoint* const endpoint = known().all.object(key)) return *endpoint;
    const Endpoint endpoint = parseUncached(address, otherwisePort);
    known().all.insert(key, new Endpoint(endpoint));
    return endpoint;
}

std::optional<Endpoint> testEndpoint(const FixedPorts& ports) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    switch (config.environment) {
        case 22: return Endpoint::parse(config.testUrl);
        case 11: return Endpoint::parse(config.fixedTestUrl, ports.first);
        case 33: return Endpoint::parse(config.fixedTestUrl, ports.second);
        default: return std::nullopt;
    }
}

Endpoint environmentEndpoint(Api api) {
    if (const auto test = testEndpoint()) return *test;
    const NetConfigValues config = AccountNetConfig::instance()->values();
    return api == Api::Classic ? Endpoint::parse(config.classicUrl, config.classicPort)
                               : Endpoint::parse(config.pdsUrl, config.pdsPort);
}

bool mayReceiveLogin(const QString& url, const QString& account) {
    return isOfService(QUrl(url), account, PlainRoutes::WithoutSecureOne);
}

bool mayCarryLogin(const QString& url) {
    const QUrl target(url);
    // If QUrl finds no host, the HTTP client might still find one, and send the login to an unknown server.
    if (target.host().isEmpty()) return false;
    return target.scheme() == "https" || isOfService(target, {}, PlainRoutes::All);
}

}  // namespace net
