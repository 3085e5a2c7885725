#include <QThread>
#include <QThreadPool>
#include <array>

#include "../pages/pagenews.h"
#include "../pages/sleepcontrol.h"
#include "base/async/processend.h"
#include "base/async/threadretries.h"
#include "base/log.h"
#include "base/settings.h"
#include "bulkcommands.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"
#include "mount/mounttaskqueuemanager.h"
#include "mount/taskmountprocessthread.h"
#include "platform/keepawake.h"
#include "platform/lasting.h"
#include "schedule/consumermanager.h"
#include "schedule/endoftransfers.h"
#include "schedule/queues.h"
#include "schedule/taskprocessthread.h"
#include "transfer/cfileuploadprehandler.h"
#include "transferbatch.h"

using std::chrono::milliseconds;

namespace {

constexpr int FolderSizesAreRepaired = 1;

// The object whose loops run. When the process ends, one thread may stop the loops while another destroys the object.
// So both hold this mutex.
struct Running {
    std::mutex mutex;
    ICloudDiskBase* facade = nullptr;
};
Running& running() { return lasting<running>(); }

QThread* pacing = nullptr;  // the ConsumerManager's thread, which decides how many loops run; never destroyed

void repairFolderSizesOnce() {
    if (SettingsSingleton::instance()->getValue("FolderSizeUpdateFlag", false, 0).toInt() != 0) return;
    CloudDiskDb::instance()->addTask([] {
        if (CloudDiskDb::instance()->updateDownUpTaskListFolderSize())
            SettingsSingleton::instance()->setValue("FolderSizeUpdateFlag", FolderSizesAreRepaired, false);
    });
}

void startPacing() {
    pacing = new QThread;
    ConsumerManager* const manager = ConsumerManager::instance();
    manager->moveToThread(pacing);
    QObject::connect(pacing, &QThread::started, manager, &ConsumerManager::sigStartTimer);
    startThread(*pacing);
}

std::array<Turns*, 2> mountedLines() {
    MountTaskQueueManager& mounted = *MountTaskQueueManager::instance();
    return {&mounted.uploads, &mounted.downloads};
}

}  // namespace

// Starts the disk's loops, but only for the first object: the queues that endTransferThreads() has stopped can't be
// started again.
void ICloudDiskBase::init() {
    static bool isDone = false;  // needs no lock: no two objects are created at the same time
    if (std::exchange(isDone, true)) return;
    CloudDiskDb::instance()->deDuplicateSubTask();
    repairFolderSizesOnce();

    createAndStartTransTaskProcess(TaskProcessThread::Uploads, 1, m_transThreadPool, m_transTaskProcess, false);
    createAndStartTransTaskProcess(TaskProcessThread::Downloads, 1, m_transThreadPool, m_transTaskProcess, false);
    createAndStartTransTaskProcess(TaskProcessThread::FolderRepairs, 1, m_transThreadPool, m_transTaskProcess, true);
    createAndStartTransTaskProcess(TaskProcessThread::OtherTasks, 10, m_nonUpDownThreadPool, m_nonUpDownTaskProcess,
                                   true);
    createAndStartTransTaskProcess(TaskProcessThread::Scans, 5, m_scanThreadPool, m_scanTaskProcess, true);
    QThreadPool::globalInstance()->setMaxThreadCount(24);
    // Lets one loop for other tasks and one for scans begin now. The ConsumerManager would do that, too, but only after
    // a second, which is too late for the user's first click.
    for (const auto* loops : {&m_nonUpDownTaskProcess, &m_scanTaskProcess}) loops->front()->setPaused(false);
    startPacing();  // last, because it reads the lists of loops

    std::lock_guard<std::mutex> lock(running().mutex);
    running().facade = this;
    // Carries out a "pause all" that the user has just clicked. Else the tasks would go on after the next login.
    ProcessEnd::atEnd(ProcessEnd::LastCommands, [] {
        std::lock_guard<std::mutex> alive(running().mutex);
        if (running().facade)
            // Leaves half of the time for ending the transfers.
            running().facade->m_bulk->carryOutWaiting(ProcessEnd::timeLeft() / 2);
    });
    ProcessEnd::atEnd(ProcessEnd::StopWork, [] {
        std::lock_guard<std::mutex> alive(running().mutex);
        if (running().facade) running().facade->signalTransferThreads();
    });
    const auto hasEnded = [] {
        std::lock_guard<std::mutex> alive(running().mutex);
        return !running().facade || running().facade->awaitTransferThreads();
    };
    ProcessEnd::atEnd(ProcessEnd::AwaitWork, [hasEnded] {
        if (!hasEnded()) ProcessEnd::leaveRunning(hasEnded);
    });
}

// Waits without a limit until no worker uses the object any more. To avoid this wait, call endTransferThreads() first,
// and destroy the object only if it returns true. ICloudDisk::destroy() does so.
ICloudDiskBase::~ICloudDiskBase() {
    {
        std::lock_guard<std::mutex> lock(running().mutex);
        if (running().facade == this) {
            running().facade = nullptr;
            endTransferThreads();
        }
    }
    handleSleepControl(pages::AllowSleep);
    for (ThreadPool* pool : {&m_transThreadPool, &m_nonUpDownThreadPool, &m_scanThreadPool}) pool->waitForIdle();
    for (Turns* line : mountedLines()) line->bell.await([line] { return line->inWork().isEmpty(); });
    for (auto* loops : {&m_transTaskProcess, &m_nonUpDownTaskProcess, &m_scanTaskProcess}) qDeleteAll(*loops);
    qDeleteAll(m_mountTaskProcess);
}

