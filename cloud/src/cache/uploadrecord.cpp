#include "cache/uploadrecord.h"

#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "cache/taskstatus.h"
#include "platform/filetruth.h"

CloudFileBasePtr newUpload(const QFileInfo& local, int accountId) {
    CloudFileBasePtr task;
    const FileStamp file = fileStamp(local.filePath());
    if (!file.exists() && local.isDir()) {
        task = QSharedPointer<CloudFolder>::create();
    } else {
        task = QSharedPointer<CloudFile>::create();
        task->size = qMax<qint64>(file.size, 0);
    }
    task->operType = OperUpload;
    task->accountId = accountId;
    task->setname(local.fileName());
    task->setlocalPath(local.filePath());
    task->settaskStartTime(QDateTime::currentDateTimeUtc());
    task->status = STATUS_UP_WAIT;
    return task;
}
