#include "mount/cloudmountcache.h"

#include <QFileInfo>
#include <algorithm>

#include "cache/clouddiskcache.h"
#include "cache/remotefile.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "cache/uploadrecord.h"
#include "db/clouddisktables.h"
#include "disk/partialfiles.h"
#include "disk/uploadrun.h"
#include "mount/mounttaskqueuemanager.h"
#include "net/businesstype.h"

template class Singleton<CloudMountCache>;

using FilePtr = QSharedPointer<CloudFileBase>;
using task::State;

namespace {

constexpr std::chrono::seconds LongestWaitForRuns{10};

const QVector<int> EndColumns{CloudDiskDb::status, CloudDiskDb::status2, CloudDiskDb::error, CloudDiskDb::taskStartTime,
                              CloudDiskDb::sid};
// Further columns that the transfer of a file changes.
const QVector<int> LearntColumns{CloudDiskDb::name,        CloudDiskDb::localPath,    CloudDiskDb::size,
                                 CloudDiskDb::currentSize, CloudDiskDb::taskId,       CloudDiskDb::transferUrl,
                                 CloudDiskDb::HASH,        CloudDiskDb::thumbnailUrl, CloudDiskDb::localUpdateTime,
                                 CloudDiskDb::localStamp,  CloudDiskDb::askedAt};

CloudDiskDb& db() { return *CloudDiskDb::instance(); }

bool isFile(const CloudFileBase& task) { return task.nodeType == NodeFile; }

// Returns whether modify(id, ...) may change this field.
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

// Returns whether the task is finished, stopped or has failed. A folder of which only a part has failed has no error,
// but STAGE_PARTLY.
bool hasEnded(const CloudFileBase& task) {
    return task::isOver(task.status) ||
           (task::state(task.status) == State::Held && (task.error || task.status2 == STAGE_PARTLY));
}

// Returns whether this is a single file whose upload the user has stopped after its last byte. The service may store it
// all the same.
bool mayComeAfterStop(const FilePtr& task) {
    const auto file = task.dynamicCast<CloudFile>();
    return file && directionOf(*file) == Direction::Up && task::state(file->status) == State::Stopped &&
           !task::hasArrived(file->status2) && remote::hasUploadId(*file) && file->currentSize >= file->size &&
           file->getplsid().isEmpty();
}

}  // namespace

CloudMountCache::CloudMountCache() : TaskStore(TaskBook::Shape::Files) {}
CloudMountCache::~CloudMountCache() {
    // Deferred writes use this object: run them now.
    if (Singleton<CloudDiskDb>::isInstanceExist()) m_rows.flush();
}

int CloudMountCache::spaceOf(const CloudFileBase&) const { return MountedPds; }

// ---- the account ----

int CloudMountCache::refreshAccount(int accountId, QString accountName) {
    // If the gate is shut, a login or logout of the façade has already waited for the runs.
    const auto limit = m_book.isShut(Gate::Loading) ? std::chrono::seconds(0) : LongestWaitForRuns;
    const auto end = std::chrono::steady_clock::now() + limit;
    m_book.shut(Gate::Loading);
    for (const Direction direction : {Direction::Up, Direction::Down})
        m_book.awaitRuns(direction,
                         std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now()));
    m_rows.flush();  // write the latest changes before the rows are read again
    keepUnwritten();
    {
        QMutexLocker lock(&m_mutex);
        m_batchesUnderWay.clear();
    }
    setAccount(accountId, accountName);  // before clear() begins a new era: requests of this era use the new account
    m_book.clear();
    m_rows.flush();  // clear() has waited for commands such as "pause all": write their last changes
    load(accountId);
    m_book.open(Gate::Loading);
    return 0;
}

void CloudMountCache::load(int accountId) {
    // -1: nobody is logged in. Rows with this id come from an older version, which used it for several accounts.
    if (accountId == -1) return;
    QVector<FilePtr> rows;
    if (!findUnwritten(accountId, rows)) rows = db().getMountDownUpTaskList(accountId);
    // Load folders before their contents: normally their ids are lower. Otherwise a finished subfolder could count as a
    // top folder, and would wait again if a file in it is unfinished. uint puts tasks without a row (id -1) last.
    std::stable_sort(rows.begin(), rows.end(),
                     [](const FilePtr& a, const FilePtr& b) { return uint(a->id) < uint(b->id); });
    // Older versions left a download with STATUS_NONE if the user stopped it during its transfer. Without this, the
    // book would let it wait again.
    for (const FilePtr& task : qAsConst(rows))
        if (isFile(*task) && task->operType == OperDownload && task->status == STATUS_NONE)
            task->status = STATUS_DOWN_STOP;
    m_book.load(rows);
    removeForgottenPartialFiles(rows);
    deleteAll(m_book.deletableTasks());
}