void ICloudDiskBase::createAndStartTransTaskProcess(int type, int count, ThreadPool& pool,
                                                    std::vector<TaskProcessThread*>& loops, bool hold) {
    for (int index = 0; index < count; index++) {
        auto* const loop = new TaskProcessThread(type);
        loop->setPaused(hold);
        loops.push_back(loop);
        pool.enqueue([loop] { loop->run(); });
        CLOUD_LOG_PLAIN(level::info) << "start TransTaskProcessThread  index:" << index << " type:" << type
                                     << " threadid:" << loop->threadId();
    }
}

void ICloudDiskBase::createAndStartMountTaskProcess(int type, int count, ThreadPool& pool,
                                                    std::vector<TaskMountProcessThread*>& loops, bool isEnabled) {
    for (int index = 0; index < count; index++) {
        auto* const loop = new TaskMountProcessThread(type);
        loop->setEnabled(isEnabled);
        loops.push_back(loop);
        pool.enqueue([loop] { loop->run(); });
        CLOUD_LOG_PLAIN(level::info) << "start MountTaskProcessThread  index:" << index << " type:" << type
                                     << " threadid:" << loop->threadId();
    }
}

void ICloudDiskBase::ensureMountTaskProcessStarted() {
    std::lock_guard<std::mutex> lock(m_mountLoopLock);
    if (m_mountTaskProcessStarted.exchange(true)) return;
    for (const int type : {TaskMountProcessThread::Folders, TaskMountProcessThread::Uploads,
                           TaskMountProcessThread::Downloads, TaskMountProcessThread::FolderRepairs})
        createAndStartMountTaskProcess(type, 1, m_transThreadPool, m_mountTaskProcess, true);
}

bool ICloudDiskBase::endTransferThreads() {
    m_bulk->carryOutWaiting();  // else a "pause all" that the user has just clicked would be lost
    signalTransferThreads();
    TransferFacade::setCurrent(nullptr);  // not earlier: a scan that begins without the façade fails
    return awaitTransferThreads();
}

void ICloudDiskBase::signalTransferThreads() {
    endOfTransfers().begin();
    if (pacing) pacing->quit();
    queues().setClearUp(true);
    queues().setClearDown(true);
    MountTaskQueueManager::instance()->setUploadStopped(true);
    MountTaskQueueManager::instance()->setDownloadStopped(true);
    for (const auto* loops : {&m_transTaskProcess, &m_nonUpDownTaskProcess, &m_scanTaskProcess}) {
        for (TaskProcessThread* loop : *loops) {
            loop->setPaused(false);
            loop->setStopRequested(true);
        }
    }
    {
        std::lock_guard<std::mutex> lock(m_mountLoopLock);
        m_mountTaskProcessStarted = true;  // so that these loops aren't started now
        for (TaskMountProcessThread* loop : m_mountTaskProcess) loop->setStopRequested(true);
    }
    CFileUploadPreHandler::abortAllWaits();
}

bool ICloudDiskBase::awaitTransferThreads() {
    bool haveEnded = !pacing || pacing->wait(ulong(timeForTransfersEnd().count()));
    haveEnded = m_bulk->end(timeForTransfersEnd()) && haveEnded;
    for (Turns* line : mountedLines()) haveEnded = line->stop(timeForTransfersEnd()) && haveEnded;
    haveEnded = queues().stopAllPools() && haveEnded;  // also stops the queues
    for (ThreadPool* pool : {&m_transThreadPool, &m_nonUpDownThreadPool, &m_scanThreadPool})
        haveEnded = pool->stop(timeForTransfersEnd()) && haveEnded;
    CLOUD_LOG(level::critical) << "transfer threads stop signaled and drained(bounded).";
    return haveEnded;
}

// ---- limits and sleep ----

void ICloudDiskBase::setUploadTaskLimit(int count) {
    m_uploadTaskThreads = std::max(count, 0);
    if (count <= 0) return;  // then the ConsumerManager sets the limit by the processor's load
    queues().setUploadPoolLimit(false, count);
    CLOUD_LOG_PLAIN(level::info) << "apply upload task limit, tasks =" << count;
}
void ICloudDiskBase::setDownloadTaskLimit(int count) {
    m_downloadTaskThreads = std::max(count, 0);
    if (count <= 0) return;
    queues().setDownloadPoolLimit(false, count);
    CLOUD_LOG_PLAIN(level::info) << "apply download task limit, tasks =" << count;
}
void ICloudDiskBase::setDormancy(int on) {
    m_dormancy = on;
    if (!on) handleSleepControl(pages::AllowSleep);
}

void ICloudDiskBase::handleSleepControl(int flags) { pages::controlSleep(flags, m_powerRequest, m_powerRequestLock); }
