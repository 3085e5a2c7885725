#pragma once
// The accounts that have logged in on this machine, oldest first, kept in the settings. The id is the
// service's number of the user, by which the host's pages name an account.
#include <QString>
#include <QVector>

#include "base/api.h"

struct CLOUD_API MailAccount {
    int id = -1;  // -1: not found
    QString account;

    static QVector<MailAccount> all();
    static MailAccount find(const QString& account);
    static MailAccount find(int id);
    // Whose login a page gets that names this user. With a number that no account has it means whoever is here.
    static QString ofPage(int userId);
    // Whether this user has been here, and somebody else is now, or nobody. What comes late of his is shown to nobody.
    static bool hasLeft(int userId) { return hasLeft(find(userId).account); }
    static bool hasLeft(const QString& account);
    static void remember(int id, const QString& account);  // nothing new to remember without an id
};
