#pragma once
// The link to the sync folder's process. The library neither starts nor kills this process. When it appears, it is told
// who is logged in. From then on the host can ask about its progress, and is told what it does.
//
// Any thread may call any member. Commands block until the process has answered: at most 30 seconds, or 3 while it is
// known to hang. Only openGuide() may take longer, because it waits for the user. Numbers and texts are passed on
// unchanged between the process and the host's pages, except for some negative counts, which become 0.
#include "base/records/linkrecords.h"
#include "core/singleton.h"
#include "links/companionlink.h"

class CLOUD_API CCloudSyncZone : public CompanionLink, public Singleton<CCloudSyncZone> {
    Q_OBJECT
    friend class Singleton<CCloudSyncZone>;

public:
    // True if the process has answered the last check; there is one every five seconds.
    bool isConnectToSync() const { return m_isConnectToSync; }
    // Numbers of transfers, as the process has last reported; 0 after each login and logout.
    int get_nTransListSyncingCnt() const { return m_nTransListSyncingCnt; }
    int get_nTransListWaitingCnt() const { return m_nTransListWaitingCnt; }
    int get_m_nTransListSyncingStatusCnt() const { return m_nTransListSyncingStatusCnt; }

    // The first three do nothing, because the library neither starts nor kills this process.
    int callCloudSyncDiskExe();
    int resumeCloudSyncDiskExe() { return -1; }
    int stopCloudSyncDiskExe() { return -1; }
    int closeCloudSyncDiskExe();
    int syncReloadProxy(int newType);

    // Commands return 0 after a success and -1 if the process refuses. Any other number tells why it didn't answer
    // (base/http/transportresult.h).
    int setSyncConfig(SyncDiskConfig& config);  // 1 if refused; after a success, `config` may have warnings to show
    int getSyncConfig(SyncDiskConfig& config);
    int refixedSyncData(const QString& account, const QString& sid);
    int getTransferInfo(const H5TransferInfoNSDReq& request,
                        H5TransferInfoNSDRes& result);                                       // adds to result.records
    int getOptionRecord(const H5TransferInfoNSDReq& request, H5TransferInfoNSDRes& result);  // adds to result.records
    int getMacroStatus(const H5NSDBase& request,
                       H5MacroStatusVar& result);  // if not isConnectToSync(): returns 0, and result.enable is -1
    int getSyncTaskStatus(const QString& account, const int& optType, int& taskStatus);
    int switchOnOff(const H5OnOffNSDReq& request, H5NSDBase& result);
    int openGuide(const H5OpenGuideNSDReq& request, H5OpenGuidNSDVar& result);
    int getSyncLocalDir(const QString& account, const QString& sid, QString& localDir);
    int getCloudSyncDiskDirInfo(const QJsonObject& request, QJsonObject& answer);  // sets `answer` even if refused

    // These also return 0 after a success. If the process refuses, they return its error number, or 1 if it gives none.
    int clearSyncTask(const QString& account);
    int removeSyncTask(const QString& account, const QString& taskId);
    int OperateTranslateNSD(const H5TransferOperateNSDReq& request);
    int getSyncTaskServerPath(int taskId, QString& serverPath);  // sets `serverPath` even if refused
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
    int m_status = 0;  // the status that the process has last reported
};
extern template class Singleton<CCloudSyncZone>;
