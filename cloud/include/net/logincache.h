#pragma once
// The logins that one request layer knows, by login name, and the one place that deals with a rejected token.
//
// Any thread may call it. Its lock guards its own members only: the host is told, and the account library
// called, after the lock is released.
#include <QMap>
#include <QMutex>

#include "account/accountdata.h"

class LoginCache {
public:
    using Record = AccountLogin::AccountData;

    bool find(const QString& loginName, Record& record) const;
    void store(const Record& record);  // a login that has just succeeded, under its login name
    // A login that the host or the other request layer made. One whose token was refused here stays out.
    void adopt(const Record& record);
    void remove(const QString& loginName);

    // The token that a new login has to replace; empty when none was refused.
    QString refusedToken(const QString& loginName) const;

    // A number that grows with every rejection that is dealt with. A request notes it before it takes its
    // token, so that a rejection which was already on its way then isn't taken for a new one.
    quint64 marks() const;

    enum class Decision {
        SameRejection,  // another thread's answer to the same token has been dealt with
        OutdatedToken,  // a newer login is in place; nothing was wrong with that one
        MarkedInvalid,  // the first rejection: event 194, and the stored login is deleted
        Expired,        // rejected again all the same: event 194 and the login-expired notice
    };
    // The service refused the token of this record, which a request took when marks() was marksAtSending.
    Decision reject(const Record& used, quint64 marksAtSending);

    // Tells the host that the login has expired, as a second rejection would.
    static void notifyExpired(const Record& used);

private:
    struct Rejection {
        QString token;
        quint64 number = 0;
    };
    Decision decide(const Record& used, quint64 marksAtSending);

    mutable QMutex mutex;
    QMap<QString, Record> logins;         // needLogin is 1 in those whose token was refused
    QMap<QString, Rejection> rejections;  // the latest; outlives the login
    quint64 markCount = 0;
};
