#include "uploadends.h"

#include <QHash>

#include "base/async/guarded.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/sameness.h"
#include "core/timermanager.h"
#include "net/netclient.h"
#include "platform/lasting.h"
#include "schedule/taskprocessthread.h"
#include "schedule/transferfacade.h"
#include "schedule/transfernotices.h"

namespace {

// How often sendAgain() was called for each task (by lsid) since its last end(), except ends with ParentMissing.
Guarded<QHash<QString, int>>& spoiltUploads() { return lasting<spoiltUploads>(); }
void forgetSpoilt(const QVector<TaskRunPtr>& runs) {
    const auto times = spoiltUploads().hold();
    if (times->isEmpty()) return;
    for (const TaskRunPtr& run : runs) times->remove(run->task()->getlsid());
}

}  // namespace

static void forgetParts(const QVector<TaskRunPtr>& runs) {
    CloudDiskDb& db = *CloudDiskDb::instance();
    writeEach(db, runs, [&db](const TaskRunPtr& run) { return db.deleteSliceUploadInfo(run->task()->getlsid()); });
}

void UploadEnds::end(const QVector<TaskRunPtr>& runs, qint64 code) {
    for (const TaskRunPtr& run : runs) {
        if (const CloudFileBasePtr task = cache().at(run->task()->getlsid())) {
            cache().put(*task, CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc());
            cache().rows().withNextWrite({task, {CloudDiskDb::taskStartTime}});
        }
        run->task()->recordTimestamp("afterUploadComplete<bf>");
    }
    const QVector<Ending> endings = TaskRun::endAll(runs, code, STAGE_BEGUN);
    // If files have failed because their folder was deleted, another file in it may start them again. They keep their
    // number of tries. Otherwise, if somebody deletes the folder each time, they would be sent for ever.
    if (code != task::ParentMissing) forgetSpoilt(runs);
    // Delete the checkpoints only after it is stored that the uploads have ended. Otherwise, after a kill in between,
    // the files would be sent again.
    if (code == 0) forgetParts(runs);
    for (int i = 0; i < runs.size(); i++) m_ended.append({runs[i]->task(), code, endings[i]});
}

void UploadEnds::endSent(const QVector<TaskRunPtr>& runs) {
    QVector<TaskRunPtr> complete;
    for (const TaskRunPtr& run : runs) hasChanged(*run->task()) ? sendAgain(run) : complete.append(run);
    if (!complete.isEmpty()) end(complete, 0);
}

bool UploadEnds::hasChanged(const CloudFileBase& task) {
    const auto* const file = dynamic_cast<const CloudFile*>(&task);
    return file && !same::needsNoTransfer(*file, fileStamp(file->getlocalPath()));
}

void UploadEnds::sendAgain(const TaskRunPtr& run, qint64 code) {
    constexpr int MostInARow = 3, MsToFinishWriting = 2000;
    const CloudFileBasePtr file = run->task();
    const QString lsid = file->getlsid();
    if (++spoiltUploads().hold().value[lsid] >= MostInARow) return end({run}, code);
    CLOUD_LOG(level::warning) << "the file or its folder was changed while it was sent, it goes up again |lsid=" << lsid
                              << " |name=" << file->getname() << " |err=" << code;
    cache().modify(lsid, CloudDiskDb::status2, STAGE_BEGUN, true, false);
    run->giveBack();
    TimerManager::instance()->addTask(NetClient::pauseTime(MsToFinishWriting),
                                      [lsid] { cache().book().queueWhenReady({lsid}); });
}

UploadEnds::~UploadEnds() {
    QStringList folders;                      // those whose listings may have changed
    QHash<QString, CloudFileBasePtr> ofRoot;  // one task of each top folder, to update the folder once
    for (const Ended& ended : qAsConst(m_ended)) {
        CloudFileBase& task = *ended.task;
        if (const QString psid = task.getpsid(); !psid.isEmpty() && !folders.contains(psid)) folders.append(psid);
        TaskProcessThread(TaskProcessThread::Uploads).tellEndedUpload(ended.task, ended.code, ended.ending, true);
        task.recordTimestamp("afterUploadComplete<af>");
        CLOUD_LOG_PLAIN(level::info) << task.stageTimeToString();
        task.clearStageTimestamp();
        if (!goesOn(ended.ending, ended.code)) tellResult(task, ended.code);
        ofRoot[TaskProcessThread::uploadRootKey(ended.task)] = ended.task;
    }
    for (const CloudFileBasePtr& task : qAsConst(ofRoot)) cache().updateUploadStatus(task);
    if (folders.isEmpty()) return;
    TransferFacade& facade = TransferFacade::current();
    const int account = m_ended.first().task->accountId;
    m_isListedLater ? facade.listingsChange(account, folders) : facade.noticeH5PushListModify(account, -1, folders);
    facade.h5PushTransferCount();
}
