#include "base/log.h"
#include "cache/cache.h"
#include "cache/folderstatscounter.h"
#include "cache/taskcodes.h"
#include "schedule/taskprocessthread.h"
#include "schedule/taskqueuemanager.h"
#include "schedule/transferfacade.h"

namespace {

int childCount(const QString& folder) {
    const auto counts = [](const QSharedPointer<CloudFileBase>& task) {
        return task->status != STATUS_UP_STOP && task->status != STATUS_DOWN_STOP;
    };
    return cache().getChildsByLsid(folder, true, counts).size();
}

qint64 expand(const QSharedPointer<CloudFolder>& folder, bool isUpload) {
    const QString stage = isUpload ? "uploadCreateDirEx" : "downloadDir";
    folder->recordTimestamp(stage + "<bf>");
    TransferFacade& facade = TransferFacade::current();
    const qint64 code = isUpload ? facade.uploadCreateDirEx(folder, folder->h5CatalogType, folder->isOfficeFile,
                                                            folder->getSessionId(), {})
                                 : facade.downloadDir(folder);
    folder->recordTimestamp(stage + "<af>");
    return code;
}

}  // namespace

void TaskProcessThread::scanHandle() {
    const QString key = TaskQueueManager::instance()->takeScanTaskNow();  // another loop may have been faster
    if (key.isEmpty()) return;
    const auto folder = cache().getCloudFolderByLsid(key);
    if (!folder) {
        if (!cache().at(key)) CLOUD_LOG(level::critical) << " lsid = " << key << ", CloudFile struct was got failure";
        return;
    }
    const TaskScanPtr scan = cache().book().beginScan(key);
    if (!scan) return;  // paused, stopped or done in the meantime, or in other hands: its end asks for another scan
    setCurrentTaskKey(key);

    const bool isUpload = folder->operType == OperUpload;
    const char* const name = isUpload ? "UploadScan" : "DownloadScan";
    CLOUD_LOG(level::critical) << name << "Start, lsid = " << key << ", name = " << folder->getname();
    qint64 code = task::codeOf([&] { return expand(folder, isUpload); });
    bool isComplete = code == 0 || (code == task::NothingToDownload && !isUpload);
    if (isComplete) FolderStatsCounter::recountChildren(folder);
    if (isComplete && !cache().rows().flush()) {  // what was found is stored before it counts as complete
        CLOUD_LOG(level::critical) << " lsid = " << key << ", what the scan found can't be stored";
        isComplete = false;
        code = task::DiskFull;
    }
    if (!isComplete && scan->isRevoked()) code = task::ScanBrokenOff;  // no failure, whatever it met on its way out
    // One step holds the folder and all below it. A start that comes now finds it so, and isn't undone by anything.
    cache().book().endScan(scan, isComplete ? 0 : code);
    if (!isUpload && code != task::NothingToDownload) cache().updateDownloadStatus(folder);
    folder->recordTimestamp(QString(isUpload ? "uploadCreateDirEx" : "downloadDir") + (code == 0 ? "<af1>" : "<af2>"));
    CLOUD_LOG(level::critical) << folder->stageTimeToString();
    folder->clearStageTimestamp();
    CLOUD_LOG(level::critical) << name << "Finish, lsid = " << key << ", result =" << code
                               << ", name = " << folder->getname()
                               << ", totalChild =" << (code == 0 ? childCount(key) : 0);
}
