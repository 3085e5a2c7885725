// Calls to the companions. Most codes come from their links (links/linkreply.h): 0 after a success, -1 if the companion
// refuses, else the reason why no answer has come.
#include "base/http/transportresult.h"
#include "base/log.h"
#include "disk/classicmanager.h"
#include "links/cloudbackupzone.h"
#include "links/cloudsynczone.h"

namespace {

CCloudSyncZone& sync() { return *CCloudSyncZone::instance(); }
CCloudBackupZone& backup() { return *CCloudBackupZone::instance(); }

}  // namespace

// The sync folder's program ends with the host. Without a connection, asking it to end would only delay the host's end.
ClassicManager::~ClassicManager() {
    if (CCloudSyncZone::isInstanceExist() && isSyncDiskConnected()) closeCloudSyncDiskExe();
}

qint64 ClassicManager::GetTransferInfoNSD(const H5TransferInfoNSDReq& request, H5TransferInfoNSDRes& result) {
    return sync().getTransferInfo(request, result);
}
qint64 ClassicManager::h5GetMacroStatusNSD(const H5NSDBase& request, H5MacroStatusVar& result) {
    return sync().getMacroStatus(request, result);
}
qint64 ClassicManager::h5OpenGuideNSD(const H5OpenGuideNSDReq& request, H5OpenGuidNSDVar& result) {
    return sync().openGuide(request, result);
}
qint64 ClassicManager::h5OnOffNSD(const H5OnOffNSDReq& request, H5NSDBase& result) {
    return sync().switchOnOff(request, result);
}
qint64 ClassicManager::OperateTranslateNSD(const H5TransferOperateNSDReq& request) {
    return sync().OperateTranslateNSD(request);
}
bool ClassicManager::sendAccountData(const QString& account) { return sync().updateAccount(account) != 0; }
int ClassicManager::setSyncDiskConfig(SyncDiskConfig& config) { return sync().setSyncConfig(config); }

// Waits up to two seconds for the connection to the sync folder's program. Right after the host's start there may be
// none yet.
int ClassicManager::setSyncDiskConfig(int, QString account, QString syncDiskPath, int status, int reason) {
    constexpr int Looks = 3, PauseMs = 1000;
    for (int look = 0; !isSyncDiskConnected(); ++look) {
        if (look == Looks) return net::Failed;
        if (look > 0) NetClient::pause(PauseMs);
    }
    SyncDiskConfig config;
    config.account = account;
    config.SyncDiskPath = syncDiskPath;
    config.status = status;
    config.reason = reason;
    config.caller = "setSyncDiskConfig";
    return setSyncDiskConfig(config);
}
int ClassicManager::getSyncDiskConfig(SyncDiskConfig& config) { return sync().getSyncConfig(config); }
bool ClassicManager::isSyncDiskConnected() { return sync().isConnectToSync(); }
int ClassicManager::checkSyncTask(const QString& account, const int& optType, int& taskStatus) {
    return sync().getSyncTaskStatus(account, optType, taskStatus);
}

// Also returns true if there is no connection to the program: normally it isn't running then.
bool ClassicManager::closeCloudSyncDiskExe() {
    const int code = sync().closeCloudSyncDiskExe();
    return code == 0 || code == transport::NotConnected;
}
bool ClassicManager::callCloudSyncDiskExe() { return sync().callCloudSyncDiskExe() == 0; }
bool ClassicManager::immediatelySync() { return sync().immediatelySync(); }
int ClassicManager::sendLogoutToSyncDisk(const QString& account) { return sync().logoutAccount(account); }
int ClassicManager::clearSyncTaskRec(const QString& account) { return sync().clearSyncTask(account); }

// The backup disk may refuse to close while it is working. Then CloudDiskManager ends the backup disk's process, but
// CloudManager lets it run.
bool ClassicManager::closeBackupDiskExe() {
    if (backup().closeCloudSyncDiskExe() == 0) return true;
    if (!m_facts.isOfDisk) return !backup().isRunning();
    CLOUD_LOG_BAR(level::warning, "BACKUP", "Setting") << "close backupdisk fail by rpc,will terminate";
    return backup().stopCloudSyncDiskExe() == 0 || !backup().isRunning();
}
bool ClassicManager::callBackupDiskExe() { return backup().callCloudSyncDiskExe() == 0; }
int ClassicManager::getBackupTransListCount() {
    if (!CCloudBackupZone::isInstanceExist()) return 0;  // don't create the link to the backup disk only for this
    return backup().get_nTransListSyncingCnt() + backup().get_nTransListWaitingCnt();
}
