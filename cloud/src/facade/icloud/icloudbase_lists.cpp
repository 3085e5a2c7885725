// The classic transfer lists as pages show them. An account is named by the id of its node in the tree.
#include <QJsonObject>

#include "../pages/listrows.h"
#include "../pages/messages.h"
#include "../pages/sleepcontrol.h"
#include "account/mailaccount.h"
#include "base/mapped.h"
#include "base/refused.h"
#include "base/text/errorcodemanagement.h"
#include "cache/taskspeeds.h"
#include "cache/taskstatus.h"
#include "classictree.h"
#include "facade/icloudbase.h"
#include "net/businesstype.h"

using namespace classic;
using namespace pages;

namespace {

// groupH5transferListResponse tests for this number before its own range check and hands the call
// to groupH5syncListResponse.
constexpr int SyncList = 4;

QString speedTextOf(qint64 speed) { return pages::speedText(speed, QStringLiteral("0Byte/s")); }

// Returns all files that have a run. These include downloads that still have to be written to the local disk.
QVector<QSharedPointer<CloudFile>> inWork(Direction direction) {
    // transferListSort and getSpeedAll dereference the entries without a null test, so a task that
    // isn't a CloudFile must not end up in this list as null.
    return gathered<QVector<QSharedPointer<CloudFile>>>(
        tree().entries().book().inWork(direction),
        [](const auto& task) { return task.template dynamicCast<CloudFile>(); });
}

// Logs a status for which the caller's mapping has no case and gives back `shown`, the caller's
// fallback. The row therefore still reaches the page with a status.
int unknownStatus(const CloudFileBase& task, int shown) {
    CLOUD_LOG_PLAIN(level::critical) << "ICloudBase::groupH5transferListResponse id = " << task.id
                                     << ", name = " << task.getname() << ", status is error. status = " << task.status;
    return shown;
}

// Maps a task's status to the number that pages show. `list` matters just for STATUS_NONE and
// unknown values, which don't tell the direction. There, a list other than DownloadList counts as
// an upload, and that includes SyncList.
int statusUnderWay(const CloudFile& file, int list) {
    switch (file.status) {
        case STATUS_NONE: return list == DownloadList ? DownloadWaiting : UploadWaiting;
        // The stage decides more than the label: fileRow adds a file's speed to the sum when the
        // result is Uploading, not when it is UploadBegun.
        case STATUS_UP_RUN: return file.status2 == STAGE_DATA ? Uploading : UploadBegun;
        case STATUS_UP_PAUSE: return UploadHeld;
        case STATUS_UP_WAIT: return UploadWaiting;
        case STATUS_UP_FINISH: return UploadFinished;
        case STATUS_DOWN_RUN: return file.status2 == STAGE_PLACING ? Downloading : DownloadPreparing;
        case STATUS_DOWN_PAUSE: return DownloadHeld;
        case STATUS_DOWN_WAIT: return DownloadWaiting;
        case STATUS_DOWN_FINISH: return DownloadFinished;
        // NoStatus makes fileRow leave out the "status" key. A stopped download never gets as far
        // as syncRow, because groupH5syncListResponse drops it first.
        case STATUS_DOWN_STOP: return NoStatus;
        default: return unknownStatus(file, list == DownloadList ? DownloadHeld : UploadHeld);
    }
}

// Serves files and folders alike, but a folder is never shown as finished at once. With
// STATUS_UP_FINISH and STAGE_RAPID a file gives UploadFinishedAtOnce, a folder UploadFinished.
int statusWhenFinished(const CloudFileBase& task) {
    const bool isFolder = task.nodeType == NodeFolder;
    if (task.status == STATUS_DOWN_FINISH) return DownloadFinished;
    if (task.status == STATUS_UP_FINISH)
        return !isFolder && task.status2 == STAGE_RAPID ? UploadFinishedAtOnce : UploadFinished;
    return unknownStatus(task, isFolder ? DownloadFinished : UploadFinished);
}

QJsonObject commonKeys(const CloudFileBase& task, int list) {
    QJsonObject row{
        {"ID", task.id.loadAcquire()}, {"name", task.getname()}, {"cloudType", task.businessType.loadAcquire()}};
    // Seconds since 1970 in UTC, read from the task's start time field. The cast is needed because
    // QJsonValue has no constructor for the uint that toTime_t() returns, and the choice would be
    // ambiguous.
    if (list == FinishedList) row["finishTime"] = qint64(task.gettaskStartTime().toTime_t());
    const bool isFolder = task.nodeType == NodeFolder;
    // The number of the list is used directly as the ErrOpType, so the numbers of the upload and
    // download lists have to stay in step with that enum.
    const auto kind = list == FinishedList ? ErrOpNone : ErrOpType(list);
    // A folder gets "errorStr" even when its error is 0, a file just when it has an error.
    if (isFolder || task.error != 0) row["errorStr"] = CloudErrorDescription(task.error, kind, NodeFile);
    return row;
}

QJsonObject folderRow(const CloudFileBase& folder, int list) {
    QJsonObject row = commonKeys(folder, list);
    row["type"] = 2;
    // While under way, a folder has two possible states: held if it is paused in the download
    // list, otherwise DownloadWaiting, even in the upload list.
    const bool hasFailed = list == DownloadList && folder.status == STATUS_DOWN_PAUSE;
    row["status"] = list == FinishedList ? statusWhenFinished(folder) : hasFailed ? DownloadHeld : int(DownloadWaiting);
    return row;
}

// Adds to `speedSum` and never resets it, so the caller has to set it to zero before the first
// row.
QJsonObject fileRow(const CloudFile& file, int list, qint64& speedSum) {
    QJsonObject row = commonKeys(file, list);
    row["type"] = 1;
    row["calcMd5Progress"] = file.calcMd5Progress.loadAcquire();
    row["totalSize"] = file.size.loadAcquire();
    if (list != FinishedList) {
        row["speed"] = speedTextOf(file.speed);
        row["currentSize"] = file.currentSize.loadAcquire();
    }
    const int status = list == FinishedList ? statusWhenFinished(file) : statusUnderWay(file, list);
    if (status != NoStatus) row["status"] = status;
    // An upload that has merely begun shows its own speed in its row but adds nothing here.
    if (status == Uploading || status == Downloading) speedSum += file.speed;
    return row;
}

}  // namespace

