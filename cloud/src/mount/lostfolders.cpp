#include "lostfolders.h"

#include "cache/taskcodes.h"
#include "disk/taskfacts.h"

bool isLost(const CloudFileBase& folder) {
    const bool isTargetGone =
        folder.error == task::ParentMissing && (folder.operType == OperDownload || !folder.getpsid().isEmpty());
    return isTargetGone || folder.error == task::LocalFileMissing || task::isFinalParentError(folder.error);
}

void makeAnewAbove(TaskStore& store, const CloudFileBasePtr& task) {
    const CloudFileBasePtr folder = store.at(task->getplsid());
    if (!folder) return;
    if (folder->operType == OperUpload && folder->getsid() == task->getpsid()) {
        store.book().folderIsGone(folder->getlsid(), folder->getsid());
        store.book().start({folder->getlsid()});
    }
    keepFacts(store, task, {{CloudDiskDb::psid, QString()}});  // another one may have found it first
}
