/*
 * Finds tasks through their relations: those below a folder, the download that fits a name and
 * sid, or the upload shown for a local path. All answers come from m_book, without a query to the
 * table. Calls with a folder's id first turn it into an lsid, and filters are applied to what the
 * book returns.
 */
#include "cache/clouddiskcache.h"
#include "cache/taskkeys.h"

QList<QString> CloudDiskCache::getChildsByLsid(const QString& lsid, bool includeFolders, const Filter& filter) const {
    return lsidsOf(filtered(m_book.below(lsid, includeFolders), filter)).toList();
}

// Leaves out tasks without a row, because their id -1 would tell the caller nothing. The lsid
// variant returns these too.
QVector<int> CloudDiskCache::getChildsById(int, int id, bool includeFolders, const Filter& filter) const {
    return idsOf(filtered(m_book.below(lsidById(id), includeFolders),
                          [&filter](const FilePtr& task) { return filter(task) && task->id > 0; }));
}

CloudDiskCache::ChildGroup CloudDiskCache::getChildsByLsidMulti(const QString& lsid, bool includeFolders) const {
    ChildGroup group;
    for (const FilePtr& task : m_book.below(lsid, includeFolders)) {
        // Read once, because another thread may change it. Otherwise a task that starts between
        // the two tests could land in both groups.
        const int status = task->status;
        if (status == STATUS_NONE || status == STATUS_UP_WAIT) group.waiting.append(task->getlsid());
        if (status == STATUS_UP_RUN) group.running.append(task->getlsid());
    }
    return group;
}

// Looks at every task in the book, so its cost grows with the whole book and not with the folder.
QVector<int> CloudDiskCache::getListByPid(int accountId, int pid) const {
    const auto isBelow = [=](const FilePtr& task) { return task->accountId == accountId && task->pid == pid; };
    return idsOf(filtered(m_book.all(), isBelow));
}

// The book narrows the search to downloads with this name and sid. The first of them that has the
// right account and passes isMeant is returned, or null if there is none.
template <class IsMeant>
static CloudFileBasePtr sameDownload(const TaskBook& book, int accountId, const QString& name, const QString& sid,
                                     IsMeant isMeant) {
    for (const CloudFileBasePtr& task : book.downloadsOf(name, sid))
        if (task->accountId == accountId && isMeant(*task)) return task;
    return {};
}

// On success, the caller's pointer is replaced, so the caller goes on with the task from the book
// and not with its own copy.
bool CloudDiskCache::isDownInCache(QSharedPointer<CloudFileBase>& task) const {
    if (!task) return false;
    const auto isMeant = [pid = task->pid.loadAcquire()](const CloudFileBase& known) { return known.pid == pid; };
    const FilePtr known = sameDownload(m_book, task->accountId, task->getname(), task->getsid(), isMeant);
    if (known) task = known;
    return bool(known);
}

// Searches in the current account, whereas isDownInCache() takes the account from the task.
QSharedPointer<CloudFileBase> CloudDiskCache::getDownTaskInCache(int pid, const QString& name,
                                                                 const QString& sid) const {
    return sameDownload(m_book, accountId(), name, sid, [pid](const CloudFileBase& task) { return task.pid == pid; });
}

QSharedPointer<CloudFileBase> CloudDiskCache::getDownTaskInCache(const QString& plsid, const QString& name,
                                                                 const QString& sid) const {
    return sameDownload(m_book, accountId(), name, sid,
                        [&plsid](const CloudFileBase& task) { return task.getplsid() == plsid; });
}

void CloudDiskCache::updateCacheByPath(QSharedPointer<CloudFileBase> task) {
    if (!task) return;
    m_book.touched(task->getlsid());
    m_book.showByPath(task->getlsid(), true);
}
void CloudDiskCache::deleteCacheByPath(QSharedPointer<CloudFileBase> task) {
    if (task) m_book.showByPath(task->getlsid(), false);
}

QSharedPointer<CloudFileBase> CloudDiskCache::findCacheByPath(int accountId, const QString& localPath,
                                                              const QString& seqNo) const {
    return m_book.shownByPath(accountId, localPath, seqNo);
}
QSharedPointer<CloudFileBase> CloudDiskCache::getUpTaskInCache(int accountId, const QString& localPath,
                                                               const QString& seqNo) const {
    return findCacheByPath(accountId, localPath, seqNo);
}