// ---- the ids in a list ----

QVector<int> ICloudBase::uploadList(int accountId) {
    // The order has to be settled before a page is cut out, because startIndex in h5transferListEx
    // counts rows of this sorted list.
    QVector<int> ids = tree().uploadList(accountId);
    transferListSort(ids, true);
    return ids;
}
QVector<int> ICloudBase::downloadList(int accountId) {
    QVector<int> ids = tree().downloadList(accountId);
    transferListSort(ids, false);
    return ids;
}
QVector<int> ICloudBase::finishedList(int accountId) { return tree().finishList(accountId); }

// Collects the ids of running tasks first, so that the sort needs one set lookup per question
// instead of loading each node. The set isn't limited to one account, since inWork() takes none,
// but it serves purely to answer whether an id runs.
void ICloudBase::transferListSort(QVector<int>& ids, bool isUpload) {
    QSet<int> running;
    for (const auto& file : inWork(isUpload ? Direction::Up : Direction::Down))
        if (file->status == (isUpload ? STATUS_UP_RUN : STATUS_DOWN_RUN)) running.insert(file->id);
    if (running.isEmpty()) return;
    runningFirst(ids, isUpload ? MostFrontUploads : MostFrontDownloads, [&](int id) { return running.contains(id); });
}

// ---- a page of a list ----

