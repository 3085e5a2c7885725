#include <QFileInfo>

#include "base/files/cxfileinfo.h"
#include "base/host/hooks.h"
#include "base/log.h"
#include "cache/taskcodes.h"
#include "mount/cloudmountpdsmanager.h"
#include "mount/drive.h"
#include "mount/mounttaskqueuemanager.h"
#include "mount/taskmountprocessthread.h"
#include "mounteddownloads.h"
#include "net/businesstype.h"
#include "schedule/downloadplace.h"
#include "schedule/taskqueuemanager.h"
#include "schedule/transferfacade.h"
#include "schedule/transfernotices.h"
#include "transfer/quicksend.h"
#include "transfer/targetfolder.h"

namespace {

enum BatchToast { AllDownloaded = 1005, SomeFailed = 1006, AllFailed = 1007 };

TransferFacade& facade() { return TransferFacade::current(); }

// Why a file can't go up; 0: it can.
qint64 codeBefore(const CloudFileBase& file) {
    qint64 code;
    if (drive().book().wayOf(file.getlsid(), code) != TaskBook::Way::Closed) return task::Ok;
    return task::isFinalOwnError(file.error) ? code : task::ofFileBelow(code);
}

// This drive names the folder, and the file in it.
void tellOfLargeUpload(const CloudFile& file, qint64 code) {
    const QString folder = QFileInfo(file.getlocalPath()).absolutePath();
    tellOfLargeFile(file, folder, file.getname(), file.size, code);
}

void logFailure(const char* what, const CloudFileBase& file, qint64 code) {
    CLOUD_LOG(level::critical) << " id = " << file.id << ", name = " << file.getname() << what << code;
}

}  // namespace

// ---- up ----

void TaskMountProcessThread::upHandle() {
    if (const int id = MountTaskQueueManager::instance()->takeUploadNow()) work(id);
}

// Small files hardly do more than wait for the service's answers, so more of them are under way than there are loops.
void TaskMountProcessThread::upHandleAside() {
    constexpr int MostAside = 6;  // others need the threads, too
    Guarded<QSet<int>>& aside = MountTaskQueueManager::instance()->aside;
    const int id = MountTaskQueueManager::instance()->takeUploadNow();
    const auto file = drive().getCloudFileById(id);
    const int limit = std::min(MostAside, TaskQueueManager::instance()->uploadPoolSize(false));
    if (!file || file->size > largestQuickSend || aside->size() >= limit) return work(id);
    aside->insert(id);
    const std::shared_ptr<void> place(&aside, [&aside, id](void*) { aside->remove(id); });
    TaskQueueManager::instance()->scheduleGenericTask([id, place] { TaskMountProcessThread(Uploads).work(id); },
                                                      "smallMountedUpload");
}

int TaskMountProcessThread::upload(QSharedPointer<CloudFileBase> task) {
    const auto file = task.dynamicCast<CloudFile>();
    const TaskRunPtr run = file ? TaskRun::take(drive(), file->getlsid()) : nullptr;
    if (!run) return task::StopRequested;

    const int id = file->id;
    qint64 code = codeBefore(*file);
    const bool isTransferred = code == task::Ok;
    if (isTransferred) code = CloudMountPDSManager::instance()->uploadEx(id);
    if (code == task::UploadStopped) {
        run->end(code);
        drive().deleteDB(id);
        return task::Ok;
    }
    if (isTransferred && waitsForNewFolder(run, code)) return task::Ok;
    if (code == task::RapidUpload) code = task::Ok;
    if (code == task::NameRefusedByDrive && isNameExceedMaxLength(file->getname())) code = task::NameTooLong;
    const Ending ending = drive().end(run, code);
    if (ending == Ending::Finished) {
        tellOfLargeUpload(*file, code);
        facade().pushH5MountLoadCurrentPage(id);
        if (file->businessType == SafeBoxSpace) drive().deleteDB(id);
        facade().h5PushTransferCount();
    }
    if (ending != Ending::Failed) return task::Ok;

    logFailure(", uploading file failed. error = ", *file, code);
    if (isTransferred) tellOfLargeUpload(*file, code);
    if (code == task::DriveChanged) {
        static std::atomic<bool> wasPushed{false};
        if (!wasPushed.exchange(true)) facade().pushH5MountLoadCurrentPage(id);
        facade().pushH5MountToastCurrentPage(task::DriveChanged);
    }
    facade().h5PushTransferCount();
    return int(code);
}

// ---- down ----

void TaskMountProcessThread::downHandle() {
    if (const int id = MountTaskQueueManager::instance()->takeDownloadNow()) work(id);
}

int TaskMountProcessThread::download(QSharedPointer<CloudFileBase> task) {
    const auto file = task.dynamicCast<CloudFile>();
    const TaskRunPtr run = file ? TaskRun::take(drive(), file->getlsid()) : nullptr;
    if (!run) return file ? int(task::StopRequested) : int(task::Failed);

    drive().goOnWithBatch(file->getseqNo());
    const bool isKnown = takesSmallFiles(QFileInfo(file->getlocalPath()).absolutePath());
    qint64 code = isKnown ? qint64(task::Ok) : preparePlace(drive(), *file);
    if (code == task::Ok)
        code = CloudMountPDSManager::instance()->download(file->id, [](unsigned int, unsigned int) {});
    if (code == result::NoRoomForFile)
        if (const qint64 reason = preparePlace(drive(), *file)) code = reason;
    if (code == task::Ok && !run->isMine()) return task::Ok;  // handed over to those who see it through to the disk
    const Ending ending = drive().end(run, code);
    tellMountedDownloads({run}, {ending}, code);
    return ending == Ending::Failed ? int(code) : int(task::Ok);
}

void tellMountedDownloads(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code) {
    QSet<QString> batches;
    for (int i = 0; i < runs.size(); i++) {
        if (endings[i] == Ending::Released) continue;
        const auto file = runs[i]->task().staticCast<CloudFile>();
        if (endings[i] == Ending::Failed) logFailure(", downloading file failed. error = ", *file, code);
        endings[i] == Ending::Finished ? openArrived(*file) : void(file->openMode = 0);
        batches.insert(file->getseqNo());
    }
    for (const QString& batch : qAsConst(batches)) TaskMountProcessThread::tellOfBatch(batch);
    for (int i = 0; i < runs.size(); i++)
        if (endings[i] == Ending::Finished && runs[i]->task()->businessType == SafeBoxSpace)
            drive().deleteDB(runs[i]->task()->id);
    if (endings.contains(Ending::Finished)) RefreshCloudFolderUI();
    if (!batches.isEmpty()) facade().h5PushTransferCount();
}

void TaskMountProcessThread::tellOfBatch(const QString& seqNo) {
    if (!drive().getDownLoadSeqNo().contains(seqNo) || !drive().hasBatchEnded(seqNo)) return;
    int total = 0, failed = 0, succeeded = 0;
    drive().getCacheDownLoadDetailesBySeqNo(seqNo, total, failed, succeeded);
    bool isWhole = true;
    if (total == 0 || total != failed + succeeded || !drive().takeBatchEnd(seqNo, isWhole)) return;
    const BatchToast toast = failed == total ? AllFailed : failed || !isWhole ? SomeFailed : AllDownloaded;
    facade().pushH5MountToastCurrentPage(toast);
}
