#pragma once
// The link to the system service that runs beside the host. Its messages go through a channel, which is a library in
// the host's folder. Without this library, every command fails as if it couldn't be sent. The host starts the channel
// with start().
//
// Any thread may call any member. Commands block until the system service has answered or the channel gives up. The
// system service also asks questions. They are answered on the channel's threads, even if this object doesn't exist
// (ServiceChannel).
#include <atomic>
#include <string>

#include "base/async/guarded.h"
#include "base/records/linkrecords.h"
#include "core/singleton.h"

class IpcChannel;

class CLOUD_API CServiceIpcManager : public Singleton<CServiceIpcManager> {
    friend class Singleton<CServiceIpcManager>;

public:
    // These pass their arguments on to the channel's library, unchanged. Without this library they do nothing, and
    // return false.
    void start(const std::string& first, const std::string& second);
    bool isRuning();
    bool RequestAndReply(const std::wstring& request, std::wstring& reply);
    bool Response(const std::string& requestId, const std::wstring& message);

    // These tell the system service that an account has logged in or out. They return 0 after a success, else -1.
    int logonAccount(const QString& account) { return sendAccountData(account, "logonAccount"); }
    int updateAccount(const QString& account) { return sendAccountData(account, "updateAccount"); }
    int logoutAccount(const QString& account);

    // These return 0 after a success, else -1.
    int setSyncConfig(SyncDiskConfig& config);
    int pushTransferCount(const QString& account, int transCount, int waitCount);
    int checkOnline();
    bool getOnline() const { return m_online; }  // whether the last checkOnline() has succeeded
    int closeMountDiskExe();

    // These return 0 after a success, else 1.
    int openGuide(const H5OpenGuideNSDReq& request, H5OpenGuidNSDVar& result);
    int getMountPath(const QString& account, QString& path);
    int mountReloadProxy(int newType);

    // These ask the system service to mount the user's drive at request.syncDir, and to unmount it. They return
    // - 0 after a success,
    // - 3 if it refuses; then result.errorText or `error` gets the reason,
    // - 4 if the drive is still busy (only unmountMirror()),
    // - 5 if there was no answer.
    int mountMirror(const H5OpenGuideNSDReq& request, H5OpenGuidNSDVar& result);
    int unmountMirror(QString& error, int force);

    // These do nothing and return -1. The system service doesn't need them any more.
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

    IpcChannel* const m_ipcChannel;  // null: there is no channel
    std::atomic<bool> m_online{false};
    cloudcore::Guarded<QString> m_mountPath;  // the path that mountMirror() has mounted last
};
extern template class Singleton<CServiceIpcManager>;
