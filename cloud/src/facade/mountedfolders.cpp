#include "mountedfolders.h"

#include <algorithm>
#include <atomic>

#include "base/async/asynop.h"
#include "base/async/guarded.h"
#include "base/files/cxfileinfo.h"
#include "base/files/uploadable.h"
#include "base/limits.h"
#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "downloadtasks.h"
#include "mount/cloudmountpdsmanager.h"
#include "mount/drive.h"
#include "mount/mounttaskqueuemanager.h"
#include "mount/taskmountprocessthread.h"
#include "mountedcommands.h"
#include "net/patience.h"
#include "platform/lasting.h"
#include "schedule/transfernotices.h"
#include "session.h"
#include "uploadadmission.h"

namespace mounted {

using FolderPtr = QSharedPointer<CloudFolder>;

namespace {

constexpr std::chrono::minutes LongestCreation{5};
constexpr std::chrono::seconds LongestEnd{30};

// A request and the search for what it has left must not both make the tasks of one folder. A login has a record of its own:
// whoever is still at the one before makes no more, and may take his time to notice.
class InWork {
public:
    explicit InWork(const CloudFolder& folder) : m_folder(&folder) {
        const auto known = folders().hold();
        m_isMine = !known->contains(m_folder);
        known->insert(m_folder);
    }
    ~InWork() {
        if (m_isMine) folders()->remove(m_folder);
    }
    Q_DISABLE_COPY(InWork)
    bool isMine() const { return m_isMine; }

private:
    static Guarded<QSet<const CloudFolder*>>& folders() { return lasting<folders>(); }
    const CloudFolder* const m_folder;
    bool m_isMine;
};

// Its folder or everything has been stopped, or the process ends.
bool isStopped(const FolderPtr& folder, const Walk& walk) {
    const bool isUpload = folder->operType == OperUpload;
    const MountTaskQueueManager& queues = *MountTaskQueueManager::instance();
    return (isUpload ? queues.isUploadStopped() : queues.isDownloadStopped()) ||
           !(drive().book().era(isUpload ? Direction::Up : Direction::Down) == walk.era) ||
           task::state(folder->status) == task::State::Stopped || drive().at(folder->getlsid()) != folder;
}

// Its person is about to leave, or has left already.
bool isLeftToLogin(const Walk& walk) {
    return drive().book().isShut(Gate::Loading) || (walk.session && walk.session->isOver);
}

// What can't go up stands in the list as failed. The code tells the first reason.
qint64 listUploads(const CloudFolder& folder, Tasks& found, qint64& leftOut, bool& hasAnyGone) {
    std::vector<DirectoryEntry> entries;
    if (!listUploadable(folder.getlocalPath(), entries, Links::Followed))
        return upload::whyUnlisted(folder.getlocalPath());
    const upload::Origin origin{folder.h5CatalogType, folder.getSessionId()};
    const Patience* const patience = Patience::ofThread();
    for (const DirectoryEntry& entry : entries) {
        if (patience && patience->isOver()) return task::StopRequested;
        const QString path = folder.getlocalPath() + '/' + entry.name;
        const upload::Code failure = upload::whyUnreadable(path);
        const bool hasGone = failure && upload::hasGone(path);
        hasAnyGone |= hasGone;
        if (hasGone) continue;
        const CloudFileBasePtr task = drive().makeUploadNode(
            folder.id, folder.getlsid(), path, {}, folder.businessType, folder.getseqNo(), folder.getserverParentPath(),
            folder.getbusinessRootSid(), folder.getupSrvFilePath(), false, {}, failure);
        hasAnyGone |= !task;  // just now
        if (!task) continue;
        if (leftOut == task::Ok) leftOut = failure;
        task->accountId = folder.accountId.loadAcquire();  // somebody else may have logged in meanwhile
        upload::setOrigin(*task, origin);
        found.append(task);
    }
    return task::Ok;
}

qint64 findUploads(const CloudFolder& folder, Tasks& found, qint64& leftOut) {
    if (same::hasOtherFolder(folder)) return task::LocalFileMissing;
    qint64 code = task::Ok;
    upload::lookUntilStill(folder.getlocalPath(), [&](bool) {
        bool hasAnyGone = false;
        found.clear();
        leftOut = task::Ok;
        code = listUploads(folder, found, leftOut, hasAnyGone);
        return !hasAnyGone;
    });
    return code;
}

qint64 findDownloads(const CloudFolder& folder, Tasks& found) {
    if (haveTooManyDownloads()) return TooManyDownloads;
    Tasks listed;
    if (const qint64 code = CloudMountPDSManager::instance()->refreshDirInfo(folder.id, listed)) return code;
    download::Owners names;
    for (const CloudFileBasePtr& task : qAsConst(listed)) {
        task->id = -1;
        task->setlsid(newTaskLsid());
        task->pid = folder.id.loadAcquire();
        task->setplsid(folder.getlsid());
        task->setseqNo(folder.getseqNo());
        task->accountId = folder.accountId.loadAcquire();
        task->setSessionId(folder.getSessionId());
        task->pdsListing = folder.pdsListing.loadAcquire();
        task->operType = OperDownload;
        task->settaskStartTime(folder.gettaskStartTime());
        if (const auto file = task.dynamicCast<CloudFile>()) {
            download::chooseNameInFolder(*file, folder.getlocalPath(), names);
            download::sendTo(folder.getlocalPath(), *file);
            if (download::askAgain(drive(), *file)) continue;
        } else {
            task->setlocalPath(folder.getlocalPath() + '/' + safeLocalName(task->getname()));
        }
        task->status = STATUS_DOWN_WAIT;
        task->currentSize = 0;
        found.append(task);
    }
    return task::Ok;
}

qint64 find(const CloudFolder& folder, Tasks& found, qint64& leftOut) {
    return folder.operType == OperUpload ? findUploads(folder, found, leftOut) : findDownloads(folder, found);
}

// Neither a folder in the place of a file, or the other way round, nor another folder.
bool isOf(const CloudFileBase& known, const CloudFileBase& found) {
    return known.nodeType == found.nodeType && (known.nodeType == NodeFile || !same::isOtherFolder(known, found));
}

Direction directionOf(const CloudFileBase& task) {
    return task.operType == OperUpload ? Direction::Up : Direction::Down;
}

void hold(const FolderPtr& folder, qint64 code) {
    const TaskBook::Keys key{folder->getlsid()};
    drive().book().setError(key, code);
    drive().book().setStatus(key, task::status(task::State::Held, directionOf(*folder)));
}

// All for one reason. They may have been made on the disk, or at the service, before their contents turned out to be out of
// reach. A login's search for what is left has nobody to return the code to, so the host is told.
void fail(const QVector<FolderPtr>& folders, qint64 code) {
    if (folders.isEmpty()) return;
    CLOUD_LOG(level::critical) << " name = " << folders.first()->getname() << ", sid = " << folders.first()->getsid()
                               << ", folders = " << folders.size() << ", err = " << code
                               << ", what is in the folder can't be transferred.";
    QVector<TaskRows::Due> due;
    for (const FolderPtr& folder : folders) {
        hold(folder, code);
        due.append({folder, {CloudDiskDb::status, CloudDiskDb::error}});
        if (!drive().book().hasRun(folder->getlsid())) continue;
        AsynOp::run([folder, code] {  // it is being made just now, and that end would count
            drive().book().awaitRun(folder->getlsid(), LongestCreation);
            if (folder->scanFinished || task::state(folder->status) != task::State::Finished) return;
            hold(folder, code);
            drive().rows().now({{folder, {CloudDiskDb::status, CloudDiskDb::error}}});
        });
    }
    drive().rows().now(due);
    tellFailedFolder(folders.first(), code);
}

qint64 goThroughOne(const FolderPtr& folder, const Walk& walk, QVector<FolderPtr>& below) {
    const InWork work(*folder);
    if (!work.isMine() || folder->scanFinished) return task::Ok;
    const auto mustStop = [&] { return isLeftToLogin(walk) || isStopped(folder, walk); };
    if (mustStop()) return task::StopRequested;
    std::atomic<bool> isBrokenOff{false};
    const Patience patience([&] { return mustStop() && (isBrokenOff = true); });
    Tasks found;
    qint64 code = task::Ok, leftOut = task::Ok;
    do {
        isBrokenOff = false;
        code = find(*folder, found, leftOut);
    } while (code != task::Ok && isBrokenOff && !mustStop());  // the logout has been called off
    found = filtered(found, [&](const CloudFileBasePtr& task) {
        const CloudFileBasePtr known = drive().belowAlready(*folder, *task);
        const auto next = known.dynamicCast<CloudFolder>();
        if (next && !same::isOtherFolder(*next, *task)) below.append(next);
        return !known || !isOf(*known, *task);  // it has been replaced since
    });
    if (mustStop() || (code != task::Ok && isBrokenOff)) return task::StopRequested;
    if (code != task::Ok) {
        fail({folder}, code);
        return code;
    }
    if (const qint64 refusal = drive().addBelow(folder, found, walk.era)) {
        if (refusal != task::StopRequested) fail({folder}, refusal);
        return refusal;
    }
    QVector<FolderPtr> unreadable;  // once they are called, others may fail, too, and are gone through all the same
    for (const CloudFileBasePtr& task : qAsConst(found))
        if (const auto next = task.dynamicCast<CloudFolder>()) (next->error ? unreadable : below).append(next);
    walk.added(found);
    for (const FolderPtr& next : qAsConst(unreadable)) tellFailedFolder(next, next->error);
    return leftOut;
}

}  // namespace

// Nothing else would find room, or would be answered.
static bool endsWalk(qint64 code) { return code == task::DiskFull || result::isUnreachable(code); }

bool haveTooManyDownloads() { return drive().downloadNumber() > limits::MostTransfers; }

qint64 goThrough(const FolderPtr& top, const Walk& walk) {
    QVector<FolderPtr> left{top};
    qint64 failure = task::Ok;
    while (!left.isEmpty()) {
        const FolderPtr folder = left.takeLast();
        const qint64 code = goThroughOne(folder, walk, left);
        if (code == task::StopRequested) return isLeftToLogin(walk) ? failure : code;
        if (failure == task::Ok) failure = code;
        if (!endsWalk(code)) continue;
        fail(left, code);
        return code;
    }
    return failure;
}

Tasks withAllBelow(const CloudFileBasePtr& top) {
    Tasks all{top};
    if (top->nodeType != NodeFolder) return all;
    QHash<QString, Tasks> parts;  // by the folder that they lie in
    for (const CloudFileBasePtr& task : drive().book().roots(directionOf(*top)))
        if (task::state(task->status) != task::State::Stopped) parts[task->getplsid()].append(task);
    for (int i = 0; i < all.size(); i++) all += parts.value(all[i]->getlsid());
    return all;
}

CloudFileBasePtr uploadLike(const CloudFileBase& asked) {
    CloudFileBasePtr newest;
    for (const CloudFileBasePtr& task : drive().book().uploadsOf(asked.getlocalPath())) {
        const bool isMade = task->nodeType == NodeFolder && task::state(task->status) == task::State::Finished;
        const bool isLike = isMade ? same::isSameRequest(*task, asked) : same::isAskedFor(*task, asked);
        if (isLike && (!newest || newest->id < task->id)) newest = task;
    }
    return newest;
}

static void bringIfChanged(const QString& lsid) {
    const auto file = drive().at(lsid).dynamicCast<CloudFile>();
    if (file && task::isOver(file->status) && !same::isStillThere(*file, fileStamp(file->getlocalPath())))
        drive().book().bringAnew({lsid});
}

static void renew(const CloudFileBasePtr& known, const CloudFileBase& listed, QVector<QString>& inHand) {
    download::renew(drive(), known, listed);
    if (known->nodeType != NodeFile) return;
    const QString lsid = known->getlsid();
    if (known->operType == OperUpload && drive().book().hasRun(lsid))
        inHand.append(lsid);
    else
        bringIfChanged(lsid);
}

// Whoever sends them looks once more whether they have changed, but then it takes him a moment to end.
static void renewAtTheirEnds(const QVector<QString>& inHand) {
    if (inHand.isEmpty()) return;
    AsynOp::run([inHand] {
        for (const QString& lsid : inHand)
            if (drive().book().awaitRun(lsid, LongestEnd)) bringIfChanged(lsid);
    });
}

// What has come into a folder since it was gone through, or has changed in it. Its row says already that it has been.
static qint64 addNews(const FolderPtr& folder, const Tasks& known, const Walk& walk, QVector<FolderPtr>& below) {
    const InWork work(*folder);
    if (!work.isMine()) return task::Ok;
    const auto nameOf = [](const CloudFileBase& task) {
        return task.operType == OperUpload ? task.getlocalPath() : task.getsid();
    };
    QHash<QString, CloudFileBasePtr> byName;
    for (const CloudFileBasePtr& task : known) {  // another folder may have had the name before
        CloudFileBasePtr& newest = byName[nameOf(*task)];
        if (!newest || newest->id < task->id) newest = task;
    }
    Tasks found, news, former;
    QVector<QString> inHand;
    qint64 leftOut = task::Ok;
    {
        const auto isEnding = [&walk] { return isLeftToLogin(walk); };  // which would look for nothing here
        const Patience patience(isEnding, Patience::Harmless, 1);
        if (const qint64 code = find(*folder, found, leftOut)) return isEnding() ? qint64(task::StopRequested) : code;
    }
    for (const CloudFileBasePtr& task : qAsConst(found)) {
        CloudFileBasePtr there = byName.value(nameOf(*task));
        if (!there) there = drive().belowAlready(*folder, *task);  // somebody else has just found it
        if (!there) there = drive().book().onItsWay(*task);
        const bool isKnown = there && isOf(*there, *task);
        if (isKnown) renew(there, *task, inHand);
        if (!isKnown) news.append(task);
        if (there && there->nodeType != task->nodeType) former += withAllBelow(there);  // it would fail for ever
        if (const auto next = (isKnown ? there : task).dynamicCast<CloudFolder>(); next && !task->error)
            below.append(next);
    }
    renewAtTheirEnds(inHand);
    if (!former.isEmpty()) stop(idsOf(former));
    if (news.isEmpty()) return task::Ok;
    drive().addNodetoDB(news, walk.era);
    const Tasks added = filtered(news, [](const auto& task) { return !drive().at(task->getlsid()).isNull(); });
    walk.added(added);  // what has found room goes on, whatever becomes of the rest
    if (std::any_of(news.cbegin(), news.cend(), [](const auto& task) { return task->id == -1; })) return task::DiskFull;
    return added.size() < news.size() ? qint64(task::StopRequested) : leftOut;
}

// What no list shows any more, see CloudMountCache::delFinishList(). It comes again when a person has stopped it before it
// arrived, or when it has changed since. Whether one that goes up has only been touched is seen when it is brought anew.
static Tasks hiddenIn(const QSet<QString>& folders, Direction direction) {
    const auto isHidden = [&](const CloudFileBasePtr& task) {
        return task->nodeType == NodeFile && task::state(task->status) == task::State::Stopped &&
               folders.contains(task->getplsid());
    };
    const auto isStillThere = [](const CloudFileBasePtr& task) {
        const auto file = task.staticCast<CloudFile>();
        const FileStamp now = fileStamp(file->getlocalPath());
        return task::hasArrived(task->status2) && (same::mayBeUnwritten(*file, now) || same::isStillThere(*file, now));
    };
    Tasks hidden = filtered(drive().book().roots(direction), isHidden);
    const auto others = std::stable_partition(hidden.begin(), hidden.end(), isStillThere);
    drive().deleteDB(idsOf(Tasks(others, hidden.end())));
    hidden.erase(others, hidden.end());
    return hidden;
}

bool goOnWithKnown(const CloudFileBasePtr& known, const Walk& walk, qint64& code) {
    const Tasks all = withAllBelow(known);
    TaskBook::Keys held, failed;
    bool isOver = true, isMoving = false;
    for (const CloudFileBasePtr& task : qAsConst(all)) {
        const bool isUnread = task->nodeType == NodeFolder && !task->scanFinished;
        if (task::isOver(task->status) && !isUnread) continue;
        isOver = false;
        const bool isHeld = task::state(task->status) == task::State::Held;
        isMoving = isMoving || !isHeld;
        if (isHeld) (task->error ? failed : held).append(task->getlsid());
    }
    code = task::Ok;
    if (isOver) return false;
    QHash<QString, Tasks> parts;  // by the folder that they lie in
    const QVector<QString> keys = lsidsOf(all);
    for (const CloudFileBasePtr& task : all + hiddenIn({keys.begin(), keys.end()}, directionOf(*known)))
        parts[task->getplsid()].append(task);
    // What a person holds in it stays so while the rest goes on.
    inParts(isMoving ? failed : failed + held, [](const TaskBook::Keys& part) { drive().book().start(part); });
    const auto top = known.dynamicCast<CloudFolder>();
    QVector<FolderPtr> left;
    if (top) left.append(top);
    while (!left.isEmpty()) {
        const FolderPtr folder = left.takeLast();
        const qint64 result = folder->scanFinished ? addNews(folder, parts.value(folder->getlsid()), walk, left)
                                                   : goThrough(folder, walk);
        if (code == task::Ok) code = result;
        if (result == task::StopRequested || endsWalk(result)) break;
    }
    return true;
}

// Of which a person has paused all that had got its tasks, before the process ended or he logged out.
static QSet<QString> pausedBatches() {
    QSet<QString> paused, others;
    for (const CloudFileBasePtr& task : drive().book().all()) {
        if (task->nodeType != NodeFile || task::isOver(task->status)) continue;
        const bool isPaused = task::state(task->status) == task::State::Held && !task->error;
        (isPaused ? paused : others).insert(task->getseqNo());
    }
    return paused - others - QSet<QString>{QString()};
}

void goThroughRest(const Walk& uploads, const Walk& downloads) {
    const SinceNow clicksUp(Direction::Up), clicksDown(Direction::Down);
    const QSet<QString> paused = pausedBatches();
    QVector<FolderPtr> left = drive().unwalkedFolders();
    while (!left.isEmpty()) {
        const FolderPtr folder = left.takeFirst();
        drive().goOnWithBatch(folder->getseqNo());
        const Walk& walk = folder->operType == OperUpload ? uploads : downloads;
        const SinceNow& clicks = folder->operType == OperUpload ? clicksUp : clicksDown;
        const auto addPaused = [&walk, &clicks](const Tasks& tasks) {
            pauseFiles(tasks);
            if (clicks.isAllStarted()) drive().book().start(lsidsOf(tasks));  // the click didn't know them yet
            walk.added(tasks);
        };
        const qint64 code =
            goThrough(folder, paused.contains(folder->getseqNo()) ? Walk{walk.era, addPaused, walk.session} : walk);
        if (folder->operType == OperDownload) TaskMountProcessThread::tellOfBatch(folder->getseqNo());
        if (!endsWalk(code)) continue;
        // Those on their way up lie on this machine.
        const auto end = std::stable_partition(left.begin(), left.end(), [&](const FolderPtr& other) {
            return code != task::DiskFull && other->operType == OperUpload;
        });
        fail(QVector<FolderPtr>(end, left.end()), code);
        left.erase(end, left.end());
    }
}

}  // namespace mounted
