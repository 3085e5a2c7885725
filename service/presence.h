#pragma once
// The accounts whose desktop client is online. The clients report this themselves. Thread-safe.
#include <QSet>
#include <QString>
#include <mutex>

namespace cloudservice {

class Presence {
public:
    void set(const QString& account, bool there) {
        std::lock_guard lock(mutex);
        if (there)
            accounts += account;
        else
            accounts -= account;
    }
    bool isThere(const QString& account) const {
        std::lock_guard lock(mutex);
        return accounts.contains(account);
    }

private:
    mutable std::mutex mutex;  // guards accounts
    QSet<QString> accounts;
};

}  // namespace cloudservice
