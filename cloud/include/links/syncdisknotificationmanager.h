#pragma once
// Tells the host what to show when the user opens the sync folder in the file manager: a notice at once, and another
// one when the folder then begins to sync. Any thread may call these functions. They return after the host has been
// told.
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
    std::atomic<bool> m_isOpened{false};  // true if the user has opened the folder since it last began to sync
};
extern template class Singleton<SyncDiskNotificationManager>;
