#pragma once
// The logins of one request layer (classic or PDS), by login name. reject() is the only place that handles a refused
// token.
//
// AccountManager decides which login of an account is valid, and which thread was the first to report a refusal. The
// cache calls AccountManager while `mutex` is locked. This is safe because AccountManager doesn't call back. All
// members may be called from any thread. No lock is held while the host is told.
#include <QMap>
#include <QMutex>

#include "account/accountdata.h"

class LoginCache {
public:
    using Record = AccountLogin::AccountData;

    bool find(const QString& loginName, Record& record) const;
    // Keeps a login under its login name. Does nothing if the cache has the same or a newer one, so a refused login
    // stays marked as refused.
    void store(const Record& record);
    void remove(const QString& loginName);

    // Ends this login, because the service has refused its token. The first thread that reports the refusal also tells
    // the host, unless the user is logging out. Returns false if the account already has a newer login, which stays
    // valid.
    bool reject(const Record& used);

    // Tells the host that the user has to log in again.
    static void notifyExpired(const Record& used);

private:
    mutable QMutex mutex;          // guards logins; locked before AccountManager's lock
    QMap<QString, Record> logins;  // refused logins have needLogin = 1
};
