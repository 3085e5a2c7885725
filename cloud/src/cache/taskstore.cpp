#include "cache/taskstore.h"

#include <algorithm>

#include "account/mailaccount.h"
#include "cache/cloudcache.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "db/clouddisktables.h"
#include "db/openscans.h"
#include "platform/lasting.h"

namespace {

using Db = CloudDiskDb;

bool isFixed(Db::Field field) {  // put() refuses these fields: set them in the record itself
    switch (field) {
        case Db::seqNo:
        case Db::nodeType:
        case Db::operType:
        case Db::h5CatalogType:
        case Db::netCatalogType:
        case Db::notifyFlag:
        case Db::sessionId:
        case Db::localStamp: return true;
        default: return false;
    }
}

bool isCopiedByBook(Db::Field field) {
    return field == Db::localPath || field == Db::plsid || field == Db::sourceLsid || field == Db::name ||
           field == Db::sid || field == Db::taskStartTime;
}

bool isCounted(Db::Field field) {
    return field == Db::status2 || field == Db::scanFinished || field == Db::showInFinishList;
}

// The stores of all drives that were used so far.
Guarded<QSet<TaskStore*>>& stores() { return lasting<stores>(); }

// Returns whether the book has an unfinished upload of this path. isAbove: the path is a folder above the file in
// question. Its upload only counts if it may not have found all files yet.
bool hasUpload(const TaskBook& book, const QString& path, bool isAbove) {
    const auto isScanDue = [](const CloudFileBase& folder) {
        // The scan of a top folder also lists the folders in it. Their own scanFinished only tells whether that has
        // failed.
        return folder.scanFinished == SCAN_INCOMPLETE ||
               (folder.getplsid().isEmpty() && folder.scanFinished != SCAN_COMPLETE);
    };
    const TaskBook::Tasks uploads = book.uploadsOf(path);
    return std::any_of(uploads.begin(), uploads.end(), [&](const CloudFileBasePtr& task) {
        return !task::isOver(task->status) && (!isAbove || isScanDue(*task));
    });
}

// The classic tree has no tasks for the folders that it uploads. Until it has scanned one, the table of open scans has
// a row for it.
bool isInOpenScan(const QString& path) { return CloudCache::isInstanceExist() && openscans::isUploadDue(path); }

}  // namespace

TaskStore::TaskStore(TaskBook::Shape shape) : m_rows(*this), m_book(*this, shape) { stores()->insert(this); }
TaskStore::~TaskStore() { stores()->remove(this); }

bool TaskStore::isOnItsWayUp(const QString& localPath, bool isInScans) {
    // Look for the file's own task last: if a scan ends meanwhile, it has made this task.
    if (isInScans && isInOpenScan(localPath)) return true;
    const auto all = stores().hold();
    return std::any_of(all->begin(), all->end(), [&](const TaskStore* store) {
        for (int end = isInScans ? localPath.indexOf('/', 1) : -1; end > 0; end = localPath.indexOf('/', end + 1))
            if (hasUpload(store->m_book, localPath.left(end), true)) return true;
        return hasUpload(store->m_book, localPath, false);
    });
}

QString TaskStore::accountOf(const CloudFileBase& task) const {
    const int owner = task.accountId;
    const auto [here, name] = m_account.get();
    if (owner == -1 || owner == here) return name;
    // A host can make a download's record itself, with an accountId of its own that MailAccount doesn't know. Then the
    // download belongs to the present account.
    const QString known = MailAccount::find(owner).account;
    const bool isOurs = known.isEmpty() ? task.operType == OperDownload : known == name;
    return isOurs ? name : QString();
}

void TaskStore::keepUnwritten() {
    if (!m_rows.isBehind()) return;
    const TaskBook::Tasks tasks = m_book.all();
    m_unwritten->insert(accountId(), tasks);
}

bool TaskStore::findUnwritten(int accountId, TaskBook::Tasks& tasks) {
    const auto unwritten = m_unwritten.hold();
    if (!m_rows.isBehind()) unwritten->clear();
    tasks = unwritten->value(accountId);
    return unwritten->contains(accountId);
}

QSharedPointer<CloudFile> TaskStore::getCloudFileById(int id) const { return at(id).dynamicCast<CloudFile>(); }
QSharedPointer<CloudFolder> TaskStore::getCloudFolderById(int id) const { return at(id).dynamicCast<CloudFolder>(); }