void CloudMountCache::goOn() {
    m_book.hasLoggedIn();  // if a run is just failing because no login was valid, its task waits again
    const TaskBook::Keys keys = lsidsOf(m_book.tops(Direction::Up) + m_book.tops(Direction::Down));
    inParts(keys, [this](const TaskBook::Keys& part) { m_book.goOn(part); });
}

// ---- finding and changing tasks ----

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
    return m_ends.end(db(), run, code, [this](const auto& all) { endTogether(all); });
}

QVector<Ending> CloudMountCache::endSent(const QVector<TaskRunPtr>& runs) {
    std::vector<CommonEnds::End> ends;
    for (const TaskRunPtr& run : runs) ends.push_back({run, task::Ok, Ending::Over});
    std::vector<CommonEnds::End*> all;
    for (CommonEnds::End& end : ends) all.push_back(&end);
    endTogether(all);
    return mapped<QVector<Ending>>(ends, &CommonEnds::End::ending);
}

void CloudMountCache::endTogether(const std::vector<CommonEnds::End*>& all) {
    // Write a task's outcome and the time of its end (taskStartTime) in one transaction. If the process were killed in
    // between, lists would show the finished task at the wrong place.
    DbTransaction transaction(db());
    for (CommonEnds::End* each : all) {
        const FilePtr task = each->run->task();
        each->ending = each->run->end(each->code);
        if (each->ending != Ending::Finished) continue;
        modify(task->getlsid(), CloudDiskDb::taskStartTime, QDateTime::currentDateTimeUtc(), true, true);
        if (isFile(*task) && directionOf(*task) == Direction::Up) db().deleteSliceUploadInfo(task->getlsid());
    }
    if (transaction.commit()) return;
    // The rollback may also have undone earlier changes of these tasks. So write all columns that a run can change.
    QVector<TaskRows::Due> due;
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
    // A host may name the folder only by the id of its row. Without the folder's lsid, the file would wait for ever.
    const FilePtr above = plsid.isEmpty() && psid.isEmpty() ? at(pid) : nullptr;
    const bool isFolderOnItsWay = above && directionOf(*above) == Direction::Up && !isFile(*above);
    task->setplsid(isFolderOnItsWay ? above->getlsid() : plsid);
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
    if (addAll({task}, {}).isEmpty()) return task;
    QVector<int> adopted;
    for (const FilePtr& child : m_book.children(lsid)) {
        child->pid = task->id.loadAcquire();
        adopted.append(child->id);
    }
    db().modifyMountPidByPlsid(adopted, task->id);
    return task;
}

// Without an era, a new top folder isn't scanned: the host itself adds the tasks for what lies in it.
// scanFinished is set here already, because the book sets it only after the row is written.
QVector<FilePtr> CloudMountCache::addAll(const QVector<FilePtr>& tasks, Era era) {
    for (const FilePtr& task : tasks)
        if (!isFile(*task)) task->scanFinished = era.number && task->getplsid().isEmpty() ? SCAN_DUE : SCAN_COMPLETE;
    return addFlat(tasks, era);
}

// Holds the database's lock from writing a row until the book has accepted the task. If the book refuses the task, the
// row is deleted again, and no login may load it in between.
void CloudMountCache::addNodetoDB(const QVector<QSharedPointer<CloudFileBase>>& tasks, Era era) {
    inParts(tasks, [&](const QVector<FilePtr>& part) {
        const auto step = db().hold();
        addAll(filtered(part, [](const FilePtr& task) { return !task.isNull(); }), era);
    });
}

int CloudMountCache::add(QSharedPointer<CloudFileBase> task, bool findExisting, Era era) {
    if (!task || task->id != -1) return 1;
    if (task->getlsid().isEmpty()) task->setlsid(newTaskLsid());
    if (!findExisting) {
        const auto step = db().hold();  // so that no login loads the row of a task that the book then refuses
        return addAll({task}, era).isEmpty() ? 1 : 0;
    }
    const int id = db().addMount(task, true);
    if (id != -1) task->id = id;
    return addCache(task) ? 0 : 1;
}

bool CloudMountCache::addCache(QSharedPointer<CloudFileBase> task) {
    if (!task || task->id == -1) return false;
    if (const QString known = m_book.lsidById(task->id); !known.isEmpty() && known != task->getlsid())
        m_book.remove({known});
    return m_book.add(task);
}

// ---- lists ----

QVector<int> CloudMountCache::uploadList(int accountId, bool withFolders, bool onlyClean) const {
    return idsOf(filtered(m_book.listed(Direction::Up), [&](const FilePtr& task) {
        return task->accountId == accountId && task->id != -1 && !task::isOver(task->status) &&
               (withFolders || isFile(*task)) && !(onlyClean && task->error);
    }));
}
QVector<int> CloudMountCache::downloadList(int accountId) const {
    return idsOf(filtered(m_book.listed(Direction::Down), [&](const FilePtr& task) {
        return task->accountId == accountId && task->id != -1 && !task::isOver(task->status) && isFile(*task);
    }));
}
QVector<int> CloudMountCache::finishList(int accountId) const {
    const auto isMeant = [&](const FilePtr& task) {
        return task->accountId == accountId && task::state(task->status) == State::Finished && isFile(*task);
    };
    QVector<int> ids = idsOf(filtered(m_book.listed(Direction::Up) + m_book.listed(Direction::Down), isMeant));
    std::sort(ids.begin(), ids.end());
    return ids;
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
    for (const FilePtr& task : m_book.listed(Direction::Down)) {
        if (task->getseqNo() != seqNo) continue;
        total++;
        if (hasEnded(*task)) (task->error ? failed : succeeded)++;
    }
    return false;
}

