#include "host/taskkeeper.h"

#include <QDir>
#include <QFileInfo>
#include <algorithm>

#include "base/records/cloudfolder.h"
#include "base/results.h"
#include "base/text/errorcodemanagement.h"
#include "cache/sameness.h"
#include "db/clouddiskdb.h"
#include "host/classictasks.h"
#include "host/disktasks.h"
#include "host/terminal.h"
#include "platform/directory.h"
#include "platform/filetruth.h"

QVector<TaskKeeper*> TaskKeeper::all() {
    static DiskTasks disk;
    static MountedTasks mounted;
    static ClassicTasks classic;
    return {&disk, &mounted, &classic};
}

// Asks the keepers in reverse order, so that the disk's is the last one: its has() is true for every task.
TaskKeeper& TaskKeeper::of(const Task& task) {
    const QVector<TaskKeeper*> keepers = all();
    return **std::find_if(keepers.rbegin(), keepers.rend(),
                          [&](const TaskKeeper* keeper) { return keeper->has(task); });
}

bool TaskKeeper::hasFailed(const Task& task) {
    return task::state(task->status) == task::State::Held &&
           (task->error != 0 || task->status2 == STAGE_PARTLY || task->status2 == STAGE_FAILED);
}

bool TaskKeeper::isLeft(const Task& task) {
    return !task::isOver(task->status) ||
           (task::state(task->status) != task::State::Stopped && !of(task).hasScanEnded(task));
}

// ---- The tasks of all keepers

using tasks::Task;

bool tasks::is(task::State state, const Task& task) { return task::state(task->status) == state; }

tasks::Standing tasks::standingOf(const Task& task) {
    Standing standing;
    for (const Task& part : TaskKeeper::of(task).partsOf(task)) {
        const bool isHeld = is(task::State::Held, part);
        standing.isHeld |= isHeld;
        standing.isMoving |= !isHeld && TaskKeeper::isLeft(part);
        standing.hasFailed |= TaskKeeper::hasFailed(part);
    }
    return standing;
}

QVector<Task> tasks::reasonsOf(const Task& task) {
    const TaskKeeper& keeper = TaskKeeper::of(task);
    QVector<Task> reasons = keeper.reasonsOf(task);
    const auto isNone = [&](const Task& part) {
        if (part->error == 0 || !is(task::State::Held, part)) return true;
        // If a folder couldn't be made in the cloud, what lies in it has failed only for that reason.
        const Task above = keeper.above(part);
        return above && above->error != 0 && above->getsid().isEmpty();
    };
    reasons.erase(std::remove_if(reasons.begin(), reasons.end(), isNone), reasons.end());
    return reasons.isEmpty() ? QVector<Task>{task} : reasons;
}

Failure tasks::whyFailed(const Task& reason, const Task& task) {
    const QString name = reason->getname(), about = reason == task ? name : task->getname() + ": " + name;
    const bool isUpload = reason->operType == OperUpload;
    if (!isUpload || !isGone(*reason)) return Failure::of(reason->error, about, isUpload ? ErrOpUpload : ErrOpDownload);
    const QString gone = about + ": It isn't here any more and hasn't been uploaded.";
    // Don't advise "clear" for a file in a folder: it may remove the folder's task, and then the next "put" could make
    // a second folder in the cloud. Without "clear", the next "put" of the folder takes the file off the list, unless
    // it may lie on another memory card.
    return {Failure::General, reason == task ? gone + ' ' + quotedCommand("clear") + " takes it off the list." : gone};
}

// Returns whether the file is in the list of its folder's entries. This also finds a file whose name isn't valid text,
// although no path in a QString leads to it.
static bool isListed(const QFileInfo& file) {
    std::vector<DirectoryEntry> entries;
    if (!listDirectory(file.path(), entries, Links::Followed)) return !::isGone(file.path());
    const auto isIt = [name = file.fileName()](const DirectoryEntry& entry) { return entry.name == name; };
    return std::any_of(entries.begin(), entries.end(), isIt);
}

bool tasks::isGone(const CloudFileBase& upload) {
    const QString path = upload.getlocalPath();
    return ::isGone(path) && !(isIllegible(path) && isListed(QFileInfo(path)));
}

bool tasks::isReplaced(const Task& upload) {
    const auto file = upload.dynamicCast<CloudFile>();
    return file && same::isOfOtherFolder(*file, fileStamp(file->getlocalPath()));
}

// Returns the nearest folder above the upload's local file that still exists.
static QString folderLeft(const CloudFileBase& upload) {
    QString folder = QFileInfo(upload.getlocalPath()).path();
    while (::isGone(folder)) folder = QFileInfo(folder).path();
    return folder;
}

