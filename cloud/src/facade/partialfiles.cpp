/*
 * Clears up after downloads: partial files on the local disk and the records of their slices in
 * the database.
 */
#include "partialfiles.h"

#include <QSet>

#include "base/files/cxfileinfo.h"
#include "cache/taskstatus.h"
#include "db/clouddiskdb.h"
#include "transfer/downloadinprogress.h"
#include "transfer/sliceplan.h"

void removePartialFile(const CloudFileBase& download) {
    const QString path = download.getlocalPath();
    // The path must end as partialDownloadPath() builds it for this download. A file under any
    // other name is left alone.
    const bool isPartial = !download.getsid().isEmpty() && path.endsWith(partialDownloadPath({}, download));
    if (isPartial) CXFileInfo::CXRemoveFile(path);
}

void forgetSlicesLater(const QVector<CloudFileBasePtr>& downloads) {
    QVector<QString> sliced;
    for (const CloudFileBasePtr& file : downloads)
        if (file->size >= defaultDownloadSliceSize) sliced.append(file->getlsid());
    if (sliced.isEmpty()) return;
    // The job holds copies of the lsids, so it doesn't need the tasks when it runs.
    CloudDiskDb::instance()->addTask([sliced] {
        for (const QString& lsid : sliced) CloudDiskDb::instance()->deleteSliceDownloadInfo(lsid);
    });
}

void removeForgottenPartialFiles(const QVector<CloudFileBasePtr>& all) {
    QVector<CloudFileBasePtr> stopped;
    // Both lists are completed before anything is removed, because an unfinished task further down
    // may use the same path as a stopped one.
    QSet<QString> inUse;
    for (const CloudFileBasePtr& task : all) {
        if (task->operType != OperDownload || task->nodeType != NodeFile) continue;
        if (task->status == STATUS_DOWN_STOP) stopped.append(task);
        else if (!task::isOver(task->status)) inUse.insert(task->getlocalPath());
    }
    for (const CloudFileBasePtr& task : qAsConst(stopped))
        if (!inUse.contains(task->getlocalPath())) removePartialFile(*task);
}
