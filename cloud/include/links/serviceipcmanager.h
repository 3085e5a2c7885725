#pragma once
// The link to the system service that runs beside the client. A channel library in the program's folder carries the
// messages; without it every command says that it wasn't sent. The host starts the channel.
//
// Any thread may call any member. Commands block until the service has answered, or the channel gives up. What the
// service asks is answered on the channel's threads, whether this object exists or not.
#include <atomic>
#include <string>

#include "base/async/guarded.h"
#include "base/records/linkrecords.h"
#include "core/singleton.h"

class IpcChannel;

class CLOUD_API CServiceIpcManager : public Singleton<CServiceIpcManager> {
    friend class Singleton<CServiceIpcManager>;

public:
    // The channel itself; false without one. Both texts of start() are the channel's.
    void start(const std::string& first, const std::string& second);
    bool isRuning();
    bool RequestAndReply(const std::wstring& request, std::wstring& reply);
    bool Response(const std::string& requestId, const std::wstring& message);

    // Hand an account's login to the service, or say that it has logged out. 0, or -1: not done.
    int logonAccount(const QString& account) { return sendAccountData(account, "logonAccount"); }
    int updateAccount(const QString& account) { return sendAccountData(account, "updateAccount"); }
    int logoutAccount(const QString& account);

    // These give 0 or -1.
    int setSyncConfig(SyncDiskConfig& config);
    int pushTransferCount(const QString& account, int transCount, int waitCount);
    int checkOnline();
    bool getOnline() const { return m_online; }  // what the last check found
    int closeMountDiskExe();

    // 0 or 1.
    int openGuide(const H5OpenGuideNSDReq& request, H5OpenGuidNSDVar& result);
    int getMountPath(const QString& account, QString& path);
    int mountReloadProxy(int newType);

    // The drive that mirrors the cloud. 0; 3: refused, with the service's reason; 4: still busy; 5: not sent.
    int mountMirror(const H5OpenGuideNSDReq& request, H5OpenGuidNSDVar& result);
    int unmountMirror(QString& error, int force);

    // The service needs none of these any more: -1.
    int callMountServiceExe() { return -1; }
    int resumeMountServiceExe() { return -1; }
    int stopMountServiceExe() { return -1; }
    int closeMountServiceExe() { return -1; }
    int callMountDiskExe() { return -1; }

protected:
    CServiceIpcManager();
    virtual ~CServiceIpcManager();

private:
    int sendAccountData(const QString& account, const char* word);

    IpcChannel* const m_ipcChannel;  // null: none
    std::atomic<bool> m_online{false};
    Guarded<QString> m_mountPath;  // mounted last
};
