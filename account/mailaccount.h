#pragma once
// The accounts that have logged in on this machine, oldest first. They are kept in the settings. The host's pages name
// an account by its id, which the service has given it.
#include <QString>
#include <QVector>

#include "base/api.h"

struct CLOUD_API MailAccount {
    int id = -1;  // -1: not found
    QString account;

    static QVector<MailAccount> all();
    static MailAccount find(const QString& account);
    static MailAccount find(int id);
    // Returns the account for a request in which a page names this user. If no account has this id, returns the current
    // account.
    static QString ofPage(int userId);
    // Returns whether this user has logged in on this machine before, but isn't the current user now. Late answers and
    // notices for such a user must not be shown to the current one.
    static bool hasLeft(int userId) { return hasLeft(find(userId).account); }
    static bool hasLeft(const QString& account);
    static void remember(int id, const QString& account);  // does nothing if the id is -1
};
