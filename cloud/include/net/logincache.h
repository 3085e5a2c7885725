#pragma once
// The logins that one request layer knows, by login name, and the one place that deals with a refused token.
//
// Which login is in place, and who was the first to be refused with it, is AccountManager's to say. It calls
// nobody and is asked under the lock. Any thread may call; no lock is held while the host is told.
#include <QMap>
#include <QMutex>

#include "account/accountdata.h"

class LoginCache {
public:
    using Record = AccountLogin::AccountData;

    bool find(const QString& loginName, Record& record) const;
    // Keeps a fresh login under its login name, unless that one has been refused meanwhile, or followed by
    // another.
    void store(const Record& record);
    void remove(const QString& loginName);

    // The service refused the token of this login. The first who hears of it tells the host. False: a newer one is in
    // place, and nothing was wrong with that.
    bool reject(const Record& used);

    // Tells the host that a person has to log in again.
    static void notifyExpired(const Record& used);

private:
    mutable QMutex mutex;          // guards logins; taken before the account library's
    QMap<QString, Record> logins;  // needLogin is 1 in those that were refused
};
