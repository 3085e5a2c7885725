/*
 * Changes and removes tasks that the caller names by id or by lsid. Calls with an id look up the
 * lsid and go on with that; the id -1 means that there is nothing to look up. deleteCache() only
 * takes a task out of the book, while deleteDB() and remove() hand it to removeAll().
 */
#include "cache/clouddiskcache.h"
#include "cache/taskkeys.h"

int CloudDiskCache::modify(int id, CloudDiskDb::Field field, const QVariant& value, bool write, bool immediate) {
    return id == -1 ? 1 : modify(lsidById(id), field, value, write, immediate);
}

int CloudDiskCache::modifyAll(const QVector<int>& ids, CloudDiskDb::Field field, const QVariant& value) {
    return modifyAll(gathered<QList<QString>>(ids, [this](int id) { return lsidById(id); }), field, value);
}

int CloudDiskCache::modifyAll(const QList<QString>& lsids, CloudDiskDb::Field field, const QVariant& value) {
    QVector<TaskRows::Due> due;
    for (const QString& lsid : lsids) {
        const FilePtr task = at(lsid);  // not after modify(): another thread may have removed the task then
        // Only tasks for which modify() returns 0 are collected, so their rows can be written
        // together below.
        if (task && modify(lsid, field, value, false, false) == 0) due.append({task, {field}});
    }
    m_rows.now(due);  // at once: this may be a command of the user, which must survive a kill
    return 0;
}

// ---- removing ----

bool CloudDiskCache::deleteCache(int id) {
    if (id == -1) return false;
    m_book.remove({lsidById(id)});
    return true;
}
bool CloudDiskCache::deleteCache(const QString& lsid) {
    if (lsid.isEmpty()) return false;
    m_book.remove({lsid});
    return true;
}

void CloudDiskCache::deleteDB(int id) { deleteDB(QVector<int>{id}); }
// For the ids {5, -1, 8}, with only 5 in the book, 5 is removed by its lsid, -1 is skipped, and 8
// goes to removeNow(), which needs no task in memory.
void CloudDiskCache::deleteDB(const QVector<int>& ids) {
    QVector<QString> lsids;
    QVector<int> rows;  // ids of rows whose task isn't in the book
    for (const int id : ids) {
        const QString lsid = lsidById(id);
        if (!lsid.isEmpty())
            lsids.append(lsid);
        else if (id != -1)
            rows.append(id);
    }
    deleteDB(lsids);
    m_rows.removeNow(rows);
}
void CloudDiskCache::deleteDB(const QString& lsid) { deleteDB(QVector<QString>{lsid}); }
void CloudDiskCache::deleteDB(const QVector<QString>& lsids) { removeAll(lsids); }

// The result 1 only means that the id was -1. An id that belongs to no task gives 0 as well.
int CloudDiskCache::remove(int id) {
    if (id == -1) return 1;
    deleteDB(id);
    return 0;
}
int CloudDiskCache::remove(const QString& lsid) {
    if (lsid.isEmpty()) return 1;
    deleteDB(lsid);
    return 0;
}