void TaskStore::removeAll(const TaskBook::Keys& lsids) {
    // The rows of folders are deleted after those of idle files. Otherwise a kill in the middle could leave files that
    // no list shows.
    QVector<int> folders;
    bool areGone = true;
    inParts(lsids, [&](const QVector<QString>& part) {
        QVector<int> idle;
        // others: a run still needs the row, or the row's id isn't known, maybe because the row isn't written yet.
        QVector<QString> known, others;
        for (const QString& lsid : part) {
            if (lsid.isEmpty()) continue;
            const CloudFileBasePtr task = at(lsid);
            known.append(lsid);
            if (task && task->id != -1 && !m_book.hasRun(lsid))
                (task->nodeType == NodeFolder ? folders : idle).append(task->id);
            else
                others.append(lsid);
        }
        m_book.remove(known);
        areGone = m_rows.removeNow(idle, areGone);
        m_rows.removeLater(others);
    });
    std::reverse(folders.begin(), folders.end());
    m_rows.removeNow(folders, areGone);
}

void TaskStore::addDelRecord(const QVector<int>& ids) {
    for (const int id : ids)
        if (id != -1) m_deleted->insert(id);
}

QVector<Ending> TaskStore::endDownloads(const QVector<TaskRunPtr>& runs, qint64 code) {
    if (code == task::Ok) {
        const QDateTime now = QDateTime::currentDateTimeUtc();
        for (const TaskRunPtr& run : runs) {
            modify(run->task()->getlsid(), Db::taskStartTime, now, false, false);
            m_rows.withNextWrite({run->task(), {Db::taskStartTime}});
        }
    }
    const QVector<Ending> endings = endAll(runs, code);
    // If a download was requested again, it goes on, although a file has arrived. So store this file's path and stamp,
    // which withNextWrite() has kept. Without them, after a kill, the download couldn't replace the file and would save
    // a second one beside it.
    for (int i = 0; i < runs.size(); i++)
        if (goesOn(endings[i], code)) m_rows.later({{runs[i]->task(), {}}});
    return endings;
}

QVector<Ending> TaskStore::endAll(const QVector<TaskRunPtr>& runs, qint64 code) {
    return TaskRun::endAll(runs, code, STAGE_BEGUN);
}

TaskStore::Put TaskStore::put(CloudFileBase& task, CloudDiskDb::Field field, const QVariant& value) {
    if (isFixed(field)) return Put::Refused;
    const QString key = task.getlsid();
    const qint64 number = value.toLongLong();
    switch (field) {
        case Db::status:
            if (task.status == int(number)) return Put::Same;
            m_book.setStatus({key}, int(number));
            break;
        case Db::error:
            if (task.error == number) return Put::Same;
            m_book.setError(key, number);
            break;
        case Db::size:
            if (task.size == number) return Put::Same;
            m_book.setSize(key, number);
            break;
        case Db::currentSize:
            if (clampToLimit(task.currentSize, task.size) == number) return Put::Same;
            m_book.setCurrentSize(key, clampToLimit(number, task.size));
            break;
        default: {
            const Assigned assigned = downUpTasks().table().assign(task, field, value);
            if (assigned != Assigned::Changed) return assigned == Assigned::Same ? Put::Same : Put::Refused;
            if (isCounted(field)) m_book.recount(key);
            if (isCopiedByBook(field)) m_book.touched(key);
        }
    }
    return Put::Changed;
}

int TaskStore::modify(const QString& key, CloudDiskDb::Field field, const QVariant& value, bool write, bool immediate) {
    const CloudFileBasePtr task = at(key);
    const Put done = task ? put(*task, field, value) : Put::Refused;
    if (done == Put::Refused) return 1;
    if (done == Put::Same || !write) return 0;
    if (immediate)
        m_rows.now({{task, {field}}});
    else
        m_rows.later({{task, {field}}});
    return 0;
}

bool TaskStore::storeAlike(const QVector<CloudFileBasePtr>& tasks, const Values& values) {
    QVector<int> fields;
    for (const auto& value : values) fields.append(value.first);
    bool areStored = true;
    for (const CloudFileBasePtr& task : tasks) areStored = storeRow(*task, fields) && areStored;
    return areStored;
}

QVector<CloudFileBasePtr> TaskStore::addFlat(const QVector<CloudFileBasePtr>& tasks, Era era) {
    QVector<CloudFileBasePtr> added;
    QVector<int> refused;
    for (const CloudFileBasePtr& task : m_rows.addNow(tasks)) {
        if (m_book.add(task, era))
            added.append(task);
        else
            refused.append(task->id);
    }
    m_rows.removeNow(refused);
    return added;
}

qint64 clampToLimit(qint64 value, qint64 limit) {
    return limit > 0 ? std::clamp<qint64>(value, 0, limit) : std::max<qint64>(value, 0);
}
