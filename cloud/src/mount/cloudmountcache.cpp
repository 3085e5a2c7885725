#include "mount/cloudmountcache.h"

#include <QFileInfo>
#include <algorithm>

#include "cache/clouddiskcache.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "cache/uploadrecord.h"
#include "db/clouddisktables.h"
#include "disk/partialfiles.h"
#include "mount/mounttaskqueuemanager.h"
#include "net/businesstype.h"

using FilePtr = QSharedPointer<CloudFileBase>;
using task::State;

namespace {

constexpr std::chrono::seconds LongestWaitForRuns{10};

const QVector<int> EndColumns{CloudDiskDb::status, CloudDiskDb::status2, CloudDiskDb::error, CloudDiskDb::taskStartTime,
                              CloudDiskDb::sid};
// By whoever transfers a file.
const QVector<int> LearntColumns{CloudDiskDb::name,        CloudDiskDb::localPath,    CloudDiskDb::size,
                                 CloudDiskDb::currentSize, CloudDiskDb::taskId,       CloudDiskDb::transferUrl,
                                 CloudDiskDb::HASH,        CloudDiskDb::thumbnailUrl, CloudDiskDb::localUpdateTime,
                                 CloudDiskDb::localStamp,  CloudDiskDb::askedAt};

CloudDiskDb& db() { return *CloudDiskDb::instance(); }

bool isFile(const CloudFileBase& task) { return task.nodeType == NodeFile; }

// What callers may change; the rest is fixed by a task's maker, or for those that transfer it.
bool isForCallers(CloudDiskDb::Field field) {
    using Db = CloudDiskDb;
    static const QSet<int> fields{Db::sid,
                                  Db::pid,
                                  Db::psid,
                                  Db::name,
                                  Db::businessType,
                                  Db::status,
                                  Db::status2,
                                  Db::businessRootSid,
                                  Db::serverFilePath,
                                  Db::serverParentPath,
                                  Db::transferUrl,
                                  Db::taskId,
                                  Db::size,
                                  Db::currentSize,
                                  Db::localPath,
                                  Db::localUpdateTime,
                                  Db::MD5,
                                  Db::taskStartTime,
                                  Db::error,
                                  Db::thumbnailUrl};
    return fields.contains(field);
}

// With all that was in it, as far as a folder has been gone through.
bool isDone(const CloudFileBase& task) {
    const State state = task::state(task.status);
    return state == State::Stopped || (state == State::Finished && (isFile(task) || task.scanFinished));
}
bool hasEnded(const CloudFileBase& task) {
    return isDone(task) || (task::state(task.status) == State::Held && task.error);
}

// All of a request in which something isn't done. Those that are there stay known, too: whoever asks for it again would have
// them made a second time.
QSet<int> requestsInUse(const QVector<FilePtr>& tasks) {
    QHash<int, int> above;
    QHash<int, QVector<int>> below;
    for (const FilePtr& task : tasks) {
        above[task->id] = task->pid;
        below[task->pid].append(task->id);
    }
    QSet<int> inUse;
    for (const FilePtr& task : tasks) {
        if (isDone(*task)) continue;
        for (int id = task->id; above.contains(id) && !inUse.contains(id); id = above[id]) inUse.insert(id);
    }
    QVector<int> left(inUse.cbegin(), inUse.cend());
    while (!left.isEmpty()) {
        for (const int id : below.value(left.takeLast())) {
            if (inUse.contains(id)) continue;
            inUse.insert(id);
            left.append(id);
        }
    }
    return inUse;
}

// A task that nobody can do anything with any more: stopped, or a folder that is there with all that was in it.
bool isSpent(const CloudFileBase& task, const QSet<int>& inUse) {
    if (task::state(task.status) == State::Stopped) return true;
    if (isFile(task)) return task.operType == OperDownload && task.status == STATUS_NONE;
    return isDone(task) && !inUse.contains(task.id);
}

}  // namespace

CloudMountCache::CloudMountCache() : TaskStore(TaskBook::Shape::Flat) {}
CloudMountCache::~CloudMountCache() {
    if (Singleton<CloudDiskDb>::isInstanceExist()) m_rows.flush();  // writes that found no room know this object
}

