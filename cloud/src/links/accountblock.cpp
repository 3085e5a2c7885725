#include "accountblock.h"

#include <QJsonObject>
#include <QMap>

#include "account/accountmanager.h"
#include "account/accountnetconfig.h"
#include "base/log.h"
#include "base/text/redact.h"

namespace {
struct RouteKeys {
    const char* module;
    const char *http, *https;
    const char* hash = nullptr;  // JSON name for the route's hash algorithm; null: it isn't sent
};

struct Spelling {
    QVector<RouteKeys> routes;
    bool endsWithFirstRoute = false;
};

// Returns the routes of the modules that a companion uses, in the order of `routes`. Companions rely on these rules:
// - A route of another module is skipped. But it ends the search if at least as many routes have been found as the
//   companion uses modules.
// - If several routes of a module are found, the last one counts.
// - The system service gets only the first route that is found.
JsonMembers routeMembers(const QVector<RouterAddr>& routes, const Spelling& spelling) {
    JsonMembers members;
    int found = 0;
    for (const RouterAddr& route : routes) {
        const auto keys = std::find_if(spelling.routes.begin(), spelling.routes.end(), [&](const RouteKeys& wanted) {
            return route.modName.compare(QLatin1String(wanted.module), Qt::CaseInsensitive) == 0;
        });
        if (keys == spelling.routes.end()) {
            if (found >= spelling.routes.size()) break;
            continue;
        }
        ++found;
        members << qMakePair(QString(keys->http), QJsonValue(route.httpUrl))
                << qMakePair(QString(keys->https), QJsonValue(route.httpsUrl));
        if (keys->hash) members << qMakePair(QString(keys->hash), QJsonValue(route.hashName));
        if (spelling.endsWithFirstRoute) break;
    }
    return members;
}

JsonMembers routeMembers(const QVector<RouterAddr>& routes, AccountKeys keys) {
    static const char *const http = "personalHttpUrl", *const https = "personalHttpsUrl";
    static const QMap<AccountKeys, Spelling> spellings{
        {AccountKeys::Backup, {{{"personal", http, https, "HashName"}}}},
        {AccountKeys::Sync, {{{"syncDisk", "syncHttpUrl", "syncHttpsUrl"}, {"personal", http, https, "hashName"}}}},
        {AccountKeys::Mount, {{{"personal", http, https}}}},
        {AccountKeys::Service, {{{"mount", "syncHttpUrl", "syncHttpsUrl"}}, true}}};
    return routeMembers(routes, spellings[keys]);
}
}  // namespace

JsonMembers loginMembers(const AccountLogin::AccountData& account) {
    const NetConfigValues config = AccountNetConfig::instance()->values();
    return {{"UserName", account.userName}, {"Token", account.token},          {"DeviceId", account.deviceId},
            {"ChannelSrc", config.channel}, {"DeviceInfo", config.deviceInfo}, {"VersionSource", config.source}};
}

JsonMembers accountBlock(const AccountLogin::AccountData& account, AccountKeys keys) {
    const bool hasCapitalO = keys == AccountKeys::Backup || keys == AccountKeys::Mount;
    JsonMembers members = loginMembers(account);
    members << qMakePair(QString(hasCapitalO ? "CutOverStatus" : "CutoverStatus"), QJsonValue(account.cutoverStatus))
            << qMakePair(QString("userDomainId"), QJsonValue(account.userDomainId));
    const QString mountHash = AccountManager::instance()->getMountHashAlgorithm();
    if (keys == AccountKeys::Backup)
        members << qMakePair(QString("BelongPlatform"), QJsonValue(account.belongsPlatform));
    if (!hasCapitalO) members << qMakePair(QString("mountHashAlgorithm"), QJsonValue(mountHash));
    members << qMakePair(QString("userAssetFlag"), QJsonValue(account.userAssetFlag));
    const JsonMembers routes = routeMembers(account.routes, keys);
    members << routes;
    if (keys == AccountKeys::Service && !routes.isEmpty())
        members << qMakePair(QString("hashName"), QJsonValue(mountHash));
    return members;
}

QJsonObject toObject(const JsonMembers& members) {
    QJsonObject object;
    for (const auto& member : members) object[member.first] = member.second;
    return object;
}

int sendLatestLogin(const QString& account, const QString& word,
                    const std::function<int(const AccountLogin::AccountData& login)>& send) {
    const auto* const accounts = AccountManager::instance();
    AccountLogin::AccountData login;
    if (account.isEmpty() || !accounts->getAccountInfo(account, login)) {
        CLOUD_LOG(level::warning) << " " << word << " fail.account=" << AccountDesensitization(account);
        return -1;
    }
    const bool isCurrent = accounts->checkAccountNotChanged(account);
    while (true) {
        const int result = send(login);
        const quint64 sent = login.loginId;
        const QString latest = isCurrent ? accounts->getCurrentAccount() : account;
        if (result || !accounts->getAccountInfo(latest, login) || login.loginId == sent) return result;
    }
}
