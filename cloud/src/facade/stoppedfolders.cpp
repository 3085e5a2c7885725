#include "stoppedfolders.h"

#include "cache/cache.h"

void saveShrunkRoots(const TaskBook::Tasks& stoppedFiles) {
    QSet<QString> roots;
    for (const CloudFileBasePtr& file : stoppedFiles) roots.insert(file->getsourceLsid());
    QVector<TaskRows::Due> rows;
    for (const QString& lsid : qAsConst(roots))
        if (const CloudFileBasePtr root = cache().at(lsid); root && root->operType == OperUpload)
            rows.append({root, {CloudDiskDb::size}});
    cache().rows().later(rows);
}

void normalizeTransferProgress(qint64& current, qint64& total) {
    current = qMax<qint64>(current, 0);
    total = qMax<qint64>(total, 0);
    if (total > 0)
        current = qMin(current, total);
    else
        total = current;
}

qint64 taskTotalSize(const CloudFileBase& task) {
    return task.fixedTotalSize > 0 ? task.fixedTotalSize : task.size;
}

bool isDownloadFolderComplete(const CloudFolder& folder) {
    const bool isCandidate = folder.operType == OperDownload && folder.status == STATUS_DOWN_STOP &&
                             folder.status2 == STAGE_DONE && folder.getsourceLsid().isEmpty() &&
                             folder.scanFinished == 1 && folder.errorChildCount == 0;
    const int expected = folder.totalFileCount >= 1 ? folder.totalFileCount : folder.totalChildCount;
    if (!isCandidate || expected <= 0 || folder.finishedChildCount < expected) return false;
    qint64 current = folder.currentSize, total = taskTotalSize(folder);
    normalizeTransferProgress(current, total);
    return current >= total;
}

// ---- snapshots ----

namespace {

struct Snapshot {
    qint64 currentSize;
    int result;
    bool isShown;
};

Snapshot ofUpload(const QSharedPointer<CloudFolder>& folder) {
    const qint64 total = folder->size;
    qint64 finished = qMax<qint64>(cache().calcuUploadFinishSizeRecurce(folder), 0);
    if (total > 0) finished = qMin(finished, total);
    if (finished == 0) return {0, STAGE_FAILED, false};
    return {finished, total > 0 && finished >= total ? STAGE_DONE : STAGE_PARTLY, true};
}

Snapshot ofDownload(const CloudFolder& folder) {
    qint64 current = folder.currentSize, total = taskTotalSize(folder);
    normalizeTransferProgress(current, total);
    const bool hasProgress = current > 0 || folder.finishedChildCount > 0 || folder.errorChildCount > 0;
    if (isDownloadFolderComplete(folder)) return {current, STAGE_DONE, hasProgress};
    return {current, hasProgress ? STAGE_PARTLY : STAGE_FAILED, hasProgress};
}

}  // namespace

void keepSnapshots(const TaskBook::Tasks& stoppedFolders) {
    QVector<TaskRows::Due> rows;
    for (const CloudFileBasePtr& task : stoppedFolders) {
        const auto folder = task.dynamicCast<CloudFolder>();
        if (!folder) continue;
        const Snapshot snapshot = folder->operType == OperDownload ? ofDownload(*folder) : ofUpload(folder);
        const QString lsid = folder->getlsid();
        cache().book().setCurrentSize(lsid, snapshot.currentSize);
        cache().modify(lsid, CloudDiskDb::status2, snapshot.result, false, false);
        if (snapshot.isShown) cache().modify(lsid, CloudDiskDb::showInFinishList, 1, false, false);
        rows.append({folder,
                     {CloudDiskDb::size, CloudDiskDb::currentSize, CloudDiskDb::status2, CloudDiskDb::showInFinishList,
                      CloudDiskDb::status}});
    }
    cache().rows().now(rows);
}