int CloudMountCache::spaceOf(const CloudFileBase&) const { return MountedPds; }

// ---- the account ----

int CloudMountCache::refreshAccount(int accountId, QString accountName) {
    m_book.shut(Gate::Loading);
    const auto end = std::chrono::steady_clock::now() + LongestWaitForRuns;
    for (const Direction direction : {Direction::Up, Direction::Down})
        m_book.awaitRuns(direction,
                         std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now()));
    const bool areWritten = m_rows.flush();  // else what has just been changed would come back as it was
    {
        QMutexLocker lock(&m_mutex);
        if (areWritten)
            m_unwritten.clear();
        else
            m_unwritten[this->accountId()] = m_book.all();
        m_batchesUnderWay.clear();
    }
    setAccount(accountId, accountName);  // first: whoever has the new era has the new account, too
    m_book.clear();
    m_rows.flush();  // what a long command has changed until then
    load(accountId);
    m_book.open(Gate::Loading);
    return 0;
}

QVector<CloudMountCache::FilePtr> CloudMountCache::tasksOf(int accountId) {
    QMutexLocker lock(&m_mutex);
    if (m_unwritten.contains(accountId)) return m_unwritten.value(accountId);
    lock.unlock();
    return db().getMountDownUpTaskList(accountId);
}

void CloudMountCache::load(int accountId) {
    const QVector<FilePtr> rows = tasksOf(accountId);
    const QSet<int> inUse = requestsInUse(rows);
    QVector<FilePtr> tasks, spent;
    for (const FilePtr& task : rows) {
        const bool isHidden = isFile(*task) && task::state(task->status) == State::Stopped;  // see delFinishList()
        const bool isNeeded = isHidden && inUse.contains(task->id);
        (!isNeeded && isSpent(*task, inUse) ? spent : tasks).append(task);
    }
    removeForgottenPartialFiles(rows);
    deleteAll(spent);
    m_book.expect(tasks.size());
    inParts(tasks, [&](const QVector<FilePtr>& part) { m_book.load(part); });
}

void CloudMountCache::goOn() {
    m_book.hasLoggedIn();  // some may be about to fail for want of that
    TaskBook::Keys keys;
    for (const FilePtr& task : m_book.roots(Direction::Up) + m_book.roots(Direction::Down))
        if (task::goesOnAfterLogin(task->status, task->error)) keys << task->getlsid();
    inParts(keys, [this](const TaskBook::Keys& part) { m_book.goOn(part); });
}

// ---- tasks ----

TaskBook::Keys CloudMountCache::keysOf(const QVector<int>& ids) const {
    return gathered<TaskBook::Keys>(ids, [this](int id) { return m_book.lsidById(id); });
}

int CloudMountCache::modify(int id, CloudDiskDb::Field field, const QVariant& value, bool persist, bool immediately) {
    const QString key = m_book.lsidById(id);
    return key.isEmpty() || !isForCallers(field) ? 1 : modify(key, field, value, persist, immediately);
}

int CloudMountCache::modifyAll(QVector<int> ids, CloudDiskDb::Field field, const QVariant& value) {
    DbTransaction transaction(db());
    for (const int id : ids) modify(id, field, value, true, true);
    if (transaction.commit()) return 1;
    QVector<TaskRows::Due> due;
    for (const int id : ids)
        if (const FilePtr task = at(id)) due.append({task, {field}});
    m_rows.later(due);
    return 0;
}

Ending CloudMountCache::end(const TaskRunPtr& run, qint64 code) {
    return m_ends.end(db(), run, code, [this](const auto& all) { endAll(all); });
}

QVector<Ending> CloudMountCache::endSent(const QVector<TaskRunPtr>& runs) {
    std::vector<CommonEnds::End> ends;
    for (const TaskRunPtr& run : runs) ends.push_back({run, task::Ok, Ending::Over});
    std::vector<CommonEnds::End*> all;
    for (CommonEnds::End& end : ends) all.push_back(&end);
    endAll(all);
    return mapped<QVector<Ending>>(ends, &CommonEnds::End::ending);
}

