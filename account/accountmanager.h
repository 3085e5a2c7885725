#pragma once
// The accounts that this process knows, and the facts about the one in use. Any thread may call it; every
// answer is a copy. Nothing here calls the host or the network while its lock is held.
//
// A login can end (its token was refused) while the account stays known: its routes, sizes and remembered
// password then serve the next login. Passwords stay in memory; only AccountInterface reads them.
#include <QMap>
#include <QReadWriteLock>

#include "account/accountdata.h"
#include "base/api.h"
#include "core/singleton.h"

enum class LoginKind {
    SignIn,        // a person logs in: the account becomes the current one
    WithPassword,  // becomes the current one only when nobody is logged in
    Repeated,      // with the remembered password; stored only while the account is still known
};

class CLOUD_API AccountManager : public Singleton<AccountManager> {
    using Record = AccountLogin::AccountData;
    friend class Singleton<AccountManager>;
    friend class AccountInterface;

public:
    QString getCurrentAccount() const;  // empty while nobody is logged in
    void setCurrentAccount(const QString& account);
    bool checkAccountNotChanged(const QString& account) const;

    // The login of an account, under its name or under what the user typed to log in. False, and the record
    // untouched, when it has none.
    bool getAccountInfo(const QString& account, AccountLogin::AccountData& record) const;
    // Counts as a new login. Routes, domain id and safe-box session that the record lacks are kept from the
    // one before it.
    void storeAccount(const AccountLogin::AccountData& record);
    // Ends the login. With forget the account logs out: its password and facts go too.
    void deleteLoginAccount(const QString& account, bool forget = false);
    // Ends this login, which the service has refused; a newer one stays. True for the one caller that ended it.
    bool endLogin(const QString& account, quint64 loginId);
    // Whether a login that was refused still lacks a successor. True for one caller, who tells the host.
    bool takeExpiry(const QString& account);
    // Around the request that logs a person out at the service. Nobody logs in again for him from then on, and he isn't told
    // that a login which he has ended is over. The account stays known, and the current one, until it is deleted.
    void beginLogout(const QString& account);
    void endLogout(const QString& account, quint64 loginId, bool isDone);  // a login that came meanwhile stays

    // Facts of the current account; defaults while there is none.
    int getCurrentUserID() const { return current(&Known::userId); }  // -1: nobody
    void setCurrentUserID(int id);
    int userIdOf(const QString& account) const;  // a host may have a name of its own for the current one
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
    // The user id that the service's hash query wants; the name changes when the account has one of its own.
    void getMountHashAlgorithm(const QString& account, QString& userId, QString& name) const;

    // Sizes as the service sends them; -1 while unknown.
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

    // The safe box's session belongs to the login: a logout ends it, a renewal keeps it. An empty one closes the safe box.
    // False for an account without a login, unless that can be renewed.
    bool updateSafeBoxSession(const QString& account, const QString& sessionId, const QString& time, qint64 number);
    // Also while the login is being renewed. After a restart what a transfer has kept of it serves, until the account logs out.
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
        bool isExpiryUntold = false;  // its login was refused, and the host doesn't know it yet
        bool isLoggingOut = false;    // and needn't
    };
    // What people do is numbered when they begin it: the last action wins, however late the answer to an earlier one comes.
    quint64 beginAction();
    // Keeps what the new record lacks and gives it back filled. False: not stored, since that account has been logged out
    // since the action, or somebody else has signed in.
    bool storeLogin(Known& login, LoginKind kind, quint64 action);
    bool isOutdated(const AccountLogin::AccountData& login, LoginKind kind, quint64 action) const;
    QString passwordOf(const QString& account) const;
    void forgetPassword(const QString& account, const QString& refused);

    // Facts of the current account, by the members that hold them.
    const Known& currentEntry() const;  // called with the lock, as for all that belongs to it
    template <class Fact>
    Fact current(Fact Known::*fact) const {
        QReadLocker locker(&lock);
        return currentEntry().*fact;
    }
    template <class Fact>
    Fact current(Fact Record::*fact) const {
        QReadLocker locker(&lock);
        return currentEntry().record.*fact;
    }
    void setCurrent(int Known::*fact, int value) {
        QWriteLocker locker(&lock);
        accounts[currentAccount].*fact = value;
    }
    template <class Fact>
    void setCurrent(Fact Record::*fact, const Fact& value) {
        QWriteLocker locker(&lock);
        accounts[currentAccount].record.*fact = value;
    }
    void setCurrent(DiskSizes Known::*disk, qint64 DiskSizes::*size, qint64 value) {
        QWriteLocker locker(&lock);
        accounts[currentAccount].*disk.*size = value;
    }
    QString nameOf(const QString& account) const;  // its key in the map; the text itself when unknown
    static quint64 newLoginId();
    static void endLogin(AccountLogin::AccountData& record);
    static void keepWhatIsMissing(const AccountLogin::AccountData& before, AccountLogin::AccountData& record);

    mutable QReadWriteLock lock;  // guards everything below
    QString currentAccount;
    QMap<QString, Known> accounts;  // by name; the empty name holds what is set while nobody is logged in
    quint64 latestAction = 0;
    quint64 signIn = 0;              // the action that made the current account the current one
    QMap<QString, quint64> logouts;  // the last of each account; the empty name stands for whoever was about to log in
};
