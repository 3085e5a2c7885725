#include "schedule/taskprocessthread.h"

#include "cache/cache.h"
#include "schedule/queues.h"

using std::chrono::milliseconds;

constexpr milliseconds PauseBetweenPasses{10};     // of those that may have put their keys back
constexpr milliseconds PauseBetweenRepairs{1000};  // parked files are looked at as often

// What a type of loop does, what tells it of work, whether there is any, and how long it rests after a pass.
WorkerLoop::Duty TaskProcessThread::duty() {
    TaskQueueManager::Bells& bells = queues().bells;
    const auto work = [this](void (TaskProcessThread::*pass)(), Bell& bell, auto hasWork, milliseconds pause = {}) {
        const auto step = [this, pass] {
            (this->*pass)();
            setCurrentTaskKey({});
        };
        return Duty{step, bell, [this, hasWork] { return !m_paused && hasWork(); }, pause};
    };
    switch (m_threadType) {
        case OtherTasks:
            return work(&TaskProcessThread::nonUpDownHandle, bells.otherTasks,
                        [] { return !queues().isNonUpDownQueueEmpty(); });
        case Uploads:
            return work(
                &TaskProcessThread::upHandle, bells.uploads,
                [] { return !queues().isUploadQueueEmpty() && !queues().isClearUp() && !queues().isPauseUploadAll(); },
                PauseBetweenPasses);
        case Downloads:
            return work(
                &TaskProcessThread::downHandle, bells.downloads, [] { return !queues().isDownloadQueueEmpty(); },
                PauseBetweenPasses);
        case Scans:
            return work(&TaskProcessThread::scanHandle, bells.scans, [] { return !queues().isScanQueueEmpty(); });
        case FolderRepairs:  // nobody pauses them
            return {[this] { runBlockRepairPass(); }, bells.repairs,
                    [] { return queues().hasBlockRepairRequests() || cache().book().hasParked(); }, PauseBetweenRepairs,
                    [] { return queues().hasBlockRepairRequests(); }};
        default: return {[] {}, bells.repairs, [] { return false; }};
    }
}

TaskProcessThread::TaskProcessThread(int threadType, QObject* parent) : WorkerLoop(parent), m_threadType(threadType) {}
TaskProcessThread::~TaskProcessThread() = default;

void TaskProcessThread::setPaused(bool paused) {
    if (bool(m_paused.fetchAndStoreOrdered(paused)) != paused) duty().bell.ring();
}
