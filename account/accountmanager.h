#pragma once
// The accounts that this process knows, and the facts about the one in use. Any thread may call it; every
// answer is a copy. Nothing here calls the host or the network while its lock is held.
#include <QMap>
#include <QReadWriteLock>

#include "account/accountdata.h"
#include "core/singleton.h"

class AccountManager : public Singleton<AccountManager> {
    friend class Singleton<AccountManager>;

public:
    QString getCurrentAccount() const;  // empty while nobody is logged in
    void setCurrentAccount(const QString& account);
    bool checkAccountNotChanged(const QString& account) const;

    bool getAccountInfo(const QString& account, AccountLogin::AccountData& record) const;  // untouched on false
    void storeAccount(const AccountLogin::AccountData& record);
    void deleteLoginAccount(const QString& account, bool = false);

    // Facts of the current account; defaults while there is none.
    int getCurrentUserID() const;
    void setCurrentUserID(int id);
    QString getUserDomainId() const;
    void setUserDomainId(const QString& id);
    QVector<RouterAddr> getCurrentUserRouterAddr() const;
    bool getModuleHostFromUserDomain(const QString& module, RouterAddr& route) const;
    void setRoutes(const QString& account, const QVector<RouterAddr>& routes);
    int getCurrentUserCutoverStatus() const;
    void setCurrentUserCutoverStatus(int status);
    int getCurrentUserBelongsPlatform() const;
    void setCurrentUserBelongsPlatform(int platform);
    void setUserAssetFlag(int flag);
    int getUserVipLevel() const;
    void setUserVipLevel(int level);
    int getUserUploadSizeLimit() const;  // MiB, 0 or less: no limit
    void setUserUploadSizeLimit(int mib);
    QString getMountHashAlgorithm() const;
    void getMountHashAlgorithm(const QString& account, QString& userId, QString& name) const;

    // Sizes as the service sends them; -1 while unknown.
    struct DiskSizes {
        qint64 total = -1;
        qint64 free = -1;
    };
    DiskSizes personalDisk() const;
    void setPersonalDiskTotalSize(qint64 size);
    void setPersonalDiskFreeSize(qint64 size);
    DiskSizes familyDisk() const;
    void setFamilyDiskTotalSize(qint64 size);
    void setFamilyDiskFreeSize(qint64 size);
    DiskSizes mountDisk() const;
    void setMountDiskTotalSize(qint64 size);
    void setMountDiskFreeSize(qint64 size);

    bool updateSafeBoxSession(const QString& account, const QString& sessionId, const QString& time, qint64 number);

protected:
    AccountManager() = default;
    virtual ~AccountManager() = default;

private:
    template <class Function>
    auto current(Function&& function) const;  // runs on the current record, under the lock

    mutable QReadWriteLock lock;  // guards everything below
    QString currentAccount;
    int currentUserId = -1;
    int vipLevel = 0;
    int uploadSizeLimitMib = 0;
    DiskSizes personal, family, mount;
    QMap<QString, AccountLogin::AccountData> accounts;
};
