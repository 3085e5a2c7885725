/*
 * Tells the rest of the program how a batch of downloads ended. Each run is handled according to
 * its own ending, while the error code is shared by the whole batch. The folder view and the
 * transfer counts are then updated once for all of them, not per file.
 */
#include "schedule/downloadends.h"

#include <QThread>

#include "base/host/hooks.h"
#include "base/log.h"
#include "cache/taskcodes.h"
#include "schedule/queues.h"
#include "schedule/retrytaskregistry.h"
#include "schedule/transferfacade.h"
#include "schedule/transfernotices.h"

namespace {

void afterSuccess(CloudFile& file) {
    const QString lsid = file.getlsid();
    if (queues().isClearDown())
        CLOUD_LOG(level::critical) << " download completed while clearDown=true (probably resumed after pause) |id="
                                   << file.id << " |name=" << file.getname() << " |lsid=" << lsid
                                   << " |businessType=" << file.businessType;
    // The download has succeeded, so its entry for a retry is dropped. afterFailure() leaves that
    // registry alone.
    RetryTaskRegistry::instance().Remove(lsid);
    openArrived(file);
}

void afterFailure(CloudFile& file, qint64 code) {
    file.openMode = 0;  // don't open it after a later success: the user no longer waits for it
    CLOUD_LOG(level::critical) << " name = " << file.getname() << ", sid = " << file.getsid()
                               << ", file was downloaded failure. err = " << code
                               << ", ThreadID = " << quint64(quintptr(QThread::currentThreadId()));
}

}  // namespace

void tellDownloadEnds(const QVector<TaskRunPtr>& runs, const QVector<Ending>& endings, qint64 code) {
    // endings[i] belongs to runs[i], so endings must be at least as long as runs.
    for (int i = 0; i < runs.size(); i++) {
        const auto file = runs[i]->task().staticCast<CloudFile>();
        if (endings[i] == Ending::Finished)
            afterSuccess(*file);
        else if (endings[i] == Ending::Failed)
            afterFailure(*file, code);
        else
            CLOUD_LOG(level::critical) << " id = " << file->id << ", name = " << file->getname()
                                       << ", downloading file failed. is canceled ";
        // Comes after afterSuccess() or afterFailure(), so openMode is already reset when the end
        // of a failed download is told. Other endings, such as a cancellation, are only logged.
        if (endings[i] == Ending::Finished || endings[i] == Ending::Failed) tellEndOfDownload(file, code);
    }
    // One finished file is enough for a refresh; a batch without any leaves the folder view as it
    // is.
    if (endings.contains(Ending::Finished)) RefreshCloudFolderUI();
    // Tell the pages the new counts. They also change after a pause: the task was pausing, and only now is paused.
    TransferFacade::current().h5PushTransferCount();
}