void CloudMountCache::endAll(const std::vector<CommonEnds::End*>& all) {
    DbTransaction transaction(db());  // a kill between the two would leave it at the wrong place
    for (CommonEnds::End* each : all) {
        const FilePtr task = each->run->task();
        each->ending = each->run->end(each->code);
        if (each->ending != Ending::Finished) continue;
        modify(task->getlsid(), CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc(), true, true);
        if (isFile(*task) && task->operType == OperUpload) db().deleteSliceUploadInfo(task->getlsid());
    }
    if (transaction.commit()) return;
    QVector<TaskRows::Due> due;  // what had found no room before was in it, too
    for (const CommonEnds::End* each : all) {
        const FilePtr task = each->run->task();
        due.append({task, isFile(*task) ? EndColumns + LearntColumns : EndColumns});
    }
    m_rows.later(due);
}

// ---- making tasks ----

QSharedPointer<CloudFileBase> CloudMountCache::makeUploadNode(int pid, QString plsid, QString localPath, QString psid,
                                                              int businessType, const QString& seqNo,
                                                              const QString& serverParentPath,
                                                              const QString& businessRootSid,
                                                              const QString& upSrvFilePath, bool store, Era era,
                                                              qint64 failure) {
    const QFileInfo local(localPath);
    if (!failure && (local.fileName().trimmed().isEmpty() || (!local.isFile() && !local.isDir()))) return {};
    const FilePtr task = newUpload(local, accountId());
    task->setlsid(newTaskLsid());
    task->pid = pid;
    task->setplsid(plsid);
    task->setpsid(psid);
    task->businessType = businessType;
    task->setseqNo(seqNo);
    task->setserverParentPath(serverParentPath);
    task->setbusinessRootSid(businessRootSid);
    if (isFile(*task)) task->setupSrvFilePath(upSrvFilePath);
    if (failure) {
        task->error = failure;
        task->status = STATUS_UP_PAUSE;
    }
    if (store) addNodetoDB({task}, era);
    return task;
}

QSharedPointer<CloudFileBase> CloudMountCache::makeBlockUploadNode(int pid, QString lsid, QString plsid,
                                                                   QString localPath, QString psid, int businessType,
                                                                   const QString& seqNo,
                                                                   const QString& serverParentPath,
                                                                   const QString& businessRootSid) {
    const FilePtr task =
        makeUploadNode(pid, plsid, localPath, psid, businessType, seqNo, serverParentPath, businessRootSid, {}, false);
    if (!task) return {};
    task->setlsid(lsid);
    if (addFlat({task}).isEmpty()) return task;
    QVector<int> adopted;
    for (const FilePtr& child : m_book.roots(Direction::Up)) {
        if (child->getplsid() != lsid) continue;
        child->pid = task->id.loadAcquire();
        adopted.append(child->id);
    }
    db().modifyMountPidByPlsid(adopted, task->id);
    return task;
}

// Under the database's lock: a login that comes between must not load a row that is refused here, and is about to go.
void CloudMountCache::addNodetoDB(const QVector<QSharedPointer<CloudFileBase>>& tasks, Era era) {
    inParts(tasks, [&](const QVector<FilePtr>& part) {
        const auto step = db().hold();
        addFlat(filtered(part, [](const FilePtr& task) { return !task.isNull(); }), era);
    });
}

// Part by part, as others use the tables, too. A kill in between leaves a folder that hasn't been gone through; whoever does
// that finds those that are there by belowAlready().
qint64 CloudMountCache::addBelow(const FilePtr& folder, const QVector<QSharedPointer<CloudFileBase>>& tasks, Era era) {
    const auto isIn = [this](const FilePtr& task) {
        const bool isDownload = task->operType == OperDownload;  // somebody may have asked for it at the same moment
        return m_book.at(task->getlsid()) || (isDownload && m_book.onItsWay(*task));
    };
    QVector<FilePtr> added;
    bool isWhole = true, isFull = false;
    inParts(tasks, [&](const QVector<FilePtr>& part) {
        if (!isWhole) return;
        const auto step = db().hold();  // as below
        added += addFlat(part, era);
        isWhole = std::all_of(part.begin(), part.end(), isIn);
        isFull = std::any_of(part.begin(), part.end(), [](const FilePtr& task) { return task->id == -1; });
    });
    isWhole = isWhole && task::state(folder->status) != State::Stopped;
    if (isWhole && modify(folder->getlsid(), CloudDiskDb::scanFinished, 1, true, true) == 0) return task::Ok;
    // Fewer than the folder holds: nothing of it remains, but what a person has stopped. That would come with the next walk.
    // What a login has taken away meanwhile is found by it.
    const auto canGo = [this](const FilePtr& task) {
        return at(task->getlsid()) == task && task::state(task->status) != State::Stopped;
    };
    inParts(added, [&](const QVector<FilePtr>& part) {
        const auto step = db().hold();  // as below
        deleteAll(filtered(part, canGo));
    });
    return isFull ? task::DiskFull : task::StopRequested;
}

