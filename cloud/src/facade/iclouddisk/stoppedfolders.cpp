#include "stoppedfolders.h"

#include <algorithm>

#include "../requests/commandtasks.h"
#include "cache/cache.h"
#include "listedtasks.h"

void saveShrunkRoots(const TaskBook::Tasks& stoppedFiles) {
    QVector<TaskRows::Due> rows;
    for (const QString& lsid : mapped<QSet<QString>>(stoppedFiles, &CloudFileBase::getsourceLsid))
        if (const CloudFileBasePtr root = cache().at(lsid); root && root->operType == OperUpload)
            rows.append({root, {CloudDiskDb::size}});
    cache().rows().later(rows);
}

// ---- how much of a stopped folder has arrived ----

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

// Needed because the folder's own count of finished files includes stopped ones.
bool hasArrived(const CloudFileBasePtr& task) {
    return task->nodeType == NodeFile && task->status == STATUS_DOWN_FINISH;
}

Snapshot ofDownload(const QSharedPointer<CloudFolder>& folder, bool hadFailures) {
    const qint64 current = listedtasks::progressOf(folder).current;
    // If no bytes have arrived, there may still be finished files that are empty.
    const TaskBook::Tasks below = current > 0 ? TaskBook::Tasks() : cache().book().below(folder->getlsid(), false);
    const bool hasProgress = current > 0 || hadFailures || std::any_of(below.begin(), below.end(), hasArrived);
    if (listedtasks::isDownloadFolderComplete(folder)) return {current, STAGE_DONE, hasProgress};
    return {current, hasProgress ? STAGE_PARTLY : STAGE_FAILED, hasProgress};
}

}  // namespace

void keepSnapshots(const TaskBook::Tasks& stoppedFolders, const QSet<CloudFileBasePtr>& withFailures) {
    QVector<TaskRows::Due> rows;
    for (const CloudFileBasePtr& task : stoppedFolders) {
        const auto folder = task.dynamicCast<CloudFolder>();
        if (!folder) continue;
        const Snapshot snapshot =
            folder->operType == OperDownload ? ofDownload(folder, withFailures.contains(task)) : ofUpload(folder);
        const QString lsid = folder->getlsid();
        cache().book().setCurrentSize(lsid, snapshot.currentSize);
        cache().modify(lsid, CloudDiskDb::status2, snapshot.result, false, false);
        cache().modify(lsid, CloudDiskDb::showInFinishList, int(snapshot.isShown), false, false);
        rows.append({folder,
                     {CloudDiskDb::size, CloudDiskDb::currentSize, CloudDiskDb::status2, CloudDiskDb::showInFinishList,
                      CloudDiskDb::status}});
    }
    cache().rows().now(rows);
}

// ---- which tasks have to stay ----

static bool isScanDue(const QString& lsid) {
    const CloudFileBasePtr root = cache().at(lsid);
    if (!root || task::isOver(root->status)) return false;
    if (root->scanFinished != SCAN_COMPLETE) return true;
    const TaskBook::Tasks folders = cache().book().foldersBelow(lsid);
    // If a subfolder couldn't be listed, the whole top folder is scanned again.
    return std::any_of(folders.begin(), folders.end(), [](const CloudFileBasePtr& folder) {
        return folder->scanFinished == SCAN_INCOMPLETE && !task::isOver(folder->status);
    });
}

bool NextScans::need(const CloudFileBasePtr& task) {
    const QString root = task->getsourceLsid();
    if (root.isEmpty()) return false;
    if (!m_isDue.contains(root)) m_isDue[root] = isScanDue(root);
    if (!m_isDue[root]) return false;
    const CloudFileBasePtr folder = cache().at(task->getplsid());
    return folder && task::state(folder->status) != task::State::Stopped;
}

TaskBook::Tasks unlistedTasks() {
    TaskBook::Tasks found;
    for (const Direction direction : {Direction::Up, Direction::Down})
        for (const CloudFileBasePtr& task : cache().book().listed(direction)) {
            const auto folder = task.dynamicCast<CloudFolder>();
            if (task::isOver(task->status) && !pages::isInFinishList(*task, folder.data())) found.append(task);
        }
    return commands::withAllBelow(found);
}
