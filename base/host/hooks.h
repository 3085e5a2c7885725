#pragma once
// The way back to the host. A host installs the functions it wants; one that is missing does nothing.
//
// Calls are synchronous, on whatever thread has something to tell, never under a lock of the library. A
// payload is valid during the call only. The host may call back into the library from inside a hook.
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
    // Of tasks that were asked for with a notifyFlag. A folder's success says that it has been made; its files follow.
    std::function<void(const QString& sid, const QString& localPath, qint64 code, const QString& text)>
        notifyUploadResult;
    std::function<void(const QString& sid, const QString& localPath, qint64 code, const QString& text)>
        notifyDownloadResult;
    std::function<void(int kind, int id, int state, int error, bool flag)> objectEventUI;
    std::function<int(const QString& title, int kind, int nodeId, const QString& text)> newWorkUI;  // -1 none
    std::function<void(int workId, const QString& text, int state, int error)> updateWorkUI;
    std::function<void(int kind, void* context, const QString& text)> startWaitingUI;
    std::function<void(int kind, void* context, const QString& text)> stopWaitingUI;
    std::function<bool(const QString& address)> openUrlByDeskEnv;
};

// Replaces all hooks. When it returns, no call is inside the old ones any more, so that what they use may go;
// a hook mustn't need the calling thread meanwhile. Called by a hook it doesn't wait.
CLOUD_API void installHostHooks(HostHooks hooks);

// Who waits for a thread doesn't wait while it is in a hook: the host may be waiting for him there.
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
// Only pages of the web: a file or a program would be started by the desktop.
CLOUD_API bool OpenUrlByDeskEnv(const QString& address);
bool isWebAddress(const QString& address);