CloudFileBasePtr CloudMountCache::belowAlready(const CloudFileBase& folder, const CloudFileBase& found) const {
    const QString lsid = folder.getlsid();
    if (found.operType == OperUpload)
        return m_book.byPath(found.accountId, found.getlocalPath(), found.getseqNo(), lsid);
    const QVector<FilePtr> same = m_book.downloadsOf(found.getsid());
    const auto known =
        std::find_if(same.begin(), same.end(), [&](const FilePtr& task) { return task->getplsid() == lsid; });
    return known == same.end() ? nullptr : *known;
}

int CloudMountCache::add(QSharedPointer<CloudFileBase> task, bool findExisting, Era era) {
    if (!task || task->id != -1) return 1;
    if (task->getlsid().isEmpty()) task->setlsid(newTaskLsid());
    if (!findExisting) {
        const auto step = db().hold();  // as above
        return addFlat({task}, era).isEmpty() ? 1 : 0;
    }
    const int id = db().addMount(task, true);
    if (id != -1) task->id = id;
    return addCache(task) ? 0 : 1;
}

bool CloudMountCache::addCache(QSharedPointer<CloudFileBase> task) {
    if (!task || task->id == -1) return false;
    if (const QString known = m_book.lsidById(task->id); !known.isEmpty() && known != task->getlsid())
        m_book.remove({known});
    return TaskBook::isIn(m_book.add(task));
}

// ---- lists ----

QVector<int> CloudMountCache::uploadList(int accountId, bool withFolders, bool onlyClean) const {
    return idsOf(filtered(m_book.roots(Direction::Up), [&](const FilePtr& task) {
        return task->accountId == accountId && !task::isOver(task->status) && (withFolders || isFile(*task)) &&
               !(onlyClean && task->error);
    }));
}
QVector<int> CloudMountCache::downloadList(int accountId) const {
    return idsOf(filtered(m_book.roots(Direction::Down), [&](const FilePtr& task) {
        return task->accountId == accountId && !task::isOver(task->status) && isFile(*task);
    }));
}
QVector<int> CloudMountCache::finishList(int accountId) const {
    const auto isMeant = [&](const FilePtr& task) {
        return task->accountId == accountId && task::state(task->status) == State::Finished && isFile(*task);
    };
    QVector<int> ids = idsOf(filtered(m_book.roots(Direction::Up) + m_book.roots(Direction::Down), isMeant));
    std::sort(ids.begin(), ids.end());
    return ids;
}

QVector<QSharedPointer<CloudFolder>> CloudMountCache::unwalkedFolders() const {
    QVector<QSharedPointer<CloudFolder>> folders;
    for (const FilePtr& task : m_book.roots(Direction::Up) + m_book.roots(Direction::Down)) {
        const bool isUnwalked = !isFile(*task) && !task->scanFinished && task::state(task->status) != State::Stopped;
        if (isUnwalked) folders.append(task.dynamicCast<CloudFolder>());
    }
    return folders;
}

void CloudMountCache::stopWalks(Direction direction) {
    m_book.closeEra(direction);
    QVector<TaskRows::Due> due;
    for (const auto& folder : unwalkedFolders()) {
        if ((folder->operType == OperUpload) != (direction == Direction::Up)) continue;
        folder->scanFinished = 1;
        due.append({folder, {CloudDiskDb::scanFinished}});
    }
    if (!due.isEmpty()) m_rows.now(due);
}

