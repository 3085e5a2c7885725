// Start, pause and stop. Each command skips tasks that it can't change. For example, a finished task can't be paused.
#include "../pages/listrows.h"
#include "../pages/messages.h"
#include "account/accountmanager.h"
#include "base/host/hooks.h"
#include "base/refused.h"
#include "cache/remotefile.h"
#include "cache/sameness.h"
#include "cache/taskcodes.h"
#include "cache/taskkeys.h"
#include "classictree.h"
#include "disk/partialfiles.h"
#include "facade/icloudbase.h"
#include "openrequest.h"

using classic::manager;
using classic::tree;
using task::State;

namespace {

using Tasks = QVector<CloudFileBasePtr>;

TaskBook& book() { return tree().entries().book(); }

bool isHeld(State state) { return state == State::Held; }
bool isUnderWay(State state) { return state == State::Running || state == State::Waiting; }
bool isUnfinished(State state) { return state != State::Finished; }
bool isToDo(State state) { return !task::isOver(state); }

Tasks among(const QVector<int>& ids, OperType direction, bool (*fits)(State)) {
    return filtered(tree().at(ids).toVector(), [=](const CloudFileBasePtr& task) {
        return task->operType == direction && fits(task::state(task->status));
    });
}

// Stops the unfinished tasks by a single call of the book, so that no logout can come in between. Returns the stopped
// tasks, without those that have finished just before.
Tasks stopUnfinished(const QVector<int>& ids, OperType direction) {
    const Tasks tasks = among(ids, direction, isUnfinished);
    book().stop(lsidsOf(tasks));
    return filtered(tasks, [](const CloudFileBasePtr& task) { return isUnfinished(task::state(task->status)); });
}

int refuse(const char* command, const QVector<int>& ids) {
    return REFUSED(1) << command << ": all id is invalid. " << textsOf(ids).join(", ");
}

}  // namespace

// ---- tasks that the user has chosen ----

int ICloudBase::start(int id) { return start(QVector<int>{id}); }
int ICloudBase::pause(int id) { return pause(QVector<int>{id}); }
int ICloudBase::stop(int id) { return stop(QVector<int>{id}); }

static bool isAny(const QVector<int>& ids, bool (*fits)(State)) {
    return !among(ids, OperDownload, fits).isEmpty() || !among(ids, OperUpload, fits).isEmpty();
}

int ICloudBase::start(const QVector<int>& ids) {
    if (!ids.isEmpty() && !isAny(ids, isHeld)) return refuse("start", ids);
    startDown(ids);
    startUpload(ids);
    return 0;
}

int ICloudBase::pause(QVector<int> ids) {
    if (!ids.isEmpty() && !isAny(ids, isUnderWay)) return refuse("pause", ids);
    pauseDown(ids);
    pauseUpload(ids);
    return 0;
}

int ICloudBase::stop(const QVector<int>& ids) {
    if (ids.isEmpty()) return 0;
    QVector<int> finished;
    const auto known = tree().at(ids);
    if (known.isEmpty()) return refuse("stop", ids);
    for (const CloudFileBasePtr& task : known)
        if (task::state(task->status) == State::Finished) finished << task->id;
    stopDown(ids);
    stopUpload(ids);
    if (!finished.isEmpty()) stopFinish(finished);
    h5PushTransferCount();
    return 0;
}

// ---- the tasks of one direction ----

// Also gives the command to tasks that are already in the wanted state. Example: a "pause all" comes while a "start
// all" is still working on a long list. If the pause left out paused tasks, the start would still reach some of them.
static int give(void (TaskBook::*command)(const TaskBook::Keys&), const QVector<int>& ids, OperType direction) {
    const Tasks tasks = among(ids, direction, isToDo);
    (book().*command)(lsidsOf(tasks));
    if (!tasks.isEmpty()) ResetListUI(41, 7);
    return 0;
}

int ICloudBase::startDown(const QVector<int>& ids) { return give(&TaskBook::start, ids, OperDownload); }
int ICloudBase::startUpload(const QVector<int>& ids) { return give(&TaskBook::start, ids, OperUpload); }

