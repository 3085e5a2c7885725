#include "cache/taskrows.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "base/records/cloudfile.h"
#include "base/refused.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "cache/taskstore.h"

namespace {

constexpr int TasksInAWrite = 250;  // small, as other threads can't use the database during a write

// Sorts the fields into the order in which their values are read from the record. Another thread may change the record
// meanwhile. What that thread changes last has to be read first, or the row could get values that don't fit together:
//  - transferUrl, an upload's address, is read before the state. Otherwise a finished upload's row could say "waiting",
//    but without the address, and the file would be sent again. So the state is written together with an empty address.
//  - sid is read after the stage. Otherwise the row could say that the service has the file, but not its id.
//  - A download's localPath and localStamp are read after its status. Otherwise the row could say "finished", but with
//    the partial file's path or an older file's stamp.
QVector<int> inReadingOrder(QVector<int> fields, const CloudFileBase& task) {
    const auto* const file = dynamic_cast<const CloudFile*>(&task);
    const bool isDownload = file && file->operType == OperDownload;
    if (fields.removeOne(CloudDiskDb::transferUrl)) {
        fields.prepend(CloudDiskDb::transferUrl);
        const bool isOnItsWay = file && !file->gettransferUrl().isEmpty();
        for (const int field : {CloudDiskDb::status, CloudDiskDb::status2, CloudDiskDb::error})
            if (!isOnItsWay && !fields.contains(field)) fields.append(field);
    }
    if (fields.contains(CloudDiskDb::status2)) {
        fields.removeOne(CloudDiskDb::sid);
        fields.append(CloudDiskDb::sid);
    }
    if (isDownload && fields.contains(CloudDiskDb::status))
        for (const int field : {CloudDiskDb::localPath, CloudDiskDb::localStamp}) {
            fields.removeOne(field);
            fields.append(field);
        }
    return fields;
}

using State = std::tuple<int, int, qint64, bool>;  // status, stage, error, and whether to empty transferUrl

// Returns whether only a file's state has to be written. A command often gives many files the same state, and on the
// disk one statement can write many of them. A file that has arrived is written by itself: its row also needs the
// file's id at the service, or its local path.
bool isStateAlone(const TaskRows::Due& row, const State& state) {
    const auto file = row.task.dynamicCast<CloudFile>();
    const task::State status = task::state(std::get<0>(state));
    const bool hasArrived = task::hasArrived(std::get<1>(state));
    if (status == task::State::Finished || (hasArrived && status != task::State::Stopped)) return false;
    return file && std::all_of(row.fields.begin(), row.fields.end(), [&file](int field) {
               return field == CloudDiskDb::status || field == CloudDiskDb::status2 || field == CloudDiskDb::error ||
                      (field == CloudDiskDb::transferUrl && file->gettransferUrl().isEmpty());
           });
}

// Adds the missing fields. None may come twice, because a field's position tells when it is read.
void unite(QVector<int>& fields, const QVector<int>& others) {
    for (const int field : others)
        if (!fields.contains(field)) fields.append(field);
}

}  // namespace

bool TaskRows::store(const Due& row) {
    const QVector<int> fields = inReadingOrder(row.fields, *row.task);
    const auto folder = row.fields.contains(CloudDiskDb::status) ? row.task.dynamicCast<CloudFolder>() : nullptr;
    const int status = folder ? m_store.book().rowStatus(*folder) : row.task->status.loadAcquire();
    if (!folder || status == folder->status) return m_store.storeRow(*row.task, fields);
    CloudFolder shown(*folder);
    shown.status = status;
    return m_store.storeRow(shown, fields);
}

// An exception counts as a failed write, so that the caller writes the rows later.
bool TaskRows::store(const QVector<Due>& rows) {
    return task::codeOf([&] { return storeAll(rows) ? task::Ok : task::Failed; }) == task::Ok;
}

bool TaskRows::storeAll(const QVector<Due>& rows) {
    if (rows.size() == 1) return store(rows.first());
    DbTransaction transaction(*CloudDiskDb::instance());
    if (!transaction.hasBegun()) return false;
    bool areStored = true;
    std::map<State, QVector<CloudFileBasePtr>> alike;
    for (const Due& row : rows) {
        const CloudFileBase& task = *row.task;
        const State state(task.status, task.status2, task.error, row.fields.contains(CloudDiskDb::transferUrl));
        if (isStateAlone(row, state))
            alike[state] += row.task;
        else
            areStored = store(row) && areStored;
    }
    for (const auto& [state, files] : alike) {
        const auto& [status, stage, error, isWithoutAddress] = state;
        TaskStore::Values values{
            {CloudDiskDb::status, status}, {CloudDiskDb::status2, stage}, {CloudDiskDb::error, error}};
        if (isWithoutAddress) values.append({CloudDiskDb::transferUrl, QString()});
        areStored = m_store.storeAlike(files, values) && areStored;
    }
    return transaction.commit() && areStored;
}

