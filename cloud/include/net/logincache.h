#pragma once
// The logins that one request layer knows, by login name, and the one place that deals with a refused token.
//
// Any thread may call it. No lock is held while the host is told. The account library, which calls nobody, is
// asked under the locks: what is decided holds for the login that is in place right then.
#include <QMap>
#include <QMutex>

#include "account/accountdata.h"

class LoginCache {
public:
    using Record = AccountLogin::AccountData;

    bool find(const QString& loginName, Record& record) const;
    // Keeps a fresh login, whoever made it, under its login name. False when it has ended meanwhile: another
    // thread was refused with it, or has a newer one.
    bool store(const Record& record);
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

    // Guards logins; taken before the lock of the refusals, both before the account library's.
    mutable QMutex mutex;
    QMap<QString, Record> logins;  // needLogin is 1 in those whose token was refused
};
