#include "account/accountnetconfig.h"

#include <QReadLocker>
#include <QWriteLocker>
#include <variant>

#include "base/http/trust.h"
#include "base/log.h"
#include "base/text/redact.h"

template class Singleton<AccountNetConfig>;

namespace {

using Member = std::variant<int NetConfigValues::*, bool NetConfigValues::*, QString NetConfigValues::*,
                            QByteArray NetConfigValues::*>;

// Formatted by hand, so that several names can stand on each line.
// clang-format off
#define MEMBER(name) {#name, &NetConfigValues::name}
const QMap<QString, Member>& members() {
    static const QMap<QString, Member> all{
        MEMBER(environment), MEMBER(secondEnvironment), MEMBER(checkConnectivity),

        MEMBER(deviceId), MEMBER(deviceInfo), MEMBER(clientInfo), MEMBER(clientInfoPlatform2),
        MEMBER(mountClientInfoPlatform2), MEMBER(clientVersion), MEMBER(system), MEMBER(channel),
        MEMBER(channelSource), MEMBER(marketSource), MEMBER(source), MEMBER(appChannel),

        MEMBER(classicUrl), MEMBER(pdsUrl), MEMBER(testUrl), MEMBER(fixedTestUrl), MEMBER(groupUrl),
        MEMBER(albumUrl), MEMBER(interactionUrl), MEMBER(keyServiceUrl), MEMBER(webPortalUrl),
        MEMBER(configCentreUrl), MEMBER(loginUrl), MEMBER(userServiceUrl), MEMBER(logoutUrl),
        MEMBER(singleSignOnUrl), MEMBER(skinServiceUrl), MEMBER(logServiceUrl), MEMBER(partnerUrl),
        MEMBER(searchUrl), MEMBER(searchTestUrl), MEMBER(downloadUrl), MEMBER(alternateDownloadUrl), MEMBER(uploadUrl),
        MEMBER(alternateUploadUrl), MEMBER(recycleBinPage), MEMBER(changePasswordPage), MEMBER(webHomePage), MEMBER(mailDomain),
        MEMBER(classicPort), MEMBER(pdsPort), MEMBER(groupPort), MEMBER(accountPort), MEMBER(logoutPort),
        MEMBER(userServiceTransport), MEMBER(testPathPrefix), MEMBER(secondTestPathPrefix),

        MEMBER(initialisationVector), MEMBER(keyServiceClientCode), MEMBER(presenceClientKey),
        MEMBER(presenceClientTestKey), MEMBER(clientKey), MEMBER(clientTestKey), MEMBER(safeBoxKey),
        MEMBER(safeBoxVector), MEMBER(webSignInKey), MEMBER(webSignInTestKey), MEMBER(safeBoxPublicKey),
        MEMBER(logServiceKey), MEMBER(partnerAppKey), MEMBER(partnerAppSecret), MEMBER(databasePassword),
        MEMBER(firstPasswordKey), MEMBER(secondPasswordKey), MEMBER(extraCaFile),

        MEMBER(loginHosts), MEMBER(customerServiceUrl), MEMBER(shareUrl), MEMBER(customerServiceKey), MEMBER(presenceClientId),
    };
    return all;
}
// clang-format on
#undef MEMBER

// Reads a JSON value into a setting, with an overload for each type of setting. Returns false if the value has another
// type.
bool take(const QJsonValue& json, int& value) {
    const int read = json.toInt(0);
    if (!json.isDouble() || read != json.toDouble()) return false;
    value = read;
    return true;
}
bool take(const QJsonValue& json, bool& value) {
    value = json.toBool();
    return json.isBool();
}
bool take(const QJsonValue& json, QString& value) {
    value = json.toString();
    return json.isString();
}
bool take(const QJsonValue& json, QByteArray& value) {
    value = json.toString().toUtf8();
    return json.isString();
}

}  // namespace

NetConfigValues AccountNetConfig::values() const {
    QReadLocker locker(&m_lock);
    return m_current;
}

void AccountNetConfig::set(const NetConfigValues& next) {
    for (const QString& key :
         {QString::fromUtf8(next.initialisationVector), next.keyServiceClientCode, next.presenceClientKey,
          next.presenceClientTestKey, next.clientKey, next.clientTestKey, next.safeBoxKey, next.safeBoxVector,
          next.webSignInKey, next.webSignInTestKey, next.logServiceKey, next.partnerAppKey, next.partnerAppSecret,
          next.databasePassword, next.firstPasswordKey, next.secondPasswordKey})
        holdSecret(SecretOf::Settings, key);
    QWriteLocker locker(&m_lock);
    m_current = next;
    setExtraCaFile(next.extraCaFile);
}

bool AccountNetConfig::load(const QJsonObject& json, QString* problem) {
    NetConfigValues next = values();
    for (auto entry = json.begin(); entry != json.end(); ++entry) {
        const auto member = members().constFind(entry.key());
        const bool known = member != members().constEnd();
        const auto assign = [&](auto field) { return take(entry.value(), next.*field); };
        if (known && std::visit(assign, *member)) continue;
        const QString reason = (known ? "wrong type of value: " : "unknown setting: ") + entry.key();
        CLOUD_LOG(level::error) << " the service's settings are refused, " << reason;
        if (problem) *problem = reason;
        return false;
    }
    set(next);
    return true;
}