// Returns whether this time, in milliseconds, isn't earlier than the request. An upload that fails gets a new start time,
// but its top folder keeps the old one.
static bool isSince(const Task& upload, const Task& top, qint64 time) {
    return time >= qMin(upload->gettaskStartTime(), top->gettaskStartTime()).toMSecsSinceEpoch();
}

bool tasks::isDeleted(const Task& upload, const Task& top) {
    if (!isGone(*upload) && !isReplaced(upload)) return false;
    if (same::hasSameFolder(*upload)) return true;
    const bool isTopGone = top->nodeType == NodeFolder && ::isGone(top->getlocalPath());
    if (isTopGone || same::hasOtherFolder(*top)) return false;
    // The file's folder is gone, too, or was made again, or its disk doesn't tell when it was created. So look at what is
    // left. It must lie on a disk of the same kind, and on the same memory card.
    CloudFolder left;
    left.setlocalPath(folderLeft(*upload));
    same::noteFolder(left);
    const TaskKeeper& keeper = TaskKeeper::of(upload);
    Task folder = keeper.above(upload);
    // A file's task has no stamp if the file's name isn't valid text, or if the file vanished before it had a task. Then
    // only the task of the folder above knows the folder and its card.
    const bool isStampless = folder && upload->nodeType == NodeFile && upload->getlocalStamp().isEmpty();
    const CloudFileBase& known = isStampless ? *folder : *upload;
    const bool isOfOneKind = same::isFolderNoted(known) == same::isFolderNoted(left) &&
                             same::isFolderKnown(known) == same::isFolderKnown(left);
    if (!isOfOneKind) return false;
    const QString path = left.getlocalPath();
    if (!keepsFileNumbers(path)) return same::isFolderNoted(left) && !same::isOtherFolder(known, left);
    while (folder && ::isGone(folder->getlocalPath())) folder = keeper.above(folder);
    if (folder && same::hasSameFolder(*folder)) return true;
    // If another folder has this path now, the user has made it again, or a disk was mounted in it and is missing. In the
    // second case it is empty or older than the request, whatever programs have written to it since.
    if (same::hasOtherFolder(*upload) || (folder && same::hasOtherFolder(*folder)))
        return !QDir(path).isEmpty() && isSince(upload, top, createdNs(path) / 1'000'000);
    // Nothing tells whether it is the same folder. A deletion gives it a new date; a missing disk doesn't.
    return isSince(upload, top, modifiedMs(path).value_or(0));
}

bool tasks::isUnmounted(const CloudFileBase& upload) {
    const QString left = folderLeft(upload);
    return isGone(upload) && keepsFileNumbers(left) && QDir(left).isEmpty();
}

bool tasks::hasRefusedName(const CloudFileBase& task) {
    constexpr qint64 Others[] = {result::FolderNameForbidden, result::NameTooLong,       result::FileNameTooLong,
                                 result::FolderNameTooLong,   result::ParentNameInvalid, result::ParentNameForbidden};
    return task.operType == OperUpload && (result::isInvalidName(task.error) || result::isForbiddenName(task.error) ||
                                           std::count(std::begin(Others), std::end(Others), task.error) > 0);
}

bool tasks::hasLostTarget(const Task& upload) {
    constexpr qint64 Codes[] = {result::UnknownFile, result::ParentMissing, result::ParentNotRepaired,
                                result::UnknownToClassic};
    return upload->operType == OperUpload && reasonsOf(upload) == QVector<Task>{upload} &&
           std::count(std::begin(Codes), std::end(Codes), upload->error) > 0;
}

QVector<Task> tasks::all() {
    QVector<Task> tasks;
    for (const TaskKeeper* keeper : TaskKeeper::all()) tasks += keeper->askedFor();
    return tasks;
}

Task tasks::findUnfinished(const std::function<bool(const Task& task)>& test) {
    for (const Task& task : all())
        if (!standingOf(task).isDone() && test(task)) return task;
    return {};
}

void tasks::order(const QString& verb, const QVector<Task>& tasks) {
    for (TaskKeeper* keeper : TaskKeeper::all()) {
        QVector<Task> own;
        for (const Task& task : tasks)
            if (&TaskKeeper::of(task) == keeper) own << task;
        if (!own.isEmpty()) keeper->order(verb, own);
    }
}

void tasks::scanLater(const QVector<Task>& tasks) {
    for (const Task& task : tasks) TaskKeeper::of(task).scanLater(task);
    if (!tasks.isEmpty()) CloudDiskDb::instance()->flush();
}