bool CloudMountCache::delDirNode(int accountId) const {
    const auto tasks = m_book.all();
    return std::none_of(tasks.begin(), tasks.end(), [accountId](const FilePtr& task) {
        const int status = task->status;
        return task->accountId == accountId &&
               (status == STATUS_UP_RUN || status == STATUS_UP_PAUSE || status == STATUS_DOWN_WAIT);
    });
}

bool CloudMountCache::isInDowning(QSharedPointer<CloudFileBase> task) const {
    const FilePtr known = task ? m_book.onItsWay(*task) : nullptr;
    if (!known) return false;
    task->id = known->id.loadAcquire();
    task->setlsid(known->getlsid());
    task->status = known->status.loadAcquire();
    return true;
}

bool CloudMountCache::getCacheDownLoadDetailesBySeqNo(const QString& seqNo, int& total, int& failed,
                                                      int& succeeded) const {
    for (const FilePtr& task : m_book.roots(Direction::Down)) {
        if (task->getseqNo() != seqNo) continue;
        total++;
        if (hasEnded(*task)) (task->error ? failed : succeeded)++;
    }
    return false;
}

// ---- deleting ----

// A worker that hasn't heard of the end yet may be writing checkpoints: those of its task go when it has let go.
void CloudMountCache::deleteAll(const QVector<FilePtr>& tasks) {
    inParts(tasks, [this](const QVector<FilePtr>& part) {
        TaskBook::Keys keys, busy;
        {
            DbTransaction transaction(db());
            for (const FilePtr& task : part) {
                const QString key = task->getlsid();
                keys << key;
                if (m_book.hasRun(key)) busy << key;
                db().delMount(task->id);
                if (!isFile(*task)) continue;
                db().deleteSliceUploadInfo(key);
                db().deleteSliceDownloadInfo(key);
            }
            if (!transaction.commit()) busy = keys;  // the disk is full: else they would be back after the next login
        }
        m_book.remove(keys);
        m_rows.removeLater(busy);
    });
}

void CloudMountCache::deleteDB(QVector<int> ids) {
    const auto tasks = gathered<QVector<FilePtr>>(ids, [this](int id) { return at(id); });
    if (!tasks.isEmpty()) deleteAll(tasks);
}
void CloudMountCache::deleteDB(int id) { deleteDB(QVector<int>{id}); }

bool CloudMountCache::deleteCache(int id) {
    m_book.remove(keysOf({id}));
    return id != -1;
}
int CloudMountCache::remove(int id) {
    deleteDB(id);
    return id == -1;
}
int CloudMountCache::delFinishList(int id) { return delFinishList(QVector<int>{id}); }
int CloudMountCache::delFinishList(const QVector<int>& ids) {
    const QVector<FilePtr> over = filtered(gathered<QVector<FilePtr>>(ids, [this](int id) { return at(id); }),
                                           [](const FilePtr& task) { return task::isOver(task->status); });
    const auto isOfFolder = [](const FilePtr& task) { return !isFile(*task) || !task->getplsid().isEmpty(); };
    const bool haveFolders = std::any_of(over.begin(), over.end(), isOfFolder);  // only they need a look at all tasks
    const QSet<int> inUse = haveFolders ? requestsInUse(m_book.all()) : QSet<int>();
    // Whoever asks again for the folder of a file, or goes through it once more, would bring again what isn't known there. No
    // list shows what is stopped, and the login after the request's end forgets it.
    QVector<TaskRows::Due> hidden;
    for (const FilePtr& task : over) {
        if (!isFile(*task) || !inUse.contains(task->id)) continue;
        const Direction direction = task->operType == OperUpload ? Direction::Up : Direction::Down;
        m_book.setStatus({task->getlsid()}, task::status(State::Stopped, direction));
        hidden.append({task, {CloudDiskDb::status}});
    }
    if (!hidden.isEmpty()) m_rows.now(hidden);
    deleteAll(filtered(
        over, [&](const FilePtr& task) { return isFile(*task) ? !inUse.contains(task->id) : isSpent(*task, inUse); }));
    return 0;
}
int CloudMountCache::delDownloadList(int id) { return delDownloadList(QVector<int>{id}); }
int CloudMountCache::delDownloadList(const QVector<int>& ids) {
    deleteDB(ids);
    return 0;
}