int ICloudBase::pauseDown(const QVector<int>& ids) {
    m_downProducer.remove(ids);
    return give(&TaskBook::pause, ids, OperDownload);
}
int ICloudBase::pauseUpload(const QVector<int>& ids) {
    OpenRequest::leaveOut(among(ids, OperUpload, isToDo));
    m_uploadProducer.remove(ids);
    return give(&TaskBook::pause, ids, OperUpload);
}

int ICloudBase::stopDown(const QVector<int>& ids) {
    m_downProducer.remove(ids);
    const Tasks all = stopUnfinished(ids, OperDownload);
    inParts(all, [](const Tasks& tasks) {
        for (const FilePtr& task : tasks) removePartialFile(*task);  // a worker that still has the task repeats this
        forgetSlicesLater(tasks);
        tree().delDownloadList(idsOf(tasks));
    });
    if (!all.isEmpty()) pages::resetLists();
    return 0;
}

// The service is asked in the background to delete what it has received of these uploads.
int ICloudBase::stopUpload(const QVector<int>& ids) {
    OpenRequest::leaveOut(among(ids, OperUpload, isToDo));
    m_uploadProducer.remove(ids);
    const Tasks all = stopUnfinished(ids, OperUpload);
    QVector<int> allBegun;
    inParts(all, [&allBegun](const Tasks& tasks) {
        QVector<int> begun, others;
        // A file may still arrive while it has a run. Then its entry has to stay, or no list would show it. Under this
        // lock no upload finishes.
        const auto step = CloudDb::instance()->hold();
        for (const FilePtr& task : tasks) {
            if (!isUnfinished(task::state(task->status))) continue;
            const auto file = task.dynamicCast<CloudFile>();
            const bool isBegun = (file && remote::hasUploadId(*file)) || book().hasRun(task->getlsid());
            (isBegun ? begun : others) << task->id;
        }
        tree().delUploadList(others);
        tree().setAside(begun);
        allBegun += begun;
    });
    if (!all.isEmpty()) pages::resetLists();
    return deleteUploadTask(allBegun);
}

int ICloudBase::stopFinish(const QVector<int>& ids) {
    tree().delFinishList(ids);
    tree().refreshModifyCache();  // writes the deletion now, or a crash would bring the entries back
    ResetListUI(41, 7);
    return 0;
}

// The number of running jobs of deleteUploadTask(). While there are any, deleteSetAside() does nothing. Otherwise both
// would ask the service to delete the same uploads.
static std::atomic<int> deletions{0};

int ICloudBase::deleteUploadTask(const QVector<int>& ids) {
    if (ids.isEmpty()) return 0;
    ++deletions;
    inBackground([ids] {
        for (const int id : ids) {
            const QString key = TreeEntries::key(id);
            // Its worker may still be getting an upload id, or the file may arrive in spite of the stop.
            const bool hasEnded = book().awaitRun(key, std::chrono::seconds(30));
            if (!sleep({})) break;    // the façade ends; the next one deletes the rest
            if (!hasEnded) continue;  // deleteSetAside() tries again
            // After a logout there is no task. Then the upload is deleted after the next login.
            const FilePtr task = book().at(key);
            if (!task || !isUnfinished(task::state(task->status))) continue;
            const qint64 code = manager().deleteUploadTask(id, false);
            if (code == task::Ok || task::isLasting(code)) tree().delUploadList(id);
        }
        --deletions;
    });
    return 0;
}

void ICloudBase::deleteSetAside() {
    if (deletions > 0) return;
    const int account = tree().find(tree().rootId(), getCurrentAccount(), false);
    if (account != NoNode) deleteUploadTask(tree().setAsideOf(account));
}

// ---- the whole list of the page's user ----

// Returns the user whose pages are shown. A host without pages never names one: then this is the current user.
static int pageUser() {
    const int shown = ICloudBase::getH5CurrentUserId();
    return shown == -1 ? AccountManager::instance()->getCurrentUserID() : shown;
}

int ICloudBase::commandAll(const std::function<QVector<int>(int account)>& list,
                           int (ICloudBase::*command)(const QVector<int>&)) {
    int account = pageUser();
    return onH5MailAccIdToCloudAccId(account) == 0 ? (this->*command)(list(account)) : 1;
}

// Returns the ids of the account's list. changeAll() gives the command also to files that scans find later.
template <Direction direction, bool isHeld>
static QVector<int> listOf(int account) {
    OpenRequest::changeAll(account, direction, isHeld ? openscans::Hold : openscans::Start);
    return direction == Direction::Up ? tree().uploadList(account) : tree().downloadList(account);
}

