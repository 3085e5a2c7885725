#pragma once
// Runs jobs after each login, in the background and in the order of the logins. Most jobs tell a companion. Each
// companion has its own queue, so a silent one delays no other. If the login has ended before a job begins, the job is
// dropped.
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
