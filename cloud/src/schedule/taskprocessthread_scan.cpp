#include "base/log.h"
#include "base/refused.h"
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

const char* nameOf(bool isUpload) { return isUpload ? "UploadScan" : "DownloadScan"; }

qint64 expand(const QSharedPointer<CloudFolder>& folder, bool isUpload) {
    CLOUD_LOG(level::critical) << nameOf(isUpload) << "Start, lsid = " << folder->getlsid()
                               << ", name = " << folder->getname();
    const QString stage = isUpload ? "uploadCreateDirEx" : "downloadDir";
    folder->recordTimestamp(stage + "<bf>");
    TransferFacade& facade = TransferFacade::current();
    const qint64 code = isUpload ? facade.uploadCreateDirEx(folder, folder->h5CatalogType, folder->isOfficeFile,
                                                            folder->getSessionId(), {})
                                 : facade.downloadDir(folder);
    folder->recordTimestamp(stage + "<af>");
    return code;
}

bool isComplete(qint64 code, bool isUpload) {
    return code == task::Ok || (code == task::NothingToDownload && !isUpload);
}

// Scans the folder and stores what was found. If that can't be stored, the scan has failed.
qint64 expandAndStore(const QSharedPointer<CloudFolder>& folder, bool isUpload) {
    const qint64 code = expand(folder, isUpload);
    if (!isComplete(code, isUpload)) return code;
    FolderStatsCounter::recountChildren(folder);
    if (cache().rows().flush()) return code;
    return REFUSED(task::DiskFull) << " lsid = " << folder->getlsid() << ", what the scan found can't be stored";
}

}  // namespace

void TaskProcessThread::scanHandle() {
    const QString key = TaskQueueManager::instance()->takeScanTaskNow();  // empty if another loop was faster
    if (key.isEmpty()) return;
    const auto folder = cache().getCloudFolderByLsid(key);
    if (!folder) return cache().at(key) ? void() : TransferFacade::current().scanMounted(key);
    setCurrentTaskKey(key);
    const bool isUpload = directionOf(*folder) == Direction::Up;
    const TaskScanPtr scan = cache().book().beginScan(key);
    if (!scan) return;  // paused, stopped, or another loop is scanning it, for example
    // No exception may leave this function before endScan(), because other threads wait for the scan's end.
    qint64 code = task::codeOf([&] { return expandAndStore(folder, isUpload); });
    const bool isWhole = isComplete(code, isUpload);
    if (!isWhole && scan->isRevoked()) code = task::ScanBrokenOff;  // it was broken off, and hasn't failed
    // If the scan has failed, endScan() also pauses what waits or runs in the folder, or lets it fail. A separate call
    // for that could come too late, and undo a new start by the user.
    cache().book().endScan(scan, isWhole ? 0 : code);
    if (!isUpload && code != task::NothingToDownload) cache().updateDownloadStatus(folder);
    folder->recordTimestamp(QString(isUpload ? "uploadCreateDirEx" : "downloadDir") + (code == 0 ? "<af1>" : "<af2>"));
    CLOUD_LOG(level::critical) << folder->stageTimeToString();
    folder->clearStageTimestamp();
    CLOUD_LOG(level::critical) << nameOf(isUpload) << "Finish, lsid = " << key << ", result =" << code
                               << ", name = " << folder->getname()
                               << ", totalChild =" << (code == 0 ? childCount(key) : 0);
}
