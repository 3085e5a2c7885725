#pragma once
// The logins that clients share, by login name: one object for the classic clients, another for the PDS clients. Any
// thread may call the members. If the service refuses a token, reject() ends the login.
//
// AccountManager decides which login of an account is valid. LoginCache calls it while m_mutex is locked. This can't
// cause a deadlock, because AccountManager never calls LoginCache. No lock is held while the host is told.
#include <QMap>
#include <QMutex>

#include "account/accountdata.h"

class LoginCache {
public:
    using Record = AccountLogin::AccountData;

    bool find(const QString& loginName, Record& record) const;
    // Stores a login under its login name if it is newer than the stored one. Storing the same login again would remove
    // the mark that reject() has set.
    void store(const Record& record);
    void remove(const QString& loginName);

    // Ends the login `used`, because the service has refused its token. If it is the current user's, the first call also
    // tells the host that the token is invalid, unless the user is logging out. Returns false if the account already has
    // a newer login, which stays valid.
    bool reject(const Record& used);

    // Tells the host that the user has to log in again.
    static void notifyExpired(const Record& used);

private:
    mutable QMutex m_mutex;
    QMap<QString, Record> m_logins;  // refused logins have needLogin = 1
};
