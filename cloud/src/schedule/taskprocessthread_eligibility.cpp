#include <QMutex>
#include <chrono>

#include "base/host/hooks.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "net/businesstype.h"
#include "schedule/taskprocessthread.h"
#include "schedule/taskqueuemanager.h"

namespace {

using FilePtr = QSharedPointer<CloudFileBase>;

QString describe(const CloudFileBase& task) {
    return "| lsid=" + task.getlsid() + "| name=" + task.getname() + "| localpath=" + task.getlocalPath();
}

// A failure that the test itself has found. The task's run ends with it; without one, somebody else has decided.
void settle(const FilePtr& task, qint64 code, int& codeOut) {
    codeOut = int(code);
    if (const TaskRunPtr run = TaskRun::take(task->getlsid())) run->end(code);
}

// Tasks whose folder in a shared space has an id but no path yet. It may still come: a task is tested again and again
// meanwhile, of which one test a second counts.
class PathlessFolders {
public:
    bool isGivenUp(const QString& lsid) {
        constexpr auto timeBetweenTries = std::chrono::seconds(1);
        const auto now = std::chrono::steady_clock::now();
        QMutexLocker lock(&m_mutex);
        Tries& tries = m_tries[lsid];
        if (tries.count != 0 && now - tries.last < timeBetweenTries) return false;
        tries.last = now;
        if (++tries.count < MostTries) return false;
        m_tries.remove(lsid);
        return true;
    }
    void forget(const QString& lsid) {
        QMutexLocker lock(&m_mutex);
        m_tries.remove(lsid);
    }

private:
    static constexpr int MostTries = 10;
    struct Tries {
        int count = 0;
        std::chrono::steady_clock::time_point last;
    };
    QMutex m_mutex;
    QHash<QString, Tries> m_tries;
};
PathlessFolders& pathlessFolders() {
    static auto& only = *new PathlessFolders;
    return only;
}

// A folder that was made but whose id is lost: its row may still have it. Rows of other accounts, spaces or places
// name other folders.
void recoverServerId(const FilePtr& folder) {
    const auto isSame = [&folder](const QSharedPointer<CloudFolder>& row) {
        return row && row->id != -1 && !row->getsid().isEmpty() && row->operType == OperUpload &&
               row->accountId == folder->accountId && row->businessType == folder->businessType &&
               (folder->getpsid().isEmpty() || row->getpsid() == folder->getpsid());
    };
    CloudDiskDb& db = *CloudDiskDb::instance();
    QSharedPointer<CloudFolder> row = db.getFolderByLocalePath(folder->getlocalPath(), folder->getseqNo());
    if (!isSame(row)) row = db.getFolderByLocalePathWithSid(folder->getlocalPath());
    if (!isSame(row)) return;
    if (!row->getpsid().isEmpty()) folder->setpsid(row->getpsid());
    if (folder->getserverParentPath().isEmpty()) folder->setserverParentPath(row->getserverParentPath());
    if (!row->getbusinessRootSid().isEmpty()) folder->setbusinessRootSid(row->getbusinessRootSid());
    cache().book().folderExists(folder->getlsid(), row->getsid());
    CLOUD_LOG(level::info) << "recover parent sid from db| parent lsid=" << folder->getlsid()
                           << "| parent path=" << folder->getlocalPath() << "| sid=" << row->getsid();
}

}  // namespace

bool TaskProcessThread::isFinalCodeGroup1(int code) { return task::isTooDeep(code); }
bool TaskProcessThread::isFinalCodeGroup2(int code) { return task::isForbiddenName(code); }
bool TaskProcessThread::isFinalCodeGroup3(int code) { return task::isInvalidName(code); }

int TaskProcessThread::handleTask(QSharedPointer<CloudFileBase> task) {
    CLOUD_LOG(level::info) << "handleTask start |operType=" << task->operType << "|status=" << task->status;
    setCurrentTaskKey(task->getlsid());
    const bool isUpload = task->operType == OperUpload, isFolder = task->nodeType == NodeFolder;
    if ((!isUpload && task->operType != OperDownload) || (!isFolder && task->nodeType != NodeFile)) return 0;

    m_hasNoResult = false;
    const char* const stage = isUpload ? nullptr : isFolder ? "createLocalDir" : "down";
    if (stage) task->recordTimestamp(QString(stage) + "<BF>");
    const int code = isUpload ? (isFolder ? createCloudDirThenUpload(task) : upload(task))
                              : (isFolder ? createLocalDir(task) : download(task));
    if (stage) {
        task->recordTimestamp(QString(stage) + "<AF>");
        if (SpdlogBridge::getInstance().isWritten(level::info)) CLOUD_LOG(level::info) << task->stageTimeToString();
        task->clearStageTimestamp();
    }
    if (task->notifyFlag > 0 && !m_hasNoResult)
        (isUpload ? NotifyUploadResult : NotifyDownloadResult)(task->getsid(), task->getlocalPath(), code, {});
    isUpload ? cache().updateUploadStatus(task) : cache().updateDownloadStatus(task);
    CLOUD_LOG(level::info) << "handleTask end";
    return code;
}

