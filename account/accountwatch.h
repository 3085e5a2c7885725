#pragma once
// Notices when the account changes while some work for it is under way. hasLeft() is true while another account is the
// current one, or none. The caller then throws its result away instead of showing it. If the same user logs in again,
// hasLeft() is false again.
#include "account/accountmanager.h"

class AccountWatch {
public:
    // Without an argument, watches the current account. If `account` isn't the current one at the beginning, hasLeft()
    // always returns false.
    explicit AccountWatch(const QString& account = {})
        : m_account(account.isEmpty() ? AccountManager::instance()->getCurrentAccount() : account),
          m_wasCurrent(isCurrent()) {}
    bool hasLeft() const { return m_wasCurrent && !isCurrent(); }

private:
    bool isCurrent() const { return AccountManager::instance()->checkAccountNotChanged(m_account); }

    const QString m_account;
    const bool m_wasCurrent;
};
