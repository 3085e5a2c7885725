#pragma once
// The accounts that this process knows, and facts about the current one. Any thread may call the members, and gets
// copies. The lock is never held while the host or the network is called.
//
// When the service refuses a token, the login ends, but the account stays known: the next login uses its routes, sizes
// and remembered password. Passwords are kept only in memory.
#include <QMap>
#include <QReadWriteLock>

#include "account/accountdata.h"
#include "base/api.h"
#include "core/singleton.h"

enum class LoginKind {
    SignIn,        // the user logs in: the account becomes the current one
    WithPassword,  // loginAccount() with a password, without signsIn: becomes the current account if there is none
    Repeated,      // by the library, with the remembered password; has no effect if the user has logged out meanwhile
};

class CLOUD_API AccountManager : public Singleton<AccountManager> {
    using Record = AccountLogin::AccountData;
    friend class Singleton<AccountManager>;
    friend class AccountInterface;

public:
    QString getCurrentAccount() const;  // empty while nobody is logged in
    void setCurrentAccount(const QString& account);
    bool checkAccountNotChanged(const QString& account) const;

    // Reads the login of an account, which is given by its name or by what the user typed to log in. Returns false and
    // leaves `record` as it is if the account has no login.
    bool getAccountInfo(const QString& account, AccountLogin::AccountData& record) const;
    // Stores a new login. Routes, domain id and safe-box session stay as they were if the record has none.
    void storeAccount(const AccountLogin::AccountData& record);
    // Ends the login. With `forget`, this is a logout: the account's password and other facts are deleted, too, and it
    // isn't the current account any more.
    void deleteLoginAccount(const QString& account, bool forget = false);
    // Ends a login whose token the service has refused; a newer login isn't touched. Returns true only to the first
    // caller, who then sends EventTokenInvalid to the host. During a logout, it always returns false.
    bool endLogin(const QString& account, quint64 loginId);
    // Call this after endLogin() if only the user can log the account in again. Returns true only to the first caller,
    // who then sends EventLoginExpired. While another user is the current one, it returns false.
    bool takeExpiry(const QString& account);
    // Call beginLogout() before the request that logs the user out at the service, and endLogout() after it.
    // beginLogout() forgets the password, so the library can't log in again by itself. If the login expires before
    // endLogout(), the host isn't told, unless the logout fails. The account stays the current one until
    // deleteLoginAccount() forgets it.
    void beginLogout(const QString& account);
    // `isDone`: the service has logged the user out. Does nothing if the account has logged in again since `loginId`.
    void endLogout(const QString& account, quint64 loginId, bool isDone);

    // Facts of the current account; defaults while there is none.
    int getCurrentUserID() const { return current(&Known::userId); }  // -1: unknown
    void setCurrentUserID(int id);
    // Returns the user's id, or -1 if it is unknown. For a name that has never logged in here, returns the current
    // user's id, because the host may have a name of its own for the current account.
    int userIdOf(const QString& account) const;
    QString getUserDomainId() const { return current(&Record::userDomainId); }
    void setUserDomainId(const QString& id) { setCurrent(&Record::userDomainId, id); }
    QVector<RouterAddr> getCurrentUserRouterAddr() const { return current(&Record::routes); }
    bool getModuleHostFromUserDomain(const QString& module, RouterAddr& route) const;
    void setRoutes(const QString& account, const QVector<RouterAddr>& routes);
    QVector<RouterAddr> getRoutes(const QString& account) const;  // also after its login has ended
    int getCurrentUserCutoverStatus() const { return current(&Record::cutoverStatus); }
    void setCurrentUserCutoverStatus(int status) { setCurrent(&Record::cutoverStatus, status); }
    int getCurrentUserBelongsPlatform() const { return current(&Record::belongsPlatform); }
    void setCurrentUserBelongsPlatform(int platform) { setCurrent(&Record::belongsPlatform, platform); }
    void setUserAssetFlag(int flag) { setCurrent(&Record::userAssetFlag, flag); }
    int getUserVipLevel() const { return current(&Known::vipLevel); }
    void setUserVipLevel(int level) { setCurrent(&Known::vipLevel, level); }
    int getUserUploadSizeLimit() const { return current(&Known::uploadSizeLimitMib); }  // MiB, 0 or less: no limit
    QString getMountHashAlgorithm() const { return current(&Record::mountHashAlgorithm); }
    // Sets `userId` to the account's domain id, and `name` to its hash algorithm for the mounted drive. If the account
    // has no algorithm of its own, `name` stays as it is.
    void getMountHashAlgorithm(const QString& account, QString& userId, QString& name) const;

