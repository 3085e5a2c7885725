#pragma once
// Logging in. Blocks for the whole exchange: call it without a lock. Any thread may.
//
// A login that brings no password and signs nobody in is one that the library repeats for itself, after the
// service refused a token: it uses the password that the account last logged in with, as long as the process
// remembers it. Threads that ask for the same account at once share one exchange, since a new token may end
// the one before.
#include <functional>

#include "account/accountdata.h"
#include "base/api.h"

enum class LoginKind;

class CLOUD_API AccountInterface {
public:
    // True: the record holds a valid token and AccountManager knows the account. False: the result has the
    // code and a text for the log, and the record is untouched. With signsIn the account becomes the current
    // one; without it, only when a password came and nobody is logged in. isUseless is asked about once a second: true ends
    // the wait for the service.
    using Test = std::function<bool()>;
    static bool loginAccount(const QString& loginName, AccountLogin::LoginResult& result,
                             AccountLogin::AccountData& record, const QString& caller, bool signsIn = false,
                             const Test& isUseless = {});
    // Each login asks for the account's routes. That answer may get lost, and without routes nothing can be uploaded.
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
