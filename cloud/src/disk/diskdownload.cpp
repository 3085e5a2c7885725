/*
 * Finds the task's record, takes its run and lets a DownloadRun fetch the bytes from the origin
 * that originOf makes for this task.
 */
#include "diskdownload.h"

#include "base/refused.h"
#include "cache/cache.h"
#include "cache/taskcodes.h"
#include "schedule/downloadends.h"
#include "schedule/transferfacade.h"

qint64 downloadForDisk(const QString& lsid, const OriginOf& originOf) {
    const auto task = cache().getCloudFileByLsid(lsid);
    if (!task) return REFUSED(task::Failed) << " lsid = " << lsid << ", CloudFile struct was got failure.";
    bool isOurs;  // false: the caller is a worker that has the run already
    const TaskRunPtr run = TaskRun::take(lsid, &isOurs);
    if (!run || !run->begin()) {
        CLOUD_LOG(level::critical) << " name = " << task->getname()
                                   << ", status is not STATUS_DOWN_WAIT, err = " << task->status;
        // No run at all is a failure, but a run that refuses to begin is reported as a stop.
        return run ? task::StopRequested : task::Failed;
    }
    CLOUD_LOG(level::info) << "start, lsid = " << lsid << ", fileId = " << task->getsid()
                           << ", name = " << task->getname();
    // Changes only the record. The row is written with the next stage, or when the run ends.
    cache().modify(lsid, CloudDiskDb::status2, STAGE_BEGUN, false, false);
    TransferFacade::current().h5PushTransferCount();
    // The temporary origin lives until go() returns, so DownloadRun may hold a reference to it.
    // originOf must not return null. Without tellDownloadEnds, receive() gives even a small file
    // its final name before it returns.
    const qint64 code = DownloadRun(run, task, *originOf(task), isOurs ? nullptr : tellDownloadEnds).go();
    if (code != task::Ok && code != task::StopRequested)
        CLOUD_LOG(level::critical) << " name = " << task->getname() << ", sid = " << task->getsid()
                                   << ", lsid = " << lsid << ", file was downloaded failure. err = " << code
                                   << ", status = " << task->status << ", status2 = " << task->status2;
    // A worker's run stays open here: after Ok, a small file may still be queued for its name, and
    // its Arrival holds the run.
    if (isOurs) run->end(code, STAGE_BEGUN);
    CLOUD_LOG(level::info) << "end, lsid = " << lsid << ", fileId = " << task->getsid()
                           << ", name = " << task->getname();
    return code;
}
