#pragma once
// The link to the backup disk, a process beside the host. It starts the process, watches it, and passes on what the
// host's pages ask.
//
// After the first connection, the link restarts the process whenever it ends, even if the host has ended it. A process
// that answers nothing for half a minute is killed and replaced. Several hosts may watch the same process, but only one
// at a time starts or ends it.
//
// Any thread may call any member. Commands block until the process has answered: at most 30 seconds, or 3 while it is
// known to hang. Numbers and texts are passed on unchanged between the process and the host's pages, except for
// some negative counts, which become 0.
#include <mutex>

#include "base/records/linkrecords.h"
#include "core/singleton.h"
#include "links/companionlink.h"

class CompanionProcess;

class CLOUD_API CCloudBackupZone : public CompanionLink, public Singleton<CCloudBackupZone> {
    Q_OBJECT
    friend class Singleton<CCloudBackupZone>;

public:
    bool getHasClientConnected() const { return m_hasClientConnected; }
    void setHasClientConnected(bool hasConnected) { m_hasClientConnected = hasConnected; }
    // How many transfers run and wait, as the process has last reported; 0 after a logout.
    int get_nTransListSyncingCnt() const { return m_nTransListSyncingCnt; }
    int get_nTransListWaitingCnt() const { return m_nTransListWaitingCnt; }

    // These start and end the process. They return 0 after a success, else -1.
    int callCloudSyncDiskExe();    // starts it; if it runs already, it is killed first
    int resumeCloudSyncDiskExe();  // starts it unless it runs already
    int stopCloudSyncDiskExe();    // kills it; also -1 if it doesn't run
    bool isRunning() const;
    int closeCloudSyncDiskExe();  // asks it to end; returns the same as the commands below

    // Commands return 0 after a success and -1 if the process refuses. Any other number tells why it didn't answer
    // (base/http/transportresult.h).
    int getMacroStatus(const H5NSDBase& base, H5MacroStatusVar& status);
    int getTransferInfo(const H5TransferInfoNSDReq& request, H5TransferInfoNSDRes& result);  // adds to result.records
    int setBackupDiskConfig(QString account, int operation);
    int getBackupDiskConfig(QString account, int& operation);
    int getBackupTaskStatus(const H5NSDBase& base, QString& account, int& taskStatus);
    int backupReloadProxy(int newType);
    // If the process refuses, these two return its error number, or 1 if it gives none.
    int clearBackupTask(const QString& account, int type);
    int removeBackupTask(const QString& account, const QString& taskId);

    // Commands for the folders that are backed up. If the process refuses, `result` still gets its error code and
    // summary.
    int addBackupDir(const H5BackupDirReq& request, H5NSDBase& result);
    int delBackupDir(const H5BackupDirReq& request, H5NSDBase& result);
    int modifyBackupDir(const H5BackupDirReq& request, H5NSDBase& result);
    int getBackupCloudPath(const H5BackupDirReq& request, H5BackupDirReq& result);
    int isCustomBackupDir(const H5BackupDirReq& request, H5BackupDirReq& result);
    int getBackupDirList(const H5NSDBase& request, H5BackupDirInfoBKDRes& result);       // adds to result.list
    int getBackupCloudDirList(const H5NSDBase& request, H5BackupDirInfoBKDRes& result);  // adds to result.list

protected:
    CCloudBackupZone();
    ~CCloudBackupZone() override;

private:
    void meetPeer() override;
    void greetPeer() override;
    void checkPeer(bool isOnline) override;  // starts the process again if it has ended or hangs
    void noteLogin(const QString& account, bool isLogon) override;
    void listenToPushes();
    void onStatus(QJsonObject push);
    void onCount(const QJsonObject& push);
    void sendCurrentAccount();

    const std::unique_ptr<CompanionProcess> m_process;
    std::atomic<bool> m_hasClientConnected{false};
    std::atomic<int> m_nTransListSyncingCnt{0}, m_nTransListWaitingCnt{0};
    std::mutex m_accountMutex;  // guards m_account
    QString m_account;          // the account that has logged in or out last
    // Only the thread "keeper" uses these two.
    int m_silentTicks = 0;
    qint64 m_watchedProcess = 0;
};
extern template class Singleton<CCloudBackupZone>;
