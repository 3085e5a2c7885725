#include <QFileInfo>

#include "cache/clouddiskcache.h"
#include "cache/taskstore.h"
#include "cache/uploadrecord.h"

using UploadFacts = TaskStore::UploadFacts;

static CloudFileBasePtr makeUpload(const QString& localPath, const UploadFacts& facts, int accountId,
                                   const CloudFileBasePtr& folder) {
    const QString path = localPath.size() > 1 && localPath.endsWith('/') ? localPath.chopped(1) : localPath;
    const QFileInfo info(path);
    // Don't trim the name: a file whose name is only spaces gets a task, too. It fails, and the user sees that.
    if (info.fileName().isEmpty()) return {};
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
    // Set these before the task is added, since its row may be written right after that.
    task->h5CatalogType = folder->h5CatalogType.loadAcquire();
    task->netCatalogType = folder->netCatalogType.loadAcquire();
    task->setSessionId(folder->getSessionId());
    return task;
}

TaskStore::Uploads TaskStore::makeUploads(const QStringList& localPaths, const UploadFacts& facts, Era era) {
    TaskBook::Tasks tasks(localPaths.size()), made;
    // Looks only for tasks in this folder. If the user has also selected one of these files by itself, that is another
    // task with the same path.
    if (!facts.plsid.isEmpty()) tasks = m_book.byPaths(accountId(), localPaths, facts.seqNo, facts.plsid);
    const CloudFileBasePtr folder = at(facts.plsid);
    for (int i = 0; i < tasks.size(); ++i) {
        const CloudFileBasePtr known = tasks[i];
        if (known && fitsLocalPath(*known)) {
            m_book.foundAgain(known->getlsid());
            known->recordTimestamp("makeNode2");
            continue;
        }
        tasks[i] = makeUpload(localPaths[i], facts, accountId(), folder);
        if (tasks[i]) made.append(tasks[i]);
        // Stops the old task if a file has become a folder or the reverse. A folder's task isn't stopped if another
        // folder has the path now, such as that of another memory card: the first card may come back.
        if (known && (!tasks[i] || tasks[i]->nodeType != known->nodeType)) m_book.stop({known->getlsid()});
    }
    const QVector<bool> areIn = m_book.add(made, era);
    const auto parent = folder.dynamicCast<CloudFolder>();
    TaskBook::Tasks taken;
    for (int i = 0, next = 0; next < made.size(); ++i) {
        if (tasks[i] != made[next]) continue;
        if (!areIn[next++]) {
            tasks[i].clear();
            continue;
        }
        taken.append(tasks[i]);
        if (parent) parent->appendChildrenLsid(tasks[i]->getlsid());
    }
    return {tasks, taken};
}
