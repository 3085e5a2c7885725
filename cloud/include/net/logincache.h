#pragma once
// The logins that one request layer knows, by login name, and the one place that deals with a refused token.
//
// Any thread may call it. No lock is held while the host is told or the account library called.
#include <QMap>
#include <QMutex>

#include "account/accountdata.h"

class LoginCache {
public:
    using Record = AccountLogin::AccountData;

    bool find(const QString& loginName, Record& record) const;
    void store(const Record& record);  // a login that has just succeeded, under its login name
    // A login that the host or the other layer made. One whose token was refused stays out.
    void adopt(const Record& record);
    void remove(const QString& loginName);

    // A number that grows with every refusal that is dealt with, in either layer. A client notes it before it
    // takes its token: a refusal that others have met since is no news when this client meets it too.
    static quint64 refusals();

    enum class Decision {
        SameRefusal,    // another thread's answer to the same token has been dealt with
        OutdatedToken,  // a newer login is in place; nothing was wrong with that one
        MarkedInvalid,  // the first refusal: the stored login has ended, event 194
        Expired,        // refused again all the same: event 194 and the login-expired notice
    };
    // The service refused the token of this record, which a client took when refusals() was knownRefusals.
    Decision reject(const Record& used, quint64 knownRefusals);

    // Tells the host that the login has expired, as a second refusal would.
    static void notifyExpired(const Record& used);

private:
    Decision decide(const Record& used, quint64 knownRefusals);

    mutable QMutex mutex;          // guards logins; taken before the lock of the refusals
    QMap<QString, Record> logins;  // needLogin is 1 in those whose token was refused
};