bool TaskRows::setRowId(const CloudFileBasePtr& task, int id, int writtenStatus) {
    if (id == -1)
        return REFUSED(false) << "add db failed, lsid = " << task->getlsid() << ", sid = " << task->getsid()
                              << ", name = " << task->getname() << ", status = " << task->status
                              << ", status2 = " << task->status2;
    task->id = id;
    // If the task's state has changed while its row was being added, write the state once more. On the mounted drive,
    // rows are found by their id, so the change couldn't be stored before the task had one.
    if (m_store.book().rowStatus(*task) != writtenStatus)
        later({{task, {CloudDiskDb::status, CloudDiskDb::status2, CloudDiskDb::error}}});
    m_store.forgetDeleted(id);
    m_store.book().setRowId(task->getlsid(), id);
    return true;
}

void TaskRows::note(const QVector<Due>& due) {
    if (due.isEmpty()) return;
    QMutexLocker lock(&m_mutex);
    for (const Due& row : due) add(row.task, row.fields);
}

void TaskRows::withNextWrite(const Due& row) {
    QMutexLocker lock(&m_mutex);
    Due& known = m_withNext[row.task.data()];
    known.task = row.task;
    unite(known.fields, row.fields);
}

void TaskRows::add(const CloudFileBasePtr& task, const QVector<int>& wanted) {
    QVector<int> fields = wanted;
    if (!m_withNext.isEmpty()) unite(fields, m_withNext.take(task.data()).fields);
    const int known = m_places.size();
    int& place = m_places[task.data()];
    if (m_places.size() > known) {
        place = m_noted.size();
        m_noted.append({task, fields});
        return;
    }
    unite(m_noted[place].fields, fields);
}

// A deferred write. If its transaction has to be repeated, it writes the same rows again.
class TaskRows::Write {
public:
    explicit Write(TaskRows& rows) : m_rows(rows) {}
    ~Write() { m_rows.forget(*this); }
    void run() {
        if (!m_hasBegun) m_rows.takeNoted(*this);
        for (const Due& row : qAsConst(m_due))
            if (!row.fields.isEmpty()) m_rows.store(row);  // no fields: nothing is left to write
    }

private:
    friend class TaskRows;
    TaskRows& m_rows;
    bool m_hasBegun = false;
    QVector<Due> m_due;
};

void TaskRows::deliver() {
    QMutexLocker lock(&m_mutex);
    const int needed = (m_noted.size() + TasksInAWrite - 1) / TasksInAWrite - m_writes;
    if (needed <= 0) return;
    m_writes += needed;
    lock.unlock();
    for (int i = 0; i < needed; i++)
        CloudDiskDb::instance()->addTask([write = std::make_shared<Write>(*this)] { write->run(); });
}

void TaskRows::takeNoted(Write& write) {
    QMutexLocker lock(&m_mutex);
    m_writes--;
    const int kept = std::max(m_noted.size() - TasksInAWrite, 0);
    write.m_due = m_noted.mid(kept);
    write.m_hasBegun = true;
    m_noted.resize(kept);
    for (const Due& row : qAsConst(write.m_due)) m_places.remove(row.task.data());
    m_begun.append(&write);
}

void TaskRows::forget(const Write& write) {
    QMutexLocker lock(&m_mutex);
    if (!write.m_hasBegun) m_writes--;  // the write was dropped, for example because the database can never be opened
    m_begun.removeOne(&write);
}

// Takes the noted fields of these tasks. A deferred write may have taken other fields before and failed to store them,
// for example on a full disk. So these are added. Otherwise a row could say that its file has arrived, but not where.
QVector<TaskRows::Due> TaskRows::takeNoted(const QVector<CloudFileBasePtr>& tasks) {
    QMutexLocker lock(&m_mutex);
    QHash<const CloudFileBase*, QVector<int>> begun;
    for (const Write* write : qAsConst(m_begun))
        for (const Due& row : write->m_due) begun[row.task.data()] += row.fields;
    QVector<Due> taken;
    for (const CloudFileBasePtr& task : tasks) {
        if (m_withNext.contains(task.data())) add(task, {});
        const auto noted = m_places.constFind(task.data());
        if (noted == m_places.constEnd()) continue;
        QVector<int> fields = std::exchange(m_noted[*noted].fields, {});
        if (fields.isEmpty()) continue;
        unite(fields, begun.value(task.data()));
        taken.append({task, fields});
    }
    return taken;
}

void TaskRows::later(const QVector<Due>& due) {
    note(due);
    deliver();
}

// Once the database has refused a part, the rest is written later. Another process may have locked the database, and
// each further part would wait for that lock again.
bool TaskRows::now(const QVector<Due>& due) {
    bool areStored = true;
    inParts(due, [&](const QVector<Due>& rows) {
        areStored = areStored && store(rows);
        if (!areStored) later(rows);
    });
    return areStored;
}

