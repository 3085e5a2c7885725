/*
 * Supplies the work of a scheduler thread. The thread's type selects a duty: a step to run, a bell
 * that announces work, and a condition that says whether there is any. Pausing makes the condition
 * false for all working types but folder repairs. beginAll() turns files taken from a line into
 * started runs.
 */
#include "schedule/taskprocessthread.h"

#include "cache/cache.h"
#include "schedule/queues.h"

using std::chrono::milliseconds;

constexpr milliseconds PauseBetweenRepairs{1000};  // between two checks of parked uploads and their folders

// Returns what a loop of this type does, and when.
WorkerLoop::Duty TaskProcessThread::duty() {
    TaskQueueManager::Bells& bells = queues().bells;
    const auto work = [this](void (TaskProcessThread::*pass)(), Bell& bell, auto hasWork) {
        const auto step = [this, pass] {
            (this->*pass)();
            // Clears the key after the pass, so the thread doesn't go on naming a task that it has
            // finished.
            setCurrentTaskKey({});
        };
        // The condition reads m_paused whenever it's called, so a pause takes effect without
        // building a new duty.
        return Duty{step, bell, [this, hasWork] { return !m_paused && hasWork(); }};
    };
    switch (m_threadType) {
        case OtherTasks:
            return work(&TaskProcessThread::nonUpDownHandle, bells.otherTasks,
                        [] { return !queues().isNonUpDownQueueEmpty(); });
        case Uploads:
            return keepOpen(queues().line(Direction::Up), bells.uploads,
                            [this] { return !m_paused && !queues().isClearUp() && !queues().isPauseUploadAll(); });
        case Downloads:
            return keepOpen(queues().line(Direction::Down), bells.downloads,
                            [this] { return !m_paused && !queues().isClearDown(); });
        case Scans:
            return work(&TaskProcessThread::scanHandle, bells.scans, [] { return !queues().isScanQueueEmpty(); });
        case FolderRepairs:  // setPaused() has no effect on this type
            return {[this] { runBlockRepairPass(); }, bells.repairs,
                    [] { return queues().hasBlockRepairRequests() || cache().book().hasParked(); },
                    PauseBetweenRepairs};
        // An unknown type never has work.
        default: return {[] {}, bells.repairs, [] { return false; }};
    }
}

TaskProcessThread::TaskProcessThread(int threadType, QObject* parent) : WorkerLoop(parent), m_threadType(threadType) {}
TaskProcessThread::~TaskProcessThread() = default;

QVector<TaskRunPtr> TaskProcessThread::beginAll(Direction direction, const Files& tasks) try {
    QVector<TaskRunPtr> runs;
    for (const FilePtr& task : tasks) {
        const TaskRunPtr run = TaskRun::take(task->getlsid());
        // contains() comes before begin(), so a run that is already in the list isn't begun a
        // second time.
        if (run && !runs.contains(run) && run->begin()) runs.append(run);  // a key may come twice
    }
    return runs;
} catch (...) {  // these files were taken from the line: put them back
    // runs no longer exists here, so all of tasks goes back, including files whose run had already
    // begun.
    queues().goOnApart(direction, tasks);
    throw;
}

void TaskProcessThread::setPaused(bool paused) {
    // Rings only if the value has changed, so that the loop checks its condition again. The
    // exchange is atomic: of two threads setting the same value, one rings.
    if (bool(m_paused.fetchAndStoreOrdered(paused)) != paused) duty().bell.ring();
}
