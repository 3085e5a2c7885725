#include "cache/clouddiskcache.h"
#include "cache/columnvalues.h"

static bool isCopiedByBook(CloudDiskDb::Field field) {
    return field == CloudDiskDb::localPath || field == CloudDiskDb::plsid || field == CloudDiskDb::sourceLsid ||
           field == CloudDiskDb::name || field == CloudDiskDb::sid || field == CloudDiskDb::taskStartTime;
}

int CloudDiskCache::modify(int id, CloudDiskDb::Field field, const QVariant& value, bool write, bool immediate) {
    return id == -1 ? 1 : modify(lsidById(id), field, value, write, immediate);
}

int CloudDiskCache::modify(const QString& lsid, CloudDiskDb::Field field, const QVariant& value, bool write,
                           bool immediate) {
    const FilePtr task = at(lsid);
    if (!task) return 1;
    QVariant old;
    const bool isReadable = taskFieldValue(task, task.dynamicCast<CloudFile>(), field, old);
    if (!isReadable) return 1;
    if (sameFieldValue(field, old, value)) return 0;
    switch (field) {
        case CloudDiskDb::status: m_book.setStatus({lsid}, value.toInt()); break;
        case CloudDiskDb::error: m_book.setError({lsid}, value.toLongLong()); break;
        case CloudDiskDb::size: m_book.setSize(lsid, value.toLongLong()); break;
        case CloudDiskDb::currentSize: m_book.setCurrentSize(lsid, clampToLimit(value.toLongLong(), task->size)); break;
        default: setTaskField(*task, field, value);
    }
    if (field == CloudDiskDb::status2 || field == CloudDiskDb::scanFinished || field == CloudDiskDb::showInFinishList)
        m_book.recount(lsid);
    if (isCopiedByBook(field)) m_book.touched(lsid);
    if (!write) return 0;
    if (immediate) m_rows.now({{task, {field}}});
    else m_rows.later({{task, {field}}});
    return 0;
}

int CloudDiskCache::modifyAll(const QVector<int>& ids, CloudDiskDb::Field field, const QVariant& value) {
    QList<QString> lsids;
    for (int id : ids)
        if (const QString lsid = lsidById(id); !lsid.isEmpty()) lsids.append(lsid);
    return modifyAll(lsids, field, value);
}

int CloudDiskCache::modifyAll(const QList<QString>& lsids, CloudDiskDb::Field field, const QVariant& value) {
    QVector<TaskRows::Due> due;
    for (const QString& lsid : lsids) {
        const FilePtr task = at(lsid);  // before: it may be deleted meanwhile
        if (task && modify(lsid, field, value, false, false) == 0) due.append({task, {field}});
    }
    m_rows.later(due);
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
void CloudDiskCache::deleteDB(const QVector<int>& ids) {
    QVector<int> idle;
    QVector<QString> lsids, busy;
    for (int id : ids) {
        if (id == -1) continue;
        lsids.append(lsidById(id));
        if (m_book.hasRun(lsids.last())) busy.append(lsids.last());
        else idle.append(id);
    }
    m_book.remove(lsids);
    m_rows.removeNow(idle);
    m_rows.removeLater(busy);
}
void CloudDiskCache::deleteDB(const QString& lsid) { deleteDB(QVector<QString>{lsid}); }
void CloudDiskCache::deleteDB(const QVector<QString>& lsids) {
    QVector<QString> known;
    for (const QString& lsid : lsids)
        if (!lsid.isEmpty()) known.append(lsid);
    m_book.remove(known);
    m_rows.removeLater(known);
}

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
int CloudDiskCache::delFinishList(int id) { return remove(id), 0; }
int CloudDiskCache::delFinishList(const QVector<int>& ids) { return deleteDB(ids), 0; }
int CloudDiskCache::delDownloadList(int id) { return remove(id), 0; }
int CloudDiskCache::delDownloadList(const QVector<int>& ids) { return deleteDB(ids), 0; }
int CloudDiskCache::delTransferList(const QString& lsid) { return remove(lsid), 0; }
int CloudDiskCache::delTransferList(const QVector<QString>& lsids) { return deleteDB(lsids), 0; }
