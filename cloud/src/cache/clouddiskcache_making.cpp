#include <QFileInfo>

#include "cache/clouddiskcache.h"
#include "cache/taskkeys.h"
#include "cache/uploadrecord.h"

using UploadFacts = CloudDiskCache::UploadFacts;

static CloudFileBasePtr makeUpload(const QString& localPath, const UploadFacts& facts, int accountId,
                                   const CloudFileBasePtr& folder) {
    const QString path = localPath.size() > 1 && localPath.endsWith('/') ? localPath.chopped(1) : localPath;
    const QFileInfo info(path);
    if (info.fileName().isEmpty()) return {};  // a blank name, which the service doesn't take, gets a task that fails
    const CloudFileBasePtr task = newUpload(info, accountId);
    task->recordTimestamp("makeNode");
    task->setupSrvFilePath(facts.upSrvFilePath);
    task->setlsid(newTaskLsid());
    task->setplsid(facts.plsid);
    task->setpsid(facts.psid);
    task->setbusinessRootSid(facts.businessRootSid);
    task->setserverParentPath(facts.serverParentPath);
    task->businessType = facts.businessType;
    task->setseqNo(facts.seqNo);
    task->setDynamicId(facts.dynamicId);
    task->setsourceLsid(facts.sourceLsid);
    task->notifyFlag = facts.notifyFlag;
    if (!folder) return task;
    // Now, since the row may be written as soon as it is added.
    task->h5CatalogType = folder->h5CatalogType.loadAcquire();
    task->netCatalogType = folder->netCatalogType.loadAcquire();
    task->setSessionId(folder->getSessionId());
    return task;
}

QSharedPointer<CloudFileBase> CloudDiskCache::makeUploadNode(
    const QString& plsid, const QString& localPath, const QString& psid, int businessType, const QString& seqNo,
    const QString& serverParentPath, const QString& businessRootSid, const QString& upSrvFilePath,
    const QString& sourceLsid, bool flag, int notifyFlag, const QString& dynamicId, Era era) {
    const UploadFacts facts{plsid,           psid,          businessType, seqNo,      serverParentPath,
                            businessRootSid, upSrvFilePath, sourceLsid,   notifyFlag, dynamicId};
    const CloudFileBasePtr task = makeUploadNodes({localPath}, facts, era).first();
    if (task && flag) m_rows.addLater({task});
    return task;
}

TaskBook::Tasks CloudDiskCache::makeUploadNodes(const QStringList& localPaths, const UploadFacts& facts, Era era) {
    TaskBook::Tasks tasks(localPaths.size()), made;
    // Only of this folder: the same request may have asked for the file by itself, too.
    if (!facts.plsid.isEmpty()) tasks = m_book.byPaths(accountId(), localPaths, facts.seqNo, facts.plsid);
    const CloudFileBasePtr folder = at(facts.plsid);
    for (int i = 0; i < tasks.size(); ++i) {
        const CloudFileBasePtr known = tasks[i];
        if (known && isOfWhatIsThere(*known)) {
            m_book.wake(known->getlsid());
            known->recordTimestamp("makeNode2");
            continue;
        }
        tasks[i] = makeUpload(localPaths[i], facts, accountId(), folder);
        if (tasks[i]) made.append(tasks[i]);
        // A folder has taken the place of a file, or the other way round. Another folder may go, and the first one come back.
        if (known && (!tasks[i] || tasks[i]->nodeType != known->nodeType)) m_book.stop({known->getlsid()});
    }
    const QVector<TaskBook::Added> added = m_book.add(made, era);
    const auto parent = folder.dynamicCast<CloudFolder>();
    for (int i = 0, next = 0; next < made.size(); ++i) {
        if (tasks[i] != made[next]) continue;
        if (!TaskBook::isIn(added[next++]))
            tasks[i].clear();
        else if (parent)
            parent->appendChildrenLsid(tasks[i]->getlsid());
    }
    return tasks;
}

QSharedPointer<CloudFileBase> CloudDiskCache::makeBlockUploadNode(int pid, const QString& lsid, const QString& plsid,
                                                                  const QString& localPath, const QString& psid,
                                                                  int businessType, const QString& seqNo,
                                                                  const QString& serverParentPath,
                                                                  const QString& businessRootSid,
                                                                  const QString& sourceLsid, Era era) {
    const QFileInfo info(localPath);
    if (!info.exists()) return {};
    const CloudFileBasePtr task = newUpload(info, accountId());
    task->setlsid(lsid);
    task->setplsid(plsid);
    task->setpsid(psid);
    task->pid = pid;
    task->setbusinessRootSid(businessRootSid);
    task->setserverParentPath(serverParentPath);
    task->businessType = businessType;
    task->setseqNo(seqNo);
    task->setsourceLsid(sourceLsid);
    if (!sourceLsid.isEmpty()) task->showInFinishList = 0;
    if (!TaskBook::isIn(m_book.add(task, era)) || !m_rows.addNow(task)) return task;
    QVector<int> adopted;
    for (const CloudFileBasePtr& child : m_book.children(lsid)) {
        child->pid = task->id.loadAcquire();
        if (child->id != -1) adopted.append(child->id);
    }
    CloudDiskDb::instance()->modifyPidByPlsid(adopted, task->id);
    return task;
}

int CloudDiskCache::add(QSharedPointer<CloudFileBase> node, bool, bool immediate, Era era) {
    if (!node || node->getlsid().isEmpty()) return 1;
    if (!addCache(node, era)) return 1;
    if (!immediate) {
        m_rows.addLater({node});
        return 0;
    }
    if (m_rows.addNow(node)) return 0;
    deleteCache(node->getlsid());
    return 1;
}

bool CloudDiskCache::addCache(QSharedPointer<CloudFileBase> node, Era era) {
    if (!node || !TaskBook::isIn(m_book.add(node, era))) return false;
    if (const auto parent = getCloudFolderByLsid(node->getplsid())) parent->appendChildrenLsid(node->getlsid());
    return true;
}

void CloudDiskCache::addNodetoDB(const QVector<QSharedPointer<CloudFileBase>>& all) {
    const auto nodes = filtered(all, [](const FilePtr& node) { return !node.isNull(); });
    for (const FilePtr& node : nodes) addCache(node);
    m_rows.addLater(nodes);
}
