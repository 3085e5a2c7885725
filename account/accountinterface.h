#pragma once
// Logging in. Blocks for the whole exchange: call it without a lock.
#include "account/accountdata.h"

class AccountInterface {
public:
    // True: the record holds a valid token and AccountManager knows the account. False: result has the code.
    // The password comes from the record, or from the stored login when the record has none.
    static bool loginAccount(const QString& loginName, AccountLogin::LoginResult& result,
                             AccountLogin::AccountData& record, const QString& caller, bool = false);
};

class AccountCommon {
public:
    static QString getVersion();
};
