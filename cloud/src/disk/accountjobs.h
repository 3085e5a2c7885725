#pragma once
// Runs jobs after each login, in the background and in the order of the logins. Most of them tell a companion. Each has
// a queue of its own, so a companion that doesn't answer delays no other. If a login has ended before a job begins, the
// job is dropped.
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
