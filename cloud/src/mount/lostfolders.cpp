/*
 * Handles a task whose folder has vanished at the service, by restarting the folder's creation and
 * clearing the task's psid.
 */
#include "lostfolders.h"

#include "cache/taskcodes.h"
#include "disk/taskfacts.h"

void makeAnewAbove(TaskStore& store, const CloudFileBasePtr& task) {
    const CloudFileBasePtr folder = store.at(task->getplsid());
    if (!folder) return;
    // If the ids differ, the folder has a new sid already and mustn't be restarted.
    if (folder->operType == OperUpload && folder->getsid() == task->getpsid()) {
        store.book().folderIsGone(folder->getlsid(), folder->getsid());
        store.book().goOn({folder->getlsid()});
    }
    keepFacts(store, task, {{CloudDiskDb::psid, QString()}});  // another one may have found it first
}
