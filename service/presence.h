#pragma once
// The accounts whose desktop client is online. The clients report this themselves. Thread-safe.
#include <QSet>
#include <QString>
#include <mutex>

namespace cloudservice {

class Presence {
public:
    void set(const QString& account, bool there) {
        std::lock_guard lock(m_mutex);
        if (there)
            m_accounts += account;
        else
            m_accounts -= account;
    }
    bool isThere(const QString& account) const {
        std::lock_guard lock(m_mutex);
        return m_accounts.contains(account);
    }

private:
    mutable std::mutex m_mutex;  // guards m_accounts
    QSet<QString> m_accounts;
};

}  // namespace cloudservice