bool TaskProcessThread::canRunTask(QSharedPointer<CloudFileBase> task, int& code) {
    return task && mayRun(task, code) != CanRun::WaitForFolder;
}

TaskProcessThread::CanRun TaskProcessThread::mayRun(const QSharedPointer<CloudFileBase>& task, int& code) {
    code = 0;
    if (isUploadDeleted(task)) return CanRun::Settled;
    if (task::isFinalOwnError(task->error)) {
        settle(task, task->error, code);
        return CanRun::Settled;
    }
    if (!task->getpsid().isEmpty()) return CanRun::Run;

    const FilePtr parent = cache().at(task->getplsid());
    if (!parent) {
        CLOUD_LOG(level::info) << "plsid = " << task->getplsid() << " not find!";
        return CanRun::WaitForFolder;
    }
    if (parent->getsid().isEmpty() && parent->status2 == STAGE_DONE) recoverServerId(parent);
    const QString psid = parent->getsid();
    if (psid.isEmpty()) {
        if (parent->error != 0) {
            settle(task, parent->error, code);
            return CanRun::Settled;
        }
        CLOUD_LOG(level::info) << "| it psid is empty, parent name=" << parent->getname() << describe(*task);
        return CanRun::WaitForFolder;
    }
    const int space = task->businessType;
    if (space == GroupSpace || space == FamilySpace) {
        if (parent->getserverFilePath().isEmpty()) {
            const bool isGivenUp = pathlessFolders().isGivenUp(task->getlsid());
            CLOUD_LOG(level::info) << "stale parent bookkeeping| base id = " << task->id << "| psid = " << psid;
            if (!isGivenUp) return CanRun::WaitForFolder;
            settle(task, task::StaleParent, code);
            return CanRun::Settled;
        }
        pathlessFolders().forget(task->getlsid());
    }
    if (!parent->getserverFilePath().isEmpty())
        cache().modify(task->getlsid(), CloudDiskDb::serverParentPath, parent->getserverFilePath(), true, false);
    cache().modify(task->getlsid(), CloudDiskDb::psid, psid, true, false);
    return CanRun::Run;
}

void TaskProcessThread::markDownloadFinished(QSharedPointer<CloudFileBase> task, bool setFinished) {
    if (!task) return;
    const QString lsid = task->getlsid();
    cache().modify(lsid, CloudDiskDb::status2, STAGE_DONE, true, false);
    cache().modify(lsid, CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc(), true, false);
    if (!setFinished) return;
    if (const TaskRunPtr run = TaskRun::take(lsid)) run->end(0);
}

void TaskProcessThread::markTaskFailed(QSharedPointer<CloudFileBase> task, qint64 error, bool markStage) {
    if (!task) return;
    if (const TaskRunPtr run = TaskRun::take(task->getlsid()))
        run->end(error, markStage ? int(STAGE_BEGUN) : TaskRun::StageUnchanged);
}

void TaskProcessThread::markChildUploadsFailed(QSharedPointer<CloudFileBase> folder, qint64 error) {
    if (!folder.dynamicCast<CloudFolder>() || error == 0) return;
    const auto isUnfinished = [](const FilePtr& child) {
        const task::State state = task::state(child->status);
        return child->operType == OperUpload && !task::isOver(state) &&
               !(state == task::State::Held && child->error != 0);
    };
    const QList<QString> children = cache().getChildsByLsid(folder->getlsid(), true, isUnfinished);
    if (children.isEmpty()) return;
    cache().modifyAll(children, CloudDiskDb::status, STATUS_UP_PAUSE);
    cache().modifyAll(children, CloudDiskDb::error, error);
}

bool TaskProcessThread::isUploadDeleted(QSharedPointer<CloudFileBase> task) { return isStoppedUpload(task); }

bool TaskProcessThread::isUploadStopped(QSharedPointer<CloudFileBase> task) {
    const auto isStopped = [](const FilePtr& record) {
        const int status = record->status;
        return status == STATUS_UP_PAUSE || status == STATUS_UP_STOP || status == STATUS_UP_PAUSING;
    };
    if (TaskQueueManager::instance()->isClearUp() || isStopped(task)) return true;
    const FilePtr root = cache().at(task->getsourceLsid());
    return root && isStopped(root);
}

QString TaskProcessThread::uploadRootKey(const QSharedPointer<CloudFileBase>& task) {
    if (!task) return {};
    const QString root = task->getsourceLsid();
    return root.isEmpty() ? task->getlsid() : root;
}

bool TaskProcessThread::isSmallUploadTask(const QSharedPointer<CloudFileBase>& task) {
    return task && !TaskQueueManager::isLimitedTask(task);
}
