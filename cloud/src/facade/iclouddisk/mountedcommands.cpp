#include "mountedcommands.h"

#include "../pages/messages.h"
#include "../requests/commandtasks.h"
#include "base/async/asynop.h"
#include "base/mapped.h"
#include "cache/remotefile.h"
#include "cache/taskkeys.h"
#include "cache/taskstatus.h"
#include "disk/partialfiles.h"
#include "mount/drive.h"
#include "mount/mounttaskqueuemanager.h"

using task::State;

namespace {

using Tasks = QVector<CloudFileBasePtr>;

Tasks tasksOf(const QVector<int>& ids) {
    return gathered<Tasks>(ids, [](int id) { return drive().at(id); });
}
bool isUnfinished(const CloudFileBasePtr& task) { return !task::isOver(task->status); }

Tasks withAllBelow(const Tasks& named) { return commands::withAllBelow(named, drive().book()); }

// Notes the batches of stopped uploads for hosts that call stopUploadKeys(). This has no effect on the batches' other
// tasks.
void noteBatches(const Tasks& tasks) {
    for (const CloudFileBasePtr& task : tasks) {
        const auto file = task.dynamicCast<CloudFile>();
        if (file && file->operType == OperUpload && remote::hasUploadId(*file))
            MountTaskQueueManager::instance()->addStopUploadKey(file->getseqNo());
    }
}

void takeOffQueues(const QVector<int>& ids) {
    MountTaskQueueManager::instance()->removeUploads(ids);
    MountTaskQueueManager::instance()->removeDownloads(ids);
}

}  // namespace

// Also passes on tasks that aren't paused yet: an earlier pause of a long list may still be at work. The book lets it
// skip the tasks that were started since.
bool mounted::start(const QVector<int>& ids) {
    const Tasks named = filtered(tasksOf(ids), isUnfinished);
    drive().book().start(lsidsOf(named));
    return !named.isEmpty();
}

bool mounted::pause(const QVector<int>& ids) {
    const Tasks named = filtered(tasksOf(ids), isUnfinished);
    takeOffQueues(idsOf(withAllBelow(named)));
    drive().book().pause(lsidsOf(named));
    return !named.isEmpty();
}

bool mounted::stop(const QVector<int>& ids) {
    const Tasks named = tasksOf(ids);
    // A finished folder is stopped, too, if a scan may still find files for it.
    const Tasks all = filtered(withAllBelow(named), [](const CloudFileBasePtr& task) {
        return isUnfinished(task) || (task->nodeType == NodeFolder && drive().book().isNeeded(task->getlsid()));
    });
    if (all.isEmpty()) return false;
    drive().addDelRecord(idsOf(filtered(all, isUnfinished)));
    if (ids.size() > 1) noteBatches(all);
    takeOffQueues(idsOf(all));
    drive().book().stop(lsidsOf(named));
    AsynOp::run([all = withAllBelow(named)] {  // again, as a scan may have just added tasks
        // Waits for workers that are still writing partial files.
        for (const CloudFileBasePtr& task : all) drive().book().awaitRun(task->getlsid(), std::chrono::seconds(10));
        // Deletes the partial files of the stopped tasks (`all`), unless an unfinished download uses them.
        removeForgottenPartialFiles(all + drive().book().listed(Direction::Down));
        const auto canGo = [](const CloudFileBasePtr& task) {
            const bool isHere = drive().at(task->getlsid()) == task;  // false after another login
            return isHere && task::state(task->status) == State::Stopped && !drive().book().isNeeded(task->getlsid());
        };
        drive().deleteAll(filtered(all, canGo));
        pages::resetLists();
    });
    return true;
}
