#pragma once
// Hooks are functions of the host that the library calls. The host installs those that it needs. The library skips the
// others.
//
// The library may call a hook on any of its threads, and on the host's thread during a call of the library. It waits
// until the hook returns, and holds no lock meanwhile. A payload is valid only during the call. A hook may call the
// library.
#include <QString>
#include <functional>

#include "base/api.h"
#include "base/host/events.h"

enum NotifyType { NotifyGeneral = 1, NotifyLogin = 2, NotifySyncConfig = 43 };

struct CLOUD_API HostHooks {
    std::function<void(NotifyType type, int eventId, void* payload)> execNotify;
    std::function<void(int list, int kind)> refreshListUI;
    std::function<void(int list, int kind)> resetListUI;
    std::function<void()> resetCloudListUI;
    std::function<void()> refreshCloudFolderUI;
    // If a request for the disk has a notifyFlag above 0, these two tell when its transfers have succeeded or failed,
    // and usually when a running one is paused or stopped. They leave out the files in an uploaded folder. For a
    // folder, success only means that it exists: its files may still be on their way.
    // The hooks don't tell how transfers of the mounted drive and the classic tree end. But if a login or logout
    // interrupts a request for the mounted drive, they are called even without a notifyFlag.
    std::function<void(const QString& sid, const QString& localPath, qint64 code, const QString& text)>
        notifyUploadResult;
    std::function<void(const QString& sid, const QString& localPath, qint64 code, const QString& text)>
        notifyDownloadResult;
    std::function<void(int kind, int id, int state, int error, bool flag)> objectEventUI;
    // Shows a progress message and returns its id, or -1. updateWorkUI gets this id later.
    std::function<int(const QString& title, int kind, int nodeId, const QString& text)> newWorkUI;
    std::function<void(int workId, const QString& text, int state, int error)> updateWorkUI;
    std::function<void(int kind, void* context, const QString& text)> startWaitingUI;
    std::function<void(int kind, void* context, const QString& text)> stopWaitingUI;
    std::function<bool(const QString& address)> openUrlByDeskEnv;
};

// Replaces all hooks. Waits until none of the old hooks is running, so that the host can then destroy what they use.
// An old hook must not wait for the calling thread meanwhile, or both would wait for ever. If a hook calls this
// function, the function doesn't wait.
CLOUD_API void installHostHooks(HostHooks hooks);

// Returns whether the thread is running a hook. Never wait for such a thread without a time limit: the hook may be
// waiting for you, and both would wait for ever.
bool isInHook(Qt::HANDLE thread);

CLOUD_API void ExecNotify(NotifyType type, int eventId, void* payload);
CLOUD_API void RefreshListUI(int list, int kind);
CLOUD_API void ResetListUI(int list, int kind);
CLOUD_API void ResetCloudListUI();
CLOUD_API void RefreshCloudFolderUI();
CLOUD_API void NotifyUploadResult(const QString& sid, const QString& localPath, qint64 code, const QString& text);
CLOUD_API void NotifyDownloadResult(const QString& sid, const QString& localPath, qint64 code, const QString& text);
CLOUD_API void ObjectEventUI(int kind, int id, int state, int error, bool flag);
CLOUD_API int NewWorkUI(const QString& title, int kind, int nodeId, const QString& text);
CLOUD_API void UpdateWorkUI(int workId, const QString& text, int state, int error);
CLOUD_API void StartWaitingUI(int kind, void* context, const QString& text);
CLOUD_API void StopWaitingUI(int kind, void* context, const QString& text);
// Asks the host to open a web page, and returns whether it did. Refuses all addresses but http and https, because the
// desktop might start a program for them.
CLOUD_API bool OpenUrlByDeskEnv(const QString& address);
bool isWebAddress(const QString& address);
