#include "links/cloudbackupzone.h"

#include "account/accountmanager.h"
#include "companionprocess.h"
#include "links/linkusers.h"

template class Singleton<CCloudBackupZone>;

CCloudBackupZone::CCloudBackupZone()
    : CompanionLink({"CCloudBackupZone", AccountKeys::Backup, "CLOUD_HOST_SHAER_MEMORY", "BACKUP_SHAER_MEMORY",
                     "BACKUP_CLOUD_TRANSFERINFO_SHARE_MEMORY", "Global\\__BACKUP_SERVER_READY_EVENT__"}),
      m_process(new CompanionProcess("cloudBackupDisk.exe")) {
    listenToPushes();
    open();
}

CCloudBackupZone::~CCloudBackupZone() {
    close();
    LinkUsers::await(this);
}

void CCloudBackupZone::meetPeer() {
    if (checkOnline() == 0) greetPeer();
}

void CCloudBackupZone::greetPeer() {
    setHasClientConnected(true);
    sendCurrentAccount();
}

void CCloudBackupZone::sendCurrentAccount() {
    const QString account = AccountManager::instance()->getCurrentAccount();
    if (account.isEmpty()) return;
    if (logonAccount(account) > 0) return;                           // the process doesn't answer any more
    updateAccount(AccountManager::instance()->getCurrentAccount());  // the current account may have changed
    logLine(level::info, "sendCurrentAccount") << " Quelby has push  account info. " << account.right(4);
}

void CCloudBackupZone::checkPeer(bool isOnline) {
    // If the process leaves more checks than this unanswered, the next check replaces it. There is a check every five
    // seconds, so this happens after half a minute.
    constexpr int MostSilentTicks = 5;
    if (isOnline) m_silentTicks = 0;
    if (isOnline || isSilenceOwn()) return;
    const ProcessEntry process = m_process->running();
    if (!process) {
        logLine(level::warning, "checkPeer") << " will recall backupDisk process";
        m_process->startUnlessRunning();
        return;
    }
    if (process.id != m_watchedProcess) m_silentTicks = 0;  // a new process, perhaps started by another host
    m_watchedProcess = process.id;
    if (m_silentTicks > MostSilentTicks) {
        logLine(level::critical, "checkPeer")
            << " backupDisk connect failed but still running over 30s ,will kill and restart";
        m_process->startInPlaceOf(process);
        m_watchedProcess = m_process->running().id;
        m_silentTicks = 0;
    }
    ++m_silentTicks;
}

// Sets the numbers of transfers to 0 after a logout, or if another account has logged in. If the same account logs in
// again, its numbers are still right.
void CCloudBackupZone::noteLogin(const QString& account, bool isLogon) {
    {
        const std::lock_guard lock(m_accountMutex);
        const QString before = std::exchange(m_account, account);
        if (isLogon && (before.isEmpty() || before == account)) return;
    }
    m_nTransListSyncingCnt = 0;
    m_nTransListWaitingCnt = 0;
}

int CCloudBackupZone::callCloudSyncDiskExe() { return m_process->restart() ? 0 : -1; }
int CCloudBackupZone::resumeCloudSyncDiskExe() { return m_process->startUnlessRunning() ? 0 : -1; }
int CCloudBackupZone::stopCloudSyncDiskExe() { return m_process->stop() ? 0 : -1; }
bool CCloudBackupZone::isRunning() const { return bool(m_process->running()); }
