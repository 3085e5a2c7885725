#include "mountedcommands.h"

#include <atomic>

#include "base/async/asynop.h"
#include "cache/taskkeys.h"
#include "cache/taskstatus.h"
#include "disk/partialfiles.h"
#include "mount/drive.h"
#include "mount/mounttaskqueuemanager.h"
#include "pages/messages.h"

using task::State;

namespace {

using Tasks = QVector<CloudFileBasePtr>;

Tasks unfinished(const QVector<int>& ids) {
    Tasks tasks;
    for (const int id : ids)
        if (const CloudFileBasePtr task = drive().at(id); task && !task::isOver(task->status)) tasks.append(task);
    return tasks;
}

// For whoever asks which batches were stopped. The tasks themselves go by their states: others of the batch go on.
void noteBatches(const Tasks& tasks) {
    for (const CloudFileBasePtr& task : tasks) {
        const auto file = task.dynamicCast<CloudFile>();
        if (file && file->operType == OperUpload && !file->gettaskId().isEmpty())
            MountTaskQueueManager::instance()->addStopUploadKey(file->getseqNo());
    }
}

void takeOffQueues(const QVector<int>& ids) {
    MountTaskQueueManager::instance()->removeUploads(ids);
    MountTaskQueueManager::instance()->removeDownloads(ids);
}

// Numbered in one row with the beginnings of requests.
struct Clicks {
    std::atomic<int> last{0}, pause{0}, start{0};
};
Clicks& clicks(Direction direction) {
    static Clicks up, down;
    return direction == Direction::Up ? up : down;
}

}  // namespace

void mounted::allPaused(Direction direction) { clicks(direction).pause = ++clicks(direction).last; }
void mounted::allStarted(Direction direction) { clicks(direction).start = ++clicks(direction).last; }
mounted::SinceNow::SinceNow(Direction direction) : direction(direction), m_begin(++clicks(direction).last) {}
bool mounted::SinceNow::isAllPaused() const {
    const Clicks& all = clicks(direction);
    return all.pause > m_begin && all.pause > all.start;
}
bool mounted::SinceNow::isAllStarted() const {
    const Clicks& all = clicks(direction);
    return all.start > m_begin && all.start > all.pause;
}

void mounted::pauseFiles(const TaskBook::Tasks& tasks) {
    drive().book().pause(lsidsOf(filtered(tasks, [](const auto& task) { return task->nodeType == NodeFile; })));
}

// Also what isn't held: a pause before this may still be on its way through a long list.
bool mounted::start(const QVector<int>& ids) {
    Tasks all;
    QSet<int> folders;
    for (const CloudFileBasePtr& task : unfinished(ids)) {
        all.append(task);
        for (CloudFileBasePtr above = drive().at(task->pid); above && !folders.contains(above->id);
             above = drive().at(above->pid)) {
            folders.insert(above->id);
            const bool isWaitedFor = above->operType == OperUpload && above->getsid().isEmpty();
            if (isWaitedFor && task::state(above->status) == State::Held) all.append(above);
        }
    }
    drive().book().start(lsidsOf(all));
    return !all.isEmpty();
}

bool mounted::pause(const QVector<int>& ids) {
    const Tasks tasks = unfinished(ids);
    takeOffQueues(ids);
    drive().book().pause(lsidsOf(tasks));
    return !tasks.isEmpty();
}

bool mounted::stop(const QVector<int>& ids) {
    QVector<int> unread;  // folders that have been made, but whose contents are still looked for
    for (const int id : ids)
        if (const auto folder = drive().getCloudFolderById(id);
            folder && !folder->scanFinished && task::state(folder->status) == State::Finished)
            unread.append(id);
    if (!unread.isEmpty()) drive().deleteDB(unread);  // which ends that
    const Tasks tasks = unfinished(ids);
    if (tasks.isEmpty()) return !unread.isEmpty();
    drive().addDelRecord(ids);
    if (ids.size() > 1) noteBatches(tasks);
    takeOffQueues(ids);
    const TaskBook::Keys keys = lsidsOf(tasks);
    drive().book().stop(keys);
    AsynOp::run([tasks, keys] {
        // Whoever still works on one may be writing its partial file.
        for (const QString& key : keys) drive().book().awaitRun(key, std::chrono::seconds(10));
        removeForgottenPartialFiles(drive().book().roots(Direction::Down));
        const auto canGo = [](const CloudFileBasePtr& task) {
            if (drive().at(task->id) != task) return false;  // another login has come between
            const auto folder = drive().at(task->getplsid());
            const bool isUnread = folder && !folder->scanFinished && task::state(folder->status) != State::Stopped;
            return task->nodeType == NodeFolder || !isUnread;  // whoever reads the folder would bring it again
        };
        drive().deleteDB(idsOf(filtered(tasks, canGo)));
        pages::resetLists();
    });
    return true;
}
