#include "cache/clouddiskcache.h"

QList<QString> CloudDiskCache::getChildsByLsid(const QString& lsid, bool includeFolders, const Filter& filter) const {
    QList<QString> found;
    for (const FilePtr& task : m_book.below(lsid, includeFolders))
        if (filter(task)) found.append(task->getlsid());
    return found;
}

QVector<int> CloudDiskCache::getChildsById(int, int id, bool includeFolders, const Filter& filter) const {
    QVector<int> found;
    for (const FilePtr& task : m_book.below(lsidById(id), includeFolders))
        if (filter(task) && task->id > 0) found.append(task->id);
    return found;
}

CloudDiskCache::ChildGroup CloudDiskCache::getChildsByLsidMulti(const QString& lsid, bool includeFolders) const {
    ChildGroup group;
    for (const FilePtr& task : m_book.below(lsid, includeFolders)) {
        const int status = task->status;
        if (status == STATUS_NONE || status == STATUS_UP_WAIT) group.waiting.append(task->getlsid());
        if (status == STATUS_UP_RUN) group.running.append(task->getlsid());
    }
    return group;
}

QVector<QSharedPointer<CloudFolder>> CloudDiskCache::statsRootFolders() const { return m_book.rootFolders(); }

QVector<int> CloudDiskCache::getListByPid(int accountId, int pid) const {
    QVector<int> found;
    for (const FilePtr& task : m_book.all())
        if (task->accountId == accountId && task->pid == pid) found.append(task->id);
    return found;
}

bool CloudDiskCache::isDownInCache(QSharedPointer<CloudFileBase>& task) const {
    for (const FilePtr& known : m_book.all()) {
        if (known->accountId != task->accountId || known->operType != OperDownload || known->pid != task->pid ||
            known->getsid() != task->getsid() || known->getname() != task->getname())
            continue;
        task = known;
        return true;
    }
    return false;
}

QSharedPointer<CloudFileBase> CloudDiskCache::getDownTaskInCache(int pid, const QString& name,
                                                                 const QString& sid) const {
    for (const FilePtr& task : m_book.all())
        if (task->accountId == accountId() && task->pid == pid && task->getname() == name && task->getsid() == sid)
            return task;
    return {};
}

QSharedPointer<CloudFileBase> CloudDiskCache::getDownTaskInCache(const QString& plsid, const QString& name,
                                                                 const QString& sid) const {
    const auto isMeant = [&](const FilePtr& task) {
        return task->accountId == accountId() && task->getplsid() == plsid && task->getname() == name &&
               task->getsid() == sid;
    };
    for (const FilePtr& task : plsid.isEmpty() ? m_book.all() : m_book.children(plsid))
        if (isMeant(task)) return task;
    return {};
}

void CloudDiskCache::updateCacheByPath(QSharedPointer<CloudFileBase> task) { m_book.touched(task->getlsid()); }
void CloudDiskCache::deleteCacheByPath(QSharedPointer<CloudFileBase>) {}

QSharedPointer<CloudFileBase> CloudDiskCache::findCacheByPath(int accountId, const QString& localPath,
                                                              const QString& seqNo) const {
    return m_book.byPath(accountId, localPath, seqNo);
}
QSharedPointer<CloudFileBase> CloudDiskCache::getUpTaskInCache(int accountId, const QString& localPath,
                                                               const QString& seqNo) const {
    return findCacheByPath(accountId, localPath, seqNo);
}
