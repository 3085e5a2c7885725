#pragma once
// The accounts and their logins. Thread-safe; answers are copies.
#include <QDateTime>
#include <QHash>
#include <QMap>
#include <QString>
#include <QStringList>
#include <functional>
#include <mutex>
#include <optional>

#include "service/secrets.h"

// What the service knows of an account beside its name and password, as the login answer and the user status
// tell it. Sizes in MiB.
struct AccountDetails {
    QString userDomainId;  // made up when empty
    QString accountType = "1";
    int cutoverStatus = 1;
    int belongsPlatform = 0;
    int userAssetFlag = 0;
    int vipLevel = 0;
    int uploadSizeLimitMib = 0;
    QString hashAlgorithm = "SHA256";  // of the personal disk, told with the routes
    QString mountHashAlgorithm = "SHA1";
    QString provinceCode, areaCode;
    qint64 diskSizeMib = 1024 * 1024;
    QMap<QString, int> features;  // what the configuration centre says of them; "smartMouse"
    enum Mount { MountNotCreated, MountOn, MountSwitchedOff };
    int mountState = MountNotCreated;
    bool locked = false;
    bool isInFamilyAlbum = false;

    static constexpr char SafeBoxPassword[] = "open sesame";
    QString safeBoxPassword = SafeBoxPassword;
    int safeBoxSeconds = 1800;  // a session ends when it hasn't been used for so long
};

namespace cloudservice {

struct Account {
    QString name;
    QString password;
    int userId = 0;
    AccountDetails details;
};

class Accounts {
public:
    static constexpr int TokenSeconds = 86400;

    explicit Accounts(Secrets& secrets) : secrets(secrets) {}

    void add(const QString& name, const QString& password, const AccountDetails& details);
    void change(const QString& name, const std::function<void(AccountDetails&)>& change);
    std::optional<Account> find(const QString& name) const;
    // By what a user types: blanks and a country code don't count.
    std::optional<Account> findTyped(QString typed) const;
    QStringList names() const;

    QString newToken(const QString& name);
    // Empty name: every account's.
    void endTokens(const QString& name);
    bool endToken(const QString& name, const QString& token);

    QString openSafeBox(const QString& name);
    // Every question counts as a use.
    bool isSafeBoxOpen(const QString& name, const QString& session);
    void closeSafeBoxes();

    // The account that an authorisation header speaks for; nothing when it's missing, malformed or no longer
    // valid.
    std::optional<Account> authorised(const QByteArray& header) const;

private:
    struct Login {
        QString account;
        QDateTime end;
    };
    QDateTime endOfSession(const QString& account) const;

    Secrets& secrets;
    mutable std::mutex mutex;  // guards all below
    QHash<QString, Account> accounts;
    QHash<QString, Login> logins;     // by token
    QHash<QString, Login> safeBoxes;  // by session
};

}  // namespace cloudservice
