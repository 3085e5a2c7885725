#include "uploadends.h"

#include "base/host/hooks.h"
#include "base/log.h"
#include "cache/cache.h"
#include "schedule/taskprocessthread.h"
#include "schedule/transferfacade.h"

static void forgetParts(const QVector<TaskRunPtr>& runs) {
    CloudDiskDb& db = *CloudDiskDb::instance();
    writeEach(db, runs, [&db](const TaskRunPtr& run) { return db.deleteSliceUploadInfo(run->task()->getlsid()); });
}

void UploadEnds::end(const QVector<TaskRunPtr>& runs, qint64 code) {
    for (const TaskRunPtr& run : runs) {
        cache().modify(run->task()->getlsid(), CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc(), true, false);
        run->task()->recordTimestamp("afterUploadComplete<bf>");
    }
    const QVector<Ending> endings = TaskRun::endAll(runs, code, STAGE_BEGUN);
    if (code == 0) forgetParts(runs);  // after their ends are stored: a kill in between would have them sent once more
    for (int i = 0; i < runs.size(); i++) m_ended.append({runs[i]->task(), code, endings[i]});
}

UploadEnds::~UploadEnds() {
    QStringList folders;  // whose listings have changed
    for (const Ended& ended : qAsConst(m_ended)) {
        CloudFileBase& task = *ended.task;
        if (const QString psid = task.getpsid(); !psid.isEmpty() && !folders.contains(psid)) folders.append(psid);
        TaskProcessThread(TaskProcessThread::Uploads).tellEndedUpload(ended.task, ended.code, ended.ending, true);
        task.recordTimestamp("afterUploadComplete<af>");
        if (SpdlogBridge::getInstance().isWritten(level::info)) CLOUD_LOG_PLAIN(level::info) << task.stageTimeToString();
        task.clearStageTimestamp();
        if (task.notifyFlag > 0) NotifyUploadResult(task.getsid(), task.getlocalPath(), ended.code, {});
    }
    if (folders.isEmpty()) return;
    TransferFacade::current().noticeH5PushListModify(m_ended.first().task->accountId, -1, folders);
    TransferFacade::current().h5PushTransferCount();
}
