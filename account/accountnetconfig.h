#pragma once
// Settings with which this client reaches the service: addresses, header values and secrets. The host sets them before
// the first request, with load() from a JSON file or with set(). Readers get a copy, so the host may set them again at
// any time.
#include <QByteArray>
#include <QJsonObject>
#include <QReadWriteLock>
#include <QString>

#include "base/api.h"
#include "core/singleton.h"

struct CLOUD_API NetConfigValues {
    int environment = 0;        // 0: production; 22: test service at testUrl; 11, 33: test services at fixedTestUrl
    int secondEnvironment = 0;  // if not 0, the test service logs the user in to web pages, even in production
    bool checkConnectivity = true;

    // Values for the headers of requests. The service recognises this installation by its device id. It can be any
    // unique text that always stays the same, such as a UUID that the host creates at its first start and keeps.
    QString deviceId, deviceInfo, clientInfo, clientInfoPlatform2, mountClientInfoPlatform2;
    QString clientVersion, system, channel, channelSource, marketSource, source, appChannel;

    // Addresses: scheme and host, no closing slash. If an address has a port, the separate port setting below isn't
    // used.
    QString classicUrl, pdsUrl, testUrl, fixedTestUrl, groupUrl, albumUrl, interactionUrl, keyServiceUrl, webPortalUrl;
    QString configCentreUrl, loginUrl, userServiceUrl, logoutUrl, singleSignOnUrl, skinServiceUrl, logServiceUrl,
        partnerUrl, searchUrl;
    QString searchTestUrl;  // address of the search at the test service, including its path
    // Addresses that are only used to test whether the service can be reached.
    QString downloadUrl, alternateDownloadUrl, uploadUrl, alternateUploadUrl;
    QString recycleBinPage, changePasswordPage, webHomePage;
    QString customerServiceUrl, shareUrl;  // web pages at these addresses open with the user logged in
    // More hosts to which pages may send requests with the user's login. They are separated by commas. ".example.com"
    // means every host below example.com.
    QString loginHosts;
    QString mailDomain;  // of the mail addresses that the service gives its users
    int classicPort = 0, pdsPort = 0, groupPort = 0, accountPort = 0, logoutPort = 0, userServiceTransport = 6;
    QString testPathPrefix, secondTestPathPrefix;

    // Secrets. If one is missing, the requests that need it fail. None is ever logged. The two keys of the presence
    // service must match presenceClientId, and partnerAppKey must match partnerAppSecret.
    QByteArray initialisationVector;  // 16 bytes, for AES encryption
    QString keyServiceClientCode, presenceClientKey, presenceClientTestKey;
    // Two secrets of 16 characters. They sign the requests to the configuration centre and to the skin service, and
    // encrypt the account's name for the skin service.
    QString clientKey, clientTestKey;
    QString webSignInKey, webSignInTestKey;
    QString logServiceKey, partnerAppKey, partnerAppSecret;
    // The safe box's password is encrypted with safeBoxKey (32 characters) and safeBoxVector (16 characters). The
    // service also gets safeBoxKey, encrypted with its public key (Base64).
    QString safeBoxKey, safeBoxVector, safeBoxPublicKey;
    // The password of the local databases. With another one, existing databases can't be opened. The two keys below it
    // encrypt texts for the service.
    QString databasePassword = QStringLiteral("Wexmoral_574");
    QString firstPasswordKey = QStringLiteral("Qm7TzRp2VwLd9NsE");
    QString secondPasswordKey = QStringLiteral("Hb4KyFc8XgPj3WtU");
    // Encrypts the product's name in the address of the customer service's page.
    QString customerServiceKey = QStringLiteral("KTRWB47293518462");
    QString presenceClientId = QStringLiteral("hafdy");

    // A PEM file with certificates that are trusted in addition to the system's, for a service that you run yourself.
    QString extraCaFile;
};

class CLOUD_API AccountNetConfig : public Singleton<AccountNetConfig> {
    friend class Singleton<AccountNetConfig>;

public:
    NetConfigValues values() const;
    void set(const NetConfigValues& next);
    // Sets the values that the JSON object has; its members have the same names as in NetConfigValues. If a member is
    // unknown or has a wrong type, this returns false, changes nothing, and `problem` gets the reason.
    bool load(const QJsonObject& json, QString* problem = nullptr);

protected:
    AccountNetConfig() = default;
    virtual ~AccountNetConfig() = default;

private:
    mutable QReadWriteLock m_lock;
    NetConfigValues m_current;
};
extern template class Singleton<AccountNetConfig>;
