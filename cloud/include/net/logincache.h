#pragma once
// The logins that one request layer knows, by login name, and the one place that deals with a rejected token.
//
// Any thread may call it. Its lock guards the map only: the host is told, and the account library called, after
// the lock is released.
#include <QMap>
#include <QMutex>

#include "account/accountdata.h"

class LoginCache {
public:
    using Record = AccountLogin::AccountData;

    bool find(const QString& loginName, Record& record) const;
    void store(const Record& record);  // under its login name
    void remove(const QString& loginName);

    // A number that grows with every login marked invalid. A request notes it before it is sent, so that a
    // rejection which was already on its way when the login was marked isn't taken for a new one.
    quint64 marks() const;

    enum class Decision {
        SameRejection,  // another thread's answer to the same login has been dealt with
        OutdatedToken,  // a newer login is in place; nothing was wrong with that one
        MarkedInvalid,  // the first rejection: event 194, and the stored login is deleted
        Expired,        // rejected again although marked: event 194 and the login-expired notice
    };
    // The service refused the token of this record, which a request sent when marks() was marksAtSending.
    Decision reject(const Record& used, quint64 marksAtSending);

    // Tells the host that the login has expired, as a second rejection would.
    static void notifyExpired(const Record& used);

private:
    struct Entry {
        Record record;
        quint64 markNumber = 0;  // which marking made it invalid
    };
    Decision decide(const Record& used, quint64 marksAtSending);

    mutable QMutex mutex;
    QMap<QString, Entry> entries;
    quint64 markCount = 0;
};
