/*
 * Makes the JSON rows that the transfer lists show. groupH5transferListResponseNew looks up each
 * id, measures the speed unless the list is that of ended transfers, and passes the record to
 * fileRow or folderRow. These start from commonKeys and translate the stored status and stage into
 * the status for the page, by listStatus for running lists and by the two finished functions for
 * ended transfers. Folders also get counts and an error text, which has to be worked out from
 * their children if the folder has no error of its own.
 */
#include <QCoreApplication>
#include <QJsonObject>

#include "base/refused.h"
#include "base/text/errorcodemanagement.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "facade/iclouddiskbase.h"
#include "listedtasks.h"
#include "net/businesstype.h"

using namespace listedtasks;
using namespace pages;

namespace {

QString securityText() { return QCoreApplication::translate("QObject", "Security Scanning"); }

// Logs the record and falls back to a held status, so that the row still carries a value that the
// page can show.
int unknownStatus(const CloudFileBase& task, bool isDownloadList) {
    CLOUD_LOG_PLAIN(level::critical) << "ICloudDiskBase::groupH5transferListResponseNew id = " << task.id
                                     << ", name = " << task.getname() << ", status is error. status = " << task.status;
    return isDownloadList ? DownloadHeld : UploadHeld;
}

// Returns the status (PageStatus) that the lists of uploads and downloads show for a task.
int listStatus(const FilePtr& task, int type, bool isFolder, qint64 speed) {
    const int status = task->status, stage = task->status2;
    const bool isDownloadList = type == DownloadList;
    // A folder also counts as moving in STAGE_DONE: as long as its status says that it runs, it
    // isn't shown as preparing again.
    const auto isMoving = [&](int dataStage) { return stage == dataStage || (isFolder && stage == STAGE_DONE); };
    switch (status) {
        case STATUS_NONE: return isDownloadList ? DownloadWaiting : UploadWaiting;
        case STATUS_UP_COMMIT:
            // finishedFolderStatus handles a committing folder before it calls this function. For
            // a file, committing is shown like running.
            if (isFolder) return unknownStatus(*task, isDownloadList);
            [[fallthrough]];
        case STATUS_UP_RUN:
        case STATUS_UP_PAUSING:
            if (isMoving(STAGE_DATA)) return Uploading;
            return stage == STAGE_HASHING && !isFolder ? UploadHashing : UploadPreparing;
        case STATUS_UP_PAUSE: return UploadHeld;
        // The stored status may still say waiting while data is already moving. For a folder, a
        // measured speed above 0 is taken as proof of that.
        case STATUS_UP_WAIT: return isUploadInFlight(task) || (isFolder && speed > 0) ? Uploading : UploadWaiting;
        case STATUS_UP_FINISH: return UploadFinished;
        case STATUS_UP_STOP:
        // fileRow leaves the status out on NoStatus, but folderRow writes one in each case, so a
        // stopped folder is shown as waiting. For an upload in the list of ended transfers,
        // finishedFolderStatus turns this into UploadWaiting.
        case STATUS_DOWN_STOP: return isFolder ? int(DownloadWaiting) : NoStatus;
        case STATUS_DOWN_RUN:
        case STATUS_DOWN_PAUSING: return isMoving(STAGE_PLACING) ? Downloading : DownloadPreparing;
        case STATUS_DOWN_PAUSE: return DownloadHeld;
        case STATUS_DOWN_WAIT: return DownloadWaiting;
        case STATUS_DOWN_FINISH: return DownloadFinished;
        default: return unknownStatus(*task, isDownloadList);
    }
}

int finishedFileStatus(const CloudFileBase& task) {
    if (task.status == STATUS_DOWN_FINISH) return DownloadFinished;
    if (task.status == STATUS_UP_FINISH) return task.status2 == STAGE_RAPID ? UploadFinishedAtOnce : UploadFinished;
    // Called for its log line alone. The held status it returns would be wrong in a list of ended
    // transfers.
    unknownStatus(task, false);
    return UploadFinished;
}

// Chooses the status of a folder among the ended transfers and may also raise the caller's
// progress, so folderRow must write the sizes after this call.
int finishedFolderStatus(const FilePtr& folder, Progress& progress) {
    const int status = folder->status, stage = folder->status2;
    if (folder->operType != OperUpload && folder->operType != OperDownload) {
        CLOUD_LOG_PLAIN(level::critical) << "ICloudDiskBase::groupH5transferListResponseNew fid = " << folder->id
                                         << ", name = " << folder->getname()
                                         << ", finish status is error. status = " << status;
        return DownloadFinished;
    }
    const bool isUpload = folder->operType == OperUpload;
    // An upload folder that was stopped still counts as whole if its stage says that it was done.
    const bool isWhole = isUpload ? status == STATUS_UP_FINISH || (status == STATUS_UP_STOP && stage == STAGE_DONE)
                                  : status == STATUS_DOWN_FINISH || isDownloadFolderComplete(folder);
    // Fills the bar of a folder that is whole, even if the bytes counted for it fall short of the
    // total. A total of 0 is left alone.
    if (isWhole && progress.total > 0) progress.current = progress.total;
    const bool isPart =
        isUpload ? isUploadFolderPartial(folder) || isSettledUploadFolder(folder) : isDownloadFolderPartial(folder);
    // A folder that was transferred only in part is shown as finished too. That something is
    // missing is told by the error text from insertFolderError.
    if (isWhole || isPart) return isUpload ? UploadFinished : DownloadFinished;
    if (isUpload && status == STATUS_UP_COMMIT)
        return stage == STAGE_DATA || stage == STAGE_DONE ? Uploading : UploadPreparing;
    // No speed is measured for this list, so 0 is passed, and a waiting upload folder is shown as
    // uploading only if it is in flight.
    const int shown = listStatus(folder, isUpload ? UploadList : DownloadList, true, 0);
    // listStatus gives DownloadWaiting for a stopped folder in both directions, which has to be
    // corrected for an upload.
    return shown == DownloadWaiting && isUpload ? int(UploadWaiting) : shown;
}

// In the lists of uploads and downloads, the list's type serves as the kind of error. Ended
// transfers are mixed, so there the record's own direction decides, and 0 stands for neither.
ErrOpType errorKind(int type, const CloudFileBase& task) {
    return ErrOpType(type != FinishedList                                           ? type
                     : task.operType == OperUpload || task.operType == OperDownload ? int(task.operType)
                                                                                    : 0);
}

void insertSpeed(QJsonObject& row, const QString& text, qint64 speed, const Progress& progress, bool isSizeKnown) {
    row["speed"] = text;  // empty if the task is paused
    // The time is in whole seconds and at least 1: with 500 bytes left at 1000 bytes per second,
    // the division gives 0 and the row says 1. Until a folder's scan is complete its size isn't
    // known, so no time is given.
    if (isSizeKnown && !text.isEmpty() && speed > 0 && progress.left() > 0)
        row["expectLeftTime"] = std::max<qint64>(1, progress.left() / speed);
}

// The cases go from the most certain to the most general, and the first that fits ends the search.
// The folder's own error comes first, and what is derived from its children comes after it.
void insertFolderError(QJsonObject& row, const QSharedPointer<CloudFolder>& folder, int type) {
    const ErrOpType kind = errorKind(type, *folder);
    const qint64 error = folder->error;
    const int failed = folder->errorChildCount;
    row["errorCode"] = error;
    const auto describe = [&](qint64 code) { return CloudErrorDescription(code, kind, folder->nodeType); };
    const bool isPartlyUp =
        int(kind) == OperUpload && folder->scanFinished == SCAN_COMPLETE && folder->status2 == STAGE_PARTLY;
    if (error != 0) {
        row["errorStr"] = describe(error);
    } else if (!folder->getsourceLsid().isEmpty()) {
        // A folder that belongs to another task gets its code, here 0, but no text about its
        // children.
        return;
    } else if (isPartlyUp && failed > 0) {
        row["errorStr"] = describe(task::FilesFailedUp).arg(failed);
    } else if (type == FinishedList && (isUploadFolderPartial(folder) || isDownloadFolderPartial(folder))) {
        row["errorStr"] = describe(task::OnlyPartDone);
        // Replaces the 0 written above. Without it, the row would have a text but no error code.
        row["errorCode"] = task::OnlyPartDone;
    } else if (isPartlyUp) {  // only folders in it have failed; without a text it would look paused
        row["errorStr"] = describe(task::OnlyPartDone);
    } else if (int(kind) == OperDownload && folder->scanFinished == SCAN_COMPLETE) {
        // Used if no failed child was counted: 10 children of which 7 are finished give 3. If the
        // numbers leave nothing missing, the text still says 1, since a folder in STAGE_PARTLY
        // can't report 0 failed files.
        const int missing = folder->totalChildCount - folder->finishedChildCount;
        if (folder->status2 == STAGE_FAILED) row["errorStr"] = describe(task::FolderNotDownloaded);
        if (folder->status2 == STAGE_PARTLY)
            row["errorStr"] = describe(task::FilesFailedDown).arg(failed > 0 ? failed : std::max(missing, 1));
    }
}

// Adds the counts only if the folder was requested itself and the list fits its direction. A row
// among the ended transfers therefore has none of these keys.
void insertFolderCounts(QJsonObject& row, const CloudFolder& folder, int type) {
    if (!folder.getsourceLsid().isEmpty()) return;
    if (type == UploadList && folder.operType == OperUpload) {
        row["dirCreateTotal"] = folder.dirCreateTotal.loadAcquire();
        row["dirCreateDone"] = folder.dirCreateDone.loadAcquire();
        row["uploadFileTotal"] = folder.totalChildCount.loadAcquire();
        row["uploadFileDone"] = folder.finishedChildCount.loadAcquire();
    }
    if (type == DownloadList && folder.operType == OperDownload) {
        row["scanTaskCount"] = folder.scanFileCount + folder.scanDirCount;
        row["scanFileCount"] = folder.scanFileCount.loadAcquire();
        row["scanDirCount"] = folder.scanDirCount.loadAcquire();
        row["totalFileCount"] = folder.totalFileCount.loadAcquire();
        row["totalDirCount"] = folder.totalDirCount.loadAcquire();
        row["scanFinished"] = folder.scanFinished.loadAcquire();
    }
}

// For a task of the mounted drive, LSID repeats the numeric id as text, and cloudType is a fixed
// number instead of the stored type.
QJsonObject commonKeys(const ListedTask& listed) {
    const CloudFileBase& task = *listed.record;
    return {{"mountType", listed.isMounted ? 1 : 0},
            {"ID", task.id.loadAcquire()},
            {"LSID", listed.isMounted ? QString::number(task.id) : task.getlsid()},
            {"name", task.getname()},
            {"cloudType", listed.isMounted ? 15 : task.businessType.loadAcquire()}};
}

QJsonObject fileRow(const ListedTask& listed, const QSharedPointer<CloudFile>& file, int type, const QString& speedText,
                    qint64 speed) {
    const Progress progress = progressOf(file);
    QJsonObject row = commonKeys(listed);
    row["type"] = 1;
    row["calcMd5Progress"] = file->calcMd5Progress.loadAcquire();
    row["thumbnailUrl"] = file->getthumbnailUrl();
    row["totalSize"] = progress.total;
    int status = 0;
    if (type == FinishedList) {
        // Taken from the task's start time field, the one that finishedPageOfBoth sorts by, so the
        // times shown agree with the order of the rows.
        row["finishTime"] = qint64(file->gettaskStartTime().toTime_t());
        status = finishedFileStatus(*file);
    } else {
        insertSpeed(row, speedText, speed, progress, true);
        row["currentSize"] = progress.current;
        status = listStatus(file, type, false, speed);
    }
    if (status != NoStatus) row["status"] = status;
    if (status == UploadHashing) row["statusText"] = securityText();
    // An error may remain in a record that is running or waiting again. It is shown only while the
    // task is held.
    if (task::state(file->status) == task::State::Held && file->error != 0) {
        row["errorCode"] = file->error.loadAcquire();
        row["errorStr"] = CloudErrorDescription(file->error, errorKind(type, *file), NodeFile);
    }
    return row;
}

QJsonObject folderRow(const ListedTask& listed, const QSharedPointer<CloudFolder>& folder, int type,
                      const QString& speedText, qint64 speed) {
    Progress progress = progressOf(folder);
    const bool hasEndedPartly = folder->status2 == STAGE_PARTLY || folder->status2 == STAGE_FAILED;
    // Such a folder has been scanned and has ended, so nothing more will arrive for it. The bar is
    // filled, and since nothing is left, insertSpeed gives no remaining time.
    if (folder->operType == OperDownload && folder->getsourceLsid().isEmpty() &&
        folder->scanFinished == SCAN_COMPLETE && hasEndedPartly)
        progress.current = progress.total;
    QJsonObject row = commonKeys(listed);
    row["type"] = 2;
    int status = 0;
    if (type == FinishedList) {
        row["finishTime"] = qint64(folder->gettaskStartTime().toTime_t());
        status = finishedFolderStatus(folder, progress);
    } else {
        insertSpeed(row, speedText, speed, progress, folder->scanFinished == SCAN_COMPLETE);
        status = listStatus(folder, type, true, speed);
        const int preparing = folder->preparingChildCount;
        // Shown as hashing only if each uploading child is still preparing: 3 of 3 changes the
        // status, while 2 of 3 leaves it at Uploading, because one child already sends data.
        if (type == UploadList && status == Uploading && preparing > 0 && preparing == folder->uploadingChildCount) {
            status = UploadHashing;
            row["statusText"] = securityText();
        }
    }
    row["status"] = status;
    if (CloudDiskCache::instance()->isRestoring()) {
        row["restoring"] = true;
        row["restoreProgress"] = CloudDiskCache::instance()->restoreProgress();
        // Set after the hashing text, which it replaces while tasks are being restored.
        row["statusText"] = QStringLiteral("任务恢复中");
        CLOUD_LOG_PLAIN(level::info) << "[RESTORE_PROGRESS] getTransferList lsid=" << folder->getlsid()
                                     << ", progress=" << row["restoreProgress"].toInt()
                                     << ", loadedChildren=" << folder->loadedChildren;
    }
    insertFolderError(row, folder, type);
    // Written this late because finishedFolderStatus may have raised progress.current.
    row["currentSize"] = progress.current;
    row["totalSize"] = progress.total;
    insertFolderCounts(row, *folder, type);
    return row;
}

}  // namespace