    // In MiB, but for the mounted drive in bytes; -1 while unknown.
    struct DiskSizes {
        qint64 total = -1;
        qint64 free = -1;
    };
    DiskSizes personalDisk() const { return current(&Known::personal); }
    void setPersonalDiskTotalSize(qint64 size) { setCurrent(&Known::personal, &DiskSizes::total, size); }
    void setPersonalDiskFreeSize(qint64 size) { setCurrent(&Known::personal, &DiskSizes::free, size); }
    DiskSizes familyDisk() const { return current(&Known::family); }
    void setFamilyDiskTotalSize(qint64 size) { setCurrent(&Known::family, &DiskSizes::total, size); }
    void setFamilyDiskFreeSize(qint64 size) { setCurrent(&Known::family, &DiskSizes::free, size); }
    DiskSizes mountDisk() const { return current(&Known::mount); }
    void setMountDiskTotalSize(qint64 size) { setCurrent(&Known::mount, &DiskSizes::total, size); }
    void setMountDiskFreeSize(qint64 size) { setCurrent(&Known::mount, &DiskSizes::free, size); }

    // Stores the session of the open safe box; an empty id closes the safe box. If the library logs the account in
    // again, the session stays; a logout ends it. Returns false and stores no session if the account has no login and
    // the library can't log it in again.
    bool updateSafeBoxSession(const QString& account, const QString& sessionId, const QString& time, qint64 number);
    // Returns the session of the safe box. If none is known, as after a restart, returns `kept`, the session that a
    // transfer has stored. But `kept` isn't used any more once the account has logged out in this process.
    QString safeBoxSession(const QString& account, const QString& kept = {}) const;

protected:
    AccountManager() = default;
    virtual ~AccountManager() = default;

private:
    struct Known {
        AccountLogin::AccountData record;
        QString password;
        int userId = -1;
        int vipLevel = 0;
        int uploadSizeLimitMib = 0;
        DiskSizes personal, family, mount;
        bool isExpiryUntold = false;  // the login was refused, and the host doesn't know it yet
        bool isLoggingOut = false;    // a logout has begun, so the host isn't told that the login has expired
    };
    // Returns a number for a login that begins now. Logouts get numbers from the same count. So the user's last login
    // or logout wins, even if the service answers an earlier login later.
    quint64 beginAction();
    // Stores a login, and fills in what it lacks from the account's previous login. `action` is its number from
    // beginAction(). Returns false and stores nothing if the login is outdated, for example because the account has
    // logged out since.
    bool storeLogin(Known& login, LoginKind kind, quint64 action);
    bool isOutdated(const AccountLogin::AccountData& login, LoginKind kind, quint64 action) const;
    QString passwordOf(const QString& account) const;
    void forgetPassword(const QString& account, const QString& refused);

    // These functions read and write one member of the current account's entry in m_accounts.
    const Known& currentEntry() const;  // the caller holds m_lock while it uses the result
    template <class Fact>
    Fact current(Fact Known::*fact) const {
        QReadLocker locker(&m_lock);
        return currentEntry().*fact;
    }
    template <class Fact>
    Fact current(Fact Record::*fact) const {
        QReadLocker locker(&m_lock);
        return currentEntry().record.*fact;
    }
    void setCurrent(int Known::*fact, int value) {
        QWriteLocker locker(&m_lock);
        m_accounts[m_currentAccount].*fact = value;
    }
    template <class Fact>
    void setCurrent(Fact Record::*fact, const Fact& value) {
        QWriteLocker locker(&m_lock);
        m_accounts[m_currentAccount].record.*fact = value;
    }
    void setCurrent(DiskSizes Known::*disk, qint64 DiskSizes::*size, qint64 value) {
        QWriteLocker locker(&m_lock);
        m_accounts[m_currentAccount].*disk.*size = value;
    }
    // Returns the account's key in m_accounts. `account` may also be what the user typed to log in. Returns unknown
    // names unchanged.
    QString nameOf(const QString& account) const;
    static quint64 newLoginId();
    static void endLogin(AccountLogin::AccountData& record);
    static void keepWhatIsMissing(const AccountLogin::AccountData& before, AccountLogin::AccountData& record);

    mutable QReadWriteLock m_lock;  // guards everything below
    QString m_currentAccount;
    QMap<QString, Known> m_accounts;  // by name; the empty name has what is set while nobody is logged in
    quint64 m_latestAction = 0;
    quint64 m_signIn = 0;  // number of the login or setCurrentAccount() that chose the current account
    // By account: the number of its last logout, counted by m_latestAction. The empty name stands for a logout while
    // nobody was logged in. This cancels all logins that had begun before it.
    QMap<QString, quint64> m_logouts;
};
extern template class Singleton<AccountManager>;
