#pragma once
// Runs jobs after each login, in the background and in the order of the logins. Each companion has its own queue, so
// one that doesn't answer delays no other. A job does nothing if its account is no longer the current one.
#include <QString>
#include <functional>

#include "links/linkusers.h"

namespace accountjobs {

enum class For { Categories, SyncFolder, BackupDisk, ServiceChannel };
void post(For whom, const QString& account, std::function<void()> job);

template <class Link>
void logOn(For whom, const QString& account) {
    post(whom, account, [account] {
        const auto link = LinkUsers::hold<Link>();
        link->updateAccount(account);
        link->logonAccount(account);
    });
}

}  // namespace accountjobs
