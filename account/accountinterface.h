#pragma once
// Logs accounts in. A login blocks until the service has answered, so call it without holding a lock. Any thread may
// call it.
//
// After the service has refused a token, the library repeats the login. It then calls loginAccount() without a password
// and without signsIn. This uses the password of the account's last login, as long as the process remembers it. Threads
// that repeat the login of the same account share one request, because a new token may make the one before it invalid.
#include <functional>

#include "account/accountdata.h"
#include "base/api.h"

enum class LoginKind;

class CLOUD_API AccountInterface {
public:
    // Returns true if the account is logged in. `record` then has a valid token, and AccountManager knows the account.
    // If the login fails, `result` has the code and a text for the log, and `record` is unchanged.
    //
    // The account becomes the current one if signsIn is set, or if `record` has a password and nobody is logged in.
    // `isUseless` is called about once a second during the login. If it returns true, the login is given up.
    using Test = std::function<bool()>;
    static bool loginAccount(const QString& loginName, AccountLogin::LoginResult& result,
                             AccountLogin::AccountData& record, const QString& caller, bool signsIn = false,
                             const Test& isUseless = {});
    // Asks the service for the account's routes. Each login does this, too, but the answer may get lost, and without
    // routes all uploads by the PDS API fail.
    static void learnRoutes(AccountLogin::AccountData& record);

private:
    struct Outcome;
    class SharedLogins;
    static Outcome logIn(const QString& loginName, const QString& password, LoginKind kind, const Test& isUseless);
    static Outcome logInAgain(const QString& loginName, const QString& refusedToken, const Test& isUseless);
};

class CLOUD_API AccountCommon {
public:
    static QString getVersion();
};
