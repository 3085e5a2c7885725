#include "cache/uploadrecord.h"

#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "cache/taskstatus.h"

CloudFileBasePtr newUpload(const QFileInfo& local, int accountId) {
    CloudFileBasePtr task;
    if (local.isDir()) {
        task = QSharedPointer<CloudFolder>::create();
    } else {
        task = QSharedPointer<CloudFile>::create();
        task->size = local.size();
    }
    task->operType = OperUpload;
    task->accountId = accountId;
    task->setname(local.fileName());
    task->setlocalPath(local.filePath());
    task->settaskStartTime(QDateTime::currentDateTimeUtc());
    task->status = STATUS_UP_WAIT;
    return task;
}
