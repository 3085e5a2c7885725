#pragma once
// Who works beside the library hears of each login in the background, in the order of the logins. One that
// doesn't answer holds up nobody else. Of a login that has ended before its turn nobody hears any more.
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
