#include "links/syncdisknotificationmanager.h"

#include "base/host/hooks.h"
#include "base/log.h"
#include "base/records/notify.h"

template class Singleton<SyncDiskNotificationManager>;

static void tellHost(int action) {
    NotifyRecord notice;
    notice.kind = NotifyRecord::SyncFolder;
    notice.action = action;
    ExecNotify(NotifyGeneral, EventCompanionNotice, &notice);
}

void SyncDiskNotificationManager::openByExplorer() {
    constexpr int Opened = 4;
    CLOUD_LOG_PLAIN(level::info) << "SyncDiskNotificationManager::openByExplorer";
    m_isOpened = true;
    tellHost(Opened);
}

void SyncDiskNotificationManager::syncingByExplorer() {
    constexpr int BeginsToSync = 5;
    CLOUD_LOG_PLAIN(level::info) << "SyncDiskNotificationManager::syncingByExplorer";
    if (m_isOpened.exchange(false)) tellHost(BeginsToSync);
}