void TaskRows::nowNoted(const QVector<CloudFileBasePtr>& tasks) {
    // The database is locked before a part is taken from the notes. Otherwise flush() on another thread could return
    // before these rows are written.
    const auto write = [this](const QVector<CloudFileBasePtr>& noted) {
        bool areStored = true;
        inParts(noted, [&](const QVector<CloudFileBasePtr>& part) {
            // If the database has refused an earlier part, skip this one: later() has queued writes for all noted rows.
            if (!areStored) return;
            const auto lock = CloudDiskDb::instance()->hold();
            const QVector<Due> rows = takeNoted(part);
            areStored = rows.isEmpty() || store(rows);
            if (!areStored) later(rows);
        });
        return areStored;
    };
    // If this thread has locked the database, it mustn't wait for another thread, which could wait for the lock.
    if (CloudDiskDb::instance()->isHeldHere()) {
        write(tasks);
        return;
    }
    const auto writeAll = [&write](const std::vector<Noted>& all) {
        QVector<CloudFileBasePtr> ofAll;
        for (const Noted& each : all) ofAll += each.tasks;
        const bool areStored = write(ofAll);
        for (const Noted& each : all) each.areStored = areStored;
    };
    // In parts, so that a thread with a single task needn't wait for the end of a long list.
    bool areStored = true;
    inParts(tasks, [&](const QVector<CloudFileBasePtr>& part) {
        if (areStored) m_together.add({part, areStored}, writeAll);
    });
}

void TaskRows::addLater(const QVector<CloudFileBasePtr>& all) {
    const auto hasRow = [](const CloudFileBasePtr& task) { return task->id != -1; };
    for (int first = 0; first < all.size(); first += TasksInAWrite)
        CloudDiskDb::instance()->addTask(
            [this, hasRow, tasks = all.mid(first, TasksInAWrite), isFirst = true]() mutable {
                // The first time, leaves out tasks that have an id, as their rows were added meanwhile. If the
                // transaction is repeated, tasks may have an id, but their rows were undone and are added again.
                if (std::exchange(isFirst, false))
                    tasks.erase(std::remove_if(tasks.begin(), tasks.end(), hasRow), tasks.end());
                for (const CloudFileBasePtr& task : qAsConst(tasks)) addNow(task);
            });
}

bool TaskRows::addNow(const CloudFileBasePtr& task) {
    const int status = task->status;
    return setRowId(task, m_store.addRow(task), status);
}

// The tasks get their ids after the commit: if the transaction fails, no row has these ids.
QVector<CloudFileBasePtr> TaskRows::addNow(const QVector<CloudFileBasePtr>& tasks) {
    if (tasks.isEmpty()) return {};
    QVector<int> ids, statuses;
    const bool areWritten = writeEach(*CloudDiskDb::instance(), tasks, [&](const CloudFileBasePtr& task) {
        statuses.append(task->status);
        ids.append(m_store.addRow(task));
        return true;
    });
    QVector<CloudFileBasePtr> added;
    for (int i = 0; i < tasks.size(); ++i)
        if (setRowId(tasks[i], areWritten ? ids[i] : -1, statuses.value(i))) added.append(tasks[i]);
    return added;
}

QVector<CloudFileBasePtr> TaskRows::addForGood(const QVector<CloudFileBasePtr>& tasks) {
    const QVector<CloudFileBasePtr> added = addNow(tasks);
    if (!added.isEmpty()) CloudDiskDb::instance()->flush();
    return added;
}

void TaskRows::removeLater(const QVector<QString>& all) {
    for (int first = 0; first < all.size(); first += TasksInAWrite)
        CloudDiskDb::instance()->addTask([this, lsids = all.mid(first, TasksInAWrite)] {
            // A worker that doesn't know of the stop yet may be creating a partial file. Only the task's row tells
            // whose file that is, so the row stays until the run ends.
            QVector<QString> busy;
            for (const QString& lsid : lsids) {
                if (m_store.book().hasRun(lsid))
                    busy.append(lsid);
                else
                    m_store.removeRow(lsid);
            }
            removeLater(busy);
        });
}

bool TaskRows::removeNow(const QVector<int>& ids, bool areGone) {
    const auto remove = [this](int id) { return m_store.removeRow(id); };
    inParts(ids, [&](const QVector<int>& rows) {
        if (areGone)
            areGone = rows.size() == 1 ? remove(rows.first()) : writeEach(*CloudDiskDb::instance(), rows, remove);
        if (!areGone)
            CloudDiskDb::instance()->addTask([rows, remove] { std::for_each(rows.begin(), rows.end(), remove); });
    });
    return areGone;
}

bool TaskRows::flush() {
    {
        QMutexLocker lock(&m_mutex);
        const auto all = m_withNext;
        for (const Due& row : all) add(row.task, {});
    }
    deliver();
    m_isBehind = !CloudDiskDb::instance()->writeQueued();
    return !m_isBehind;
}
