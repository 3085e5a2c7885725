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

    enum class Decision {
        OutdatedToken,  // a newer login is in place; nothing was wrong with that one
        MarkedInvalid,  // the first refusal: the login has ended, event 194
        SameRefusal,    // it had ended before the client heard of it; no news
        Expired,        // the client asked again all the same: event 194 and the login-expired notice
    };
    // The service refused the token of this login. clientKnew: not for the first time, or it has no login at
    // all.
    Decision reject(const Record& used, bool clientKnew);

    // Tells the host that the login has expired, as a second refusal would.
    static void notifyExpired(const Record& used);

private:
    Decision decide(const Record& used, bool clientKnew);

    mutable QMutex mutex;          // guards logins; taken before the account library's
    QMap<QString, Record> logins;  // needLogin is 1 in those that were refused
};
