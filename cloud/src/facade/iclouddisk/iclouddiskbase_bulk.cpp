// Commands for whole lists: "start all", "pause all" and "stop all".
#include <memory>

#include "../pages/listrows.h"
#include "../requests/commandtasks.h"
#include "base/async/processend.h"
#include "base/host/hooks.h"
#include "bulkcommands.h"
#include "cache/cache.h"
#include "facade/iclouddiskbase.h"
#include "mount/cloudmountcache.h"
#include "mount/mounttaskqueuemanager.h"
#include "schedule/queues.h"

using commands::Keys;
using commands::Tasks;

static Tasks unfinished(const Tasks& roots, int userId) {
    return filtered(roots, [=](const auto& task) { return task->accountId == userId && !task::isOver(task->status); });
}
static Keys unfinished(Direction direction, int userId) {
    return lsidsOf(unfinished(cache().book().listed(direction), userId));
}

static QVector<int> mountedTransfers(Direction direction, int userId) {
    return idsOf(unfinished(CloudMountCache::instance()->book().tops(direction), userId));
}
// Call this before the command itself. Then a "pause all" also pauses the tasks that running requests still add.
static void clickOnAll(Direction direction, bool isPause) {
    for (TaskBook* const book : {&cache().book(), &CloudMountCache::instance()->book()})
        book->clickAll(direction, isPause);
}

namespace {

// While such an object exists, the pages' buttons "start all" and "pause all" are disabled.
class ButtonsOff {
public:
    explicit ButtonsOff(const char* operation, const char* begins = "") : m_operation(operation) {
        const int count = ++ICloudDiskBase::m_asyncTransferOpInProgress;
        CLOUD_LOG(level::critical) << " " << m_operation << begins << ", ref asyncTransferOpCounter=" << count;
    }
    ~ButtonsOff() {
        const int count = --ICloudDiskBase::m_asyncTransferOpInProgress;
        CLOUD_LOG(level::critical) << " " << m_operation << " done, deref asyncTransferOpCounter=" << count;
    }

private:
    const char* const m_operation;
};

}  // namespace

// ---- start and pause ----

int ICloudDiskBase::startUploadAll() {
    const int userId = ownerOf(m_h5currentUserId);
    queues().setPauseUploadAll(false);
    clickOnAll(Direction::Up, false);
    m_bulk->inTurn(UploadList,
                   [this, userId, buttons = std::make_shared<ButtonsOff>("startUploadAll async", " start")]() mutable {
                       startUpload(unfinished(Direction::Up, userId), false);
                       startUpload(mountedTransfers(Direction::Up, userId), true);
                       buttons.reset();
                       ResetListUI(41, 7);
                   });
    return 0;
}

int ICloudDiskBase::pauseUploadAll() {
    const int userId = ownerOf(m_h5currentUserId);
    queues().setPauseUploadAll(true);
    clickOnAll(Direction::Up, true);
    ResetListUI(41, 7);
    m_bulk->inTurn(UploadList,
                   [this, userId, buttons = std::make_shared<ButtonsOff>("pauseUploadAll async", " start")]() mutable {
                       pauseUpload(unfinished(Direction::Up, userId), false);
                       pauseUpload(mountedTransfers(Direction::Up, userId), true);
                       buttons.reset();
                       ResetListUI(41, 7);
                   });
    return 0;
}

int ICloudDiskBase::startDownAll() {
    const int userId = ownerOf(m_h5currentUserId);
    const ButtonsOff buttons("startDownAll sync");
    clickOnAll(Direction::Down, false);
    startDown(unfinished(Direction::Down, userId), false);
    startDown(mountedTransfers(Direction::Down, userId), true);
    return 0;
}

int ICloudDiskBase::pauseDownAll() {
    const int userId = ownerOf(m_h5currentUserId);
    const ButtonsOff buttons("pauseDownAll sync");
    clickOnAll(Direction::Down, true);
    pauseDown(unfinished(Direction::Down, userId), false);
    pauseDown(mountedTransfers(Direction::Down, userId), true);
    return 0;
}

int ICloudDiskBase::startAll(int type) {
    if (type == UploadList) startUploadAll();
    if (type == DownloadList) startDownAll();
    return 0;
}
int ICloudDiskBase::pauseAll(int type) {
    if (type == UploadList) pauseUploadAll();
    if (type == DownloadList) pauseDownAll();
    return 0;
}

// ---- stop ----

int ICloudDiskBase::stopUploadAll() {
    const int userId = ownerOf(m_h5currentUserId);
    stopUpload(unfinished(Direction::Up, userId), false);
    stopUpload(mountedTransfers(Direction::Up, userId), true);
    return 0;
}
int ICloudDiskBase::stopDownAll() {
    const int userId = ownerOf(m_h5currentUserId);
    stopDown(unfinished(Direction::Down, userId), false);
    stopDown(mountedTransfers(Direction::Down, userId), true);
    return 0;
}
int ICloudDiskBase::stopFinishAll() {
    const int userId = ownerOf(m_h5currentUserId);
    stopFinish(cache().finishListNew(userId, QString()), false);
    stopFinish(CloudMountCache::instance()->finishListClear(userId), true);
    return 0;
}

namespace {

// Shuts the gates of this direction, so that no task gets a run. They open when the object is destroyed, or earlier if
// the user starts or requests a transfer.
class ShutGates {
public:
    explicit ShutGates(Direction direction) : m_isUpload(direction == Direction::Up) { set(true); }
    ~ShutGates() {
        set(false);
        if (m_isUpload) queues().setPauseUploadAll(false);
    }

private:
    void set(bool isStill) {
        if (m_isUpload) {
            queues().setClearUp(isStill);
            MountTaskQueueManager::instance()->setUploadStopped(isStill);
        } else {
            queues().setClearDown(isStill);
            MountTaskQueueManager::instance()->setDownloadStopped(isStill);
        }
    }
    const bool m_isUpload;
};

// Waits up to ten seconds until the transfers and scans of this direction have ended, except on threads that may be
// waiting for this one, for example in a hook (see awaitRuns()). Gives up earlier if the process is ending.
void awaitEnd(Direction direction) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds Turn(200), TimeBetweenTests(10);
    const auto end = Clock::now() + std::chrono::seconds(10);
    do {
        if (cache().book().awaitRuns(direction, Turn) && CloudMountCache::instance()->book().awaitRuns(direction, Turn))
            return;
    } while (Clock::now() < end && ProcessEnd::sleep(TimeBetweenTests));
    CLOUD_LOG(level::critical) << " timeout waiting for " << (direction == Direction::Up ? "upload" : "download")
                               << " tasks to stop";
}

}  // namespace

// Stops all uploads or all downloads, or clears the list of ended transfers. What the user requests on the disk after
// the click belongs to a new era and isn't stopped.
int ICloudDiskBase::stopAll(int type, const QVector<int>&) {
    if (type == UploadList || type == DownloadList) {
        const Direction direction = pages::directionOfList(type);
        const int userId = ownerOf(m_h5currentUserId);
        const ShutGates shutGates(direction);
        const Keys there = lsidsOf(unfinished(cache().book().closeEra(direction), userId));
        CloudMountCache::instance()->book().closeEra(direction);
        if (type == UploadList) {
            stopUpload(there, false);
            stopUpload(mountedTransfers(Direction::Up, userId), true);
        } else {
            stopDown(there, false);
            stopDown(mountedTransfers(Direction::Down, userId), true);
        }
        awaitEnd(direction);
    }
    if (type == FinishedList) stopFinishAll();
    h5PushTransferCount();
    return 0;
}
