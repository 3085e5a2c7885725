#include "mountedfolders.h"

#include <QFileInfo>
#include <algorithm>
#include <mutex>

#include "base/async/asynop.h"
#include "base/files/cxfileinfo.h"
#include "base/files/uploadable.h"
#include "base/http/transportresult.h"
#include "base/limits.h"
#include "base/log.h"
#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "downloadtasks.h"
#include "mount/cloudmountpdsmanager.h"
#include "mount/drive.h"
#include "mount/mounttaskqueuemanager.h"
#include "mount/taskmountprocessthread.h"
#include "mountedcommands.h"
#include "net/patience.h"
#include "schedule/transfernotices.h"
#include "uploadadmission.h"

namespace mounted {

using FolderPtr = QSharedPointer<CloudFolder>;

namespace {

constexpr std::chrono::minutes LongestCreation{5};

// A request and the search for what it has left must not both make the tasks of one folder.
class InWork {
public:
    explicit InWork(const CloudFolder& folder) : m_key(folder.getlsid()) {
        std::lock_guard<std::mutex> lock(mutex());
        m_isMine = !keys().contains(m_key);
        if (m_isMine) keys().insert(m_key);
    }
    ~InWork() {
        std::lock_guard<std::mutex> lock(mutex());
        if (m_isMine) keys().remove(m_key);
    }
    InWork(const InWork&) = delete;
    InWork& operator=(const InWork&) = delete;
    bool isMine() const { return m_isMine; }

private:
    static std::mutex& mutex() {  // guards the keys
        static auto& only = *new std::mutex;
        return only;
    }
    static QSet<QString>& keys() {
        static auto& only = *new QSet<QString>;
        return only;
    }
    const QString m_key;
    bool m_isMine;
};

// Its folder or everything has been stopped, the account leaves, or the process ends.
bool isStopped(const FolderPtr& folder, const Walk& walk) {
    const bool isUpload = folder->operType == OperUpload;
    const MountTaskQueueManager& queues = *MountTaskQueueManager::instance();
    return (isUpload ? queues.isUploadStopped() : queues.isDownloadStopped()) ||
           !(drive().book().era(isUpload ? Direction::Up : Direction::Down) == walk.era) ||
           task::state(folder->status) == task::State::Stopped || drive().at(folder->getlsid()) != folder;
}

// What can't go up stands in the list as failed. The code tells the first reason.
qint64 findUploads(const CloudFolder& folder, Tasks& found, qint64& leftOut) {
    std::vector<DirectoryEntry> entries;
    if (!listUploadable(folder.getlocalPath(), entries, Links::Followed)) return upload::Unreadable;
    const upload::Origin origin{folder.h5CatalogType, folder.getSessionId()};
    for (const DirectoryEntry& entry : entries) {
        const QString path = folder.getlocalPath() + '/' + entry.name;
        const upload::Code failure = upload::whyUnreadable(path);
        if (failure && upload::hasGone(path)) continue;
        const CloudFileBasePtr task = drive().makeUploadNode(
            folder.id, folder.getlsid(), path, {}, folder.businessType, folder.getseqNo(), folder.getserverParentPath(),
            folder.getbusinessRootSid(), folder.getupSrvFilePath(), false, {}, failure);
        if (!task) continue;  // it has gone just now
        if (leftOut == task::Ok) leftOut = failure;
        task->accountId = folder.accountId.loadAcquire();  // somebody else may have logged in meanwhile
        upload::setOrigin(*task, origin);
        found.append(task);
    }
    return task::Ok;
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
            download::chooseFileName(*file, folder.getlocalPath(), names);
            download::mayReplaceOlder(folder.getlocalPath(), *file, folder.gettaskStartTime());
            download::sendTo(folder.getlocalPath(), *file);
            if (drive().isInDowning(task)) continue;
        } else {
            task->setlocalPath(folder.getlocalPath() + '/' + safeLocalName(task->getname()));
        }
        task->status = STATUS_DOWN_WAIT;
        task->currentSize = 0;
        found.append(task);
    }
    return task::Ok;
}

void hold(const FolderPtr& folder, qint64 code) {
    const Direction direction = folder->operType == OperUpload ? Direction::Up : Direction::Down;
    const TaskBook::Keys key{folder->getlsid()};
    drive().book().setError(key, code);
    drive().book().setStatus(key, task::status(task::State::Held, direction));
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
    const auto mustStop = [&] { return isStopped(folder, walk); };
    if (mustStop()) return task::StopRequested;
    const Patience patience(mustStop);
    Tasks found;
    qint64 leftOut = task::Ok;
    const qint64 code =
        folder->operType == OperUpload ? findUploads(*folder, found, leftOut) : findDownloads(*folder, found);
    if (mustStop()) return task::StopRequested;  // whatever has become of it: it is gone through after the next login
    if (code != task::Ok) {
        fail({folder}, code);
        return code;
    }
    if (const qint64 refusal = drive().addBelow(folder, found, walk.era)) {
        if (refusal != task::StopRequested) fail({folder}, refusal);
        return refusal;
    }
    walk.added(found);
    for (const CloudFileBasePtr& task : qAsConst(found)) {
        const auto next = task.dynamicCast<CloudFolder>();
        if (next && !next->error) below.append(next);
        if (next && next->error) tellFailedFolder(next, next->error);
    }
    return leftOut;
}

}  // namespace

// Nothing else would find room, or would be answered.
static bool endsWalk(qint64 code) { return code == task::DiskFull || transport::isOutOfReach(code); }

bool haveTooManyDownloads() { return drive().downloadNumber() > limits::MostTransfers; }

qint64 goThrough(const FolderPtr& folder, const Walk& walk) {
    QVector<FolderPtr> left{folder};
    qint64 failure = task::Ok;
    while (!left.isEmpty()) {
        const qint64 code = goThroughOne(left.takeLast(), walk, left);
        if (code == task::StopRequested) return code;
        if (failure == task::Ok) failure = code;
        if (!endsWalk(code)) continue;
        fail(left, code);
        return code;
    }
    return failure;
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
    const QSet<QString> paused = pausedBatches();
    QVector<FolderPtr> left = drive().unwalkedFolders();
    while (!left.isEmpty()) {
        const FolderPtr folder = left.takeFirst();
        drive().goOnWithBatch(folder->getseqNo());
        const Walk& walk = folder->operType == OperUpload ? uploads : downloads;
        const auto addPaused = [&walk](const Tasks& tasks) {
            pauseFiles(tasks);
            walk.added(tasks);
        };
        const qint64 code = goThrough(folder, paused.contains(folder->getseqNo()) ? Walk{walk.era, addPaused} : walk);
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
