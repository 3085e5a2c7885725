#pragma once
// The link to the sync folder's process. It isn't ours to start or to end; whenever it comes, it is told who
// is logged in, and from then on the host can ask how far it is, and hears of what it does.
//
// Any thread may call any member. Commands block until the process has answered, 30 seconds at most, or 3 while it is
// known to hang; only the guide may wait for a person. Numbers and texts pass through as the process and the host's pages
// mean them.
#include "base/records/linkrecords.h"
#include "core/singleton.h"
#include "links/companionlink.h"

class CLOUD_API CCloudSyncZone : public CompanionLink, public Singleton<CCloudSyncZone> {
    Q_OBJECT
    friend class Singleton<CCloudSyncZone>;

public:
    // The process was there five seconds ago at the latest.
    bool isConnectToSync() const { return m_isConnectToSync; }
    // What it told last of its transfers; 0 after each login and logout.
    int get_nTransListSyncingCnt() const { return m_nTransListSyncingCnt; }
    int get_nTransListWaitingCnt() const { return m_nTransListWaitingCnt; }
    int get_m_nTransListSyncingStatusCnt() const { return m_nTransListSyncingStatusCnt; }

    // The first three touch no process and give the same result always.
    int callCloudSyncDiskExe();
    int resumeCloudSyncDiskExe() { return -1; }
    int stopCloudSyncDiskExe() { return -1; }
    int closeCloudSyncDiskExe();
    int syncReloadProxy(int newType);

    // 0: done. -1: the process refused. Else why it didn't answer (base/http/transportresult.h).
    int setSyncConfig(SyncDiskConfig& config);  // 1: refused. The record gets the process's verdict
    int getSyncConfig(SyncDiskConfig& config);
    int refixedSyncData(const QString& account, const QString& sid);
    int getTransferInfo(const H5TransferInfoNSDReq& request,
                        H5TransferInfoNSDRes& result);                                       // adds to the records
    int getOptionRecord(const H5TransferInfoNSDReq& request, H5TransferInfoNSDRes& result);  // likewise
    int getMacroStatus(const H5NSDBase& request,
                       H5MacroStatusVar& result);  // without a process: 0, enable is -1
    int getSyncTaskStatus(const QString& account, const int& optType, int& taskStatus);
    int switchOnOff(const H5OnOffNSDReq& request, H5NSDBase& result);
    int openGuide(const H5OpenGuideNSDReq& request, H5OpenGuidNSDVar& result);
    int getSyncLocalDir(const QString& account, const QString& sid, QString& localDir);
    int getCloudSyncDiskDirInfo(const QJsonObject& request, QJsonObject& answer);  // also of a refusal

    // As those, but a refusal gives the process's own number, or 1.
    int clearSyncTask(const QString& account);
    int removeSyncTask(const QString& account, const QString& taskId);
    int OperateTranslateNSD(const H5TransferOperateNSDReq& request);
    int getSyncTaskServerPath(int taskId, QString& serverPath);  // also of a refusal
    int startDetection(const QString& cloudPath, const QString& localPath);
    int repairCacheTree();

    bool immediatelySync() { return askPlain(QStringLiteral("immediatelySync"), HeardOut).isSuccess(); }
    bool checkCloudSyncDirEmpty(const QString& account, bool& isEmpty);
    bool openedByExplorer();
    bool setSyncDiskState(const H5OnOffNSDReq& request, H5NSDBase& result);  // true: it failed

protected:
    CCloudSyncZone();
    ~CCloudSyncZone() override;

private:
    void meetPeer() override;
    void greetPeer() override;
    void checkPeer(bool isOnline) override { m_isConnectToSync = isOnline; }
    bool isOnlineAnswer(const QByteArray&, const QByteArray&) const override { return true; }
    void noteLogin(const QString& account, bool isLogon) override;

    void listenToPushes();
    void onStatus(const QJsonObject& push);
    void onDetection(const QJsonObject& push, const QString& text);
    void onTransferCount(const QJsonObject& push);

    LinkReply askAloud(const char* word, const QJsonObject& body, std::chrono::milliseconds limit,
                       const char* caller = __builtin_FUNCTION());
    int readList(const char* word, const H5TransferInfoNSDReq& request, H5TransferInfoNSDRes& result);

    std::atomic<bool> m_isConnectToSync{false};
    std::atomic<int> m_nTransListSyncingCnt{0}, m_nTransListWaitingCnt{0}, m_nTransListSyncingStatusCnt{0};
    int m_status = 0;  // pushed last
};
