#pragma once
// What the host shows when somebody opens the sync folder in the file manager: a notice at once, and one more
// when the folder then begins to sync. Any thread may call these; the host is told before they return.
#include <atomic>

#include "base/api.h"
#include "core/singleton.h"

class CLOUD_API SyncDiskNotificationManager : public Singleton<SyncDiskNotificationManager> {
    friend class Singleton<SyncDiskNotificationManager>;

public:
    void openByExplorer();
    void syncingByExplorer();

protected:
    SyncDiskNotificationManager() = default;
    virtual ~SyncDiskNotificationManager() = default;

private:
    std::atomic<bool> m_isOpened{false};  // since the folder last began to sync
};