int ICloudBase::h5transferListEx(int userId, int type, int startIndex, int count, QJsonValue&, int number, QString text,
                                 int filterCond) {
    // `userId` is the id of the account's node here. The mail account is found by that node's
    // name, and its id is what the page gets back as "userId".
    const auto account = tree().getAccountFolder(userId);
    const int mailId = account ? MailAccount::find(account->getname()).id : -1;
    // After a refusal the page gets no answer through answer(); the caller just sees -1.
    if (mailId == -1 || type < UploadList || type > FinishedList)
        return REFUSED(-1) << " input parameter error. userId = " << userId << ", mailId = " << mailId
                           << ", type = " << type;
    if (startIndex == 0) startIndex = 1;  // rows count from 1, but some pages ask for row 0
    QVector<int> ids = type == UploadList     ? uploadList(userId)
                       : type == DownloadList ? downloadList(userId)
                                              : finishedList(userId);
    QJsonArray records;
    qint64 speedSum = 0;
    if (const int code = groupH5transferListResponse(startIndex, count, type, ids, records, filterCond, speedSum))
        return code;
    // Up to here the sum covers the rows of this page alone, so it is passed on with the task book
    // and the account to get the speed that is sent. The finished list skips this and keeps 0,
    // because its rows never count as Uploading or Downloading.
    if (type != FinishedList)
        speedSum = TaskSpeeds::ofAll(tree().entries().book(), directionOfList(type), speedSum, account->id);
    // "endIndex" is the number of the last row, counted from 1: a start of 21 with 20 records
    // gives 21 + 19 = 40. With no records it equals startIndex, as it does with one, so "records"
    // has to tell the two apart.
    answer(text, number,
           QJsonObject{{"userId", mailId},
                       {"type", type},
                       {"totalRecord", ids.size()},
                       {"startIndex", startIndex},
                       {"endIndex", startIndex + std::max(records.size() - 1, 0)},
                       {"records", records},
                       {"speedSum", speedTextOf(speedSum)}});
    return 0;
}

// Appends the rows of one page to `records` and leaves the sum of their speeds in `speedSum`. Ids
// without a node are logged but don't make the call fail. `filterCond` has an effect in the sync
// list alone.
int ICloudBase::groupH5transferListResponse(int startIndex, int count, int type, QVector<int>& ids, QJsonArray& records,
                                            int filterCond, qint64& speedSum) {
    // Both row builders just add to the sum, so it has to be zero before either branch starts.
    speedSum = 0;
    if (type == SyncList) return groupH5syncListResponse(startIndex, count, type, ids, records, filterCond, speedSum);
    if (startIndex < 1 || count < 0 || type < UploadList || type > FinishedList)
        return REFUSED(-1) << ", parameter is error. index = " << startIndex << ", count = " << count
                           << ", type = " << type;
    tree().at(ids.mid(startIndex - 1, count));  // loads the records together, not one by one below
    const int unknown = makeRows(ids, startIndex, count, [&](int id) {
        const auto task = tree().at(id);
        if (!task) return Row::Unknown;
        const auto file = task.dynamicCast<CloudFile>();
        // Files of the safe box are left out of the finished list, yet they still appear among
        // uploads and downloads. They return None rather than Unknown, because their node was
        // found.
        if (file && type == FinishedList && file->businessType == SafeBoxSpace) return Row::None;
        records.append(file ? fileRow(*file, type, speedSum) : folderRow(*task, type));
        return Row::Made;
    });
    if (unknown > 0) CLOUD_LOG(level::critical) << ", not found cache = " << unknown << ", ids.size() = " << ids.size();
    return 0;
}

// ---- the list of the synchronised folder ----

namespace {

// `filterCond` is compared with these numbers and has to lie between All (0) and Finished (3). A
// new filter placed after Finished would be refused until that check is changed.
enum Filter { All, Moving, Failed, Finished };

bool isMoving(const CloudFile& file) { return file.status == STATUS_UP_RUN || file.status == STATUS_DOWN_RUN; }
bool isFinished(const CloudFile& file) { return file.status == STATUS_UP_FINISH || file.status == STATUS_DOWN_FINISH; }

// Passing the filter doesn't settle the group. A finished file with an error passes both Failed
// and Finished, and groupH5syncListResponse then puts it among the failed ones.
bool passes(const CloudFile& file, int filter) {
    switch (filter) {
        case Moving: return isMoving(file);
        case Failed: return file.error != 0;
        case Finished: return isFinished(file);
        default: return true;
    }
}

QJsonObject syncRow(const CloudFile& file, qint64& speedSum) {
    const bool hasBegun = file.currentSize != 0;
    // The sync list ignores the stage of a running file and goes by the bytes moved. An upload
    // with currentSize 0 becomes UploadWaiting, whatever statusUnderWay returned, and Uploading as
    // soon as the size is above 0.
    int status = statusUnderWay(file, SyncList);
    if (file.status == STATUS_UP_RUN) status = hasBegun ? Uploading : UploadWaiting;
    if (file.status == STATUS_DOWN_RUN) status = hasBegun ? Downloading : DownloadWaiting;
    QJsonObject row{{"ID", file.id.loadAcquire()},
                    {"name", file.getname()},
                    {"type", 1},
                    {"status", status},
                    {"totalSize", file.size.loadAcquire()}};
    // A row has either "currentSize" or "finishTime". Files that failed and are held get a
    // "finishTime" too, although they haven't finished.
    if (isMoving(file)) {
        row["currentSize"] = file.currentSize.loadAcquire();
        if (hasBegun) row["speed"] = speedTextOf(file.speed);
        if (hasBegun) speedSum += file.speed;
    } else {
        row["finishTime"] = qint64(file.gettaskStartTime().toTime_t());
    }
    if (file.error != 0) row["errorStr"] = CloudErrorDescription(file.error, ErrOpNone, NodeFile);
    return row;
}

}  // namespace