// Appends the rows to records in the order in which makeRows visits the ids. start counts from 1.
// Parameters out of range give -1 and leave records untouched.
int ICloudDiskBase::groupH5transferListResponseNew(int start, int count, int type, QVector<QString>& ids,
                                                   QJsonArray& records, int) {
    if (start < 1 || count < 0 || type < UploadList || type > FinishedList)
        return REFUSED(-1) << " index = " << start << ", count = " << count << ", type = " << type
                           << ", parameter is error.";
    const int unknown = makeRows(ids, start, count, [&](const QString& id) {
        const ListedTask listed = findListed(id);
        if (!listed.record) return Row::Unknown;
        // Row::None leaves the task out without counting it as unknown, so a hidden safe box file
        // causes no log line below.
        if (type == FinishedList && isSafeBoxSpace(listed.record->businessType)) return Row::None;
        QString text;
        qint64 speed = 0;
        // For ended transfers, text and speed keep their empty values.
        if (type != FinishedList) calcuSpeed(listed.record, text, speed);
        const auto file = listed.record.dynamicCast<CloudFile>();
        const auto folder = listed.record.dynamicCast<CloudFolder>();
        // A record is a file or a folder, so at most one of the two casts succeeds and one row is
        // added.
        if (file) records.append(fileRow(listed, file, type, text, speed));
        if (folder) records.append(folderRow(listed, folder, type, text, speed));
        return Row::Made;
    });
    // Reports the ids that weren't found in one line for the whole page. The call still succeeds,
    // and the page gets the remaining rows.
    if (unknown > 0)
        CLOUD_LOG(level::critical) << " ids not found in the cache = " << unknown << ", ids.size() = " << ids.size();
    return 0;
}
