#include "base/host/hooks.h"

#include <QHash>
#include <QThread>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>

#include "base/log.h"
#include "platform/lasting.h"

namespace {
struct Installed {
    std::mutex mutex;  // guards the members below; unlocked while a hook runs
    std::condition_variable callEnded;
    std::shared_ptr<const HostHooks> hooks = std::make_shared<HostHooks>();
    quint64 version = 0;              // increases each time the host installs hooks
    std::map<quint64, int> underWay;  // how many hooks of each version are running
    QHash<Qt::HANDLE, int> threads;   // how many hooks each thread is running
};

// Never destroyed: threads may still call hooks while the process ends.
Installed& installed() { return lasting<installed>(); }

// Exists while a hook runs. It counts the call in Installed, and keeps the hooks alive if the host installs others
// meanwhile.
class Call {
public:
    Call() {
        std::lock_guard lock(installed().mutex);
        hooks = installed().hooks;
        m_version = installed().version;
        ++installed().underWay[m_version];
        ++installed().threads[QThread::currentThreadId()];
    }
    ~Call() {
        // Release the hooks before the mutex is locked: if this is the last reference to them, objects of the host are
        // destroyed. Their destructors may call the library, which may need the mutex.
        hooks.reset();
        std::lock_guard lock(installed().mutex);
        auto& threads = installed().threads;
        if (const auto own = threads.find(QThread::currentThreadId()); --*own == 0) threads.erase(own);
        auto& calls = installed().underWay;
        if (--calls[m_version] > 0) return;
        calls.erase(m_version);
        installed().callEnded.notify_all();
    }
    Q_DISABLE_COPY(Call)

    std::shared_ptr<const HostHooks> hooks;

private:
    quint64 m_version;
};

// Calls use(function) if the host has installed this hook. If the host's function throws, the exception is logged and
// ends here.
template <class Function, class Use>
void withHook(Function HostHooks::*hook, Use&& use) {
    const Call call;
    const Function& function = (*call.hooks).*hook;
    if (!function) return;
    try {
        use(function);
    } catch (const std::exception& error) {
        CLOUD_LOG(level::error) << " the host threw: " << error.what();
    } catch (...) {
        CLOUD_LOG(level::error) << " the host threw";
    }
}

template <class Function, class... Arguments>
void tell(Function HostHooks::*hook, const Arguments&... arguments) {
    withHook(hook, [&](const Function& function) { function(arguments...); });
}
template <class Function, class Answer, class... Arguments>
Answer ask(Function HostHooks::*hook, Answer answer, const Arguments&... arguments) {
    withHook(hook, [&](const Function& function) { answer = function(arguments...); });
    return answer;
}
}  // namespace

void installHostHooks(HostHooks hooks) {
    // After the swap below, `next` has the old hooks. They are destroyed after the lock is released, because that may
    // run code of the host.
    auto next = std::make_shared<const HostHooks>(std::move(hooks));
    std::unique_lock lock(installed().mutex);
    installed().hooks.swap(next);
    const quint64 version = ++installed().version;
    if (installed().threads.contains(QThread::currentThreadId())) return;
    const auto& calls = installed().underWay;
    installed().callEnded.wait(lock, [&] { return calls.empty() || calls.begin()->first >= version; });
}

bool isInHook(Qt::HANDLE thread) {
    std::lock_guard lock(installed().mutex);
    return installed().threads.contains(thread);
}

void ExecNotify(NotifyType type, int eventId, void* payload) { tell(&HostHooks::execNotify, type, eventId, payload); }
void RefreshListUI(int list, int kind) { tell(&HostHooks::refreshListUI, list, kind); }
void ResetListUI(int list, int kind) { tell(&HostHooks::resetListUI, list, kind); }
void ResetCloudListUI() { tell(&HostHooks::resetCloudListUI); }
void RefreshCloudFolderUI() { tell(&HostHooks::refreshCloudFolderUI); }
void NotifyUploadResult(const QString& sid, const QString& localPath, qint64 code, const QString& text) {
    tell(&HostHooks::notifyUploadResult, sid, localPath, code, text);
}
void NotifyDownloadResult(const QString& sid, const QString& localPath, qint64 code, const QString& text) {
    tell(&HostHooks::notifyDownloadResult, sid, localPath, code, text);
}
void ObjectEventUI(int kind, int id, int state, int error, bool flag) {
    tell(&HostHooks::objectEventUI, kind, id, state, error, flag);
}
int NewWorkUI(const QString& title, int kind, int nodeId, const QString& text) {
    return ask(&HostHooks::newWorkUI, -1, title, kind, nodeId, text);
}
void UpdateWorkUI(int workId, const QString& text, int state, int error) {
    tell(&HostHooks::updateWorkUI, workId, text, state, error);
}
void StartWaitingUI(int kind, void* context, const QString& text) {
    tell(&HostHooks::startWaitingUI, kind, context, text);
}
void StopWaitingUI(int kind, void* context, const QString& text) {
    tell(&HostHooks::stopWaitingUI, kind, context, text);
}
bool OpenUrlByDeskEnv(const QString& address) {
    return isWebAddress(address) && ask(&HostHooks::openUrlByDeskEnv, false, address);
}
bool isWebAddress(const QString& address) {
    return address.startsWith("https://", Qt::CaseInsensitive) || address.startsWith("http://", Qt::CaseInsensitive);
}
