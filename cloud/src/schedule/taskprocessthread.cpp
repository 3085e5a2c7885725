#include "schedule/taskprocessthread.h"

#include "platform/thread.h"
#include "schedule/queues.h"

using std::chrono::milliseconds;

namespace {

constexpr milliseconds PauseBetweenPasses{10};     // of those that may have put their keys back
constexpr milliseconds PauseBetweenRepairs{1000};  // parked files are looked at as often

// What a type of loop does, what tells it of work, whether there is any, and how long it rests after a pass.
struct Duty {
    void (TaskProcessThread::*pass)();
    Bell& bell;
    bool (*hasWork)();
    milliseconds pause{0};
    bool canBePaused = true;
};

Duty dutyOf(int type) {
    TaskQueueManager::Bells& bells = queues().bells;
    switch (type) {
        case TaskProcessThread::OtherTasks:
            return {&TaskProcessThread::nonUpDownHandle, bells.otherTasks,
                    [] { return !queues().isNonUpDownQueueEmpty(); }};
        case TaskProcessThread::Uploads:
            return {&TaskProcessThread::upHandle, bells.uploads,
                    [] {
                        return !queues().isUploadQueueEmpty() && !queues().isClearUp() &&
                               !queues().isPauseUploadAll();
                    },
                    PauseBetweenPasses};
        case TaskProcessThread::Downloads:
            return {&TaskProcessThread::downHandle, bells.downloads,
                    [] { return !queues().isDownloadQueueEmpty(); }, PauseBetweenPasses};
        case TaskProcessThread::Scans:
            return {&TaskProcessThread::scanHandle, bells.scans, [] { return !queues().isScanQueueEmpty(); }};
        case TaskProcessThread::FolderRepairs:
            return {&TaskProcessThread::runBlockRepairPass, bells.repairs,
                    [] { return queues().hasBlockRepairRequests() || queues().hasWaitDirs(); },
                    PauseBetweenRepairs, false};
        default:
            return {nullptr, bells.repairs, [] { return false; }};
    }
}

}  // namespace

TaskProcessThread::TaskProcessThread(int threadType, QObject* parent)
    : QObject(parent), m_threadType(threadType) {
    setAutoDelete(false);  // others hold pointers to a loop; its owner deletes it when they are gone
}
TaskProcessThread::~TaskProcessThread() = default;

void TaskProcessThread::setPaused(bool paused) {
    if (bool(m_paused.fetchAndStoreOrdered(paused)) != paused) dutyOf(m_threadType).bell.ring();
}
void TaskProcessThread::setStopRequested(bool stop) {
    m_stopRequested = stop;
    dutyOf(m_threadType).bell.ring();
}
bool TaskProcessThread::isStopRequested() const {
    return m_stopRequested.loadAcquire() != 0;
}
unsigned long TaskProcessThread::threadId() const {
    return m_threadId.loadAcquire();
}

QString TaskProcessThread::currentTaskKey() const {
    QMutexLocker lock(&m_mutex);
    return m_currentTaskKey;
}
void TaskProcessThread::setCurrentTaskKey(const QString& key) {
    QMutexLocker lock(&m_mutex);
    m_currentTaskKey = key;
}

void TaskProcessThread::run() {
    m_threadId = currentThreadId();
    const Duty duty = dutyOf(m_threadType);
    const auto mayBegin = [&] {
        return isStopRequested() || (!(duty.canBePaused && m_paused) && duty.hasWork());
    };
    const auto mustHurry = [&] {
        return isStopRequested() || (m_threadType == FolderRepairs && queues().hasBlockRepairRequests());
    };
    for (;;) {
        duty.bell.await(mayBegin);
        if (isStopRequested()) return;
        (this->*duty.pass)();
        setCurrentTaskKey({});
        duty.bell.await(mustHurry, duty.pause);
    }
}
