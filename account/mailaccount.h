#pragma once
// The accounts that have logged in on this machine, oldest first. They are kept in the settings. The host's pages name
// an account by its id, and the local databases keep transfers under it. The service gives most accounts an id. For
// the others, idOf() makes one.
#include <QString>
#include <QVector>

#include "base/api.h"

struct CLOUD_API MailAccount {
    int id = -1;  // -1: not found
    QString account;

    static QVector<MailAccount> all();
    static MailAccount find(const QString& account);
    static MailAccount find(int id);
    // Returns the account's id. If it has none, makes one that no other account has; call remember() to keep it. `told`
    // is the id that the service has told at the login, or -1. 0 counts as no id, because a service may tell it to
    // several accounts. Returns -1 only if the name is empty.
    static int idOf(const QString& account, int told = -1);
    // Returns the account for a request in which a page names this user. If no account has this id, returns the current
    // account.
    static QString ofPage(int userId);
    // Returns whether this user has logged in on this machine before, but isn't the current user now. Late answers and
    // notices for such a user must not be shown to the current one.
    static bool hasLeft(int userId) { return hasLeft(find(userId).account); }
    static bool hasLeft(const QString& account);
    // Does nothing if the id is -1, or if the account already has an id that idOf() has made.
    static void remember(int id, const QString& account);
};
