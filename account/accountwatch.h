#pragma once
// For whoever works on something for the account that is the current one: whether somebody else has taken its place
// since, or nobody. What comes then is neither shown nor handed on. The same person may have come back.
#include "account/accountmanager.h"

class AccountWatch {
public:
    // Of an account that isn't the current one nothing is known, and it doesn't leave.
    explicit AccountWatch(const QString& account = {})
        : m_account(account.isEmpty() ? AccountManager::instance()->getCurrentAccount() : account),
          m_wasCurrent(isCurrent()) {}
    bool hasLeft() const { return m_wasCurrent && !isCurrent(); }

private:
    bool isCurrent() const { return AccountManager::instance()->checkAccountNotChanged(m_account); }

    const QString m_account;
    const bool m_wasCurrent;
};
