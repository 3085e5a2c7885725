#include <QFileInfo>

#include "base/log.h"
#include "cache/cache.h"
#include "cache/sameness.h"
#include "facade/iclouddiskbase.h"
#include "net/businesstype.h"
#include "transferbatch.h"
#include "uploadadmission.h"

bool ICloudDiskBase::checkLimit(const QString& localPath, int& count, int limit) {
    return upload::countFiles("checkLimit", localPath, count, limit);
}
bool ICloudDiskBase::checkLimitNt(const std::wstring& localPath, int& count, int limit) {
    return upload::countFiles("checkLimitNt", QString::fromStdWString(localPath), count, limit);
}

static bool isFinishedUpload(const FilePtr& task) {
    if (task->status == STATUS_UP_FINISH) return true;
    const auto folder = task.dynamicCast<CloudFolder>();
    return folder && folder->scanFinished == 1 && !folder->getsid().isEmpty() && folder->totalChildCount > 0 &&
           folder->totalChildCount == folder->finishedChildCount && folder->errorChildCount == 0;
}

// The task may have been cleared since, or its file changed when all of it was sent.
static bool isSame(const FilePtr& task) {
    if (cache().at(task->getlsid()) != task) return false;  // on the mounted drive the same id names another folder
    const auto file = task.dynamicCast<CloudFile>();
    return !file || file->status != STATUS_UP_COMMIT || same::isStampOf(*file, fileStamp(file->getlocalPath()));
}

// A folder may have taken the place of a file, or the other way round.
static bool isOfItsKind(const CloudFileBase& task) {
    return (task.nodeType == NodeFolder) == QFileInfo(task.getlocalPath()).isDir();
}

// Whoever asks for a folder again gets what is there by now: also what was added since, or stopped.
static void lookThroughAgain(const FilePtr& folder) {
    QVector<QString> stopped;
    for (const FilePtr& task : cache().book().below(folder->getlsid(), false)) {
        const auto file = task.dynamicCast<CloudFile>();
        const bool isThere =
            file && !file->getsid().isEmpty() && file->gettransferUrl().isEmpty() && file->currentSize >= file->size;
        if (task->status == STATUS_UP_STOP && !isThere) stopped.append(task->getlsid());
    }
    if (!stopped.isEmpty()) cache().delTransferList(stopped);
    cache().book().askScan(folder->getlsid());
}

// Another local file of the same name is no duplicate: the service gives it a name of its own.
bool ICloudDiskBase::hasUploadingTaskByDirectoryAndName(const QString& psid, const QString& name,
                                                        const QString& localPath, int businessType,
                                                        const QString& businessRootSid) {
    return !uploadUnderWay(psid, name, localPath, businessType, businessRootSid).isNull();
}

FilePtr ICloudDiskBase::uploadUnderWay(const QString& psid, const QString& name, const QString& localPath,
                                       int businessType, const QString& businessRootSid) {
    if (psid.isEmpty() || name.isEmpty()) return {};
    QVector<FilePtr> tasks;
    {
        std::lock_guard<std::mutex> lock(m_uploadingTaskLock);
        tasks = m_uploadingTask->named(psid, name);
    }
    for (const auto& folder : cache().book().rootFolders())  // which join the others with the end of their scan
        if (!tasks.contains(folder)) tasks.append(folder);
    for (const FilePtr& task : qAsConst(tasks)) {
        if (task->operType != OperUpload || task->getpsid() != psid || task->getname() != name) continue;
        if (!localPath.isEmpty() && task->getlocalPath() != localPath) continue;
        const bool isInSpace = task->businessType == businessType && task->getbusinessRootSid() == businessRootSid;
        if (businessType != AnySpace && !isInSpace) continue;
        if (!isSame(task)) continue;
        const int status = task->status;
        if (!task::isOver(status) && !isOfItsKind(*task)) {
            stopUpload(QVector<QString>{task->getlsid()}, false);
            continue;
        }
        if (isFinishedUpload(task)) {
            CLOUD_LOG_PLAIN(level::info) << "ignore finished duplicate upload task by m_uploadingTask, psid = " << psid
                                         << ", fileName = " << name << ", id = " << task->id << ", status = " << status;
            continue;
        }
        const bool isWaiting = status == STATUS_UP_WAIT && !localPath.isEmpty();
        if (isWaiting || status == STATUS_UP_RUN || status == STATUS_UP_COMMIT) {
            if (task->nodeType == NodeFolder) lookThroughAgain(task);
            return task;
        }
        if (status != STATUS_UP_PAUSE) continue;
        startUpload(QVector<QString>{task->getlsid()}, false);  // its row, and with it the id, may come later
        if (task->nodeType == NodeFolder) lookThroughAgain(task);
        CLOUD_LOG_PLAIN(level::info) << "resume paused duplicate upload task by m_uploadingTask, psid = " << psid
                                     << ", fileName = " << name << ", id = " << task->id;
        return task;
    }
    return {};
}

// An office program saves a document of the own drive again and again: only the last one is to go up.
bool ICloudDiskBase::delOfficeSameUploadTask(const QString& psid, const QString& name) {
    for (int id : cache().uploadList(m_h5currentUserId, false, false)) {
        const auto task = cache().getCloudFileById(id);
        const bool isOfDrive =
            task && task->businessType == PersonalSpace;  // the tops of other spaces have the same id
        if (!isOfDrive || task->getname() != name || task->getpsid() != psid) continue;
        const int status = task->status;
        if (status != STATUS_UP_RUN && status != STATUS_UP_WAIT && status != STATUS_UP_PAUSE) continue;
        stopUpload(QVector<int>{id}, false);
        // The caller uploads the file anew: the old transfer has to let go of it first.
        cache().book().awaitRun(task->getlsid(), std::chrono::seconds(2));
        break;
    }
    return true;
}