// Ends the account's scans, and returns the ids of all its transfers that haven't finished, also of stopped ones.
template <Direction direction>
static QVector<int> everythingOf(int account) {
    QVector<int> ids;
    const auto step = CloudDb::instance()->hold();
    OpenRequest::changeAll(account, direction, openscans::Remove);
    for (const CloudFileBasePtr& task : book().closeEra(direction))
        if (task->accountId == account) ids << task->id;
    return ids;
}

int ICloudBase::startDownAll() { return commandAll(listOf<Direction::Down, false>, &ICloudBase::startDown); }
int ICloudBase::startUploadAll() { return commandAll(listOf<Direction::Up, false>, &ICloudBase::startUpload); }
int ICloudBase::pauseDownAll() { return commandAll(listOf<Direction::Down, true>, &ICloudBase::pauseDown); }
int ICloudBase::pauseUploadAll() { return commandAll(listOf<Direction::Up, true>, &ICloudBase::pauseUpload); }
int ICloudBase::stopDownAll() { return commandAll(everythingOf<Direction::Down>, &ICloudBase::stopDown); }
int ICloudBase::stopUploadAll() { return commandAll(everythingOf<Direction::Up>, &ICloudBase::stopUpload); }
int ICloudBase::stopFinishAll() {
    return commandAll([](int account) { return tree().finishList(account); }, &ICloudBase::stopFinish);
}

int ICloudBase::startAll(int type) {
    if (type == UploadList) startUploadAll();
    if (type == DownloadList) startDownAll();
    return 0;
}
int ICloudBase::pauseAll(int type) {
    if (type == UploadList) pauseUploadAll();
    if (type == DownloadList) pauseDownAll();
    return 0;
}
int ICloudBase::stopAll(int type, const QVector<int>&) {
    if (type == UploadList) stopUploadAll();
    if (type == DownloadList) stopDownAll();
    if (type == FinishedList) stopFinishAll();
    h5PushTransferCount();
    return 0;
}

int ICloudBase::h5OperateTransfer(int userId, int type, int ope, const QVector<int>& ids) {
    // The "all" commands change the lists of the user whose pages are shown, but this request is for another user.
    if (ope >= PauseAll && pages::isOfAnother(userId, pageUser())) return 0;
    const bool isOfFinished = type == FinishedList;  // commands there change only finished transfers
    if (isOfFinished && (ope == Pause || ope == Start)) return refuse("h5OperateTransfer", ids);
    if (isOfFinished && ope == Stop) {
        const int code = stopFinish(ids);
        h5PushTransferCount();
        return code;
    }
    // Some may have finished since the page was shown. stop() would take them off the list of finished transfers, and no
    // list would show them any more.
    const bool isOfOthers = type == UploadList || type == DownloadList;
    if (isOfOthers && ope == Stop && !tree().at(ids).isEmpty()) {
        stopDown(ids);
        stopUpload(ids);
        h5PushTransferCount();
        return 0;
    }
    switch (ope) {
        case Pause: return pause(ids);
        case Start: return start(ids);
        case Stop: return stop(ids);
        case PauseAll: return pauseAll(type);
        case StartAll: return startAll(type);
        case StopAll: return stopAll(type, ids);
        default:
            CLOUD_LOG(level::critical) << " userId = " << userId << ", ope = " << ope << ", ope is error.";
            return -1;
    }
}

int ICloudBase::h5OperateTransferEx(int userId, int type, int ope, const QVector<int>& ids, int number, QString text) {
    h5OperateTransfer(userId, type, ope, ids);
    pages::answer(text, number, {});
    return 0;
}

// Stops an older upload of the same document. Office programs save often, and only the last version is to be uploaded.
bool ICloudBase::delOfficeSameUploadTask(const QString& psid, const QString& name) {
    int account = m_h5currentUserId;
    if (onH5MailAccIdToCloudAccId(account) != 0) return false;
    for (const FilePtr& task : among(tree().uploadList(account), OperUpload, isToDo)) {
        if (task->nodeType != NodeFile || !same::isNamed(*task, psid, name)) continue;
        stopUpload({task->id});
        NetClient::pause(2000);  // the service may need this time to delete the upload
        break;
    }
    return true;
}
