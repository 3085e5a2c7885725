#include "schedule/taskprocessthread.h"

#include "platform/thread.h"
#include "schedule/taskqueuemanager.h"

TaskProcessThread::TaskProcessThread(int threadType, QObject* parent) : QObject(parent), m_threadType(threadType) {
    setAutoDelete(false);  // others hold pointers to a loop; its owner deletes it when they are gone
}
TaskProcessThread::~TaskProcessThread() = default;

void TaskProcessThread::setPaused(bool paused) {
    QMutexLocker lock(&m_mutex);
    m_paused = paused;
    m_flagsChanged.wakeAll();
}
void TaskProcessThread::setStopRequested(bool stop) {
    {
        QMutexLocker lock(&m_mutex);
        m_stopRequested = stop;
        m_flagsChanged.wakeAll();
    }
    if (m_threadType == Uploads) TaskQueueManager::instance()->uploadsMoved();
}
bool TaskProcessThread::isStopRequested() const { return m_stopRequested.loadAcquire() != 0; }
unsigned long TaskProcessThread::threadId() const { return m_threadId.loadAcquire(); }

QString TaskProcessThread::currentTaskKey() const {
    QMutexLocker lock(&m_mutex);
    return m_currentTaskKey;
}
void TaskProcessThread::setCurrentTaskKey(const QString& key) {
    QMutexLocker lock(&m_mutex);
    m_currentTaskKey = key;
}

bool TaskProcessThread::rest(int milliseconds, bool untilReleased) {
    QMutexLocker lock(&m_mutex);
    if (!isStopRequested()) m_flagsChanged.wait(&m_mutex, ulong(milliseconds));
    while (untilReleased && m_paused && !isStopRequested()) m_flagsChanged.wait(&m_mutex);
    return !isStopRequested();
}

void TaskProcessThread::run() {
    m_threadId = currentThreadId();
    using Handler = void (TaskProcessThread::*)();
    const auto handler = [this]() -> Handler {
        switch (m_threadType) {
            case OtherTasks: return &TaskProcessThread::nonUpDownHandle;
            case Uploads: return &TaskProcessThread::upHandle;
            case Downloads: return &TaskProcessThread::downHandle;
            case FolderRepairs: return &TaskProcessThread::runBlockRepairPass;
            case Scans: return &TaskProcessThread::scanHandle;
            default: return nullptr;
        }
    }();
    while (!isStopRequested()) {
        const bool mayPause = m_threadType != FolderRepairs && handler;
        if (mayPause && !rest(20, true)) break;
        if (handler) (this->*handler)();
        setCurrentTaskKey({});
        rest(10, false);
    }
}