// ---- deleting ----

void CloudMountCache::deleteAll(const QVector<FilePtr>& tasks) {
    forgetSlicesLater(tasks);
    QVector<FilePtr> deletable;
    for (const FilePtr& task : tasks) {
        // The service may have stored this file although its upload was stopped. Keep the task: if the user requests
        // the file again, the new task takes the upload over (UploadRun::takeOverStopped()). Otherwise the service
        // would get the file twice.
        if (mayComeAfterStop(task))
            UploadRun::rememberStopped(*this, task.staticCast<CloudFile>());
        else
            deletable.append(task);
    }
    removeAll(lsidsOf(deletable));
}

void CloudMountCache::deleteDB(QVector<int> ids) {
    QVector<FilePtr> tasks;
    QVector<int> rows;  // rows without a task, which the next login would load
    for (const int id : ids) {
        if (const FilePtr task = at(id))
            tasks.append(task);
        else if (id != -1)
            rows.append(id);
    }
    if (!tasks.isEmpty()) deleteAll(tasks);
    m_rows.removeNow(rows);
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
    // While its folder may be scanned again, a file's task can't be deleted: the scan would transfer the file once
    // more. So the task becomes stopped, which hides it from all lists. A later login deletes it.
    const auto isNeeded = [this](const FilePtr& task) { return m_book.isNeeded(task->getlsid()); };
    QVector<TaskRows::Due> hidden;
    for (const FilePtr& task : filtered(over, isNeeded)) {
        if (!isFile(*task)) continue;
        m_book.setStatus({task->getlsid()}, task::status(State::Stopped, directionOf(*task)));
        hidden.append({task, {CloudDiskDb::status}});
    }
    if (!hidden.isEmpty()) m_rows.now(hidden);
    deleteAll(filtered(over, [&](const FilePtr& task) { return !isNeeded(task); }));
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

// Searches for a download that hasn't ended, from the end of the list, because the newest one usually ends last.
// Remembers what it has found: the next call looks at this download first.
bool CloudMountCache::hasBatchEnded(const QString& seqNo) const {
    const auto isOpen = [&](const FilePtr& task) { return task->getseqNo() == seqNo && !hasEnded(*task); };
    {
        QMutexLocker lock(&m_mutex);
        const Batch batch = m_batchesUnderWay.value(seqNo);
        if (batch.requests) return false;
        if (batch.open && isOpen(batch.open) && at(batch.open->getlsid()) == batch.open) return false;
    }
    const QVector<FilePtr> tasks = m_book.listed(Direction::Down);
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
    if (batch == m_batchesUnderWay.end()) return;  // a login has cleared all batches
    batch->requests--;
    batch->isWhole = batch->isWhole && isWhole;
    // If the host hasn't called addDownLoadSeqNo(), it isn't told when this batch ends. So the batch can be forgotten.
    if (!batch->requests && !m_batches.contains(seqNo)) m_batchesUnderWay.erase(batch);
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

int CloudMountCache::addRow(const CloudFileBasePtr& task) {
    if (const FilePtr above = task->pid == -1 ? at(task->getplsid()) : nullptr) task->pid = above->id.loadAcquire();
    return db().addMount(task, false);
}

bool CloudMountCache::storeRow(const CloudFileBase& task, const QVector<int>& fields) {
    // Leaves out columns that only the disk's table has.
    QVector<int> columns;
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
    // A task without a row is left out: the book queues it when it has one.
    const auto rowsOf = [this](const QStringList& keys) {
        return gathered<QList<int>>(keys, [this](const QString& key) {
            const FilePtr task = at(key);
            return task ? qMax<int>(task->id, 0) : 0;
        });
    };
    MountTaskQueueManager& queues = *MountTaskQueueManager::instance();
    if (!ready.scans.isEmpty()) {  // the disk's loops also scan the mounted drive's folders
        TaskQueues::Ready scans;
        scans.scans = ready.scans;
        TaskQueues::current().queue(scans);
    }
    if (const QList<int> ids = rowsOf(ready.uploadFolders + ready.downloadFolders); !ids.isEmpty())
        queues.pushNonUpDownTasks(ids);
    if (const QList<int> ids = rowsOf(ready.uploads); !ids.isEmpty()) queues.pushUploadTasks(ids);
    if (const QList<int> ids = rowsOf(ready.downloads); !ids.isEmpty()) queues.pushDownloadTasks(ids);
}