// ---- batches ----

bool CloudMountCache::addDownLoadSeqNo(const QString& seqNo) {
    QMutexLocker lock(&m_mutex);
    m_batches.append(seqNo);
    return true;
}
QVector<QString> CloudMountCache::getDownLoadSeqNo() const {
    QMutexLocker lock(&m_mutex);
    return m_batches;
}

// The newest download ends last, so the one that was found open stays so for long.
bool CloudMountCache::hasBatchEnded(const QString& seqNo) const {
    const auto isOpen = [&](const FilePtr& task) { return task->getseqNo() == seqNo && !hasEnded(*task); };
    {
        QMutexLocker lock(&m_mutex);
        const Batch batch = m_batchesUnderWay.value(seqNo);
        if (batch.requests) return false;
        if (batch.open && isOpen(batch.open) && at(batch.open->getlsid()) == batch.open) return false;
    }
    const QVector<FilePtr> tasks = m_book.roots(Direction::Down);
    const auto open = std::find_if(tasks.rbegin(), tasks.rend(), isOpen);
    QMutexLocker lock(&m_mutex);
    m_batchesUnderWay[seqNo].open = open == tasks.rend() ? nullptr : *open;
    return open == tasks.rend();
}

void CloudMountCache::beginRequest(const QString& seqNo) {
    QMutexLocker lock(&m_mutex);
    Batch& batch = m_batchesUnderWay[seqNo];
    batch.requests++;
    batch.isTold = false;
}
void CloudMountCache::endRequest(const QString& seqNo, bool isWhole) {
    QMutexLocker lock(&m_mutex);
    const auto batch = m_batchesUnderWay.find(seqNo);
    if (batch == m_batchesUnderWay.end()) return;  // a login has come between
    batch->requests--;
    batch->isWhole = batch->isWhole && isWhole;
    if (!batch->requests && !m_batches.contains(seqNo)) m_batchesUnderWay.erase(batch);  // nobody wants to know
}
void CloudMountCache::goOnWithBatch(const QString& seqNo) {
    QMutexLocker lock(&m_mutex);
    if (const auto batch = m_batchesUnderWay.find(seqNo); batch != m_batchesUnderWay.end()) batch->isTold = false;
}
bool CloudMountCache::takeBatchEnd(const QString& seqNo, bool& isWhole) {
    QMutexLocker lock(&m_mutex);
    Batch& batch = m_batchesUnderWay[seqNo];
    isWhole = batch.isWhole;
    return !batch.requests && !std::exchange(batch.isTold, true);
}

// ---- the table ----

int CloudMountCache::addRow(const CloudFileBasePtr& task) { return db().addMount(task, false); }

bool CloudMountCache::storeRow(const CloudFileBase& task, const QVector<int>& fields) {
    QVector<int> columns;  // the book writes some that only the disk's table has
    for (const int field : fields)
        if (!mountTasks().table().columnOf(field).isEmpty()) columns << field;
    return columns.isEmpty() || db().storeMount(task, columns);
}

bool CloudMountCache::removeRow(const QString& lsid) {
    db().deleteSliceUploadInfo(lsid);
    db().deleteSliceDownloadInfo(lsid);
    return db().delMount(lsid);
}
bool CloudMountCache::removeRow(int id) { return db().delMount(id); }

void CloudMountCache::queue(const TaskQueues::Ready& ready) {
    const auto rowsOf = [this](const QStringList& keys) {
        return idsOf(gathered<QVector<FilePtr>>(keys, [this](const QString& key) { return at(key); })).toList();
    };
    MountTaskQueueManager& queues = *MountTaskQueueManager::instance();
    if (const QList<int> ids = rowsOf(ready.uploadFolders + ready.downloadFolders); !ids.isEmpty())
        queues.pushNonUpDownTasks(ids);
    if (const QList<int> ids = rowsOf(ready.uploads); !ids.isEmpty()) queues.pushUploadTasks(ids);
    if (const QList<int> ids = rowsOf(ready.downloads); !ids.isEmpty()) queues.pushDownloadTasks(ids);
}
