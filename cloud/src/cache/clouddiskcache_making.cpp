/*
 * Makes upload tasks and enters tasks of any kind into the book and the task table. A task goes
 * into the book first, and its row follows: addNow() writes it at once and reports whether that
 * worked, while addLater() leaves it for later. Callers that need the row's id right away must
 * take the first way.
 */
#include <QFileInfo>

#include "cache/clouddiskcache.h"
#include "cache/taskkeys.h"
#include "cache/uploadrecord.h"

QSharedPointer<CloudFileBase> CloudDiskCache::makeUploadNode(
    const QString& plsid, const QString& localPath, const QString& psid, int businessType, const QString& seqNo,
    const QString& serverParentPath, const QString& businessRootSid, const QString& upSrvFilePath,
    const QString& sourceLsid, bool flag, int notifyFlag, const QString& dynamicId, Era era) {
    // The values have no names here, so their order must match the fields of UploadFacts. Most are
    // strings, and the compiler wouldn't notice two that are swapped.
    const UploadFacts facts{plsid,           psid,          businessType, seqNo,      serverParentPath,
                            businessRootSid, upSrvFilePath, sourceLsid,   notifyFlag, dynamicId};
    const CloudFileBasePtr task = makeUploads({localPath}, facts, era).all.first();
    if (task && flag) m_rows.addLater({task});
    return task;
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
    // The ids are set before the task is added, because the book finds tasks by lsid and children
    // by plsid.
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
    if (!m_book.add(task, era) || !m_rows.addNow(task)) return task;
    // Children may have entered the book before this folder had a row. They get its new id as pid
    // in memory, and those that already have a row get it in the table too.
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
    // Without its row the task would exist only in memory although the caller is told 1, so it
    // leaves the book again.
    deleteCache(node->getlsid());
    return 1;
}

bool CloudDiskCache::addCache(QSharedPointer<CloudFileBase> node, Era era) {
    if (!node || !m_book.add(node, era)) return false;
    if (const auto parent = getCloudFolderByLsid(node->getplsid())) parent->appendChildrenLsid(node->getlsid());
    return true;
}

void CloudDiskCache::addNodetoDB(const QVector<QSharedPointer<CloudFileBase>>& all) {
    // Nulls are dropped first, because addLater() gets the whole list in one call.
    const auto nodes = filtered(all, [](const FilePtr& node) { return !node.isNull(); });
    for (const FilePtr& node : nodes) addCache(node);
    m_rows.addLater(nodes);
}
