#pragma once
// The link to the backup disk, a process of its own beside the host: starts it, watches over it, and brings the host's
// pages what they ask of it.
//
// Once the process has been there it is started again whenever it has ended, and replaced when it has answered nothing
// for half a minute. Several hosts may watch one process: whoever acts first takes a turn that the others wait for, and
// they find a process that is well.
//
// Any thread may call any member; commands block until the process has answered, 30 seconds at most, or 3 while it is
// known to hang. Numbers and texts pass through as the process and the host's pages mean them.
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
    // What it told last of its transfers.
    int get_nTransListSyncingCnt() const { return m_nTransListSyncingCnt; }
    int get_nTransListWaitingCnt() const { return m_nTransListWaitingCnt; }

    // The process itself. 0: done, -1: not.
    int callCloudSyncDiskExe();    // anew, in the place of one that runs
    int resumeCloudSyncDiskExe();  // unless one runs
    int stopCloudSyncDiskExe();    // by force; -1 also when none runs
    bool isRunning() const;
    int closeCloudSyncDiskExe();  // asks it to

    // 0: done. -1: the process refused. Else why it didn't answer (base/http/transportresult.h).
    int getMacroStatus(const H5NSDBase& base, H5MacroStatusVar& status);
    int getTransferInfo(const H5TransferInfoNSDReq& request, H5TransferInfoNSDRes& result);  // adds to the records
    int setBackupDiskConfig(QString account, int operation);
    int getBackupDiskConfig(QString account, int& operation);
    int getBackupTaskStatus(const H5NSDBase& base, QString& account, int& taskStatus);
    int backupReloadProxy(int newType);
    // For these two a refusal gives the process's own number, or 1.
    int clearBackupTask(const QString& account, int type);
    int removeBackupTask(const QString& account, const QString& taskId);

    // The folders that it backs up. Error code and summary are told of a refusal, too.
    int addBackupDir(const H5BackupDirReq& request, H5NSDBase& result);
    int delBackupDir(const H5BackupDirReq& request, H5NSDBase& result);
    int modifyBackupDir(const H5BackupDirReq& request, H5NSDBase& result);
    int getBackupCloudPath(const H5BackupDirReq& request, H5BackupDirReq& result);
    int isCustomBackupDir(const H5BackupDirReq& request, H5BackupDirReq& result);
    int getBackupDirList(const H5NSDBase& request, H5BackupDirInfoBKDRes& result);       // adds to the list
    int getBackupCloudDirList(const H5NSDBase& request, H5BackupDirInfoBKDRes& result);  // likewise

protected:
    CCloudBackupZone();
    ~CCloudBackupZone() override;

private:
    void meetPeer() override;
    void greetPeer() override;
    void checkPeer(bool isOnline) override;  // the watchdog
    void noteLogin(const QString& account, bool isLogon) override;
    void listenToPushes();
    void onStatus(QJsonObject push);
    void onCount(const QJsonObject& push);
    void sendCurrentAccount();

    const std::unique_ptr<CompanionProcess> m_process;
    std::atomic<bool> m_hasClientConnected{false};
    std::atomic<int> m_nTransListSyncingCnt{0}, m_nTransListWaitingCnt{0};
    std::mutex m_accountMutex;  // guards the next
    QString m_account;          // the last one to log in or out
    // The rest is the keeper's.
    int m_silentTicks = 0;
    qint64 m_watchedProcess = 0;
};
