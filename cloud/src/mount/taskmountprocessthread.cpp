/*
 * Runs the mounted drive's tasks. duty() tells a loop what to do for its thread type: folders and
 * repairs are handled in passes, while for uploads and downloads the loop keeps a queue open, and
 * that queue calls back with single ids. A download goes through work(), which takes the task's
 * run in takeReady() and lets dispatchTask() choose the action. Uploads that must wait for a
 * folder are parked, and the repair loop is woken to look after them.
 */
#include "mount/taskmountprocessthread.h"
#include "mount/drive.h"

#include "base/log.h"
#include "cache/taskcodes.h"
#include "mount/mounttaskqueuemanager.h"

static MountTaskQueueManager& queues() { return *MountTaskQueueManager::instance(); }

TaskMountProcessThread::TaskMountProcessThread(int threadType, QObject* parent)
    : WorkerLoop(parent), m_threadType(threadType) {}
TaskMountProcessThread::~TaskMountProcessThread() = default;

void TaskMountProcessThread::setEnabled(bool isEnabled) {
    // Set before the bell rings, because the woken loop reads this flag to decide whether it has
    // work.
    m_isEnabled = isEnabled;
    duty().bell.ring();
}

WorkerLoop::Duty TaskMountProcessThread::duty() {
    const auto duty = [this](void (TaskMountProcessThread::*pass)(), Bell& bell, auto hasWork,
                             std::chrono::milliseconds pause = {}) {
        const auto step = [this, pass] {
            (this->*pass)();
            // After each pass no task is current, so the id that dispatchTask() has set is
            // cleared.
            m_currentTaskId = -1;
        };
        // A disabled loop doesn't even ask for work.
        return Duty{step, bell, [this, hasWork] { return m_isEnabled && hasWork(); }, pause};
    };
    MountTaskQueueManager::Bells& bells = queues().bells;
    switch (m_threadType) {
        case Folders:
            return duty(&TaskMountProcessThread::nonUpDownHandle, bells.folders,
                        [] { return !queues().isNonUpDownQueueEmpty(); });
        case Uploads: return keepOpen(queues().uploads, bells.files, [this] { return isEnabled(); });
        case Downloads: return keepOpen(queues().downloads, bells.files, [this] { return isEnabled(); });
        case FolderRepairs:
            return duty(
                &TaskMountProcessThread::blockRepairHandle, bells.repairs,
                [] { return drive().book().hasParked() || !queues().blockRepairRequests().isEmpty(); },
                std::chrono::seconds(1));
        // With an unknown type the loop never has work. A bell is named only because a Duty needs
        // one.
        default: return {[] {}, bells.repairs, [] { return false; }};
    }
}

// Returns the task's run, or null if there is nothing to do now. An upload that has to wait for its folder is parked.
TaskRunPtr TaskMountProcessThread::takeReady(int id) {
    const FilePtr task = drive().at(id);
    const TaskRunPtr run = task ? TaskRun::take(drive(), task->getlsid()) : nullptr;
    // Only uploads are checked for a missing folder. Downloads and other tasks are returned as
    // soon as their run is taken.
    if (!run || task->operType != OperUpload || canRunTask(task)) return run;
    park(run);
    return nullptr;
}

void TaskMountProcessThread::work(int id) {
    // The run is held until dispatchTask() has returned, because the variable lasts for the whole
    // statement.
    if (const TaskRunPtr run = takeReady(id)) dispatchTask(run->task());
}

void TaskMountProcessThread::park(const TaskRunPtr& run) {
    run->park();
    queues().bells.repairs.ring();  // the repair loop checks whether the folder has a task
}

// If the upload has failed because its folder was deleted at the service, parks it until the folder is made again.
bool TaskMountProcessThread::waitsForNewFolder(const TaskRunPtr& run, qint64 code) {
    const CloudFileBase& task = *run->task();
    // The sign of a deleted folder is an empty psid together with a known plsid: makeAnewAbove()
    // clears the psid and leaves the link to the local folder task. A task without a plsid has no
    // folder to wait for.
    if (code == task::Ok || run->isRevoked() || !task.getpsid().isEmpty() || task.getplsid().isEmpty()) return false;
    park(run);
    return true;
}

void TaskMountProcessThread::dispatchTask(QSharedPointer<CloudFileBase> task) {
    m_currentTaskId = task->id.loadAcquire();
    const bool isFolder = task->nodeType == NodeFolder;
    // A folder to upload is created at the service, one to download on the local disk. Other kinds
    // of operation do nothing here.
    if (task->operType == OperUpload) isFolder ? createCloudDir(task) : upload(task);
    if (task->operType == OperDownload) isFolder ? createLocalDir(task) : download(task);
}

bool TaskMountProcessThread::canRunTask(QSharedPointer<CloudFileBase> task) {
    qint64 code;
    // Every way except Waits counts as ready. The code that wayOf() fills in isn't needed for this
    // answer.
    return task && drive().book().wayOf(task->getlsid(), code) != TaskBook::Way::Waits;
}

// The service has several codes for each of these errors.
bool TaskMountProcessThread::isDirLevelLimitError(int code) { return task::isTooDeep(code); }
bool TaskMountProcessThread::isSensitiveContentError(int code) { return task::isForbiddenName(code); }
bool TaskMountProcessThread::isInvalidNameError(int code) { return task::isInvalidName(code); }

QString TaskMountProcessThread::parentFolderPath(const QString& path) {
    // One slash at the end is dropped first, so "/a/b/" and "/a/b" both give "/a". For "/a" or "a"
    // the result is empty: qMax() turns the -1 of a missing slash into 0, where left() would
    // otherwise return the whole text.
    const QString whole = path.endsWith('/') ? path.chopped(1) : path;
    return whole.left(qMax(whole.lastIndexOf('/'), 0));
}
