/*
 * Clears away what interrupted transfers leave behind: partial files on the local disk, and slice
 * records in the database.
 */
#include "disk/partialfiles.h"

#include <QSet>

#include "base/files/cxfileinfo.h"
#include "cache/remotefile.h"
#include "cache/taskkeys.h"
#include "cache/taskstatus.h"
#include "db/clouddiskdb.h"
#include "platform/privacy.h"
#include "transfer/downloadinprogress.h"
#include "transfer/sliceplan.h"

// The path must end as partialDownloadPath() gives it for this task. A file under any other name
// stays, and so does that of a task without an id.
void removePartialFile(const CloudFileBase& download) {
    const QString path = download.getlocalPath();
    const bool isPartial = !download.getsid().isEmpty() && path.endsWith(partialDownloadPath({}, download));
    if (isPartial) CXFileInfo::CXRemoveFile(ownFileName(path));
}

void forgetSlicesLater(const QVector<CloudFileBasePtr>& files) {
    inParts(files, [](const QVector<CloudFileBasePtr>& part) {
        QVector<QString> downloads, uploads;
        for (const CloudFileBasePtr& task : part) {
            const auto file = task.dynamicCast<CloudFile>();
            if (!file) continue;
            const QString lsid = file->getlsid();
            if (file->operType == OperDownload && file->size >= defaultDownloadSliceSize) downloads.append(lsid);
            if (file->operType == OperUpload && remote::hasUploadId(*file)) uploads.append(lsid);
        }
        if (downloads.isEmpty() && uploads.isEmpty()) return;
        // The lambda holds copies of the ids, so it needs neither the tasks nor these local lists
        // when it runs.
        CloudDiskDb::instance()->addTask([downloads, uploads] {
            for (const QString& lsid : downloads) CloudDiskDb::instance()->deleteSliceDownloadInfo(lsid);
            for (const QString& lsid : uploads) CloudDiskDb::instance()->deleteSliceUploadInfo(lsid);
        });
    });
}

// A stopped download and one that still goes on can have the same path, and the stopped one may
// come first in the list. So all paths in use are collected before the first file is removed.
void removeForgottenPartialFiles(const QVector<CloudFileBasePtr>& all) {
    QVector<CloudFileBasePtr> stopped;
    QSet<QString> inUse;
    for (const CloudFileBasePtr& task : all) {
        if (task->operType != OperDownload || task->nodeType != NodeFile) continue;
        if (task->status == STATUS_DOWN_STOP)
            stopped.append(task);
        else if (!task::isOver(task->status))
            inUse.insert(task->getlocalPath());
    }
    for (const CloudFileBasePtr& task : qAsConst(stopped))
        if (!inUse.contains(task->getlocalPath())) removePartialFile(*task);
}
