#include "base/files/cxfileinfo.h"
#include "base/refused.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "disk/clouddiskpdsmanager.h"
#include "disk/pdsorigin.h"
#include "disk/pdsupload.h"
#include "diskdownload.h"
#include "schedule/taskqueuemanager.h"
#include "schedule/transferfacade.h"

// Returns 0 or RapidUpload for success. If the service still has to be told that the upload is complete, another thread
// has taken over the run and does that.
qint64 CloudDiskPDSManager::uploadEx(QString lsid, const QMap<QString, QString>& params) {
    CloudDiskCache& cache = *CloudDiskCache::instance();
    const auto file = cache.getCloudFileByLsid(lsid);
    if (!file)
        return REFUSED(task::Failed) << (lsid.isEmpty() ? "lsid is empty" : ", cloudFile is null. lsid=") << lsid;
    CLOUD_LOG(level::info) << "start, lsid = " << lsid << ", fileId = " << file->getsid()
                           << ", name = " << file->getname();
    bool isOurs;  // false: the caller is a worker that has the run already
    const TaskRunPtr run = TaskRun::take(lsid, &isOurs);
    if (!run) return task::StopRequested;

    const qint64 code = upload(run, file, params);
    if (code == task::StopRequested && file->status == STATUS_UP_STOP)
        CloudDiskDb::instance()->deleteSliceUploadInfo(lsid);
    noteVideoCapture(*file, code, run->isMine());
    if (isOurs && run->isMine()) {
        run->end(code == task::RapidUpload ? task::Ok : code, STAGE_BEGUN);
        cache.updateUploadStatus(file);
        TransferFacade::current().pushH5LoadCurrentPage(lsid);
    }
    return code;
}

qint64 CloudDiskPDSManager::upload(const TaskRunPtr& run, const QSharedPointer<CloudFile>& file,
                                   const QMap<QString, QString>& params) {
    // If uploadBatchCreateFiles() has just created the upload, it has also checked that no other program uses the file.
    if (!file->isTransferUrlFromBatchCreateItf() && IsFileInUse(file->getlocalPath())) return task::FileInUse;
    if (!run->begin()) return task::StopRequested;
    CloudDiskCache::instance()->updateUploadStatus(file);
    TransferFacade::current().h5PushTransferCount();

    qint64 code = task::Failed;
    const auto client = getCloudNetEx(file, code, file->businessType);
    if (!client) return REFUSED(code) << " getCloudNetEx return failure ";
    PdsUpload way(run, file, client, params);
    code = way.go();
    if (code != task::Ok || way.isAtService()) return code;
    CloudNetUploadPDSResponse response = way.response();
    response.sliceQueue = nullptr;  // its list of parts belongs to `way`, which ends here
    TaskQueueManager::instance()->scheduleReportPdsUploadComplete(file, client, response, params);
    // The thread that reports uploads takes the run over, unless it was revoked just now.
    return run->isMine() ? task::StopRequested : task::Ok;
}

// Notes for the host whether captured videos were uploaded. If isEnd is false, the upload goes on, and nothing is noted
// yet.
void CloudDiskPDSManager::noteVideoCapture(const CloudFileBase& file, qint64 code, bool isEnd) {
    const bool isDone = code == task::Ok || code == task::RapidUpload;
    if (!isEnd || code == task::StopRequested) return;
    if (!isVideoCapture(file)) return;
    if (isDone)
        m_videoCapUpload = true;
    else if (!m_videoCapUpload)
        m_videoCapUploadErr = true;
}

qint64 CloudDiskPDSManager::download(QString lsid, std::function<void(unsigned int, unsigned int)>) {
    return downloadForDisk(lsid, [this](const QSharedPointer<CloudFile>& task) {
        const auto login = [this, task](qint64& code) { return getCloudNetEx(task, code, TypeOfTask); };
        return std::make_unique<PdsOrigin>(task->businessType, login);
    });
}
