/*
 * Makes the record of a new upload from what the disk shows, and later tells whether a record
 * still fits its path, so makeUploads() can keep or replace the task.
 */
#include "cache/uploadrecord.h"

#include "base/records/cloudfile.h"
#include "base/records/cloudfolder.h"
#include "cache/sameness.h"
#include "cache/taskstatus.h"
#include "platform/filetruth.h"

CloudFileBasePtr newUpload(const QFileInfo& local, int accountId) {
    CloudFileBasePtr task;
    const FileStamp now = fileStamp(local.filePath());
    // A path that doesn't exist isn't a folder either, so it gets a file record.
    if (!now.exists() && local.isDir()) {
        task = QSharedPointer<CloudFolder>::create();
    } else {
        const auto file = QSharedPointer<CloudFile>::create();
        file->size = qMax<qint64>(now.size, 0);
        same::noteStamp(*file, now);
        task = file;
    }
    task->operType = OperUpload;
    task->accountId = accountId;
    task->setname(local.fileName());
    task->setlocalPath(local.filePath());
    same::noteFolder(*task);
    task->settaskStartTime(QDateTime::currentDateTimeUtc());
    task->status = STATUS_UP_WAIT;
    return task;
}

bool fitsLocalPath(const CloudFileBase& upload) {
    const bool isFolder = upload.nodeType == NodeFolder;
    // For the same reason, a file's record still fits a missing path, but a folder's doesn't.
    return isFolder == QFileInfo(upload.getlocalPath()).isDir() && !(isFolder && same::hasOtherFolder(upload));
}