int ICloudBase::groupH5syncListResponse(int startIndex, int count, int type, QVector<int>& ids, QJsonArray& records,
                                        int filterCond, qint64& speedSum) {
    // A refusal gives 1 here, while the other lists give -1.
    if (startIndex < 1 || count < 0 || type != SyncList || filterCond < All || filterCond > Finished)
        return REFUSED(1) << ", parameter is error. index = " << startIndex << ", count = " << count
                          << ", type = " << type << ", filterCond = " << filterCond;
    // The rows are sorted into groups within this page alone. A failed file on page 2 still comes
    // after the finished files on page 1.
    QJsonArray moving, failed, finished;
    const int unknown = makeRows(ids, startIndex, count, [&](int id) {
        const auto file = tree().getCloudFileById(id);
        if (!file) return Row::Unknown;
        if (!passes(*file, filterCond)) return Row::None;
        const bool isHeld = file->status == STATUS_UP_PAUSE || file->status == STATUS_DOWN_PAUSE;
        // An error counts as a failure once the task is paused or finished. A waiting file with an
        // error is neither moving, failed nor finished, so it is logged and gets no row. A running
        // file with an error stays in the moving group.
        const bool hasFailed = file->error != 0 && (isHeld || isFinished(*file));
        if (!isMoving(*file) && !hasFailed && !isFinished(*file)) {
            CLOUD_LOG(level::critical) << ", status is error, status = " << file->status << ", error = " << file->error
                                       << ", name = " << file->getname();
            return Row::None;
        }
        (isMoving(*file) ? moving : hasFailed ? failed : finished).append(syncRow(*file, speedSum));
        return Row::Made;
    });
    if (unknown > 0) CLOUD_LOG(level::critical) << ", not found cache = " << unknown << ", ids.size() = " << ids.size();
    for (const QJsonArray& group : {moving, failed, finished})
        for (const QJsonValue& row : group) records.append(row);
    return 0;
}

// ---- speed, and whether the computer may sleep ----

int ICloudBase::calcuSpeed(QSharedPointer<CloudFile> file, QString& text, qint64& speed) {
    // Without a file the text is that of speed 0, the result is -1, and `speed` keeps the value
    // the caller gave it.
    text = speedTextOf(file ? file->speed.loadAcquire() : 0);
    if (file)
        speed = file->speed;
    else
        CLOUD_LOG(level::critical) << " file is null , parameter is error.";
    return file ? 0 : -1;
}

// The account in the first parameter is ignored: the speeds are summed over the tasks of all
// accounts. Asking for the speed also renews the decision about sleep.
void ICloudBase::getSpeedAll(int, qint64& uploadSpeed, qint64& downloadSpeed) {
    const auto uploads = inWork(Direction::Up), downloads = inWork(Direction::Down);
    uploadSpeed = downloadSpeed = 0;
    for (const auto& file : uploads) uploadSpeed += file->speed;
    for (const auto& file : downloads) downloadSpeed += file->speed;
    const TaskBook& book = tree().entries().book();
    uploadSpeed = TaskSpeeds::ofAll(book, Direction::Up, uploadSpeed);
    downloadSpeed = TaskSpeeds::ofAll(book, Direction::Down, downloadSpeed);
    // Tasks in work count, not their speed, so a transfer that stands at 0 bytes per second still
    // keeps the computer awake if m_dormancy is set. Once both lists are empty, the next call
    // allows sleep again.
    const bool isBusy = !uploads.isEmpty() || !downloads.isEmpty();
    handleSleepControl(isBusy && m_dormancy ? PreventSleep : AllowSleep);
}

void ICloudBase::handleSleepControl(int flags) { controlSleep(flags, m_powerRequest, m_powerRequestMutex); }
