#pragma once
// Who works beside the library hears of each login in the background, in the order of the logins. One that
// doesn't answer holds up nobody else.
#include <functional>

namespace accountjobs {

enum class For { Categories, SyncFolder, BackupDisk, ServiceChannel };
void post(For whom, std::function<void()> job);

}  // namespace accountjobs
