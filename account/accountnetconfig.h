#pragma once
// How this client reaches the service: endpoints, header values, keys. All of it is configuration: a host
// loads it once before the first request, from a JSON file or by hand. Readers take a copy of a value; load()
// may run again while others read.
#include <QByteArray>
#include <QJsonObject>
#include <QReadWriteLock>
#include <QString>

#include "base/api.h"
#include "core/singleton.h"

struct CLOUD_API NetConfigValues {
    int environment = 0;        // 0 production; 22 test service; 11 and 33 fixed-address test services
    int secondEnvironment = 0;  // with environment 0: sends the web sign-in to the test service
    bool checkConnectivity = true;

    // Header values. The device id names this installation to the service: any text of its own that stays the
    // same, such as a UUID which the host makes at its first start and keeps.
    QString deviceId, deviceInfo, clientInfo, clientInfoPlatform2, mountClientInfoPlatform2;
    QString clientVersion, system, channel, channelSource, marketSource, source, appChannel;

    // Endpoints: scheme and host, no closing slash. A port inside the address wins over the one beside it.
    QString classicUrl, pdsUrl, testUrl, fixedTestUrl, groupUrl, albumUrl, interactionUrl, keyServiceUrl, webPortalUrl;
    QString configCentreUrl, loginUrl, userServiceUrl, logoutUrl, singleSignOnUrl, skinServiceUrl, logServiceUrl,
        partnerUrl, searchUrl;
    QString searchTestUrl;  // of the test service's search, with the path that it lies under
    QString downloadUrl, alternateDownloadUrl, uploadUrl, alternateUploadUrl;  // for reachability probes
    QString recycleBinPage, changePasswordPage, webHomePage;
    QString customerServiceUrl, shareUrl;  // pages that a person is signed in to
    // Hosts beside these endpoints that pages may take the login to, parted by commas; ".example.com" stands for
    // every host below it.
    QString loginHosts;
    QString mailDomain;  // of the mail addresses that the service gives its users
    int classicPort = 0, pdsPort = 0, groupPort = 0, accountPort = 0, logoutPort = 0, userServiceTransport = 6;
    QString testPathPrefix, secondTestPathPrefix;

    // Keys. One that is missing makes the requests that need it fail; none is ever logged. Those of the
    // presence service go with its client id, those of the partner with each other.
    QByteArray initialisationVector;  // 16 bytes
    QString keyServiceClientCode, presenceClientKey, presenceClientTestKey;
    // Of 16 characters: they sign the requests to the configuration centre and to the skins' service, and encrypt
    // the account in the latter.
    QString clientKey, clientTestKey;
    QString webSignInKey, webSignInTestKey;
    QString logServiceKey, partnerAppKey, partnerAppSecret;
    // The safe box's password is encrypted with the first two, of 32 and 16 characters; the first one travels
    // with it, encrypted with the service's public key (Base64).
    QString safeBoxKey, safeBoxVector, safeBoxPublicKey;
    // What existing databases and the service's peers use; a host may bring its own.
    QString databasePassword = QStringLiteral("Wexmoral_574");
    QString firstPasswordKey = QStringLiteral("Qm7TzRp2VwLd9NsE");
    QString secondPasswordKey = QStringLiteral("Hb4KyFc8XgPj3WtU");
    // Names the product to the customer service's page.
    QString customerServiceKey = QStringLiteral("KTRWB47293518462");
    QString presenceClientId = QStringLiteral("hafdy");

    // Certificates that are trusted beside the system's (a file in PEM form); for services of one's own.
    QString extraCaFile;
};

class CLOUD_API AccountNetConfig : public Singleton<AccountNetConfig> {
    friend class Singleton<AccountNetConfig>;

public:
    NetConfigValues values() const;
    void set(const NetConfigValues& next);
    // One member a value, named as in the struct; an unknown member or a wrong type refuses the whole object.
    bool load(const QJsonObject& json, QString* problem = nullptr);

protected:
    AccountNetConfig() = default;
    virtual ~AccountNetConfig() = default;

private:
    mutable QReadWriteLock lock;
    NetConfigValues current;
};
