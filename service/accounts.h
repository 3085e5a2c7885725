#pragma once
// The accounts and their logins. Thread-safe; functions return copies.
#include <QDateTime>
#include <QHash>
#include <QJsonValue>
#include <QMap>
#include <QString>
#include <QStringList>
#include <functional>
#include <mutex>
#include <optional>

#include "service/secrets.h"

// What the service knows of an account besides its name and password.
struct AccountDetails {
    QString userDomainId;  // if empty, Accounts::add() chooses one
    // What logins tell as "userId" instead of the account's number. An undefined value: logins don't tell it.
    std::optional<QJsonValue> toldUserId;
    QString accountType = "1";
    int cutoverStatus = 1;
    int belongsPlatform = 0;
    int userAssetFlag = 0;
    int vipLevel = 0;
    int uploadSizeLimitMib = 0;        // 0: no limit
    QString hashAlgorithm = "SHA256";  // of the personal disk and the safe box; clients get it with the routes
    QString mountHashAlgorithm = "SHA1";
    QString provinceCode, areaCode;
    qint64 diskSizeMib = 1024 * 1024;
    QMap<QString, int> features;  // status of each feature, such as "smartMouse", at the configuration centre
    enum Mount { MountNotCreated, MountOn, MountSwitchedOff };
    int mountState = MountNotCreated;
    bool locked = false;
    bool isInFamilyAlbum = false;

    static constexpr char SafeBoxPassword[] = "open sesame";
    QString safeBoxPassword = SafeBoxPassword;
    int safeBoxSeconds = 1800;  // a session of the safe box ends after this time without use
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

    explicit Accounts(Secrets& secrets) : m_secrets(secrets) {}

    void add(const QString& name, const QString& password, const AccountDetails& details);
    void change(const QString& name, const std::function<void(AccountDetails&)>& change);
    std::optional<Account> find(const QString& name) const;
    // Finds an account by the name that a user has typed. Ignores blanks and a leading "+86".
    std::optional<Account> findTyped(QString typed) const;
    QStringList names() const;

    QString newToken(const QString& name);
    // Ends all logins of this account. With an empty name it ends those of all accounts.
    void endTokens(const QString& name);
    bool endToken(const QString& name, const QString& token);

    QString openSafeBox(const QString& name);
    // Returns whether this session of the account is still open. If it is, the call counts as a use of the safe box,
    // and the session lasts longer.
    bool isSafeBoxOpen(const QString& name, const QString& session);
    void closeSafeBoxes();

    // Returns the account that is logged in by this Authorization header. Returns nothing if the header is missing or
    // malformed, or if the login is unknown or has ended.
    std::optional<Account> authorised(const QByteArray& header) const;

private:
    struct Login {
        QString account;
        QDateTime end;
    };
    QDateTime endOfSession(const QString& account) const;

    Secrets& m_secrets;
    mutable std::mutex m_mutex;  // guards all below
    QHash<QString, Account> m_accounts;
    QHash<QString, Login> m_logins;     // by token
    QHash<QString, Login> m_safeBoxes;  // by session
};

}  // namespace cloudservice
